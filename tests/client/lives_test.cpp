// Programs come and go, and the devices that they draw on do the same.
#include "host/engine/direct3d.h"
#include "tests/client/desktop.h"

using client::Program;

namespace {

class ClientLives : public client::Desktop {
 protected:
  // In a small aperture windows soon lie where others have been.
  ClientLives() : Desktop(200, 180, [](host::BoardProfile& profile) { profile.board.apertureBytes = 24 << 20; }) {}

  static constexpr uint32_t kTexture = 10;
  // 256 texels in one row, with eight smaller levels: nine together, down to a single texel.
  static constexpr ClientResourceDescription kShared = {.flags = kResourceMipmapped,
                                                        .word = 7,
                                                        .kind = kResourceTexture,
                                                        .format = client::kA8R8G8B8,
                                                        .width = 256,
                                                        .height = 1,
                                                        .smallerLevels = 8};

  // What the program itself reads and writes there.
  static std::vector<uint32_t*> Levels(Program& program, uint32_t count) {
    // Leaves the levels locked, so a caller that needs the texture unlocked does that itself.
    // After a mode change the addresses have to be asked for anew. A refused lock fails the test
    // and leaves a null in the result.
    std::vector<uint32_t*> found;
    for (uint32_t level = 0; level < count; ++level) {
      ClientLockResource request;
      request.resource = kTexture;
      request.level = level;
      ClientLockReply reply = {};
      EXPECT_EQ(program.Ask(request, &reply), 0u);
      found.push_back(reinterpret_cast<uint32_t*>(reply.address));
    }
    return found;
  }
  // A texture that the second program shares.
  static void MakeShared(Program (&programs)[2], const ClientResourceDescription& texture) {
    // The identity in the first program's reply ties the second one's request to the same texture.
    // Both use the handle kTexture, each for itself.
    ClientCreateResourceReply made = {};
    ASSERT_EQ(programs[0].Make(kTexture, texture, &made), 0u);
    ClientCreateResource share;
    share.description = texture;
    share.resource = kTexture;
    share.identity = made.identity;
    ASSERT_EQ(programs[1].Ask(share), 0u);
  }
};

}  // namespace

// Requests go to Escape() as bare words here, so that function, client and sizes can be wrong one
// at a time.
TEST_F(ClientLives, HearWhatIsWrongWithARequest) {
  Program program(session, {0, 0, 100, 100}), other(session, {0, 0, 100, 100});
  ASSERT_EQ(program.Create(), 0u);
  struct Case { uint32_t function, client, input, output, status; };
  const uint32_t own = program.client;
  // The sizes are in bytes. Function 1 has a status for each wrong size, while function 39 answers
  // either with the one for something that is not listed.
  for (const Case& c : {Case{0, own, 24, 12, kClientUnknownFunction}, Case{40, own, 24, 12, kClientUnknownFunction},
                        Case{~0u, own, 24, 12, kClientUnknownFunction}, Case{1, own, 25, 12, kClientWrongInputSize},
                        Case{1, own, 24, 13, kClientWrongOutputSize}, Case{1, own, 24, 12, kClientDone},
                        Case{1, own + 1, 24, 12, kClientUnknown}, Case{1, 0, 24, 12, kClientUnknown},
                        Case{34, own, 24, 4, kClientDone}, Case{39, own, 24, 12, kClientDone},
                        Case{39, own, 24, 8, kClientNotListed}, Case{39, own, 28, 12, kClientNotListed}}) {
    // The 99 stays if no status is written. The result is 1 for refusals as well: it says that the
    // status has been told, not that the request has worked.
    uint32_t request[8] = {c.function, 0, c.client}, reply[8] = {99};
    EXPECT_EQ(program.Escape(kEscapeClient, c.input, request, c.output, reply), 1u);
    EXPECT_EQ(reply[0], c.status) << c.function;
  }
  uint32_t told[3] = {99};
  EXPECT_EQ(program.Escape(kEscapeClient, 24, nullptr, 12, told), 1u);
  EXPECT_EQ(told[0], uint32_t{kClientNoInput});
  // Without room for the status it is told by the result.
  uint32_t request[6] = {1, 0, own};
  // Function 1 works and gives 0xFFFFFFFF; the unknown function 40 gives 0.
  EXPECT_EQ(program.Escape(kEscapeClient, 24, request, 0, nullptr), 0xFFFFFFFFu);
  request[0] = 40;
  EXPECT_EQ(program.Escape(kEscapeClient, 24, request, 0, nullptr), 0u);
  // What is refused leaves a context as it is.
  ASSERT_TRUE(program.FollowWindow());
  ASSERT_EQ(program.MakeBuffers(width, height) | program.MakeContext(), 0u);
  ClientCreateContext anew;
  anew.window = program.Window();
  anew.depth = client::kDepth;
  anew.context = 1;
  constexpr uint32_t kNobodys = 0x123000;
  // First a target that the program hasn't made, then a slot at an address that it wasn't given.
  // After each refusal the old context must still draw.
  for (const auto& [target, slot] : {std::pair{99u, 0u}, {client::kBack, kNobodys}}) {
    anew.target = target;
    anew.slotDeviceAddress = slot;
    EXPECT_EQ(program.Ask(anew), uint32_t{kClientContextRefused});
    EXPECT_EQ(program.Send(Program::Clear(0, {0, 0, 100, 100})), 0u) << target;
  }
  anew.slotDeviceAddress = 0;
  uint32_t k = 0;
  // Refuses the first allocation, then the second and so on, until the call asks for fewer than k
  // and thus nothing was refused. The status of the call doesn't matter here, since the program
  // has to be able to draw afterwards either way.
  for (bool wasRefused = true; wasRefused;) {
    SCOPED_TRACE(++k);
    host::RefuseAllocation(k);
    program.Ask(anew);
    // Read before the refusals are switched off, as the number belongs to this round.
    wasRefused = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    ASSERT_EQ(program.Send(Program::Clear(0, {0, 0, 100, 100})), 0u);
  }
  // k ends one above the number of allocations asked for, so at least ten have been refused in
  // turn.
  EXPECT_GT(k, 10u);
  // Nobody ends another one's client.
  other.client = own;
  EXPECT_EQ(other.Ask(ClientDestroy()), uint32_t{kClientUnknown});
  EXPECT_EQ(program.Ask(ClientDestroy()), 0u);
  // The first call has ended the client, so there is none left to end.
  EXPECT_EQ(program.Ask(ClientDestroy()), uint32_t{kClientUnknown});
}

TEST_F(ClientLives, GoOnAfterAnotherMode) {
  std::optional<Program> program(std::in_place, session, RECTL{50, 60, 150, 160});
  program->Open(width, height);
  ASSERT_EQ(program->Make(kTexture, kShared), 0u);
  const std::vector<uint32_t*> levels = Levels(*program, 9);
  for (uint32_t i = 0; i < 9; ++i) {
    ASSERT_NE(levels[i], nullptr);
    // Each texel tells its level and place: texel 5 of level 2 is 0x20005. Level i has 256 >> i of
    // them.
    for (uint32_t x = 0; x < 256u >> i; ++x) levels[i][x] = 0x10000 * i + x;
  }
  ASSERT_EQ(program->Ask([] { ClientUnlockResource r; r.resource = kTexture; return r; }()), 0u);

  // First the mode goes and comes back, which the client survives; then the whole device is
  // replaced, which it doesn't.
  for (const bool isReplaced : {false, true}) {
    SCOPED_TRACE(isReplaced);
    ASSERT_EQ(program->Send(Program::Clear(0xFF00FF, {0, 0, 100, 100})), 0u);
    if (isReplaced) {
      const host::InProcess here(program->process);  // who wants another mode
      session.DisableHead(0);
      ASSERT_TRUE(EnableDevice());
    } else {
      ASSERT_TRUE(session.heads[0]->AssertMode(false));
      // The client is lost while the mode is gone, and still lost once it is back, until it
      // attaches again.
      EXPECT_EQ(program->Present(100, 100), uint32_t{kClientLost});
      ASSERT_TRUE(session.heads[0]->AssertMode(true));
    }
    // What follows in the loop needs the client, which is gone now.
    if (isReplaced) break;
    ClientStateReply state = {};
    EXPECT_EQ(program->Ask(ClientQueryState(), &state), 0u);
    EXPECT_TRUE(state.lost && state.deviceEnabled);
    EXPECT_EQ(program->Present(100, 100), uint32_t{kClientLost});
    ASSERT_EQ(program->Ask(ClientAttach()), 0u);
    // Attaching brings back the client and its texture, but not the context. That and the buffers
    // have to be made anew below before the program can draw again.
    EXPECT_EQ(program->Send(Program::Clear(0xFF00FF, {0, 0, 100, 100})), uint32_t{kClientContextIsClosed});
    const std::vector<uint32_t*> again = Levels(*program, 9);
    for (uint32_t i = 0; i < 9; ++i)
      for (uint32_t x = 0; x < 256u >> i; ++x) ASSERT_EQ(again[i][x], 0x10000 * i + x) << i;
    ASSERT_EQ(program->MakeBuffers(width, height), 0u);
    ASSERT_EQ(program->MakeContext(), 0u);
    // The head has kept what was drawn.
    ASSERT_EQ(program->Present(100, 100), 0u);
    EXPECT_EQ(Difference({{{50, 60, 150, 160}, 0xFF00FF}}), "");
    // Another colour, so that the picture kept from before can't pass for a new one.
    ASSERT_EQ(program->Send(Program::Clear(0x00FFFF, {0, 0, 100, 100})), 0u);
    ASSERT_EQ(program->Present(100, 100), 0u);
    EXPECT_EQ(Difference({{{50, 60, 150, 160}, 0x00FFFF}}), "");
  }
  // The head had no other device: the client has gone with it.
  EXPECT_EQ(program->Ask(ClientDestroy()), uint32_t{kClientUnknown});
  program.reset();
}

// A program whose client doesn't know yet of the change writes into its buffer, also when it has made the change
// itself, or draws with Direct3D as well and begins anew there.
TEST_F(ClientLives, WriteIntoNobodyElsesPages) {
  // The ways differ in whose process changes the mode, and in whether the first program goes to
  // DirectDraw afterwards.
  enum Way : uint32_t { kOthersChange, kOwnChange, kHasDirect3d, kWays };
  for (uint32_t way = 0; way < kWays; ++way) {
    SCOPED_TRACE(way);
    Program first(session, {10, 10, 60, 50}), second(session, {70, 10, 120, 50});
    first.Open(width, height);
    const auto pages = [](Program& program) {
      return reinterpret_cast<volatile uint32_t*>(program.MakePages(1, 65536).address);
    };
    // This address stays in use across the change, as with a program that hasn't heard of it.
    volatile uint32_t* const own = pages(first);
    {
      const host::InProcess here(way == kOwnChange ? first.process : second.process);
      // Off and on again. The second program takes its pages after that, so they may lie where the
      // first one's were.
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
    }
    if (way == kHasDirect3d) {
      // Made in the first program's process and gone at the end of this block, before the second
      // program asks for its pages.
      host::DirectDraw directDraw(*session.heads[0], first.process);
      EXPECT_TRUE(directDraw.CreateBuffer({.bytes = 4096}));
    }
    second.Open(width, height);
    volatile uint32_t* const others = pages(second);
    *others = 0x1234;
    *own = 1;
    // The first program's write came after the second's, so a page that both addresses reach would
    // now hold 1. Volatile makes sure that the value is really read again.
    EXPECT_EQ(*others, 0x1234u);
  }
}

// The same with a texture that the program has locked and may share.
TEST_F(ClientLives, WriteIntoNobodyElsesTextures) {
  // Half a megabyte, 256 * 512 * 4 bytes, where the shared kind has a single row and smaller
  // levels.
  constexpr ClientResourceDescription kPlain = {
      .kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 256, .height = 512};
  // Of two that have locked it, one comes back after the change, and the other one writes on.
  enum Sharing : uint32_t { kNone, kLockedByOwner, kLockedByOther, kOwnerComesBack, kOtherComesBack, kSharings };
  for (const ClientResourceDescription& texture : {kPlain, kShared})
    for (uint32_t sharing = 0; sharing < kSharings; ++sharing) {
      SCOPED_TRACE(testing::Message() << texture.height << " rows, " << sharing);
      Program programs[2] = {{session, {10, 10, 60, 50}}, {session, {70, 10, 120, 50}}},
              next(session, {10, 60, 60, 90});
      for (Program* program : {&programs[0], &programs[1], &next}) program->Open(width, height);
      if (sharing) MakeShared(programs, texture);
      else ASSERT_EQ(programs[0].Make(kTexture, texture), 0u);
      // The index of the program that keeps writing through its old address. With kOwnerComesBack
      // it is 1: the owner attaches again, and the other one writes on.
      const bool isOthers = sharing == kLockedByOther || sharing == kOwnerComesBack;
      volatile uint32_t* const own = Levels(programs[isOthers], 1)[0];
      ASSERT_NE(own, nullptr);
      // The second lock belongs to the program that will come back.
      if (sharing >= kOwnerComesBack) Levels(programs[!isOthers], 1);
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
      if (sharing >= kOwnerComesBack) {
        ASSERT_EQ(programs[!isOthers].Ask(ClientAttach()), 0u);
      }
      ASSERT_EQ(next.Ask(ClientAttach()), 0u);
      // Sixteen new textures of the same size, so that some may get the place where the old one
      // lay. Each must keep its pixels while the old address is written to.
      for (uint32_t other = kTexture; other < kTexture + 16; ++other) {
        ASSERT_EQ(next.Make(other, texture), 0u);
        ClientLockResource lock;
        lock.resource = other;
        ClientLockReply reply = {};
        ASSERT_EQ(next.Ask(lock, &reply), 0u);
        auto* const others = reinterpret_cast<uint32_t*>(reply.address);
        const uint32_t pixels = texture.width * texture.height;
        std::fill_n(others, pixels, 0x1234);
        *own = 1;
        // A single texel that has become 1 would already make the count too small.
        EXPECT_EQ(std::count(others, others + pixels, 0x1234), pixels) << other;
      }
    }
}

// Who sets a mode needs the memory more.
TEST(ClientsOnSmallBoards, LeaveRoomForTheNextMode) {
  // 16 MB and no second memory. A texture of 1024 * 512 * 4 bytes takes 2 MB, so eight of them
  // would fill the board.
  host::BoardProfile profile = host::PlainProfile(1);
  profile.board.localBytes = 16u << 20;
  profile.board.secondBytes = 0;
  Session session(profile);
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(640, 480, 32)) && session.heads[0]->EnableSurface());
  Program program(session, {10, 10, 60, 50});
  ASSERT_EQ(program.Create(), 0u);
  constexpr ClientResourceDescription kLarge = {
      .kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 1024, .height = 512};
  ClientLockResource lock;
  // Makes textures under new handles until one is refused, and leaves each locked, so the memory
  // is taken up by things in use.
  for (lock.resource = 1; program.Make(lock.resource, kLarge) == 0; ++lock.resource) ASSERT_EQ(program.Ask(lock), 0u);
  ASSERT_TRUE(session.heads[0]->AssertMode(false));
  // The next screen needs 1600 * 1200 * 4 bytes, more than 7 MB, and has to get them although the
  // first program still has its textures.
  host::Display next(*session.driver, session.miniport.Device(0));
  EXPECT_TRUE(next.EnablePdev(host::Mode(1600, 1200, 32)) && next.EnableSurface());
}

// Their screen is taken away, and they write on until they end.
TEST_F(ClientLives, WriteOnWithoutTheirHead) {
  constexpr uint32_t kBytes = 65536;
  Program other(session, {70, 10, 120, 50});
  other.Open(width, height);
  for (uint32_t round = 0; round < 2; ++round) {
    // The second head's part of the desktop begins at x = 200, right of the first one's. The
    // program on it is the one that loses its screen.
    ASSERT_TRUE(EnableDevice(1, {200, 0}));
    Program program(session, {10, 10, 60, 50}, 1);
    program.Open(width, height);
    auto* const own = reinterpret_cast<volatile uint32_t*>(program.MakePages(1, kBytes).address);
    session.DisableHead(1);
    // This program stays for both rounds, so each round takes a new handle. The pages are asked
    // for after the head has gone, when the lost program's might be given out again.
    auto* const others = reinterpret_cast<volatile uint32_t*>(other.MakePages(1 + round, kBytes).address);
    *others = 0x1234;
    *own = round;
    // The lost program has written 0 or 1 in the meantime, and either would show here if both
    // addresses led to the same page.
    EXPECT_EQ(*others, 0x1234u) << round;
  }
}

// The same without any device: nobody can take the pages away from them then.
TEST(ClientsWithoutBoard, WriteOn) {
  host::BoardProfile profile = host::PlainProfile(1);
  profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  Session session(profile);
  ASSERT_TRUE(session.Load());
  std::optional<Program> programs[2];
  volatile uint32_t* pages[2][2];
  for (uint32_t i : {0, 1}) {
    ASSERT_TRUE(session.EnableHead(0) && session.heads[0]->EnableSurface() && session.heads[0]->EnableDirectDraw());
    programs[i].emplace(session, RECTL{10, 10, 60, 50});
    programs[i]->Open();
    for (const uint32_t kind : {kBufferInVideoMemory, kBufferInPages}) {
      // Index 0 is for video memory and 1 for pages. The kind serves as the buffer's handle too.
      volatile uint32_t*& own = pages[i][kind == kBufferInPages];
      own = reinterpret_cast<volatile uint32_t*>(programs[i]->MakePages(kind, 65536, kind).address);
      *own = i;
    }
    session.DisableHead(0);
    // The first program's old addresses are written to in both rounds, the second time after the
    // other program has got its pages. Those must still hold 1 at the end.
    for (volatile uint32_t* own : pages[0]) *own = 6;
  }
  for (const volatile uint32_t* own : pages[1]) EXPECT_EQ(*own, 1u);
  // The system gets them back from the board's next device.
  for (std::optional<Program>& program : programs) program.reset();
  ASSERT_TRUE(session.EnableHead(0));
  session.Unload();
  // Looked at after unloading, when the driver should have given the pages back.
  EXPECT_EQ(session.LeftBehind().find("system pages"), std::string::npos) << session.LeftBehind();
}

// The graphics engine changes modes by way of another device. The old one goes, or comes back.
TEST_F(ClientLives, FollowTheirHeadToItsNextDevice) {
  for (const bool oldGoesFirst : {false, true}) {
    SCOPED_TRACE(oldGoesFirst);
    Program program(session, {50, 60, 150, 160});
    program.Open(width, height);
    ASSERT_EQ(program.Make(kTexture, kShared), 0u);
    *Levels(program, 1)[0] = 0x12345678;
    ASSERT_EQ(program.Send(Program::Clear(0xFF00FF, {0, 0, 100, 100})), 0u);
    {
      const host::InProcess here(program.process);
      ASSERT_TRUE(session.heads[0]->AssertMode(false));
    }
    // A second device for the same head, while the first one still exists.
    host::Display next(*session.driver, session.miniport.Device(0));
    ASSERT_TRUE(next.EnablePdev(host::Mode(width, height, 32)) && next.EnableSurface() && next.EnableDirectDraw());
    if (oldGoesFirst) session.DisableHead(0);
    // From here on the program's calls go to the new device.
    program.device = &next;
    // Once the old device is gone the client is merely lost. While that device exists, the client
    // still belongs to it and is told so. Attaching brings it over in both cases.
    EXPECT_EQ(program.Present(1, 1), oldGoesFirst ? uint32_t{kClientLost} : uint32_t{kClientOfOtherDevice});
    ASSERT_EQ(program.Ask(ClientAttach()), 0u);
    // The old device goes after the move here, and must not take the client or its texture along:
    // the texel written before is read again below.
    if (!oldGoesFirst) session.DisableHead(0);
    EXPECT_EQ(*Levels(program, 1)[0], 0x12345678u);
    program.FollowWindow();
    ASSERT_EQ(program.MakeBuffers(width, height) | program.MakeContext(), 0u);
    ASSERT_EQ(program.Send(Program::Clear(0x00FFFF, {0, 0, 100, 100})), 0u);
    ASSERT_EQ(program.Present(100, 100), 0u);
    // Compares the new device's screen, since that is where the program draws now.
    EXPECT_EQ(DifferenceOn(PdevOf(next.Pdev()), {{{50, 60, 150, 160}, 0x00FFFF}}), "");
    {
      const host::InProcess here(program.process);
      next.Disable();
    }
    ASSERT_TRUE(EnableDevice());
    // The program leaves the device that it was given by hand. Its client has ended with that one,
    // so the fixture's new device doesn't know it.
    program.device = nullptr;
    EXPECT_EQ(program.Ask(ClientDestroy()), uint32_t{kClientUnknown});
  }
}

// Programs that had a texture in common have one again, whoever comes back first.
TEST_F(ClientLives, ShareAgainAfterAnotherMode) {
  Program programs[2] = {{session, {0, 0, 50, 50}}, {session, {50, 50, 90, 90}}};
  ASSERT_EQ(programs[0].Create() | programs[1].Create(), 0u);
  MakeShared(programs, kShared);
  // Levels() leaves the texture locked; this ends that.
  const auto unlock = [](Program& program) {
    ClientUnlockResource request;
    request.resource = kTexture;
    EXPECT_EQ(program.Ask(request), 0u);
  };
  *Levels(programs[1], 1)[0] = 0x1234;
  unlock(programs[1]);
  // The two programs take turns at being the one that writes after the change.
  for (const uint32_t first : {0, 1}) {
    ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
    ASSERT_EQ(programs[first].Ask(ClientAttach()) | programs[!first].Ask(ClientAttach()), 0u);
    // The value goes on from round to round: 0x1234 in the first, and in the second the 0x1235
    // that the first has written.
    EXPECT_EQ(*Levels(programs[0], 1)[0], 0x1234u + first);
    unlock(programs[0]);
    *Levels(programs[first], 1)[0] = 0x1235 + first;
    unlock(programs[first]);
    // The other program reads what this one wrote, which shows that they have one texture again
    // and not a copy each.
    EXPECT_EQ(*Levels(programs[!first], 1)[0], 0x1235u + first);
    unlock(programs[!first]);
  }
}

// A surface whose pixels wait for its program comes back by way of another program's, and has new ones at the next
// change.
TEST_F(ClientLives, KeepOneSetOfPixelsForASurface) {
  const ClientResourceDescription kept = {.flags = kResourceOverlay | kResourceSaved,
                                          .kind = 1,
                                          .format = client::kA8R8G8B8,
                                          .width = width,
                                          .height = height};
  Program programs[2] = {{session, {0, 0, 50, 50}}, {session, {50, 50, 90, 90}}};
  ASSERT_EQ(programs[0].Create() | programs[1].Create(), 0u);
  ClientCreateResourceReply made = {};
  ASSERT_EQ(programs[0].Make(kTexture, kept) | programs[1].Make(kTexture, kept), 0u);
  // This texture is there for its identity, by which the first program asks after the change.
  ASSERT_EQ(programs[1].Make(kTexture + 1, kShared, &made), 0u);
  // The second program sets the word of its surface to 1 before the change, and the first one
  // sends 0 for its own after it.
  ClientUpdateResource update;
  update.resource = kTexture;
  update.flags = 1;
  update.word = 1;
  ASSERT_EQ(programs[1].Ask(update), 0u);
  const auto change = [&] { return session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true); };
  ASSERT_TRUE(change());
  ClientResourceList list;
  list.identity = made.identity;
  // The first program has no handle for this texture, so it names it by the identity that the
  // second one got.
  ASSERT_EQ(programs[0].Ask(list) | programs[0].Ask(ClientAttach()), 0u);
  update.word = 0;
  ASSERT_EQ(programs[0].Ask(update), 0u);
  // Another change must still work with whatever the first one and the updates have left behind.
  EXPECT_TRUE(change());
}

// Whatever is refused, the program is told, or does without, and nothing stays behind.
TEST_F(ClientLives, DoWithoutWhatIsRefused) {
  // Tells the loop below whether a request was refused, since run() itself switches the refusals
  // off again.
  BOOL hasRefused = FALSE;
  // Goes as far as it gets: a step returns 0 when it has worked, and the first that doesn't ends
  // the chain. The program ends with the lambda, so what it held must be gone when that returns.
  const auto run = [&] {
    Program program(session, {10, 10, 60, 60});
    program.FollowWindow();
    if (!program.Create() && !program.MakeBuffers(width, height) && !program.Make(kTexture, kShared) &&
        !program.MakeContext() && !program.Send(Program::Clear(0x123456, {0, 0, 50, 50})))
      program.Present(50, 50);
    // What is taken back is never refused.
    hasRefused = session.miniport.HasRefused();
    session.miniport.RefuseRequest(0);
  };
  run();
  // Taken after one full run, so that things which are made once and kept don't count as left
  // behind.
  const std::string before = Held();
  uint32_t k = 1;
  // Each round refuses an allocation further on, until a run asks for fewer than k. The bound of
  // 1000 ends the loop if that doesn't happen.
  for (bool wasRefused = true; wasRefused && k < 1000; ++k) {
    SCOPED_TRACE(k);
    host::RefuseAllocation(k);
    run();
    wasRefused = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    ASSERT_EQ(Held(), before) << session.LeftBehind();
  }
  EXPECT_GT(k, 10u);
  k = 1;
  // The same with requests to the miniport, where hasRefused tells when a run has got through
  // without a refusal.
  for (bool wasRefused = true; wasRefused && k < 1000; ++k) {
    SCOPED_TRACE(testing::Message() << "request " << k);
    session.miniport.RefuseRequest(k);
    run();
    wasRefused = hasRefused;
    ASSERT_EQ(Held(), before) << session.LeftBehind();
  }
  EXPECT_GT(k, 4u);
  // After those failures a program must still be able to open and draw.
  Program program(session, {10, 10, 60, 60});
  program.Open(width, height);
  EXPECT_EQ(program.Send(Program::Clear(0x123456, {0, 0, 50, 50})), 0u);
}

// Lets the program's destructor find each stage of its life, from nothing done to a picture
// presented. In the last round the client has been ended by request already, and the destructor
// must cope with that too.
TEST_F(ClientLives, EndAtAnyPoint) {
  for (uint32_t steps = 0; steps < 7; ++steps) {
    SCOPED_TRACE(steps);
    Program program(session, {10, 10, 60, 60});
    // A step builds on the ones before it, so the order matters. The first gives 0 whatever
    // FollowWindow() says.
    const std::function<uint32_t()> all[] = {[&] {
                                               program.FollowWindow();
                                               return 0;
                                             },
                                             [&] { return program.Create(); },
                                             [&] { return program.MakeBuffers(width, height); },
                                             [&] { return program.MakeContext(); },
                                             [&] { return program.Send(Program::Clear(0x123456, {0, 0, 50, 50})); },
                                             [&] { return program.Present(50, 50); }};
    for (uint32_t i = 0; i < steps && i < std::size(all); ++i) ASSERT_EQ(all[i](), 0u);
    if (steps == 6) program.Ask(ClientDestroy());
  }
}
