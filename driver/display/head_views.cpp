/*
 * Works out which device's pointer shows on each output of a configuration, and passes the
 * rectangle, origin, scale, rotation, clip and colours to it through CHeadPointers. Applying a
 * configuration first checks whether it can have views and learns the colours if they aren't known
 * yet. Then each used view gets an owner, its geometry, the attachment and the settings, in this
 * order. The results stay in the HeadView, where zooming, a new rectangle and colour notifications
 * find them later. While the owner is kNobody, those later calls reach no pointer.
 */
#include "driver/display/head_views.h"

#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/vectors.h"
#include "driver/display/colour_adjust.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/display_head.h"
#include "driver/display/head_table.h"
#include "driver/display/scaler.h"

namespace {

// The three inputs' weights for each colour difference add up to 0, as in -0.148 - 0.291 + 0.439.
// Equal inputs therefore give no difference and land on the offset of 128.
constexpr PointerColours kNeutral = {{0.257f, -0.148f, 0.439f, 0.504f, -0.291f, -0.368f, 0.098f, 0.439f, -0.071f},
                                     {16, 128, 128}};

bool UsesView(const CDisplayConfig* config, uint32_t view) {
  return config->mode.outputMask & kMaskOutputRecord[view];
}

CHeadPointers* PointersOf(CAdapter* adapter, uint32_t head) {
  // Null stands both for a view without an owner and for a head without a device, so callers need
  // a single test.
  CPdev* pdev = head == HeadView::kNobody ? nullptr : FindPdevByHead(adapter, head);
  return pdev ? pdev->headPointers : nullptr;
}

// ---- Colours --------------------------------------------------------------------------------------------------------

// Contrast scales luminance; saturation scales the colour differences, and hue turns them.
void AdjustColours(const ColorAdjustBlock& adjustment, PointerColours* colours) {
  // 10000 stands for a factor of 1, and the hue is in degrees. The calculation starts from
  // kNeutral and not from the current colours, so repeated changes don't add up.
  const float contrast = adjustment.contrast / 10000.f, saturation = adjustment.saturation / 10000.f;
  float sine, cosine;
  SineAndCosine(adjustment.hue / 180.0 * 3.1415927, &sine, &cosine);
  for (uint32_t input = 0; input < 3; ++input) {
    const float* from = &kNeutral.matrix[3 * input];
    float* to = &colours->matrix[3 * input];
    to[0] = contrast * from[0];
    to[1] = saturation * (cosine * from[1] + sine * from[2]);
    to[2] = saturation * (cosine * from[2] - sine * from[1]);
  }
  // The 16 of the neutral offset cancels out, and brightness alone sets the result: 750 gives 16
  // again, and 0 gives 0. The other two offsets keep what the constructor put there.
  colours->offset[0] = kNeutral.offset[0] + (adjustment.brightness * (213.33334f / 10000) - 16);
}

void OnColoursChanged(uint32_t, const void* data, void* context) {
  auto* view = static_cast<HeadView*>(context);
  // The device is needed only for its floating-point save area, so either of the first two heads
  // will do. It needn't be the one whose pointer shows here.
  CPdev* pdev = FindPdevByHead(view->adapter, 0);
  if (!pdev) pdev = FindPdevByHead(view->adapter, 1);
  if (!pdev) return;
  {
    CFpuGuard floats(&pdev->fpuArea);
    AdjustColours(*static_cast<const ColorAdjustBlock*>(data), &view->colours);
  }
  // The colours are stored even when nothing shows them now, because ApplyView sends the stored
  // ones once the view uses them.
  CHeadPointers* pointers = PointersOf(view->adapter, view->owner);
  if (pointers && view->usesColours) pointers->PointerSetHeadColorMatrix(view->index, &view->colours);
}

// There is no device to ask when the views are made.
void LearnColours(CHeadViewSet* set) {
  if (set->knowsColours) return;
  CPdev* pdev = FindPdevByHead(set->adapter, 0);
  if (!pdev) pdev = FindPdevByHead(set->adapter, 1);
  ColorAdjustBlock adjustment;
  // Without a device or an answer the flag stays FALSE, and the next configuration to be applied
  // tries again.
  if (!pdev || !ColorAdjustGet(pdev, kColoursOfTelevision, &adjustment)) return;
  for (HeadView& view : set->views) OnColoursChanged(0, &adjustment, &view);
  set->knowsColours = TRUE;
}

// ---- Which configurations have views --------------------------------------------------------------------------------

bool HasCrossingOutputs(CHeadTable* table, uint32_t head) {
  RECTL rects[kOutputs];
  for (uint32_t i = 0; i < kOutputs; ++i) {
    // An output that isn't on this head gets an empty rectangle, which crosses nothing.
    if (!HeadOutputRect(table, i, head, &rects[i])) rects[i] = {};
    for (uint32_t k = 0; k < i; ++k) {
      // The intersection is written into its first argument, so it works on a copy and rects[i]
      // stays whole for the next comparison.
      RECTL common = rects[i];
      if (RectIntersectWith(&common, rects[k])) return true;
    }
  }
  return false;
}

bool UsesHeadViews(const CHeadViewSet* set, const CDisplayConfig* config) {
  const uint32_t pointerMode = HeadViewPointerMode(config);
  // Mode 2 rules views out altogether, and mode 1 only for configurations with one of the border
  // bits.
  if (pointerMode == 2 || (pointerMode == 1 && config->mode.outputMask & (kMaskBorders | kMaskBorders2))) return false;
  CHeadTable* table = set->adapter->headTable;
  uint32_t third;
  switch (config->type) {
    case kConfigDefaultModes:
    case kConfigColourBars: return false;
    case kConfigPartnerView: {
      // Pointers have the places and colours of their own output, which a view of other pixels doesn't share.
      const CPdev* followed = FindPdevByHead(set->adapter, config->head->parameters.partnerView.followedHead);
      // Asking for output number 2, counted from 0, finds out whether the board has a third active
      // output. A partner view gets pointers only with two at most.
      return followed && !followed->transform.active && followed->bitsPerPixel != 8 &&
             !OutputEnumerate(table, 2, &third);
    }
    case kConfigGrid: return !HasCrossingOutputs(table, config->head->headIndex);
    default: return true;
  }
}

// ---- Views ----------------------------------------------------------------------------------------------------------

// What goes through the scaler is placed by it. A head that shows a view has none for its own desktop.
bool ComputeScaledView(HeadView* view, const CDisplayConfig* config, const RECTL& whole) {
  CDisplayHead* head = config->head;
  const bool isForView = DisplayHasView(head->adapter->displayConfigs, head);
  SIZEL desktop;
  // A partner view needs a head that shows a view, and other configurations need one that doesn't.
  // In the remaining cases the scaler's rectangles aren't about this configuration's desktop.
  if (isForView != (config->type == kConfigPartnerView) || !head->scaler ||
      !HeadScalerRects(head->scaler, &view->source, &view->view, &desktop)) {
    return false;
  }
  view->size = {RectWidth(view->view), RectHeight(view->view)};
  view->isClipped = RectNotEqual(view->source, whole);
  view->usesColours = (config->mode.outputMask & (kMaskBorders | kMaskBorders2)) != 0;
  return true;
}

bool ComputeView(HeadView* view, CDisplayConfig* config) {
  const ModeRecord& mode = config->mode;
  const OutputRecord& output = config->outputs[view->index];
  const RECTL whole = {0, 0, static_cast<LONG>(output.width), static_cast<LONG>(output.height)};
  view->controlBit = output.flags & kOutputPaired;
  // The scaler comes first because its rectangles replace the plain geometry below. If it has
  // none, a partner view has nothing else to go by.
  if (ComputeScaledView(view, config, whole)) return true;
  if (config->type == kConfigPartnerView) return false;  // it ends

  const SIZEL cell = ModeCellSize(mode, IsSideways(mode.rotation));
  view->source = whole;
  // The picture may be smaller than the output: a cell of 1024 x 768 on an output of 1280 x 1024
  // gives a source of 1024 x 768, and the pointer is clipped to it.
  RectIntersectWith(&view->source, {0, 0, cell.cx, cell.cy});
  view->isClipped = RectNotEqual(view->source, whole);
  view->size = {RectWidth(view->source), RectHeight(view->source)};
  SwapExtentsForRotation(&view->size, config->ConfigRotation(view->index));
  view->usesColours = FALSE;

  CHeadTable* table = config->head->adapter->headTable;
  if (HeadViewOutputRect(table, view->index, config->head->headIndex, &view->view)) return true;
  // The output with this view's number isn't on the head, so the pointer is made visible in the
  // area that encloses the parts of all outputs that are. Without such an output there is no view.
  bool isShown = false;
  for (uint32_t i = 0; i < kOutputs; ++i) {
    RECTL rect;
    if (!HeadViewOutputRect(table, i, config->head->headIndex, &rect)) continue;
    if (isShown) RectUnion(&view->view, rect);
    else view->view = rect;
    isShown = true;
  }
  return isShown;
}

void DetachView(CHeadViewSet* set, HeadView* view) {
  // Both devices are told, whatever owner is on record. Clearing the owner keeps later zooms and
  // colour changes from reaching a pointer that no longer has this head.
  for (uint32_t head = 0; head < 2; ++head)
    if (CHeadPointers* pointers = PointersOf(set->adapter, head)) pointers->PointerDetachHead(view->index);
  view->owner = HeadView::kNobody;
}

// The pointer belongs to the desktop that is shown. Its device has to have one on its own outputs, too: else the
// graphics engine draws it, and it is a part of the picture.
uint32_t OwnerOf(const CHeadViewSet* set, const HeadView* view, const CDisplayConfig* config) {
  if (config->type != kConfigPartnerView) return config->head->headIndex;
  const uint32_t followed = config->head->parameters.partnerView.followedHead;
  // A partner view therefore depends on another view having been applied already for the followed
  // head. Otherwise it gets no owner, and ApplyView answers FALSE.
  for (const HeadView& other : set->views)
    if (&other != view && other.owner == followed) return followed;
  return HeadView::kNobody;
}

BOOL ApplyView(CHeadViewSet* set, HeadView* view, CDisplayConfig* config, bool detachFirst) {
  if (detachFirst) DetachView(set, view);
  const uint32_t head = view->index, owner = OwnerOf(set, view, config);
  CHeadPointers* pointers = PointersOf(set->adapter, owner);
  // Attaching comes last, so a view without usable geometry never takes the head. The owner is
  // recorded only once the pointer has accepted it.
  if (!pointers || !ComputeView(view, config) || !pointers->PointerAttachHead(head)) return FALSE;
  view->owner = owner;

  const uint32_t rotation = config->ConfigRotation(head);
  const RECTL& source = view->source;
  // The source is measured on the output and `size` in the desktop, so a turned output needs its
  // sides swapped before they are compared. An unscaled view then has equal pairs, while a desktop
  // part of 800 x 600 shown at 1600 x 1200 gives a factor of 2.
  SIZEL extent = {RectWidth(source), RectHeight(source)};
  SwapExtentsForRotation(&extent, rotation);
  pointers->PointerSetHeadRect(head, view->view);
  pointers->PointerSetHeadOrigin(head, source.left, source.top);
  pointers->PointerSetHeadScale(head, view->size.cx, extent.cx, view->size.cy, extent.cy);
  pointers->PointerSetHeadRotation(head, rotation);
  pointers->PointerSetHeadClip(head, view->isClipped ? &source : nullptr);
  pointers->PointerSetHeadColorMatrix(head, view->usesColours ? &view->colours : nullptr);
  pointers->PointerSetHeadControlBit(head, view->controlBit);
  return TRUE;
}

BOOL ApplyViews(CHeadViewSet* set, CDisplayConfig* config, bool detachFirst) {
  if (!UsesHeadViews(set, config)) {
    // This also happens when reapplying, since views that an earlier configuration left on these
    // outputs would no longer fit.
    HeadViewsDetach(set, config);
    return FALSE;
  }
  LearnColours(set);
  for (HeadView& view : set->views)
    if (UsesView(config, view.index) && !ApplyView(set, &view, config, detachFirst)) return FALSE;
  return TRUE;
}

}  // namespace

CHeadViewSet::CHeadViewSet(CAdapter* adapter, CNotifyList* const (&lists)[4]) : adapter(adapter) {
  for (uint32_t i = 0; i < std::size(views); ++i) {
    this->lists[i] = lists[i];
    views[i].index = i;
    views[i].adapter = adapter;
    views[i].colours = kNeutral;
  }
  for (CNotifyList* list : lists) {
    if (!list) continue;
    // The address of the view is the context of the notification, so the set has to stay where it
    // is until the destructor unregisters the same pairs.
    for (HeadView& view : views) NotifyRegister(list, ColorAdjustEvent(kColoursOfTelevision), OnColoursChanged, &view);
  }
}

CHeadViewSet::~CHeadViewSet() {
  for (CNotifyList* list : lists) {
    if (!list) continue;
    for (HeadView& view : views)
      NotifyUnregister(list, ColorAdjustEvent(kColoursOfTelevision), OnColoursChanged, &view);
  }
}

BOOL HeadViewsApply(CHeadViewSet* set, CDisplayConfig* config) { return ApplyViews(set, config, true); }
BOOL HeadViewsReapply(CHeadViewSet* set, CDisplayConfig* config) { return ApplyViews(set, config, false); }

void HeadViewsDetach(CHeadViewSet* set, CDisplayConfig* config) {
  for (HeadView& view : set->views)
    if (UsesView(config, view.index)) DetachView(set, &view);
}

void HeadViewSetRect(CHeadViewSet* set, CDisplayConfig* config, uint32_t head, const RECTL& rect) {
  if (head >= std::size(set->views) || !UsesView(config, head)) return;
  HeadView& view = set->views[head];
  // The rectangle is kept even without an owner, but the next ComputeView that succeeds replaces
  // it.
  view.view = rect;
  if (CHeadPointers* pointers = PointersOf(set->adapter, view.owner)) pointers->PointerSetHeadRect(head, rect);
}

BOOL HeadViewZoom(CHeadViewSet* set, CDisplayConfig* config, uint32_t factor, uint32_t head) {
  // 0x20004 means 2 across and 4 down. With an empty high half, as in 4, the low half counts for
  // both.
  const uint32_t y = factor & 0xFFFF, x = factor >> 16 ? factor >> 16 : y;
  auto isFactor = [](uint32_t f) { return f == 1 || f == 2 || f == 4; };
  if (!isFactor(x) || !isFactor(y) || head >= std::size(set->views)) return FALSE;
  HeadView& view = set->views[head];
  CHeadPointers* pointers = PointersOf(set->adapter, view.owner);
  if (!pointers || !UsesView(config, head)) return TRUE;  // nothing to place

  const RECTL& source = view.source;
  const int32_t width = RectWidth(source), height = RectHeight(source);
  // The calculation starts from the stored source, which isn't changed, so zooming by 2 and then
  // by 4 ends at 4 and not at 8.
  pointers->PointerSetHeadScale(head, width, width * x, height, height * y);
  const RECTL clip = {static_cast<LONG>(source.left * x), static_cast<LONG>(source.top * y),
                      static_cast<LONG>(source.right * x), static_cast<LONG>(source.bottom * y)};
  // The clip has to grow with the picture: a source of 1024 x 768 at factor 2 is clipped to 2048 x
  // 1536.
  if (view.isClipped) pointers->PointerSetHeadClip(head, &clip);
  return TRUE;
}

uint32_t HeadViewPointerMode(const CDisplayConfig* config) {
  CPdev* pdev = DisplayHeadPdev(config->head);
  const uint32_t mode = pdev ? MiniportGetParam(pdev, kParameterPointerMode) : 0;
  // Unknown values, like a missing device, count as mode 0, which rules out no views.
  return mode <= 2 ? mode : 0;
}

BOOL HeadViewOutputRect(CHeadTable* table, uint32_t output, uint32_t head, RECTL* rect) {
  POINTL cell;
  // IsOutputOnHead has to come first, because it selects the head's outputs that OutputSlotCell
  // reads.
  if (!IsOutputOnHead(table, output, head) || !OutputSlotCell(table, output, &cell) ||
      !HeadOutputRect(table, output, head, rect)) {
    return FALSE;
  }
  const ModeRecord& mode = table->heads[head].mode;
  // Each gap before the output's column moves it to the left. With columns of 1280 and gaps of 40
  // and 60, column 2 starts at 2560 - 100 = 2460. Four columns have three gaps, hence the limit.
  for (int32_t i = 0; i < cell.x && i < 3; ++i) RectOffset(rect, -static_cast<int32_t>(mode.columnGaps[i]), 0);
  if (mode.columns == 2 && mode.rows == 2 && cell.y == 1) RectOffset(rect, 0, -static_cast<int32_t>(mode.rowGap));
  return TRUE;
}
