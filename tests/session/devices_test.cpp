// Devices come and go; nothing stays behind, whatever was refused on the way.
#include "driver/core/device_lock.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/device/module_table.h"
#include "driver/ring/command_buffer.h"
#include "tests/session/session.h"

namespace {

// The board-wide objects, by what the adapter holds.
std::vector<const void*> BoardObjects(const CAdapter& adapter) {
  // Plain pointers, so that two snapshots can be compared as a whole and each entry can be checked
  // for null.
  return {adapter.frameBuffer, adapter.registers, adapter.bufferRegistry, adapter.captureTrace, adapter.configTable,
          adapter.settings,    adapter.formats,   adapter.profiles,       adapter.vidMem};
}

void ExpectLocksFree(const Session& session) {
  EXPECT_EQ(session.Adapter().lockFlag, 0u);
  EXPECT_EQ(session.Adapter().lockDepth, 0u);
  EXPECT_EQ(session.Adapter().hardwareAccessCount, 0u);
  EXPECT_EQ(session.miniport.Shared().hardwareAccess, 0u);
}

void ExpectWorks(Session& session) {
  // Expects a session that isn't loaded and leaves it that way. It is also called on sessions that
  // went through refusals, to show that these did no lasting harm.
  ASSERT_TRUE(session.Load());
  EXPECT_TRUE(session.EnableHead(0));
  EXPECT_TRUE(session.EnableHead(1));
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

}  // namespace

TEST(Devices, BoardObjectsLiveFromFirstToLast) {
  Session session;
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  const auto objects = BoardObjects(session.Adapter());
  for (const void* object : objects) EXPECT_NE(object, nullptr);
  // Counted after the first head is up. The second must find the board already announced and its
  // memory mapped, so these counts may not grow.
  const uint32_t announced = session.miniport.Requests(kRequestAnnounce);
  const uint32_t notices = session.miniport.Requests(kRequestStartNotice);

  ASSERT_TRUE(session.EnableHead(1));
  EXPECT_EQ(BoardObjects(session.Adapter()), objects);
  EXPECT_EQ(session.miniport.Requests(kRequestAnnounce), announced);
  EXPECT_EQ(session.miniport.Requests(kRequestStartNotice), notices);
  EXPECT_EQ(session.miniport.Requests(IOCTL_VIDEO_MAP_VIDEO_MEMORY), 1u);
  EXPECT_EQ(session.Pdev(0)->next, session.Pdev(1));
  EXPECT_NE(session.Pdev(0)->engineOwner, session.Pdev(1)->engineOwner);

  session.DisableHead(0);
  EXPECT_EQ(BoardObjects(session.Adapter()), objects);
  // The remaining device moves to the front of the adapter's list; the objects it shares with the
  // one that went must survive.
  EXPECT_EQ(session.Adapter().firstPdev, session.Pdev(1));

  session.DisableHead(1);
  // The last device takes the board's objects with it, while the driver itself is still loaded.
  for (const void* object : BoardObjects(session.Adapter())) EXPECT_EQ(object, nullptr);
  EXPECT_EQ(session.miniport.LeftBehind(), "");
  EXPECT_EQ(DriverPdevs, nullptr);

  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
  ExpectLocksFree(session);
}

TEST(Devices, WorkOnEveryBoard) {
  host::BoardProfile late = host::PlainProfile(2);
  late.board.chipWord = 0x2001;
  for (const host::BoardProfile& profile : {host::LocalRingsProfile(2), late, host::EnginePagesProfile(2)}) {
    SCOPED_TRACE(testing::Message() << profile.board.chipWord << ", " << profile.miniport.hasEnginePages);
    Session session(profile);
    ExpectWorks(session);
  }
}

// Each board has its first and its last device.
TEST(Devices, OfTwoBoardsKeepApart) {
  Session session;
  // A second board with the same set-up as the session's, with its own miniport and adapter, but
  // served by the one driver that the session loads.
  host::Board board(session.board.Setup());
  host::Miniport miniport(board);
  auto& other = *static_cast<CAdapter*>(miniport.Adapter());
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  {
    host::Display display(*session.driver, static_cast<DEVICE_OBJECT*>(miniport.Device()));
    ASSERT_TRUE(display.EnablePdev(host::Mode(800, 600, 16)));
    for (const void* object : BoardObjects(other)) EXPECT_NE(object, nullptr);
    // The newest device stands first in the driver's list, and nextOfDriver leads on to devices of
    // other boards.
    EXPECT_EQ(DriverPdevs, PdevOf(display.Pdev()));
    EXPECT_EQ(DriverPdevs->nextOfDriver, session.Pdev());
    // The list through next holds only devices of the same board and is closed: a device alone on
    // its board points to itself.
    EXPECT_EQ(DriverPdevs->next, DriverPdevs);

    session.DisableHead(0);
    EXPECT_EQ(session.Adapter().settings, nullptr);
    EXPECT_NE(other.settings, nullptr);
    EXPECT_EQ(DriverPdevs, PdevOf(display.Pdev()));
  }
  EXPECT_EQ(DriverPdevs, nullptr);
  session.Unload();
  EXPECT_EQ(session.LeftBehind() + miniport.LeftBehind(), "");
}

// Each row of the module table may go while the board still has something to do.
TEST(Devices, GoWhileTheBoardWorks) {
  constexpr uint8_t kQuiet = 0x10;
  Session session;
  ASSERT_TRUE(session.Load() && session.EnableHead(0));
  CPdev* pdev = session.Pdev();
  {
    CDevLockGuard lock(pdev);
    // Before each row goes, a command is sent that the board hasn't run yet. With three rows left,
    // 3 is emitted and kicked, and then row 2 is cleaned up.
    for (; pdev->rowsDone; PdevModuleTable[--pdev->rowsDone].cleanup(pdev)) {
      // Once the row with the ring is gone nothing can be sent, but continue still runs the
      // cleanup in the head of the loop.
      if (!pdev->commandRing) continue;
      pdev->commandRing->Emit<kQuiet>(pdev->rowsDone);
      pdev->commandRing->Kick();
    }
    session.board.Run();
    // The values sent are above zero, so the register proves that the board really ran at least
    // one of the commands.
    EXPECT_GT(session.board.PacketRegister(kQuiet), 0u);
    // The rows come back in the order of the table, and rowsDone must be right again, since
    // unloading follows.
    for (; pdev->rowsDone < kModuleRows; ++pdev->rowsDone) ASSERT_TRUE(PdevModuleTable[pdev->rowsDone].init(pdev));
  }
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// Whatever is refused, the entry that needed it says so, or does without.
constexpr uint32_t kRefusalShares = 3;  // each takes every third
class DevicesRefused : public testing::TestWithParam<uint32_t> {};

TEST_P(DevicesRefused, SurviveTheRefusalOfEachAllocation) {
  // Share 1 takes 1, 4, 7 and so on, share 2 takes 2, 5, 8, and share 3 takes 3, 6, 9: together
  // they leave out no allocation. Each share ends at its first k that is no longer reached.
  for (uint32_t k = GetParam();; k += kRefusalShares) {
    SCOPED_TRACE(k);
    Session session;
    host::RefuseAllocation(k);
    if (session.Load()) {
      for (uint32_t head : {0, 1}) {
        // A head that comes up in spite of a refusal must have the full set of board objects; one
        // that doesn't must at least leave the locks free.
        if (session.EnableHead(head)) {
          for (const void* object : BoardObjects(session.Adapter())) EXPECT_NE(object, nullptr);
        }
        ExpectLocksFree(session);
      }
    }
    // Has to be read before the refusal is taken back in the next line.
    const bool happened = host::AllocationsAsked() >= k;
    host::RefuseAllocation(0);
    // Runs also when Load failed, or when only one of the heads came up.
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
    ExpectWorks(session);
    if (!happened || testing::Test::HasFailure()) break;
  }
}

// Range leaves out its end, so the shares are 1, 2 and 3.
INSTANTIATE_TEST_SUITE_P(Shares, DevicesRefused, testing::Range(1u, kRefusalShares + 1));

// The same for everything that a row of the module table asks for. The rows of a live device are taken down and set up
// again, each as often as it can be refused something.
template <class Refuse, class Refused>
uint32_t RefuseRowByRow(Session& session, uint32_t head, Refuse refuse, Refused refused) {
  // Counts the refusals that really happened, so the caller can see that the search wasn't empty.
  uint32_t tried = 0;
  CPdev* pdev = session.Pdev(head);
  CDevLockGuard lock(pdev);
  while (pdev->rowsDone) PdevModuleTable[--pdev->rowsDone].cleanup(pdev);
  // rowsDone is the row being tried and grows only after that row is set up for good, so each row
  // finds the earlier ones in place.
  for (; pdev->rowsDone < kModuleRows; ++pdev->rowsDone) {
    const ModuleRow& row = PdevModuleTable[pdev->rowsDone];
    for (uint32_t k = 1;; ++k) {
      SCOPED_TRACE(testing::Message() << "row " << pdev->rowsDone << ", " << k);
      refuse(k);
      const BOOL works = row.init(pdev);
      const bool happened = refused(k);
      refuse(0);
      if (works && pdev->aggregate) {
        for (const CHw3dShadow* registers : pdev->aggregate->registers) EXPECT_NE(registers, nullptr);
      }
      // Cleanup is called only for a row that reported success. One that fails must have undone
      // its own part, or the next init would start on leftovers.
      if (works) row.cleanup(pdev);
      if (!happened || testing::Test::HasFailure()) break;
      ++tried;
    }
    // Without a refusal the row must work after all the failed attempts, and the later rows need
    // it.
    EXPECT_TRUE(row.init(pdev));
    if (testing::Test::HasFailure()) break;
  }
  return tried;
}

template <class Refuse, class Refused>
void RefuseOnBothHeads(Session& session, Refuse refuse, Refused refused) {
  ASSERT_TRUE(session.EnableHead(0));
  // The lower bounds catch a refusal that never reaches the driver. The second head needs far
  // fewer things, because the board-wide objects stand since the first.
  EXPECT_GT(RefuseRowByRow(session, 0, refuse, refused), 100u);
  ASSERT_TRUE(session.EnableHead(1));
  EXPECT_GT(RefuseRowByRow(session, 1, refuse, refused), 10u);
  ExpectLocksFree(session);
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// Without its pools the driver asks the engine for the smallest object.
TEST(Devices, SurviveTheRefusalOfEachSmallAllocation) {
  Session session;
  host::RefuseAllocation(1);
  ASSERT_TRUE(session.Load());
  RefuseOnBothHeads(session, [](uint32_t k) { host::RefuseAllocation(k); },
                    [](uint32_t k) { return host::AllocationsAsked() >= k; });
}

TEST(Devices, SurviveTheRefusalOfEachRequest) {
  Session session;
  ASSERT_TRUE(session.Load());
  RefuseOnBothHeads(session, [&](uint32_t k) { session.miniport.RefuseRequest(k); },
                    [&](uint32_t) { return session.miniport.HasRefused(); });
}

TEST(Devices, RefusesWhatTheMiniportCannotMean) {
  struct Case {
    const char* what;
    uint32_t request;
    // Changes the miniport's answer before the driver sees it; an empty function later takes the
    // change away.
    void (*change)(host::Reply&);
  };
  static constexpr Case kCases[] = {
      {"a fifth head", kRequestQueryHead,
       [](host::Reply& reply) { reinterpret_cast<HeadReply*>(reply.bytes.data())->headIndex = 4; }},
      {"no memory for the adapter", kRequestAttach,
       [](host::Reply& reply) { reinterpret_cast<AttachReply*>(reply.bytes.data())->adapter = nullptr; }},
      {"no shared block", kRequestAttach,
       [](host::Reply& reply) { reinterpret_cast<AttachReply*>(reply.bytes.data())->shared = nullptr; }},
      {"no frame buffer", IOCTL_VIDEO_MAP_VIDEO_MEMORY,
       [](host::Reply& reply) {
         reinterpret_cast<VIDEO_MEMORY_INFORMATION*>(reply.bytes.data())->FrameBufferBase = nullptr;
       }},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    Session session;
    ASSERT_TRUE(session.Load());
    session.miniport.AlterReply(test.request, test.change);
    EXPECT_FALSE(session.EnableHead(0));
    // A device that failed to come up may not stay in the driver's list. The next attempt, with
    // the true answer, must succeed.
    EXPECT_EQ(DriverPdevs, nullptr);
    session.miniport.AlterReply(test.request, {});
    EXPECT_TRUE(session.EnableHead(0));
  }

  Session session;
  ASSERT_TRUE(session.Load());
  for (uint32_t* size : {&session.miniport.Shared().size, &session.miniport.Gamma().size}) {
    // One byte less than the driver was built for is enough to be refused. The size is put right
    // before the other block's turn, so only one of them is wrong at a time.
    --*size;
    EXPECT_FALSE(session.EnableHead(0));
    EXPECT_EQ(session.miniport.Shared().attachWord, 0u);
    ++*size;
  }
  EXPECT_TRUE(session.EnableHead(0));
}
