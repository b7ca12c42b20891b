// Combiner of the 3D engine: up to ten stages make one colour out of texels, constants and the vertex colour.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "host/board/colour.h"

namespace host::chip {

class Combiner {
 public:
  using Registers = std::array<Colour, 32>;
  static constexpr uint32_t kWritable = 6;  // texels, current and second colour: empty when a pixel starts
  static constexpr uint32_t kCurrent = 4;   // holds the result
  static constexpr uint32_t kVertexColour = 16, kSecondColour = 17;

  // Packet registers 0x98-0x9B and 0x9E-0xA1.
  void Write(uint32_t index, uint32_t value);

  // Gets the stages ready to run: five, or all ten.
  void Prepare(bool hasAllStages);
  bool Reads(uint32_t reg) const { return reads_ >> reg & 1; }
  // The first texel comes out as it is.
  bool IsPlainTexel() const { return isPlainTexel_; }
  void Run(Registers& registers) const;

  // Words of the stage that runs as number `place`: inputs and outputs, each for colour and alpha, then the constants.
  static constexpr uint32_t kStages = 10;
  std::array<uint32_t, 8> StageWords(uint32_t place) const;

 private:
  struct Operand { uint32_t reg, mapping, component; };
  // For the colour, or for alpha.
  struct Half {
    std::array<Operand, 3> operands;
    uint32_t operation, scale, target;
    bool clamps;
  };
  struct Stage {
    uint32_t inputs[2] = {}, outputs[2] = {}, constants[4] = {};
  };
  struct ReadyStage {
    Half halves[2];
    Colour constants[2];
  };

  static Half Decode(uint32_t input, uint32_t output);
  static double Take(const Registers& registers, const Operand& operand, uint32_t channel);
  static double Compute(const Registers& registers, const Half& half, uint32_t channel, double old);

  std::array<Stage, 32> stages_;
  uint32_t stage_ = 0;
  std::vector<ReadyStage> ready_;
  uint32_t reads_ = 0;
  bool isPlainTexel_ = false;
};

}  // namespace host::chip
