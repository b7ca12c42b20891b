// Configurations that show the desktop itself, on one output or over several.
#include <iterator>

#include "driver/core/requests.h"
#include "driver/display/configs/config_types.h"
#include "driver/display/display_change.h"
#include "driver/display/display_head.h"
#include "driver/display/mode_match.h"
#include "driver/display/scaler.h"

namespace {

// RecordChanges adds flags and clears none, so once these three are raised for a transformed mode
// they stand, even if its size turns out equal to the current one.
constexpr uint32_t kTransformChanges = kChangeRefresh | kChangeSize | kChangeLayout;

// The key names the block to read and is remembered as readKey. The parameter goes to the miniport
// in the same query.
struct Layout { uint32_t key, parameter; };

// Carries the mode setup that the desktop types share; a type supplies the steps that differ. Per
// setup the order is ChooseLayout, AdjustBlock, ChooseMode, ChangesPartition. The last two run
// just for a head whose switchDone is set; before that, the size and depth of the last mode set
// are requested as they are.
class CDesktopConfig : public CDisplayConfig {
 public:
  BOOL ModeSetup(CDisplayHead* onHead) final;

 protected:
  CDesktopConfig(uint32_t type, CDisplayHead* head, uint32_t extraFlags, bool triesExactFirst)
      : CDisplayConfig(type, head), triesExactFirst_(triesExactFirst) {
    kind = kListExclusive;
    flags |= kConfigAttachLater | kConfigMayReplace | extraFlags;
  }

  // Runs before the block is read, so an implementation must not rely on `block` or `readKey`
  // here: they still belong to the previous setup.
  virtual Layout ChooseLayout(CDisplayHead* onHead, CPdev* pdev) = 0;
  // Runs between reading the block and requesting the mode. What it edits therefore goes to the
  // miniport with the request and also counts when RecordChanges compares blocks.
  virtual void AdjustBlock([[maybe_unused]] CDisplayHead* onHead) {}
  // For a head that shows a desktop already: what to ask for in place of the last mode set. What that changes goes into
  // the head's change flags.
  virtual void ChooseMode(CDisplayHead* onHead, ModeRecord* asked) = 0;
  // By default a head that is partitioned now counts as changing. A type whose desktop can itself
  // be partitioned has to override this.
  virtual BOOL ChangesPartition(CDisplayHead* onHead, [[maybe_unused]] CPdev* pdev) {
    return onHead->isPartitioned != 0;
  }

 private:
  BOOL Agree(CDisplayHead* onHead, CPdev* pdev);
  BOOL RequestClosest(CDisplayHead* onHead, const ModeRecord& asked);
  void RecordChanges(CDisplayHead* onHead, CPdev* pdev);

  bool triesExactFirst_;
};

// A change that needs a new mode fails with the head's change flags set: it takes effect with the next mode set. After
// every other failure the head is as before.
BOOL CDesktopConfig::ModeSetup(CDisplayHead* onHead) {
  CPdev* pdev = DisplayHeadPdev(onHead);
  if (!pdev) return FALSE;
  // ChooseMode and RequestClosest raise flags before the miniport has agreed, so a refused mode
  // must take them back.
  const uint32_t changesBefore = onHead->changeFlags;
  if (!Agree(onHead, pdev)) {
    onHead->changeFlags = changesBefore;
    return FALSE;
  }
  onHead->layoutMode = mode;
  // With switchDone clear there is no shown desktop to compare with, so the agreed mode is enough
  // and nothing becomes pending.
  if (!onHead->switchDone) return TRUE;
  RecordChanges(onHead, pdev);
  onHead->defaultBlock = block;
  onHead->hasPending = 1;
  // The flags, the block and the pending mark have to be in place before this question, which is
  // about the change they describe. When it makes the result FALSE, they stay set together with
  // layoutMode.
  return !DisplayConfigNeedsModeSet(onHead);
}

// Reads the block, settles the wanted mode and has the miniport accept it. Each step uses what the
// one before left in the configuration, so their order matters.
BOOL CDesktopConfig::Agree(CDisplayHead* onHead, CPdev* pdev) {
  const Layout layout = ChooseLayout(onHead, pdev);
  if (!DisplayConfigReadBlock(this, onHead, layout.key, layout.parameter)) return FALSE;
  AdjustBlock(onHead);

  const ModeSetParameters& lastSet = onHead->parameters.modeSet;
  // Starts from the last mode set, so a ChooseMode that writes nothing asks for that size and
  // depth again.
  ModeRecord asked = {};
  asked.width = lastSet.width;
  asked.height = lastSet.height;
  asked.bitsPerPixel = lastSet.bitsPerPixel;
  if (onHead->switchDone) ChooseMode(onHead, &asked);
  // The fallback to a similar mode is for a head with switchDone set. Otherwise a refusal of the
  // exact mode ends the setup with FALSE.
  if (!DisplayConfigModeRequest(this, onHead, asked, pdev) && !(onHead->switchDone && RequestClosest(onHead, asked)))
    return FALSE;

  // Has to follow the request, which replaces mode.outputMask. Without a selected output the index
  // would be 65535, far outside the four records, so record 0 stands in.
  const uint32_t output = DispCfgHeadIndex(this);
  ModeValueChoose(&refresh, lastSet.refresh, mode.refreshRates, mode.refreshCount,
                  outputs[output == kNoOutputRecord ? 0 : output].refresh);
  // 0 and kAnyRefresh are no rate: the one that the miniport put into the mode then stays.
  // RecordChanges compares this field later.
  if (refresh && refresh != kAnyRefresh) mode.refreshInUse = static_cast<uint8_t>(refresh);
  return TRUE;
}

// Takes the first attempt that finds a listed mode and requests that one mode. If the miniport
// refuses it, the later attempts are not tried and the result is FALSE.
BOOL CDesktopConfig::RequestClosest(CDisplayHead* onHead, const ModeRecord& asked) {
  // The order keeps the depth longer than the size: entries 1 and 2 loosen the size at the same
  // depth, entries 3 and 4 keep the size and give up the depth. Entry 0 loosens neither and is
  // skipped when triesExactFirst_ is false.
  static constexpr uint32_t kAttempts[] = {
      kMatchSize | kMatchDepth,    kMatchNotAbove | kMatchDepth, kMatchNotBelow | kMatchDepth,
      kMatchSize | kMatchShallower, kMatchSize | kMatchDeeper,
  };
  ModeRecord* modes;
  uint32_t count, index;
  // A failed query hands over no list, so there is nothing to free on this path.
  if (!DisplayConfigQueryModes(this, onHead, &modes, &count)) return FALSE;
  BOOL done = FALSE;
  for (uint32_t i = triesExactFirst_ ? 0 : 1; i < std::size(kAttempts); ++i) {
    if (!ModeMatch(modes, count, asked, kAttempts[i], &index)) continue;
    // A criterion missing from the attempt is the one that was given up. Entry 1 lacks kMatchSize
    // and raises kChangeSize; entry 3 lacks kMatchDepth and raises kChangeDepth.
    if (!(kAttempts[i] & kMatchSize)) onHead->changeFlags |= kChangeSize;
    if (!(kAttempts[i] & kMatchDepth)) onHead->changeFlags |= kChangeDepth;
    // The request reads the record inside the list, so the list may be freed after it and not
    // before.
    done = DisplayConfigModeRequest(this, onHead, modes[index], nullptr);
    break;
  }
  DisplayConfigFree(modes);
  return done;
}

// Compares what was agreed with what the head shows. The result is added to the flags that
// choosing the mode has raised already.
void CDesktopConfig::RecordChanges(CDisplayHead* onHead, CPdev* pdev) {
  const ModeRecord& current = onHead->currentMode;
  uint32_t changes = 0;
  if (mode.refreshInUse != current.refreshInUse) changes |= kChangeRefresh;
  if (mode.width != current.width || mode.height != current.height) changes |= kChangeSize;
  // Two modes with equal bits per pixel can still differ in format, which counts as a change of
  // depth too.
  if (mode.bitsPerPixel != current.bitsPerPixel || ModeFormatDiffers(onHead, mode)) changes |= kChangeDepth;
  if (__builtin_memcmp(&block, &onHead->currentBlock, sizeof block) != 0) changes |= kChangeLayout;
  if (ChangesPartition(onHead, pdev)) changes |= kChangePartition;
  onHead->changeFlags |= changes;
}

// A head without an output table has no grid, whatever is asked.
bool HasGrid(CDisplayHead* head, uint32_t columns, uint32_t rows) {
  const OutputTable* table = DisplayHeadOutputTable(head);
  return table && table->columns == columns && table->rows == rows;
}

// ---- The ordinary desktop, turned if asked --------------------------------------------------------------------------

class CDisplayConfigType1 final : public CDesktopConfig {
 public:
  explicit CDisplayConfigType1(CDisplayHead* head) : CDesktopConfig(kConfigDesktop, head, 0, true) {}

 private:
  Layout ChooseLayout(CDisplayHead* onHead, CPdev* pdev) override;
  void AdjustBlock(CDisplayHead* onHead) override;
  void ChooseMode(CDisplayHead* onHead, ModeRecord* asked) override;
  // Notices a change in both directions, as this desktop can become partitioned or stop being so.
  BOOL ChangesPartition(CDisplayHead* onHead, CPdev* pdev) override {
    return onHead->isPartitioned != MiniportGetParam(pdev, kParameterIsPartitioned);
  }
};

// Counts quarter turns. 0 and anything above 3 are treated as not turned.
bool IsRotated(uint32_t rotation) { return rotation >= 1 && rotation <= 3; }
// Needs a rotation from 1 to 3, so check IsRotated first: 0 would make the shift count wrap to a
// huge value. 1 gives kOneQuarter, 2 gives it shifted by one, 3 by two.
uint32_t TurnOf(uint32_t rotation) { return kOneQuarter << (rotation - 1); }

bool HasBoardLayout(const MiniportShared* shared) {
  static constexpr uint32_t kBoards[] = {2, 3, 4, 5, 8, 9, 12, 17, 18};
  for (uint32_t board : kBoards)
    if (shared->layoutKeyTest && shared->layoutKeyBoard == board) return true;
  return false;
}

// The first case that fits wins: three or more partitions, then outputs with valid information,
// then a turn, then the plain layouts. A turn is therefore ignored on a head with three
// partitions. Layouts that aren't turned pass on the parameter of the last mode set, turned ones
// their turn bits.
Layout CDisplayConfigType1::ChooseLayout(CDisplayHead* onHead, CPdev* pdev) {
  const DesktopParameters& asked = onHead->parameters.desktop;
  const uint32_t plain = onHead->parameters.modeSet.readParameter;
  if (onHead->isPartitioned && onHead->partitions >= 3) return {kLayoutOfBoard, plain};

  const COutputInformation information(pdev, onHead->headIndex);
  if (information && information->isValid) {
    if (!IsRotated(asked.rotation)) return {kLayoutDescribed, plain};
    return {kLayoutDescribedTurned, kOneColumn | TurnOf(asked.rotation)};
  }
  if (IsRotated(asked.rotation)) {
    LayoutKey key = kLayoutTurned;
    // Variant 2 has a turned layout with and without partitions, variant 1 just with them. Other
    // combinations keep kLayoutTurned.
    if (asked.variant == 2) key = onHead->isPartitioned ? kLayoutTurnedPart2 : kLayoutTurned2;
    else if (asked.variant == 1 && onHead->isPartitioned) key = kLayoutTurnedPart1;
    return {key, TurnOf(asked.rotation)};
  }
  if (!onHead->isPartitioned && asked.variant == 2) return {kLayoutPlain2, plain};
  return {HasBoardLayout(onHead->adapter->shared) ? kLayoutOfBoard : kLayoutPlain, plain};
}

// Of a turned desktop's kinds of mode only the first that is turned counts.
void CDisplayConfigType1::AdjustBlock(CDisplayHead* onHead) {
  if (!onHead->switchDone || !IsRotated(onHead->parameters.desktop.rotation)) return;
  if (readKey == kLayoutDescribedTurned) return;
  // A kind of 0 ends the list. If no turned kind comes before it, the block stays as it was read.
  for (uint32_t i = 0; i < kConfigTables && block.kinds[i].kind; ++i) {
    if (block.kinds[i].kind != kModeTurned && block.kinds[i].kind != kModeTurned2) continue;
    // Kinds and tables are parallel arrays, so both entries move together. Clearing kinds[1] then
    // ends the list after the first entry: kinds {plain, kModeTurned, x} become {kModeTurned, 0,
    // x}, and x is no longer reached.
    block.kinds[0] = block.kinds[i];
    block.tables[0] = block.tables[i];
    block.kinds[1] = {};
    return;
  }
}

void CDisplayConfigType1::ChooseMode(CDisplayHead* onHead, ModeRecord* asked) {
  const uint32_t rotation = onHead->parameters.desktop.rotation;
  const uint32_t kind = onHead->currentMode.kind;
  uint32_t shape = kind >= kModeFirstGrid && kind <= kModeLastGrid ? kShapeGrid : kShapePlain;
  // The turned shapes follow their base shape by number of quarter turns, so a grid turned by 2 is
  // kShapeGrid + 2.
  if (IsRotated(rotation)) shape += rotation;
  if (LayoutTransform(shape, onHead->currentMode, asked)) onHead->changeFlags |= kTransformChanges;
}

// ---- An arrangement of outputs --------------------------------------------------------------------------------------

class CDisplayConfigType10 final : public CDesktopConfig {
 public:
  explicit CDisplayConfigType10(CDisplayHead* head)
      : CDesktopConfig(kConfigArrangement, head, kConfigStateStored, false) {}
  uint32_t ConfigRotation(uint32_t onHead) override;
  BOOL ProgramScaler(CBackEndScaler* scaler) override;

 private:
  Layout ChooseLayout(CDisplayHead* onHead, CPdev* pdev) override;
  void ChooseMode(CDisplayHead*, ModeRecord*) override {}  // the mode that is there
};

// Mirrored, where the outputs of that head have a surface of their own.
uint32_t CDisplayConfigType10::ConfigRotation(uint32_t onHead) {
  // The result is 4 for kTransformFlipX, which is tested first, and 5 for kTransformFlipY. Both
  // lie outside the 1 to 3 of the quarter turns. A head other than the mirrored surface's gets the
  // ordinary rotation.
  const CDisplaySurfaceSlot* slot = DisplayPlanSlotByKind(&plan, kSurfaceMirrored);
  const CPdev* pdev = DisplayHeadPdev(head);
  if (!slot || slot->descriptor.head != onHead || !pdev) return rotation;
  // As the picture is, whatever the next one will be.
  return pdev->transform.flags & kTransformFlipX ? 4 : pdev->transform.flags & kTransformFlipY ? 5 : rotation;
}

Layout CDisplayConfigType10::ChooseLayout(CDisplayHead* onHead, CPdev*) {
  const ArrangementParameters& asked = onHead->parameters.arrangement;
  // An arrangement that is being restored takes precedence over the parameters, and a reflection
  // over isSecond and word.
  if (onHead->restore.type == kConfigArrangement) return {kLayoutArrangedAgain, 0};
  if (asked.reflection == 1) return {kLayoutReflectedX, 0};
  if (asked.reflection == 2) return {kLayoutReflectedY, 0};
  if (asked.isSecond) return {asked.word ? kLayoutArranged2Word : kLayoutArranged2, 0};
  return {asked.word ? kLayoutArranged1Word : kLayoutArranged1, 0};
}

// Without a selected output both factors are 1, so the zoom is set in that case too.
void SetOutputZoom(const CDisplayConfig* config, CBackEndScaler* scaler) {
  uint32_t factors[2];
  DisplayConfigOutputScale(config, DispCfgHeadIndex(config), factors);
  ScalerSetZoom(scaler, factors[0], factors[1]);
}

BOOL CDisplayConfigType10::ProgramScaler(CBackEndScaler* scaler) {
  SetOutputZoom(this, scaler);
  return CDisplayConfig::ProgramScaler(scaler);
}

// ---- A desktop that is twice as wide or high ------------------------------------------------------------------------

class CDisplayConfigType11 final : public CDesktopConfig {
 public:
  explicit CDisplayConfigType11(CDisplayHead* head)
      : CDesktopConfig(kConfigWide, head, kConfigStateStored, true), parameters_(head->parameters.wide) {}
  BOOL ProgramScaler(CBackEndScaler* scaler) override;

 private:
  Layout ChooseLayout(CDisplayHead* onHead, CPdev* pdev) override;
  void AdjustBlock(CDisplayHead* onHead) override { if (onHead->isPartitioned) block.isPartitioned = 1; }
  void ChooseMode(CDisplayHead* onHead, ModeRecord* asked) override;
  uint32_t Shape() const;

  // A copy, refreshed by each ChooseLayout. ProgramScaler thus works with the shape that was set
  // up, even if the head's parameters have changed since.
  WideParameters parameters_;
};

Layout CDisplayConfigType11::ChooseLayout(CDisplayHead* onHead, CPdev*) {
  parameters_ = onHead->parameters.wide;
  // The names bind by position, so they depend on the order of the members of WideParameters. They
  // refer to parameters_ and therefore see the copy made just above.
  const auto& [isSideBySide, kind, rotation, turn] = parameters_;
  if (kind == 1) return {kLayoutWide1, 0};
  if (kind == 2) return {kLayoutWide2, 0};
  if (!IsRotated(rotation)) return isSideBySide ? Layout{kLayoutGrid2x1, 0} : Layout{kLayoutGrid1x2, kOneColumn};
  // One above the other, turned outputs form one column. Side by side it takes two columns if they
  // turn together, but one if each turns by itself: rotation 1 gives kTwoColumns | kOneQuarter or
  // kOneColumn | kOneQuarter.
  if (!isSideBySide) return {kLayoutWideTurned, kOneColumn | TurnOf(rotation)};
  if (turn == kTurnsEach) return {kLayoutWideTurnedEach, kOneColumn | TurnOf(rotation)};
  return {kLayoutWideTurned, kTwoColumns | TurnOf(rotation)};
}

// Outputs that are turned where they stand make a desktop that is wide, those that are turned together one that is
// high.
uint32_t CDisplayConfigType11::Shape() const {
  const auto& [isSideBySide, kind, rotation, turn] = parameters_;
  if (!IsRotated(rotation)) return isSideBySide ? kShapeSideBySide : kShapeStacked;
  // A half turn doesn't swap width and height, so rotation 2 is left out. Side by side with
  // kTurnsEach, rotation 1 gives kShapeStackedTurned + 1, but rotation 2 gives
  // kShapeSideBySideTurned + 2.
  const bool staysWide = turn == kTurnsEach && rotation != 2;
  return (isSideBySide && !staysWide ? kShapeSideBySideTurned : kShapeStackedTurned) + rotation;
}

void CDisplayConfigType11::ChooseMode(CDisplayHead* onHead, ModeRecord* asked) {
  // If the head has this arrangement already, turned or not, the last mode set fits and must not
  // be doubled again.
  const bool isThere = parameters_.isSideBySide
                           ? DisplayHeadOffersKind(onHead, kModeSideBySide) ||
                                 DisplayHeadOffersKind(onHead, kModeSideBySideTurned) || HasGrid(onHead, 2, 1)
                           : DisplayHeadOffersKind(onHead, kModeStacked) ||
                                 DisplayHeadOffersKind(onHead, kModeStackedTurned) || HasGrid(onHead, 1, 2);
  if (isThere) return;
  if (LayoutTransform(Shape(), onHead->currentMode, asked)) onHead->changeFlags |= kTransformChanges;
}

BOOL CDisplayConfigType11::ProgramScaler(CBackEndScaler* scaler) {
  SetOutputZoom(this, scaler);
  ModeRecord source = {};
  LayoutTransform(Shape(), head->currentMode, &source);
  // The source covers the whole transformed desktop. It comes from the same Shape as the mode in
  // ChooseMode, so a change to one affects both.
  ScalerSetSource(scaler, {0, 0, static_cast<LONG>(source.width), static_cast<LONG>(source.height)});
  return CDisplayConfig::ProgramScaler(scaler);
}

// ---- A desktop over a grid of outputs -------------------------------------------------------------------------------

class CDisplayConfigType16 final : public CDesktopConfig {
 public:
  explicit CDisplayConfigType16(CDisplayHead* head) : CDesktopConfig(kConfigGrid, head, kConfigStateStored, false) {}

 private:
  Layout ChooseLayout(CDisplayHead* onHead, CPdev* pdev) override;
  void ChooseMode(CDisplayHead* onHead, ModeRecord* asked) override;
};

Layout CDisplayConfigType16::ChooseLayout(CDisplayHead* onHead, CPdev*) {
  struct Row { uint32_t columns, rows, key; };
  static constexpr Row kGrids[] = {{2, 1, kLayoutGrid2x1}, {1, 2, kLayoutGrid1x2}, {3, 1, kLayoutGrid3x1},
                                   {1, 3, kLayoutGrid1x3}, {4, 1, kLayoutGrid4x1}, {1, 4, kLayoutGrid1x4},
                                   {2, 2, kLayoutGrid2x2}};
  const GridParameters& asked = onHead->parameters.grid;
  // A grid that is not in the table, such as 2 by 3, gets the plain layout.
  for (const Row& grid : kGrids)
    if (grid.columns == asked.columns && grid.rows == asked.rows) return {grid.key, 0};
  return {kLayoutPlain, 0};
}

void CDisplayConfigType16::ChooseMode(CDisplayHead* onHead, ModeRecord* asked) {
  const GridParameters& grid = onHead->parameters.grid;
  if (HasGrid(onHead, grid.columns, grid.rows)) return;
  const ModeRecord& current = onHead->currentMode;
  // Undoes the present grid before applying the new one. A current mode of 3840x1080 over 2
  // columns and 1 row has cells of 1920x1080, so a grid of 2 by 2 asks for 3840x2160.
  const SIZEL cell = ModeCellSize(current);
  asked->width = cell.cx * grid.columns;
  asked->height = cell.cy * grid.rows;
  asked->bitsPerPixel = current.bitsPerPixel;
  onHead->changeFlags |= kChangeSize | kChangeLayout;
}

}  // namespace

// The caller owns the result, which is null for a type that isn't a desktop. The head must be
// there already: the wide type copies its parameters while being constructed.
CDisplayConfig* DesktopConfigNew(uint32_t type, CDisplayHead* head) {
  switch (type) {
    case kConfigDesktop: return new CDisplayConfigType1(head);
    case kConfigArrangement: return new CDisplayConfigType10(head);
    case kConfigWide: return new CDisplayConfigType11(head);
    case kConfigGrid: return new CDisplayConfigType16(head);
    default: return nullptr;
  }
}
