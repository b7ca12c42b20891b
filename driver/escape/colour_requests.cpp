// The colour controls of each kind of output, as sliders.
#include "driver/core/requests.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/head_queries.h"
#include "driver/escape/utility_service.h"

namespace {

struct Fields { uint32_t reserved12, kind, control; int32_t value; };
struct Answer { int32_t isAvailable, value, nominal, minimum, maximum, step; };

struct Slider {
  int32_t ColorAdjustBlock::*field;
  int32_t nominal, minimum, maximum, step;
  uint32_t kinds;  // that have it: bit n for kind n
};
constexpr uint32_t kOnTelevision = 1 << kColoursOfTelevision, kOnFilms = 1 << kColoursOfFilms;
constexpr uint32_t kOnAll = kOnTelevision | kOnFilms | 1 << kColoursOfTelevisionFilms;
// The place in this table is the control's number less one, so mode is control 1 and saturation is
// control 7. Moving a row renumbers the controls.
constexpr Slider kSliders[] = {
    {&ColorAdjustBlock::mode, 25, 0, 25, 1, kOnTelevision},
    {&ColorAdjustBlock::brightness, 750, 0, 3000, 30, kOnAll},
    {&ColorAdjustBlock::enable, 1, 0, 1, 1, kOnAll},
    {&ColorAdjustBlock::contrast, 10000, 5000, 15000, 100, kOnAll},
    {&ColorAdjustBlock::gamma, 100, 50, 300, 5, kOnFilms},
    {&ColorAdjustBlock::hue, 0, -180, 180, 1, kOnAll},
    {&ColorAdjustBlock::saturation, 10000, 0, 20000, 200, kOnAll},
};
// Control 0 wraps to 0xFFFFFFFF when 1 is taken away, so the one unsigned comparison turns down
// both 0 and numbers behind the end.
const Slider* FindSlider(uint32_t control) {
  return control - 1 < sizeof kSliders / sizeof kSliders[0] ? &kSliders[control - 1] : nullptr;
}

// Steps count from zero and not from the minimum: brightness takes 780 but not 765, since 765 % 30
// is 15.
BOOL ColorAdjustRangeCheck(const Slider& slider, int32_t value) {
  return value >= slider.minimum && value <= slider.maximum && value % slider.step == 0;
}

// Outputs of the last kind have controls of their own, which the miniport keeps as properties.
constexpr uint32_t kPropertyKind = 5, kCurrentValues = 5;
// The word counts from 1, and the mask bit is separate from it: control 8 goes to words[6] and
// sets bit 10.
struct PropertyControl { uint32_t control, word, maskBit; };
constexpr PropertyControl kPropertyControls[] = {{1, 6, 6}, {2, 2, 2},  {4, 3, 3},  {5, 5, 5},
                                                 {6, 4, 4}, {8, 7, 10}, {9, 8, 11}, {10, 10, 8}};

uint32_t Read(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<Fields>();
  if (asked.kind == kPropertyKind) {
    static constexpr uint32_t kKeys[] = {kCurrentValues, 4, 1, 2, 3};
    reply->words[0] = OutputFlagQuery(pdev, asked.control);
    for (uint32_t i = 0; i < 5; ++i) reply->words[1 + i] = OutputStatusQuery(pdev, asked.control, kKeys[i]);
    return kServed;
  }
  ColorAdjustBlock block;
  if (!ColorAdjustGet(pdev, asked.kind, &block)) return kRequestFailed;
  // An unknown control still counts as served, but then no answer is written.
  if (const Slider* slider = FindSlider(asked.control))
    reply->As<Answer>() = {static_cast<int32_t>(slider->kinds >> asked.kind & 1), block.*slider->field, slider->nominal,
                           slider->minimum, slider->maximum, slider->step};
  return kServed;
}

uint32_t SetProperty(CPdev* pdev, const Fields& asked, UtilityReply* reply) {
  for (const PropertyControl& property : kPropertyControls) {
    if (property.control != asked.control) continue;
    // The mask names just the one property that is being set, and the other words stay zero.
    OutputProperties change = {kCurrentValues, {}, 1u << property.maskBit};
    change.words[property.word - 1] = static_cast<uint32_t>(asked.value);
    return MiniportSetOutputBlock(&pdev->miniport, &change, reply->words) ? kServed : kRequestFailed;
  }
  // Controls that the table leaves out, such as 3 and 7, end here.
  return kRequestFailed;
}

uint32_t Set(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  const auto& asked = request.As<Fields>();
  if (asked.kind == kPropertyKind) return SetProperty(pdev, asked, reply);
  const Slider* slider = FindSlider(asked.control);
  ColorAdjustBlock block;
  // The whole block is read first so that the other sliders keep their values when it is written
  // back with one field replaced.
  if (!slider || !ColorAdjustGet(pdev, asked.kind, &block)) return kRequestFailed;
  // A value outside the range or between two steps is served without a call of ColorAdjustSet, and
  // words[0] is not written. Only a missing slider or an unreadable block makes the request fail.
  if (!ColorAdjustRangeCheck(*slider, asked.value)) return kServed;
  block.*slider->field = asked.value;
  reply->words[0] = ColorAdjustSet(pdev, asked.kind, block);
  return kServed;
}

}  // namespace

uint32_t UtilEscColorAdjust(CPdev* pdev, const UtilityRequest& request, UtilityReply* reply) {
  static constexpr UtilityHandler kHandlers[] = {{kAskColour, Read}, {kSetColour, Set}};
  return ServeUtilityRequest(kHandlers, pdev, request, reply);
}
