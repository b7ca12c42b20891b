// The vertex engine: runs a program of 12-byte instructions for the three vertices of a triangle at once.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

namespace host::chip {

// x, y, z, w
using Vector = std::array<float, 4>;

inline constexpr uint32_t kVerticesAtOnce = 3;
inline constexpr uint32_t kVertexInputs = 16;
inline constexpr uint32_t kVertexOutputs = 12;
inline constexpr uint32_t kVertexConstants = 384;

// Instructions taken apart, up to the one that ends the program.
class VertexProgram {
 public:
  static constexpr uint32_t kInstructionWords = 3;

  VertexProgram(const uint32_t* words, uint32_t instructionLimit);
  static bool Ends(const uint32_t* instruction);

  // What the engine can't run, with the number of the instruction; empty when all is well.
  const std::string& Fault() const { return fault_; }
  // Without the end.
  uint32_t Instructions() const { return static_cast<uint32_t>(steps_.size()); }
  // Components of an output that it writes: the others hold what other programs have left.
  uint32_t Writes(uint32_t output) const { return outputs_[output]; }

 private:
  friend class VertexEngine;

  enum File : uint8_t { kInput, kTemporary, kScratch, kConstant, kOutput, kAddress };
  struct Source {
    File file;
    uint8_t number;
    uint8_t selectors[4];
    bool isPlain, isNegated;
  };
  struct Target {
    File file;
    uint8_t number;
    uint8_t mask;
    bool isRelative;
  };
  struct Step {
    uint8_t operations[2];
    uint8_t sourceCounts[2];
    Source sources[3];  // A, B, C: unit 0 takes them in this order, unit 1 takes C
    Target targets[2];
    uint8_t constant;  // the one that all constant sources read
    bool isConstantRelative;
    uint8_t addressRegister, addressComponent;
    bool isForEachVertex;

    const Source& SourceOf(uint32_t unit, uint32_t index) const { return sources[unit == 0 ? index : 2]; }
  };

  static std::string TakeApart(const uint32_t* words, Step& step);
  static std::string CheckPair(const Step& step);
  static std::string CheckRegisters(const Step& step);

  std::vector<Step> steps_;
  std::array<uint8_t, kVertexOutputs> outputs_{};
  std::string fault_;
};

class VertexEngine {
 public:
  struct Vertex {
    std::array<Vector, kVertexInputs> inputs{};
    std::array<Vector, kVertexOutputs> outputs{};
  };
  using Vertices = std::array<Vertex, kVerticesAtOnce>;

  // Programs write some of them.
  std::array<Vector, kVertexConstants> constants{};

  // Registers, outputs included, start with what other programs may have left there. Stops at a program with a fault.
  void Run(const VertexProgram& program, Vertices& vertices);

 private:
  using Step = VertexProgram::Step;
  // For all three vertices, one after the other.
  static constexpr uint32_t kTemporaries = 16, kScratches = 2;

  void FillWithRubbish(Vertices& vertices);
  uint32_t Rubbish();
  int32_t Address(const Step& step, uint32_t vertex) const;
  void Read(const Step& step, const VertexProgram::Source& source, const Vertices& vertices, uint32_t vertex,
            Vector& value) const;
  void Execute(const Step& step, Vertices& vertices, uint32_t vertex);
  void Write(const Step& step, const VertexProgram::Target& target, Vertices& vertices, uint32_t vertex,
             const Vector& value);

  std::array<Vector, kTemporaries * kVerticesAtOnce> temporaries_{};
  std::array<uint32_t, kTemporaries * kVerticesAtOnce> clipCodes_{};
  std::array<Vector, kScratches * kVerticesAtOnce> scratches_{};
  std::array<std::array<int32_t, 4>, kVerticesAtOnce> addresses_{};
  uint32_t rubbish_ = 1;
};

}  // namespace host::chip
