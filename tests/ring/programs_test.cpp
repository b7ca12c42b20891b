/*
 * Runs the stored command programs on a simulated board and checks the register writes they cause,
 * wherever the store's memory lies and after it was lost. A program is a range of packets that the
 * ring refers to by start and end; RunProgram emits that reference, waits for the engine and
 * returns the writes. The tests change mode, sleep or palette around it and check the built flag,
 * which tells whether a program can be run. The last test covers the register write lists and the
 * reuse of their buffers.
 */
#include "driver/ring/programs.h"

#include "driver/chip/write_list.h"
#include "driver/core/device_lock.h"
#include "tests/session/session.h"

namespace {

// The registers that a program writes, in order.
std::vector<host::RegisterWrite> RunProgram(Session& session, const CCmdProgram* program) {
  CPdev* pdev = session.Pdev();
  session.board.StartTrace();
  // The ring only gets the two ends of the range, and the engine fetches the packets from there.
  // The caller has to hold the device lock and make sure that the program is built.
  pdev->commandRing->Emit<kPktRangeStart, kPktRangeEnd>(program->rangeStart, program->rangeEnd);
  pdev->commandRing->Kick();
  EngineDrainWait(pdev->adapter);
  std::vector<host::RegisterWrite> writes = session.board.TakeTrace();
  // Drops what the ring itself needs, such as the range registers, and keeps the writes of the
  // program.
  std::erase_if(writes, [](const host::RegisterWrite& write) { return write.index < kPktVertex0; });
  return writes;
}

const std::vector<host::RegisterWrite> kPrelude2d = {
    {kPktStageInput, 0x07000000}, {kPktStageOutput, 0x00400000}, {0x9E, 0x03FF03FF}, {0x9F, 0x03FF03FF},
    {kPktBlend, 0},               {0x81, 0x0001000E},            {0x80, 0x00040101}};

}  // namespace

TEST(CommandPrograms, RunFromWhereverTheStoreLies) {
  struct Case {
    const char* what;
    host::BoardProfile profile;
    uint32_t capabilities;
    // The kind is expected in the low bits of the range end, and the size as its distance from the
    // start: a program of 64 bytes at 0x1000 with kind 3 ends at 0x1043.
    uint32_t kind;
    uint32_t programBytes;
  };
  const host::BoardProfile plain = host::PlainProfile();
  // The seven writes take 36 bytes, nine words with the packet headers. On bus pages the program
  // is padded to 64.
  for (Case test : {Case{"bus pages are padded", plain, plain.miniport.capabilities, 3, 64},
                    Case{"non-local memory", plain, kCapNonLocal, 2, 36},
                    Case{"local memory", host::LocalRingsProfile(), 0, 0, 36}}) {
    SCOPED_TRACE(test.what);
    test.profile.miniport.capabilities = test.capabilities;
    Session session(test.profile);
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0, host::Mode(1024, 768, 16)));
    {
      CPdev* pdev = session.Pdev();
      // The inner block ends before Unload, so the lock is released while its device still exists.
      CDevLockGuard lock(pdev);
      CCmdProgramStore* store = pdev->programs.store;
      ASSERT_TRUE(CmdProgramStoreBuild(store));
      const CCmdProgram* program = pdev->programs.prelude2d;
      ASSERT_TRUE(program->built);
      EXPECT_EQ(program->rangeEnd, (program->rangeStart + test.programBytes) | test.kind);
      EXPECT_EQ(RunProgram(session, program), kPrelude2d);
      // The extended program depends on a colour table, and none is set yet.
      EXPECT_FALSE(pdev->programs.prelude2dExt->built);

      // Only local memory is lost with the mode.
      const uint32_t requests = session.miniport.Requests(kRequestAllocSysPages);
      CmdProgramStoreModeChange(store, FALSE);
      EXPECT_EQ(program->built, test.kind != 0);
      // Set between the two calls, so the second one has to build the extended program as well.
      // The address shows up again in its write to kPktUnitAddress.
      pdev->colourTable = {1, 0x08345600, 0xFFFFFFFF, 0xFFFFFFFF, 0xF0};
      CmdProgramStoreModeChange(store, TRUE);
      // Building again must reuse the memory of the store and not ask for more pages.
      EXPECT_EQ(session.miniport.Requests(kRequestAllocSysPages), requests);
      EXPECT_EQ(RunProgram(session, program), kPrelude2d);
      const std::vector<host::RegisterWrite> extended = {
          {kPktControl, 0x002410CC}, {kPktStageInput, 64}, {kPktStageOutput, 0x00400400}, {kPktBlend, 0},
          {0x82, 0x0001000A}, {0x81, 0x00800104}, {kPktUnitAddress, 0x08345600}, {kPktUnitLayout, 0xF0FAC100},
          {kPktUnitHeight, 0xFFFFC001}, {0x80, 0x00040401}};
      EXPECT_EQ(RunProgram(session, pdev->programs.prelude2dExt), extended);
    }
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
  }
}

// While their device sleeps, others may have the memory that the board had for them.
TEST(CommandPrograms, SleepWithTheirDevice) {
  for (const bool isLocal : {false, true}) {
    SCOPED_TRACE(isLocal);
    host::BoardProfile profile = isLocal ? host::LocalRingsProfile() : host::PlainProfile();
    if (isLocal) profile.miniport.capabilities = 0;
    Session session(profile);
    ASSERT_TRUE(session.Load() && session.EnableHead(0) && session.heads[0]->EnableSurface());
    // The pointer is fetched once and used after the sleep: only the contents are built anew, the
    // program object stays.
    const CCmdProgram* const program = session.Pdev()->programs.prelude2d;
    // The first round asserts a mode that is already there, which must leave the programs built.
    for (const bool isAwake : {true, false, true}) {
      ASSERT_TRUE(session.heads[0]->AssertMode(isAwake));
      EXPECT_EQ(program->built, isAwake || !isLocal);
    }
    CDevLockGuard lock(session.Pdev());
    // Lets earlier work finish, so that its writes don't end up in the trace of the program.
    EngineDrainWait(session.Pdev()->adapter);
    EXPECT_EQ(RunProgram(session, program), kPrelude2d);
  }
}

TEST(CommandPrograms, HaveNothingToSayWithAPalette) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0, host::Mode(1024, 768, 8)));
  CDevLockGuard lock(session.Pdev());
  // Success doesn't mean that there is a program: with 8 bits per pixel the build has nothing to
  // do, and callers have to look at the built flag.
  EXPECT_TRUE(CmdProgramStoreBuild(session.Pdev()->programs.store));
  EXPECT_FALSE(session.Pdev()->programs.prelude2d->built);
}

TEST(RegisterWriteLists, FillAndComeBack) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  CPdev* pdev = session.Pdev();
  // The driver stays loaded in this test, so the end is compared with this state.
  const std::string before = session.miniport.LeftBehind();
  RegWriteListSet set;
  RegListSetInit(&set);

  RegWriteList* list = RegListNext(&set);
  ASSERT_TRUE(RegListOpen(list, pdev, 0, 7, 0x1230, 0x1220));
  EXPECT_FALSE(RegListAppend(list, 0x1300, 0));  // wanted no buffer
  ASSERT_TRUE(RegListOpen(list, pdev, 2, 7, 0x1230, 0x1220));
  // The buffer has 300 entries but takes 299. The last one keeps offset zero, and an append beyond
  // that fails without touching it.
  for (uint32_t i = 0; i < 299; ++i) ASSERT_TRUE(RegListAppend(list, 0x1300, i));
  EXPECT_FALSE(RegListAppend(list, 0x1300, 299));
  EXPECT_EQ(list->buffer[298].value, 298u);
  EXPECT_EQ(list->buffer[299].offset, 0u);
  const RegisterValue* buffer = list->buffer;
  // Opening again empties the list but keeps its buffer.
  ASSERT_TRUE(RegListOpen(list, pdev, 2, 7, 0x1230, 0x1220));
  EXPECT_EQ(list->buffer, buffer);
  EXPECT_EQ(list->count, 0u);

  // With the one taken above these make five lists, all there are, and the sixth call gets none.
  // The fifth has never been opened, so it needs a new buffer and fails when that is refused.
  for (int i = 0; i < 4; ++i) EXPECT_TRUE(RegListNext(&set));
  EXPECT_FALSE(RegListNext(&set));
  session.miniport.RefuseRequest(1, kRequestAllocMemory);
  EXPECT_FALSE(RegListOpen(&set.lists[4], pdev, 2, 0, 0, 0));

  // A reset makes the lists available from the first one again and keeps their buffers; only the
  // release gives the memory back.
  RegListResetAll(&set, pdev);
  EXPECT_EQ(RegListNext(&set), list);
  EXPECT_EQ(list->buffer, buffer);
  RegListResetAll(&set, pdev);
  RegListReleaseAll(&set, pdev);
  EXPECT_EQ(session.miniport.LeftBehind(), before);
}
