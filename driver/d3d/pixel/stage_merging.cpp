// Programs that have more stages than the combiner. Most of them only need colours or only alpha from some.
#include "driver/d3d/pixel/pixel_program.h"

namespace {

constexpr uint32_t kRegisters = 6;  // that stages write. Their alphas have bits behind those of their colours

// Colours or alpha of a stage.
struct Part {
  uint8_t stage;
  uint16_t reads, writes;
  uint8_t after;  // so many parts of the other kind come before this one,
  uint8_t until;  // and so many at the latest with it
};
struct Parts {
  uint32_t count = 0;
  Part list[kMostPixelStages];

  const Part& operator[](uint32_t k) const { return list[k]; }
};

uint32_t ReadsOf(const CombinerHalf& half, bool isAlpha) {
  uint32_t reads = 0;
  for (uint32_t i = 0; i < 3; ++i) {
    const uint32_t reg = half.Register(i), channels = half.Channels(i, isAlpha);
    if (!half.Reads(i) || reg >= kRegisters) continue;
    if (channels & kColourChannels) reads |= 1u << reg;
    if (channels & kAlphaChannel) reads |= 1u << (kRegisters + reg);
  }
  return reads;
}

// Which leaves its register as it is.
bool IsIdle(const CombinerHalf& half) {
  return half.output == (kCombineTake | half.Target() << 20) && half.Register(0) == half.Target() && !half.Mapping(0);
}

// Alpha gets the colours' sum.
bool IsOneSum(const PixelCombinerStage& stage) {
  return stage.colour.Operation() == kCombineDot3 && stage.alpha.Operation() == kCombineDot3;
}

uint32_t WrittenBy(const CombinerHalf& half, bool isAlpha) { return 1u << (half.Target() + isAlpha * kRegisters); }

// Leaves out what has no part in the result.
void Collect(const PixelCombinerStage* stages, uint32_t count, Parts* colours, Parts* alphas) {
  uint32_t needed = 1u << kRegisterCurrent | 1u << (kRegisters + kRegisterCurrent);
  bool hasPart[kMostPixelStages][2] = {};
  for (uint32_t k = count; k-- > 0;) {
    uint32_t reads = 0, writes = 0;
    for (bool isAlpha : {true, false}) {
      const CombinerHalf& half = isAlpha ? stages[k].alpha : stages[k].colour;
      const uint32_t written = WrittenBy(half, isAlpha);
      const bool isForAlpha = !isAlpha && writes && IsOneSum(stages[k]);
      if (IsIdle(half) || !(needed & written || isForAlpha)) continue;
      hasPart[k][isAlpha] = true;
      reads |= ReadsOf(half, isAlpha);
      writes |= written;
    }
    needed = (needed & ~writes) | reads;
  }
  for (uint32_t k = 0; k < count; ++k) {
    for (bool isAlpha : {false, true}) {
      if (!hasPart[k][isAlpha]) continue;
      const CombinerHalf& half = isAlpha ? stages[k].alpha : stages[k].colour;
      Parts& parts = isAlpha ? *alphas : *colours;
      parts.list[parts.count++] = {static_cast<uint8_t>(k), static_cast<uint16_t>(ReadsOf(half, isAlpha)),
                                   static_cast<uint16_t>(WrittenBy(half, isAlpha)), 0, 0};
    }
  }
}

// Has colours come first that nothing before them touches. Luminance wants a stage that only computes alpha.
bool MoveToFront(Parts* parts, uint32_t k) {
  const Part part = parts->list[k];
  for (uint32_t i = 0; i < k; ++i) {
    const Part& other = parts->list[i];
    if (other.writes & (part.reads | part.writes) || other.reads & part.writes) return false;
  }
  for (; k > 0; --k) parts->list[k] = parts->list[k - 1];
  parts->list[0] = part;
  return true;
}

void Order(const PixelCombinerStage* stages, Parts* parts, const Parts& others) {
  for (uint32_t k = 0; k < parts->count; ++k) {
    Part& part = parts->list[k];
    part.after = part.until = 0;
    for (uint32_t i = 0; i < others.count; ++i) {
      const Part& other = others[i];
      if (other.stage > part.stage) continue;
      const auto end = static_cast<uint8_t>(i + 1);
      const bool isSame = other.stage == part.stage;
      if (!isSame && other.writes & part.reads) part.after = end;
      if (other.reads & part.writes || (isSame && IsOneSum(stages[part.stage]))) part.until = end;
    }
  }
}

BOOL JoinParts(const PixelCombinerStage* stages, const Part* colours, const Part* alpha, PixelCombinerStage* stage) {
  constexpr PixelCombinerStage kIdle;
  return JoinHalves(stage, colours ? stages[colours->stage] : kIdle, alpha ? stages[alpha->stage] : kIdle);
}

// Colours keep their order, and so do alphas; what is open is how far one is ahead of the other.
BOOL Merge(const PixelCombinerStage* stages, const Parts& colours, const Parts& alphas,
           PixelCombinerStage (&result)[kSamplers], uint32_t* count) {
  enum Step : uint8_t { kTakesColours = 1, kTakesAlpha = 2 };
  struct Place {
    uint8_t stages;  // the least for so many colours and alphas
    uint8_t step;    // the last of them
  } places[kMostPixelStages + 1][kMostPixelStages + 1];
  __builtin_memset(places, 0xFF, sizeof places);
  places[0][0].stages = 0;
  for (uint32_t c = 0; c <= colours.count; ++c) {
    for (uint32_t a = 0; a <= alphas.count; ++a) {
      const uint32_t used = places[c][a].stages + 1u;
      if (used > kSamplers) continue;
      for (uint8_t step : {kTakesColours | kTakesAlpha, +kTakesColours, +kTakesAlpha}) {
        const uint32_t nextC = c + (step & 1), nextA = a + step / 2;
        if (nextC > colours.count || nextA > alphas.count || places[nextC][nextA].stages <= used) continue;
        if (nextC > c && (colours[c].after > a || colours[c].until > nextA)) continue;
        if (nextA > a && (alphas[a].after > c || alphas[a].until > nextC)) continue;
        PixelCombinerStage stage;
        if (nextC > c && nextA > a && !JoinParts(stages, &colours[c], &alphas[a], &stage)) continue;
        places[nextC][nextA] = {static_cast<uint8_t>(used), step};
      }
    }
  }

  uint32_t c = colours.count, a = alphas.count;
  if (places[c][a].stages > kSamplers) return FALSE;
  *count = places[c][a].stages;
  for (uint32_t k = *count; k-- > 0;) {
    const uint32_t step = places[c][a].step;
    c -= step & 1;
    a -= step / 2;
    JoinParts(stages, step & kTakesColours ? &colours[c] : nullptr, step & kTakesAlpha ? &alphas[a] : nullptr,
              &result[k]);
  }
  return TRUE;
}

}  // namespace

BOOL MergeStages(PixelCombinerStage* stages, uint32_t* count) {
  Parts colours, alphas;
  Collect(stages, *count, &colours, &alphas);
  if (colours.count > kSamplers || alphas.count > kSamplers) return FALSE;
  PixelCombinerStage result[kSamplers];
  for (uint32_t first = 0; first < colours.count; ++first) {
    Parts moved = colours;
    if (!MoveToFront(&moved, first)) continue;
    Order(stages, &moved, alphas);
    Order(stages, &alphas, moved);
    if (!Merge(stages, moved, alphas, result, count)) continue;
    for (uint32_t k = 0; k < *count; ++k) stages[k] = result[k];
    return TRUE;
  }
  return FALSE;
}
