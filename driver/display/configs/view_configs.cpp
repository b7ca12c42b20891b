// Configurations that show a part of a desktop, which follows the pointer.
#include <iterator>

#include "driver/core/geometry.h"
#include "driver/core/requests.h"
#include "driver/core/shared_blocks.h"
#include "driver/display/configs/config_manager.h"
#include "driver/display/configs/config_types.h"
#include "driver/display/head_table.h"
#include "driver/display/head_views.h"
#include "driver/display/mode_match.h"
#include "driver/display/pan_viewport.h"
#include "driver/display/scaler.h"

namespace {

// ---- A part of the desktop, enlarged --------------------------------------------------------------------------------

bool IsZoomFactor(uint32_t factor) { return factor == 1 || factor == 2 || factor == 4; }

// Shows a half or a quarter of the desktop's width and height, or the whole at factor 1. SetFactor
// settles the size with the miniport, viewport_ decides the position, and ShowView passes the
// result to the output, the scaler, the views and the listeners. StartStop runs at a change of
// mode and takes over the new desktop before it does the same.
class CDisplayConfigType2 final : public CDisplayConfig {
 public:
  CDisplayConfigType2(CDisplayHead* head, CHeadViewSet* views);

  BOOL ApplyRequest(const void* parameters) override;
  void PointerMoved(int32_t x, int32_t y) override;
  BOOL StartStop(CDisplayHead* onHead, BOOL start) override;
  void AfterViews() override;

 private:
  BOOL SetFactor(uint32_t factor, bool isNewMode);
  void ShowView();
  void PlanSurfaces(CPdev* pdev);

  CHeadViewSet* views_;
  // factor_ is what the miniport last accepted, toldFactor_ what ShowView last reported. Their
  // difference separates a change of zoom from a mere move.
  uint32_t factor_ = 1, toldFactor_ = 1;
  // Must stay declared before viewport_, whose initializer reads it.
  SIZEL desktop_;
  CPanViewportOrigin viewport_;
};

CDisplayConfigType2::CDisplayConfigType2(CDisplayHead* head, CHeadViewSet* views)
    : CDisplayConfig(kConfigZoom, head),
      views_(views),
      desktop_(ModeCellSize(head->currentMode)),
      viewport_(DisplayHeadShownOutput(head)->viewStepX, DisplayHeadShownOutput(head)->viewStepY,
                {0, 0, desktop_.cx, desktop_.cy}, {0, 0, desktop_.cx, desktop_.cy}) {
  kind = kListAdditive;
  flags |= kConfigStartsItself | kConfigFollowsOutputs;
}

// The view's size has to be one that the output can scale from. With each mode the miniport goes back to 1.
BOOL CDisplayConfigType2::SetFactor(uint32_t factor, bool isNewMode) {
  // Also keeps a factor of 0 away from the divisions below.
  if (!IsZoomFactor(factor)) return FALSE;
  const int32_t width = desktop_.cx / static_cast<int32_t>(factor), height = desktop_.cy / static_cast<int32_t>(factor);
  if (width <= 0 || height <= 0) return FALSE;
  HANDLE* const miniport = HeadHandleForIndex(head->adapter, head->headIndex);
  uint32_t isDone = 0;
  if (factor != factor_) {
    // The miniport is asked about whole steps: a width of 1366 at factor 4 is 341, which a step of
    // 8 makes 344. The viewport itself keeps 341.
    auto roundUp = [](int32_t value, int32_t step) { return static_cast<uint32_t>((value + step - 1) / step * step); };
    const ViewSizeRequest request = {head->headIndex, roundUp(width, viewport_.stepX),
                                     roundUp(height, viewport_.stepY)};
    if (!MiniportRequest232184(miniport, &request, &isDone) || !isDone) return FALSE;
  }
  // In a new mode the factor is sent even when it equals factor_, because the miniport has dropped
  // it in the meantime.
  if (factor != factor_ || isNewMode) {
    const ZoomRequest request = {head->headIndex, factor};
    if (!MiniportRequest232180(miniport, &request, &isDone) || !isDone) return FALSE;
  }
  // Reached only when the miniport has agreed to everything, so after a refusal viewport_ and
  // factor_ still describe the old zoom.
  viewport_.Resize(width, height);
  factor_ = factor;
  return TRUE;
}

BOOL CDisplayConfigType2::ApplyRequest(const void* parameters) {
  const ZoomParameters asked = *static_cast<const ZoomParameters*>(parameters);
  if (!SetFactor(asked.factor, false)) return FALSE;
  // A centred request overrides the pan mode it carries, but the view is placed round the pointer
  // only if that mode is kPanCentred.
  viewport_.PanSetMode(asked.centred ? uint32_t{kPanReport} : asked.panMode);
  if (asked.panMode == kPanCentred) viewport_.CentreOnPoint(head->pointer.x, head->pointer.y);
  // Stored only after SetFactor has accepted the factor, so a refused request leaves the head's
  // record as it was.
  head->parameters.zoom = asked;
  ShowView();
  return TRUE;
}

void CDisplayConfigType2::PointerMoved(int32_t x, int32_t y) {
  if (viewport_.FollowPoint(x, y)) ShowView();
}

// The order matters: the position goes out first, then the scaler and views that depend on it,
// then the event. toldFactor_ is updated last because the tests before it need the old value.
void CDisplayConfigType2::ShowView() {
  OutputRecord* output = DisplayHeadShownOutput(head);
  output->viewX = viewport_.lastOrigin.x;
  output->viewY = viewport_.lastOrigin.y;
  for (OutputRecord& pipe :
       head->adapter->headTable->heads[head->headIndex].pipes) {  // the miniport moves what they show
    pipe.viewX = output->viewX;
    pipe.viewY = output->viewY;
  }
  // The scaler may be that of a view.
  if (head->scaler && !DisplayHasView(head->adapter->displayConfigs, head))
    ScalerSetSource(head->scaler, viewport_.view);
  // A move without a scaler leaves the views as they are; only their rectangles need the
  // correction that AfterViews makes.
  if (head->scaler || factor_ != toldFactor_) HeadViewsReapply(views_, this);
  AfterViews();

  const RECTL whole = {0, 0, desktop_.cx, desktop_.cy};
  // Going from factor 1 to 2 sends kEventZoomed, each later move kEventZoomMoved, and the return
  // to 1 kEventZoomEnded. Staying at 1 sends nothing.
  if (factor_ != 1)
    DisplayConfigNotify(this, factor_ == toldFactor_ ? kEventZoomMoved : kEventZoomed, &viewport_.view, &whole);
  else if (toldFactor_ != 1) DisplayConfigNotify(this, kEventZoomEnded, nullptr, nullptr);
  toldFactor_ = factor_;
}

// The views were placed for the whole desktop.
void CDisplayConfigType2::AfterViews() {
  if (factor_ == 1) return;
  const RECTL part = RotateRect(viewport_.view, desktop_, mode.rotation);
  for (const HeadView& view : views_->views) {
    HeadViewSetRect(views_, this, view.index, part);
    HeadViewZoom(views_, this, factor_, view.index);
  }
}

// What the scaler reads.
void CDisplayConfigType2::PlanSurfaces(CPdev* pdev) {
  // Empties the slots and counts the pools afresh, so surfaces of an earlier mode don't take up
  // room.
  DisplayPlanInit(&plan, pdev->chipWord, pdev->adapter->memoryPlan, block.usesSecondPool);
  const uint32_t depth = mode.outputMask & kMaskDeepColour ? uint32_t{kDepthDeepColour} : mode.bitsPerPixel;
  // The results aren't looked at: a surface that finds no room is left out of the plan, and the
  // start goes on.
  DisplayPlanAddSlot(&plan, desktop_.cx, desktop_.cy, depth, nullptr, head->headIndex, kSurfaceScalerSource);
  DisplayPlanAddSlot(&plan, 256, 1, 32, nullptr, head->headIndex, kSurfaceScalerTable);
  DisplayPlanAddSlot(&plan, desktop_.cx, desktop_.cy, 32, nullptr, head->headIndex, kSurfaceScalerWork);
}

BOOL CDisplayConfigType2::StartStop(CDisplayHead* onHead, BOOL start) {
  CPdev* pdev = DisplayHeadPdev(onHead);
  if (!pdev) return FALSE;
  if (start && !IsZoomFactor(onHead->parameters.zoom.factor)) {  // what is shown stays
    // Puts the factor in effect back into the record, before anything of this object has changed.
    onHead->parameters.zoom.factor = factor_;
    return FALSE;
  }
  // A copy, because the failure path below overwrites the factor in the head's record.
  const ZoomParameters stored = onHead->parameters.zoom;
  // Stopping is a change to factor 1, so both directions share the code below.
  const uint32_t factor = start ? stored.factor : 1;

  mode = onHead->currentMode;
  block = onHead->currentBlock;
  MemCopyBytes(outputs, onHead->outputs, sizeof outputs);
  // The new desktop has to be in place before SetFactor, which divides it and resizes the viewport
  // within its bounds.
  desktop_ = ModeCellSize(mode);
  viewport_.SetBounds(desktop_.cx, desktop_.cy);
  if (start) PlanSurfaces(pdev);

  const BOOL isDone = SetFactor(factor, true);
  if (start && !isDone) {
    if (factor != 1) {
      onHead->parameters.zoom.factor = 1;
      // Falls back to the whole desktop. The recursion is one level deep, as this branch is closed
      // to a stop.
      StartStop(onHead, FALSE);
    }
    return FALSE;
  }
  // The factor is already set, so SetFactor sends no further request; this call restores the pan
  // mode and shows the view.
  if (start) return ApplyRequest(&stored);
  if (!isDone) {  // an output without its monitor refuses it, but the next mode shows the whole, and films follow
    viewport_.Resize(desktop_.cx, desktop_.cy);
    factor_ = 1;
  }
  ShowView();
  return TRUE;
}

// ---- A view of the partner's desktop --------------------------------------------------------------------------------

class CDisplayConfigType9 final : public CDisplayConfig {
 public:
  CDisplayConfigType9(CDisplayHead* head, CHeadViewSet* views);
  ~CDisplayConfigType9() override { delete viewport_; }
  // False when the followed head is missing or has no desktop yet. ViewConfigNew deletes such an
  // object, which is why the methods below use viewport_ without a test.
  BOOL HasView() const { return viewport_ != nullptr; }

  BOOL ApplyRequest(const void* parameters) override;
  BOOL SetNotifyList(CNotifyList* list) override;
  void PointerMoved(int32_t x, int32_t y) override;
  BOOL ModeSetup(CDisplayHead* onHead) override;
  BOOL ProgramScaler(CBackEndScaler* scaler) override;
  void AfterProgram() override { DisplayConfigNotify(this, kEventViewShown, &record_->view, nullptr); }
  void AfterStop() override {
    HeadViewsDetach(views_, this);
    DisplayConfigNotify(this, kEventViewStopped, nullptr, nullptr);
  }

 private:
  // Looked up at each use, so no pointer to the other head is held. Null if there is no manager,
  // the index is out of range or the entry is empty.
  CDisplayHead* Followed() const {
    CDisplayConfigManager* manager = head->adapter->displayConfigs;
    return manager && record_->followedHead < std::size(manager->heads) ? manager->heads[record_->followedHead]
                                                                        : nullptr;
  }
  void ShowView();

  CHeadViewSet* views_;
  // Points into the head's own parameters, so what is written here outlives this object. viewport_
  // works on the view in the same record, and a move is therefore visible there at once.
  PartnerViewParameters* record_;
  CPanViewportLinked* viewport_ = nullptr;
};

CDisplayConfigType9::CDisplayConfigType9(CDisplayHead* head, CHeadViewSet* views)
    : CDisplayConfig(kConfigPartnerView, head), views_(views), record_(&head->parameters.partnerView) {
  kind = kListExclusive;
  rotation = record_->rotation;
  CDisplayHead* followed = Followed();
  if (!followed || followed->modeRect.right <= 0 || followed->modeRect.bottom <= 0) return;
  // Never beyond the followed desktop, whatever was stored.
  RECTL bounds = followed->modeRect;
  RectIntersectWith(&bounds, record_->bounds);
  const OutputRecord* output = DisplayHeadShownOutput(followed);
  viewport_ = new CPanViewportLinked(output->viewStepX, output->viewStepY, &record_->view, bounds);
  if (viewport_) viewport_->PanSetMode(record_->panMode);
}

BOOL CDisplayConfigType9::SetNotifyList(CNotifyList* list) {
  // The events tell of the followed desktop, so they go to that device's listeners; the list
  // passed in serves only if there is no such device.
  CPdev* pdev = FindPdevByHead(head->adapter, record_->followedHead);
  return CDisplayConfig::SetNotifyList(pdev ? pdev->notifyList : list);
}

void CDisplayConfigType9::ShowView() {
  // Nothing is lost by leaving here: the record holds the new view, and ProgramScaler reads it
  // from there.
  if (waits) return;  // scaler and pointers belong to the desktop that is shown
  if (head->scaler) ScalerSetSource(head->scaler, record_->view);
  HeadViewsReapply(views_, this);
  DisplayConfigNotify(this, kEventViewMoved, &record_->view, nullptr);
}

void CDisplayConfigType9::PointerMoved(int32_t x, int32_t y) {
  if (viewport_->FollowPoint(x, y)) ShowView();
}

BOOL CDisplayConfigType9::ApplyRequest(const void* parameters) {
  const PartnerViewParameters asked = *static_cast<const PartnerViewParameters*>(parameters);
  // The viewport was bounded by the desktop of one head, so following another takes a new object.
  if (asked.followedHead != record_->followedHead) return FALSE;
  const RECTL& view = asked.view;
  // An empty or negative rectangle leaves the view alone, but the rest of the request still
  // applies.
  const bool isRect = view.left >= 0 && view.left < view.right && view.top >= 0 && view.top < view.bottom;
  if (isRect && RectNotEqual(view, record_->view)) {
    // Taken by value, since Resize and Move change the record itself.
    const RECTL before = record_->view;
    // If the new size is taken but the position refused, both are put back, so the view never ends
    // up half changed.
    if (viewport_->Resize(view.right - view.left, view.bottom - view.top) && !viewport_->Move(view.left, view.top)) {
      viewport_->Resize(before.right - before.left, before.bottom - before.top);
      viewport_->Move(before.left, before.top);
    }
    ShowView();
  }
  record_->panMode = asked.panMode;
  viewport_->PanSetMode(asked.panMode);
  record_->scalerOption = asked.scalerOption;
  if (head->scaler && !waits) ScalerSetGrey(head->scaler, asked.scalerOption & 1);
  // Mode and rotation aren't changed in place. FALSE says that the request differs in one of them,
  // though the view, pan mode and scaler option have already been taken over.
  return __builtin_memcmp(asked.mode, record_->mode, sizeof asked.mode) == 0 && asked.rotation == record_->rotation;
}

// A 4:3 mode of the output that is free for the view.
BOOL CDisplayConfigType9::ModeSetup(CDisplayHead* onHead) {
  CDisplayHead* followed = Followed();
  const LayoutKey key = record_->ownLayout ? kLayoutFollowOwn : kLayoutFollow;
  // The layout comes from the followed head's block, while the modes below are those of the head
  // that shows the view.
  if (!followed || !DisplayConfigReadBlock(this, followed, key, record_->ownLayout ? 1 : 0)) return FALSE;

  ModeRecord* modes;
  uint32_t count, index = 0;
  if (!DisplayConfigQueryModes(this, onHead, &modes, &count)) return FALSE;
  DisplayConfigFilterModes(this, onHead, modes, count, &count, kFilterValid);
  DisplayConfigFilterModes(this, onHead, modes, count, &count, kFilter4To3);
  ModeRecord asked = {};
  asked.width = record_->mode[0];
  asked.height = record_->mode[1];
  asked.bitsPerPixel = onHead->currentMode.bitsPerPixel;
  while (index < count && modes[index].bitsPerPixel != asked.bitsPerPixel) ++index;
  // Without a mode of the desktop's depth the first one left is the starting choice. A stored
  // size, if there is one, then looks for a better match.
  if (index == count) index = 0;
  if (asked.width) ModeMatch(modes, count, asked, kMatchSize | kMatchDepth, &index);
  // The test of count comes first, because index is 0 even for an empty list. The list is freed on
  // success and failure alike.
  const BOOL done = count && DisplayConfigModeRequest(this, onHead, modes[index], nullptr);
  DisplayConfigFree(modes);
  return done;
}

BOOL CDisplayConfigType9::ProgramScaler(CBackEndScaler* scaler) {
  ScalerSetSource(scaler, record_->view);
  ScalerSetGrey(scaler, record_->scalerOption & 1);
  const uint32_t followed = record_->followedHead;
  // Only heads 0 and 1 are passed on as the followed head; any other becomes -1.
  return SetScaler(scaler, DispCfgHeadIndex(this), followed < 2 ? static_cast<int32_t>(followed) : -1);
}

}  // namespace

// Any type other than kConfigZoom makes a partner view. The result is null if there is nothing to
// follow, so callers have to test it.
CDisplayConfig* ViewConfigNew(uint32_t type, CDisplayHead* head, CHeadViewSet* views) {
  if (type == kConfigZoom) return new CDisplayConfigType2(head, views);
  auto* config = new CDisplayConfigType9(head, views);
  if (config && config->HasView()) return config;
  delete config;
  return nullptr;
}
