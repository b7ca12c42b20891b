/*
 * Runs the chain of stages that makes a pixel's colour. Write collects the packet words of each
 * stage, Prepare decodes those that matter into ready_, and Run works through them for one pixel,
 * with all values passing through the caller's registers. Prepare has to follow the last Write
 * before Run, because Run looks only at ready_. Prepare also finds out which registers are read
 * and whether the chain just hands on the first texel.
 */
#include "host/board/combiner.h"

#include <algorithm>
#include <cmath>

#include "platform/board.h"

namespace host::chip {

namespace {

// The slots in the order in which they run; the second five only on demand.
constexpr uint32_t kSlots[] = {0, 2, 4, 8, 10, 1, 3, 5, 9, 11};

constexpr uint32_t kConstant0 = 14, kConstant1 = 15;

// Operations: (A - B) x C + B, of which bits leave parts out; then the special ones.
enum Operation : uint32_t {
  kSubtractB = 0x200,
  kWithoutC = 0x400,
  kAddB = 0x800,
  kDot3 = 0x1000,
  kDot4 = 0x2000,
  kChoose = 0x4000,  // this and above take all three operands
  kChooseByHalf = 0x4C00,
  kTakeWhenGreater = 0x5C00,
  kChooseBySign = 0x7C00,
};
constexpr uint32_t kOperationMask = 0x7E00;

// Products are divided by 1024 although the brightest value is 1023. Full times full gives
// 1022.001, which rounding up at the final cut lifts to 1023 again.
constexpr double kUnit = 1024, kHalf = 512;

// The shift to the left drops everything above bit 10, so callers needn't mask. 0x3FF gives 1023,
// 0x400 gives -1024 and 0x7FF gives -1.
double Signed11(uint32_t field) { return static_cast<int32_t>(field << 21) >> 21; }

}  // namespace

void Combiner::Write(uint32_t index, uint32_t value) {
  switch (index) {
    case kPktStageInput:
      // This word also selects the stage for all writes that follow, so it has to come first in
      // each stage.
      stage_ = value & 31;
      // The colour word serves alpha as well until an alpha word replaces it. Written the other
      // way round, the alpha word would be lost.
      stages_[stage_].inputs[0] = stages_[stage_].inputs[1] = value;
      break;
    case kPktStageOutput: stages_[stage_].outputs[0] = stages_[stage_].outputs[1] = value; break;
    case kPktStageAlphaInput: stages_[stage_].inputs[1] = value; break;
    case kPktStageAlphaOutput: stages_[stage_].outputs[1] = value; break;
    // The index isn't checked here: callers may pass only the four constants besides the registers
    // named above.
    default: stages_[stage_].constants[index - kPktStageConstants] = value; break;
  }
}

std::array<uint32_t, 8> Combiner::StageWords(uint32_t place) const {
  const Stage& stage = stages_[kSlots[place]];
  return {stage.inputs[0],    stage.inputs[1],    stage.outputs[0],   stage.outputs[1],
          stage.constants[0], stage.constants[1], stage.constants[2], stage.constants[3]};
}

Combiner::Half Combiner::Decode(uint32_t input, uint32_t output) {
  Half half;
  for (uint32_t i = 0; i < 3; ++i) {
    // Operand 1, for example, has its register in bits 14 to 18 and its mapping in bits 19 to 22
    // of the input word, and its component in bits 3 to 5 of the output word.
    half.operands[i] = {input >> (5 + 9 * i) & 31, input >> (10 + 9 * i) & 15, output >> 3 * i & 7};
  }
  half.operation = output & kOperationMask;
  half.scale = output >> 17 & 7;
  half.target = output >> 20 & 15;
  half.clamps = output >> 24 & 1;
  return half;
}

void Combiner::Prepare(bool hasAllStages) {
  ready_.clear();
  reads_ = 0;
  isPlainTexel_ = true;
  for (uint32_t i = 0; i < (hasAllStages ? 10 : 5); ++i) {
    const Stage& stage = stages_[kSlots[i]];
    ReadyStage ready;
    bool isIdle = true;  // hands on what the stage before made
    for (uint32_t part : {0, 1}) {
      const Half& half = ready.halves[part] = Decode(stage.inputs[part], stage.outputs[part]);
      // Through the whole chain: the texel first, then always the result of the stage before.
      const Operand &a = half.operands[0], &c = half.operands[2];
      bool isMove = half.operation == kWithoutC;
      // A times C is a move too when constant 0 is 1023 in all four channels. C's component
      // doesn't matter then.
      bool isTimesOne = half.operation == 0 && c.reg == kConstant0 && c.mapping == 0 &&
                        stage.constants[0] == 0x3FF03FF && stage.constants[1] == 0x3FF03FF;
      isPlainTexel_ &= a.reg == (i == 0 ? 0 : kCurrent) && a.mapping == 0 && a.component == 0 &&
                       (isMove || isTimesOne) && half.scale == 0 && half.target == kCurrent;
      // Clamping counts as work, since the stage before may have left values below 0 or above
      // 1023.
      isIdle &= a.reg == kCurrent && a.mapping == 0 && a.component == 0 && isMove && half.scale == 0 && !half.clamps &&
                half.target == kCurrent;
    }
    // Skipped before reads_ is filled, so that a register isn't counted as read because of a stage
    // that does nothing.
    if (isIdle) continue;
    // The sum of the colours is alpha's, too; it has no operands of its own then.
    if (ready.halves[0].operation == kDot3 && ready.halves[1].operation == kDot3)
      ready.halves[1].operands = ready.halves[0].operands;
    for (const Half& half : ready.halves) {
      bool takesAll = half.operation >= kChoose;
      reads_ |= 1u << half.operands[0].reg;
      if (takesAll || half.operation & (kSubtractB | kAddB)) reads_ |= 1u << half.operands[1].reg;
      if (takesAll || !(half.operation & kWithoutC)) reads_ |= 1u << half.operands[2].reg;
    }
    for (uint32_t k : {0, 1}) {
      uint32_t first = stage.constants[2 * k], second = stage.constants[2 * k + 1];
      // The first word holds red below and alpha above, the second blue below and green above.
      ready.constants[k] = {Signed11(first), Signed11(second >> 16), Signed11(second), Signed11(first >> 16)};
    }
    ready_.push_back(ready);
  }
}

double Combiner::Take(const Registers& registers, const Operand& operand, uint32_t channel) {
  if (operand.component & 4) {
    channel = kAlpha;
  } else if (operand.component != 0) {
    channel = kAlpha - operand.component;  // 1 blue, 2 green, 3 red
  }
  double value = registers[operand.reg][channel];
  switch (operand.mapping) {
    case 1: return -value;
    case 2: return value - kHalf;
    case 3: return kHalf - value;
    // Spreads 0 to 1 over -1 to 1: 512 becomes 0, and 0 becomes -1024.
    case 4: return 2 * value - kUnit;
    case 5: return kUnit - 2 * value;
    case 15: return kOne - value;
    default: return value;
  }
}

double Combiner::Compute(const Registers& registers, const Half& half, uint32_t channel, double old) {
  auto take = [&](uint32_t operand) { return Take(registers, half.operands[operand], channel); };
  double result = take(0);
  // The special operations are compared whole and come first, because kTakeWhenGreater and
  // kChooseBySign contain the bits of dot products.
  if (half.operation == kChooseByHalf) {
    result = result > kHalf ? take(1) : take(2);
  } else if (half.operation == kChooseBySign) {
    result = result >= 0 ? take(1) : take(2);
  } else if (half.operation == kTakeWhenGreater) {
    // The target keeps its old value as it is, without scale or clamp.
    if (result <= take(1)) return old;
    result = take(2);
  } else if (half.operation & (kDot3 | kDot4)) {
    result = 0;
    for (uint32_t i = 0; i < (half.operation & kDot4 ? 4 : 3); ++i) {
      result += Take(registers, half.operands[0], i) * Take(registers, half.operands[2], i);
    }
    result = std::floor(result / kUnit);
  } else {
    // With A = 1000, B = 200, C = 512 and both B bits set, this gives 800 * 0.5 + 200 = 600. With
    // no bits set it is plain A times C.
    if (half.operation & kSubtractB) result -= take(1);
    if (!(half.operation & kWithoutC)) result *= take(2) / kUnit;
    if (half.operation & kAddB) result += take(1);
  }
  constexpr double kScales[] = {1, 2, 4, 8, 1, 1, 0.25, 0.5};
  result *= kScales[half.scale];
  return half.clamps ? std::clamp(result, 0.0, kOne) : result;
}

void Combiner::Run(Registers& registers) const {
  for (const ReadyStage& stage : ready_) {
    // Each stage has its own constants, so whatever an earlier stage left in these two registers
    // is gone.
    registers[kConstant0] = stage.constants[0];
    registers[kConstant1] = stage.constants[1];
    // Both halves read what was there before the stage.
    Colour result;
    uint32_t target = stage.halves[0].target, alphaTarget = stage.halves[1].target;
    for (uint32_t channel = kRed; channel <= kBlue; ++channel) {
      result[channel] = Compute(registers, stage.halves[0], channel, registers[target][channel]);
    }
    result[kAlpha] = Compute(registers, stage.halves[1], kAlpha, registers[alphaTarget][kAlpha]);
    std::copy_n(result.begin(), 3, registers[target].begin());
    registers[alphaTarget][kAlpha] = result[kAlpha];
  }
}

}  // namespace host::chip
