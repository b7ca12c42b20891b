// What single requests do to the head and to the miniport.
#include <algorithm>
#include <array>
#include <cstring>

#include "driver/core/shared_blocks.h"
#include "tests/client/desktop.h"

using client::Program;

namespace {

// Sends single requests as test programs would and checks the status, the reply, the picture on
// screen or the words that reach the miniport. The fixture gives a desktop of 200 by 180, and the
// tests open Program objects on the session they share with it. Flip tests fill whole surfaces
// with one colour, so that Screen can tell which surface is shown. Later tests hook a miniport
// request with AlterReply, collect what is sent in a local vector and take the hook off again
// before they end.
class ClientHeadRequests : public client::Desktop {
 protected:
  ClientHeadRequests() : Desktop(200, 180) {}

  // The screen's only colour, or ~0.
  uint32_t Screen() {
    // Lets the board work before the picture is taken, so callers need not run it themselves.
    session.board.Run();
    const host::Picture picture = session.board.Look(0);
    // A half-changed screen gives ~0, which equals none of the colours the tests expect, so it
    // can't pass for a finished flip.
    for (const uint32_t pixel : picture.pixels)
      if (pixel != picture.pixels[0]) return ~0u;
    return picture.pixels.empty() ? ~0u : host::NarrowColour(picture.pixels[0]);
  }
};

}  // namespace

// A program shows surfaces of its own on the whole screen.
TEST_F(ClientHeadRequests, FlipTheScreen) {
  enum : uint32_t { kOwn = 10, kSmall };
  Program program(session, {0, 0, 200, 180});
  program.Open(width, height);
  ASSERT_EQ(program.Make(kOwn, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height}),
            0u);
  // Differs from kOwn in kind and in size: a texture of 64 by 64 against a screen of 200 by 180.
  ASSERT_EQ(program.Make(kSmall, {.kind = kResourceTexture, .format = client::kA8R8G8B8, .width = 64, .height = 64}),
            0u);
  ASSERT_EQ(
      program.Send(
          host::GlCommands().Drawables(kOwn, client::kDepth).Clear(D3DCLEAR_TARGET, 0x123456, {0, 0, 200, 180}, 0)),
      0u);
  const auto flip = [&](uint32_t resource, uint32_t interval) {
    ClientFlipResource request;
    request.resource = resource;
    request.interval = interval;
    return program.Ask(request);
  };
  // The clear went to kOwn, which isn't shown yet, so the screen must still be black.
  EXPECT_EQ(Screen(), 0u);
  // No resource 99 was made. An unknown surface and an unsuitable one, as in the next line, have
  // different answers.
  EXPECT_EQ(flip(99, 0), uint32_t{kClientFlipNoSurface});
  EXPECT_EQ(flip(kSmall, 0), uint32_t{kClientFlipRefused});
  ASSERT_EQ(flip(kOwn, 0), 0u);
  EXPECT_EQ(Screen(), 0x123456u);
  // The desktop comes back when the surface goes.
  ClientDestroyResource destroy;
  destroy.resource = kOwn;
  ASSERT_EQ(program.Ask(destroy), 0u);
  EXPECT_EQ(Screen(), 0u);
}

// Each picture waits for as many blanks as its interval says, but for no more than a second.
TEST_F(ClientHeadRequests, FlipAtIntervals) {
  enum : uint32_t { kOwn = 10 };  // two of them
  Program program(session, {0, 0, 200, 180});
  program.Open(width, height);
  for (const uint32_t i : {0, 1}) {
    ASSERT_EQ(
        program.Make(kOwn + i, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = width, .height = height}),
        0u);
    host::GlCommands clear;
    // The surfaces differ by one in colour, 0x123456 for 10 and 0x123457 for 11, so the colour on
    // screen names the surface.
    clear.Drawables(kOwn + i, client::kDepth).Clear(D3DCLEAR_TARGET, 0x123456 + i, {0, 0, 200, 180}, 0);
    ASSERT_EQ(program.Send(clear), 0u);
  }
  session.board.Run();
  ClientFlipResource request;
  request.resource = kOwn;
  // Shows kOwn first, so that the first turn of the loop has another surface to change to.
  ASSERT_EQ(program.Ask(request), 0u);
  for (const uint32_t interval : {1, 2, 3, 5, 1000}) {
    session.board.Blank(0);
    session.board.Run();
    // Swaps the two surfaces: from 10 it gives 10 + 1 - 0 = 11, and from 11 it gives 10 + 1 - 1 =
    // 10.
    request.resource = kOwn + 1 - (request.resource - kOwn);
    request.interval = interval;
    ASSERT_EQ(program.Ask(request), 0u) << interval;
    uint32_t blanks = 0;
    // Counts the blanks until the new colour fills the screen. The limit of 100 ends the loop if
    // the flip never comes, and the check below then fails.
    for (; blanks < 100 && Screen() != 0x123456 + (request.resource - kOwn); ++blanks) session.board.Blank(0);
    // Interval 5 must take 5 or 6 blanks, while 1000 is cut to 60 and must take 60 or 61.
    const uint32_t least = std::min(interval, 60u);
    EXPECT_TRUE(blanks == least || blanks == least + 1) << interval << ": " << blanks;
  }
}

// What they learn of the head, and of a setting.
TEST_F(ClientHeadRequests, TellWhichHeadItIs) {
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  for (const uint32_t head : {0, 1}) {
    Program program(session, {0, 0, 50, 50}, head);
    ClientHeadReply reply = {};
    // Neither field may be 99 afterwards, so a reply that was never filled in fails for both
    // heads.
    reply.view = reply.head = 99;
    ASSERT_EQ(program.Ask(ClientQueryHead(), &reply), 0u);
    EXPECT_EQ(reply.head, head);
    EXPECT_EQ(reply.view, 0u);  // the only board
  }
  for (const uint32_t isOn : {1, 0}) {
    // The option changes while the head is off, and the head is then enabled anew with it in
    // place.
    session.DisableHead(0);
    session.miniport.SetOption("3D.ResolveAlphaBlendedFrags", isOn);
    ASSERT_TRUE(EnableDevice());
    ClientResolveFragsReply reply = {};
    reply.isOn = 99;
    ASSERT_EQ(Program(session, {0, 0, 50, 50}).Ask(ClientQueryResolveFrags(), &reply), 0u);
    EXPECT_EQ(reply.isOn, isOn);
  }
}

// Off-screen windows have the corner of the head's buffers, and the first program to ask for those leaves room for the
// others.
TEST_F(ClientHeadRequests, DrawAside) {
  Program small(session, {0, 0, 50, 50}), program(session, {120, 100, 160, 130});
  small.FollowWindow();
  // The statuses are joined with OR, so the result is 0 only if both are 0.
  ASSERT_EQ(small.Create() | small.MakeBuffers(50, 50), 0u);
  program.Open(width, height);
  ClientFollowWindow follow;
  follow.window = program.Window();
  follow.isOffScreen = 1;
  uint32_t nothing = 0;
  ASSERT_EQ(program.Escape(kEscapeFollowWindow, sizeof follow, &follow, sizeof nothing, &nothing), 1u);
  ASSERT_EQ(program.Send(Program::Clear(0x123456, {0, 0, 40, 30})), 0u);
  // Room for 41 pixels of 4 bytes, one more than the cleared width. It comes from the program's
  // own process, and the test frees it at the end.
  auto* row = static_cast<uint32_t*>(program.process.Allocate(41 * 4));
  ClientReadPixels read;
  read.resource = client::kBack;
  read.right = 41;
  // Reads just row 29, the last one of the cleared 40 by 30 area.
  read.top = 29;
  read.bottom = 30;
  read.pitch = 41 * 4;
  read.rowStep = 1;
  read.address = reinterpret_cast<uint32_t>(row);
  ASSERT_EQ(program.Ask(read), 0u);
  // The mask drops the top byte and compares the colour alone.
  EXPECT_EQ(row[0] & 0xFFFFFF, 0x123456u);
  EXPECT_EQ(row[39] & 0xFFFFFF, 0x123456u);
  // Column 40 lies just right of the clear, which ends before it, and must be untouched.
  EXPECT_EQ(row[40] & 0xFFFFFF, 0u);
  program.process.Free(row);
}

// Which pictures take turns, and on which head.
TEST_F(ClientHeadRequests, NamePicturesOfBothEyes) {
  enum : uint32_t { kEye = 10 };
  ASSERT_TRUE(EnableDevice(1, {200, 0}));
  std::vector<std::array<uint32_t, 9>> told;
  session.miniport.AlterReply(kRequestEventSource, [&](host::Reply& reply) {
    // Copies the nine words of the request's input, so they can be compared after the call is
    // over.
    std::memcpy(told.emplace_back().data(), reply.input, sizeof told[0]);
  });
  for (const uint32_t head : {0, 1}) {
    SCOPED_TRACE(head);
    const uint32_t code = HeadIndexToCode(head);
    Program program(session, {0, 0, 50, 50}, head);
    program.Open(width, height);
    ASSERT_EQ(program.Make(kEye, {.flags = kResourceSecondEye,
                                  .kind = kResourcePlain,
                                  .format = client::kA8R8G8B8,
                                  .width = width,
                                  .height = height}),
              0u);
    ClientSetStereoPair pair;
    pair.left = client::kFront;
    pair.right = kEye;
    // Drops what the other head's turn or the setup above may have added, so the indices below
    // start at this head's requests.
    told.clear();
    ASSERT_EQ(program.Ask(pair) | program.Ask(ClientStopPair()) | program.Ask(ClientEventSource256()), 0u);
    ASSERT_EQ(told.size(), 3u);
    const Device2d* desktops = session.Pdev(head)->draw2d;
    // Words left out of the lists are 0. Words 3 and 4 of the first are taken from the request
    // itself, so comparing with it checks the other seven, and these two are checked on their own
    // below.
    const std::array<uint32_t, 9> on = {64, code, 1, told[0][3], told[0][4]}, off = {64, code}, other = {256, code};
    EXPECT_EQ(told[0], on);
    EXPECT_EQ(told[1], off);
    EXPECT_EQ(told[2], other);
    // Word 3 must match the primary's placement apart from its two lowest bits.
    EXPECT_EQ(told[0][3] & ~3u, desktops->primary.enginePlacement & ~3u);
    EXPECT_NE(told[0][4], told[0][3]);
    EXPECT_NE(told[0][4], 0u);
  }
  // The hook refers to the local vector, so it must go before that does.
  session.miniport.AlterReply(kRequestEventSource, {});
}

// The miniport signals blanks as long as somebody waits for them.
TEST_F(ClientHeadRequests, AskForBlanksOnce) {
  std::vector<uint32_t> told;
  session.miniport.AlterReply(
      kRequestBlankEvent, [&](host::Reply& reply) { told.push_back(static_cast<const uint32_t*>(reply.input)[1]); });
  {
    Program first(session, {0, 0, 50, 50}), second(session, {0, 0, 50, 50});
    session.miniport.RefuseRequest(1, kRequestBlankEvent);
    ASSERT_EQ(first.Create(), 0u);  // and does without
    ASSERT_EQ(second.Create(), 0u);
    EXPECT_EQ(told, (std::vector<uint32_t>{1}));
    // The second program still waits while the first goes and comes back, so the miniport hears
    // nothing new.
    ASSERT_EQ(first.Ask(ClientDestroy()) | first.Create(), 0u);
    ASSERT_EQ(second.Ask(ClientDestroy()), 0u);
    EXPECT_EQ(told, (std::vector<uint32_t>{1}));
    // Taking the screen away stops the blanks although the first program is still there.
    ASSERT_TRUE(session.heads[0]->AssertMode(false));
    EXPECT_EQ(told, (std::vector<uint32_t>{1, 0}));
    ASSERT_TRUE(session.heads[0]->AssertMode(true));
    ASSERT_EQ(first.Ask(ClientAttach()), 0u);
  }
  // Checked after the block, when both programs are gone: the added 1 and 0 come from the head's
  // return, the attaching and the programs' end.
  EXPECT_EQ(told, (std::vector<uint32_t>{1, 0, 1, 0}));
  session.miniport.AlterReply(kRequestBlankEvent, {});
}
