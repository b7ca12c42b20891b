#include "driver/d3d/fog.h"

#include <algorithm>

namespace {

enum FogControl : uint32_t { kFogOn = 1u << 0, kByDepth = 1u << 1, kByDistance = 1u << 2, kDenseAtEnd = 1u << 4 };
constexpr uint32_t kColourFields = 0xFF << 6 | 0xFF << 15 | 0xFFu << 24;
constexpr uint32_t kEntries = 64;
constexpr double kDepthUnits = 0xFFFFFF;

double Quotient(double a, double b) { return b == 0 ? 0 : a / b; }
// NaN becomes the lower end.
double Clamp(double value, double low, double high) { return value > low ? std::min(value, high) : low; }

uint32_t ColourWord(uint32_t colour) {
  return (colour & 255) << 6 | (colour >> 8 & 255) << 15 | (colour >> 16 & 255) << 24;
}

// The entries of a table by depth are ever smaller towards one end: four for each halving.
double Border(uint32_t number) {
  constexpr float kQuarters[] = {1, 7.0f / 8, 3.0f / 4, 5.0f / 8};
  constexpr float kRest[] = {0x1p-15f, 0x3p-17f, 0x1p-16f, 0x1p-17f, 0};
  return number < 60 ? kQuarters[number % 4] / static_cast<float>(1u << number / 4) : kRest[number - 60];
}

class CFogSetup {
 public:
  CFogSetup(const FogState& fog, const DepthStencilFacts& depth)
      : mode_(fog.tableMode),
        density_(fog.density),
        start_(fog.start),
        end_(fog.end),
        nearW_(fog.nearW),
        farW_(fog.farW),
        minZ_(depth.minZ),
        span_(double{depth.maxZ} - depth.minZ),
        middle_((double{depth.minZ} + depth.maxZ) * 0.5) {}

  // FALSE: there is no fog with these values.
  BOOL ChooseRange(const FogState& fog);
  void SetCuts(FogBlock* block);
  // After SetCuts: it moves the cuts when the fog begins or ends within an entry.
  void BuildTable(FogBlock* block);

  FogPlace Place() const { return place_; }
  float Near() const { return static_cast<float>(nearW_); }
  float Far() const { return static_cast<float>(farW_); }

 private:
  // How much of a colour is left, at a depth or a distance.
  double FogFactor(double value) const;
  double FogDepthOfW(double w) const;
  void TakeRangeFromProjection(const Mat4& projection);
  void PlaceByVertices(FogPlace place);

  uint32_t mode_;
  double density_, start_, end_;
  double nearW_, farW_;
  double minZ_, span_, middle_;
  BOOL isPlain_ = FALSE;  // values are distances, or depths that count as such
  FogPlace place_ = kTableByPixel;
  BOOL isDenseAtStart_ = TRUE;
};

double CFogSetup::FogFactor(double value) const {
  double distance = value;
  if (!isPlain_)
    distance = Quotient(farW_ * nearW_, farW_ - Quotient(value - minZ_, span_) * (farW_ - nearW_));
  constexpr double kE = 2.718281828459045;
  const double thickness = distance * density_;
  if (mode_ == kFogExp) return Power(kE, -thickness);
  if (mode_ == kFogExp2) return Power(kE, -thickness * thickness);
  return (end_ - distance) * (end_ == start_ ? 10000000.0 : 1 / (end_ - start_));
}

double CFogSetup::FogDepthOfW(double w) const {
  const double range = farW_ - nearW_;
  return (Quotient(farW_, range) - Quotient(farW_ * nearW_, w * range)) * span_ + minZ_;
}

// Where the eye's space begins and ends, as the application's own matrix has it. Ours has rows and columns exchanged.
void CFogSetup::TakeRangeFromProjection(const Mat4& projection) {
  const double scale = projection.at[2][2], offset = projection.at[2][3];
  if (scale != 0 && scale != 1) {
    nearW_ = -(offset / scale);
    farW_ = offset / (1 - scale);
  } else if (nearW_ == 1 && farW_ == 1) {
    farW_ = end_;
    place_ = kTableByW;
  }
}

// A vertex program that says where to look lets the table begin where the fog does, and end where nothing else is left.
// By pixel the whole fog may lie in a few of its entries.
void CFogSetup::PlaceByVertices(FogPlace place) {
  constexpr double kThickest = 6.2383, kThickestSquare = 2.4977;  // which leaves half a step: ln 512, and its root
  constexpr double kAtOnce = 1e-7;
  place_ = place;
  isPlain_ = TRUE;
  if (mode_ == kFogExp || mode_ == kFogExp2) {
    nearW_ = 0;
    farW_ = density_ > 0 ? (mode_ == kFogExp ? kThickest : kThickestSquare) / density_ : 1;
  } else {
    if (start_ == end_) end_ += kAtOnce;
    nearW_ = start_;
    farW_ = end_;
  }
}

BOOL CFogSetup::ChooseRange(const FogState& fog) {
  const Mat4& projection = *fog.projection;
  const auto isFraction = [](double value) { return value >= 0 && value < 1; };
  const BOOL isAffine =
      !projection.at[3][0] && !projection.at[3][1] && !projection.at[3][2] && projection.at[3][3] == 1;
  // Where nothing gets smaller with its distance, depths are all there is.
  const BOOL hasOnlyDepths = isAffine && !fog.isPlacedByMatrices && !fog.isClient;
  isPlain_ = hasOnlyDepths || (isFraction(start_) && isFraction(end_)) || nearW_ == farW_;
  BOOL needsRange = !isPlain_ && (fog.farW < 0 || (fog.nearW == 0 && fog.farW == 1));
  if (isPlain_) {
    const float w = projection.at[3][2];  // how depths go into w
    const BOOL isParallel = projection.at[3][3] == 1;
    if (isParallel || (w == -1 && !fog.isClient)) {
      if (start_ < 0 && end_ < 0) return FALSE;
    } else if (w == 1 || w == -1) {
      isPlain_ = FALSE;
      needsRange = TRUE;
    }
  }
  if (!isAffine && !isPlain_) return PlaceByVertices(kTableByW), TRUE;
  if (isAffine && fog.isPlacedByMatrices) return PlaceByVertices(kTableByDepth), TRUE;
  // Programs place the others at any distance. What a vertex says is mixed by distances, depths aren't: only those of
  // the pixels are right here.
  if (needsRange) TakeRangeFromProjection(projection);
  if (!(farW_ > 0)) {
    const double span = farW_ > nearW_ ? farW_ - nearW_ : nearW_ - farW_;
    if (mode_ == kFogLinear && start_ > span) return FALSE;
    if (!(nearW_ > 0) && fog.nearW > 0) nearW_ = fog.nearW;
    farW_ = nearW_ + span;
    place_ = kTableByW;
  }
  if (fog.isClient && fog.clientMinZ == 0) place_ = kTableByW;
  return TRUE;
}

void CFogSetup::SetCuts(FogBlock* block) {
  double nearCut = 0, farCut = 1;
  isDenseAtStart_ = isPlain_;  // what falls by powers falls most there
  if (mode_ != kFogExp && mode_ != kFogExp2) {
    if (isPlain_) {
      nearCut = start_;
      farCut = end_;
      isDenseAtStart_ = start_ < middle_;  // most entries lie where the fog begins
    } else {
      nearCut = FogDepthOfW(Clamp(start_, nearW_, farW_));
      farCut = FogDepthOfW(Clamp(end_, nearW_, farW_));
      isDenseAtStart_ = FogDepthOfW(nearW_ + farW_) * 0.5 > Clamp(farCut, 0, 1);
    }
  }
  block->nearCut = static_cast<uint32_t>(Clamp(nearCut, 0, 1) * kDepthUnits);
  block->farCut = static_cast<uint32_t>(Clamp(farCut, 0, 1) * kDepthUnits);
}

void CFogSetup::BuildTable(FogBlock* block) {
  const bool isByPixel = place_ == kTableByPixel;
  if (!isByPixel) isPlain_ = TRUE;
  block->control &= ~(kByDepth | kByDistance | kDenseAtEnd);
  block->control |= !isByPixel ? kByDistance : isDenseAtStart_ ? kByDepth : kByDepth | kDenseAtEnd;
  for (uint32_t i = 0; i < kEntries; ++i) {
    double low, high;
    if (!isByPixel) {
      low = i * (1.0 / kEntries) * (farW_ - nearW_) + nearW_;
      high = (i + 1) * (1.0 / kEntries) * (farW_ - nearW_) + nearW_;
    } else if (isDenseAtStart_) {
      low = Border(i + 1);
      high = Border(i);
    } else {
      low = 1 - Border(i);
      high = 1 - Border(i + 1);
    }
    const double a = FogFactor(low), b = FogFactor(high);
    double difference = b - a;
    if ((mode_ == kFogLinear && start_ == end_) || (b < 0 && a < 0) || (b > 1 && a > 1)) {
      difference = 0;
    } else if (b < 0 && a > 0) {
      // The colour is used up inside of this entry.
      if (!isByPixel) {
        difference = -a;
      } else {
        block->farCut =
            static_cast<uint32_t>(Clamp(low - Quotient(a * (high - low), difference), 0, 1) * kDepthUnits) & ~0xFFu;
        difference = std::max(difference, -1.0);
      }
    } else if (b < 1 && a > 1) {
      difference = b - 1;
      if (isByPixel) {
        // An entry can't begin above 1. Where the fog begins within one, the cut comes a little late, and the entry
        // falls more slowly: of all ways this one errs least.
        const double start = (a - 1) / (a - b), error = (__builtin_sqrt(1 + 8 * start) - 1) / 2 - start;
        difference = (b - a) * (1 - start - error);
        block->nearCut = static_cast<uint32_t>(Clamp(low + (start + error) * (high - low), 0, 1) * kDepthUnits);
      }
    }
    // Both ends are rounded, so that entries meet.
    const auto steps = [](double part) { return static_cast<int32_t>(part * 255 + (part < 0 ? -0.5 : 0.5)); };
    const int32_t left = steps(Clamp(a, 0, 1)), slope = steps(Clamp(a, 0, 1) + Clamp(difference, -1, 1)) - left;
    block->table[i] = i | static_cast<uint32_t>(left) << 8 | static_cast<uint32_t>(slope) << 23;
  }
}

}  // namespace

void FogUpdate(const FogState& fog, const DepthStencilFacts& depth, VertexFog* vertex, FogBlock* block) {
  vertex->changes |= 1;
  block->dirty->groups[0] |= kGroupFog;
  const auto switchOff = [&] {
    block->control &= ~kFogOn;
    vertex->isOn = vertex->table = 0;
  };
  if (!fog.isOn) return switchOff();
  if (fog.dirty & (kFogColour | kFogEnable))
    block->control = (block->control & ~kColourFields) | ColourWord(fog.colour);
  if (!(fog.dirty & (kFogEnable | kFogParameters))) return;
  block->control |= kFogOn;

  if (fog.tableMode == kFogNone) {
    block->control &= ~(kByDepth | kByDistance);
    *vertex = {.changes = vertex->changes, .isOn = TRUE, .table = 0, .near = vertex->near, .far = vertex->far,
               .isByRange = fog.isByRange, .start = fog.start, .end = fog.end, .density = fog.density,
               .mode = fog.vertexMode, .clientTableMode = fog.clientTableMode};
    return;
  }
  CFogSetup table(fog, depth);
  if (!table.ChooseRange(fog)) return switchOff();
  table.SetCuts(block);
  table.BuildTable(block);
  vertex->isOn = FALSE;
  vertex->table = table.Place();
  vertex->near = table.Near();
  vertex->far = table.Far();
  block->dirty->groups[0] |= kGroupFogTable;
}
