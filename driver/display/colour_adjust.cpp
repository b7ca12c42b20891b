/*
 * Reads, limits and stores the colour settings of an output, and converts them for the 3D engine.
 * ColorAdjustGet and ColorAdjustSet both run a copy through ColorAdjustClamp, so what is read from
 * or sent to the miniport is in range. A change that the miniport accepts is then announced to the
 * listeners.
 */
#include "driver/display/colour_adjust.h"

#include "driver/core/notify.h"
#include "driver/core/requests.h"

namespace {

struct Range { int32_t ColorAdjustBlock::*field; int32_t low, high; };
constexpr Range kRanges[] = {
    {&ColorAdjustBlock::mode, 0, 25},          {&ColorAdjustBlock::brightness, 0, 10000},
    {&ColorAdjustBlock::enable, 0, 1},         {&ColorAdjustBlock::contrast, 0, 20000},
    {&ColorAdjustBlock::gamma, 1, 500},        {&ColorAdjustBlock::hue, -180, 180},
    {&ColorAdjustBlock::saturation, 0, 20000},
};

bool IsOutputKind(uint32_t kind) { return kind >= 1 && kind <= 4; }

}  // namespace

BOOL ColorAdjustClamp(uint32_t, ColorAdjustBlock* block) {
  for (const Range& range : kRanges) {
    int32_t& value = block->*range.field;
    if (value < range.low) value = range.low;
    if (value > range.high) value = range.high;
  }
  return TRUE;
}

BOOL ColorAdjustGet(CPdev* pdev, uint32_t kind, ColorAdjustBlock* block) {
  if (!pdev) return FALSE;
  *block = {};
  ColorAdjustBlock reply = {};
  // The caller's block is zero by now and stays so on failure.
  if (!IsOutputKind(kind) || !MiniportGetColorAdjust(&pdev->miniport, &kind, &reply) || !reply.kindOrValid)
    return FALSE;
  ColorAdjustClamp(kind, &reply);
  reply.kindOrValid = 0;
  *block = reply;
  return TRUE;
}

BOOL ColorAdjustSet(CPdev* pdev, uint32_t kind, const ColorAdjustBlock& block) {
  if (!pdev || !IsOutputKind(kind)) return FALSE;
  ColorAdjustBlock request = block;
  // One word has two uses: the kind in a request, a mark of validity in a reply.
  request.kindOrValid = static_cast<int32_t>(kind);
  ColorAdjustClamp(kind, &request);
  uint32_t accepted = 0;
  if (!MiniportSetColorAdjust(&pdev->miniport, &request, &accepted) || !accepted) return FALSE;
  if (pdev->notifyList) NotifyBroadcastArg(pdev->notifyList, ColorAdjustEvent(kind), &block);
  return TRUE;
}

ProcAmp ColorControlToHw(const ColorAdjustBlock& block) {
  constexpr float kPi = 3.1415927f, kNeutral = 10000, kHalfTurn = 180;
  constexpr float kBlack = 16, kSteps = 256, kBrightest = 213.33334f;  // the neutral brightness is that of black
  const auto share = [](int32_t value, float whole) { return static_cast<float>(value) / whole; };
  // Brightness 750 gives 0.075 * 213.33 - 16, which is 0; contrast 10000 gives 1, and hue 90 gives
  // half of pi.
  return {.enabled = TRUE,
          .brightness = (share(block.brightness, kNeutral) * kBrightest - kBlack) / kSteps,
          .contrast = share(block.contrast, kNeutral),
          .saturation = share(block.saturation, kNeutral),
          .hue = share(block.hue, kHalfTurn) * kPi};
}
