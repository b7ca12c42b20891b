#include "driver/d3d/pixel/depth_comparisons.h"

#include <algorithm>
#include <initializer_list>

namespace {

constexpr uint8_t kBlue = 1, kRed = 3, kAlpha = 4, kTimes4 = 2;
constexpr CombinerOperand kFirst = {kRegisterConstant0}, kSecond = {kRegisterConstant0 + 1};
constexpr CombinerHalf kIdle;

bool IsOpen(uint32_t function) { return function > D3DCMP_NEVER && function < D3DCMP_ALWAYS; }

struct Comparison {
  uint32_t function;
  uint8_t texel, coordinate, sum;  // registers
  CombinerOperand difference;      // the texel less the coordinate

  bool IsForEqual() const { return function == D3DCMP_EQUAL || function == D3DCMP_NOTEQUAL; }
  // Asks whether the difference is at most 0. Others ask whether it's at least that.
  bool IsReversed() const { return IsForEqual() || function == D3DCMP_LESS || function == D3DCMP_GREATEREQUAL; }
  bool IsOpposite() const {
    return function == D3DCMP_LESS || function == D3DCMP_GREATER || function == D3DCMP_NOTEQUAL;
  }
};

CombinerHalf Take(const CombinerOperand& from, uint8_t to) {
  return MakeCombinerHalf(kCombineTake, {from, {}, {}}, {to, 0, false});
}

CombinerHalf Difference(const Comparison& each) {
  return MakeCombinerHalf(kCombineMultiplyAdd,
                          {{each.coordinate, kMapPlain, kAlpha}, {each.sum, kMapPlain, kRed}, kFirst},
                          {each.difference.reg, 0, false});
}

}  // namespace

// A texel has its depth in three bytes. Two comparisons share stages.
void AppendDepthStages(std::span<const DepthTexture> textures, PixelCombinerStage* stages, uint32_t* stageCount) {
  const auto append = [=](const CombinerHalf& colour, const CombinerHalf& alpha,
                          std::initializer_list<uint8_t> constants) {
    PixelCombinerStage& stage = stages[(*stageCount)++];
    stage = {colour, alpha};
    stage.constantCount = static_cast<uint8_t>(constants.size() / 4);
    std::copy(constants.begin(), constants.end(), stage.constants[0]);
  };

  Comparison all[kStages / 2];
  uint32_t count = 0;
  for (const auto& [function, texel, coordinate] : textures) {
    if (IsOpen(function)) {
      all[count] = count ? Comparison{function, texel, coordinate, kRegisterTemporary, {coordinate, kMapPlain, kAlpha}}
                         : Comparison{function, texel, coordinate, kRegisterCurrent, {texel, kMapPlain, kRed}};
      ++count;
      continue;
    }
    // Depths that nobody compares show as a grey: their upper byte.
    const uint8_t value = function == D3DCMP_NEVER ? kPlaceZero : kPlaceOne;
    append(Take(function ? kFirst : CombinerOperand{texel, kMapPlain, kRed}, texel), Take(kFirst, texel),
           {value, value, value, kPlaceOne});
  }
  const std::span compared(all, count);

  // The upper two bytes, without the bits that fill up their channels.
  for (const Comparison& each : compared)
    append(MakeCombinerHalf(kCombineDot3, {{each.texel}, {}, kFirst}, {each.sum, kTimes4, false}),
           MakeCombinerHalf(kCombineDot4, {{each.texel}, {}, kSecond},
                            {each.sum, each.IsReversed() ? uint8_t{0} : kTimes4, false}),
           {kPlaceByte, kPlaceZero, kPlaceZero, kPlaceZero, kPlaceZero, kPlaceByte, kPlaceZero, kPlaceZero});
  // The lower bytes are made a little larger than they are, or smaller: so equal depths pass or fail as the function
  // wants it.
  for (const Comparison& each : compared) {
    const CombinerHalf upper = MakeCombinerHalf(
        kCombineMultiplyAdd, {{each.sum}, {each.coordinate, kMapNegated, kBlue}, kFirst}, {each.sum, 0, false});
    const CombinerOperand lowest = {each.texel, each.IsReversed() ? kMapBiased : kMapPlain, kBlue};
    append(upper,
           MakeCombinerHalf(each.IsReversed() ? kCombineMix : kCombineMultiplyAdd, {lowest, {each.sum}, kFirst},
                            {each.coordinate, 0, false}),
           {kPlaceOne, kPlaceOne, kPlaceOne, each.IsReversed() ? kPlaceLeast : kPlaceMoreOfNext});
  }
  if (count) {
    const auto part = [](const Comparison& each) { return each.IsReversed() ? kPlaceWholeNext : kPlaceNextByte; };
    const uint8_t first = part(all[0]);
    append(Difference(all[0]), count > 1 ? Difference(all[1]) : kIdle, {first, first, first, part(all[count - 1])});
  }
  for (const Comparison& each : compared) {
    const CombinerOperand zero = {kRegisterZero}, no = each.IsOpposite() ? kFirst : zero;
    CombinerOperand difference = each.difference, yes = each.IsOpposite() ? zero : kFirst;
    if (each.IsReversed()) difference.mapping = kMapNegated;
    if (each.IsForEqual()) {
      // With a little more it has to be at least 0, too.
      append(MakeCombinerHalf(kCombineChooseBySign, {difference, yes, no}, {each.sum, 0, false}),
             MakeCombinerHalf(kCombineMultiplyAdd, {kFirst, each.difference, kFirst}, {each.sum, 0, false}),
             {kPlaceOne, kPlaceOne, kPlaceOne, kPlaceNextByte});
      difference = {each.sum, kMapPlain, kAlpha};
      yes = {each.sum};
    }
    append(MakeCombinerHalf(kCombineChooseBySign, {difference, yes, no}, {each.texel, 0, false}),
           Take(kFirst, each.texel), {kPlaceOne, kPlaceOne, kPlaceOne, kPlaceOne});
  }
}
