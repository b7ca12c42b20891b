/*
 * Finds, while compiling, a short program of two-operand steps for the 256 ROP3 codes, and runs
 * such programs for blits. An image is represented by its ROP3 code, so that combining two images
 * is plain bit arithmetic on bytes. The search first builds up what the temporary surface can
 * hold, then adds one or two steps that write the target. BitBltDecomposed looks up the program
 * and carries it out under the device lock, handing the whole blit to the graphics engine if a
 * step fails before the target was touched.
 */
#include "driver/draw2d/rop_programs.h"

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/draw2d/copy_engine.h"
#include "driver/draw2d/copy_kernels.h"
#include "driver/draw2d/ddi_call.h"
#include "driver/draw2d/device2d.h"

namespace {

// An image as a ROP3 of the three: bit 4 x pattern + 2 x source + target.
constexpr uint8_t kPattern = 0xF0, kSource = 0xCC, kTarget = 0xAA;

constexpr uint8_t Combine(uint32_t mix, uint32_t from, uint32_t to) {
  // Works on all eight bits at once. Mix 6 is XOR: source into target gives 0xCC ^ 0xAA = 0x66;
  // mix 0xC is a plain copy of `from`.
  return static_cast<uint8_t>((mix & 1 ? ~from & ~to : 0) | (mix & 2 ? ~from & to : 0) | (mix & 4 ? from & ~to : 0) |
                              (mix & 8 ? from & to : 0));
}
// The old content doesn't matter if bits 0 and 1 of the mix are equal, and bits 2 and 3 as well:
// so it is for 0xC, but not for 6.
constexpr bool ReadsItself(uint32_t mix) { return ((mix ^ mix >> 1) & 5) != 0; }

// The shortest programs: first everything that the temporary surface can hold, then what one or two steps make of that
// and the target.
struct Search {
  struct Found { RopProgram program = {}; uint32_t steps = kNone; };
  // One entry less than a program has, so that a None step always ends it.
  static constexpr uint32_t kNone = 99, kMostSteps = std::tuple_size_v<RopProgram> - 1;

  static constexpr void Add(Found* to, const Found& before, RopStep last) {
    // Of programs of equal length the first one found stays.
    if (to->steps <= before.steps + 1) return;
    *to = before;
    to->program[to->steps++] = last;
  }

  constexpr void FindTemporaries() {
    constexpr struct { RopImage image; uint8_t rop; } kReadable[] = {
        {RopImage::Pattern, kPattern}, {RopImage::Source, kSource}, {RopImage::Target, kTarget}};
    const auto goOn = [&](const Found& before, uint32_t held, bool isEmpty) {
      for (const auto& from : kReadable)
        for (uint8_t mix = 0; mix < 16; ++mix)
          if (!isEmpty || !ReadsItself(mix))
            Add(&temporaries[Combine(mix, from.rop, held)], before, {RopImage::Temporary, from.image, mix});
    };
    goOn({{}, 0}, 0, true);
    // Goes by length: what takes `steps` steps is final by now, since it could only come from
    // programs one step shorter.
    for (uint32_t steps = 1; steps < kMostSteps; ++steps)
      for (uint32_t held = 0; held < 256; ++held)
        if (temporaries[held].steps == steps) goOn(Found(temporaries[held]), held, false);
  }

  constexpr void FindTargets(const Found& before, uint8_t held) {
    struct { RopImage image; uint8_t rop; } const readable[] = {
        {RopImage::Pattern, kPattern}, {RopImage::Source, kSource}, {RopImage::Temporary, held}};
    for (const auto& from : readable) {
      // Before its first step the temporary surface holds nothing that could be read.
      if (from.image == RopImage::Temporary && !before.steps) continue;
      for (uint8_t mix = 0; mix < 16; ++mix) {
        Found first;
        Add(&first, before, {RopImage::Target, from.image, mix});
        const uint8_t target = Combine(mix, from.rop, kTarget);
        if (first.steps < targets[target].steps) targets[target] = first;
        if (first.steps == kMostSteps) continue;
        for (const auto& second : readable) {
          // The source is left out to keep the promise that it isn't read after the target was
          // written. The same image twice is pointless: one mix can do the work of both steps.
          if (second.image == RopImage::Source || second.image == from.image ||
              (second.image == RopImage::Temporary && !before.steps))
            continue;
          for (uint8_t last = 0; last < 16; ++last)
            Add(&targets[Combine(last, second.rop, target)], first, {RopImage::Target, second.image, last});
        }
      }
    }
  }

  constexpr void FindTargets() {
    // Tried first, so that a program without a temporary surface wins a tie.
    FindTargets({{}, 0}, 0);
    for (uint32_t held = 0; held < 256; ++held)
      if (temporaries[held].steps < kMostSteps) FindTargets(temporaries[held], static_cast<uint8_t>(held));
  }

  Found temporaries[256] = {}, targets[256] = {};
};

constexpr std::array<RopProgram, 256> kPrograms = [] {
  Search search;
  search.FindTemporaries();
  search.FindTargets();
  std::array<RopProgram, 256> programs = {};
  for (uint32_t rop3 = 0; rop3 < 256; ++rop3) programs[rop3] = search.targets[rop3].program;
  return programs;
}();

// Looking at `to` is enough: a program reads the temporary surface only after writing it.
bool Uses(const RopProgram& program, RopImage image) {
  for (const RopStep& step : program)
    if (step.to == image) return true;
  return false;
}

}  // namespace

constinit const std::array<RopProgram, 256> Rop3ProgramTable = kPrograms;

BOOL BitBltDecomposed(SURFOBJ* psoTrg, SURFOBJ* psoSrc, CLIPOBJ* pco, XLATEOBJ* pxlo, RECTL* prclTrg, POINTL* pptlSrc,
                      BRUSHOBJ* pbo, POINTL* pptlBrush, ROP4 rop4) {
  RECTL rect = *prclTrg;
  POINTL start = *pptlSrc;
  if (!CropCopy(psoTrg, psoSrc, pco, &rect, &start)) return TRUE;
  // Takes the caller's uncropped arguments and starts from the beginning, so it is right only
  // while the target is unchanged.
  const auto leaveToGraphicsEngine = [&] {
    return DdiCallExecute(
        DdiBitBlt(psoTrg, psoSrc, nullptr, pco, pxlo, prclTrg, pptlSrc, nullptr, pbo, pptlBrush, rop4));
  };
  CPdev* pdev = DevSurfaceOf(psoTrg)->pdev;
  // Nobody may take the temporary surface's memory between the steps.
  CDevLockGuard lock(pdev);
  const RopProgram& program = Rop3ProgramTable[rop4 & 0xFF];
  CTemporarySurface temporary;
  SURFOBJ held = {};
  const SIZEL size = {rect.right - rect.left, rect.bottom - rect.top};
  if (!pdev->enabled || DevSurfaceOf(psoTrg)->flags & (kDevEvicted | kDevOversize)) return leaveToGraphicsEngine();
  if (Uses(program, RopImage::Temporary)) {
    if (!DevSurfaceAllocate(&temporary, pdev, &size, FALSE)) return leaveToGraphicsEngine();
    held = ObjectOf(&temporary);
  }

  bool isTouched = false;
  for (const RopStep& step : program) {
    if (step.to == RopImage::None) break;
    const bool onTarget = step.to == RopImage::Target;
    // Set before the step runs, as a step that fails may have drawn a part already.
    isTouched |= onTarget;
    SURFOBJ* to = onTarget ? psoTrg : &held;
    CLIPOBJ* clip = onTarget ? pco : nullptr;
    RECTL area = onTarget ? rect : RECTL{0, 0, size.cx, size.cy};
    BOOL isDone;
    if (step.from == RopImage::Pattern) {
      const POINTL origin = pptlBrush ? *pptlBrush : POINTL{0, 0};
      // The temporary surface's (0, 0) stands for the rectangle's corner. With rect.left = 10 the
      // origin moves by -10 there, and the pattern falls as it would on the target; on the target
      // itself nothing moves.
      POINTL moved = {origin.x + area.left - rect.left, origin.y + area.top - rect.top};
      // Spreads the mix to a ROP3 of pattern and target: 6 gives 0x0A | 0x50 = 0x5A, and 0xC gives
      // 0xF0. The factor 0x101 repeats it for the background.
      const ROP4 rop = ((step.mix & 3) * 0x05 | (step.mix >> 2) * 0x50) * 0x101;
      isDone = DrvBitBlt(to, nullptr, nullptr, clip, nullptr, &area, nullptr, nullptr, pbo, &moved, rop);
    } else {
      const bool isSource = step.from == RopImage::Source;
      POINTL from = isSource ? start : step.from == RopImage::Target ? POINTL{rect.left, rect.top} : POINTL{0, 0};
      SURFOBJ* read = isSource ? psoSrc : step.from == RopImage::Target ? psoTrg : &held;
      // The same for a source: 0xC becomes 0xCCCC. Only the real source has its colours
      // translated.
      isDone = CopyBitsEngine(to, read, clip, isSource ? pxlo : nullptr, &area, &from, {.rop4 = step.mix * 0x1111u});
    }
    if (!isDone) return isTouched ? FALSE : leaveToGraphicsEngine();
  }
  return TRUE;
}
