// Around the vertex engine: gets programs, constants and vertices from where the registers say, and puts together what
// they make.
#pragma once

#include <array>
#include <functional>
#include <map>
#include <vector>

#include "host/board/memory.h"
#include "host/board/vertex_engine.h"

namespace host::chip {

// A point, a line or a triangle, as the vertex engine has left it.
struct Primitive {
  uint32_t corners;
  bool isReversed;  // every second triangle of a strip runs the other way round
  uint32_t flatCorner;  // whose colour the whole of it has, when it has one only
  const VertexEngine::Vertices& vertices;
  const VertexProgram& program;
  const VertexEngine& engine;
};

class VertexStage {
 public:
  VertexStage(const VideoMemory& memory, std::function<void(const Primitive&)> draw)
      : memory_(memory), draw_(std::move(draw)) {
    engine_.constants.fill({7, -7, 7, -7});  // whatever was there before
  }

  // Packet registers. Those that aren't its own do nothing.
  void Write(uint32_t index, uint32_t value);

  // The register window: where programs come from, and the area that is filled word by word.
  void RunFromMemory(bool fromMemory) { isFromMemory_ = fromMemory; }
  void StartUpload(uint32_t instruction);
  void Upload(uint32_t word);

  // Frames of a range that hold data: constants, or a draw with vertices that lie in the range's memory.
  void TakeConstants(const uint32_t* words, uint32_t count);
  void Draw(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count);

  // What a test of the engine finds in its constants: the first two vertices of the last test frame, in turns.
  uint32_t Probe(uint32_t selector) const { return test_[selector & 1][selector >> 16 & 3]; }

  const std::array<uint32_t, 16>& Elements() const { return elements_; }
  const auto& Constants() const { return engine_.constants; }

  std::vector<VertexEngine::Vertices> triangles;  // what was drawn, while somebody collects
  bool isCollecting = false;

 private:
  static constexpr uint32_t kAreaInstructions = 512;

  // Where vertices come from: an index into the streams, or one place of its own for each.
  struct Source {
    bool isIndexed;
    uint32_t space, bytes;
  };

  VertexProgram FetchProgram();
  void FetchVertex(const Source& source, uint32_t vertex, VertexEngine::Vertex& to) const;
  // Vertices that belong together, in their order.
  void DrawRun(const VertexProgram& program, const Source& source, const std::vector<uint32_t>& vertices);
  void DrawPrimitive(const VertexProgram& program, const Source& source, std::initializer_list<uint32_t> vertices,
                     bool isReversed = false, uint32_t flatCorner = 0);
  void DrawIndexed(const VertexProgram& program, uint32_t space, uint32_t address, uint32_t count, uint32_t indexBytes);

  const VideoMemory& memory_;
  std::function<void(const Primitive&)> draw_;
  VertexEngine engine_;
  uint32_t start_ = 0;         // of the program, as the register has it
  uint32_t patternStart_ = 0;
  std::map<uint32_t, std::vector<uint32_t>>
      kept_;  // programs by their start, until the driver says that code has changed
  uint32_t primitive_ = 0x60;  // fetches no vertices, until the driver says what they make
  bool isFlat_ = false;
  std::array<uint32_t, 8> streams_{};
  std::array<uint32_t, 4> strides_{};  // two in each
  std::array<uint32_t, 2> range_{0, ~0u};  // vertices that there are
  std::array<uint32_t, 16> elements_{};
  uint32_t nextElement_ = 0;
  bool isFromMemory_ = false;
  std::array<uint32_t, kAreaInstructions * VertexProgram::kInstructionWords> area_{};
  uint32_t nextWord_ = 0;
  uint32_t test_[2][4] = {};
};

}  // namespace host::chip
