#include "driver/memory/process_mapping.h"

#include <vector>

#include "driver/core/device_lock.h"
#include "tests/session/session.h"

namespace {

// Every process sees this board's memory at the same address.
class ProcessMappings : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load());
    ASSERT_TRUE(session.EnableHead(0));
    before = session.miniport.LeftBehind();
  }

  uint32_t Map(host::Process& process) {
    host::InProcess context(process);
    CDevLockGuard lock(session.Pdev());
    uint32_t address = 0;
    return ProcessMappingMap(&registry, session.Pdev(), &address, HandleOf(process)) ? address : 0;
  }
  BOOL Unmap(host::Process& process, uint32_t address) {
    CDevLockGuard lock(session.Pdev());
    return ProcessMappingUnmap(&registry, session.Pdev(), address, HandleOf(process));
  }
  static HANDLE HandleOf(host::Process& process) { return reinterpret_cast<HANDLE>(process.Id() * 16); }

  Session session;
  std::string before;
  CProcessMappingRegistry registry;
};

TEST_F(ProcessMappings, EveryProcessGetsAnAddressOfItsOwn) {
  host::Process a, b, c;
  uint8_t* view = session.board.Aperture();
  uint32_t page = reinterpret_cast<uintptr_t>(view);
  EXPECT_EQ(Map(a), page);
  EXPECT_EQ(Map(b), page + 1);
  EXPECT_EQ(Map(a), page);
  EXPECT_EQ(ProcessMappingView(&registry, page + 1), view);
  EXPECT_EQ(ProcessMappingView(&registry, page + 2), nullptr);

  EXPECT_TRUE(Unmap(a, page));
  EXPECT_EQ(ProcessMappingView(&registry, page), view);
  EXPECT_TRUE(Unmap(a, page));
  EXPECT_FALSE(Unmap(a, page));
  EXPECT_EQ(Map(c), page);
  EXPECT_TRUE(Unmap(c, page) && Unmap(b, page + 1));
  EXPECT_EQ(session.miniport.LeftBehind(), before);
}

TEST_F(ProcessMappings, AddressesComeBackHoweverOftenTheyWent) {
  host::Process stays;
  ASSERT_TRUE(Map(stays));
  for (int round = 0; round < 1000; ++round) {
    std::vector<host::Process> guests(5);
    std::vector<uint32_t> addresses;
    for (auto& guest : guests) addresses.push_back(Map(guest));
    for (int i = 0; i < 5; ++i) ASSERT_TRUE(addresses[i] && Unmap(guests[i], addresses[i])) << round;
  }
}

TEST_F(ProcessMappings, ARefusedMappingIsGivenBack) {
  std::vector<host::Process> processes(8);  // as many as fit into a small block
  for (auto& process : processes) ASSERT_TRUE(Map(process));
  before = session.miniport.LeftBehind();
  host::Process another;
  session.miniport.RefuseRequest(1);
  EXPECT_EQ(Map(another), 0u);
  host::RefuseAllocation(1);
  EXPECT_EQ(Map(another), 0u);
  host::RefuseAllocation(0);
  EXPECT_EQ(session.miniport.LeftBehind(), before);
  EXPECT_TRUE(Map(another));
}

}  // namespace
