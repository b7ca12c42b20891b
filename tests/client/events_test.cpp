// Programs sleep until the next blank, or until the engine has come as far as they wait for.
#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;

namespace {

class SleepingClients : public client::Desktop {
 protected:
  SleepingClients() : Desktop(100, 80) { session.miniport.SetOption("OGL.DMAWriteEvent", 1); }
  // A timeout of 0 makes this a poll. The test counts on a wait that succeeds to clear the event,
  // so asking also forgets.
  static bool IsTold(Program& program, HANDLE event) { return program.process.WaitEvent(event, 0); }
};

}  // namespace

TEST_F(SleepingClients, WakeAtBlanksAndStores) {
  ASSERT_TRUE(EnableDevice(1, {100, 0}));
  // The first pass destroys its client by request; the second leaves that to the end of the
  // Program's scope, so that the last blank of the test comes after both ways of leaving.
  for (const bool endsItself : {true, false}) {
    SCOPED_TRACE(endsItself);
    Program program(session, {10, 10, 60, 50});
    program.blankEvent = program.process.CreateEvent();
    program.writeEvent = program.process.CreateEvent();
    program.Open(width, height);
    ClientCreateContextReply context = {};
    ASSERT_EQ(program.MakeContext(1, &context), 0u);
    session.board.Run();
    // Setup may have set either event already. The answers are dropped, so that what is asked
    // below concerns later blanks and stores alone.
    IsTold(program, program.blankEvent);
    IsTold(program, program.writeEvent);
    session.board.Blank(1);
    EXPECT_FALSE(IsTold(program, program.blankEvent));
    session.board.Blank(0);
    EXPECT_TRUE(IsTold(program, program.blankEvent));

    struct Corner {
      float x, y, z, w;
      uint32_t colour;
    } corners[] = {{0, 0, 0, 1, 0}, {9, 0, 0, 1, 0}, {0, 9, 0, 1, 0}};
    ASSERT_EQ(program.Send(GlCommands()
                               .Drawables(client::kBack, client::kDepth)
                               .Vertices(host::kGlTriangles,
                                         host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour),
                                         corners, 3, 77)),
              0u);
    // Sending only queues the triangle. The event may be set once the board has run and 77, the
    // last number given to Vertices, stands in the context's slot.
    EXPECT_FALSE(IsTold(program, program.writeEvent));
    session.board.Run();
    EXPECT_TRUE(IsTold(program, program.writeEvent));
    EXPECT_EQ(*reinterpret_cast<const volatile uint32_t*>(context.slot), 77u);

    // Modes come and go, and the program attaches itself again.
    ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
    ASSERT_EQ(program.Ask(ClientAttach()), 0u);
    IsTold(program, program.blankEvent);
    session.board.Blank(0);
    EXPECT_TRUE(IsTold(program, program.blankEvent));
    if (!endsItself) continue;
    ASSERT_EQ(program.Ask(ClientDestroy()), 0u);
    session.board.Blank(0);
    EXPECT_FALSE(IsTold(program, program.blankEvent));
  }
  session.board.Blank(0);
}
