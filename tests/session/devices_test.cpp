// Devices come and go; nothing stays behind, whatever was refused on the way.
#include "tests/session/session.h"

namespace {

// The board-wide objects, by what the adapter holds.
std::vector<const void*> BoardObjects(const CAdapter& adapter) {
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
  EXPECT_EQ(session.Adapter().firstPdev, session.Pdev(1));

  session.DisableHead(1);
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
  for (const host::BoardProfile& profile : {host::LocalRingsProfile(2), late}) {
    SCOPED_TRACE(profile.board.chipWord);
    Session session(profile);
    ExpectWorks(session);
  }
}

// Each board has its first and its last device.
TEST(Devices, OfTwoBoardsKeepApart) {
  Session session;
  host::Board board(session.board.Setup());
  host::Miniport miniport(board);
  auto& other = *static_cast<CAdapter*>(miniport.Adapter());
  ASSERT_TRUE(session.Load());
  ASSERT_TRUE(session.EnableHead(0));
  {
    host::Display display(*session.driver, static_cast<DEVICE_OBJECT*>(miniport.Device()));
    ASSERT_TRUE(display.EnablePdev(host::Mode(800, 600, 16)));
    for (const void* object : BoardObjects(other)) EXPECT_NE(object, nullptr);
    EXPECT_EQ(DriverPdevs, PdevOf(display.Pdev()));
    EXPECT_EQ(DriverPdevs->nextOfDriver, session.Pdev());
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

// Whatever is refused, the entry that needed it says so, or does without. `refuse` refuses the k-th thing from now on
// (0: nothing), `refused` tells whether that has come to pass.
template <class Refuse, class Refused>
uint32_t RefuseOneByOne(Refuse refuse, Refused refused) {
  for (uint32_t k = 1;; ++k) {
    SCOPED_TRACE(k);
    Session session;
    refuse(session, k);
    if (session.driver || session.Load()) {
      for (uint32_t head : {0, 1}) {
        if (session.EnableHead(head)) {
          for (const void* object : BoardObjects(session.Adapter())) EXPECT_NE(object, nullptr);
        }
        ExpectLocksFree(session);
      }
    }
    const bool happened = refused(session, k);
    refuse(session, 0);
    session.Unload();
    EXPECT_EQ(session.LeftBehind(), "");
    ExpectWorks(session);
    if (!happened || testing::Test::HasFailure()) return k;
  }
}

TEST(Devices, SurviveTheRefusalOfEachAllocation) {
  uint32_t tried = RefuseOneByOne([](Session&, uint32_t k) { host::RefuseAllocation(k); },
                                  [](Session&, uint32_t k) { return host::AllocationsAsked() >= k; });
  EXPECT_GT(tried, 10u);
}

// Without its pools the driver asks the engine for the smallest object.
TEST(Devices, SurviveTheRefusalOfEachSmallAllocation) {
  uint32_t tried = RefuseOneByOne(
      [](Session& session, uint32_t k) {
        if (k) {
          host::RefuseAllocation(1);
          EXPECT_TRUE(session.Load());
        }
        host::RefuseAllocation(k);
      },
      [](Session&, uint32_t k) { return host::AllocationsAsked() >= k; });
  EXPECT_GT(tried, 100u);
}

TEST(Devices, SurviveTheRefusalOfEachRequest) {
  uint32_t tried = RefuseOneByOne([](Session& session, uint32_t k) { session.miniport.RefuseRequest(k); },
                                  [](Session& session, uint32_t) { return session.miniport.HasRefused(); });
  EXPECT_GT(tried, 100u);
}

TEST(Devices, RefusesWhatTheMiniportCannotMean) {
  struct Case {
    const char* what;
    uint32_t request;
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
    EXPECT_EQ(DriverPdevs, nullptr);
    session.miniport.AlterReply(test.request, {});
    EXPECT_TRUE(session.EnableHead(0));
  }

  Session session;
  ASSERT_TRUE(session.Load());
  for (uint32_t* size : {&session.miniport.Shared().size, &session.miniport.Gamma().size}) {
    --*size;
    EXPECT_FALSE(session.EnableHead(0));
    EXPECT_EQ(session.miniport.Shared().attachWord, 0u);
    ++*size;
  }
  EXPECT_TRUE(session.EnableHead(0));
}
