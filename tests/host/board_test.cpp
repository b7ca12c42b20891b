/*
 * Drives a graphics board held as an object and compares what it leaves in memory with results
 * worked out by other means. Tests write packets into a ring through Machine, move the ring's end
 * register, and wait for a tag the board writes back before they read pixels. The first groups
 * cover packet decoding and notifications, the places of tiled pixels in video memory, and windows
 * through which the processor sees images. The later ones repeat random drawing on plain arrays of
 * pixels, or on the graphics engine's Canvas, and expect the same picture. Registers keep their
 * values between packets, so the order in which packets are sent matters throughout.
 */
#include "host/board/board.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <bit>
#include <cstring>
#include <functional>
#include <optional>
#include <random>
#include <thread>

#include "host/engine/drawing.h"
#include "platform/kernel.h"
#include "tests/random.h"

namespace host {
namespace {

constexpr uint32_t kKindRows = 1, kKindSource = 2, kKindTarget = 3, kKindTexture = 4;

// Packs the layout word: the width in the low 16 bits, the kind from bit 16 on, the format in the
// top byte. Some callers add further bits between kind and format, as in 3 << 19, so the kind has
// to stay below 8 there.
constexpr uint32_t Layout(uint32_t width, uint32_t kind, uint32_t format) { return width | kind << 16 | format << 24; }
// The mask on x keeps a negative value's sign bits out of the half that holds y.
constexpr uint32_t Point(int32_t x, int32_t y) { return uint32_t(y) << 16 | (uint32_t(x) & 0xFFFF); }
// A depth other than 8 or 16 gets the 32-bit format.
constexpr uint32_t FormatOf(uint32_t bits) { return bits == 8 ? 0x10 : bits == 16 ? 0x20 : 0x30; }
// The address has to fit in one 32-bit ring word, since anything above that is cut off here.
uint32_t AddressOf(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

// A board with a ring in the machine's memory.
struct Machine {
  // The ring holds 65536 words and is not resized afterwards, so the address given to the board
  // stays good. The board gets the address of status[8], and its tags turn up 16 bytes behind
  // that, in status[12].
  explicit Machine(const BoardSetup& setup = {}) : board(setup), ring(1 << 16) {
    board.Store(kMmioStatusAddress, AddressOf(status) + 32);
    board.Store(kMmioRingPosition, AddressOf(ring.data()));
  }
  // Words only pile up in memory here; the board isn't told of them until Kick. There is no check
  // against the ring's size, so fewer than 65536 words may be emitted between two calls of Finish,
  // its own four included.
  void Emit(std::initializer_list<uint32_t> words) {
    for (uint32_t word : words) ring[written++] = word;
  }
  uint32_t End() const { return AddressOf(&ring[written]); }
  void Kick() { KernelStoreRegister(board.Registers() + kMmioRingEnd, End() | kMemoryBus); }
  // Waits until the board has worked through everything emitted so far. The last packet makes it
  // write serial | 1 to status[12], and the loop compares that without the low three bits, which
  // is why serials go up in steps of 8: the first tag is 9 and reads as 8.
  void Finish() {
    serial += 8;
    Emit({0x21AFDDC0, 0x307, 0, serial | 1});
    Kick();
    while ((*static_cast<volatile uint32_t*>(&status[12]) & ~7u) != serial) KernelPause("test");
    // Only after the tag has arrived may the ring start again at its first word; before that, new
    // words could overwrite packets the board has yet to read.
    written = 0;
    board.Store(kMmioRingPosition, AddressOf(ring.data()));
  }
  // Fills the four words of a slot in ascending order: window position with the valid bit, image
  // address, layout, and height with depth. Slots lie 16 bytes apart, so the image address of slot
  // 0 is at kMmioSlots + 4, a place that tests also write directly.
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
  // In this form each run of packet words has a count word in front, one less than the run's
  // length: 1 stands before two words, 2 before three. The first packet names two registers but
  // has just one value in its run, so 11 has to be found in the last run, behind the vertex data
  // and the indices.
  std::vector<uint32_t> framed = {1, 0x21211110, 10,                     // a packet that goes on
                                  0x03000002, 1, 2, 3,                   // behind vertex data,
                                  0x07000004, 0xFFFFFFFF, ~0u, ~0u,      // and five 16-bit indices, three words
                                  2, 11, 0x21212110, 12};
  std::vector<uint32_t> local = {0x21212112, 13};
  // Puts a packet of two words into video memory as two 32-bit pixels, so that a range there can
  // be called by its address 0x1000.
  machine.board.WritePixels({0x1000, Layout(32, kKindRows, 0x30)}, 0, 0, 2, local);

  // A header holds four register indices, lowest byte first, and each takes the next data word.
  // Here 0x10 gets 1 and 0x11 gets 2; 0x21 is the pad, and the 0x10 behind it gets nothing.
  machine.Emit({0x10211110, 1, 2});                                      // an index behind the pad doesn't count
  // Index 0x20 does use up a data word, unlike the pad, so both 77s are swallowed and 0x10 gets 3.
  machine.Emit({0x21201020, 77, 3, 77});                                 // fillers
  // Index 0x22 stores the header 0x21211110 for later, and 0x23 replays it as often as its word
  // says. With 2 groups the words 4, 5, 6, 7 go to 0x10, 0x11, 0x10, 0x11.
  machine.Emit({0x21212122, 0x21211110, 0x10212123, 2, 4, 5, 6, 7});     // two groups under the remembered header
  // The 2 in the start address marks a range with count words. The range is fetched before the
  // rest of this packet goes on, so 14 has to show up after 10, 11 and 12.
  machine.Emit(
      {0x10292820, 0, AddressOf(framed.data()) | 2, AddressOf(framed.data() + framed.size()) | kMemoryBus, 14});
  machine.Emit({0x10212928, 0x1000, 0x1008});                            // a range in video memory carries no kind
  // Index 0x25 writes 1234 to the address in 0x24, and 0x27 sends the fetch on to next, outside
  // the ring. That is why the end register below gets the end of next and not that of the ring.
  machine.Emit({0x21272425, 1234, AddressOf(&retired), AddressOf(next.data())});

  machine.board.StartTrace();
  machine.board.Store(kMmioRingEnd, AddressOf(next.data() + next.size()) | kMemoryBus);
  // Moving the end does no work yet with the default setup; the packets are executed in Run.
  EXPECT_EQ(retired, 0u);
  EXPECT_TRUE(machine.board.Run());
  EXPECT_EQ(retired, 1234u);

  std::vector<RegisterWrite> drawn;
  for (RegisterWrite write : machine.board.TakeTrace()) {
    // Keeps the three indices used as markers, so that writes made for fetching itself don't
    // disturb the comparison.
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
    // Notes the tag seen at each notification and, during the first, sends the end that was held
    // back. std::exchange clears heldBack before Store is entered, so a further notification
    // doesn't send it again.
    machine.board.OnNotify([&] {
      tags.push_back(machine.status[12]);
      if (heldBack) machine.board.Store(kMmioRingEnd, std::exchange(heldBack, 0));
      machine.board.Load(kMmioFetchStatus);  // lets nothing more be executed from here
    });
    auto notify = [&](uint32_t serial) {
      // Three packets: one tag with bit 2 set, then the same serial with bit 0 set, then the
      // notification through index 0x26. The callback is expected to find the second tag, 8 | 1 =
      // 9 and 16 | 1 = 17.
      machine.Emit({0xDDC0AFDD, 0, serial | 4, 0x306, 0, 0x26DDC0AF, serial | 1, 0, 0, 2, 0x21212121});
    };
    notify(8);
    // The first kick ends between the two notifications; the second group lies in the ring
    // already, but the board learns of it from the callback alone.
    uint32_t end = machine.End();
    notify(16);
    heldBack = machine.End() | kMemoryBus;
    KernelStoreRegister(machine.board.Registers() + kMmioRingEnd, end | kMemoryBus);
    // With atOnce, both notifications have come by the time the register store returns. Otherwise
    // none has, and the status reads below carry the work forward.
    EXPECT_EQ(tags.size(), atOnce ? 2u : 0u);
    uint32_t looks = 1;  // each is worth one packet
    while (!(KernelLoadRegister(machine.board.Registers() + kMmioFetchStatus) & kFetchStatusIdle)) ++looks;
    EXPECT_EQ(looks, atOnce ? 1u : 5u);
    EXPECT_EQ(tags, (std::vector<uint32_t>{9, 17}));
    // The register gives the tag without its low bits, hence 16 where memory holds 17.
    EXPECT_EQ(machine.board.Load(kMmioLastTag), 16u);
  }
}

// No packet is sent, so the status word stays 0 and the loop can't end by itself. The text given
// to KernelPause has to appear in the message with which the process dies.
TEST(BoardWaits, HopelessWaitStopsTheProgramByName) {
  EXPECT_DEATH(
      {
        Machine machine;
        while (machine.status[12] != 9) KernelPause("a fence that nobody wrote");
      },
      "a fence that nobody wrote");
}

// ---- Video memory --------------------------------------------------------------------------------------------------

TEST(BoardMemory, TilesLieInTheirBanks) {
  // An even number of tile columns exchanges neighbours in every other tile row; an odd one doesn't.
  struct Spot { uint32_t chipWord, kind, bits, width, height, x, y, offset; };
  // A tile is 32 pixels wide and 32 rows high with chip word 0x0001, 16 rows with 0x0401. At 32
  // bits and 64 pixels' width, (0, 32) would begin tile 2, but with two columns neighbours are
  // exchanged in that row, so it begins tile 3 at 3 * 4096. (33, 33) then lies in tile 2, one row
  // and one pixel in: 128 + 4 = 132. With 96 pixels there are three columns and (0, 32) simply
  // begins tile 3.
  const Spot spots[] = {
      {0x0001, kKindTarget, 32, 64, 64, 31, 1, 63 * 4},    {0x0001, kKindTarget, 32, 64, 64, 32, 0, 4096},
      {0x0001, kKindTarget, 32, 64, 64, 0, 32, 3 * 4096},  {0x0001, kKindSource, 32, 64, 64, 33, 33, 2 * 4096 + 132},
      {0x0001, kKindSource, 16, 96, 64, 0, 32, 3 * 2048},  {0x0001, kKindSource, 8, 96, 64, 95, 63, 6 * 1024 - 1},
      {0x0401, kKindTarget, 32, 64, 64, 0, 16, 3 * 2048},  {0x0401, kKindTarget, 8, 65, 64, 64, 16, 5 * 512},
      {0x0401, kKindTarget, 16, 20, 64, 3, 40, 2566},
      // Textures: units of 32 x 32; on early chips two of them lie together in high images.
      {0x0001, kKindTexture, 8, 64, 32, 32, 0, 1024},      {0x0001, kKindTexture, 8, 64, 128, 32, 0, 2048},
      {0x0001, kKindTexture, 8, 64, 128, 1, 32, 1025},     {0x0001, kKindTexture, 8, 64, 128, 0, 64, 6 * 1024},
      {0x0401, kKindTexture, 8, 64, 128, 0, 32, 3 * 1024},
      // Those of 32 bits have 32 x 16 texels there.
      {0x0001, kKindTexture, 32, 64, 16, 32, 0, 2048},     {0x0001, kKindTexture, 32, 96, 85, 95, 84, 17 * 2048 + 636},
  };
  for (const Spot& spot : spots) {
    // A new board for each spot, so a byte left by an earlier one can't make a later one pass.
    Board board({.chipWord = spot.chipWord});
    ImageWords image = {0x10000, Layout(spot.width, spot.kind, FormatOf(spot.bits)), 1 << 16 | spot.height};
    board.WritePixels(image, spot.x, spot.y, 1, {0x5A});
    // The same memory seen as rows of 1024 single bytes, which turns a byte offset into x = offset
    // % 1024 and y = offset / 1024. The offsets in the table name the pixel's lowest byte, where
    // 0x5A ends up at any depth.
    ImageWords bytes = {0x10000, Layout(1024, kKindRows, 0x10)};
    EXPECT_EQ(board.ReadPixels(bytes, spot.offset % 1024, spot.offset / 1024, 1, 1)[0], 0x5Au) << &spot - spots;
  }

  // Textures in the machine's memory have squares of 4 x 4 texels in other tiles.
  Board board({});
  alignas(64) uint8_t texture[2048] = {};
  // Texel (5, 6) lies in square (1, 1). With eight squares to a row that is square 9, at 9 * 16 =
  // 144, and its row 2, column 1 add 9, which gives 153.
  texture[153] = 1;
  // A tile of 32 x 16 texels takes 512 bytes, so texel (32, 1) is in the second tile, one row of 4
  // texels in.
  texture[512 + 4] = 2;
  ImageWords image = {AddressOf(texture) | kMemoryBus, Layout(64, kKindTexture, 0x12), 1 << 16 | 32};
  EXPECT_EQ(board.ReadPixels(image, 5, 6, 1, 1)[0], 1u);
  EXPECT_EQ(board.ReadPixels(image, 32, 1, 1, 1)[0], 2u);
}

// Rows of blocks, each block in one piece.
TEST(BoardWindows, ShowCompressedImages) {
  struct Block { uint32_t chipWord, x, y, offset; };
  // A block has 8 bytes, and 8 x 8 of them make a unit of 512 bytes. With 0x0001 two units lie
  // together one above the other, so block (0, 8) follows at 512 and block (8, 0) at 1024. With
  // 0x0401 the second row of units is exchanged, which puts (0, 8) into unit 3, at 1536.
  const Block blocks[] = {{0x0001, 1, 0, 8}, {0x0001, 8, 0, 1024}, {0x0001, 0, 8, 512}, {0x0401, 0, 8, 1536}};
  for (const Block& block : blocks) {
    Machine machine({.chipWord = block.chipWord});
    machine.Slot(0, 0x40000, {0x10000, Layout(64, 5, 0x08), 1 << 16 | 64});
    // The window shows 16 blocks to a row, 128 bytes. Writing the last byte of a block rather than
    // its first also shows that the 8 bytes stay together.
    machine.board.Aperture()[0x40000 + 128 * block.y + 8 * block.x + 7] = 0x5A;
    uint32_t last = block.offset + 7;
    ImageWords bytes = {0x10000, Layout(1024, kKindRows, 0x10)};
    EXPECT_EQ(machine.board.ReadPixels(bytes, last % 1024, last / 1024, 1, 1)[0], 0x5Au)
        << block.chipWord << " " << block.x << " " << block.y;
  }
}

// What the processor writes through a window is in the image, and what is in the image shows in the window.
TEST(BoardWindows, ShowImagesInRows) {
  struct Case { uint32_t kind, bits, width, height, depth; };
  const Case cases[] = {{kKindRows, 8, 100, 40, 1},    {kKindSource, 8, 64, 100, 1},   {kKindTarget, 16, 100, 70, 1},
                        {kKindTarget, 32, 1000, 48, 1}, {kKindSource, 32, 33, 17, 4},  {4, 8, 96, 128, 1},
                        {4, 16, 64, 32, 1},             {4, 16, 40, 64, 2}};
  // The seed can be given from outside, so a failing picture can be drawn again.
  std::minstd_rand random(1 + Given("SEED"));
  for (uint32_t chipWord : {0x0001u, 0x0401u}) {
    for (const Case& c : cases) {
      SCOPED_TRACE(testing::Message() << chipWord << " kind " << c.kind << " bits " << c.bits << " width " << c.width);
      Machine machine({.chipWord = chipWord});
      ImageWords image = {kSecondMemory + 0x2000, Layout(c.width, c.kind, FormatOf(c.bits)), c.depth << 16 | c.height};
      machine.Slot(3, 0x40000, image);

      // The distance between rows in the window. Plain rows round the width up to 32 pixels, so
      // 100 pixels of 8 bits take 128 bytes. The other kinds take the next power of two from 32
      // bytes on: 1000 pixels of 32 bits need 4000 bytes and get 4096.
      uint32_t bytes = c.bits / 8, pitch = bytes * (c.kind == kKindRows ? (c.width + 31) / 32 * 32 : 32);
      while (c.kind != kKindRows && pitch < c.width * bytes) pitch *= 2;
      // Slices follow each other at a power of two of rows, after the height has been rounded up
      // to 16: 40 becomes 48 and then 64. Tiled images other than textures get at least 32 rows
      // with chip word 0x0001, where a tile is that high.
      uint32_t sliceRows = 1;
      while (sliceRows < (c.height + 15) / 16 * 16 || (chipWord == 1 && c.kind < 4 && sliceRows < 32)) sliceRows *= 2;
      uint8_t* window = machine.board.Aperture() + 0x40000;
      for (uint32_t slice = 0; slice < c.depth; ++slice) {
        std::vector<uint32_t> picture(c.width * c.height);
        // Shifting by 32 is undefined in C++, so the full mask is a case of its own.
        for (uint32_t& pixel : picture) pixel = random() & (c.bits == 32 ? ~0u : (1u << c.bits) - 1);
        for (uint32_t i = 0; i < picture.size(); ++i) {
          memcpy(window + (slice * sliceRows + i / c.width) * pitch + i % c.width * bytes, &picture[i], bytes);
        }
        ASSERT_EQ(machine.board.ReadPixels(image, 0, 0, c.width, c.height, slice), picture);

        uint32_t x = c.width - 1, y = c.height - 1, pixel = 0;
        machine.board.WritePixels(image, x, y, 1, {0x7B}, slice);
        // The pixel was changed behind the window's back; the sync comes before the window is read
        // again.
        machine.board.Store(kMmioWindowSync, 1);
        memcpy(&pixel, window + (slice * sliceRows + y) * pitch + x * bytes, bytes);
        EXPECT_EQ(pixel, 0x7Bu);
      }
    }
  }
}

TEST(BoardWindows, EngineAndProcessorTakeTurns) {
  Machine machine;
  ImageWords image = {0x10000, Layout(64, kKindTarget, 0x30), 1 << 16 | 64};
  machine.Slot(0, 0x40000, image);
  machine.Slot(1, 0x80000, image);
  // A layout of 0 shows the bytes as they lie. The first 32 pixels of row 0 are the beginning of
  // the first tile, so small indices mean the same pixel in all three windows.
  machine.Slot(2, 0xC0000, {0x10000, 0, 0});
  auto* first = reinterpret_cast<volatile uint32_t*>(machine.board.Aperture() + 0x40000);
  auto* second = reinterpret_cast<volatile uint32_t*>(machine.board.Aperture() + 0x80000);
  auto* plain = reinterpret_cast<volatile uint32_t*>(machine.board.Aperture() + 0xC0000);
  auto fill = [&](uint32_t x, uint32_t colour) {
    machine.Emit({0x21218988, image.address, image.layout, 0xE3C2C5C0, 0xC0, colour, Point(x, 0), Point(1, 1)});
  };

  // Different pixels of one row, written through two windows and by the engine, all survive.
  first[1] = 11;
  second[2] = 22;
  fill(3, 33);
  // The kick alone draws nothing, as the next line checks; the fill is carried out during the wait
  // in Finish.
  machine.Kick();
  EXPECT_EQ(first[3], 0u) << "the engine works when somebody waits for it";
  machine.Finish();
  machine.board.Store(kMmioWindowSync, 1);
  for (auto* window : {first, second, plain}) {
    EXPECT_EQ(window[1], 11u);
    EXPECT_EQ(window[2], 22u);
    EXPECT_EQ(window[3], 33u);
  }
  plain[4] = 44;
  machine.board.Store(kMmioWindowSync, 1);
  EXPECT_EQ(first[4], 44u);

  // A slot that moves along the image, one tile after the other.
  machine.board.Store(kMmioSlots + 4, image.address + 4096);
  EXPECT_EQ(first[1], 0u);
  // One tile is 32 x 32 x 4 = 4096 bytes, so with the slot moved on by that much the window's
  // pixel 1 is pixel 33 of the image. It is looked up there below.
  first[1] = 55;
  machine.board.Store(kMmioSlots + 4, image.address);
  EXPECT_EQ(first[1], 11u);
  EXPECT_EQ(machine.board.ReadPixels(image, 33, 0, 1, 1)[0], 55u);

  // The window changes slots while its surface is in use.
  first[5] = 66;
  // Slot 5 takes over the same window before slot 0 is switched off, so the window has a valid
  // slot at each moment and the write of 66 has to survive the change.
  machine.Slot(5, 0x40000, image);
  machine.board.Store(kMmioSlots, 0);
  EXPECT_EQ(first[5], 66u);
  first[6] = 77;
  EXPECT_EQ(machine.board.ReadPixels(image, 5, 0, 2, 1), (std::vector<uint32_t>{66, 77}));

  // Off: the bytes stay, and what is written is lost.
  machine.board.Store(kMmioSlots + 16 * 5, 0);
  EXPECT_EQ(first[6], 77u);
  first[6] = 88;
  EXPECT_EQ(machine.board.ReadPixels(image, 6, 0, 1, 1)[0], 77u);
}

// An application draws on its locked surface while the driver uses the engine on others.
TEST(BoardWindows, NoWriteOfAnotherThreadIsLost) {
  Machine machine;
  ImageWords image = {0x10000, Layout(256, kKindTarget, 0x30), 1 << 16 | 64};
  machine.Slot(0, 0x40000, image);
  auto* window = reinterpret_cast<volatile uint32_t*>(machine.board.Aperture() + 0x40000);
  constexpr uint32_t kRounds = 20;
  std::thread application([&] {
    // Each round reads a pixel and writes it back one higher, so a single lost write leaves that
    // pixel below kRounds for good. Volatile keeps the compiler from merging the rounds.
    for (uint32_t round = 1; round <= kRounds; ++round) {
      for (uint32_t i = 0; i < 256 * 64; ++i) window[i] = window[i] + 1;
    }
  });
  for (uint32_t i = 0; i < 2000; ++i) {
    // The engine's row lies in the same image, below the application's part.
    machine.Emit({0x21218988, image.address, image.layout, 0xE3C2C5C0, 0xC0, i, Point(0, 64), Point(256, 32)});
    machine.Finish();
  }
  // The picture may be read only after the thread has ended, and the machine has to outlive the
  // thread because the window belongs to it.
  application.join();
  EXPECT_EQ(machine.board.ReadPixels(image, 0, 0, 256, 64), std::vector<uint32_t>(256 * 64, kRounds));
}

// ---- Drawing -------------------------------------------------------------------------------------------------------

// The same operations, pixel by pixel on plain rows.
struct Picture {
  uint32_t width, bits;
  std::vector<uint32_t> pixels;
  uint32_t& At(int32_t x, int32_t y) { return pixels[y * width + x]; }
};

// The reference for what the board does with a source pixel. The mix is a table of four bits,
// looked up with 2 * source + old for each bit: 0xC gives the source, 0x6 gives exclusive or,
// since 1 over 0 reads bit 2, which is set, and 1 over 1 reads bit 3, which isn't. Bits missing
// from the mask keep their old value.
struct Rules {
  uint32_t mix = 0xC, mask = ~0u;
  bool clips = false;
  int32_t left = 0, top = 0, right = 0, bottom = 0;

  void Put(Picture& to, int32_t x, int32_t y, uint32_t source) const {
    // The right and bottom edges are outside the rectangle, so one with left >= right lets nothing
    // through.
    if (clips && (x < left || x >= right || y < top || y >= bottom)) return;
    uint32_t result = 0, old = to.At(x, y);
    for (uint32_t bit = 0; bit < to.bits; ++bit) {
      uint32_t s = source >> bit & 1, d = old >> bit & 1;
      uint32_t mixed = mask >> bit & 1 ? mix >> (2 * s + d) & 1 : d;
      result |= mixed << bit;
    }
    to.At(x, y) = result;
  }
};

// Keeps two random images on the board and a copy of each in plain arrays. A test sends an
// operation to the board, repeats it with rules.Put on the copy, and lets Check compare the whole
// target. An operation carried out on one side alone shows up in the next Check, because picture
// carries on from round to round.
class BoardDrawing : public testing::Test {
 protected:
  static constexpr uint32_t kWidth = 150, kHeight = 90;

  void Start(uint32_t chipWord, uint32_t bits, uint32_t kind) {
    // Replaces the former machine, so neither registers nor video memory carry over from one Start
    // to the next.
    machine.emplace(BoardSetup{.chipWord = chipWord});
    image = {0x10000, Layout(kWidth, kind, FormatOf(bits))};
    // The second image gets the opposite arrangement, tiles against rows, so each copy between the
    // two has to convert.
    other = {kSecondMemory, Layout(kWidth, kind == kKindRows ? kKindTarget : kKindRows, FormatOf(bits))};
    picture = {kWidth, bits, Noise(bits, kWidth * kHeight)};
    otherPicture = {kWidth, bits, Noise(bits, kWidth * kHeight)};
    machine->board.WritePixels(image, 0, 0, kWidth, picture.pixels);
    machine->board.WritePixels(other, 0, 0, kWidth, otherPicture.pixels);
    // Makes the second image the source and the first the target. Later packets rely on this and
    // don't send the two addresses again.
    machine->Emit({0x89888D8C, other.address, other.layout, image.address, image.layout});
  }
  std::vector<uint32_t> Noise(uint32_t bits, uint32_t count) {
    std::vector<uint32_t> noise(count);
    // One draw of minstd_rand stays below 2^31, so a second one, shifted, is needed to fill the
    // top bit as well.
    for (uint32_t& pixel : noise) pixel = (random() ^ random() << 16) & (bits == 32 ? ~0u : (1u << bits) - 1);
    return noise;
  }
  // Both ends are included, and from must not be greater than to.
  int32_t Pick(int32_t from, int32_t to) { return from + int32_t(random() % uint32_t(to - from + 1)); }

  // Mix, write mask and clip rectangle; gives the control bits.
  uint32_t PickRules() {
    rules = {};
    if (Pick(0, 2) == 0) rules.mix = Pick(0, 15);
    if (Pick(0, 3) == 0) rules.mask = 0xFF00F0F0;
    if (Pick(0, 1) == 0) {
      rules.clips = true;
      // Left may reach 60 while right starts at 50, and top and bottom overlap likewise, so empty
      // rectangles come up too and must draw nothing.
      rules.left = Pick(0, 60);
      rules.top = Pick(0, 40);
      rules.right = Pick(50, kWidth);
      rules.bottom = Pick(30, kHeight);
    }
    // Mask and rectangle are sent each time, or those of the round before would still hold.
    // Whether the rectangle counts is decided by kControlClip in the returned bits, which the
    // caller has to put into its control word.
    machine->Emit({0x21CBCAC9, rules.mask, Point(rules.left, rules.top), Point(rules.right, rules.bottom)});
    return rules.mix << kControlMixShift | rules.clips * kControlClip;
  }
  void Check() {
    machine->Finish();
    std::vector<uint32_t> drawn = machine->board.ReadPixels(image, 0, 0, kWidth, kHeight);
    for (uint32_t i = 0; i < drawn.size(); ++i) {
      ASSERT_EQ(drawn[i], picture.pixels[i]) << "at " << i % kWidth << ", " << i / kWidth << " mix " << rules.mix;
    }
  }

  std::optional<Machine> machine;
  ImageWords image, other;
  Picture picture, otherPicture;
  Rules rules;
  std::minstd_rand random{7 + Given("SEED")};
};

TEST_F(BoardDrawing, EqualsPlainRows) {
  struct Board { uint32_t chipWord, bits, kind; };
  for (Board b : {Board{0x0001, 32, kKindTarget}, Board{0x0001, 16, kKindSource}, Board{0x0401, 8, kKindTarget},
                  Board{0x0401, 32, kKindRows}}) {
    Start(b.chipWord, b.bits, b.kind);
    for (int round = 0; round < 150; ++round) {
      // Position is picked after size, so that target and source rectangles stay inside the
      // images; the plain arrays have no check of their own.
      int32_t w = Pick(1, 70), h = Pick(1, 40), x = Pick(0, kWidth - w), y = Pick(0, kHeight - h);
      int32_t fromX = Pick(0, kWidth - w), fromY = Pick(0, kHeight - h);
      // Full 32-bit values at any depth. Put looks at no more than the picture's own bits, and the
      // board has to ignore the rest too.
      uint32_t colour = Noise(32, 1)[0], back = Noise(32, 1)[0];
      uint32_t control = PickRules();
      int32_t what = Pick(0, 5);
      SCOPED_TRACE(testing::Message() << "chip " << b.chipWord << " bits " << b.bits << " round " << round
                                      << " operation " << what);
      auto each = [&](auto put) {
        for (int32_t j = 0; j < h; ++j) {
          for (int32_t i = 0; i < w; ++i) put(i, j);
        }
      };

      if (what == 0) {  // solid
        machine->Emit({0xE3C2C5C0, control, colour, Point(x, y), Point(w, h)});
        each([&](int32_t i, int32_t j) { rules.Put(picture, x + i, y + j, colour); });
      } else if (what == 1) {  // monochrome pattern
        uint32_t originX = Pick(0, 7), originY = Pick(0, 7), rows[2] = {Noise(32, 1)[0], Noise(32, 1)[0]};
        control |= kControlMonoPattern | originX << kControlPatternXShift | originY << kControlPatternYShift;
        machine->Emit({0x21C8C7C6, back, rows[0], rows[1], 0xE3C2C5C0, control, colour, Point(x, y), Point(w, h)});
        each([&](int32_t i, int32_t j) {
          // The pattern is fixed to the image, not to the rectangle, and the origin shifts it.
          // Each row is one byte with its leftmost pixel in the top bit: row 5, column 2 is bit 8
          // + 7 - 2 = 13 of the second word.
          uint32_t row = (y + j + originY) % 8, column = (x + i + originX) % 8;
          bool isSet = rows[row / 4] >> (row % 4 * 8 + 7 - column) & 1;
          rules.Put(picture, x + i, y + j, isSet ? colour : back);
        });
      } else if (what == 2) {  // colour pattern: the other image's first 8 x 8 pixels
        uint32_t originX = Pick(0, 7), originY = Pick(0, 7);
        control |= 0x1300 | originX << kControlPatternXShift | originY << kControlPatternYShift;
        machine->Emit({0x21218F8E, other.address, other.layout, 0xE3C2C5C0, control, 0, Point(x, y), Point(w, h)});
        each([&](int32_t i, int32_t j) {
          rules.Put(picture, x + i, y + j, otherPicture.At((x + i + originX) % 8, (y + j + originY) % 8));
        });
      } else if (what == 3) {  // from the other image, perhaps with a colour key
        bool hasKey = Pick(0, 1);
        // The key is the first pixel of the source rectangle, so at least that one is left out
        // when the key is on. With four bits compared, about one in sixteen of the random pixels
        // goes with it.
        uint32_t key = otherPicture.At(fromX, fromY), mask = 0xF;
        machine->Emit({0x2121C6C5, key, mask});
        machine->Emit(
            {0xE3C1C2C0, control | 0x202 | hasKey * kControlColourKey, Point(x, y), Point(fromX, fromY), Point(w, h)});
        each([&](int32_t i, int32_t j) {
          uint32_t pixel = otherPicture.At(fromX + i, fromY + j);
          if (!hasKey || (pixel & mask) != (key & mask)) rules.Put(picture, x + i, y + j, pixel);
        });
      } else if (what == 4) {  // inside the image, in the direction that keeps the source whole
        // A copy from before the move, because source and target may overlap and the loop below
        // would otherwise read pixels it has already changed.
        Picture before = picture;
        bool isLeft = x > fromX, isUp = y > fromY;
        // Without the 0x200 of the copy above, the source is the target image itself.
        control |= 2 | isLeft * kControlRightToLeft | isUp * kControlBottomToTop;
        // The points name the corner where the copying starts. Moving 5 pixels from x = 10 to x =
        // 12 goes from right to left, so it starts at 14 and 16, and each pixel is read before it
        // is overwritten.
        int32_t lastX = isLeft ? w - 1 : 0, lastY = isUp ? h - 1 : 0;
        machine->Emit(
            {0xE3C1C2C0, control, Point(x + lastX, y + lastY), Point(fromX + lastX, fromY + lastY), Point(w, h)});
        each([&](int32_t i, int32_t j) { rules.Put(picture, x + i, y + j, before.At(fromX + i, fromY + j)); });
      } else {  // one-bit rows packed in the machine's memory
        // Static because the board may read these bits as late as the Finish in Check, after this
        // block has been left.
        static std::vector<uint32_t> packed;
        // 3200 bits; the largest rectangle with the largest offset needs 31 + 70 * 40 = 2831.
        packed = Noise(32, 100);
        uint32_t first = Pick(0, 31);
        bool isTransparent = Pick(0, 1);
        machine->Emit({0x8F8EC6C5, colour, back, AddressOf(packed.data()) | kMemoryBus, Layout(0, 0, 2)});
        machine->Emit(
            {0xE3C2C1C0, control | 0x303 | isTransparent * kControlTransparent, first, Point(x, y), Point(w, h)});
        auto* bytes = reinterpret_cast<uint8_t*>(packed.data());
        each([&](int32_t i, int32_t j) {
          // Rows follow each other without padding, so a row begins in the middle of a byte as a
          // rule. The first pixel of a byte is its top bit.
          uint32_t bit = first + j * w + i;
          bool isSet = bytes[bit / 8] >> (7 - bit % 8) & 1;
          if (isSet || !isTransparent) rules.Put(picture, x + i, y + j, isSet ? colour : back);
        });
      }
      // An ASSERT inside Check leaves Check alone; this one ends the test, before later rounds
      // report the same difference again.
      ASSERT_NO_FATAL_FAILURE(Check());
    }
  }
}

// A line leaves its last pixel to the next one, which starts there.
TEST_F(BoardDrawing, LinesContinueWhereTheLastOneEnded) {
  Start(0x0001, 8, kKindTarget);
  machine->Emit({0xE3C2C5C0, 0xC0, 0, 0, Point(kWidth, kHeight)});
  // The remembered header has just the end point, so three groups draw three joined lines. (5, 2)
  // is set as the start of the second line, whereas (2, 5), where the last one ends, stays empty.
  machine->Emit(
      {0x21212122, 0x212121E2, 0x23C5C1C0, 0x2000C1, Point(0, 0), 7, 3, Point(5, 2), Point(5, 5), Point(2, 5)});
  // In sixteenths, from (7.5, 0) to (7.5, 3).
  machine->Emit({0xC3C1C5C0, 0xC1, 9, Point(8, 0), 0x80000000, 0x2121E4C2, Point(8, 3), 0x80000000});
  machine->Finish();
  // One character per pixel, a dot for 0. The line of 9s fills column 7 in rows 0 to 2 and leaves
  // out its end in row 3.
  const char* expected[] = {"77.....9", "..77...9", "....77.9", ".....7..", ".....7..", "...777.."};
  std::vector<uint32_t> drawn = machine->board.ReadPixels(image, 0, 0, 8, 6);
  for (uint32_t i = 0; i < drawn.size(); ++i) {
    EXPECT_EQ(drawn[i] ? char('0' + drawn[i]) : '.', expected[i / 8][i % 8]) << i % 8 << ", " << i / 8;
  }
}

// ---- Textured rectangles -------------------------------------------------------------------------------------------

constexpr uint32_t Float(float value) { return std::bit_cast<uint32_t>(value); }

// Adds a texture and three-corner drawing to the two random images. Start binds the second image
// as the texture of unit 0 and the first as the target, tests then change single registers, and
// Draw and Drawn send a rectangle and fetch the result. The overloaded Start hides the one of the
// base class and always uses chip word 0x0001.
class BoardRectangles : public BoardDrawing {
 protected:
  void Start(uint32_t bits, uint32_t format, uint32_t textureFormat) {
    BoardDrawing::Start(0x0001, bits, kKindTarget);
    // The base class laid the image out with a plain 2D format; the same pixels now get the format
    // under test, and the target has to be sent again.
    image.layout = Layout(kWidth, kKindTarget, format);
    texture = {other.address, Layout(kWidth, kKindRows, textureFormat), 1 << 16 | kHeight};
    machine->Emit({0x21218988, image.address, image.layout});
    for (uint32_t slot : {0, 2, 4, 8, 10}) machine->Emit({0x9A989B99, slot | 0x80, 0x400400, 0x80, 0x400400});
    // Index 0x80 + unit comes first in the header because the registers behind it carry no unit
    // number. Counting down leaves unit 0 chosen, which the texture address below needs.
    for (uint32_t unit : {3, 2, 1, 0})
      machine->Emit({0x72717000 | (0x80 + unit), 0x1000F, 0, 0x249, 0, 0x21217473, ~0u, 0});
    machine->Emit({0x79787780, 0x40101, texture.address, texture.layout, texture.heightDepth, 0x212121BA, 0});
  }
  // Corners: top left, top right, bottom left. Texture coordinates in texels.
  void Draw(int32_t x, int32_t y, int32_t w, int32_t h, std::array<float, 6> st, uint32_t control = 0x2410CC) {
    machine->Emit({0x212121C0, control});
    const int32_t corners[3][2] = {{x, y}, {x + w, y}, {x, y + h}};
    // The fourth corner isn't sent; it follows from the other three. Texture coordinates are
    // divided by the size of the standard images, so 1.0 is the far edge. The third corner's
    // position goes through 0x5F instead of 0x5E and is sent last.
    for (uint32_t k = 0; k < 3; ++k) {
      machine->Emit({0x635E5D58 + k, 0, 0, Float(st[2 * k + 1] / kHeight), Float(st[2 * k] / kWidth)});
      machine->Emit({(k == 2 ? 0x605F5D58 : 0x605E5D58) + k, Float(1), 0, Float(corners[k][1]), Float(corners[k][0])});
    }
  }
  std::vector<uint32_t> Drawn(int32_t x, int32_t y, int32_t w, int32_t h) {
    machine->Finish();
    return machine->board.ReadPixels(image, x, y, w, h);
  }
  ImageWords texture;
};

TEST_F(BoardRectangles, SampleTheNearestTexel) {
  Start(32, 0x32, 0x32);
  struct Case { int32_t w, h; std::array<float, 6> st; std::function<std::pair<int, int>(int, int)> texel; };
  // Pixels are sampled at their centres: mirrored from 60, pixel 0 reads 59.5 and so texel 59. In
  // the second case the centres fall exactly between two texels, at 10.5 + 0.5 = 11 for pixel 0,
  // and the lower one, 10, is expected.
  const Case cases[] = {
      {50, 20, {10, 5, 60, 5, 10, 25}, [](int i, int j) { return std::pair(10 + i, 5 + j); }},
      {50, 20, {10.5, 5.5, 60.5, 5.5, 10.5, 25.5}, [](int i, int j) { return std::pair(10 + i, 5 + j); }},
      {50, 20, {60, 5, 10, 5, 60, 25}, [](int i, int j) { return std::pair(59 - i, 5 + j); }},    // mirrored
      {20, 50, {10, 25, 10, 5, 60, 25}, [](int i, int j) { return std::pair(10 + j, 24 - i); }},  // turned
      {100, 60, {10, 5, 60, 5, 10, 25}, [](int i, int j) { return std::pair(10 + i / 2, 5 + j / 3); }},
  };
  machine->Emit({0x9F9E9B99, 0x7000000, 0x400000, 0x3FF03FF, 0x3FF03FF});
  // Straight, and again through a blend that changes nothing.
  for (uint32_t blend : {0, 3}) {
    machine->Emit({0x212121BA, blend});
    for (const Case& c : cases) {
      Draw(7, 9, c.w, c.h, c.st);
      std::vector<uint32_t> drawn = Drawn(7, 9, c.w, c.h);
      for (int32_t i = 0; i < c.w * c.h; ++i) {
        auto [x, y] = c.texel(i % c.w, i / c.w);
        ASSERT_EQ(drawn[i], otherPicture.At(x, y)) << &c - cases << " at " << i % c.w << ", " << i / c.w;
      }
    }
  }
}

// Each engine has its last column, and no clip rectangle moves it.
TEST_F(BoardRectangles, ReachFartherThanFills) {
  Start(32, 0x32, 0x32);
  image = {0x100000, Layout(4128, kKindTarget, 0x32)};
  machine->Emit({0x21218988, image.address, image.layout, 0x2121CBCA, 0, Point(4128, 1)});
  machine->Emit({0x9F9E9B99, 0x7000000, 0x400000, 0x3FF03FF, 0x3FF03FF});
  // Counts the pixels that aren't zero. The strip is cleared before each pass, so this is the
  // number of columns reached.
  auto columns = [&] {
    std::vector<uint32_t> drawn = Drawn(4050, 0, 70, 1);
    return drawn.size() - std::count(drawn.begin(), drawn.end(), 0u);
  };
  for (uint32_t clip : {0u, uint32_t{kControlClip}}) {
    machine->board.WritePixels(image, 4050, 0, 70, std::vector<uint32_t>(70));
    machine->Emit({0xE3C2C5C0, 0xC0 | clip, 1, Point(4050, 0), Point(70, 1)});
    // 4050 + 14 = 4064 is where fills end, and 4050 + 46 = 4096 is where textured rectangles end.
    // The clip rectangle reaches to 4128 and moves neither.
    EXPECT_EQ(columns(), 14u);
    Draw(4050, 0, 70, 1, {10, 5, 80, 5, 10, 6}, 0x2410CC | clip);
    EXPECT_EQ(columns(), 46u);
  }
}

// Whoever reads them earlier may find what was there before.
TEST_F(BoardRectangles, ArriveWhenTheEngineIsToldToBringThem) {
  Start(32, 0x32, 0x32);
  machine->Emit({0x9F9E9B99, 0x7000000, 0x400000, 0x3FF03FF, 0x3FF03FF});
  machine->Finish();
  constexpr uint32_t kFurther = 0x200000;
  const auto drawAndRead = [&](uint32_t told, bool isReadBy2d) {
    Draw(0, 0, 8, 8, {0, 0, 8, 0, 0, 8});
    machine->Emit({0x212121C0, told});
    if (isReadBy2d) {
      machine->Emit({0x8D8C8988, kFurther, image.layout, image.address, image.layout});
      // The copy starts at (7, 7), so of its 16 pixels just one belongs to the 8 x 8 drawn before.
      // That one pixel has to be enough to be noticed.
      machine->Emit({0xE3C1C2C0, 0x2C2, Point(0, 0), Point(7, 7), Point(4, 4)});
    } else {
      machine->Emit({0x21218988, kFurther, image.layout, 0x21797877, image.address, image.layout, 1 << 16 | kHeight});
      Draw(0, 0, 4, 4, {7, 7, 11, 7, 7, 11});
    }
    machine->Finish();
  };
  constexpr uint32_t kColours = 0x107, kDepths = 0x207;
  // The statement runs in a child process, so the registers and the ring here are unchanged when
  // the two calls that have to succeed follow.
  EXPECT_DEATH(drawAndRead(kDepths, false), "texture 0x00010000 is read while");
  EXPECT_DEATH(drawAndRead(kDepths, true), "2D operation 0x000002C2 while");
  drawAndRead(kColours, true);
  drawAndRead(kColours, false);
  EXPECT_EQ(machine->board.ReadPixels({kFurther, image.layout}, 0, 0, 1, 1)[0], otherPicture.At(7, 7));
}

// Who draws from larger images has to split them. Rows and tables have no such limits.
TEST_F(BoardRectangles, ReadTiledTexturesWithinTheirReach) {
  Start(32, 0x32, 0x32);
  machine->Emit({0x9F9E9B99, 0x7000000, 0x400000, 0x3FF03FF, 0x3FF03FF});
  auto draw = [&](uint32_t kind, uint32_t width, uint32_t height, float column, float row) {
    // The texture keeps its address and gets a new shape. Draw divides by kWidth and kHeight, so
    // the coordinates below are scaled by kWidth / width and kHeight / height, and the single
    // pixel reads just the texel asked for.
    machine->Emit({0x21797880, 0x40101, Layout(width, kind, 0x32), 1 << 16 | height});
    Draw(0, 0, 1, 1,
         {column * kWidth / width, row * kHeight / height, (column + 1) * kWidth / width, row * kHeight / height,
          column * kWidth / width, (row + 1) * kHeight / height});
    machine->Finish();
  };
  // Two limits are tried apart: a tiled texture of 4095 may be bound as long as the texel read is
  // at most 2047, while 4096 is refused even for texel 0.
  draw(kKindSource, 4095, 64, 2047, 0);
  draw(kKindSource, 64, 4095, 0, 2047);
  draw(kKindRows, 5000, 16, 4999, 0);
  for (uint32_t kind : {kKindSource, kKindTarget}) {
    EXPECT_DEATH(draw(kind, 4096, 64, 0, 0), "texture of 4096 x 64");
    EXPECT_DEATH(draw(kind, 64, 4096, 0, 0), "texture of 64 x 4096");
    EXPECT_DEATH(draw(kind, 3000, 64, 2048, 0), "texel \\(2048, 0\\)");
    EXPECT_DEATH(draw(kind, 64, 3000, 0, 2048), "texel \\(0, 2048\\)");
  }
}

// The combiner programs of desktop drawing: what each makes of texel t, target pixel d and its constants, by byte.
TEST_F(BoardRectangles, CombineAsTheirProgramsSay) {
  constexpr uint32_t kCoverage = 0x12, kColours = 0x32;
  auto byte = [](uint32_t pixel, uint32_t k) { return double(pixel >> 8 * k & 0xFF); };
  // 40 % of 1023, in both halves.
  constexpr uint32_t kPart = 409 << 16 | 409;
  // An inverted grey with a fixed top byte, so that an index passed through unchanged, or a lost
  // top byte, would be noticed.
  auto table = [](uint32_t i) { return (255 - i) * 0x010101u | 0x40000000; };
  struct Case {
    const char* name;
    uint32_t format;
    std::vector<uint32_t> words;
    // A negative result means that this byte isn't checked.
    std::function<double(uint32_t t, uint32_t d, uint32_t k)> expected;
  };
  const Case cases[] = {
      {"grey",
       kCoverage,
       {0xBA9B99C0, 0x2410CC, 0, 0x400404, 0, 0x219A989E, 0, 0x1C0, 0x400400},
       [&](uint32_t t, uint32_t, uint32_t k) { return k == 3 ? 0 : t; }},
      {"palette",
       kCoverage,
       {0x9B99C081, 0x800104, 0x2410CC, 0x40, 0x400400, 0x21797877, 0x40000,
        Layout(256, kKindSource, kColours) | 3 << 19, 1 << 16 | 1, 0x21212180, 0x40401},
       [&](uint32_t t, uint32_t, uint32_t k) { return byte(table(t), k); }},
      {"constant alpha",
       kColours,
       {0x9F9E9B99, 0x7000000, 0x400000, 0x3FF03FF, 0x3FF03FF, 0x21BCBBBA, 0x65, kPart, kPart},
       [&](uint32_t t, uint32_t d, uint32_t k) { return byte(d, k) + (byte(t, k) - byte(d, k)) * 0.4; }},
      {"alpha of each pixel",
       kColours,
       {0x9F9E9B99, 0x7000000, 0x400000, kPart, kPart, 0x212121BA, 0xE3},
       [&](uint32_t t, uint32_t d, uint32_t k) {
         // The texels are random and not multiplied by their alpha beforehand, so the sum may go
         // beyond 255 and has to stop there.
         return std::min(255.0, byte(t, k) * 0.4 + byte(d, k) * (1 - byte(t, 3) / 255 * 0.4));
       }},
      {"luminance",
       kColours,
       {0x9F9E9B99, 0x7000000, 0x1401000, 0x132, 0x2590075},
       [&](uint32_t t, uint32_t, uint32_t k) {
         // The weights are the constants sent above: 0x132 = 306 for red, 0x259 = 601 for green
         // and 0x75 = 117 for blue. They add up to 1024.
         return k == 3 ? -1 : (306 * byte(t, 2) + 601 * byte(t, 1) + 117 * byte(t, 0)) / 1024;
       }},
      {"text",
       kCoverage,
       {0x9F9E9B99, 0x38000, 0x400C00, 1023, 512 << 16 | 0, 0x212121BA, 0xED},
       [&](uint32_t t, uint32_t d, uint32_t k) {
         // The constants 1023, 512 and 0 are the text colour 0xFF8000 in ten bits a channel, and
         // the texel says how much of it covers the target.
         return k == 3 ? -1 : byte(d, k) + (byte(0xFF8000, k) - byte(d, k)) * t / 255;
       }},
      // Each channel through its own table of 1024 entries: red and blue down a column, green along a row.
      {"gamma",
       kColours,
       {0x79787783, 0x800108, 0x100000, Layout(1, kKindRows, 0x34), 1 << 16 | 1024,
        0x79787782, 0x880104, 0x180000, Layout(1024, kKindSource, 0x34) | 3 << 19, 1 << 16 | 1,
        0x79787781, 0x880102, 0x200000, Layout(1, kKindRows, 0x34), 1 << 16 | 1024,
        0x9B999B99, 0x8020, 0x400C00, 0x10062, 0x400C00, 0x21212180, 0x40E01},
       [&](uint32_t t, uint32_t, uint32_t k) { return k == 3 ? 0 : 255 - byte(t, k); }},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    // A new board for each case, so no program inherits registers from the one before. It has to
    // come before the tables are written, which would be lost with the old board.
    Start(32, kColours, c.format);
    for (uint32_t i = 0; i < 1024; ++i) {
      // Each table inverts its channel, and an entry has bits in that channel alone: red from bit
      // 20, green from bit 10, blue from bit 0. A mix-up of tables or channels would therefore
      // give 0 instead of 255 - byte.
      machine->board.WritePixels({0x100000, Layout(1, kKindRows, 0x34)}, 0, i, 1, {(1023 - i) << 20});
      machine->board.WritePixels({0x180000, Layout(1024, kKindRows, 0x34)}, i, 0, 1, {(1023 - i) << 10});
      machine->board.WritePixels({0x200000, Layout(1, kKindRows, 0x34)}, 0, i, 1, {1023 - i});
    }
    std::vector<uint32_t> colours(256);
    for (uint32_t i = 0; i < 256; ++i) colours[i] = table(i);
    machine->board.WritePixels({0x40000, Layout(256, kKindRows, kColours)}, 0, 0, 256, colours);
    for (uint32_t word : c.words) machine->Emit({word});
    Draw(3, 4, 60, 30, {0, 0, 60, 0, 0, 30});
    std::vector<uint32_t> drawn = Drawn(3, 4, 60, 30);
    // Read back through the texture's own layout, because with kCoverage a texel is one byte and
    // otherPicture holds 32-bit pixels.
    std::vector<uint32_t> texels = machine->board.ReadPixels({texture.address, texture.layout}, 0, 0, 60, 30);
    for (int32_t i = 0; i < 60 * 30; ++i) {
      uint32_t old = picture.At(3 + i % 60, 4 + i / 60);
      for (uint32_t k = 0; k < 4; ++k) {
        double expected = c.expected(texels[i], old, k);
        if (expected < 0) continue;
        // Allows one step for rounding, and a little more for the inexact factors in the
        // expectation.
        ASSERT_NEAR(byte(drawn[i], k), expected, 1.01)
            << "byte " << k << std::hex << " of " << texels[i] << " on " << old;
      }
    }
  }
}

// The graphics engine draws by the same rules, so that nobody sees which of the two has drawn.
TEST_F(BoardRectangles, LookLikeTheGraphicsEngines) {
  Start(32, 0x32, 0x32);
  Bitmap target(kWidth, kHeight, BMF_32BPP), source(kWidth, kHeight, BMF_32BPP);
  // Rows of 32-bit pixels need no padding, so the whole picture can be copied in one piece.
  std::copy(picture.pixels.begin(), picture.pixels.end(), reinterpret_cast<uint32_t*>(target.Bytes()));
  std::copy(otherPicture.pixels.begin(), otherPicture.pixels.end(), reinterpret_cast<uint32_t*>(source.Bytes()));
  Canvas canvas(target);
  // Compares the entire image, so pixels changed outside the rectangle are found too. Afterwards
  // the canvas takes over the board's picture, and each round starts from equal pixels.
  auto expectSame = [&](const char* what, int32_t error) {
    std::vector<uint32_t> drawn = Drawn(0, 0, kWidth, kHeight);
    for (uint32_t i = 0; i < drawn.size(); ++i)
      for (uint32_t shift = 0; shift < 32; shift += 8)
        ASSERT_NEAR(int32_t(drawn[i] >> shift & 0xFF), int32_t(target.Pixel(i % kWidth, i / kWidth) >> shift & 0xFF),
                    error)
            << what << " at " << i % kWidth << ", " << i / kWidth;
    // Errors don't add up.
    std::copy(drawn.begin(), drawn.end(), reinterpret_cast<uint32_t*>(target.Bytes()));
  };
  // 100 * 1023 / 255 is 401, the same share of ten bits as 100 is of eight.
  constexpr uint32_t kAlpha = 100, kPart = kAlpha * 1023 / 255, kPair = kPart << 16 | kPart, kWhole = 0x3FF03FF;
  for (int round = 0; round < 40 && !HasFatalFailure(); ++round) {
    const int32_t x = Pick(0, 100), y = Pick(0, 60), w = Pick(1, 50), h = Pick(1, 30);
    // Of odd sizes: no pixel is sampled just between two others.
    const float left = Pick(0, 60), top = Pick(0, 40), right = left + 2 * Pick(0, 44) + 1,
                bottom = top + 2 * Pick(0, 24) + 1;
    const RECTL to = {x, y, x + w, y + h}, from = {LONG(left), LONG(top), LONG(right), LONG(bottom)};
    // Back to plain copying, since the blending rounds leave their constants and their blend word
    // behind.
    machine->Emit({0x9F9E9B99, 0x7000000, 0x400000, kWhole, kWhole, 0x212121BA, 0});
    if (round % 4 == 0) {
      Draw(x, y, w, h, {right, top, left, top, right, bottom});
      ASSERT_TRUE(canvas.Stretch({to.right, to.top, to.left, to.bottom}, source, from));
      expectSame("a mirrored stretch", 0);
    } else if (round % 4 == 1) {
      Draw(x, y, w, h, {left, top, right, top, left, bottom});
      ASSERT_TRUE(canvas.Stretch(to, source, from));
      expectSame("a stretch", 0);
    } else if (round % 4 == 2) {
      machine->Emit({0x21BCBBBA, 0x65, kPair, kPair});
      Draw(x, y, w, h, {left, top, right, top, left, bottom});
      ASSERT_TRUE(canvas.Blend(to, source, from, {AC_SRC_OVER, 0, kAlpha, 0}));
      expectSame("constant alpha", 1);
    } else {
      machine->Emit({0x21219F9E, kPair, kPair, 0x212121BA, 0xE3});
      Draw(x, y, w, h, {left, top, right, top, left, bottom});
      ASSERT_TRUE(canvas.Blend(to, source, from, {AC_SRC_OVER, 0, kAlpha, AC_SRC_ALPHA}));
      expectSame("alpha of each pixel", 1);
    }
  }
  for (ULONG mode : {GRADIENT_FILL_RECT_H, GRADIENT_FILL_RECT_V}) {
    const TRIVERTEX corners[] = {{11, 7, 0x1234, 0xFF00, 0, 0}, {140, 80, 0xFFFF, 0x8000, 0x4321, 0}};
    machine->Emit({0xC0BA9B99, 0x200, 0x400400, 0, 0x1602CC});
    const int32_t places[3][2] = {{11, 7}, {140, 7}, {11, 80}};
    for (uint32_t k = 0; k < 3; ++k) {
      // The second colour goes to the top right corner for a horizontal gradient and to the bottom
      // left one for a vertical gradient; the other two corners share the first colour.
      const TRIVERTEX& c = corners[k == (mode == GRADIENT_FILL_RECT_H ? 1u : 2u)];
      // Colours have 16 bits a channel, with 0xFF00 as 1.0, so 0x8000 becomes 128 / 255.
      machine->Emit({0x615E5D58 + k, 0, Float(c.Blue / 65280.f), Float(c.Green / 65280.f), Float(c.Red / 65280.f)});
      machine->Emit({(k == 2 ? 0x605F5D58 : 0x605E5D58) + k, Float(1), 0, Float(places[k][1]), Float(places[k][0])});
    }
    ASSERT_TRUE(canvas.Gradient({corners[0], corners[1]}, {0, 1}, mode));
    expectSame("a gradient", 1);
  }
}

}  // namespace
}  // namespace host
