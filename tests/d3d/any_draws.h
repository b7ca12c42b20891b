// Random draws with the features that a test asks for, on the board and on the plain device.
#pragma once

#include <bit>
#include <cmath>
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace drawn {

// Targets are squares of this side in pixels, and vertices that come already placed on the screen
// are scaled by it.
constexpr uint32_t kSide = 48;

// What a picture is drawn with. Each case chooses from these.
enum Feature : uint32_t {
  kBlend = 0x1,
  kDepthTest = 0x2,
  kStencil = 0x4,
  kAlphaTest = 0x8,
  kTextures = 0x10,
  kStages = 0x20,      // operations and arguments in up to four stages
  kFilters = 0x40,     // and levels
  kOtherShapes = 0x80, // cubes and volumes
  kBumpMaps = 0x100,
  kTransform = 0x200,
  kLight = 0x400,
  kFog = 0x800,
  kStrips = 0x1000,
  kFlat = 0x2000,
  kMasks = 0x4000,
  kGenerated = 0x8000,  // coordinates and their matrices
  kClipPlanes = 0x10000,
  // The seventeen bits above. What follows has to be asked for by name.
  kEveryState = 0x1FFFF,
  kPixelShader = 0x20000,
  kVertexShader = 0x40000,
  kPoints = 0x80000,
  kLines = 0x100000,     // also of triangles
  kBlended = 0x200000,   // matrices
  kStreams = 0x400000,   // up to eight
  kFormats = 0x800000,   // of textures
  kBias = 0x1000000,     // of depths
  kWound = 0x2000000,    // coordinates around a body
  kTweened = 0x4000000,  // positions and normals
  kSets = 0x8000000,     // eight of coordinates, some of them divided by their last
  kByTexels = 0x10000000,  // shaders multiply the first unit's texels with coordinates, and look there
  kPairs = 0x20000000,     // of coordinates, as most textures have them
};

// Bit 31 marks a parameter token. The file sits in the three bits below it, so numbers above 7
// would run into the mark.
constexpr DWORD Register(DWORD file, DWORD number) { return 1u << 31 | file << D3DSP_REGTYPE_SHIFT | number; }
// A mask of 15 writes all four components. The last argument takes shifts and modifiers of the
// result that are already in place.
constexpr DWORD To(DWORD file, DWORD number, DWORD mask = 15, DWORD more = 0) {
  return Register(file, number) | mask << D3DSP_WRITEMASK_SHIFT | more;
}
// 0xE4 is 11 10 01 00 in binary: each component reads itself. 0xFF would read the last one four
// times.
constexpr DWORD kPlain = 0xE4 << D3DSP_SWIZZLE_SHIFT;
// The third argument replaces the plain order of components and isn't added to it. A caller with a
// modifier has to pass kPlain as well, and a 0 there reads x for all four.
constexpr DWORD From(DWORD file, DWORD number, DWORD more = kPlain) { return Register(file, number) | more; }

// Draws the same random scene on the board and on a plain device in software, and compares their
// pixels. A test calls Begin, then Compare with the features it wants, then Finish. Compare builds
// commands through Some, Shaders, SomeBlending, SomeVertices, Bind and Draw, which leave notes for
// one another in the fields: the shader to bind, whether it bumps, and the tolerance.
class Direct3dDraws : public Direct3d {
 protected:
  void Begin(const Conditions& conditions = {}, host::Runtime runtime = host::Runtime::Nine,
             const DDPIXELFORMAT& colours = kA8R8G8B8, const DDPIXELFORMAT& depths = kD24S8) {
    Start(conditions);
    target = Target(kSide, kSide, colours);
    depth = Depth(kSide, kSide, depths);
    // An ASSERT leaves only this method, so the test itself goes on after a failure here.
    ASSERT_TRUE(target && depth);
    both.emplace(*directDraw, *target, depth.get(), runtime);
    runtime_ = runtime;
    ASSERT_TRUE(both->context.IsOpen());
    // Comes after the pair of devices is made, since each texture is also registered with the
    // plain one.
    MakeTextures();
  }
  // Takes things down in the reverse order of Begin: the pair holds on to target and depths, so it
  // goes before them.
  void Finish() {
    both.reset();
    textures.clear();
    target.reset();
    depth.reset();
    End();
  }
  void TearDown() override {
    // A test that succeeds has called Finish itself. This catches those that an ASSERT ended
    // early.
    if (HasFailure()) Finish();
  }

  uint32_t Below(uint32_t limit) { return random() % limit; }
  // True once in so many times, half the time unless told otherwise.
  bool Maybe(uint32_t one = 2) { return !Below(one); }
  // Has 4096 steps with both ends among them: 0 gives from, and 4095 gives to.
  float Part(float from = 0, float to = 1) { return from + (to - from) * float(Below(4096)) / 4095; }

  // Neighbours differ little, so that a place that is rounded otherwise shows nearly the same.
  void MakeTextures() {
    // Makes a texture, fills each level of each face, and hands it to the plain device once its
    // texels are stored. The order of the calls below settles the numbers that the enumeration
    // further down relies on.
    const auto add = [&](const host::SurfaceWish& wish) {
      const Surface first = Texture(wish);
      ASSERT_TRUE(first);
      const uint32_t faces = wish.caps2 & DDSCAPS2_CUBEMAP ? 6 : 1;
      for (uint32_t i = 0; i < faces * wish.levels; ++i) {
        // The first surface is the texture itself and the others hang behind it, the levels of one
        // face after another. A cube with 6 levels has 36 of them.
        host::DrawSurface& surface = i ? first->Back(i - 1) : *first;
        plain::Image image;
        ASSERT_TRUE(plain::Load(surface, image));
        // An integer division, so this is the face's number. Surface 13 of a cube with 6 levels
        // belongs to face 2, and its waves are shifted by 2.
        const double turn = i / wish.levels;
        for (uint32_t z = 0; z < image.depth; ++z)
          for (uint32_t y = 0; y < image.height; ++y)
            for (uint32_t x = 0; x < image.width; ++x) {
              // Texel centres, scaled to a full turn. One wave fits the texture, so the colours
              // that depend on it also meet across opposite edges, and each level shows the same
              // pattern.
              const double u = (x + 0.5) / image.width * 6.2832, v = (y + 0.5) / image.height * 6.2832,
                           w = (z + 0.5) / image.depth * 6.2832;
              // Stays between 0.05 and 0.95.
              const auto wave = [](double value) { return float(0.5 + 0.45 * std::sin(value)); };
              plain::Colour colour = {wave(u + turn), wave(v + 2 + turn), wave(u + v + w), wave(v - u + turn)};
              // With one to three bits of alpha, neighbours could differ by a third or more, so
              // these formats get one value throughout.
              if (std::popcount(image.format.masks[3]) < 4 && image.format.HasAlpha())
                colour[3] = 0.3f;  // in large steps
              // Offsets have a sign and reach from -0.8 to 0.8.
              const plain::Colour offsets = {float(0.8 * std::sin(u)), float(0.8 * std::cos(v)), 0, wave(u + v)};
              if (image.format.kind == plain::PixelFormat::kBlocks) PutBlock(image, x, y, colour);
              else
                image.At(x, y, z) =
                    plain::ToPixel(image.format, image.format.kind == plain::PixelFormat::kBump ? offsets : colour);
            }
        ASSERT_TRUE(plain::Store(surface, image));
      }
      ASSERT_TRUE(both->plain.Add(*first, wish.levels, faces));
      textures.push_back(first);
    };
    // The full chain of levels: 64 halves six times until it is 1, which makes 7.
    add({.width = 64, .height = 64, .format = kA8R8G8B8, .levels = 7});
    add({.width = 64, .height = 32, .format = kA8R8G8B8});
    add({.width = 32, .height = 32, .format = kX8R8G8B8, .levels = 6});
    add({.width = 32, .height = 32, .format = kA8R8G8B8, .caps2 = DDSCAPS2_CUBEMAP, .levels = 6});
    add({.width = 16, .height = 16, .format = kA8R8G8B8, .caps2 = DDSCAPS2_VOLUME, .levels = 5, .depth = 16});
    // The number of formats here must equal kBumps, with those that may be used for luminance
    // first.
    for (const DDPIXELFORMAT& format : {OffsetFormat(16, 0xFF, 0xFF00), OffsetFormat(16, 0x1F, 0x3E0, 0xFC00),
                                        OffsetFormat(32, 0xFF, 0xFF00, 0xFF0000), host::CodedFormat(D3DFMT_Q8W8V8U8),
                                        host::CodedFormat(D3DFMT_A2W10V10U10)})
      add({.width = 32, .height = 32, .format = format});
    // Nine plain formats and five compressed ones, which must add up to kOthers.
    for (const DDPIXELFORMAT& format :
         {kR5G6B5, kA1R5G5B5, kX1R5G5B5, kA4R4G4B4, kX4R4G4B4, kL8, kA8L8, kA8, kA2B10G10R10,
          host::CodedFormat(FourCC("DXT1")), host::CodedFormat(FourCC("DXT2")), host::CodedFormat(FourCC("DXT3")),
          host::CodedFormat(FourCC("DXT4")), host::CodedFormat(FourCC("DXT5"))})
      add({.width = 64, .height = 64, .format = format});
  }
  // Blocks of one colour each. Their texels differ in alpha alone.
  static void PutBlock(plain::Image& image, uint32_t x, uint32_t y, const plain::Colour& colour) {
    // Texels are counted by rows within their block of 4 x 4, and blocks by rows within the image:
    // texel (5, 2) is number 9 of block 1.
    const uint32_t bytes = image.format.bytes, texel = y % 4 * 4 + x % 4;
    uint8_t* const block = &image.blocks[(y / 4 * (image.width / 4) + x / 4) * bytes];
    // The same 16-bit colour twice, as both ends of the block's range. The word for the indices
    // behind it isn't written.
    const uint32_t ends = plain::ToPixel(plain::FormatOf(kR5G6B5), colour) * 0x10001;
    // The colour part is the last 8 bytes: the whole of a small block, the second half of a large
    // one. The first texel decides it for all sixteen.
    if (!texel) std::memcpy(block + bytes - 8, &ends, sizeof(ends));
    if (bytes == 8) return;
    if (image.format.code == FourCC("DXT2") || image.format.code == FourCC("DXT3")) {
      // Four bits for each texel, two texels to a byte: texel 5 goes to the upper half of byte 2.
      // They are or-ed in, so the bytes have to be 0 beforehand.
      block[texel / 2] |= std::lround(colour[3] * 15) << texel % 2 * 4;
    } else if (!texel) {
      // The other large formats keep two alpha values and indices. Here again the first texel
      // speaks for the block.
      block[0] = std::lround(colour[3] * 255);  // index 0
      block[1] = block[0] / 2;
    }
  }
  static constexpr DDPIXELFORMAT OffsetFormat(DWORD bits, DWORD u, DWORD v, DWORD luminance = 0) {
    // Without a luminance mask the flag for it is multiplied by 0 and drops out.
    return {sizeof(DDPIXELFORMAT),
            DDPF_BUMPDUDV | DDPF_BUMPLUMINANCE * DWORD{luminance != 0},
            0,
            {bits},
            {u},
            {v},
            {luminance},
            {}};
  }
  // The first offsets have no luminance, the next two have some, and the last can't have any.
  enum {
    // Positions in textures, and numbers of them. A pick is a start plus Below of a count: the
    // offsets are 5 to 9, and kFirstOther is 5 + 5 = 10, followed by 14 others. These have to move
    // together with the calls of add in MakeTextures.
    kLevels,
    kSingle,
    kOpaque,
    kCube,
    kVolume,
    kBump,
    kBumps = 5,
    kWithLuminance = 3,
    kFirstOther = kBump + kBumps,
    kOthers = 14
  };
  // The handle by which commands name the texture.
  DWORD NameOf(uint32_t texture) { return textures[texture]->Local()->lpSurfMore->dwSurfaceHandle; }

  // ---- Vertices
  struct Mesh {
    std::vector<uint8_t> bytes;
    uint32_t format = 0, stride = 0, count = 0;
    bool isTweened = false;  // second positions and normals stand at the end
    // Appends the value's bytes as they lie in memory. The order of the calls in SomeVertices
    // therefore has to be the order that the vertex format prescribes.
    void Put(const auto& value) {
      const auto* from = reinterpret_cast<const uint8_t*>(&value);
      bytes.insert(bytes.end(), from, from + sizeof(value));
    }
  };
  // How many matrices each vertex has, and whether it names them.
  static constexpr DWORD kMatrices = 32;
  // Chosen by SomeBlending before the vertices are made, since it changes their layout.
  struct Blending { uint32_t weights = 0; bool hasIndices = false, isTweened = false; };

  // Around the middle; as a rule they fill half the picture.
  Mesh SomeVertices(uint32_t features, uint32_t count, const Blending& blending) {
    Mesh mesh;
    // Placed means that a transform will place them. Otherwise the vertices are on the screen
    // already and carry 1/w instead of a normal.
    const bool isPlaced = features & kTransform, hasSize = features & kPoints && Maybe();
    mesh.isTweened = blending.isTweened;
    const uint32_t sets = features & kSets ? 8 : 4;
    mesh.format =
        (isPlaced ? D3DFVF_XYZ : D3DFVF_XYZRHW) | D3DFVF_DIFFUSE | D3DFVF_SPECULAR | sets << D3DFVF_TEXCOUNT_SHIFT;
    if (isPlaced) mesh.format |= D3DFVF_NORMAL;
    if (hasSize) mesh.format |= D3DFVF_PSIZE;
    const uint32_t betas = blending.weights + blending.hasIndices;
    // The formats with betas stand 2 apart and replace the plain position: three betas give
    // D3DFVF_XYZB1 + 4, which is D3DFVF_XYZB3. The indices count as one beta, the last.
    if (betas) mesh.format = (mesh.format & ~D3DFVF_POSITION_MASK) | (D3DFVF_XYZB1 + 2 * (betas - 1));
    if (blending.hasIndices) mesh.format |= D3DFVF_LASTBETA_UBYTE4;
    std::array<uint32_t, 8> sizes;
    for (uint32_t set = 0; set < sets; ++set) {
      // Pairs win over sets. A fourth coordinate is what the others may be divided by.
      sizes[set] = features & kPairs ? 2 : features & kSets ? 3 + Below(2) : 3;
      mesh.format |= D3DFVF_TEXCOORDSIZE(sizes[set], set);
    }
    mesh.count = count;
    for (uint32_t i = 0; i < count; ++i) {
      // Steps of 2.4 radians, about 137 degrees, spread the vertices around the middle however
      // many there are, and the random part keeps the shapes from repeating.
      const float angle = 2.4f * i + Part(-0.5f, 0.5f), x = std::cos(angle), y = std::sin(angle);
      const float size = Part(0.6f, 1.3f);
      if (isPlaced) {
        mesh.Put(std::array<float, 3>{x * size, y * size, Part(-0.8f, 0.8f)});
        // Each weight stays below its share, so that together they don't exceed 1 and the last
        // matrix, which gets the rest, has no negative weight.
        for (uint32_t k = 0; k < blending.weights; ++k) mesh.Put(Part(0, 1.0f / blending.weights));
        // The mask is 0x1F1F1F1F: four indices, one in each byte, from 0 to 31. It works because
        // kMatrices is a power of two.
        if (blending.hasIndices) mesh.Put(DWORD(random()) & (kMatrices - 1) * 0x1010101);
        // Normals point towards the viewer, who looks along positive z.
        mesh.Put(std::array<float, 3>{Part(-0.5f, 0.5f), Part(-0.5f, 0.5f), -Part(0.5f, 1)});
      } else {
        // The middle of the picture is 24. With the largest size a vertex lands at 24 + 1.3 * 24,
        // about 55, so some shapes reach over the edge. Half of them have perspective in their
        // last number.
        mesh.Put(std::array<float, 4>{kSide * (0.5f + x * size / 2), kSide * (0.5f + y * size / 2), Part(),
                                      Maybe() ? 1 : Part(0.5f, 1)});
      }
      if (hasSize) mesh.Put(Part(1, 12));
      // Diffuse and specular. The latter's alpha also serves as fog where the vertices bring their
      // own.
      for (int colour = 0; colour < 2; ++colour) mesh.Put(DWORD(random()));
      for (uint32_t set = 0; set < sets; ++set) {
        // Around the middle of the texture, turned like the vertex itself. The third goes below 0
        // and above 1.
        std::array<float, 3> place = {0.5f + x * Part(0.2f, 0.8f), 0.5f + y * Part(0.2f, 0.8f), Part(-0.3f, 1.4f)};
        // Where one end of the texture meets the other.
        if (features & kWound)
          for (float& part : place) part = part * 0.25f + (Maybe() ? 0.75f : 0);
        for (uint32_t k = 0; k < std::min(sizes[set], 3u); ++k) mesh.Put(place[k]);
        if (sizes[set] == 4) mesh.Put(Part(0.8f, 1.5f));
      }
      // A second position with x and y exchanged and a second normal, 24 bytes in all. The format
      // can't describe them; BindStreams finds them by counting back from the stride.
      if (mesh.isTweened)
        mesh.Put(std::array<float, 6>{y * size, x * size, Part(-0.8f, 0.8f), Part(-0.5f, 0.5f), Part(-0.5f, 0.5f),
                                      -Part(0.5f, 1)});
      // Each vertex has the same size, so the quotient comes out the same in each round.
      mesh.stride = mesh.bytes.size() / (i + 1);
    }
    return mesh;
  }

  // ---- States
  DWORD OneOf(std::initializer_list<DWORD> values) { return values.begin()[Below(values.size())]; }

  // Without what the oldest programs can't ask for, and what says nothing of vertices that are on the screen already.
  uint32_t Known(uint32_t features) const {
    // Lights, clip planes, matrices and vertex shaders work on the way to the screen, which
    // vertices without a transform have behind them.
    if (!(features & kTransform)) features &= ~(kLight | kClipPlanes | kBlended | kTweened | kVertexShader);
    constexpr uint32_t kLater = kPixelShader | kVertexShader | kStreams | kTweened | kMasks | kBias | kPoints;
    // The oldest runtime loses the whole list, the middle one just streams, tweening and depth
    // bias.
    return runtime_ == host::Runtime::Seven   ? features & ~kLater
           : runtime_ == host::Runtime::Eight ? features & ~(kStreams | kTweened | kBias)
                                              : features;
  }
  bool IsOldest() const { return runtime_ == host::Runtime::Seven; }

  // Sends most states also when their feature is off, because the layers share one context and
  // would otherwise inherit from each other. Place comes after lighting is switched off here, as
  // it may switch it on again, and Fog comes after Place, as it may replace the projection.
  void Some(host::D3dCommands& commands, uint32_t features) {
    commands.Render(D3DRS_LIGHTING, 0).Render(D3DRS_CULLMODE, Maybe(3) ? 2 + Below(2) : DWORD{D3DCULL_NONE});
    commands.Render(D3DRS_SHADEMODE, features & kFlat && Maybe() ? D3DSHADE_FLAT : D3DSHADE_GOURAUD);
    commands.Render(D3DRS_SPECULARENABLE, Maybe());
    commands.Render(D3DRS_COLORWRITEENABLE, features & kMasks ? Below(16) : 15);
    // Switches a state on in two of three cases if the feature is wanted, and off otherwise. The
    // result tells the caller whether the details matter.
    const auto turn = [&](uint32_t feature, DWORD state) {
      const bool isOn = features & feature && !Maybe(3);
      commands.Render(state, isOn);
      return isOn;
    };
    if (turn(kBlend, D3DRS_ALPHABLENDENABLE)) {
      commands.Render(D3DRS_SRCBLEND, 1 + Below(13))
          .Render(D3DRS_DESTBLEND, 1 + Below(10))
          .Render(D3DRS_BLENDOP, IsOldest() ? DWORD{D3DBLENDOP_ADD} : 1 + Below(5));
    }
    if (turn(kAlphaTest, D3DRS_ALPHATESTENABLE))
      commands.Render(D3DRS_ALPHAFUNC, 1 + Below(8)).Render(D3DRS_ALPHAREF, Below(256));
    // Half the comparisons pass everywhere, so that depth tests don't leave too little to see.
    if (turn(kDepthTest, D3DRS_ZENABLE))
      commands.Render(D3DRS_ZFUNC, Maybe() ? 1 + Below(8) : DWORD{D3DCMP_ALWAYS}).Render(D3DRS_ZWRITEENABLE, !Maybe(4));
    if (turn(kStencil, D3DRS_STENCILENABLE)) {
      for (const DWORD state : {D3DRS_STENCILFAIL, D3DRS_STENCILZFAIL, D3DRS_STENCILPASS, D3DRS_STENCILFUNC})
        commands.Render(state, 1 + Below(8));
      // References and masks are small, so that they often meet the values 0 to 3 that Compare
      // clears the stencil to.
      commands.Render(D3DRS_STENCILREF, Below(4))
          .Render(D3DRS_STENCILMASK, Maybe() ? 255 : Below(4))
          .Render(D3DRS_STENCILWRITEMASK, Maybe() ? 255 : Below(4));
    }
    for (DWORD set = 0; set < 8; ++set) commands.Render(D3DRS_WRAP0 + set, features & kWound ? Below(8) : 0);
    commands.Render(D3DRS_DITHERENABLE, Below(2));
    Textures(commands, features);
    if (features & kTransform) Place(commands, features);
    Fog(commands, features);
    const bool hasBias = features & kBias && Maybe();
    // Set to 0 when there is no bias, so that a bias from the layer before doesn't remain.
    commands.RenderFloat(D3DRS_DEPTHBIAS, hasBias ? Part(-0.1f, 0.1f) : 0)
        .RenderFloat(D3DRS_SLOPESCALEDEPTHBIAS, hasBias ? Part(-1, 1) : 0);
    commands.Render(D3DRS_FILLMODE, features & kLines && Maybe() ? D3DFILL_WIREFRAME : D3DFILL_SOLID);
    if (!(features & kPoints)) return;
    // Scaling by distance means something only to vertices that are transformed.
    commands.Render(D3DRS_POINTSPRITEENABLE, Below(2)).Render(D3DRS_POINTSCALEENABLE, features & kTransform && Maybe());
    commands.RenderFloat(D3DRS_POINTSIZE, Part(1, 12))
        .RenderFloat(D3DRS_POINTSIZE_MIN, 1)
        .RenderFloat(D3DRS_POINTSIZE_MAX, Part(8, 64));
    // Some pixels, as the size is multiplied with the viewport's height.
    commands.RenderFloat(D3DRS_POINTSCALE_A, Part(5, 20))
        .RenderFloat(D3DRS_POINTSCALE_B, Part(0, 5))
        .RenderFloat(D3DRS_POINTSCALE_C, Part(0, 5));
  }

  // As many bits of alpha as the texture has.
  DWORD SomeBorder(uint32_t texture) {
    const plain::PixelFormat& format = both->plain.Of(*textures[texture]).format;
    // Four bits or more, or a compressed format with 16-byte blocks. For the rest the border is
    // made opaque.
    const bool hasAlpha =
        std::popcount(format.masks[3]) >= 4 || (format.kind == plain::PixelFormat::kBlocks && format.bytes == 16);
    return hasAlpha ? random() : random() | 0xFF000000;
  }
  // Offsets have no border of their own, and what they move no sharp one. Around a body a texture has no end.
  DWORD SomeAddress(uint32_t features, bool isColour) {
    // Takes precedence over the other rules, since coordinates that go around need a texture that
    // repeats.
    if (features & kWound) return D3DTADDRESS_WRAP;
    if (!(features & kFilters) || IsOldest()) return 1 + Below(3);
    // Colours that no shader fetches may use all five modes. Everything else gets the four without
    // a border.
    return isColour && !(features & kPixelShader)
               ? 1 + Below(5)
               : OneOf({D3DTADDRESS_WRAP, D3DTADDRESS_MIRROR, D3DTADDRESS_CLAMP, D3DTADDRESS_MIRRORONCE});
  }

  // Sets up all eight stages, then overrides the first ones if a shader is to look up places by
  // texels or through a bump map. It decides isShaderBump and byTexels, which SomePixelShader
  // reads, so it has to run before Shaders.
  void Textures(host::D3dCommands& commands, uint32_t features) {
    const uint32_t stages = features & kStages ? 1 + Below(4) : 1;
    isShaderBump = features & kBumpMaps && features & kPixelShader && Maybe(4);
    bool isAfterBump = false;
    for (uint32_t i = 0; i < 8; ++i) {
      const bool isUsed = features & kTextures && i < stages;
      // Back to nothing first: no texture, no matrix, and each stage's own coordinates.
      commands.Stage(i, D3DTSS_TEXTUREMAP, 0)
          .Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, 0)
          .Stage(i, D3DTSS_TEXCOORDINDEX, i);
      // An unused first stage passes the diffuse colour on. Later ones are disabled, which ends
      // the chain.
      if (!isUsed) {
        commands.Stage(i, D3DTSS_COLOROP, i ? DWORD{D3DTOP_DISABLE} : D3DTOP_SELECTARG1)
            .Stage(i, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
        commands.Stage(i, D3DTSS_ALPHAOP, i ? DWORD{D3DTOP_DISABLE} : D3DTOP_SELECTARG1)
            .Stage(i, D3DTSS_ALPHAARG1, D3DTA_DIFFUSE);
        continue;
      }
      // One of the three flat ones that start the list. The lines below may replace it.
      uint32_t texture = Below(3);
      // Where a shader takes coordinates from colours it has only two.
      if (features & kOtherShapes && Maybe() && !(features & kPixelShader && i))
        texture = features & kWound ? uint32_t{kVolume} : kCube + Below(2);
      if (features & kFormats && !Maybe(4)) texture = kFirstOther + Below(kOthers);
      // A bump map moves the coordinates of the stage behind it, so there must be such a stage,
      // and two bump maps don't follow each other directly.
      const bool isBump =
          features & kBumpMaps && !(features & kPixelShader) && i + 1 < stages && !isAfterBump && Maybe();
      const bool hasLuminance = isBump && Maybe();
      if (isBump) texture = kBump + Below(hasLuminance ? kWithLuminance : kBumps);
      // What a bump map moves is one of the plain flat textures, whatever was picked before.
      if (isAfterBump) texture = Below(3);
      commands.Stage(i, D3DTSS_TEXTUREMAP, NameOf(texture));
      const bool hasLevels = features & kFilters && (texture == kLevels || texture == kCube || texture == kVolume);
      commands.StageFloat(i, D3DTSS_MIPMAPLODBIAS,
                          !hasLevels ? 0
                          : Maybe()  ? -float(Below(3))
                                     : Below(32) / 16.0f);  // in the board's steps
      const DWORD minify = features & kFilters ? 1 + Below(3) : DWORD{D3DTEXF_LINEAR},
                  magnify = features & kFilters ? 1 + Below(3) : DWORD{D3DTEXF_LINEAR};
      // The oldest interface has another number for anisotropic magnification than the later ones,
      // so the pick is translated.
      commands.Stage(i, D3DTSS_MINFILTER, minify)
          .Stage(i, D3DTSS_MAGFILTER,
                 IsOldest() && magnify == D3DTEXF_ANISOTROPIC ? DWORD{D3DTFG_ANISOTROPIC} : magnify);
      // The oldest interface counts mipmap filters from 1 and the later ones from 0, so the same
      // choice is moved up by 1.
      commands.Stage(i, D3DTSS_MIPFILTER, (hasLevels ? Below(3) : 0) + IsOldest())
          .Stage(i, D3DTSS_MAXANISOTROPY, 1 + Below(2));
      commands.Stage(i, D3DTSS_MAXMIPLEVEL, hasLevels ? Below(3) : 0).Stage(i, D3DTSS_BORDERCOLOR, SomeBorder(texture));
      for (const DWORD state : {D3DTSS_ADDRESSU, D3DTSS_ADDRESSV, D3DTSS_ADDRESSW})
        commands.Stage(i, state, SomeAddress(features, !isBump && !isAfterBump));
      // Shaders give each stage its own.
      commands.Stage(i, D3DTSS_TEXCOORDINDEX, features & kVertexShader ? i : Below(features & kSets ? 8 : 4));
      if (isBump) {
        commands.Stage(i, D3DTSS_COLOROP, hasLuminance ? D3DTOP_BUMPENVMAPLUMINANCE : D3DTOP_BUMPENVMAP)
            .Stage(i, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1)
            .Stage(i, D3DTSS_ALPHAARG1, D3DTA_CURRENT);
        for (const DWORD entry : {D3DTSS_BUMPENVMAT00, D3DTSS_BUMPENVMAT01, D3DTSS_BUMPENVMAT10, D3DTSS_BUMPENVMAT11})
          commands.StageFloat(i, entry, Part(-0.1f, 0.1f));
        commands.StageFloat(i, D3DTSS_BUMPENVLSCALE, Part(0, 1.5f))
            .StageFloat(i, D3DTSS_BUMPENVLOFFSET, Part(-0.2f, 0.5f));
        isAfterBump = true;
        // A bump stage is complete here. It yields no colour of its own and passes on the alpha it
        // got.
        continue;
      }
      // Reads the mark that the bump map in the stage before left, and clears it for the next
      // stage.
      const bool isMoved = std::exchange(isAfterBump, false);
      const auto argument = [&](bool isAlpha) {
        // The texture stands there twice to be picked more often, as the test is mostly about it.
        DWORD value = OneOf(
            {D3DTA_DIFFUSE, D3DTA_CURRENT, D3DTA_TEXTURE, D3DTA_TEXTURE, D3DTA_TFACTOR, D3DTA_SPECULAR, D3DTA_TEMP});
        if (IsOldest() && value == D3DTA_TEMP) value = D3DTA_CURRENT;
        if (!(features & kStages)) value = OneOf({D3DTA_DIFFUSE, D3DTA_TEXTURE});
        else if (Maybe(4)) value |= D3DTA_COMPLEMENT;
        // Taking alpha for all channels makes sense for colours alone.
        if (features & kStages && !isAlpha && Maybe(5)) value |= D3DTA_ALPHAREPLICATE;
        return value;
      };
      const auto operation = [&](bool isAlpha) -> DWORD {
        if (!(features & kStages)) return OneOf({D3DTOP_SELECTARG1, D3DTOP_MODULATE, D3DTOP_ADD});
        // Draws until an operation fits. The bump operations are left to the branch above, and
        // alpha refuses those that work on colours only.
        for (;;) {
          // From 2 to 24 for the oldest programs, and to 26 for the others, which adds the two
          // operations with three arguments.
          const DWORD value = 2 + Below(IsOldest() ? 23 : 25);
          if (value == D3DTOP_PREMODULATE || value == D3DTOP_BUMPENVMAP || value == D3DTOP_BUMPENVMAPLUMINANCE)
            continue;
          const bool isOfColours =
              (value >= D3DTOP_MODULATEALPHA_ADDCOLOR && value <= D3DTOP_MODULATEINVCOLOR_ADDALPHA) ||
              value == D3DTOP_DOTPRODUCT3;
          if (!isAlpha || !isOfColours) return value;
        }
      };
      commands.Stage(i, D3DTSS_COLOROP, operation(false)).Stage(i, D3DTSS_ALPHAOP, operation(true));
      for (const DWORD state : {D3DTSS_COLORARG0, D3DTSS_COLORARG1, D3DTSS_COLORARG2})
        commands.Stage(i, state, argument(false));
      for (const DWORD state : {D3DTSS_ALPHAARG0, D3DTSS_ALPHAARG1, D3DTSS_ALPHAARG2})
        commands.Stage(i, state, argument(true));
      // Writing to the spare register needs a later stage, since the last one has to deliver the
      // colour that is seen.
      commands.Stage(i, D3DTSS_RESULTARG,
                     features & kStages && i + 1 < stages && !IsOldest() && Maybe(4) ? D3DTA_TEMP : D3DTA_CURRENT);
      const bool isFlat = texture != kCube && texture != kVolume;
      // Divides by the last coordinate without a matrix. Cubes and volumes need all three and are
      // left out, as are places that a bump map moved.
      if (features & kSets && isFlat && !isMoved && !(features & kWound) && Maybe())
        commands.Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, D3DTTFF_PROJECTED);
      if (!(features & kGenerated) || features & kWound || !Maybe()) continue;
      // Takes a normal, a position or a reflection in camera space for coordinates: the upper half
      // of the word says which.
      if (features & kTransform && Maybe())
        commands.Stage(i, D3DTSS_TEXCOORDINDEX, (1 + Below(3)) << 16);
      commands.Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, features & kPairs ? D3DTTFF_COUNT2 : D3DTTFF_COUNT3);
      D3DMATRIX matrix = {};
      // Nearly a scaling, to between 0.3 and 0.6, with slight shear and shift.
      for (int row = 0; row < 4; ++row)
        for (int column = 0; column < 3; ++column)
          matrix.m[row][column] = row == column ? Part(0.3f, 0.6f) : Part(-0.1f, 0.1f);
      // What they are divided by stays away from 0.
      if (const DWORD last = 2 + Below(2); features & kSets && features & kTransform && isFlat && !isMoved && Maybe()) {
        // The divisor stands in column last, so the count is one more: for column 2, three
        // coordinates of which the third divides. Its constant part is 1 and the others are at
        // most 0.1, which keeps it near 1.
        commands.Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, (last + 1) | D3DTTFF_PROJECTED);
        for (int row = 0; row < 4; ++row) matrix.m[row][last] = row == 3 ? 1 : Part(-0.1f, 0.1f);
      }
      commands.Transform(D3DTS_TEXTURE0 + i, matrix);
    }
    commands.Render(D3DRS_TEXTUREFACTOR, random());
    // Cleared for each layer, or the shader of the last one would still set the tolerance and the
    // fetches.
    byTexels = 0;
    constexpr DWORD kByTexelsLoads[] = {D3DSIO_TEXM3x3VSPEC, D3DSIO_TEXM3x2TEX, D3DSIO_TEXM3x3TEX, D3DSIO_TEXDP3TEX,
                                        D3DSIO_TEXM3x3SPEC,  D3DSIO_TEXDP3,     D3DSIO_TEXM3x3};
    // Goes by the layer's number and not by chance, so seven layers in a row try the seven
    // instructions.
    if (features & kByTexels && features & kPixelShader && !isShaderBump)
      byTexels = kByTexelsLoads[number % std::size(kByTexelsLoads)];  // each has its turn
    // Three flat textures and a cube in the fourth unit, where the instructions with three rows
    // look up a direction.
    for (DWORD i = 0; byTexels && i < 4; ++i)
      commands.Stage(i, D3DTSS_TEXTUREMAP, NameOf(i == 3 ? uint32_t{kCube} : Below(3)))
          .Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, 0)
          .Stage(i, D3DTSS_MINFILTER, D3DTEXF_LINEAR)
          .Stage(i, D3DTSS_MAGFILTER, D3DTEXF_LINEAR);
    if (!isShaderBump) return;
    // Unit 0 gets the bump map and unit 1 the texture that is looked up through it.
    for (DWORD i = 0; i < 2; ++i)
      commands.Stage(i, D3DTSS_TEXTUREMAP, NameOf(i ? Below(3) : kBump + Below(kWithLuminance)))
          .Stage(i, D3DTSS_ADDRESSU, SomeAddress(features, i))
          .Stage(i, D3DTSS_ADDRESSV, SomeAddress(features, i))
          .Stage(i, D3DTSS_TEXTURETRANSFORMFLAGS, 0)
          .Stage(i, D3DTSS_TEXCOORDINDEX, i);
    // These belong to unit 1, the one whose coordinates move. The fixed stages above set them on
    // the bump map's own stage.
    for (const DWORD entry : {D3DTSS_BUMPENVMAT00, D3DTSS_BUMPENVMAT01, D3DTSS_BUMPENVMAT10, D3DTSS_BUMPENVMAT11})
      commands.StageFloat(1, entry, Part(-0.1f, 0.1f));
    commands.StageFloat(1, D3DTSS_BUMPENVLSCALE, Part(0, 1.5f)).StageFloat(1, D3DTSS_BUMPENVLOFFSET, Part(-0.2f, 0.5f));
  }

  // Depth is (1.2 z - 1.2) / z, which is 0 at a distance of 1 and 1 at a distance of 6.
  static constexpr D3DMATRIX kPerspective = {
      {{2.5f, 0, 0, 0}, {0, 2.5f, 0, 0}, {0, 0, 1.2f, 1}, {0, 0, -1.2f, 0}}};  // near 1, far 6
  // Puts the vertices in front of the viewer: viewport, matrices, clip planes and lights.
  void Place(host::D3dCommands& commands, uint32_t features) {
    const DWORD left = Below(10), top = Below(10);
    // Two thirds of the viewports are smaller than the target. At least 48 - 9 - 9 = 30 pixels
    // remain, and the depth range keeps its order, as it ends at 0.6 or later and begins at 0.4 or
    // earlier.
    if (Maybe(3)) commands.Viewport(0, 0, kSide, kSide);
    else commands.Viewport(left, top, kSide - left - Below(10), kSide - top - Below(10), Part(0, 0.4f), Part(0.6f, 1));
    // With blending each matrix that an index can name is set, so none of them is left undefined.
    for (DWORD i = 0; i < (features & kBlended ? kMatrices : 1); ++i) {
      const float angle = Part(-1, 1), c = std::cos(angle), s = std::sin(angle);
      // Old programs have other numbers for the first ones.
      const DWORD which = !IsOldest() || i > 3 ? D3DTS_WORLD + i
                          : i                  ? D3DTRANSFORMSTATE_WORLD1 + i - 1
                                               : DWORD{D3DTRANSFORMSTATE_WORLD};
      // A turn around the vertical axis and a small shift, different for each matrix.
      commands.Transform(which,
                         {{{c, 0, s, 0}, {0, 1, 0, 0}, {-s, 0, c, 0}, {Part(-0.2f, 0.2f), Part(-0.2f, 0.2f), 0, 1}}});
      // Now and then a quarter turn is multiplied onto the matrix just sent, so the driver has to
      // combine the two.
      if (Maybe(4))
        commands.Add(D3DDP2OP_MULTIPLYTRANSFORM,
                     D3DHAL_DP2SETTRANSFORM{which,
                                            {{{0, 1, 0, 0}, {-1, 0, 0, 0}, {0, 0, 1, 0}, {0.1f, 0, 0.2f, 1}}}});
    }
    // Moves everything 3 away from the viewer, between the near and far limits of the projection.
    commands.Transform(D3DTS_VIEW, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {0, 0, 3, 1}}});
    commands.Transform(D3DTS_PROJECTION, kPerspective);
    // Overrides the state that Some sent before.
    commands.Render(D3DRS_LIGHTING, features & kLight && !Maybe(4));
    // One bit for each of the six planes, which are sent below whether they are in use or not.
    commands.Render(D3DRS_CLIPPLANEENABLE, features & kClipPlanes ? Below(64) : 0);
    // The last number is positive, so the origin lies on the visible side of each plane and the
    // middle of the mesh isn't cut away altogether.
    for (DWORD i = 0; i < 6; ++i) commands.ClipPlane(i, Part(-1, 1), Part(-1, 1), Part(-1, 1), Part(0.3f, 0.9f));
    if (!(features & kLight)) return;
    const auto colour = [&] { return D3DCOLORVALUE{Part(), Part(), Part(), Part()}; };
    commands.Material({colour(), colour(), colour(), {Part(0, 0.2f), 0, 0, 0}, Part(1, 20)});
    commands.Render(D3DRS_AMBIENT, random()).Render(D3DRS_NORMALIZENORMALS, 1).Render(D3DRS_LOCALVIEWER, Below(2));
    for (const DWORD source : {D3DRS_DIFFUSEMATERIALSOURCE, D3DRS_SPECULARMATERIALSOURCE, D3DRS_AMBIENTMATERIALSOURCE,
                               D3DRS_EMISSIVEMATERIALSOURCE})
      commands.Render(source, Below(3));
    const DWORD lights = Maybe(4) ? 12 : 3;
    for (DWORD i = 0; i < lights; ++i) {
      // The outer angle is 1.6, so with an edge of 1.6 the spot ends sharply and nothing fades.
      const float edge = Maybe(4) ? 1.6f : 0.6f;  // where a spot begins to fade
      // The lights stand at a z from -4 to -2 and shine along positive z, onto the side that the
      // normals point to. The constant attenuation is at least 0.5, so the divisor can't reach 0.
      D3DLIGHT7 light = {1 + Below(3),
                         colour(),
                         colour(),
                         colour(),
                         {Part(-2, 2), Part(-2, 2), Part(-4, -2)},
                         {Part(-0.4f, 0.4f), Part(-0.4f, 0.4f), 1},
                         20,
                         OneOf({1, 1, 1, 0, 2}) * 1.0f,
                         Part(0.5f, 1),
                         Maybe(3) ? 0 : Part(0, 0.2f),
                         Maybe(3) ? Part(0, 0.05f) : 0,
                         edge,
                         1.6f};
      // A light is described even if it stays off, and half of them do.
      commands.Light(i, light).LightOn(i, Below(2));
    }
  }

  // Chooses between fog from the vertices, fog by table and fog computed at the vertices, and sets
  // a projection that suits it.
  void Fog(host::D3dCommands& commands, uint32_t features) {
    const bool isOn = features & kFog && !Maybe(3);
    // Both modes go back to 0, or an earlier layer's choice would mix with this one.
    commands.Render(D3DRS_FOGENABLE, isOn).Render(D3DRS_FOGTABLEMODE, 0).Render(D3DRS_FOGVERTEXMODE, 0);
    if (!isOn) return;
    commands.Render(D3DRS_FOGCOLOR, random());
    const bool isPlaced = features & kTransform;
    if (!isPlaced && Maybe()) return;  // the vertices have it
    // Vertices on the screen have no distance to compute fog from, so for them the table is the
    // only mode left.
    const bool isByTable = !isPlaced || Maybe(), isByDepth = Maybe();
    const DWORD mode = 1 + Below(3);
    commands.Render(isByTable ? D3DRS_FOGTABLEMODE : D3DRS_FOGVERTEXMODE, mode).Render(D3DRS_RANGEFOGENABLE, Below(2));
    // Distances reach from 1 to 2, or from 2 to 4.
    float start = (isPlaced ? 2 : 1) * Part(0.9f, 1.5f), range = (isPlaced ? 2 : 1) * Part(0.1f, 1),
          density = Part(0.1f, 1.5f);
    if (isByDepth) {
      // The last column is 0, 0, 0, 1, so w stays 1 and fog goes by depth. This depth is 0.2 z -
      // 0.2, from 0 at 1 to 1 at 6.
      commands.Transform(D3DTS_PROJECTION, {{{0.8f, 0, 0, 0}, {0, 0.8f, 0, 0}, {0, 0, 0.2f, 0}, {0, 0, -0.2f, 1}}});
      // Depths go from 0 to 1, so start and range shrink and density grows. Where an entry of the
      // table may err, the tolerance is raised by 7 * start / range: with 0.4 and 0.2 that makes
      // 14 steps. Compare must therefore have reset the tolerance before.
      if (isByTable) start = Maybe(4) ? 0 : Part(0.2f, 0.5f), range = Part(0.05f, 0.5f), density *= 8;
      // An entry of the engine's own table of depths can't say that fog begins within it. It errs by an eighth of what
      // it takes, and is as wide as a quarter of its depth.
      if (isByTable && mode == D3DFOG_LINEAR && (!isPlaced || features & kVertexShader))
        range = std::max(range, 0.2f), tolerance += 255 / 32 * start / range;
    } else {
      // Here w is the distance from the viewer, and fog goes by that.
      commands.Transform(D3DTS_PROJECTION, kPerspective);
    }
    commands.RenderFloat(D3DRS_FOGSTART, start)
        .RenderFloat(D3DRS_FOGEND, start + range)
        .RenderFloat(D3DRS_FOGDENSITY, density);
  }

  // Of versions 1.1 to 1.3. Textures 0 to 3 are those of the stages.
  std::vector<DWORD> SomePixelShader(uint32_t features) {
    const uint32_t minor = 1 + Below(3);
    // The shader may read texture registers from first up to loads, without loads itself. With a
    // bump map register 0 is out of bounds, so reading starts at 1.
    uint32_t loads = isShaderBump ? 2 + Below(3) : 1 + Below(4), first = isShaderBump;
    std::vector<DWORD> code = {D3DPS_VERSION(1, minor)};
    const auto add = [&](std::initializer_list<DWORD> tokens) { code.insert(code.end(), tokens); };
    // In place of the application's.
    if (runtime_ == host::Runtime::Nine && Maybe(3)) {
      // Defines one of the eight constants inside the shader, which then counts instead of the
      // value that Shaders sends.
      add({D3DSIO_DEF, To(D3DSPR_CONST, Below(8))});
      for (int i = 0; i < 4; ++i) code.push_back(plain::AsBits(Part(-1, 1)));
    }
    std::vector<DWORD> read;  // by their own coordinates: others may look where these say
    // Nobody else reads the bump map.
    if (isShaderBump)
      add({D3DSIO_TEX, To(D3DSPR_TEXTURE, 0), OneOf({D3DSIO_TEXBEM, D3DSIO_TEXBEML}), To(D3DSPR_TEXTURE, 1),
           From(D3DSPR_TEXTURE, 0)});
    if (byTexels) {
      tolerance += 8;  // texels have a few bits, and directions that are short make much of them
      // How many rows the matrix has that the texels are multiplied with: one coordinate comes out
      // of each.
      const uint32_t rows = byTexels == D3DSIO_TEXM3x2TEX                             ? 2
                            : byTexels == D3DSIO_TEXDP3 || byTexels == D3DSIO_TEXDP3TEX ? 1
                                                                                        : 3;
      const DWORD modifier = OneOf({D3DSPSM_NONE, D3DSPSM_SIGN});
      const DWORD texels = From(D3DSPR_TEXTURE, 0, kPlain | modifier << D3DSP_SRCMOD_SHIFT);
      add({D3DSIO_TEX, To(D3DSPR_TEXTURE, 0)});
      // All rows but the last are pads. With three rows they are registers 1 and 2, and the real
      // instruction goes to register 3.
      for (DWORD i = 1; i < rows; ++i)
        add({rows == 2 ? D3DSIO_TEXM3x2PAD : D3DSIO_TEXM3x3PAD, To(D3DSPR_TEXTURE, i), texels});
      add({byTexels, To(D3DSPR_TEXTURE, rows), texels});
      // This form has the viewer's direction as a third operand, from a constant.
      if (byTexels == D3DSIO_TEXM3x3SPEC) code.push_back(From(D3DSPR_CONST, Below(8)));
      // The register with the result is the only one to be read, as the pads hold no colour.
      first = rows;
      loads = rows + 1;
    }
    // Starts behind the registers that are taken: at 0 in a plain shader and at 2 behind a bump
    // map. Where a matrix was used, 2 * rows is at least rows + 1, so nothing is added.
    for (uint32_t i = 2 * first; i < loads; ++i) {
      const DWORD to = To(D3DSPR_TEXTURE, i);
      // Cubes and volumes aren't looked up by two numbers.
      const DWORD opcode =
          features & kWound ? DWORD{D3DSIO_TEX}
          : read.empty() || features & kOtherShapes
              ? OneOf({D3DSIO_TEX, D3DSIO_TEX, D3DSIO_TEXCOORD})
              : OneOf({D3DSIO_TEX, D3DSIO_TEX, D3DSIO_TEX, D3DSIO_TEXCOORD, D3DSIO_TEXREG2AR, D3DSIO_TEXREG2GB});
      // Only registers with coordinates of their own go on the list. The other instructions take
      // their place from one of those, which has to be loaded before.
      if (opcode == D3DSIO_TEX || opcode == D3DSIO_TEXCOORD) add({opcode, to}), read.push_back(i);
      else add({opcode, to, From(D3DSPR_TEXTURE, read[Below(read.size())])});
    }
    // Bit 0 stands for the first temporary and bit 1 for the second. Reading one that wasn't
    // written would give no defined colour to compare.
    uint32_t written = 0;  // of the temporaries
    const uint32_t count = 1 + Below(6);
    for (uint32_t i = 0; i < count; ++i) {
      const bool isLast = i + 1 == count;
      const DWORD opcode = OneOf({D3DSIO_MOV, D3DSIO_ADD, D3DSIO_SUB, D3DSIO_MUL, D3DSIO_MAD, D3DSIO_LRP, D3DSIO_DP3});
      const uint32_t sources = opcode == D3DSIO_MOV ? 1 : opcode == D3DSIO_MAD || opcode == D3DSIO_LRP ? 3 : 2;
      // The last instruction writes register 0, since that is the shader's output.
      const uint32_t target = isLast ? 0 : Below(2);
      code.push_back(opcode);
      // A signed number of four bits, so 15 is -1, a shift down by one.
      const DWORD shift = OneOf({0, 0, 0, 1, 15});  // doubled, halved
      code.push_back(To(D3DSPR_TEMP, target, 15,
                        shift << D3DSP_DSTSHIFT_SHIFT | (Maybe(4) ? 0 : D3DSPDM_SATURATE << D3DSP_DSTMOD_SHIFT)));
      // So many of each file can be read at once.
      const DWORD input = Below(2), constant = Below(8), texture = first + Below(loads - first);
      for (uint32_t k = 0; k < sources; ++k) {
        DWORD file = OneOf({D3DSPR_TEMP, D3DSPR_INPUT, D3DSPR_CONST, D3DSPR_TEXTURE, D3DSPR_TEXTURE});
        // Before the first result there is no temporary to read, so a colour from the vertices
        // takes its place.
        if (file == D3DSPR_TEMP && !written) file = D3DSPR_INPUT;
        if (byTexels && isLast && !k) file = D3DSPR_TEXTURE;  // that is seen
        // If both temporaries are written, either will do. Otherwise written >> 1 is the one that
        // is: 1 gives 0, and 2 gives 1.
        const DWORD number = file == D3DSPR_INPUT     ? input
                             : file == D3DSPR_CONST   ? constant
                             : file == D3DSPR_TEXTURE ? texture
                             : written == 3           ? Below(2)
                                                      : written >> 1;
        // Constants take no modifier in these versions.
        const DWORD modifier = file == D3DSPR_CONST ? 0
                                                    : OneOf({D3DSPSM_NONE, D3DSPSM_NONE, D3DSPSM_NONE, D3DSPSM_COMP,
                                                             D3DSPSM_BIAS, D3DSPSM_SIGN, D3DSPSM_NEG});
        // One in five operands spreads its alpha over all channels.
        code.push_back(
            From(file, number, (Maybe(5) ? 0xFF << D3DSP_SWIZZLE_SHIFT : kPlain) | modifier << D3DSP_SRCMOD_SHIFT));
      }
      written |= 1 << target;
    }
    code.push_back(D3DSIO_END);
    return code;
  }

  // Places vertices by constants 0 to 3, and mixes colours and coordinates from what the vertex has.
  std::vector<DWORD> SomeVertexShader(bool isNine) {
    std::vector<DWORD> code = {D3DVS_VERSION(1, 1)};
    const auto add = [&](std::initializer_list<DWORD> tokens) { code.insert(code.end(), tokens); };
    // The number of the dcl instruction.
    constexpr DWORD kDcl = 31;
    if (isNine) {
      // Ties a register to a usage. Its index goes to bit 16 and above, and the usage to the
      // lowest bits.
      const auto declare = [&](DWORD usage, DWORD index, DWORD reg) {
        add({kDcl, 1u << 31 | index << 16 | usage, To(D3DSPR_INPUT, reg)});
      };
      // The registers are those that the older interface assigns to the parts of a vertex format,
      // so the code below is the same with and without declarations.
      declare(D3DDECLUSAGE_POSITION, 0, 0);
      declare(D3DDECLUSAGE_NORMAL, 0, 3);
      declare(D3DDECLUSAGE_COLOR, 0, 5);
      declare(D3DDECLUSAGE_COLOR, 1, 6);
      for (DWORD set = 0; set < 4; ++set) declare(D3DDECLUSAGE_TEXCOORD, set, 7 + set);
    }
    // Takes four constants in a row, one for each component of the position.
    add({D3DSIO_M4x4, To(D3DSPR_RASTOUT, 0), From(D3DSPR_INPUT, 0), From(D3DSPR_CONST, 0)});
    // What it leaves out has a value all the same.
    for (DWORD colour = 0; colour < 2; ++colour) {
      if (Maybe(8)) continue;
      add({D3DSIO_MOV, To(D3DSPR_TEMP, 0), From(D3DSPR_INPUT, 5 + colour)});
      add({OneOf({D3DSIO_MUL, D3DSIO_ADD, D3DSIO_MAX, D3DSIO_MIN}), To(D3DSPR_ATTROUT, colour), From(D3DSPR_TEMP, 0),
           From(D3DSPR_CONST, 4 + Below(4))});
    }
    for (DWORD set = 0; set < 4; ++set) {
      if (Maybe(8)) continue;
      add({D3DSIO_MOV, To(D3DSPR_TEMP, 1), From(D3DSPR_INPUT, 7 + Below(4))});
      // Multiplies by the constant and adds the original, which scales by 1 to 2, as these
      // constants lie between 0 and 1.
      add({D3DSIO_MAD, To(D3DSPR_TEXCRDOUT, set), From(D3DSPR_TEMP, 1), From(D3DSPR_CONST, 4 + Below(4)),
           From(D3DSPR_TEMP, 1)});
    }
    // No order of components is given, so the x of constant 4 goes everywhere.
    if (Maybe()) add({D3DSIO_MOV, To(D3DSPR_RASTOUT, 1, 15), From(D3DSPR_CONST, 4, 0)});  // fog
    code.push_back(D3DSIO_END);
    return code;
  }

  void Shaders(host::D3dCommands& commands, uint32_t features) {
    if (IsOldest()) return;
    const bool isNine = runtime_ == host::Runtime::Nine;
    // Takes away the pixel shader that an earlier layer may have set.
    commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{0});
    if (features & kPixelShader) {
      const std::vector<DWORD> code = SomePixelShader(features);
      // Counts on over the whole test, so a new shader doesn't take the name of an earlier one.
      ++lastShader;
      // The commands that create it are also kept in shaders, beside the stream that is sent now.
      for (host::D3dCommands* made : {&commands, &shaders})
        made->Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{lastShader, DWORD(4 * code.size())}, code);
      commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{lastShader});
      std::array<float, 32> constants;
      for (float& constant : constants) constant = Part(-1, 1);
      commands.PixelConstants(0, constants);
    }
    if (!(features & kVertexShader)) return;
    const std::vector<DWORD> code = SomeVertexShader(isNine);
    // Odd, so that it can't be read as a vertex format: a counter of 5 gives 11. BindMesh and
    // BindStreams use it later, so this method has to run before them.
    vertexShader = 2 * ++lastShader + 1;
    for (host::D3dCommands* made : {&commands, &shaders})
      made->Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{vertexShader, DWORD(4 * code.size())},
                code);
    // View and projection in one, with a row in each constant: z becomes 1.2 z + 2.4, which is 1.2
    // (z + 3) - 1.2, and w is z + 3. The world matrix is left out. The sixteen values behind are
    // what the shader mixes with.
    std::array<float, 32> constants = {2.5f, 0, 0, 0, 0, 2.5f, 0, 0, 0, 0, 1.2f, 2.4f, 0, 0, 1, 3};
    for (int i = 16; i < 32; ++i) constants[i] = Part();
    commands.VertexConstants(0, constants);
  }

  // Six vertices make 2 triangles in a list and 4 in a strip or fan. Strips and fans need at least
  // 3 vertices, or the subtraction would wrap around.
  static uint32_t PrimitivesOf(DWORD type, uint32_t vertices) {
    switch (type) {
      case D3DPT_POINTLIST: return vertices;
      case D3DPT_LINELIST: return vertices / 2;
      case D3DPT_LINESTRIP: return vertices - 1;
      case D3DPT_TRIANGLELIST: return vertices / 3;
      default: return vertices - 2;
    }
  }
  // Later programs have one command for all shapes. The oldest have one for each shape, with and
  // without indices.
  void Draw(host::D3dCommands& commands, const Mesh& mesh, DWORD type) {
    if (!IsOldest()) {
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{type, 0, PrimitivesOf(type, mesh.count)});
      return;
    }
    struct { D3DHAL_DP2OPERATION plain, indexed; } constexpr kOld[] = {
        {D3DDP2OP_LINELIST, D3DDP2OP_INDEXEDLINELIST2},         {D3DDP2OP_LINESTRIP, D3DDP2OP_INDEXEDLINESTRIP},
        {D3DDP2OP_TRIANGLELIST, D3DDP2OP_INDEXEDTRIANGLELIST2}, {D3DDP2OP_TRIANGLESTRIP, D3DDP2OP_INDEXEDTRIANGLESTRIP},
        {D3DDP2OP_TRIANGLEFAN, D3DDP2OP_INDEXEDTRIANGLEFAN}};
    // The table begins with line lists. Points would come before it, but Known takes them away
    // from the oldest runtime.
    const auto& [plain, indexed] = kOld[type - D3DPT_LINELIST];
    // Skips the first vertex now and then. With more than 3 there are still enough left for a
    // triangle.
    const uint16_t first = mesh.count > 3 && Maybe();
    const uint32_t count = mesh.count - first;
    if (Maybe()) {
      commands.Command(plain, PrimitivesOf(type, count), D3DHAL_DP2STARTVERTEX{first});
      return;
    }
    std::vector<uint16_t> indices;
    // Counted from the first vertex. Every second one, around the end: five vertices and six
    // indices give 0, 2, 4, 1, 3, 0.
    for (uint32_t i = 0; i < mesh.count; ++i) indices.push_back(2 * i % count);
    const uint16_t primitives = PrimitivesOf(type, mesh.count);
    // Lists carry no more indices than their whole primitives use.
    indices.resize(type == D3DPT_LINELIST ? 2 * primitives : type == D3DPT_TRIANGLELIST ? 3 * primitives : mesh.count);
    commands.Command(indexed, primitives, D3DHAL_DP2STARTVERTEX{first}, indices);
  }
  void BindMesh(host::D3dCommands& commands, const Mesh& mesh) {
    // The oldest draws name no format of their own; it goes along with the vertices when Compare
    // sends them.
    if (IsOldest()) return;
    const bool isNine = runtime_ == host::Runtime::Nine;
    commands.Add(isNine ? D3DDP2OP_SETVERTEXSHADERDECL : D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{mesh.format});
    // With 0, as Compare sets it for each layer, no shader takes the place of the fixed transform.
    if (isNine) commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{vertexShader});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, mesh.stride});
  }
  // The same vertices, each part of them in a stream of its own or together with others.
  void BindStreams(host::D3dCommands& commands, const Mesh& mesh) {
    plain::Declaration declaration = plain::Declaration::FromFormat(mesh.format);
    std::array<std::vector<uint8_t>, 8> streams;
    std::array<uint32_t, 8> strides = {};
    // The second position and normal have index 1 and stand 24 and 12 bytes before the end of the
    // vertex.
    if (mesh.isTweened)
      for (const uint8_t usage : {D3DDECLUSAGE_POSITION, D3DDECLUSAGE_NORMAL})
        declaration.elements.push_back(
            {{0, uint16_t(mesh.stride - (usage == D3DDECLUSAGE_POSITION ? 24 : 12)), D3DDECLTYPE_FLOAT3, 0, usage, 1},
             ~0u});
    std::vector<D3DVERTEXELEMENT9> elements;
    // Sizes by declaration type: one to four floats, a colour, and four bytes.
    constexpr uint32_t kBytes[] = {4, 8, 12, 16, 4, 4};
    for (const plain::Element& element : declaration.elements) {
      D3DVERTEXELEMENT9 part = element.part;
      part.Stream = Below(8);
      // The part goes behind what the stream already has, so the stride so far is its offset.
      part.Offset = strides[part.Stream];
      strides[part.Stream] += kBytes[part.Type];
      elements.push_back(part);
    }
    // Copies the parts in the same order in which the offsets were given out. Only so does each
    // land where its declaration says.
    for (uint32_t i = 0; i < mesh.count; ++i)
      for (size_t k = 0; k < elements.size(); ++k) {
        // The old declaration tells where to read, the new one where to write.
        const uint8_t* from = &mesh.bytes[i * mesh.stride + declaration.elements[k].part.Offset];
        std::vector<uint8_t>& stream = streams[elements[k].Stream];
        stream.insert(stream.end(), from, from + kBytes[elements[k].Type]);
      }
    const DWORD name = 2 * ++lastShader + 1;
    for (host::D3dCommands* made : {&commands, &shaders})
      made->Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{name, DWORD(elements.size())},
                elements);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{name})
        .Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{vertexShader});
    for (DWORD i = 0; i < streams.size(); ++i) {
      // With eight streams drawn at random, some often stay without any part.
      if (streams[i].empty()) continue;
      // Data may begin 4 to 28 bytes into the buffer, so the stream's offset has to be respected.
      const uint32_t offset = 4 * Below(8);
      const auto buffer =
          directDraw->CreateBuffer({.bytes = offset + uint32_t(streams[i].size()), .isSystem = Maybe(3)});
      ASSERT_TRUE(buffer && buffer->Write(streams[i].data(), streams[i].size(), offset));
      both->plain.Add(*buffer);
      // Kept until Compare has sent the commands that name the buffer.
      buffers.push_back(buffer);
      commands.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{i, buffer->Handle(), offset, strides[i]});
    }
  }
  void Bind(host::D3dCommands& commands, const Mesh& mesh, uint32_t features) {
    // Tweened vertices need a declaration, as a vertex format has no place for their second
    // position.
    if (features & kStreams || mesh.isTweened) BindStreams(commands, mesh);
    else BindMesh(commands, mesh);
  }
  DWORD SomeType(uint32_t features) {
    if (features & kPoints) return D3DPT_POINTLIST;
    // A list or a strip of lines.
    if (features & kLines && Maybe()) return D3DPT_LINELIST + Below(2);
    // Lists, strips and fans follow each other in number.
    return features & kStrips ? D3DPT_TRIANGLELIST + Below(3) : DWORD{D3DPT_TRIANGLELIST};
  }
  Blending SomeBlending(host::D3dCommands& commands, uint32_t features) {
    Blending blending;
    if (features & kBlended) blending = {Below(4), Maybe()};
    // Indices take a beta of their own, so with them there are at most two weights.
    blending.weights = std::min(blending.weights, 3u - blending.hasIndices);
    // Tweening replaces the matrices; the two aren't combined.
    if (features & kTweened && Maybe()) blending = {.isTweened = true};
    commands.RenderFloat(D3DRS_TWEENFACTOR, Part());
    // One to three weights are their own value in this state. Indices without weights need the
    // special one, which uses a single matrix for each vertex.
    commands.Render(D3DRS_VERTEXBLEND, blending.isTweened    ? DWORD{D3DVBF_TWEENING}
                                       : blending.weights    ? blending.weights
                                       : blending.hasIndices ? DWORD{D3DVBF_0WEIGHTS}
                                                             : 0);
    commands.Render(D3DRS_INDEXEDVERTEXBLENDENABLE, blending.hasIndices);
    return blending;
  }

  // Random pictures with some of the features.
  void Compare(uint32_t features, uint32_t cases) {
    features = Known(features);
    // The seed and the number of cases can be given from outside, so that the SEED in a failure's
    // trace repeats that one case.
    const uint32_t seed = Given("SEED"), count = Given("CALLS", cases);
    uint64_t seen = 0, pixels = 0;
    for (uint32_t i = seed; i < seed + count; ++i) {
      SCOPED_TRACE(testing::Message() << "SEED=" << i << " CALLS=1");
      // Seeded for each case. The picture then doesn't depend on the cases that ran before.
      random.seed(1 + i);
      host::D3dCommands commands;
      // Scissors and write masks would also limit the clear, and the layers of the case before may
      // have changed the masks.
      commands.Scene(true)
          .Render(D3DRS_SCISSORTESTENABLE, 0)
          .Render(D3DRS_COLORWRITEENABLE, 15)
          .Render(D3DRS_STENCILWRITEMASK, 255);
      // 7 is colours, depths and stencil together.
      commands.Viewport(0, 0, kSide, kSide).Clear(7, random(), Part(), Below(4));
      both->Send(commands);
      for (uint32_t layer = 0; layer < 2; ++layer) {
        commands.Clear();
        vertexShader = 0;
        // Fog and SomePixelShader add to it, so each layer starts from 3 again.
        tolerance = 3;
        number = 2 * i + layer;
        Some(commands, features);
        Shaders(commands, features);
        const DWORD type = SomeType(features);
        // Stands before the vertices, whose format depends on the number of weights and indices.
        const Blending blending = SomeBlending(commands, features);
        const Mesh mesh =
            SomeVertices(features, type == D3DPT_TRIANGLELIST ? 3 + 3 * Below(2) : 4 + Below(4), blending);
        Bind(commands, mesh, features);
        Draw(commands, mesh, type);
        // Streams that come from user memory read the mesh passed here.
        both->Send(commands, {.data = mesh.bytes.data(),
                              .bytes = uint32_t(mesh.bytes.size()),
                              .count = mesh.count,
                              .format = mesh.format});
        // The draw has been sent, so the buffers that BindStreams kept for it can go.
        buffers.clear();

        // The next layer begins with the same pixels on both sides.
        for (host::DrawSurface* drawn : {target.get(), depth.get()}) {
          // Where three edges meet, or a moved place lies between two texels, a pixel may fall through all rules.
          // Texels that say where to look leave a few more open.
          const uint32_t spared = byTexels ? 8 : 1;
          EXPECT_EQ(both->plain.Difference(*drawn, tolerance, spared), "")
              << (drawn == depth.get() ? "depths" : "colours");
          const plain::Image& image = both->plain.Of(*drawn);
          // Open pixels are those for which the rules leave the result undecided, so they say
          // nothing about the board.
          for (size_t at = 0; at < image.pixels.size(); ++at) seen += !image.IsOpen(at);
          pixels += image.pixels.size();
          ASSERT_TRUE(both->plain.Add(*drawn));
        }
      }
      both->Send(host::D3dCommands().Scene(false));
      // Further cases would only repeat the noise, and the trace has named the seed already.
      if (HasFailure()) return;
    }
    // Guards against pictures in which nearly everything is open and the comparison proves little.
    EXPECT_GT(seen, pixels / 2);
  }

  Surface target, depth;
  std::vector<Surface> textures;
  std::vector<std::shared_ptr<host::D3dBuffer>> buffers;
  std::optional<Both> both;
  // Has no value until Begin sets it.
  host::Runtime runtime_;
  // One counter serves pixel shaders, vertex shaders and declarations. The second is the name of
  // this layer's vertex shader, or 0.
  DWORD lastShader = 0, vertexShader = 0;
  bool isShaderBump = false;
  DWORD byTexels = 0;  // the shader's instruction that goes by the first unit's texels, if it has one
  uint32_t tolerance = 3;  // in steps of a channel
  // Twice the case's number plus the layer, which keeps the turns of byTexels the same when a case
  // is repeated alone.
  uint32_t number = 0;     // of the layer
  host::D3dCommands shaders;  // all that were made
  std::mt19937 random;
};

}  // namespace drawn
