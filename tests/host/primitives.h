// Draws with a board's vertex engine, whose program hands on what it gets.
#pragma once

#include <array>
#include <bit>
#include <initializer_list>
#include <vector>

#include "host/board/board.h"

class Primitives {
 public:
  enum Kind : uint32_t { kPoints, kLines, kLineStrip, kTriangles, kTriangleStrip, kFan, kQuads, kQuadStrip };
  using Four = std::array<float, 4>;
  // As the program's outputs follow each other.
  struct Vertex {
    Four screen, diffuse = {1, 1, 1, 1}, specular = {};
    Four coordinates[4] = {};
    Four extras = {0, 0, 0, 1}, clip = {};
  };
  static constexpr uint32_t kInputs = sizeof(Vertex) / sizeof(Four);

  // Vertices have a place in space when `hasClip`, else only one on the screen.
  explicit Primitives(host::Board& board, bool hasClip = false) : board_(board) {
    constexpr uint32_t kOutputs[kInputs] = {0, 1, 2, 3, 4, 5, 6, 10, 11};
    board.Store(kMmioProgramSource, 0);
    board.Store(kMmioProgramIndex, 0);
    for (uint32_t i = 0; i < kInputs - !hasClip; ++i)
      Instruction({0x0008020F | kOutputs[i] << 4 | i << 20, 0x00440200, 0xB01A21A2});
    Instruction({0x00000200, 0x00040000, 0x14C00000});
    Set({{kPktVertexProgram, 0},
         {kPktStageControl, 0xF26},
         {kPktCoordinateFormats, 0x6543},
         {kPktRaster, 0},
         {kPktClipControl, 0},
         {kPktElementStart, 0},
         {kPktStream, 0},
         {kPktFirstVertex, 0},
         {kPktVertexLimit, ~0u}});
    for (uint32_t i = 0; i < kInputs; ++i)
      Set({{kPktElement, (i + 1 == kInputs ? 1u << 31 : 0) | 15u << 22 | i << 16 | 4 * i << 4}});
    // The first texture as it is, no tests, no fog.
    for (uint32_t stage : {2, 4, 8, 10, 0})
      Set({{kPktStageInput, stage | (stage ? 0x80 : 0)}, {kPktStageOutput, 0x400400}});
    for (uint32_t unit : {3, 2, 1, 0}) Set({{uint8_t(kPktUnitControl + unit), 0x1000F}});
    Set({{kPktControl, 0xC4},
         {kPktWriteMask, ~0u},
         {kPktDepthTest, 0},
         {kPktAlphaTest, 0},
         {kPktBlend, 0},
         {kPktFogControl, 0}});
  }

  struct Word {
    uint8_t index;
    uint32_t value;
  };
  void Set(std::initializer_list<Word> words) {
    for (const Word& word : words) board_.Store(PacketRegister(word.index), word.value);
  }
  // Rows of pixels in this program's memory.
  void DrawInto(std::vector<uint32_t>& picture, uint32_t width) {
    Set({{kPktSurface0, AddressOf(picture.data()) | kMemoryBus}, {kPktSurface0 + 1, width | 1u << 16 | 0x32u << 24}});
  }

  // Of the vertex engine.
  void Constants(uint32_t first, const std::vector<Four>& values) {
    const uint32_t count = values.size();
    std::vector<uint32_t> frame = {0x41000000 | count << 17 | (4 * count + 3), count, first, 1, 0};
    for (const Four& value : values)
      for (float part : value) frame.push_back(std::bit_cast<uint32_t>(part));
    Run(kPoints, frame);
  }
  // For the first unit. Rows are multiples of 32 pixels.
  void Texture(const std::vector<uint32_t>& pixels, uint32_t width, uint32_t control, uint32_t wrap = 0x49) {
    Set({{kPktUnitControl, control},
         {kPktUnitFilter, 0},
         {kPktUnitWrap, wrap},
         {kPktUnitKeyMask, 0},
         {kPktUnitAddress, AddressOf(pixels.data()) | kMemoryBus},
         {kPktUnitLayout, width | 1u << 16 | 0x32u << 24},
         {kPktUnitHeight, 1u << 16 | uint32_t(pixels.size()) / ((width + 31) & ~31u)}});
  }

  void Draw(Kind kind, const std::vector<Vertex>& vertices) {
    const uint32_t first = AddressOf(vertices.data());
    Run(kind, {0x17000001 | (4 * kInputs - 1) << 17, first, first + uint32_t(vertices.size() * sizeof(Vertex))});
  }
  // A point that is as large as the square between {left, top} and {right, bottom}.
  void DrawSquare(Vertex vertex, const Four& square) {
    constexpr uint32_t kOfExtras = 7;
    // The program hands the extras on to the square's output for this once.
    board_.Store(kMmioProgramIndex, kOfExtras);
    Instruction({0x0008020F | 9 << 4 | kOfExtras << 20, 0x00440200, 0xB01A21A2});
    vertex.extras = square;
    Draw(kPoints, {vertex});
    board_.Store(kMmioProgramIndex, kOfExtras);
    Instruction({0x0008020F | 10 << 4 | kOfExtras << 20, 0x00440200, 0xB01A21A2});
  }
  // A draw frame of any other form. Streams and their strides are set before.
  void Run(Kind kind, std::vector<uint32_t> frame) {
    Set({{kPktPrimitive, kind << 12 | 0x5C}});
    const uint32_t ring[] = {0x21212928, AddressOf(frame.data()) | kRangeFramed,
                             (AddressOf(frame.data()) + 4 * uint32_t(frame.size())) | kMemoryBus};
    const uint32_t before = board_.Load(kMmioRingPosition);
    board_.Store(kMmioRingPosition, AddressOf(ring));
    board_.Store(kMmioRingEnd, AddressOf(ring + 3) | kMemoryBus);
    board_.Run();
    board_.Store(kMmioRingPosition, before);
  }

  static uint32_t AddressOf(const void* memory) { return reinterpret_cast<uintptr_t>(memory); }

 private:
  void Instruction(const std::array<uint32_t, 3>& words) {
    for (uint32_t word : words) board_.Store(kMmioProgramWord, word);
  }

  host::Board& board_;
};
