// Programs that draw beside each other, each in its own way. All know what they have drawn.
#pragma once

#include "driver/surface/surface.h"
#include "host/engine/direct3d.h"
#include "platform/kernel.h"
#include "tests/client/everything.h"
#include "tests/client/liar.h"
#include "tests/d3d/any_commands.h"
#include "tests/d3d/pixel/shader_tokens.h"
#include "tests/d3d/plain_device.h"
#include "tests/ddvideo/foretold_film.h"
#include "tests/escape/utility_requests.h"
#include "tests/session/films.h"
#include "tests/session/mixed_desk.h"

namespace mixed {

// Has a window that moves, and is covered in part.
class Windowed : public Program {
 public:
  static constexpr LONG kWidth = 72, kHeight = 56;
  explicit Windowed(Desk& desk) : Program(desk), window(*desk.Display().Surface(), Area()), image(kWidth, kHeight) {}
  void GiveUp() override {
    // After a refusal the expected picture is unknown, so what the display holds in the visible
    // parts of the window becomes the expectation. Hidden programs draw nothing there and have
    // nothing to take over.
    if (!desk.isHidden) desk.Accept(window.Visible());
  }
  RECTL Area() const override { return {origin.x, origin.y, origin.x + kWidth, origin.y + kHeight}; }

 protected:
  void Move() {
    // The cast comes before the subtraction, so the corner may be negative. On a desktop 640 wide,
    // left lies from -20 to 619: the window may stick out on each side, but at least 21 of its
    // columns stay on the desktop, and likewise 21 rows.
    origin = {LONG(Any(desk.Width())) - 20, LONG(Any(desk.Height())) - 20};
    window.Move(Area());
    // None, one or two rectangles. They are kept because Knot::Cover() has to join them with the
    // windows of others whenever those move.
    above.resize(Any(3));
    for (RECTL& part : above) part = AnyPart(desk.Width(), desk.Height());
    window.Cover(above);
  }

  // Has to stay declared before the window: the constructor calls Area() for it, which reads this
  // corner.
  POINTL origin = {10, 10};
  host::Window window;
  std::vector<RECTL> above;
  Image image;  // what it shows
};

// Draws with DirectDraw, or Direct3D.
class Drawer : public Windowed {
 public:
  explicit Drawer(Desk& desk) : Windowed(desk) { Start(); }
  ~Drawer() {
    // Half of the programs end as processes while the screen surface and DirectDraw may still be
    // there. The members go only after this body, so both orders of taking down get their turn.
    if (Any(2)) process.End();
  }
  // Stop() is virtual: a derived program drops what it made before the base drops the screen and
  // DirectDraw. Start() then takes the display that the desk has now, which may be another object
  // than before. The surfaces of the derived classes aren't made here, but by their next Step(),
  // when it finds them missing.
  void LoseMemory() override {
    Stop();
    Start();
  }

 protected:
  virtual void Stop() {
    // The surface goes before the object that created it. Derived classes keep the same order by
    // calling this one last.
    screen.reset();
    directDraw.reset();
  }
  void Start() {
    directDraw.emplace(desk.Display(), process);
    screen = directDraw->Create({.caps = DDSCAPS_PRIMARYSURFACE});
    ASSERT_TRUE(screen);
  }
  // The caller must have brought `image` up to date with the picture, because the desktop is
  // expected to show `image` afterwards. Nothing is drawn while a game has the screen or nobody
  // sees this desktop, since the expectation wouldn't hold there.
  void Show(host::DrawSurface& picture) {
    if (desk.screen || desk.isHidden) return;
    const RECTL area = Area(), seen = host::Intersect(area, {0, 0, desk.Width(), desk.Height()});
    if (host::IsEmpty(seen)) return;
    // What sticks out of the desktop is cut from the source as well, so nothing is stretched. With
    // the window at x = -20 the target begins at 0 and the source at 20.
    const RECTL from = {seen.left - area.left, seen.top - area.top, seen.right - area.left, seen.bottom - area.top};
    ASSERT_EQ(screen->Blt(seen, picture, from, {.window = &window, .presents = Any(2) != 0}), DD_OK);
    desk.Expect(window, origin, image);
  }
  // `vague`: where it may look like anything.
  std::string Compare(host::DrawSurface& surface, const Image& expected, const RECTL& vague = {}) {
    const std::vector<uint32_t> found = surface.Read();
    if (found.size() != expected.pixels.size()) return "no pixels";
    for (LONG i = 0; i < LONG(found.size()); ++i) {
      const LONG x = i % expected.width, y = i / expected.width;
      if (host::Contains(vague, {x, y, x + 1, y + 1})) continue;
      // Only the lower 24 bits count; a fourth byte may hold anything. The expected colour goes
      // through PixelOf() first, because the surface holds pixels of the desktop's depth.
      if ((found[i] ^ desk.PixelOf(expected.pixels[i])) & 0xFFFFFF)
        return (std::ostringstream() << x << ", " << y << ": " << std::hex << found[i] << " in place of "
                                     << desk.PixelOf(expected.pixels[i]))
            .str();
    }
    return "";
  }

  host::Process process;
  std::optional<host::DirectDraw> directDraw;
  Surface screen;
};

class Sprites : public Drawer {
 public:
  using Drawer::Drawer;
  ~Sprites() { sprites_.clear(); }

  void Step() override {
    // Two sprites are the least for copying between them, and Any() may not be asked with zero.
    // From two to five, one step in six makes another; at six no more are added. Sprites also go
    // again below, so the number keeps changing.
    if (sprites_.size() < 2 || (sprites_.size() < 6 && !Any(6))) return Make();
    Sprite &one = sprites_[Any(sprites_.size())], &other = sprites_[Any(sprites_.size())];
    const RECTL part = AnyPart(kWidth, kHeight);
    switch (Any(8)) {
      case 0: {
        const uint32_t colour = AnyColour();
        ASSERT_EQ(one.surface->Fill(part, desk.PixelOf(colour)), DD_OK);
        return one.image.Fill(part, colour);
      }
      case 1:
        if (&one == &other) return;
        // Source and target have the same place and size, so the copy in the image below needs no
        // scaling. A sprite is not copied onto itself.
        ASSERT_EQ(one.surface->Blt(part, *other.surface, part), DD_OK);
        for (LONG y = part.top; y < part.bottom; ++y)
          for (LONG x = part.left; x < part.right; ++x) one.image.At(x, y) = other.image.At(x, y);
        return;
      case 2:
        // Write() changes the image before it knows whether the surface took the pixels. After a
        // refusal the two no longer belong together, and the sprite has to go. Its index comes
        // from its address, as the reference was taken by chance.
        if (!Write(one)) sprites_.erase(sprites_.begin() + (&one - sprites_.data()));
        return;
      case 3: return Move();
      case 4:
        // Comes first, because Show() tells the desk to expect `image`, not the sprite's own.
        image = one.image;
        return Show(*one.surface);
      case 5: sprites_.erase(sprites_.begin() + Any(sprites_.size())); break;
      case 6: return TakeFromScreen(one, part);
      case 7: return FillOnScreen();
    }
  }
  std::string Difference() override {
    std::string text;
    for (Sprite& sprite : sprites_)
      if (text.empty()) text = Compare(*sprite.surface, sprite.image);
    return text;
  }

 private:
  struct Sprite {
    Surface surface;
    Image image{kWidth, kHeight};
  };
  void Stop() override {
    sprites_.clear();
    Drawer::Stop();
  }
  void Make() {
    // Local video memory is listed twice, so half of the sprites ask for it and a quarter for each
    // of the others. Copies between two sprites thus also cross from one kind of memory to
    // another.
    constexpr DWORD kPlaces[] = {DDSCAPS_LOCALVIDMEM, DDSCAPS_LOCALVIDMEM, DDSCAPS_NONLOCALVIDMEM,
                                 DDSCAPS_SYSTEMMEMORY};
    HRESULT why;
    Sprite sprite = {directDraw->Create(
        {.width = kWidth, .height = kHeight, .caps = DDSCAPS_OFFSCREENPLAIN | kPlaces[Any(4)]}, &why)};
    if (!sprite.surface) {
      // A lack of video memory is the one refusal that passes. The step then ends without a new
      // sprite, and a later one tries again.
      EXPECT_EQ(why, DDERR_OUTOFVIDEOMEMORY);
      return;
    }
    // A sprite joins the list only once its pixels are known; Difference() compares each one in
    // the list in full.
    if (Write(sprite)) sprites_.push_back(std::move(sprite));
  }
  bool Write(Sprite& sprite) {
    std::vector<uint32_t> pixels;
    // One assignment feeds both sides: the image keeps the colour, the surface gets the pixel that
    // this depth makes of it.
    for (uint32_t& colour : sprite.image.pixels) pixels.push_back(desk.PixelOf(colour = AnyColour()));
    const bool isDone = sprite.surface->Write(pixels);
    EXPECT_TRUE(isDone || desk.MayLack());
    return isDone;
  }

  // Whatever others have drawn there.
  void TakeFromScreen(Sprite& sprite, const RECTL& part) {
    // The source must lie wholly on the desktop, which therefore has to be larger than a sprite in
    // both directions: Any() divides by the difference.
    const POINTL by = {LONG(Any(desk.Width() - kWidth)), LONG(Any(desk.Height() - kHeight))};
    if (desk.screen || desk.isHidden) return;
    ASSERT_EQ(
        sprite.surface->Blt(part, *screen, {part.left + by.x, part.top + by.y, part.right + by.x, part.bottom + by.y}),
        DD_OK);
    for (LONG y = part.top; y < part.bottom; ++y)
      for (LONG x = part.left; x < part.right; ++x) {
        const POINTL at = {x + by.x, y + by.y};
        // With a palette the image keeps the index itself, since PixelOf() takes the low byte:
        // index 7 stays 7, while its palette colour, say 0xFF0000, would become 0. With 16 bits
        // the widened colour narrows back to the same pixel: 0xF800 becomes 0xFF0000 and then
        // 0xF800 again.
        sprite.image.At(x, y) = desk.bits == 8 ? desk.Plain().Pixel(at.x, at.y) : desk.ColourAt(at);
      }
  }
  // Without a picture of its own.
  void FillOnScreen() {
    const std::vector<RECTL> visible = window.Visible();
    // A window that is covered completely has no rectangle to choose from, and Any() can't be
    // asked with zero.
    if (desk.screen || desk.isHidden || visible.empty()) return;
    // The desktop may have become smaller since the window was made.
    const RECTL part = host::Intersect(visible[Any(visible.size())], {0, 0, desk.Width(), desk.Height()});
    if (host::IsEmpty(part)) return;
    const uint32_t pixel = desk.PixelOf(AnyColour());
    // This fill is given no window to clip it, so it stays within one of the visible rectangles.
    ASSERT_EQ(screen->Fill(part, pixel), DD_OK);
    for (LONG y = part.top; y < part.bottom; ++y)
      for (LONG x = part.left; x < part.right; ++x) desk.Expect({x, y}, pixel);
  }

  std::vector<Sprite> sprites_;
};

// Has the whole screen for a while, and flips it.
class FullScreen : public Program {
 public:
  explicit FullScreen(Desk& desk) : Program(desk) { Begin(); }
  ~FullScreen() {
    // Half of the time the process ends while its chain still exists, otherwise the chain is
    // released first.
    if (Any(2)) process_.End();
    End();
    // The display still holds the game's pixels, so the desktop has to be drawn anew, after End()
    // has given its place back. The artist must still exist here, which is why Desk::Close()
    // clears the programs before it lets the artist go.
    desk.artist->Repaint();
  }

  void Step() override {
    if (!chain_) return;
    const RECTL part = AnyPart(desk.Width(), desk.Height());
    const uint32_t colour = AnyColour();
    // The images follow the order of the chain: the first is on the screen, the second is the back
    // buffer that comes next.
    ASSERT_EQ(chain_->Back().Fill(part, desk.PixelOf(colour)), DD_OK);
    images_[1].Fill(part, colour);
    if (Any(2)) return;
    ASSERT_EQ(chain_->Flip(), DD_OK);
    // What was shown becomes the last back buffer and keeps its pixels: with two back buffers A,
    // B, C turns into B, C, A. The contents move but the vector's elements stay where they are, so
    // desk.screen still points to the picture that is shown.
    std::rotate(images_.begin(), images_.begin() + 1, images_.end());
  }
  // Finds no difference by itself: the desk compares the outputs with desk.screen. That happens
  // after the programs have been asked, so waiting here makes sure that the flip which Step() has
  // already counted has taken place.
  std::string Difference() override {
    while (chain_ && chain_->FlipStatus() == DDERR_WASSTILLDRAWING) KernelPause("test: flip");
    return "";
  }
  void LoseMemory() override {
    End();
    Begin();
  }

 private:
  void Begin() {
    directDraw_.emplace(desk.Display(), process_);
    HRESULT why;
    const DWORD backs = 1 + Any(2);
    chain_ = directDraw_->Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = backs}, &why);
    if (!chain_) {
      // Without a chain the program idles: Step() returns at once and the desktop remains what is
      // expected. Only LoseMemory() tries again.
      EXPECT_TRUE(why == DDERR_OUTOFVIDEOMEMORY || desk.ShowsOther()) << std::hex << why;
      return;
    }
    images_.assign(backs + 1, Image(desk.Width(), desk.Height()));
    // With one back buffer the last is also the first and is filled twice; with two, this reaches
    // all three surfaces. They then match the new images, which begin as zeros.
    for (host::DrawSurface* each : {chain_.get(), &chain_->Back(), &chain_->Back(backs - 1)})
      ASSERT_EQ(each->Fill({0, 0, desk.Width(), desk.Height()}, 0), DD_OK);
    // Only after assign(), which may move the elements. End() takes the pointer back before the
    // images can go.
    desk.screen = &images_[0];
    desk.artist->isScreenTaken = true;
  }
  void End() {
    chain_.reset();
    directDraw_.reset();
    desk.screen = nullptr;
    desk.artist->isScreenTaken = false;
  }

  host::Process process_;
  std::optional<host::DirectDraw> directDraw_;
  Surface chain_;
  std::vector<Image> images_;  // in the order in which they are shown
};

// Draws rectangles before and behind others, some of them with a texture, through any of the runtimes.
class Game : public Drawer {
 public:
  explicit Game(Desk& desk) : Drawer(desk) { Begin(); }

  void Step() override {
    // Begin() leaves no target if anything was refused, so each step tries again until there is
    // memory.
    if (!target_) return Begin();
    const uint32_t what = Any(6);
    if (what == 0) return Move();
    // After a slanted figure `right` is at least 2, so it tells whether part of the picture is
    // vague. Such a picture may be moved but has to be cleared before it is shown or drawn over;
    // otherwise pixels that nobody can foretell would reach the desktop's expectation.
    if (what == 1 || vague_.right) return Clear();
    if (what == 2) return Show(*target_);
    Draw(what == 3);
  }
  std::string Difference() override { return target_ ? Compare(*target_, image, vague_) : ""; }

 private:
  static constexpr LONG kTexels = 32;
  // Names the vertex shader as well as the pixel shader. The runtime Eight passes a shader or a
  // vertex format in the same field, and none of the formats that Draw() puts together is 3.
  static constexpr DWORD kShader = 3;
  // Where the colour comes from, and who places the vertices.
  enum Way : uint32_t { kFlat, kTextured, kFactor, kComputed, kPlaced, kLit, kShaded, kWays };

  // The context goes before the surfaces on which it draws, and these before DirectDraw.
  void Stop() override {
    context_.reset();
    target_ = depth_ = texture_ = nullptr;
    Drawer::Stop();
  }
  // All or nothing: if a surface is refused or the context doesn't open, the end of the function
  // drops the target, and with that Step() knows that nothing is ready.
  void Begin() {
    const auto make = [&](const host::SurfaceWish& wish) {
      HRESULT why = DD_OK;
      const Surface surface = directDraw->Create(wish, &why);
      EXPECT_TRUE(surface || why == DDERR_OUTOFVIDEOMEMORY) << std::hex << why;
      return surface;
    };
    target_ = make(
        {.width = kWidth, .height = kHeight, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM});
    const DDPIXELFORMAT depth =
        desk.bits == 16 ? host::DepthFormat(16, 0xFFFF) : host::DepthFormat(32, 0xFFFFFF, 8, 0xFF000000);
    depth_ = make({.width = kWidth, .height = kHeight, .format = depth, .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    texture_ = make({.width = kTexels, .height = kTexels, .caps = DDSCAPS_TEXTURE | DDSCAPS_LOCALVIDMEM});
    if (target_ && depth_ && texture_) {
      // The driver keeps its own surface object behind this reserved field. Its depth placement is
      // what the board gets together with the number of rows.
      const auto* surface = reinterpret_cast<const CSurface*>(depth_->Local()->lpGbl->dwReserved1);
      desk.session.board.SetDepthHeight(surface->layouts[kUsageDepth].placement, kHeight);
      for (uint32_t& texel : texels_.pixels) texel = AnyColour();
      std::vector<uint32_t> pixels;
      for (const uint32_t texel : texels_.pixels) pixels.push_back(desk.PixelOf(texel));
      ASSERT_TRUE(texture_->Write(pixels));
      constexpr host::Runtime kRuntimes[] = {host::Runtime::Seven, host::Runtime::Eight, host::Runtime::Nine};
      runtime_ = kRuntimes[Any(3)];
      context_.emplace(*directDraw, *target_, depth_.get(), runtime_);
      if (context_->IsOpen()) {
        constexpr DWORD kVertexCode[] = {D3DVS_VERSION(1, 1), 31,         0x80000000, 0x900F0000,
                                         D3DSIO_MOV,          0xC00F0000, 0x90E40000, D3DSIO_MOV,
                                         0xD00F0000,          0xA0E40004, D3DSIO_END};
        // The older ones say by themselves where their vertices come from: a place, a colour, coordinates.
        constexpr DWORD kOldInputs[] = {0x20000000, 0x40020000, 0x40040005, 0x40010007, 0xFFFFFFFF};
        constexpr DWORD kOldCode[] = {D3DVS_VERSION(1, 1), D3DSIO_MOV, 0xC00F0000, 0x90E40000,
                                      D3DSIO_MOV,          0xD00F0000, 0xA0E40004, D3DSIO_END};
        // Copies constant 0 to the output. Draw() puts the colour there for kComputed.
        const std::vector<uint32_t> pixelCode = ps::Shader().Add(D3DSIO_MOV, ps::To(ps::r), ps::From(ps::c)).End();
        host::D3dCommands commands = plain::InitialStates(runtime_);
        commands.Viewport(0, 0, kWidth, kHeight).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_ZENABLE, D3DZB_TRUE);
        commands.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
            .Stage(0, D3DTSS_TEXTUREMAP, texture_->Local()->lpSurfMore->dwSurfaceHandle);
        // Takes pixels of the target to the range from -1 to 1, with y turned over and z
        // unchanged: (0, 0) becomes (-1, 1), and the middle (36, 28) becomes (0, 0). Vertices that
        // the driver transforms can thus use the same numbers as those that are already on the
        // screen.
        commands.Transform(D3DTS_PROJECTION,
                           {{{2.0f / kWidth, 0, 0, 0}, {0, -2.0f / kHeight, 0, 0}, {0, 0, 1, 0}, {-1, 1, 0, 1}}});
        if (runtime_ == host::Runtime::Nine)
          commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{kShader, sizeof kVertexCode},
                       kVertexCode);
        if (runtime_ == host::Runtime::Eight)
          commands.Add(D3DDP2OP_CREATEVERTEXSHADER,
                       D3DHAL_DP2CREATEVERTEXSHADER{kShader, sizeof kOldInputs, sizeof kOldCode}, kOldInputs, kOldCode);
        if (runtime_ != host::Runtime::Seven)
          commands.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{kShader, DWORD(4 * pixelCode.size())},
                       pixelCode);
        // Says that the new context has no way set yet. The first Draw() then chooses one and
        // sends all its states, even if the context before had used the same.
        way_ = kWays;
        ASSERT_EQ(context_->Send(commands), DD_OK);
        return Clear();
      }
    }
    context_.reset();
    target_ = nullptr;
  }
  void Clear() {
    const uint32_t colour = AnyColour();
    // The board clears depths as a whole only together with the stencil.
    const DWORD what = D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | Any(2) * D3DCLEAR_STENCIL;
    // The depth 0.6 is the 6000 that depths_ gets below. Rectangles behind it leave no trace, so
    // some of them test that nothing is drawn.
    ASSERT_EQ(context_->Send(host::D3dCommands().Clear(what, 0xFF000000 | colour, 0.6f)), DD_OK);
    image.Fill({0, 0, kWidth, kHeight}, colour);
    vague_ = {};
    std::fill(depths_.begin(), depths_.end(), 6000);
  }
  // Edges that are slanted may be smooth, and nobody knows how much so.
  void Draw(bool isSlanted) {
    const RECTL to = AnyPart(kWidth, kHeight);
    const uint32_t colour = AnyColour();
    uint32_t depth = 0;  // in no place like that before: it isn't computed in all ways alike
    // Looks for a depth that no pixel of the rectangle has. There are 9800 to choose from and at
    // most 72 * 56 = 4032 pixels, so one can be found. Even in a buffer of 16 bits, neighbours
    // among these depths lie more than 6 steps apart, which leaves room for rounding.
    for (bool isOther = false; !isOther;) {
      depth = 100 + Any(9800);
      isOther = true;
      for (LONG y = to.top; y < to.bottom; ++y)
        for (LONG x = to.left; x < to.right; ++x) isOther = isOther && depths_[y * kWidth + x] != depth;
    }
    host::D3dCommands commands;
    const uint32_t before = way_;
    if (way_ == kWays || !Any(3)) way_ = Any(kWays);
    // Seven gets no shaders in Begin(). This and the next replacement must come before `way_` is
    // compared with `before`, so that the states that are sent belong to the way that is really
    // used.
    if (runtime_ == host::Runtime::Seven && (way_ == kComputed || way_ == kShaded)) way_ = kPlaced;
    // Each pixel gets one texel, counted from the rectangle's corner. A rectangle wider or higher
    // than 32 would run past the texture, so it is drawn flat.
    if (way_ == kTextured && (to.right - to.left > kTexels || to.bottom - to.top > kTexels)) way_ = kFlat;
    const bool isPlaced = way_ == kPlaced || way_ == kLit, isOnScreen = !isPlaced && way_ != kShaded;
    const DWORD format = (isOnScreen ? D3DFVF_XYZRHW : D3DFVF_XYZ) | D3DFVF_DIFFUSE | D3DFVF_TEX1;
    // The context keeps its states between two calls, so they are sent only on a change. A state
    // that one way needs and another doesn't must be set for both, as lighting is here.
    if (way_ != before) {
      const DWORD shader = way_ == kShaded ? kShader : 0;
      if (runtime_ == host::Runtime::Nine) {
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{format});
        commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{shader});
      }
      if (runtime_ == host::Runtime::Eight)
        commands.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{shader ? shader : format});
      if (runtime_ != host::Runtime::Seven)
        commands.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{way_ == kComputed ? kShader : 0});
      // The texture is the first argument since Begin(). The other ways select the second, which
      // is the factor for kFactor and otherwise the vertex colour, whether that comes from the
      // vertices, the light or the vertex shader.
      commands.Render(D3DRS_LIGHTING, way_ == kLit)
          .Stage(0, D3DTSS_COLOROP, way_ == kTextured ? D3DTOP_SELECTARG1 : D3DTOP_SELECTARG2);
      commands.Stage(0, D3DTSS_COLORARG2, way_ == kFactor ? D3DTA_TFACTOR : D3DTA_DIFFUSE);
    }
    // Those that have it from elsewhere must not find it in the vertices.
    const float parts[] = {(colour >> 16) / 255.0f, (colour >> 8 & 0xFF) / 255.0f, (colour & 0xFF) / 255.0f, 1};
    DWORD ofVertices = ~colour;
    // For a way that takes its colour from a material, a factor or a constant, the vertices carry
    // the opposite: for 0x102030 they have 0xFFEFDFCF. A driver that reads the wrong source shows
    // a clear difference.
    switch (way_) {
      case kLit: commands.Material({{}, {}, {}, {parts[0], parts[1], parts[2], 1}, 0}); break;
      case kFactor: commands.Render(D3DRS_TEXTUREFACTOR, 0xFF000000 | colour); break;
      case kShaded: commands.VertexConstants(4, parts); break;
      case kComputed: commands.PixelConstants(0, parts); break;
      default: ofVertices = colour;
    }
    std::vector<DWORD> corners;
    const auto add = [&](std::initializer_list<float> floats) {
      for (const float value : floats) corners.push_back(plain::AsBits(value));
    };
    const bool isFan = Any(2);
    for (const LONG y : {to.top, to.bottom})
      for (const LONG next : {to.left, to.right}) {
        // A strip goes left, right along the top and left, right along the bottom. A fan has to go
        // around, so its bottom row is mirrored: for 10 to 30, the order 10, 30 becomes 30, 10.
        const LONG x = isFan && y == to.bottom ? to.left + to.right - next : next;
        // Pixel centres lie on whole numbers here, so edges are placed half a pixel earlier. A
        // rectangle from 10 to 20 then covers the pixels 10 to 19, with no centre on an edge.
        const float left = x - 0.5f, top = y - 0.5f, z = depth / 10000.0f;
        // Neither the driver nor the shader applies the projection in this way, so its arithmetic
        // is done here.
        if (way_ == kShaded) add({2 * left / kWidth - 1, 1 - 2 * top / kHeight, z});
        else add({left, top, z});
        if (isOnScreen) add({1});
        corners.push_back(0xFF000000 | ofVertices);
        add({float(x - to.left) / kTexels, float(y - to.top) / kTexels});
      }
    // One triangle uses the first three corners, and its long side is the slanted edge. Two make
    // the whole rectangle.
    const uint16_t count = isSlanted ? 1 : 2;
    if (runtime_ != host::Runtime::Seven) {
      // The size of one vertex in bytes equals the number of words in all four: 28 words are 112
      // bytes, or 28 for each corner.
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, DWORD(corners.size())});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE,
                   D3DHAL_DP2DRAWPRIMITIVE{isFan ? D3DPT_TRIANGLEFAN : D3DPT_TRIANGLESTRIP, 0, count});
    } else if (!isFan) {
      commands.Command(D3DDP2OP_TRIANGLESTRIP, count, D3DHAL_DP2STARTVERTEX{0});
    } else if (isSlanted && Any(2)) {
      commands.Command(D3DDP2OP_LINELIST_IMM, 2, corners);
    } else {
      // Here the vertices stand in the command stream itself, so only those that are used may
      // follow: count + 2 of them. On the screen a vertex has 7 words, which makes 21 for one
      // triangle and 28 for two.
      const std::span used(corners.data(), corners.size() / 4 * (count + 2));
      commands.Command(D3DDP2OP_TRIANGLEFAN_IMM, count, D3DHAL_DP2TRIANGLEFAN_IMM{~0u}, used);
    }
    if (isSlanted) vague_ = {to.left - 1, to.top - 1, to.right + 1, to.bottom + 1};  // lines may end a pixel further
    ASSERT_EQ(
        context_->Send(commands,
                       {.data = corners.data(), .bytes = uint32_t(4 * corners.size()), .count = 4, .format = format}),
        DD_OK);
    // Follows a depth test that lets the nearer or equal one through. For a slanted figure this
    // counts the whole rectangle as drawn, which is more than was covered; `vague_` hides that
    // until the next Clear() makes image and depths certain again.
    for (LONG y = to.top; y < to.bottom; ++y)
      for (LONG x = to.left; x < to.right; ++x) {
        uint32_t& before = depths_[y * kWidth + x];
        if (depth > before) continue;
        before = depth;
        image.At(x, y) = way_ == kTextured ? texels_.At(x - to.left, y - to.top) : colour;
      }
  }

  Surface target_, depth_, texture_;
  Image texels_{kTexels, kTexels};
  std::vector<uint32_t> depths_ = std::vector<uint32_t>(kWidth * kHeight);  // in parts of 10000
  uint32_t way_ = kWays;
  RECTL vague_ = {};
  host::Runtime runtime_ = host::Runtime::Nine;
  std::optional<host::D3dContext> context_;
};

// Sends streams of commands that no runtime would write. They reach only surfaces of its own.
class Rambler : public Drawer, drawn::AnyCommands {
 public:
  // The streams follow from the common random numbers, so the same seed leads to the same
  // commands.
  explicit Rambler(Desk& desk) : Drawer(desk) { random.seed(mixed::random()); }
  // Contexts and surfaces go before the base may end the process.
  ~Rambler() { Stop(); }

  void Step() override {
    if (!target_) return Begin();
    // Up to three contexts draw on the same target at once, each with a runtime of its own. Now
    // and then one is closed, and a new one takes its place with another choice of runtime and
    // depth buffer.
    std::optional<host::D3dContext>& context = contexts_[Any(3)];
    constexpr host::Runtime kRuntimes[] = {host::Runtime::Seven, host::Runtime::Eight, host::Runtime::Nine};
    if (context && !Any(20)) context.reset();
    if (!context) context.emplace(*directDraw, *target_, Any(2) ? depth_.get() : nullptr, kRuntimes[Any(3)]);
    if (!context->IsOpen()) return context.reset();
    for (uint32_t calls = 1 + Any(10); calls; --calls) {
      host::D3dCommands commands = Legal();
      if (Any(4)) Spoil(commands.Bytes());
      host::D3dVertices vertices = {
          .data = numbers_.data(), .bytes = uint32_t(4 * numbers_.size()), .count = Any(50), .format = D3DFVF_TLVERTEX};
      // Each of the three is odd in one call of four, independently of the others, so bad values
      // also meet good ones.
      for (uint32_t* word : {&vertices.count, &vertices.offset, &vertices.format})
        if (!Any(4)) *word = Odd();
      // The answer isn't looked at: with such streams a refusal is as good as a success. What
      // counts is that the call returns and that the other programs still find their pixels.
      context->Send(commands, vertices);
    }
  }
  std::string Difference() override { return ""; }

 private:
  void Stop() override {
    for (auto& context : contexts_) context.reset();
    target_ = depth_ = texture_ = nullptr;
    Drawer::Stop();
  }
  void Begin() {
    target_ = directDraw->Create(
        {.width = kWidth, .height = kHeight, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE | DDSCAPS_LOCALVIDMEM});
    depth_ = directDraw->Create({.width = kWidth,
                                 .height = kHeight,
                                 .format = host::DepthFormat(16, 0xFFFF),
                                 .caps = DDSCAPS_ZBUFFER | DDSCAPS_LOCALVIDMEM});
    texture_ = directDraw->Create({.width = 32, .height = 32, .caps = DDSCAPS_TEXTURE, .levels = 6});
    // Begins anew each time, so that no handle of a surface that Stop() has dropped remains. Only
    // handles of its own surfaces are added, which is what keeps the commands away from those of
    // others.
    names = {0, 0xFFFFF};
    for (const Surface& surface : {target_, depth_, texture_})
      if (surface) names.push_back(surface->Local()->lpSurfMore->dwSurfaceHandle);
    // Missing depth or texture doesn't stop this program; only a missing target makes Step() begin
    // again.
    if (!depth_) return;
    const auto* surface = reinterpret_cast<const CSurface*>(depth_->Local()->lpGbl->dwReserved1);
    desk.session.board.SetDepthHeight(surface->layouts[kUsageDepth].placement, kHeight);
  }

  Surface target_, depth_, texture_;
  std::optional<host::D3dContext> contexts_[3];
  // These are 1600 bytes. A vertex of the usual format has 32, so the largest ordinary count, 49,
  // needs 1568 and fits; the odd counts and offsets may reach beyond.
  const std::vector<float> numbers_ = std::vector<float>(400, 0.5f);
};

// Decodes a film whose macroblocks have one colour each.
class Player : public Drawer {
 public:
  explicit Player(Desk& desk) : Drawer(desk) { Begin(); }

  void Step() override {
    if (!player_) return Begin();
    // A picture may be foretold from another one but not from itself, since it would be read while
    // it is written. When both numbers are the same, the picture is decoded without a reference.
    const int to = Any(kPictures), from = Any(kPictures);
    switch (Any(4)) {
      case 0: return Move();
      case 1: return desk.screen || desk.isHidden ? void() : Present(to);
      default: return Decode(to, to != from && Any(2) ? from : -1);
    }
  }
  std::string Difference() override {
    for (int i = 0; player_ && i < kPictures; ++i)
      if (const int distance = Distance(player_->Read(i), films_[i]))
        return "picture " + std::to_string(i) + " by " + std::to_string(distance);
    return "";
  }

 private:
  static constexpr LONG kFilmWidth = 64, kFilmHeight = 48, kSide = 16, kPictures = 3;

  void Stop() override {
    player_.reset();
    Drawer::Stop();
  }
  void Begin() {
    player_.emplace(*directDraw, kFilmWidth, kFilmHeight);
    if (!player_->IsReady()) return player_.reset();
    // All pictures are decoded without a reference first. From then on any of them may serve as
    // one, and each can be compared with its film.
    for (int i = 0; i < kPictures; ++i) Decode(i, -1);
  }
  void Decode(int to, int from) {
    std::vector<Macroblock> macroblocks(kFilmWidth / kSide * kFilmHeight / kSide);
    for (int address = 0; Macroblock& macroblock : macroblocks) {
      macroblock.address = address++;
      if (from >= 0) macroblock.type = kMacroblockForward | kMacroblockFrameMotion;
      const int values[] = {int(Any(100)) - 50, int(Any(60)) - 30, int(Any(60)) - 30};
      // The first four blocks are brightness and share values[0]; block 4 gets values[1] and block
      // 5 values[2].
      for (int i = 0; i < 6; ++i) macroblock.blocks[i].fill(values[std::max(0, i - 3)]);
      // Keeps the film in step with what the driver is about to decode. Without a reference the
      // first film is only passed along, as the macroblock's type doesn't ask for a forward one
      // then.
      Foretell(films_[to], macroblock, &films_[std::max(from, 0)], nullptr);
    }
    ASSERT_EQ(player_->Send(to, macroblocks, from, -1, 1 + Any(2)), DD_OK);
  }
  // Filters mix colours where macroblocks meet, which is taken as it comes.
  void Present(int picture) {
    const RECTL area = {origin.x, origin.y, origin.x + kFilmWidth, origin.y + kFilmHeight};
    const RECTL seen = host::Intersect(area, {0, 0, desk.Width(), desk.Height()});
    if (host::IsEmpty(seen)) return;
    const RECTL from = {seen.left - area.left, seen.top - area.top, seen.right - area.left, seen.bottom - area.top};
    ASSERT_EQ(screen->Blt(seen, *player_->pictures[picture], from, {.window = &window}), DD_OK);
    const auto shown = host::Read(*desk.Display().Surface());
    const Film& film = films_[picture];
    // The window is 72 by 56 but the film only 64 by 48, so the loops stop at the film's edges.
    // The rest of the window keeps what was there.
    for (const RECTL& part : window.Visible())
      for (LONG y = part.top; y < std::min(part.bottom, seen.bottom); ++y)
        for (LONG x = part.left; x < std::min(part.right, seen.right); ++x) {
          // Taken over as it is for the desktop's later comparison, so the few samples below are
          // all that tests the colours of this blit.
          desk.Expect({x, y}, shown->Pixel(x, y));
          const LONG column = x - area.left, row = y - area.top;
          // Only the pixel in the middle of each macroblock is compared, as at columns 8, 24, 40
          // and 56. It lies far enough from the borders for filters not to matter.
          if (column % kSide != kSide / 2 || row % kSide != kSide / 2) continue;
          // The two colour planes have half the size in both directions: the pixel (24, 8) finds
          // its colour at (12, 4).
          const Yuv sample = {film.At(0, column, row), film.At(1, column / 2, row / 2),
                              film.At(2, column / 2, row / 2)};
          const uint32_t found = desk.ColourAt({x, y}), expected = ColourOf(sample);
          for (uint32_t k = 0; k < 24; k += 8)
            ASSERT_NEAR(found >> k & 0xFF, expected >> k & 0xFF, desk.bits == 16 ? 10 : 4) << x << ", " << y;
        }
  }

  std::optional<FilmPlayer> player_;
  std::vector<Film> films_ = std::vector<Film>(kPictures, Film(kFilmWidth, kFilmHeight));
};

// Has a film that the head lays over its desktop.
class Overlay : public Drawer {
 public:
  explicit Overlay(Desk& desk) : Drawer(desk) { Begin(); }
  // The desk points to this program's image and must not keep it.
  ~Overlay() { desk.film = nullptr; }

  void Step() override {
    if (!film_) return Begin();
    switch (Any(4)) {
      case 0:
        ASSERT_EQ(film_->HideOverlay(*screen), DD_OK);
        desk.film = nullptr;
        return;
      case 1:
      case 2: return Show();
      default:
        // A hidden film gets no new frames, because nothing would show them.
        if (!desk.film) return;
        // Changes the image to which desk.film points, before the flip has happened. Until then
        // the outputs show the older frame, and Difference() has to wait for the flip before the
        // desk looks.
        Write(film_->Back(), image);
        ASSERT_EQ(film_->Flip(), DD_OK);
    }
  }
  std::string Difference() override {
    while (film_ && film_->FlipStatus() == DDERR_WASSTILLDRAWING) KernelPause("test: flip");
    return "";
  }

 private:
  void Stop() override {
    desk.film = nullptr;
    film_.reset();
    Drawer::Stop();
  }
  void Begin() {
    film_ = directDraw->Create({.width = kWidth,
                                .height = kHeight,
                                .format = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF),
                                .caps = DDSCAPS_OVERLAY,
                                .backBuffers = 1});
    if (!film_) return;
    desk.isFilmCoarse = false;
    Write(*film_, image);
    Show();
  }
  static void Write(host::DrawSurface& frame, Image& image) {
    const uint32_t colour = AnyColour();
    // Each pixel differs from its neighbours, so a shifted film is noticed. Pixel 0x12 is the
    // colour with 0x121212 turned over in it, and the one a row further down has an index greater
    // by 72. The pattern repeats after 256 pixels.
    for (LONG i = 0; i < kWidth * kHeight; ++i) image.pixels[i] = colour ^ (i & 0xFF) * 0x010101;
    ASSERT_TRUE(frame.Write(image.pixels));
  }
  void Show() {
    const LONG x = Any(desk.Width() - kWidth), y = Any(desk.Height() - kHeight);
    const RECTL area = {x, y, x + kWidth, y + kHeight};
    const HRESULT result = film_->UpdateOverlay(*screen, area, {0, 0, kWidth, kHeight});
    // A refusal passes only if the desktop isn't on exactly one output. The desk's film and area
    // stay as they were, so a film that was already shown is still expected in its old place.
    if (result != DD_OK && desk.parts.size() != 1) return;  // the outputs need its units
    ASSERT_EQ(result, DD_OK);
    desk.film = &image;
    desk.filmArea = area;
    // Once set, this holds until Begin() makes another film: the end of the pressure doesn't bring
    // back what was made with little memory. The desk then leaves out the film's pixels when it
    // compares.
    desk.isFilmCoarse |= desk.pressure.has_value();
  }

  Surface film_;
};

// Nobody notices what utilities only ask, or try.
inline void AskAnything(Desk& desk) {
  host::ControlPanel panel(*desk.session.driver, desk.Display());
  const std::vector<UtilityWish> wishes = UtilityWishes(desk.Width(), desk.Height(), 0, 0);
  // Counts only wishes that were really asked, so the list must hold at least one question or
  // trial.
  for (uint32_t count = 0; count < 5;) {
    const UtilityWish& wish = wishes[Any(wishes.size())];
    // Whatever might change something is left out, because the desk wouldn't learn of it.
    if (!IsQuestion(wish.code) && !IsTrial(wish)) continue;
    panel.Ask(wish.code, wish.fields, wish.replyBytes);
    ++count;
  }
}

// The board's control panel. What it has changed stays.
class Panel : public Program {
 public:
  explicit Panel(Desk& desk) : Program(desk), panel_(*desk.session.driver, desk.Display()) {}

  void Step() override {
    // What the panel changes belongs to the head, which others are using while this desktop is
    // hidden. A hidden one may therefore only ask.
    switch (desk.isHidden ? 4 : Any(5)) {
      default: return AskAnything(desk);
      case 0: {
        // One bit for each channel, at the lowest place of its byte: blue at 0, green at 8, red at
        // 16. The desk reads them in the same layout.
        const uint32_t inverted = Any(2) | Any(2) << 8 | Any(2) << 16;
        host::ControlPanel::CoarseRamps ramps;
        // The ramps begin with red, so the shift goes 16, 8, 0. The factor 0x101 widens 8 bits to
        // 16 evenly: 0 stays 0, and 255 becomes 0xFFFF.
        for (uint32_t i = 0; i < 3; ++i)
          for (uint32_t k = 0; k < 256; ++k) ramps.entries[i][k] = (inverted >> (16 - 8 * i) & 1 ? 255 - k : k) * 0x101;
        const std::vector<host::ControlPanel::Screen> screens = panel_.Screens();
        ASSERT_EQ(screens.size(), 2u);
        ASSERT_TRUE(panel_.LoadRamps(screens[desk.head].key, ramps));
        desk.inverted = inverted;
        return;
      }
      case 1:  // the second head goes from one factor to another by way of none
        ASSERT_TRUE(panel_.Zoom(panel_.Ask(kAskZoom)[0] > 1 ? 1 : 2 << Any(2)));
        break;
      case 2: panel_.MoveView({LONG(Any(desk.Width())), LONG(Any(desk.Height()))}); break;
    }
    // Zooming and moving change which part of the desktop an output shows, so the desk has to read
    // it anew before it compares. Ramps leave the parts alone, which is why that case returns
    // earlier.
    desk.LearnView();
  }
  std::string Difference() override { return ""; }
  void LoseMemory() override {}
  // Zooms make films anew, and there may be no memory for that.
  void GiveUp() override {
    // The refused step may have been done in part. The view is therefore read from the driver, not
    // worked out.
    if (desk.isHidden) return;
    desk.LearnView();
    desk.isFilmCoarse = true;
  }

 private:
  host::ControlPanel panel_;
};

// Draws with OpenGL, in its window and on a surface that nobody sees.
class Knot : public Windowed {
 public:
  explicit Knot(Desk& desk) : Windowed(desk), program_(desk.session, *desk.Display().Surface(), Area()) {
    program_.device = &desk.Display();
    // A hidden program has its whole window covered and never joins the followed ones, so nothing
    // of it can reach the display. The window's state must be right before FollowWindow().
    if (desk.isHidden) program_.window.Cover({{0, 0, desk.Width(), desk.Height()}});
    else Raise({});
    program_.FollowWindow();
    EXPECT_EQ(program_.Create(), 0u);
    Begin();
  }
  ~Knot() {
    // Nothing of the window is left to draw on before it goes. It has to leave the list before the
    // desk tells the others, since the desk calls each one in it, and those below then get back
    // what this one covered.
    program_.window.Cover({{0, 0, desk.Width(), desk.Height()}});
    std::erase(desk.followed, this);
    desk.TellWindows();
  }
  void Cover(const std::vector<RECTL>& parts) override {
    std::vector<RECTL> all = above;
    all.insert(all.end(), parts.begin(), parts.end());
    // `window` says where the test expects pixels, program_.window what the driver is told. Both
    // need the same rectangles, its own covers as well as the windows of others, or the
    // expectation would be wrong at the edges.
    window.Cover(all);
    program_.window.Move(Area(), all);
  }
  void LoseMemory() override {
    program_.device = &desk.Display();
    // The head may have had no device for a while.
    const bool isGone = program_.Ask(ClientAttach()) != 0;
    program_.FollowWindow();
    if (isGone) {
      ASSERT_EQ(program_.Create(), 0u);
    }
    Begin();
  }

  void Step() override {
    if (!isReady_) return Begin();
    switch (desk.isHidden ? 7 : Any(9)) {
      case 0: {
        const RECTL before = Area();
        Move();
        // Besides changing the order, this clears desk.lastInBack through TellWindows(). What was
        // in the shared back buffer can't be presented until somebody has drawn again.
        Raise(before);
        break;
      }
      case 1:
      case 2:
        Draw();
        break;
      case 3:
        // The windows share one back buffer. If another has drawn since, or a window has moved,
        // its pixels need not be those of `image` any more.
        if (desk.lastInBack != this || desk.screen) return;
        if (hasGlasses_) {
          ClientPresent request;
          request.flags = kPresentPlain;
          request.window = program_.Window();
          request.source = client::kBack;
          request.from = request.to = {0, 0, 0, kWidth, kHeight, 1};
          ASSERT_EQ(program_.Ask(request), 0u);
        }
        ASSERT_EQ(program_.Present(kWidth, kHeight), 0u);
        desk.Expect(window, origin, image);
        break;
      case 4: return DrawOnScreen();
      case 5: return ChangeGlasses();
      default: Store(AnyPart(kWidth, kHeight));
    }
  }
  std::string Difference() override {
    if (!isReady_) return "";
    // The request carries a plain address, so the memory has to belong to the program's process.
    // Only the surface that nobody sees is read here; what is in the window is compared by the
    // desk.
    auto* const pixels = static_cast<uint32_t*>(program_.process.Allocate(kWidth * kHeight * 4));
    ClientReadPixels request;
    request.resource = kHidden;
    request.right = kWidth;
    request.bottom = kHeight;
    request.pitch = kWidth * 4;
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(pixels);
    EXPECT_EQ(program_.Ask(request), 0u);
    std::ostringstream text;
    for (LONG i = 0; i < kWidth * kHeight && text.str().empty(); ++i) {
      const LONG x = i % kWidth, y = kHeight - 1 - i / kWidth;  // the lowest row comes first
      if ((pixels[i] ^ hidden_.At(x, y)) & 0xFFFFFF)
        text << x << ", " << y << ": " << std::hex << pixels[i] << " in place of " << hidden_.At(x, y);
    }
    program_.process.Free(pixels);
    return text.str();
  }

 private:
  static constexpr uint32_t kHidden = 9, kTexture = 10, kEye = 11, kR5G6B5 = 23;
  static constexpr LONG kTexels = 32;
  enum Way : uint32_t { kFlat, kTextured, kPlaced, kLit, kWays };

  void Begin() {
    // The buffers are made anew, so whatever somebody had drawn in the old ones is gone. A pair
    // for glasses ends as well, because its front buffer is replaced.
    desk.lastInBack = nullptr;
    isReady_ = hasGlasses_ = false;
    const uint32_t width = desk.Width(), height = desk.Height();
    struct Buffer { uint32_t resource, flags, format; };
    // The three shared buffers are as large as the desktop, not the window. Only the front one
    // follows the desktop's 16 bits; the back buffer keeps 32 at any depth. If one is refused the
    // program stays unready, and Step() begins again.
    for (const Buffer& each : {Buffer{client::kFront, kResourceFront, desk.bits == 16 ? kR5G6B5 : client::kA8R8G8B8},
                               {client::kBack, kResourceBack, client::kA8R8G8B8},
                               {client::kDepth, kResourceDepth, client::kD24S8}})
      if (!IsMade(
              each.resource,
              {.flags = each.flags, .kind = kResourcePlain, .format = each.format, .width = width, .height = height}))
        return;
    if (!IsMade(kHidden, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kWidth, .height = kHeight}))
      return;
    for (uint32_t& texel : texels_.pixels) texel = AnyColour();
    Forget(kTexture);
    ASSERT_EQ(program_.MakeContext(), 0u);
    isReady_ = program_.MakeTexture(kTexture, kTexels, texels_.pixels) == 0;
    EXPECT_TRUE(isReady_ || desk.MayLack());
    if (!isReady_) return;
    way_ = kWays;
    host::GlCommands commands;
    commands.Drawables(client::kBack, client::kDepth)
        .Viewport(0, 0, kWidth, kHeight)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0);
    // Takes pixels of the window to the range from -1 to 1, as in Game, but drops the depth. There
    // is no depth test here, so the later rectangle lies over the earlier one, and Draw() can
    // simply overwrite its image.
    commands.Matrix(host::kGlProjection,
                    {{{2.0f / kWidth, 0, 0, 0}, {0, -2.0f / kHeight, 0, 0}, {0, 0, 0, 0}, {-1, 1, 0, 1}}});
    commands.Stage(0, D3DTSS_MAGFILTER, D3DTEXF_POINT).Stage(0, D3DTSS_MINFILTER, D3DTEXF_POINT);
    commands.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE).Stage(0, D3DTSS_COLORARG2, D3DTA_DIFFUSE);
    ASSERT_EQ(program_.Send(commands), 0u);
    Store({0, 0, kWidth, kHeight});
  }
  // Of a try that was refused the next one.
  void Forget(uint32_t resource) {
    ClientDestroyResource request;
    request.resource = resource;
    // The answer doesn't matter: the first time there is no such resource yet.
    program_.Ask(request);
  }
  bool IsMade(uint32_t resource, const ClientResourceDescription& description) {
    Forget(resource);
    const uint32_t status = program_.Make(resource, description);
    EXPECT_TRUE(!status || (desk.MayLack() && status == kClientResourceRefused)) << status << ", resource " << resource;
    return !status;
  }
  // Other pixels, on the surface that nobody sees.
  void Store(const RECTL& part) {
    const LONG width = part.right - part.left, height = part.bottom - part.top;
    auto* const pixels = static_cast<uint32_t*>(program_.process.Allocate(width * height * 4));
    // One assignment fills the upload and the expected image alike, with the top row first, while
    // Difference() gets the lowest row first. The surface has 32 bits at any depth of the desktop,
    // so all 24 bits of colour may be random.
    for (LONG i = 0; i < width * height; ++i)
      pixels[i] = hidden_.At(part.left + i % width, part.top + i / width) = random() & 0xFFFFFF;
    ClientCopyPixels request;
    request.copy.resource = kHidden;
    request.copy.area = part;
    request.copy.bitmap = {0, 0, width, height};
    request.copy.address = reinterpret_cast<uint32_t>(pixels);
    request.copy.order = kPixelsBgra;
    request.copy.rowLength = width;
    request.copy.sizeCode = 2;
    request.copy.isUpload = 1;
    ASSERT_EQ(program_.Ask(request), 0u);
    program_.process.Free(pixels);
  }
  // A ground, and some rectangles.
  void Draw() {
    const uint32_t ground = AnyColour();
    host::GlCommands commands;
    commands.Drawables(client::kBack, client::kDepth).Clear(D3DCLEAR_TARGET, ground, {0, 0, kWidth, kHeight});
    image.Fill({0, 0, kWidth, kHeight}, ground);
    for (uint32_t count = Any(4); count; --count) {
      const uint32_t before = way_;
      if (way_ == kWays || !Any(3)) way_ = Any(kWays);
      if (way_ != before) {
        commands.Render(D3DRS_LIGHTING, way_ == kLit).Sampler(0, kSamplerTexture, way_ == kTextured ? kTexture : 0);
        commands.Stage(0, D3DTSS_COLOROP, way_ == kTextured ? D3DTOP_SELECTARG1 : D3DTOP_SELECTARG2);
      }
      const RECTL part = AnyPart(kWidth, kHeight);
      // Vertex colours have red and blue the other way round here: 0x112233 is passed as 0x332211.
      // The material takes its channels one by one and needs no such turn.
      const uint32_t colour = AnyColour(), turned = (colour & 0xFF00) | colour >> 16 | (colour & 0xFF) << 16;
      if (way_ == kLit)
        commands.Material(
            kFaceBoth,
            {{}, {}, {}, {(colour >> 16) / 255.0f, (colour >> 8 & 0xFF) / 255.0f, (colour & 0xFF) / 255.0f, 1}, 0});
      std::vector<uint32_t> corners;
      for (const auto& [x, y] : {std::pair{part.left, part.top},
                                 {part.right, part.top},
                                 {part.right, part.bottom},
                                 {part.left, part.bottom}}) {
        for (const float value : {x - 0.5f, y - 0.5f, 0.5f, 1.0f}) corners.push_back(plain::AsBits(value));
        // A lit rectangle must get its colour from the material; the opposite in the vertices
        // shows when it doesn't.
        corners.push_back(way_ == kLit ? ~turned : turned);
        // Counted from the window's corner, not the rectangle's, so the texture repeats across the
        // window: x = 40 gives 1.25, which is texel 8. Rectangles of any size may therefore have a
        // texture here, unlike in Game.
        for (const float value : {float(x) / kTexels, float(y) / kTexels}) corners.push_back(plain::AsBits(value));
      }
      // The first two ways come with places on the screen, the others go through the projection.
      // All have four numbers for the place, one word of colour and two coordinates, which are the
      // 7 words of a Corner.
      const uint32_t place = way_ < kPlaced ? host::kGlPlace4 | host::kGlOnScreen : host::kGlPlace4;
      using Corner = std::array<uint32_t, 7>;
      commands.Vertices(host::kGlQuads, host::GlInputOf(place | host::kGlColour | host::kGlCoordinates),
                        reinterpret_cast<const Corner*>(corners.data()), 4);
      for (LONG y = part.top; y < part.bottom; ++y)
        for (LONG x = part.left; x < part.right; ++x)
          image.At(x, y) = way_ == kTextured ? texels_.At(x % kTexels, y % kTexels) : colour;
    }
    ASSERT_EQ(program_.Send(commands), 0u);
    desk.lastInBack = this;
  }

  // Nobody sees two windows in one place, not even while one comes from somewhere else.
  void Raise(const RECTL& before) {
    std::erase(desk.followed, this);
    // First both the old and the new place are taken from all the others, then the true order is
    // told with this window on top. In between nobody owns those places, so two windows can't draw
    // there at once.
    desk.TellWindows({Area(), before});
    desk.followed.push_back(this);
    desk.TellWindows();
  }

  // From now on each eye has a picture of its own, or no longer.
  void ChangeGlasses() {
    if (hasGlasses_) {
      hasGlasses_ = false;
      ASSERT_EQ(program_.Ask(ClientStopPair()), 0u);
      return;
    }
    const uint32_t width = desk.Width(), height = desk.Height();
    // These conditions hold only for beginning a pair; ending one is possible at any time. If the
    // second buffer is refused, the program goes on with one picture.
    if (desk.screen || desk.ShowsOther() || desk.bits != 32) return;
    if (!IsMade(kEye, {.flags = kResourceSecondEye,
                       .kind = kResourcePlain,
                       .format = client::kA8R8G8B8,
                       .width = width,
                       .height = height}))
      return;
    ClientSetStereoPair pair;
    pair.left = client::kFront;
    pair.right = kEye;
    ASSERT_EQ(program_.Ask(pair), 0u);
    hasGlasses_ = true;
  }
  void DrawOnScreen() {
    if (desk.screen) return;
    const RECTL part = AnyPart(kWidth, kHeight);
    const uint32_t colour = AnyColour();
    host::GlCommands commands;
    commands.Drawables(client::kFront, client::kDepth).Clear(D3DCLEAR_TARGET, colour, part);
    // With a pair both eyes get the same rectangle, so the expectation is right whichever one is
    // shown.
    if (hasGlasses_) commands.Drawables(kEye, client::kDepth).Clear(D3DCLEAR_TARGET, colour, part);
    // Leaves the context on the back buffer, where Begin() had put it. That buffer isn't drawn in,
    // so desk.lastInBack stays as it is.
    ASSERT_EQ(program_.Send(commands.Drawables(client::kBack, client::kDepth)), 0u);
    const RECTL seen = {part.left + origin.x, part.top + origin.y, part.right + origin.x, part.bottom + origin.y};
    // The rectangle was given in the window's own coordinates. Only where it meets a visible part
    // does the desktop change; what lies under other windows must stay as it was.
    for (const RECTL& visible : window.Visible()) {
      const RECTL drawn = host::Intersect(visible, seen);
      for (LONG y = drawn.top; y < drawn.bottom; ++y)
        for (LONG x = drawn.left; x < drawn.right; ++x) desk.Expect({x, y}, desk.PixelOf(colour));
    }
  }

  client::Program program_;
  Image hidden_{kWidth, kHeight}, texels_{kTexels, kTexels};
  uint32_t way_ = kWays;
  bool isReady_ = false, hasGlasses_ = false;
};

}  // namespace mixed
