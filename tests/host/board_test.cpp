#include "host/board/board.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <thread>

#include "platform/kernel.h"

namespace host {
namespace {

constexpr uint32_t kKindRows = 1, kKindSource = 2, kKindTarget = 3;

constexpr uint32_t Layout(uint32_t width, uint32_t kind, uint32_t format) { return width | kind << 16 | format << 24; }
constexpr uint32_t Point(int32_t x, int32_t y) { return uint32_t(y) << 16 | (uint32_t(x) & 0xFFFF); }
constexpr uint32_t FormatOf(uint32_t bits) { return bits == 8 ? 0x10 : bits == 16 ? 0x20 : 0x30; }
uint32_t AddressOf(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// A board with a ring in the machine's memory.
struct Machine {
  explicit Machine(const BoardSetup& setup = {}) : board(setup), ring(1 << 16) {
    board.Store(kMmioStatusAddress, AddressOf(status) + 32);
    board.Store(kMmioRingPosition, AddressOf(ring.data()));
  }
  void Emit(std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) ring[written++] = word;
  }
  uint32_t End() const { return AddressOf(&ring[written]); }
  void Kick() { KernelStoreRegister(board.Registers() + kMmioRingEnd, End() | kMemoryBus); }
  void Finish() {
    serial += 8;
    Emit({0x21AFDDC0, 0x307, 0, serial | 1});
    Kick();
    while ((*static_cast<volatile uint32_t*>(&status[12]) & ~7u) != serial) KernelPause("test");
    written = 0;
    board.Store(kMmioRingPosition, AddressOf(ring.data()));
  }
  void Slot(uint32_t slot, uint32_t window, const ImageWords& image) {
    uint32_t words[] = {window | kSlotValid, image.address, image.layout, image.heightDepth};
    for (uint32_t i = 0; i < 4; ++i) board.Store(kMmioSlots + 16 * slot + 4 * i, words[i]);
  }

  Board board;
  alignas(32) uint32_t status[16] = {};
  std::vector<uint32_t> ring;
  uint32_t written = 0;
  uint32_t serial = 0;
};

// ---- Packets -------------------------------------------------------------------------------------------------------

TEST(BoardFetcher, FollowsEveryPacketForm) {
  Machine machine;
  uint32_t retired = 0;
  std::vector<uint32_t> next = {0x21212110, 9, 0x21212121};
  std::vector<uint32_t> framed = {1, 0x21211110, 10,                     // a packet that goes on
                                  0x03000002, 1, 2, 3,                   // behind vertex data,
                                  0x07000004, 0xFFFFFFFF, ~0u, ~0u,      // and five 16-bit indices, three words
                                  2, 11, 0x21212110, 12};
  std::vector<uint32_t> local = {0x21212112, 13};
  machine.board.WritePixels({0x1000, Layout(32, kKindRows, 0x30)}, 0, 0, 2, local);

  machine.Emit({0x10211110, 1, 2});                                      // an index behind the pad doesn't count
  machine.Emit({0x21201020, 77, 3, 77});                                 // fillers
  machine.Emit({0x21212122, 0x21211110, 0x10212123, 2, 4, 5, 6, 7});     // two groups under the remembered header
  machine.Emit({0x10292820, 0, AddressOf(framed.data()) | 2, AddressOf(framed.data() + framed.size()) | kMemoryBus, 14});
  machine.Emit({0x10212928, 0x1000, 0x1008});                            // a range in video memory carries no kind
  machine.Emit({0x21272425, 1234, AddressOf(&retired), AddressOf(next.data())});

  machine.board.StartTrace();
  machine.board.Store(kMmioRingEnd, AddressOf(next.data() + next.size()) | kMemoryBus);
  EXPECT_EQ(retired, 0u);
  EXPECT_TRUE(machine.board.Run());
  EXPECT_EQ(retired, 1234u);

  std::vector<RegisterWrite> drawn;
  for (RegisterWrite write : machine.board.TakeTrace()) {
    if (write.index >= 0x10 && write.index <= 0x12) drawn.push_back(write);
  }
  std::vector<RegisterWrite> expected = {{0x10, 1}, {0x11, 2}, {0x10, 3}, {0x10, 4}, {0x11, 5}, {0x10, 6}, {0x11, 7},
                                         {0x10, 10}, {0x11, 11}, {0x10, 12}, {0x10, 14}, {0x12, 13}, {0x10, 9}};
  ASSERT_EQ(drawn.size(), expected.size());
  for (size_t i = 0; i < drawn.size(); ++i) {
    EXPECT_EQ(drawn[i].index, expected[i].index) << i;
    EXPECT_EQ(drawn[i].value, expected[i].value) << i;
  }
  EXPECT_EQ(machine.board.Progress().lastRetired, 1234u);
}

// The interrupt sends a kick that was held back; the fetch in progress goes on to the new end.
TEST(BoardFetcher, NotificationMayMoveTheEnd) {
  for (bool atOnce : {false, true}) {
    Machine machine({.atOnce = atOnce});
    uint32_t heldBack = 0;
    std::vector<uint32_t> tags;
    machine.board.OnNotify([&] {
      tags.push_back(machine.status[12]);
      if (heldBack) machine.board.Store(kMmioRingEnd, std::exchange(heldBack, 0));
      EXPECT_EQ(machine.board.Load(kMmioFetchStatus) & 0x20000, 0x20000u);
    });
    auto notify = [&](uint32_t serial) {
      machine.Emit({0xDDC0AFDD, 0, serial | 4, 0x306, 0, 0x26DDC0AF, serial | 1, 0, 0, 2, 0x21212121});
    };
    notify(8);
    uint32_t end = machine.End();
    notify(16);
    heldBack = machine.End() | kMemoryBus;
    KernelStoreRegister(machine.board.Registers() + kMmioRingEnd, end | kMemoryBus);
    EXPECT_EQ(tags.size(), atOnce ? 2u : 0u);
    KernelLoadRegister(machine.board.Registers() + kMmioFetchStatus);
    EXPECT_EQ(tags, (std::vector<uint32_t>{9, 17}));
    EXPECT_EQ(machine.board.Load(kMmioLastTag), 16u);
  }
}

TEST(BoardWaits, HopelessWaitStopsTheProgramByName) {
  EXPECT_DEATH(
      {
        Machine machine;
        while (machine.status[12] != 9) KernelPause("a fence that nobody wrote");
      },
      "a fence that nobody wrote");
}

// ---- Video memory --------------------------------------------------------------------------------------------------

struct Spot { uint32_t chipWord, width, bits, x, y, offset; };

TEST(BoardMemory, TilesLieInTheirBanks) {
  // An even number of tile columns exchanges neighbours in every other tile row; an odd one doesn't.
  const Spot spots[] = {
      {0x0001, 64, 32, 31, 1, 63 * 4},        {0x0001, 64, 32, 32, 0, 4096},      {0x0001, 64, 32, 0, 32, 3 * 4096},
      {0x0001, 64, 32, 33, 33, 2 * 4096 + 132}, {0x0001, 96, 16, 0, 32, 3 * 2048},  {0x0001, 96, 8, 95, 63, 6 * 1024 - 1},
      {0x0401, 64, 32, 0, 16, 3 * 2048},      {0x0401, 65, 8, 64, 16, 5 * 512},   {0x0401, 20, 16, 3, 40, 2566},
  };
  for (const Spot& spot : spots) {
    Board board({.chipWord = spot.chipWord});
    ImageWords image = {0x10000, Layout(spot.width, kKindTarget, FormatOf(spot.bits))};
    board.WritePixels(image, spot.x, spot.y, 1, {0x5A});
    uint32_t row = spot.offset / 1024, column = spot.offset % 1024;
    ImageWords bytes = {0x10000, Layout(1024, kKindRows, 0x10)};
    EXPECT_EQ(board.ReadPixels(bytes, column, row, 1, 1)[0], 0x5Au) << spot.width << " " << spot.x << " " << spot.y;
  }
}

}  // namespace
}  // namespace host
