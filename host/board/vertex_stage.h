// In front of the vertex engine: gets programs, constants and vertices from where the registers say.
#pragma once

#include <array>
#include <map>
#include <vector>

#include "host/board/memory.h"
#include "host/board/vertex_engine.h"

namespace host::chip {

class VertexStage {
 public:
  explicit VertexStage(const VideoMemory& memory) : memory_(memory) {}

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

  std::vector<VertexEngine::Vertices> triangles;  // what was drawn, while somebody collects
  bool isCollecting = false;

 private:
  static constexpr uint32_t kAreaInstructions = 512;

  VertexProgram FetchProgram();
  void FetchVertex(uint32_t space, uint32_t address, uint32_t bytes, VertexEngine::Vertex& vertex) const;

  const VideoMemory& memory_;
  VertexEngine engine_;
  uint32_t start_ = 0;         // of the program, as the register has it
  std::map<uint32_t, std::vector<uint32_t>> kept_;  // programs by their start, until the driver says that code has changed
  uint32_t primitive_ = 0x60;  // fetches no vertices, until the driver says what they make
  std::array<uint32_t, 16> elements_{};
  uint32_t nextElement_ = 0;
  bool isFromMemory_ = false;
  std::array<uint32_t, kAreaInstructions * VertexProgram::kInstructionWords> area_{};
  uint32_t nextWord_ = 0;
  uint32_t test_[2][4] = {};
};

}  // namespace host::chip
