// What programs write into their textures, and who makes those again after another mode.
#include "tests/client/desktop.h"

using client::Program;

namespace {

// Each test runs one or more programs on a simulated desktop of 200 by 180 whose board also offers
// non-local memory. The usual path is to make a texture, write through Lock, switch the mode off
// and on with ChangeMode, send ClientAttach, and then look at what the program still holds. A
// description's word decides whether a texture comes back, and the identity in the reply to Make
// lets other programs refer to the same one.
class ClientTextures : public client::Desktop {
 protected:
  ClientTextures()
      : Desktop(200, 180,
                [](host::BoardProfile& profile) { profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap; }) {
  }

  // A gtest ASSERT needs a function that returns void, so a failed lock is recorded with EXPECT
  // and the test goes on. The reply starts zeroed, so its address is then null unless the program
  // filled it in. Pair this with Unlock on the same handle.
  static ClientLockReply Lock(Program& program, uint32_t resource, uint32_t level = 0) {
    ClientLockResource request;
    request.resource = resource;
    request.level = level;
    ClientLockReply reply = {};
    EXPECT_EQ(program.Ask(request, &reply), 0u);
    return reply;
  }
  static void Unlock(Program& program, uint32_t resource) {
    ClientUnlockResource request;
    request.resource = resource;
    EXPECT_EQ(program.Ask(request), 0u);
  }
  // Leaves the mode on the first head and enters it again. The && stops at the first failure, so
  // the mode isn't entered if leaving it failed.
  void ChangeMode() { ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true)); }
};

}  // namespace

TEST_F(ClientTextures, KeepTheirPixels) {
  constexpr uint32_t kL8 = 50, kA8 = 28, kR5G6B5 = 23;
  struct Case { uint32_t flags, format, rowBytes, rows; };
  constexpr uint32_t kSide = 64;
  // The row sizes are those of level 0 without padding: 64 pixels take 64 bytes in the one-byte
  // formats, 128 in kR5G6B5 and 256 in kA8R8G8B8.
  const Case cases[] = {{0, kL8, 64, 64},
                        {0, kA8, 64, 64},
                        {0, kR5G6B5, 128, 64},
                        {kResourceBordered, client::kA8R8G8B8, 256, 64},
                        {kResourceMipmapped, kR5G6B5, 128, 64}};
  Program program(session, {0, 0, 50, 50});
  ASSERT_EQ(program.Create(), 0u);
  // Used once to write and once to compare, so both passes walk the same bytes. Rows are stepped
  // by the pitch from the lock, which may exceed rowBytes; stepping by rowBytes would then land in
  // the padding. Lock's default level means that smaller levels aren't touched.
  const auto forEachRow = [&](auto act) {
    for (uint32_t i = 0; i < std::size(cases); ++i) {
      const ClientLockReply lock = Lock(program, i + 1);
      ASSERT_GE(lock.pitch, cases[i].rowBytes);
      for (uint32_t y = 0; y < cases[i].rows; ++y)
        act(i, y, reinterpret_cast<uint8_t*>(lock.address) + y * lock.pitch, cases[i].rowBytes);
      Unlock(program, i + 1);
    }
  };
  // Handles are the case's index plus one. The nonzero word asks for the texture to be kept. Six
  // smaller levels take a side of 64 down to 1: 32, 16, 8, 4, 2, 1.
  for (uint32_t i = 0; i < std::size(cases); ++i)
    ASSERT_EQ(program.Make(i + 1, {.flags = cases[i].flags,
                                   .word = 1,
                                   .kind = kResourceTexture,
                                   .format = cases[i].format,
                                   .width = kSide,
                                   .height = kSide,
                                   .smallerLevels = cases[i].flags & kResourceMipmapped ? 6u : 0u}),
              0u);
  forEachRow([](uint32_t i, uint32_t y, uint8_t* row, uint32_t bytes) {
    // The value depends on column, row and texture, so shifted rows or swapped textures show up.
    // For i = 2, y = 3, x = 10 it is 70 + 39 + 2 = 111; larger sums wrap at 256.
    for (uint32_t x = 0; x < bytes; ++x) row[x] = static_cast<uint8_t>(x * 7 + y * 13 + i);
  });
  ChangeMode();
  // The attach after the mode change brings the kept textures back under their old handles, so it
  // has to come before they are locked again.
  ASSERT_EQ(program.Ask(ClientAttach()), 0u);
  forEachRow([](uint32_t i, uint32_t y, const uint8_t* row, uint32_t bytes) {
    for (uint32_t x = 0; x < bytes; ++x)
      ASSERT_EQ(row[x], static_cast<uint8_t>(x * 7 + y * 13 + i)) << i << ": " << x << ", " << y;
  });
}

// Which textures come back is the program's choice, and it may change its mind.
TEST_F(ClientTextures, AreKeptOnRequest) {
  Program program(session, {0, 0, 50, 50});
  ASSERT_EQ(program.Create(), 0u);
  // Bit 1 of flags lets newWord replace the word, and a nonzero word keeps the texture. {0, 2, 1}
  // stays at 0 because that bit is missing, {1, 0, 0} stays at 1 for the same reason, and {1, 1,
  // 2} shows that any bit of the word will do, not just the lowest.
  const struct { uint32_t word, flags, newWord; bool isKept; } kCases[] = {
      {0, 0, 0, false}, {0, 1, 1, true}, {0, 2, 1, false}, {1, 1, 0, false}, {1, 0, 0, true}, {1, 1, 2, true}};
  ClientUpdateResource update;
  // With the request at its defaults and no texture made yet, there is nothing to update.
  EXPECT_EQ(program.Ask(update), uint32_t{kClientUpdateRefused});
  for (const auto& c : kCases) {
    // The handle comes from the element's place in the array, 1 to 6. That works because c is a
    // reference; a copy would have an unrelated address.
    update.resource = 1 + (&c - kCases);
    ASSERT_EQ(program.Make(update.resource, {.word = c.word,
                                             .kind = kResourceTexture,
                                             .format = client::kA8R8G8B8,
                                             .width = 16,
                                             .height = 16}),
              0u);
    update.flags = c.flags;
    update.word = c.newWord;
    ASSERT_EQ(program.Ask(update), 0u);
  }
  ChangeMode();
  ASSERT_EQ(program.Ask(ClientAttach()), 0u);
  for (const auto& c : kCases) {
    ClientDestroyResource destroy;
    destroy.resource = 1 + (&c - kCases);
    // Destroying serves as the probe: it succeeds for a texture that came back, while one that
    // didn't is an unknown handle.
    EXPECT_EQ(program.Ask(destroy), c.isKept ? 0u : uint32_t{kClientUnknownResource}) << destroy.resource;
  }
}

// Programs draw on textures and on surfaces of their own, and then with them. Depths that the engine can't read count
// as no texture.
TEST_F(ClientTextures, ShowWhatWasDrawnOnThem) {
  constexpr uint32_t kOwn = 9, kR5G6B5 = 23, kD15S1 = 73, kD24X4S4 = 79, kD16 = 80;
  constexpr uint32_t kRed = 0xFF0000, kGreen = 0x00FF00, kBlue = 0x0000FF, kWhite = 0xFFFFFF;
  constexpr LONG kSide = 64;
  constexpr RECTL kArea = {40, 30, 40 + kSide, 30 + kSide}, kAll = {0, 0, kSide, kSide};
  struct Case { uint32_t kind, format, left, right; };
  struct Corner { float x, y, z, w; uint32_t colour; float u, v; };
  // Corners in strip order: top left, top right, bottom left, bottom right. Coordinates from 0 to
  // 1 spread the whole texture over the 64 by 64 window. Green is drawn on no surface here, so
  // seeing it means that the vertex colour was used in place of the texture.
  constexpr Corner kSquare[] = {{0, 0, 0, 1, kGreen, 0, 0}, {kSide, 0, 0, 1, kGreen, 1, 0},
                                {0, kSide, 0, 1, kGreen, 0, 1}, {kSide, kSide, 0, 1, kGreen, 1, 1}};
  Program program(session, kArea);
  program.Open(width, height);
  for (const Case& c : {Case{kResourceTexture, client::kA8R8G8B8, kRed, kBlue},
                        {kResourceTexture, kR5G6B5, kRed, kBlue},
                        {kResourcePlain, client::kA8R8G8B8, kRed, kBlue},
                        {kResourcePlain, kR5G6B5, kRed, kBlue},
                        {kResourceTexture, client::kD24S8, kGreen, kGreen},
                        {kResourceTexture, kD15S1, kGreen, kGreen},
                        {kResourceTexture, kD24X4S4, kGreen, kGreen},
                        {kResourcePlain, kD16, kGreen, kGreen}}) {
    SCOPED_TRACE(testing::Message() << "kind " << c.kind << ", format " << c.format);
    ASSERT_EQ(program.Make(kOwn, {.kind = c.kind, .format = c.format, .width = kSide, .height = kSide}), 0u);
    host::GlCommands draw, show;
    // The window is cleared to white first, so that drawing on kOwn which strayed into the back
    // buffer would show up in the comparison below.
    draw.Drawables(client::kBack, client::kDepth).Clear(D3DCLEAR_TARGET, kWhite, kAll);
    draw.Drawables(kOwn, 0)
        .Clear(D3DCLEAR_TARGET, kRed, {0, 0, kSide / 2, kSide})
        .Clear(D3DCLEAR_TARGET, kBlue, {kSide / 2, 0, kSide, kSide});
    ASSERT_EQ(program.Send(draw) | program.Present(kSide, kSide), 0u);
    EXPECT_EQ(Difference({{kArea, kWhite}}), "");
    // The target goes back to the window before kOwn is read as a texture. With culling and the
    // depth test off, neither the winding of the square nor old depths can hide it.
    show.Drawables(client::kBack, client::kDepth)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Render(D3DRS_ZENABLE, 0)
        .Sampler(0, kSamplerTexture, kOwn);
    show.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE);
    show.Vertices(host::kGlTriangleStrip,
                  host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour | host::kGlCoordinates),
                  kSquare, 4);
    ASSERT_EQ(program.Send(show) | program.Present(kSide, kSide), 0u);
    // The whole area is given the right colour, then its left half, columns 40 to 71, the left
    // one. For the depth formats both are green.
    EXPECT_EQ(Difference({{kArea, c.right}, {{kArea.left, kArea.top, kArea.left + kSide / 2, kArea.bottom}, c.left}}),
              "");
    // The next round makes its surface under the same handle.
    ClientDestroyResource destroy;
    destroy.resource = kOwn;
    ASSERT_EQ(program.Ask(destroy), 0u);
  }
}

TEST_F(ClientTextures, AreRefusedWhenTheEngineCantReadThem) {
  constexpr uint32_t kL8 = 50, kDxt3 = 0x33545844;
  // The first two are one past the limit of 2048 in one direction. Borders are accepted on a plain
  // kA8R8G8B8 texture in KeepTheirPixels, but not on a volume or on kDxt3.
  const ClientResourceDescription wrong[] = {
      {.kind = kResourceTexture, .format = kL8, .width = 2049, .height = 16},
      {.kind = kResourceTexture, .format = kL8, .width = 16, .height = 2049},
      {.flags = kResourceBordered, .kind = kResourceVolume, .format = kL8, .width = 16, .height = 16, .depth = 4},
      {.flags = kResourceBordered, .kind = kResourceTexture, .format = kDxt3, .width = 16, .height = 16},
  };
  Program program(session, {0, 0, 50, 50});
  ASSERT_EQ(program.Create(), 0u);
  for (const ClientResourceDescription& each : wrong)
    EXPECT_EQ(program.Make(1, each), uint32_t{kClientResourceRefused})
        << each.width << " x " << each.height << ", " << each.flags;
  // The largest that it reads.
  for (const auto& [width, height] : {std::pair{2048u, 16u}, {16u, 2048u}})
    EXPECT_EQ(program.Make(width, {.kind = kResourceTexture, .format = kL8, .width = width, .height = height}), 0u);
}

// A program takes over what another one would make again, and finds it by the handles of who had it first.
TEST_F(ClientTextures, AreTakenOver) {
  constexpr ClientResourceDescription kShared = {
      .word = 1, .kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 16, .height = 16};
  Program owner(session, {0, 0, 50, 50}), friendly(session, {0, 0, 50, 50}), heir(session, {0, 0, 50, 50});
  // Replies are joined with |, so the result is zero just when all of them succeeded.
  ASSERT_EQ(owner.Create() | friendly.Create() | heir.Create(), 0u);
  ClientCreateResourceReply made = {};
  ASSERT_EQ(owner.Make(5, kShared, &made), 0u);
  *reinterpret_cast<uint32_t*>(Lock(owner, 5).address) = 0x1234;
  Unlock(owner, 5);
  ClientCreateResource share;
  share.description = kShared;
  share.resource = 7;
  // The identity ties handle 7 to the owner's texture, so friendly and owner share one under
  // different handles.
  share.identity = made.identity;
  ASSERT_EQ(friendly.Ask(share), 0u);
  ChangeMode();

  ASSERT_EQ(heir.Ask(ClientAttach()), 0u);
  ClientResourceList list;
  // Each refusal below has one thing wrong and the rest right: first no identity, then the wrong
  // mode, then friendly's handle 7 as key instead of the owner's 5, and last a handle that the
  // heir already uses.
  list.mode = 1;
  list.key = 5;
  EXPECT_EQ(heir.Ask(list), uint32_t{kClientListNoSurface});
  list.identity = made.identity;
  list.mode = 2;
  EXPECT_EQ(heir.Ask(list), uint32_t{kClientListWrongMode});
  list.mode = 1;
  list.key = 7;
  EXPECT_EQ(heir.Ask(list), uint32_t{kClientListNoEntry});
  list.key = 5;
  // It needs the same handle.
  const ClientResourceDescription own = {
      .kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 8, .height = 8};
  ASSERT_EQ(heir.Make(5, own), 0u);
  EXPECT_EQ(heir.Ask(list), uint32_t{kClientListNoEntry});
  ClientDestroyResource destroy;
  destroy.resource = 5;
  ASSERT_EQ(heir.Ask(destroy), 0u);
  ASSERT_EQ(heir.Ask(list), 0u);
  EXPECT_EQ(heir.Make(5, kShared), uint32_t{kClientResourceRefused});  // the handle waits
  // The accepted list merely reserves handle 5; this second attach makes the texture there, with
  // the owner's pixel in it.
  ASSERT_EQ(heir.Ask(ClientAttach()), 0u);
  EXPECT_EQ(*reinterpret_cast<uint32_t*>(Lock(heir, 5).address), 0x1234u);
  Unlock(heir, 5);
  ASSERT_EQ(owner.Ask(ClientAttach()) | friendly.Ask(ClientAttach()), 0u);
  // The heir took over the owner's entry, so the owner can make a new texture under 5. Friendly's
  // share under 7 still holds the old pixel.
  EXPECT_EQ(owner.Make(5, kShared), 0u);
  EXPECT_EQ(*reinterpret_cast<uint32_t*>(Lock(friendly, 7).address), 0x1234u);
}

// Whoever comes back first makes the memory again, and the owner may never come. After another mode the machine's
// memory isn't offered at once.
TEST_F(ClientTextures, ComeBackWithAnybody) {
  // The first round asks for non-local memory and keeps the owner; the second uses the default and
  // loses the owner before anybody attaches.
  for (const uint32_t pixel : {0x1234, 0x5678}) {
    const ClientResourceDescription shared = {.flags = pixel == 0x1234 ? kResourceAsNonLocal : 0u,
                                              .word = 1,
                                              .kind = kResourceTexture,
                                              .format = client::kA8R8G8B8,
                                              .width = 16,
                                              .height = 8};
    // Held in an optional so that the owner can be destroyed in mid-test while the heir lives on.
    std::optional<Program> owner(std::in_place, session, RECTL{0, 0, 50, 50});
    Program heir(session, {0, 0, 50, 50});
    ASSERT_EQ(owner->Create() | heir.Create(), 0u);
    ClientCreateResourceReply made = {};
    ASSERT_EQ(owner->Make(5, shared, &made), 0u);
    *reinterpret_cast<uint32_t*>(Lock(*owner, 5).address) = pixel;
    Unlock(*owner, 5);
    ChangeMode();
    ClientResourceList all;
    // Mode and key keep their defaults here; the identity alone is enough to give the heir the
    // texture under the owner's handle 5.
    all.identity = made.identity;
    ASSERT_EQ(heir.Ask(all), 0u);
    // The owner goes after the list was accepted but before the attach, so the pixel has to
    // outlive the program that wrote it.
    if (pixel == 0x5678) owner.reset();
    ASSERT_EQ(heir.Ask(ClientAttach()), 0u);
    EXPECT_EQ(*reinterpret_cast<uint32_t*>(Lock(heir, 5).address), pixel);
    Unlock(heir, 5);
    if (!owner) continue;
    ASSERT_EQ(owner->Ask(ClientAttach()), 0u);
    EXPECT_EQ(*reinterpret_cast<uint32_t*>(Lock(*owner, 5).address), pixel);
  }
}

// Nobody gets more back than there was.
TEST_F(ClientTextures, AreNoLargerThanWhatTheyShare) {
  ClientResourceDescription description = {
      .word = 1, .kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 16, .height = 16};
  Program owner(session, {0, 0, 50, 50}), other(session, {0, 0, 50, 50});
  ASSERT_EQ(owner.Create() | other.Create(), 0u);
  ClientCreateResourceReply made = {};
  ASSERT_EQ(owner.Make(5, description, &made), 0u);
  ClientCreateResource share;
  share.description = description;
  // Claims 128 by 128 for a texture made as 16 by 16: at four bytes a pixel, 65536 bytes against
  // 1024.
  share.description.width = share.description.height = 128;
  share.resource = 7;
  share.identity = made.identity;
  // The reply isn't checked, so the test accepts either answer. What it requires is that both
  // programs can attach after the mode change.
  other.Ask(share);
  ChangeMode();
  EXPECT_EQ(other.Ask(ClientAttach()) | owner.Ask(ClientAttach()), 0u);
}
