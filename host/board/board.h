// The board: register window, command fetcher, engines and video memory. The driver reaches it through the addresses
// that the miniport lends; the miniport has it in hand.
//
// Pages of the aperture are opened when the processor touches them. A debugger should hand that signal on (gdb: handle
// SIGSEGV nostop noprint pass), and system calls can't be given such addresses.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "host/board/capture.h"
#include "host/board/heads.h"
#include "platform/board.h"

namespace host {

struct BoardSetup {
  uint32_t chipWord = 0x0001;
  uint32_t localBytes = 64u << 20;
  uint32_t secondBytes = 64u << 20;
  uint32_t apertureBytes = 128u << 20;
  // Edges of triangles are smooth while a fragment buffer is in use. Without this the buffer stays empty, and
  // everything goes into the target at once.
  bool smoothsEdges = false;
  bool atOnce = false;  // execute packets when they are kicked, not when somebody looks
};

// An image in video memory, in the words that the hardware gets.
struct ImageWords {
  uint32_t address;          // bits 0-1: memory
  uint32_t layout;           // width, tiling kind, format code
  uint32_t heightDepth = 0;  // needed for textures and for images with several slices
};

struct RegisterWrite {
  uint32_t index;  // packet index
  uint32_t value;
  bool operator==(const RegisterWrite&) const = default;
};

// What the vertex engine made of three vertices: 12 outputs of four components each.
using DrawnTriangle = std::array<std::array<std::array<float, 4>, 12>, 3>;

// What the 3D engine goes by. Equal states draw alike.
struct BoardState {
  std::array<uint32_t, kPacketRegisters> registers;         // as last written, but 0 for those of fetcher and fences
  std::array<std::array<uint32_t, 12>, 4> units;  // packet registers 0x70 to 0x7A of each, then its control word
  std::array<std::array<uint32_t, 8>, 10> stages;           // see Combiner::StageWords
  std::array<uint32_t, 64> fogTable;
  std::array<uint32_t, 16> elements;                        // of vertices
  std::array<std::array<float, 4>, 384> constants;          // of vertex programs
  bool operator==(const BoardState&) const = default;
};

struct BoardProgress {
  uint64_t packets;  // headers that named a register
  uint64_t pixels;   // written by the engine
  uint32_t ringPosition, ringEnd;
  uint32_t lastRetired;  // the last retire serial stored
  uint64_t accesses;     // of registers, by driver and miniport
  uint64_t capturedLines;  // that went from the video port into memory
};

class Board {
 public:
  explicit Board(const BoardSetup& setup);
  ~Board();
  Board(const Board&) = delete;
  Board& operator=(const Board&) = delete;

  const BoardSetup& Setup() const;

  // What the miniport maps for the driver. Registers are live: only KernelLoadRegister and KernelStoreRegister reach
  // them.
  uint8_t* Registers() const;
  uint8_t* Aperture() const;

  // The interrupt of a notify packet. Runs on the thread that lets the board run.
  void OnNotify(std::function<void()> routine);
  // The interrupt of a store whose address asks for it, likewise.
  void OnStore(std::function<void()> routine);
  // The interrupt at the vertical blank of a pipe that is on, likewise. Lines pass while the board works, while
  // somebody waits, and when somebody reads a register of the display heads.
  void OnBlank(std::function<void(uint32_t pipe)> routine);

  // The interrupt at the end of each field that the video port receives, likewise.
  void OnField(std::function<void(const CapturedField& field)> routine);

  // The miniport's own access; same effects as the driver's.
  uint32_t Load(uint32_t offset);
  void Store(uint32_t offset, uint32_t value);

  // The driver kicks: what it has written to a ring in the board's memory must have arrived there.
  void ExpectArrived(uint32_t ringEnd);

  // What the miniport sets of the display heads beside their registers.
  Heads& Display();

  // Executes everything that was kicked. False when there was nothing to do.
  bool Run();
  // Somebody waits: executes up to the next fence, retired chunk or notification.
  bool Wait();

  // The processor met a closed page. False when it doesn't belong to this board's aperture.
  bool Touch(const void* address, bool writes);

  // ---- For tests. Looking at pixels lets the board finish first, and leaves the CPU windows alone.

  // Another program has the board, and uses all of its memory.
  void Overwrite();
  // What an output shows.
  Picture Look(uint32_t output);
  // Lets a pipe come to its next blank now. Nothing happens when it is off.
  void Blank(uint32_t pipe);
  // What the video port receives; without a word about it, FieldSample.
  void Plug(PortSignal signal);
  // Lets what is missing of a field arrive now. Nothing happens while the capture unit is off.
  void Field();
  // Called at each blank before its interrupt, when the pipe has begun to show what was requested. The board stands
  // still meanwhile: a look shows the picture as far as it is drawn.
  void OnFrame(std::function<void(uint32_t pipe)> routine);
  // Likewise, before the pipes scan so many lines from where they are.
  void OnLines(std::function<void(uint32_t lines)> routine);

  // A pixel for each entry, row after row; blocks of compressed images can't be read this way.
  std::vector<uint32_t> ReadPixels(const ImageWords& image, uint32_t x, uint32_t y, uint32_t width, uint32_t height,
                                   uint32_t slice = 0);
  void WritePixels(const ImageWords& image, uint32_t x, uint32_t y, uint32_t width, const std::vector<uint32_t>& pixels,
                   uint32_t slice = 0);
  uint32_t PacketRegister(uint32_t index);  // as last written
  BoardProgress Progress();
  // When everything that was kicked is done.
  BoardState State();
  // The engine can't know how high a depth surface is that it clears as a whole: a test tells it for the first word of
  // the surface's registers.
  void SetDepthHeight(uint32_t address, uint32_t height);

  // Every word that a packet or a direct store gave to a packet register, from now on or up to now.
  void StartTrace();
  std::vector<RegisterWrite> TakeTrace();

  // The triangles since the last call. The first one only starts to collect them.
  std::vector<DrawnTriangle> TakeTriangles();

  struct Inside;

 private:
  std::unique_ptr<Inside> inside_;
};

}  // namespace host
