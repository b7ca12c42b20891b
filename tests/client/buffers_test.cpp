// Linear buffers of programs: bytes one behind the other, which the engine reads as textures and computes out of
// others.
#include <algorithm>

#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;

namespace {

class ClientBuffers : public client::Desktop {
 protected:
  // The tests count on these three being consecutive: source k is kFirst + k, kTarget + k walks
  // over the target and all sources, and kFirst - kTarget serves as a texture stage.
  static constexpr uint32_t kL8 = 50, kR5G6B5 = 23, kTarget = 20, kFirst = 21, kSecond = 22;

  ClientBuffers()
      : Desktop(200, 180,
                [](host::BoardProfile& profile) { profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap; }) {
  }

  static uint32_t Make(Program& program, uint32_t resource, uint32_t format, uint32_t width, uint32_t height = 1,
                       uint32_t flags = 0) {
    // Depth stays 0 here. Tests that want a buffer with slices call the program's own Make.
    return program.Make(
        resource,
        {.flags = kResourceLinear | flags, .kind = kResourcePlain, .format = format, .width = width, .height = height});
  }
  // The program's own access to all of it.
  static std::vector<uint8_t> Bytes(Program& program, uint32_t resource, uint32_t count,
                                    const std::vector<uint8_t>* write = nullptr) {
    // The bytes are copied out before the unlock, since the address belongs to the lock. Tests
    // call this right after Send, so they also rely on the lock waiting until the engine has
    // finished with the resource. With something to write, which must have at least count bytes,
    // the result is what was just written.
    ClientLockResource request;
    request.resource = resource;
    ClientLockReply reply = {};
    EXPECT_EQ(program.Ask(request, &reply), 0u);
    auto* memory = reinterpret_cast<uint8_t*>(reply.address);
    if (write) std::memcpy(memory, write->data(), count);
    const std::vector<uint8_t> bytes(memory, memory + count);
    ClientUnlockResource unlock;
    unlock.resource = resource;
    EXPECT_EQ(program.Ask(unlock), 0u);
    return bytes;
  }
  static void Destroy(Program& program, uint32_t resource) {
    ClientDestroyResource request;
    request.resource = resource;
    ASSERT_EQ(program.Ask(request), 0u);
  }
  // Texture stage k adds it to those before.
  static void Add(GlCommands& commands, uint32_t k, uint32_t resource) {
    commands.Sampler(k, kSamplerTexture, resource);
    // Stage 0 has nothing before it to add to, so it only selects its texture. Later stages add
    // theirs to the current value.
    const uint32_t operation = k ? D3DTOP_ADD : D3DTOP_SELECTARG1;
    // Direct3D numbers the two arguments of an operation right behind it, for colour as for alpha,
    // so state + 1 and state + 2 reach them. Alpha needs the same treatment because the tests
    // compare all four bytes of a pixel.
    for (const uint32_t state : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) {
      commands.Stage(k, state, operation).Stage(k, state + 1, D3DTA_TEXTURE).Stage(k, state + 2, D3DTA_CURRENT);
    }
  }
  // The top byte of a product that wraps at 32 bits: 1 gives 158, 2 gives 60 and 3 gives 218. Only
  // i + seed counts, so two seeds give the same sequence, shifted against each other. Neighbours
  // differ widely, and a copy that is off by some bytes doesn't pass.
  static std::vector<uint8_t> Some(uint32_t count, uint32_t seed) {
    std::vector<uint8_t> bytes(count);
    for (uint32_t i = 0; i < count; ++i) bytes[i] = static_cast<uint8_t>((i + seed) * 2654435761u >> 24);
    return bytes;
  }
};

}  // namespace

TEST_F(ClientBuffers, AreComputedOutOfOthers) {
  // One fill: its target and sources all have the same format and size. The pixelBytes must fit
  // the format, as the number of bytes to compare is computed from it.
  struct Case {
    const char* name;
    uint32_t format, pixelBytes, width, height, sources;
    uint32_t sourceFlags = 0;
    bool blends = false, subtracts = false;
  };
  // They range from a single byte to 2048 x 2600 x 4, about 21 million. What is expected is
  // computed byte by byte whatever the format, so even the 16-bit buffers must be added as bytes
  // and not as colours of 5 and 6 bits.
  const Case cases[] = {
      {"a byte", kL8, 1, 1, 1, 1},
      {"a copy", kL8, 1, 20000, 1, 1},
      {"a sum of two", kL8, 1, 331, 7, 2},
      {"a sum of four", client::kA8R8G8B8, 4, 100, 90, 4},
      {"out of the machine's memory", kR5G6B5, 2, 5000, 3, 2, kResourceAsNonLocal},
      {"added to what was there", client::kA8R8G8B8, 4, 64, 64, 1, 0, true},
      {"a difference by a program", kL8, 1, 900, 9, 2, 0, false, true},
      {"in slices", client::kA8R8G8B8, 4, 2048, 2600, 1},
  };
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  for (const Case& test : cases) {
    SCOPED_TRACE(test.name);
    const uint32_t bytes = test.pixelBytes * test.width * test.height;
    // Whatever is added, the most is 255.
    std::vector<uint8_t> expected = Some(bytes, 3);
    ASSERT_EQ(Make(program, kTarget, test.format, test.width, test.height), 0u);
    Bytes(program, kTarget, bytes, &expected);
    // The target has a pattern in it in any case. Without blending nothing of that may remain, so
    // the sum starts at 0.
    if (!test.blends) std::fill(expected.begin(), expected.end(), 0);
    GlCommands commands;
    commands.Drawables(kTarget, 0);
    for (uint32_t k = 0; k < test.sources; ++k) {
      ASSERT_EQ(Make(program, kFirst + k, test.format, test.width, test.height, test.sourceFlags), 0u);
      const std::vector<uint8_t> source = Some(bytes, 77 + 12 * k);
      Bytes(program, kFirst + k, bytes, &source);
      // Limits the value after each source, as the stages do. Byte 0 of the sum of four has 150,
      // 1, 107 and 214: that makes 150, 151, 255 and 255. In the difference the first source
      // counts as positive and the second is taken from it: 150 - 1 is 149.
      for (uint32_t i = 0; i < bytes; ++i)
        expected[i] =
            static_cast<uint8_t>(std::clamp(expected[i] + (test.subtracts && k ? -source[i] : source[i]), 0, 255));
      Add(commands, k, kFirst + k);
      // Filters find whole texels, too.
      const uint32_t filter = bytes < 100000 ? D3DTEXF_LINEAR : D3DTEXF_POINT;
      commands.Stage(k, D3DTSS_MINFILTER, filter).Stage(k, D3DTSS_MAGFILTER, filter);
    }
    if (test.subtracts) {
      // A pixel program of one stage that takes the second texture from the first. Both reads are
      // switched on, as the stage needs both. The packet gives it the number 3, which the state
      // then selects.
      constexpr uint32_t kSubtract = 2, kResult = 4;
      CombinerProgramDesc description = {};
      description.stageCount = 1;
      description.stages[0].colour = {kSubtract, kResult, 0, 1, {{0, 0, 0}, {1, 0, 0}, {255, 0, 0}}};
      description.readCount = 2;
      description.reads[0].isOn = description.reads[1].isOn = 1;
      commands.Packet(kPacketCreatePixelShader, 1, 3u, description).State(kStatePixelShader, 3);
    }
    // All cases use one context, and its states last from one Send to the next. So each case says
    // whether the program and blending are on, and closes the chain behind its last stage.
    // Otherwise the third and fourth texture of the sum of four would still be added later.
    commands.State(kStatePixelShaderOn, test.subtracts);
    commands.Stage(test.sources, D3DTSS_COLOROP, D3DTOP_DISABLE).Render(D3DRS_ALPHABLENDENABLE, test.blends);
    // With one for both factors blending is a plain sum of source and destination, for alpha as
    // for colour.
    for (const ClientState factor :
         {kStateSourceBlend, kStateSourceBlendAlpha, kStateDestinationBlend, kStateDestinationBlendAlpha})
      commands.State(factor, D3DBLEND_ONE);
    ASSERT_EQ(program.Send(commands.Packet(kPacketFills, 1, ClientFill{kTarget, 0, 0})), 0u);
    const std::vector<uint8_t> made = Bytes(program, kTarget, bytes);
    // Finds the first byte that differs. If there is none, both iterators stand at the end, but
    // the message that reads them is only put together when the check fails.
    const auto wrong = std::mismatch(made.begin(), made.end(), expected.begin());
    EXPECT_TRUE(made == expected) << wrong.first - made.begin() << ": " << int(*wrong.first) << ", "
                                  << int(*wrong.second);
    // Number kTarget + 0 is the target and the rest are its sources. The next case makes them anew
    // under the same numbers.
    for (uint32_t k = 0; k <= test.sources; ++k) Destroy(program, kTarget + k);
  }
}

// Each fill reads what those before it have made.
TEST_F(ClientBuffers, AddUp) {
  // The target is also the first texture, and blending is off. From 10 and 10 the three fills make
  // 20, 30 and 40. If the later ones still read the old tens, the result would be 20.
  constexpr uint32_t kBytes = 20000;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  GlCommands commands;
  commands.Drawables(kTarget, 0);
  for (const uint32_t resource : {kTarget, kFirst}) {
    ASSERT_EQ(Make(program, resource, kL8, kBytes), 0u);
    const std::vector<uint8_t> tens(kBytes, 10);
    Bytes(program, resource, kBytes, &tens);
    Add(commands, resource - kTarget, resource);
  }
  constexpr ClientFill kFill = {kTarget, 0, 0};
  ASSERT_EQ(program.Send(commands.Packet(kPacketFills, 3, kFill, kFill, kFill)), 0u);
  EXPECT_TRUE(Bytes(program, kTarget, kBytes) == std::vector<uint8_t>(kBytes, 40));
}

// For ordinary draws they are images: of 64 x 64 and 1216 x 128 texels here.
TEST_F(ClientBuffers, AreTexturesAndTargets) {
  // The buffers are made as bytes in one row, four for each texel of the image that draws take
  // them for: 16384 bytes for 64 x 64, and 622592 for 1216 x 128.
  constexpr uint32_t kSide = 64, kBytes = 4 * kSide * kSide, kWide = 1216;
  constexpr float kRight = float(kSide) / kWide, kBottom = 0.25f;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(Make(program, kTarget, kL8, kBytes), 0u);
  ASSERT_EQ(Make(program, kFirst, kL8, 4 * kWide * 128), 0u);
  const std::vector<uint8_t> source = Some(4 * kWide * 128, 5);
  Bytes(program, kFirst, source.size(), &source);
  struct Corner { float x, y, z, w, s, t; };
  // The coordinates cut 64 x 32 texels out of the corner of the wide image, 64 / 1216 across and
  // 32 / 128 down. As the quad has the same size on the target, each pixel gets exactly one texel.
  constexpr Corner kQuad[] = {{0, 0, 0, 1, 0, 0},
                              {kSide, 0, 0, 1, kRight, 0},
                              {kSide, kSide / 2, 0, 1, kRight, kBottom},
                              {0, kSide / 2, 0, 1, 0, kBottom}};
  GlCommands commands;
  Add(commands.Drawables(kTarget, 0).Render(D3DRS_CULLMODE, D3DCULL_NONE), 0, kFirst);
  // A fill in between changes nothing for draws.
  commands.Packet(kPacketFills, 1, ClientFill{kTarget, 0, 0}).Clear(D3DCLEAR_TARGET, 0x40404040, {0, 0, kSide, kSide});
  ASSERT_EQ(program.Send(commands.Vertices(
                host::kGlQuads, host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlCoordinates), kQuad, 4)),
            0u);
  std::vector<uint8_t> expected(kBytes, 0x40);
  // Rows of the source are 4864 bytes apart and those of the target 256. So row 1 of the target
  // holds bytes 4864 to 5119 of the source. The lower half keeps the colour of the clear.
  for (uint32_t y = 0; y < kSide / 2; ++y) std::copy_n(&source[4 * kWide * y], 4 * kSide, &expected[4 * kSide * y]);
  EXPECT_TRUE(Bytes(program, kTarget, kBytes) == expected);
}

TEST_F(ClientBuffers, HoldPixelsOfImages) {
  constexpr uint32_t kRoom = 5000;
  // Their pixels take 1260, 1224 and 2560 bytes, so each of them fits into the 5000 bytes of the
  // buffers and leaves some over.
  const ClientResourceDescription images[] = {
      {.kind = kResourceTexture, .format = kR5G6B5, .width = 30, .height = 21},
      {.flags = kResourceBordered, .kind = kResourceTexture, .format = kR5G6B5, .width = 34, .height = 18},
      {.kind = kResourceVolume, .format = kR5G6B5, .width = 16, .height = 20, .depth = 4},
  };
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  for (const uint32_t resource : {kTarget, kFirst}) ASSERT_EQ(Make(program, resource, kL8, kRoom), 0u);
  for (const ClientResourceDescription& image : images) {
    SCOPED_TRACE(testing::Message() << image.width << " x " << image.height);
    ASSERT_EQ(program.Make(kSecond, image), 0u);
    std::vector<uint8_t> expected = Some(kRoom, 5);
    Bytes(program, kFirst, kRoom, &expected);
    const std::vector<uint8_t> before(kRoom, 9);
    Bytes(program, kTarget, kRoom, &before);
    // From the buffer into the image, then from the image into the other buffer. Whatever order
    // the image keeps its pixels in, the way back has to undo it.
    for (const auto& [from, to] : {std::pair{kFirst, kSecond}, {kSecond, kTarget}}) {
      ClientTextureUpload copy = {};
      // Marks the source as a resource and not as a buffer with an address. No box is given, as
      // the whole image is meant.
      copy.buffer = ~0u;
      copy.source = from;
      copy.destination = to;
      ASSERT_EQ(program.Send(GlCommands().Packet(kPacketUploads, 1, copy)), 0u);
    }
    // Behind the pixels the target keeps its nines. Flat images have depth 0 in their description
    // but count as one slice.
    std::fill(expected.begin() + 2 * image.width * image.height * std::max(image.depth, 1u), expected.end(), 9);
    EXPECT_TRUE(Bytes(program, kTarget, kRoom) == expected);
    Destroy(program, kSecond);
  }
}

// An image that is larger isn't copied, either way.
TEST_F(ClientBuffers, HoldNoLargerImages) {
  // The image has 100 x 100 x 4 = 40000 bytes, twice the room of the buffer.
  constexpr uint32_t kRoom = 20000, kSide = 100, kTexel = 0x01020304;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(Make(program, kTarget, kL8, kRoom), 0u);
  const std::vector<uint8_t> before = Some(kRoom, 5);
  Bytes(program, kTarget, kRoom, &before);
  ASSERT_EQ(program.Make(
                kSecond, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kSide, .height = kSide}), 0u);
  auto* texels = static_cast<uint32_t*>(program.process.Allocate(kSide * kSide * 4));
  std::fill_n(texels, kSide * kSide, kTexel);
  ClientCopyPixels pixels;
  pixels.copy.resource = kSecond;
  pixels.copy.area = pixels.copy.bitmap = {0, 0, kSide, kSide};
  pixels.copy.address = reinterpret_cast<uint32_t>(texels);
  pixels.copy.order = kPixelsBgra;
  pixels.copy.rowLength = kSide;
  pixels.copy.sizeCode = 2;
  pixels.copy.isUpload = 1;
  ASSERT_EQ(program.Ask(pixels), 0u);
  // Neither copy is an error for the program: Send returns 0, and both sides stay as they were.
  for (const auto& [from, to] : {std::pair{kSecond, kTarget}, {kTarget, kSecond}}) {
    ClientTextureUpload copy = {};
    copy.buffer = ~0u;
    copy.source = from;
    copy.destination = to;
    ASSERT_EQ(program.Send(GlCommands().Packet(kPacketUploads, 1, copy)), 0u);
  }
  EXPECT_TRUE(Bytes(program, kTarget, kRoom) == before);
  // Cleared before the download, so that the texels counted below can only have come from the
  // image.
  std::fill_n(texels, kSide * kSide, 0);
  pixels.copy.isUpload = 0;
  ASSERT_EQ(program.Ask(pixels), 0u);
  EXPECT_EQ(std::count(texels, texels + kSide * kSide, kTexel), kSide * kSide);
}

// Programs share a buffer by its number, when both take it for one of the same size.
TEST_F(ClientBuffers, AreSharedWhole) {
  Program program(session, {10, 10, 60, 60}), other(session, {10, 10, 60, 60});
  program.Open(width, height);
  other.Open(width, height);
  ClientResourceDescription description = {.flags = kResourceLinear,
                                           .kind = kResourcePlain,
                                           .format = kR5G6B5,
                                           .width = 150,
                                           .height = 40,
                                           .depth = 4};
  ClientCreateResourceReply made = {};
  ASSERT_EQ(program.Make(kTarget, description, &made), 0u);
  EXPECT_EQ(made.isDisplayable & 0xFF, 1u);
  const std::vector<uint8_t> bytes = Some(48000, 3);
  Bytes(program, kTarget, bytes.size(), &bytes);
  ClientCreateResource share;
  share.resource = kFirst;
  share.identity = made.identity;
  // The identity from the first program's reply is what names the buffer here. With 250 instead of
  // 150 the other program would take it for 80000 bytes, though it has only 48000.
  for (const uint32_t size : {150, 250, 600, 1500}) {  // in rows of 64, 128 and 256 words, and more of them
    share.description = description;
    share.description.width = size;
    EXPECT_EQ(other.Ask(share), size == 150 ? 0u : uint32_t{kClientResourceRefused}) << size;
    if (size != 150) continue;
    EXPECT_EQ(Bytes(other, kFirst, bytes.size()), bytes);
    // Gives up only the other program's share. The first program still locks the buffer below.
    Destroy(other, kFirst);
  }
  // Its pixels lie without gaps.
  ClientLockResource lock;
  lock.resource = kTarget;
  ClientLockReply reply = {};
  ASSERT_EQ(program.Ask(lock, &reply), 0u);
  // 150 pixels of two bytes make 300, and 40 such rows make a slice of 12000.
  EXPECT_EQ(reply.pitch, 300u);
  EXPECT_EQ(reply.slicePitch, 12000u);
  // What lies in the machine's memory can't be shown.
  description.flags |= kResourceAsNonLocal;
  ASSERT_EQ(program.Make(kSecond, description, &made), 0u);
  EXPECT_EQ(made.isDisplayable & 0xFF, 0u);
}

// Whatever sizes meet in a fill, it reads and writes nothing but the program's buffers.
TEST_F(ClientBuffers, HaveEnds) {
  // The marks are in the guards only, and all sources hold sevens. So a mark that turns up in a
  // target was read beyond a source's end, and a guard that has changed was written to beyond a
  // target's end.
  constexpr uint32_t kSizes[] = {1, 20000, 600000}, kGuards = 40, kGuardBytes = 16384, kMark = 0xEE;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  uint32_t guards = 0;
  const std::vector<uint8_t> marks(kGuardBytes, kMark);
  const auto make = [&](uint32_t resource, uint32_t bytes) {
    // Puts a guard before the buffer and one behind it, in the order in which they are made.
    // Guards are numbered from 40 on, and the count goes up only after the marks are written, as
    // both steps need the same number.
    for (const bool isGuard : {true, false, true}) {
      ASSERT_EQ(Make(program, isGuard ? kGuards + guards : resource, kL8, isGuard ? kGuardBytes : bytes), 0u);
      if (isGuard) Bytes(program, kGuards + guards++, kGuardBytes, &marks);
    }
  };
  constexpr uint32_t kRecords = 30, kSources = 33;
  for (uint32_t i = 0; i < std::size(kSizes); ++i) {
    make(kRecords + i, kSizes[i]);
    make(kSources + i, kSizes[i]);
    const std::vector<uint8_t> source(kSizes[i], 7);
    Bytes(program, kSources + i, kSizes[i], &source);
  }
  ASSERT_EQ(program.MakeTexture(kFirst, 8, std::vector<uint32_t>(64, 0x07070707)), 0u);
  ASSERT_EQ(program.Make(kSecond, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = 30, .height = 20}),
            0u);
  // The engine looks for the rows of low textures elsewhere.
  constexpr uint32_t kLow = 23;
  ASSERT_EQ(program.Make(kLow, {.kind = kResourceTexture, .format = kR5G6B5, .width = 128, .height = 16}), 0u);
  make(kLow + 1, 1);
  // Each of these sizes meets each target and each source, so fills are smaller and larger than
  // what they read and write. Images take part on all three sides.
  for (const uint32_t size : {kRecords, kRecords + 1, kRecords + 2, kSecond})
    for (const uint32_t target : {kRecords, kRecords + 1, kRecords + 2, kSecond, kLow})
      for (const uint32_t source : {kSources, kSources + 1, kSources + 2, kFirst}) {
        GlCommands commands;
        Add(commands.Drawables(target, client::kDepth), 0, source);
        ASSERT_EQ(program.Send(commands.Packet(kPacketFills, 2, ClientFill{size, 0, 0}, ClientFill{size, 1, 7})), 0u);
        // Images have lower numbers than kRecords and no entry in kSizes. Only their guards, or
        // those of their neighbours, tell something.
        if (target < kRecords) continue;
        const std::vector<uint8_t> made = Bytes(program, target, kSizes[target - kRecords]);
        EXPECT_EQ(std::count(made.begin(), made.end(), kMark), 0) << size << ", " << target << ", " << source;
      }
  // The guards are read only after the board has done all it was given.
  session.board.Run();
  for (uint32_t i = 0; i < guards; ++i) EXPECT_TRUE(Bytes(program, kGuards + i, kGuardBytes) == marks) << i;
  for (uint32_t i = 0; i < std::size(kSizes); ++i)
    EXPECT_TRUE(Bytes(program, kRecords + i, kSizes[i]) == std::vector<uint8_t>(kSizes[i], 7)) << i;
}

// The engine may not have begun when the call returns.
TEST_F(ClientBuffers, MayChangeAfterTheCall) {
  constexpr uint32_t kBytes = 50000;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  ASSERT_EQ(Make(program, kTarget, kL8, kBytes), 0u);
  auto* pixels = static_cast<uint8_t*>(program.process.Allocate(kBytes));
  std::memset(pixels, 0xEE, kBytes);
  // Three ways to change the source right after the fill was sent: overwrite it by a copy, do the
  // same to a new buffer that may have got its memory, or write to that new one through a lock.
  // The target must show the old bytes each time.
  for (uint32_t way = 0; way < 3; ++way) {
    SCOPED_TRACE(way);
    // A different pattern each time, so that what the last way left in the target doesn't pass for
    // the result.
    const std::vector<uint8_t> source = Some(kBytes, 9 + way);
    ASSERT_EQ(Make(program, kFirst, kL8, kBytes), 0u);
    Bytes(program, kFirst, kBytes, &source);
    GlCommands commands;
    Add(commands.Drawables(kTarget, 0), 0, kFirst);
    ASSERT_EQ(program.Send(commands.Packet(kPacketFills, 1, ClientFill{kTarget, 0, 0})), 0u);
    if (way) {  // another one gets its memory
      Destroy(program, kFirst);
      ASSERT_EQ(Make(program, kFirst, kL8, kBytes), 0u);
    }
    if (way == 2) {
      const std::vector<uint8_t> others(kBytes, 0xEE);
      Bytes(program, kFirst, kBytes, &others);
    } else {
      ClientCopyPixels request;
      request.copy.resource = kFirst;
      request.copy.area = request.copy.bitmap = {0, 0, kBytes, 1};
      request.copy.address = reinterpret_cast<uint32_t>(pixels);
      request.copy.order = kPixelsBgra;
      request.copy.rowLength = kBytes;
      request.copy.isUpload = 1;
      ASSERT_EQ(program.Ask(request), 0u);
    }
    EXPECT_TRUE(Bytes(program, kTarget, kBytes) == source);
    Destroy(program, kFirst);
  }
}

TEST_F(ClientBuffers, OutliveTheMode) {
  constexpr uint32_t kBytes = 30000;
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  const ClientResourceDescription shared = {.flags = kResourceLinear,
                                            .word = 1,
                                            .kind = kResourcePlain,
                                            .format = kL8,
                                            .width = 100,
                                            .height = 10,
                                            .depth = 30};
  const std::vector<uint8_t> source = Some(kBytes, 21);
  // 100 x 10 x 30 makes the 30000 bytes. Both buffers are made only once, before the mode goes,
  // and the source is written only once.
  for (const uint32_t resource : {kTarget, kFirst}) ASSERT_EQ(program.Make(resource, shared), 0u);
  Bytes(program, kFirst, kBytes, &source);
  GlCommands commands;
  Add(commands.Drawables(kTarget, 0), 0, kFirst);
  commands.Packet(kPacketFills, 1, ClientFill{kTarget, 0, 0});
  ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
  // Until it attaches again the program is refused, so this first Send leaves the target as it
  // was.
  EXPECT_NE(program.Send(commands), 0u);
  ASSERT_EQ(program.Ask(ClientAttach()), 0u);
  // The program's drawing buffers and its context have to be made again, but the linear ones
  // don't: the same commands find them by their old numbers, and the source still has its bytes.
  ASSERT_EQ(program.MakeBuffers(width, height), 0u);
  ASSERT_EQ(program.MakeContext(), 0u);
  ASSERT_EQ(program.Send(commands), 0u);
  EXPECT_TRUE(Bytes(program, kTarget, kBytes) == source);
}
