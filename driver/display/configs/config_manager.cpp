/*
 * Switches configurations on and off for each head and has the miniport program them. SwitchOn and
 * SwitchOff choose objects from the head's lists, run ModeSetup and go on to DisplaySwitchLayer,
 * where one replaces another, or to DisplaySwitchBase, where the stored types come back. Program
 * gathers action bits, which DisplaySwitchPostActions carries out once the lists are up to date. A
 * failure with head->changeFlags set means that the change waits for the next mode set, so the
 * flags have to be cleared before a new request. On a trial head only the head's record changes.
 */
#include "driver/display/configs/config_manager.h"

#include <iterator>
#include <utility>

#include "driver/core/device_lock.h"
#include "driver/core/node_list.h"
#include "driver/core/requests.h"
#include "driver/display/configs/config_types.h"
#include "driver/display/display_change.h"
#include "driver/display/display_users.h"
#include "driver/display/flip_controller.h"
#include "driver/display/head_table.h"
#include "driver/display/head_views.h"
#include "driver/display/mode_match.h"
#include "driver/display/palette.h"
#include "driver/display/scaler.h"

namespace {

// These tell whether two output masks meet at all, whichever output, record or head it is.
constexpr uint32_t kAnyOutput = kMaskShownOn[0] | kMaskShownOn[1] | kMaskShownOn[2] | kMaskShownOn[3];
constexpr uint32_t kAnyOutputRecord =
    kMaskOutputRecord[0] | kMaskOutputRecord[1] | kMaskOutputRecord[2] | kMaskOutputRecord[3];
constexpr uint32_t kAnyHead = kMaskFollowsHead[0] | kMaskFollowsHead[1] | kMaskFollowsHead[2] | kMaskFollowsHead[3];

// The head must not be null; the public functions test that before they come here.
CConfigListSet* ListsOf(CDisplayConfigManager* manager, const CDisplayHead* head) {
  return manager->lists[head->headIndex];
}

CDisplayConfig* CurrentOf(CDisplayConfigManager* manager, const CDisplayHead* head) {
  return ConfigListCurrent(ListsOf(manager, head));
}

// The configuration or what is shown below it, while it waits for its mode.
CDisplayConfig* ShownFrom(CDisplayConfig* config) {
  while (config && config->waits) config = config->previous;
  // Null when everything down to the bottom of the stack waits. With a desktop below waiting
  // colour bars, the bars are passed over and the desktop is returned.
  return config;
}

CDisplayConfig* ShownOf(CDisplayConfigManager* manager, const CDisplayHead* head) {
  return ShownFrom(CurrentOf(manager, head));
}

constexpr BOOL IsDesktopType(uint32_t type) {
  return type == kConfigDesktop || type == kConfigArrangement || type == kConfigWide || type == kConfigGrid;
}

// The same, also below a picture that covers it.
CDisplayConfig* ShownDesktop(CDisplayConfigManager* manager, const CDisplayHead* head) {
  CDisplayConfig* config = ShownOf(manager, head);
  while (config && !IsDesktopType(config->type)) config = ShownFrom(config->previous);
  // Each step down passes over waiting entries again, so a desktop that is listed but not yet
  // programmed is never returned.
  return config;
}

// The desktop that was chosen last, also below a picture that covers it.
CDisplayConfig* LastDesktop(CConfigListSet* lists) {
  // Unlike ShownDesktop this accepts one that still waits and passes over one that is leaving. It
  // answers what the next mode set should bring, not what is on the screen.
  CDisplayConfig* config = lists->OfKind(kListExclusive).last;
  while (config && (!IsDesktopType(config->type) || config->leaves)) config = config->previous;
  return config;
}

// The new object is in no list and belongs to the caller, who must attach or delete it. Null also
// when the head has no device or the device has no notify list.
CDisplayConfig* DisplayConfigCreate(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev || !pdev->notifyList) return nullptr;
  CDisplayConfig* config = DisplayConfigNew(type, head, manager->views);
  if (config) config->SetNotifyList(pdev->notifyList);
  return config;
}

void Discard(CConfigListSet* lists, CDisplayConfig* config) {
  // Unlinked first, as the list would otherwise keep a pointer to freed memory. For an exclusive
  // one this also makes the entry that is then last the active one.
  ConfigListAttach(lists, FALSE, config);
  delete config;
}

// Copies a configuration's result into the head's record, which later steps read in place of the
// configuration. A trial ends here, while Program comes here after the miniport has accepted the
// mode. For a mode of 1024 x 768 modeRect becomes {0, 0, 1024, 768}.
void TakeMode(CDisplayHead* head, const CDisplayConfig* config, const ModeRecord& mode) {
  head->currentMode = mode;
  head->currentBlock = config->block;
  head->hasPending = 0;
  MemCopyBytes(head->outputs, config->outputs, sizeof(head->outputs));
  head->refresh = config->refresh;
  head->modeRect = {0, 0, static_cast<LONG>(mode.width), static_cast<LONG>(mode.height)};
}

// The shared flips are those of the second output while the default modes are shown there.
void EnterDefaultModes(CDisplayConfigManager* manager, const CDisplayConfig* config) {
  CPdev* first = FindPdevByHead(manager->heads[0]->adapter, 0);
  if (!first || !config || config->type != kConfigDefaultModes) return;
  FlipQueueSetMask(&SharedFlips(first)->queue, kFlipSecondOutput);
  // DisplayRefreshDefaultModes sets busy around its own switch, and the presenter of the mirror
  // link is then left as it is.
  if (!manager->busy) MirrorLinkPresenter(first, TRUE);
}

// Undoes EnterDefaultModes in the opposite order. SwitchOn and SwitchOff call it before they
// change anything and call EnterDefaultModes again if the change fails, so the two must stay a
// pair. Null and other types are ignored.
void LeaveDefaultModes(CDisplayConfigManager* manager, const CDisplayConfig* config) {
  CPdev* first = FindPdevByHead(manager->heads[0]->adapter, 0);
  if (!first || !config || config->type != kConfigDefaultModes) return;
  if (!manager->busy) MirrorLinkPresenter(first, FALSE);
  FlipQueueSetMask(&SharedFlips(first)->queue, kFlipDesktop);
}

// ---- The scaler of a head -------------------------------------------------------------------------------------------

void ReleaseScaler(CPdev* pdev, CDisplayHead* head) {
  if (!head->scaler) return;
  // The scaler is disabled before it is freed, and the pointer is cleared, so a second call does
  // nothing and LacksItsScaler has no stale pointer to compare.
  ScalerSetEnabled(FALSE, pdev, head->scaler);
  ScalerFree(pdev->shared, head->scaler);
  head->scaler = nullptr;
}

// The picture goes through the scaler when there is one and the configuration has a use for it.
void SetUpScaler(CPdev* pdev, CDisplayHead* head, CDisplayConfig* config) {
  if (!(config->mode.outputMask & kAnyOutputRecord)) return;
  // The old scaler goes before the new one is known to work. After a failure the head has none,
  // and the earlier configuration must be programmed again to get its scaler back.
  ReleaseScaler(pdev, head);
  head->scaler = ScalerAlloc(pdev->shared);
  // A refusal isn't an error here: Program goes on without a scaler, and SwitchOn finds out
  // afterwards through LacksItsScaler whether the type can do without.
  if (head->scaler && !config->ProgramScaler(head->scaler)) ReleaseScaler(pdev, head);
}

// ---- Programming a head ---------------------------------------------------------------------------------------------

uint32_t RefreshOf(const CDisplayConfig* config) {
  const ModeRecord& mode = config->mode;
  // A chosen rate is kept only if the mode offers it. With 75 chosen and a list of 60 and 85, the
  // rate of the head's output is taken instead.
  if (ModeValueInList(mode.refreshRates, mode.refreshCount, config->refresh)) return config->refresh;
  const uint32_t output = DispCfgHeadIndex(config);
  // The head index may lie beyond the outputs of the configuration; the first output then gives
  // the rate.
  return output < std::size(config->outputs) ? config->outputs[output].refresh : config->outputs[0].refresh;
}

// Outputs forget their ramps when they get a new mode.
void ReloadGamma(CPdev* pdev, uint32_t outputMask) {
  for (uint32_t output = 0; output < kOutputs; ++output) {
    if (!(outputMask & kMaskShownOn[output])) continue;
    const int32_t pipe = OutputPipe(pdev->adapter->headTable, output);
    // A negative pipe means that the output has none, so there is no ramp to load.
    if (pipe >= 0) GammaRampReload(pdev->palette, pdev, pipe);
  }
}

// Tells the miniport which kind of picture is on an output with borders.
void PassOutputWord(CPdev* pdev, const CDisplayHead* head, const CDisplayConfig* config) {
  uint32_t word = 0, reply = 0;
  // The word is 1 for default modes, what the miniport answers for colour bars, and 0 for other
  // types.
  if (config->type == kConfigDefaultModes) word = 1;
  else if (config->type == kConfigColourBars) MiniportGetHeadDword(&pdev->miniport, &head->outputWord, &word);
  MiniportGetOutputDword(&pdev->miniport, &word, &reply);
}

// Sends block, mode, rate and plan in one request and takes the mode back from the reply. The
// caller must go on with that mode, which need not be the one in config->mode.
BOOL SendProgram(CPdev* pdev, CDisplayHead* head, const CDisplayConfig* config, ModeRecord* mode) {
  CArenaBlock<ProgramHeadRequest> request(pdev);
  CArenaBlock<ApplyConfigReply> reply(pdev);
  if (!request || !reply) return FALSE;
  request->config = config->block;
  request->mode = config->mode;
  request->refresh = config->refresh;
  // The scaler must be set up before this line, else the miniport is told that none is used.
  request->usesScaler = head->applying && head->scaler;
  DisplayPlanSerialize(&config->plan, request->surfaces);
  // The call can succeed and still bring a reply that isn't valid. Both count as failure, and
  // *mode is left unwritten.
  if (!MiniportApplyConfigEx(&pdev->miniport, &*request, &*reply) || !reply->valid) return FALSE;
  *mode = reply->mode;
  return TRUE;
}

// Puts a configuration that is set up on its head.
BOOL Program(CDisplayConfigManager* manager, CDisplayHead* head, CDisplayConfig* config, uint32_t* actions) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  // The rate is settled first, because SendProgram copies it into the request and TakeMode into
  // the head's record.
  config->refresh = RefreshOf(config);
  config->BeforeProgram();
  SetUpScaler(pdev, head, config);
  ModeRecord mode;
  if (!SendProgram(pdev, head, config, &mode)) {
    // This frees the scaler that was set up for the failed mode. The one before it is gone
    // already, so the callers start the old configuration again.
    if (config->mode.outputMask & kAnyOutputRecord) ReleaseScaler(pdev, head);
    return FALSE;
  }
  config->AfterProgram();
  // From here on ShownFrom stops at this configuration. It happens only after the miniport has
  // accepted it, so a failed one that waited goes on waiting.
  config->waits = FALSE;
  if (IsDesktopModeKind(mode.kind)) TakeMode(head, config, mode);  // those that follow write into the new records

  // A zoom is one of the head's own desktop, and comes back with that.
  const uint32_t index = head->headIndex;
  if (config->type != kConfigPartnerView && mode.outputMask & kMaskFollowsHead[index]) {
    CConfigListSet* lists = ListsOf(manager, head);
    // Started again after TakeMode, so that they find the new outputs in the head's record. The
    // results are ignored: a follower that can't start doesn't undo the mode.
    for (const CConfigList& list : lists->lists) {
      for (CDisplayConfig* entry = list.first; entry; entry = entry->next)
        if (entry != config && entry->flags & kConfigFollowsOutputs) entry->StartStop(head, TRUE);
    }
  }
  // These are only noted here. Enabling the scaler and applying the views has to wait until the
  // caller has updated the lists, since ApplyHeadViews looks up there what is shown.
  if (mode.outputMask & kAnyOutputRecord) *actions |= ActionOfHead(kActionScaler, index);
  if (mode.outputMask & (kMaskBorders | kMaskBorders2)) {
    PassOutputWord(pdev, head, config);
    *actions |= ActionOfHead(kActionOutputProperties, index);
  }
  FlipControllerReset(SharedFlips(pdev), nullptr, kFlipDesktop);
  if (mode.bitsPerPixel != 8) ReloadGamma(pdev, mode.outputMask);
  *actions |= ActionOfHead(kActionHeadViews, index);
  return TRUE;
}

// The partner's configuration when it has to give an output to this one.
CDisplayConfig* SharingPartner(CDisplayConfigManager* manager, CDisplayHead* head, const CDisplayConfig* config) {
  // Four things must hold: the partner shows its current configuration, the two masks meet on a
  // head or an output, the new configuration may replace others, and the partner has a device.
  // Otherwise the partner is left alone.
  CDisplayHead* partner = DisplayPartnerHead(manager, head);
  CDisplayConfig* other = partner ? CurrentOf(manager, partner) : nullptr;
  const BOOL shares =
      other && !other->waits && other->mode.outputMask & config->mode.outputMask & (kAnyHead | kAnyOutput);
  return shares && config->flags & kConfigMayReplace && DisplayHeadPdev(partner) ? other : nullptr;
}

BOOL ProgramWithPartner(CDisplayConfigManager* manager, CDisplayHead* head, CDisplayConfig* config, uint32_t* actions) {
  // The partner is programmed before this head, so that it has let go of the shared outputs when
  // this one asks for them.
  CDisplayConfig* partner = SharingPartner(manager, head, config);
  // Colour bars stop below a desktop that covers them: their scaler would go on showing them there.
  const BOOL coversBars = partner && partner->type == kConfigColourBars &&
                          !(partner->mode.outputMask & ~config->mode.outputMask & kAnyOutput);
  // With outputs as bits, bars on 2 below a desktop on 3 leave 2 & ~3 = 0, so they are covered.
  // Bars on 6 would leave 4 and be programmed again instead.
  if (coversBars) ReleaseScaler(DisplayHeadPdev(partner->head), partner->head);
  else if (partner && !Program(manager, partner->head, partner, actions)) return FALSE;
  if (Program(manager, head, config, actions)) return TRUE;
  // The partner gave way for nothing, so it is programmed once more. That also sets up the scaler
  // of colour bars that was released above.
  if (partner) Program(manager, partner->head, partner, actions);
  return FALSE;
}

// Those that start themselves bypass Program, so neither the partner nor the head's mode is
// touched and no actions are added here.
BOOL Start(CDisplayConfigManager* manager, CDisplayHead* head, CDisplayConfig* config, uint32_t* actions) {
  return config->flags & kConfigStartsItself ? config->StartStop(head, TRUE)
                                             : ProgramWithPartner(manager, head, config, actions);
}

// The partner shows its desktop again on outputs that it had to leave.
void GiveOutputsBack(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t outputs) {
  CDisplayHead* partner = DisplayPartnerHead(manager, head);
  CDisplayConfig* config = partner ? ShownDesktop(manager, partner) : nullptr;
  const CPdev* pdev = partner ? DisplayHeadPdev(partner) : nullptr;
  uint32_t actions = 0;
  // Nothing to do unless the partner's desktop claims one of these outputs in its own mode; the
  // mask is that of its last setup, not what it shows now.
  if (!config || !pdev || !(config->mode.outputMask & outputs & kAnyOutput)) return;
  // The partner has its own set of actions, done at once, because the caller's switch may still
  // fail or be about the other head only.
  if (Program(manager, partner, config, &actions)) DisplaySwitchPostActions(manager, partner, actions);
}

// Compares with the head's current mode, so the answer changes once TakeMode has run for another
// desktop.
BOOL IsOnOwnOutput(const CDisplayHead* head, const CDisplayConfig* view) {
  return (view->mode.outputMask & head->currentMode.outputMask & kAnyOutput) != 0;
}

// Takes a configuration off the hardware but leaves it in its list, and with its state. Callers
// unlink or delete it themselves, and may start it again if what follows fails.
void Stop(CDisplayConfigManager* manager, CDisplayHead* head, CDisplayConfig* config) {
  if (config->flags & kConfigStartsItself) {
    config->StartStop(head, FALSE);
    return;
  }
  config->AfterStop();
  CPdev* pdev = DisplayHeadPdev(head);
  if (pdev && config->mode.outputMask & kAnyOutputRecord) ReleaseScaler(pdev, head);
  // It may have covered the partner's desktop.
  if (config->type == kConfigPartnerView) {
    // While the view is inactive CurrentOf finds nothing on this head, so the post actions of the
    // partner don't apply the view again. The state is put back because the list still counts on
    // it.
    const ConfigState before = config->state;
    config->state = ConfigState::Inactive;  // else it would take the pointer from the partner's desktop
    GiveOutputsBack(manager, head, config->mode.outputMask);
    config->state = before;
  }
}

// `to` and `from` may be null: the first mode has nothing to replace, and nothing comes after the last.
BOOL DisplaySwitchLayer(CDisplayConfigManager* manager, CDisplayHead* head, CDisplayConfig* to, CDisplayConfig* from,
                        uint32_t* actions) {
  // The old one stops before the new one starts, so that outputs and scaler are free. If the new
  // one then fails, the old one has to be started again below.
  if (from) Stop(manager, head, from);
  // SwitchOff passes null when the head may not show anything at present; stopping was then the
  // whole task.
  if (!to) return TRUE;
  const BOOL isView = from && from->type == kConfigPartnerView && to->type == kConfigPartnerView;
  // An example with outputs as bits: a view moves from 1 to 2 and the head's own mode is on 1. The
  // masks don't meet, 1 & 2 = 0, so the desktop below must be started on 1.
  if (isView && IsOnOwnOutput(head, from) && !(from->mode.outputMask & to->mode.outputMask & kAnyOutput)) {
    // It goes to another output, and what it covered is seen again.
    if (CDisplayConfig* covered = ShownFrom(from->previous)) Start(manager, head, covered, actions);
  }
  if (!Start(manager, head, to, actions)) {
    uint32_t again = 0;
    // One that runs through the miniport is started again only if it is still the head's current
    // one. The actions of the failed attempt are not used for it.
    if (from && (from->flags & kConfigStartsItself || from == CurrentOf(manager, head)) &&
        Start(manager, head, from, &again))
      DisplaySwitchPostActions(manager, head, again);
    // Cleared so that SwitchOn and SwitchOff take this for a refusal and not for a change that
    // waits for the next mode set.
    head->changeFlags = 0;
    return FALSE;
  }
  CPdev* pdev = DisplayHeadPdev(head);
  uint32_t reply;
  // Not needed when a copy of the same type takes over. The switch counts as done whatever the
  // miniport answers.
  if (pdev && (!from || from->type != to->type)) MiniportRequest232008(&pdev->miniport, &to->mode, &reply);
  return TRUE;
}

// ---- Base switches: all of a head's configurations go off and come back ---------------------------------------------

// While the other head's desktop covers its output, head 1 has nothing to show a picture on.
BOOL MaySwitch(CDisplayConfigManager* manager, const CDisplayHead* head) {
  // Head 0 may always switch, and so may a head with a spanning owner.
  if (head->headIndex != 1 || head->spanningOwner) return TRUE;
  uint32_t outputs = 0;
  // Both are counted, as a picture may lie over the desktop of head 0 and use other outputs than
  // the desktop does.
  for (const CDisplayConfig* other : {ShownOf(manager, manager->heads[0]), ShownDesktop(manager, manager->heads[0])})
    if (other) outputs |= other->mode.outputMask;
  // The panel may have given it back.
  return !(outputs & kMaskShownOn[1]) || IsOutputOnHead(head->adapter->headTable, 1, 1);
}

// Becomes the head's configuration without reaching the hardware.
BOOL Activate(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  // Takes the place of SwitchOn when the head's output is covered. The type is set up and listed,
  // and the head's record shows its mode, so size queries and a later switch find it, but nothing
  // is sent.
  if (DisplayHasConfig(manager, head, type)) return TRUE;
  CDisplayConfig* config = DisplayConfigCreate(manager, head, type);
  if (!config) return FALSE;
  if (!config->ModeSetup(head)) {
    delete config;
    return FALSE;
  }
  ConfigListAttach(ListsOf(manager, head), TRUE, config);
  if (IsDesktopModeKind(config->mode.kind)) TakeMode(head, config, config->mode);
  return TRUE;
}

BOOL BringBack(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  // Both ways end with the type in the head's list; only the first one reaches the hardware.
  return MaySwitch(manager, head) ? DisplaySwitchConfig(manager, head, TRUE, type) : Activate(manager, head, type);
}

// The types that the miniport has stored for the head; the end of the list is kConfigNone.
uint32_t StoredType(CPdev* pdev, const CDisplayHead* head, uint32_t index) {
  const StoredTypeRequest request = {head->headIndex, index};
  StoredTypeReply reply = {};
  // A failed request reads like the end of the list, so callers stop there and need no error path.
  if (!MiniportRequest232030(&pdev->miniport, &request, &reply) || !reply.valid) return kConfigNone;
  return reply.type;
}

// These make a head's other types come back. ForStoredTypes passes over them, because bringing one
// back from inside Reestablish could start the same work again.
constexpr BOOL IsBaseType(uint32_t type) {
  return type == kConfigModeSet || type == kConfigBase || type == kConfigTimings;
}

// Hands those that a mode set brings back to act(type), until it answers TRUE.
template <class Act>
BOOL ForStoredTypes(CPdev* pdev, const CDisplayHead* head, Act act) {
  // A bound for the loop in case the miniport never answers kConfigNone.
  constexpr uint32_t kMostTypes = 16;
  for (uint32_t index = 0; index < kMostTypes; ++index) {
    const uint32_t type = StoredType(pdev, head, index);
    if (type == kConfigNone) return FALSE;
    if (!IsBaseType(type) && act(type)) return TRUE;
  }
  return FALSE;
}

// A head's configurations, taken off it. They are deleted at the end unless they have been put back.
class RemovedConfigs {
 public:
  // `all`: those that only switch others as well, but never the mode set itself.
  RemovedConfigs(CDisplayConfigManager* manager, CDisplayHead* head, BOOL all) : manager_(manager), head_(head) {
    CConfigListSet* lists = ListsOf(manager, head);
    auto goes = [&](const CDisplayConfig* config) {
      // Lists other than that of the switches are always emptied. With `all`, switches go too,
      // except the mode set, which SwitchOff still holds and discards itself.
      return config->kind != kListSwitch || (all && config->type != kConfigModeSet);
    };
    // Found before anything stops. When the current one waits, the one shown below it is inactive
    // and would be missed by the test of the state alone.
    const CDisplayConfig* shown = ShownOf(manager, head);
    // Stopping and unlinking are two passes, because unlinking an exclusive entry makes the next
    // one active and it would then be stopped as well. The walk goes from the last list to the
    // first and from top to bottom, so covers stop before what they cover.
    for (uint32_t kind = std::size(lists->lists); kind > 0; --kind) {
      for (CDisplayConfig* entry = lists->OfKind(kind).last; entry; entry = entry->previous) {
        if (!goes(entry) || (entry->state != ConfigState::Active && entry != shown)) continue;
        LeaveDefaultModes(manager, entry);
        Stop(manager, head, entry);
      }
    }
    // The scaler may still belong to a configuration that has been replaced and is in no list any more.
    if (CPdev* pdev = DisplayHeadPdev(head)) ReleaseScaler(pdev, head);
    for (CConfigList& list : lists->lists) {
      for (CDisplayConfig *entry = list.first, *next; entry; entry = next) {
        // Read before the entry moves, since LinkLast puts it into another list and changes its
        // links.
        next = entry->next;
        if (!goes(entry)) continue;
        ConfigListAttach(lists, FALSE, entry);
        LinkLast(&removed_, entry);
      }
    }
  }
  ~RemovedConfigs() {
    while (CDisplayConfig* config = TakeFirst()) {
      // Only a zoom that is really deleted loses its factor; one that PutBack has listed again
      // keeps it.
      if (config->type == kConfigZoom) head_->parameters.zoom.factor = 1;
      delete config;
    }
  }
  // Two copies would delete the same configurations.
  RemovedConfigs(const RemovedConfigs&) = delete;
  RemovedConfigs& operator=(const RemovedConfigs&) = delete;

  void PutBack() {
    // The entries were collected from first to last, so linking each at the end restores the old
    // order of the stack, and the top one ends up active again.
    CConfigListSet* lists = ListsOf(manager_, head_);
    while (CDisplayConfig* config = TakeFirst()) ConfigListAttach(lists, TRUE, config);
    uint32_t actions = 0;
    // Looked up after all are listed again, as both walk the stack. Of the exclusive ones only
    // these two were visible and need starting; the additive ones are all started.
    const CDisplayConfig *desktop = ShownDesktop(manager_, head_), *shown = ShownOf(manager_, head_);
    for (CConfigList& list : lists->lists) {
      for (CDisplayConfig* entry = list.first; entry; entry = entry->next)
        if (entry->kind == kListAdditive || entry == desktop || entry == shown)
          Start(manager_, head_, entry, &actions);
    }
  }

 private:
  CDisplayConfig* TakeFirst() {
    CDisplayConfig* config = removed_.first;
    if (config) Unlink(&removed_, config);
    return config;
  }

  CDisplayConfigManager* manager_;
  CDisplayHead* head_;
  // Owns its entries until PutBack takes them.
  CConfigList removed_;
};

// What a picture covered is seen until the mode set for which others wait.
void Uncover(CDisplayConfigManager* manager, CDisplayHead* head) {
  // The caller must first mark the cover as waiting or remove it, else it is found here and
  // started again.
  CDisplayConfig* shown = ShownOf(manager, head);
  uint32_t actions = 0;
  if (shown && Start(manager, head, shown, &actions)) DisplaySwitchPostActions(manager, head, actions);
}

BOOL BringStoredBack(CDisplayConfigManager* manager, CDisplayHead* head, CPdev* pdev) {
  CDisplayHead* partner = DisplayPartnerHead(manager, head);
  const CDisplayConfig* desktop = partner ? ShownDesktop(manager, partner) : nullptr;
  // Head 1 is covered by the partner's desktop here, so a view on the partner is what shows it. If
  // 800 x 600 is asked for while 1024 x 768 is in the record, that view no longer fits and goes
  // off before the modes change.
  if (!MaySwitch(manager, head) && desktop && desktop->type == kConfigDesktop) {
    const ModeSetParameters& asked = head->parameters.modeSet;
    const ModeRecord& shown = head->currentMode;
    const BOOL isSame =
        asked.width == shown.width && asked.height == shown.height && asked.bitsPerPixel == shown.bitsPerPixel;
    if (!isSame) DisplaySwitchConfig(manager, partner, FALSE, kConfigPartnerView);
  }

  BOOL any = FALSE;
  ForStoredTypes(pdev, head, [&](uint32_t type) {
    if (BringBack(manager, head, type)) any = TRUE;
    // FALSE keeps the loop going, so one type that fails doesn't keep the others from coming back.
    return FALSE;
  });
  // The head needs a desktop, so the plain one is tried when no stored type came back. Only if
  // that fails, too, is the whole mode set a failure.
  if (!any && !BringBack(manager, head, kConfigDesktop)) return FALSE;

  const auto restore = head->restore;
  // Emptied before the switch below, which may have to wait again and would then store its type
  // here through PutOff. Clearing it later would lose that.
  head->restore = {};
  if (restore.type) {
    if (restore.type == kConfigPartnerView)
      MemCopyBytes(&head->parameters.partnerView.view, restore.words, sizeof(restore.words));
    // The result is ignored: the desktop is up by now, and a picture that can't return doesn't
    // undo it.
    DisplaySwitchConfig(manager, head, TRUE, restore.type);
  }
  HeadFlagsClear(pdev);
  return TRUE;
}

// Takes everything but the switches off the head and builds it anew from the stored types. The old
// objects are held by `removed`: on success they are deleted on return, on failure they go back
// into the lists and are started.
BOOL Reestablish(CDisplayConfigManager* manager, CDisplayHead* head) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  RemovedConfigs removed(manager, head, FALSE);
  head->switchDone = 0;
  const BOOL done = BringStoredBack(manager, head, pdev);
  // Set back before `done` is looked at, so that both ways out leave it at 1.
  head->switchDone = 1;
  if (!done) {
    removed.PutBack();
    // Flags left by the failed attempts would make SwitchOn report a waiting change although the
    // old state has been restored.
    head->changeFlags = 0;
    return FALSE;
  }
  // Keeps a copy of type and parameters with the device. FALSE makes DisplayHeadConfigParams read
  // the head's parameters into the buffer rather than set them.
  if (const CDisplayConfig* desktop = LastDesktop(ListsOf(manager, head))) {
    pdev->shownDesktop.type = desktop->type;
    DisplayHeadConfigParams(head, FALSE, desktop->type, pdev->shownDesktop.parameters);
  }
  return TRUE;
}

void TakeAllOff(CDisplayConfigManager* manager, CDisplayHead* head) {
  // PutBack is never called here, so the configurations are deleted at the end of the function,
  // after the partner has been dealt with.
  RemovedConfigs removed(manager, head, TRUE);
  CDisplayHead* partner = DisplayPartnerHead(manager, head);
  CDisplayConfig* view = partner ? ConfigListFindByType(ListsOf(manager, partner), kConfigPartnerView) : nullptr;
  // A partner's view that follows some other head isn't affected.
  if (view && partner->parameters.partnerView.followedHead != head->headIndex) view = nullptr;
  if (head->headIndex == 1) {
    // For head 1 the view ends for good, while a view of head 0 is kept and only waits.
    if (view) DisplaySwitchConfig(manager, partner, FALSE, kConfigPartnerView);
  } else {
    if (view) {  // it comes back with the desktop that it shows
      Stop(manager, partner, view);
      // Must be set before Uncover, which would otherwise find the view itself instead of what
      // lies below it.
      view->waits = TRUE;
      Uncover(manager, partner);
    }
    // The outputs are those of the head's record, which still describes the mode that has just
    // gone.
    GiveOutputsBack(manager, head, head->currentMode.outputMask);
  }
  if (CPdev* pdev = DisplayHeadPdev(head)) pdev->headHasChanged = TRUE;
}

BOOL DisplaySwitchBase(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type) {
  if (enable) {
    // Read now, because Reestablish overwrites the head's record with the new mode.
    const uint32_t outputs = head->currentMode.outputMask;
    if (!Reestablish(manager, head)) return FALSE;
    CDisplayHead* partner = DisplayPartnerHead(manager, head);
    if (!partner || !DisplayHeadPdev(partner)) return TRUE;
    if (type != kConfigModeSet) {
      partner->changeFlags = 0;  // some may be left from a change that waits
      // The head's own switch has succeeded by now, so the partner's result doesn't change the
      // answer.
      Reestablish(manager, partner);
    } else {
      // A wide desktop covered them. The view that comes back with the desktop may do so again.
      if (const CDisplayConfig* shown = CurrentOf(manager, head))
        GiveOutputsBack(manager, head, outputs & ~(head->currentMode.outputMask | shown->mode.outputMask));
    }
    return TRUE;
  }
  if (type == kConfigModeSet) TakeAllOff(manager, head);
  // Only a note for the next mode set. Nothing is reprogrammed for the timings here.
  if (type == kConfigTimings) head->changeFlags |= kChangeRefresh;
  return TRUE;
}

// ---- Trials ---------------------------------------------------------------------------------------------------------

// The head's record becomes what the configuration would make of it.
BOOL Try(CDisplayHead* head, CDisplayConfig* config) {
  if (!config || !config->ModeSetup(head)) return FALSE;
  TakeMode(head, config, config->mode);
  return TRUE;
}

BOOL TryType(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  CDisplayConfig* config = DisplayConfigCreate(manager, head, type);
  // Try accepts null, and so does delete. The object exists just to work out the mode; what
  // remains of it is the head's record.
  const BOOL done = Try(head, config);
  delete config;
  return done;
}

// What a mode set would bring back.
BOOL TryBase(CDisplayConfigManager* manager, CDisplayHead* head) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return FALSE;
  const auto showsIt = [&](uint32_t type) {
    // A type counts only if its mode also follows this head. If it doesn't, its mode stays in the
    // record until the next type, or the plain desktop, overwrites it.
    return TryType(manager, head, type) && head->currentMode.outputMask & kMaskFollowsHead[head->headIndex];
  };
  return ForStoredTypes(pdev, head, showsIt) || TryType(manager, head, kConfigDesktop);
}

// What waits for a mode set is as good as done, as in a real switch. The head keeps its mode then.
BOOL TryLayer(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  return TryType(manager, head, type) || head->changeFlags != 0;
}

BOOL TrySwitch(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type) {
  if (!enable) {
    if (type == kConfigTimings && DisplayHasConfig(manager, head, type)) head->changeFlags |= kChangeRefresh;
    const CDisplayConfig* config = CurrentOf(manager, head);
    // Switching off something that isn't on top leaves the head's mode as it is, so there is
    // nothing to work out.
    if (!config || config->type != type) return TRUE;
    const CDisplayConfig* next = ConfigListNextAfterDetach(ListsOf(manager, head), config);
    if (!next && type == kConfigDesktop) return TRUE;
    // Mirrors SwitchOff: the next in the stack takes over, or a plain desktop if there is none.
    return TryLayer(manager, head, next ? next->type : uint32_t{kConfigDesktop});
  }
  // Base types have no mode of their own, so the trial asks what they would bring back.
  if (!IsBaseType(type)) return TryLayer(manager, head, type);
  head->switchDone = 0;
  const BOOL done = TryBase(manager, head);
  head->switchDone = 1;
  return done;
}

// ---- Switches -------------------------------------------------------------------------------------------------------

// The change waits for the next mode set, which brings the type back.
void PutOff(CDisplayHead* head, const CDisplayConfig* config) {
  // BringStoredBack reads this after the next mode set. For a view the head's parameters are kept
  // along with the type, as they may be overwritten in the meantime. A later call replaces an
  // earlier one.
  head->restore.type = config->type;
  if (config->type == kConfigPartnerView)
    MemCopyBytes(head->restore.words, &head->parameters.partnerView.view, sizeof(head->restore.words));
}

// Views and colour bars are seen through the scaler alone. The miniport may have refused it or its flips.
BOOL LacksItsScaler(const CDisplayHead* head, uint32_t type) {
  if (type != kConfigPartnerView && type != kConfigColourBars) return FALSE;
  const CPdev* pdev = DisplayHeadPdev(head);
  const ScalerObject* active = pdev ? pdev->shared->activeScaler : nullptr;
  // The active scaler must be the one of this head: another head's, or none at all, leaves the
  // picture invisible even if Program succeeded. Without a device the scaler counts as missing.
  return !active || active->driverPart != head->scaler ||
         !static_cast<const CHeadFlipController*>(SharedFlips(pdev))->pipesKnown;
}

BOOL SwitchOn(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  if (type == kConfigPartnerView) {
    // The miniport has room for one view: the partner's ends, unless this one is refused.
    CDisplayHead* partner = DisplayPartnerHead(manager, head);
    if (partner && DisplayHasConfig(manager, partner, type)) {
      // If the partner's view can't be ended, both heads stay as they are. Once it has ended, the
      // call below doesn't come into this branch again.
      if (!DisplaySwitchConfig(manager, partner, FALSE, type)) return FALSE;
      const BOOL done = SwitchOn(manager, head, type);
      if (!done) SwitchOn(manager, partner, type);
      return done;
    }
  }
  CConfigListSet* lists = ListsOf(manager, head);
  CDisplayConfig* config = ConfigListFindByType(lists, type);
  // A desktop that has been chosen since goes on waiting below the view.
  if (config && type == kConfigPartnerView) ConfigListAttach(lists, TRUE, config);
  // For a kind that isn't exclusive, or for null, nothing is replaced.
  CDisplayConfig* replaced = ConfigListReplaced(lists, config);
  CDisplayConfig* const covered = config != replaced && config == ShownDesktop(manager, head) ? config : nullptr;
  // The running object is kept untouched until its successor works. With a stack of desktop and
  // colour bars, asking for the desktop finds it covered: a new desktop is created to replace the
  // bars, and the old one is discarded after success.
  const BOOL isNew = !config || config == replaced || covered;  // what is shown is replaced by a copy of its type
  if (isNew) {
    config = DisplayConfigCreate(manager, head, type);
    if (!config) return FALSE;
    // Asked again, as the kind wasn't known while there was no object.
    replaced = ConfigListReplaced(lists, config);
  }
  const BOOL isCopy = isNew && replaced && replaced->type == type;

  LeaveDefaultModes(manager, replaced);
  uint32_t actions = 0;
  // Default modes that are listed already keep their setup and go straight to the hardware.
  BOOL done = (type == kConfigDefaultModes && !isNew) || config->ModeSetup(head);
  if (done) {
    done = config->kind == kListSwitch ? DisplaySwitchBase(manager, head, TRUE, type)
                                       : DisplaySwitchLayer(manager, head, config, replaced, &actions);
  }
  if (done) {
    // The old copy is unlinked before the new one is attached, so the type isn't listed twice.
    if (isCopy) ConfigListAttach(lists, FALSE, replaced);
    ConfigListAttach(lists, TRUE, config);
    // Has to follow the attaching: the views are applied to what the lists call shown.
    DisplaySwitchPostActions(manager, head, actions);
    EnterDefaultModes(manager, config);
    if (isCopy) delete replaced;
    if (covered) Discard(lists, covered);
    // Can be asked only now, since the scaler is enabled by the post actions. A view or colour
    // bars without it are switched off again and reported as failed.
    if (!LacksItsScaler(head, type)) return TRUE;
    DisplaySwitchConfig(manager, head, FALSE, type);
    return FALSE;
  }

  EnterDefaultModes(manager, replaced);
  const BOOL waits = head->changeFlags != 0;
  // It becomes the top of the stack but waits, so ShownFrom passes over it and the old picture
  // stays. A covered desktop of the same type is marked as leaving: it is still shown, but
  // searches by type find the new one. The answer is TRUE although nothing is visible yet.
  if (waits && !isCopy && config->flags & kConfigAttachLater) {
    ConfigListAttach(lists, TRUE, config);
    config->waits = TRUE;
    if (covered) covered->leaves = TRUE;
    return TRUE;
  }
  // Those that can't be listed early leave just their type in head->restore.
  if (waits && !(config->flags & kConfigAttachLater)) PutOff(head, config);
  if (isNew) delete config;
  // A change that waits counts as done for the caller; a plain refusal doesn't.
  return waits;
}

BOOL SwitchOff(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  CConfigListSet* lists = ListsOf(manager, head);
  CDisplayConfig* config = ConfigListFindByType(lists, type);
  // What isn't on is off already, so this is success.
  if (!config) return TRUE;
  if (config->kind == kListSwitch) {
    // A switch has no picture of its own to replace, so the rest of the function doesn't apply to
    // it.
    if (!DisplaySwitchBase(manager, head, FALSE, type)) return FALSE;
    Discard(lists, config);
    DisplaySwitchPostActions(manager, head, 0);
    return TRUE;
  }

  // A head is never left without a desktop.
  const BOOL isCurrent = config == CurrentOf(manager, head);
  CDisplayConfig* next = ConfigListNextAfterDetach(lists, config);
  // Only a missing successor for the current one asks for a new desktop. Switching off the last
  // desktop itself creates none, and the head is then without.
  const BOOL isNew = isCurrent && !next && type != kConfigDesktop;
  if (isNew) {
    next = DisplayConfigCreate(manager, head, kConfigDesktop);
    if (!next) return FALSE;
  }
  const BOOL isCover = !IsDesktopType(type) && config == ShownOf(manager, head);
  const BOOL isShownDesktop = config == ShownDesktop(manager, head);
  if (config->kind == kListExclusive && !isCurrent) {
    // It is still on the screen below something that waits, so it stays listed and is only hidden
    // from searches by type.
    if (isShownDesktop) {
      config->leaves = TRUE;
      return TRUE;
    }
    // The order matters: stopped while it is still alive, removed from the stack, and only then is
    // the one below looked up and started.
    if (isCover) Stop(manager, head, config);
    Discard(lists, config);
    if (isCover) Uncover(manager, head);
    return TRUE;
  }

  LeaveDefaultModes(manager, config);
  uint32_t actions = 0;
  // What a picture covered is set up already, and what the partner's desktop covers isn't shown.
  const BOOL isReady = !next || (isCover && !isNew && !next->waits) || next->ModeSetup(head);
  // A covered head gets null here, so its old configuration stops and nothing starts. `next` is
  // listed below all the same.
  const BOOL done = isReady &&
      DisplaySwitchLayer(manager, head, MaySwitch(manager, head) ? next : nullptr, config, &actions);
  // A real refusal: the configuration stays listed, and DisplaySwitchLayer has tried to start it
  // again if it got that far.
  if (!done && !head->changeFlags) {
    EnterDefaultModes(manager, config);
    if (isNew) delete next;
    return FALSE;
  }
  // With changes pending the next mode set shows the other configuration.
  config->leaves = !done && isShownDesktop;
  // After a switch that was done it has been stopped already. A shown desktop isn't stopped while
  // the change waits, so that the screen keeps its picture.
  if (!done && !config->leaves) Stop(manager, head, config);
  if (!config->leaves) ConfigListAttach(lists, FALSE, config);
  if (next) {
    ConfigListAttach(lists, TRUE, next);
    // Listed on top even when it couldn't be shown, so the next mode set finds it; until then
    // ShownFrom passes over it.
    next->waits = !done;
  }
  if (done) DisplaySwitchPostActions(manager, head, actions);
  else if (isCover) Uncover(manager, head);
  EnterDefaultModes(manager, next);
  // A leaving desktop is still listed and shown, so it must live on.
  if (!config->leaves) delete config;
  return TRUE;
}

// The last one of heads 0 and 1 that lets no other type in.
const CDisplayConfig* PrincipalConfig(CDisplayConfigManager* manager) {
  // Head 0 comes first: one found there hides one on head 1. Within a head the last one found
  // wins, going through the lists in order.
  for (uint32_t head = 0; head < 2; ++head) {
    const CDisplayConfig* found = nullptr;
    for (const CConfigList& list : manager->lists[head]->lists) {
      for (const CDisplayConfig* entry = list.first; entry; entry = entry->next)
        if (entry->flags & kConfigPrincipal) found = entry;
    }
    if (found) return found;
  }
  return nullptr;
}

BOOL MayStandBeside(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type) {
  const CDisplayConfig* principal = PrincipalConfig(manager);
  if (!principal || principal->type == type) return TRUE;
  // Kind and flags are known only from an object, so one is created, looked at and deleted without
  // being set up or listed.
  CDisplayConfig* config = DisplayConfigCreate(manager, head, type);
  const BOOL may = config && (config->flags & kConfigMayReplace || config->kind == kListSwitch);
  delete config;
  return may;
}

// Without its desktop a covered head gets another one with the next mode set, and callers want to know its size.
void AgreeOnCovered(CDisplayConfigManager* manager, CDisplayHead* head) {
  const CDisplayConfig* current = CurrentOf(manager, head);
  if (!current || IsDesktopType(current->type)) return;
  const CDisplayConfig* left = LastDesktop(ListsOf(manager, head));
  CDisplayConfig* next = DisplayConfigCreate(manager, head, left ? left->type : kConfigDesktop);
  // Wanted for what the setup leaves in the head; the result is ignored and the object isn't kept.
  if (next) next->ModeSetup(head);
  delete next;
}

// What the next mode set will bring back.
void StoreTypes(CDisplayConfigManager* manager, const CDisplayHead* head) {
  CPdev* pdev = DisplayHeadPdev(head);
  if (!pdev) return;
  const CDisplayConfig* desktop = LastDesktop(ListsOf(manager, head));
  uint32_t index = 0, reply;
  for (const CConfigList& list : ListsOf(manager, head)->lists) {
    for (const CDisplayConfig* entry = list.first; entry; entry = entry->next) {
      if (!(entry->flags & kConfigStateStored) || entry->leaves) continue;
      // The last field marks the desktop that was chosen last, in case the stack holds several.
      const StoreTypeRequest request = {head->headIndex, index, entry->type, entry == desktop};
      // The index moves on only when an entry was accepted. If the second of three is refused, the
      // others get 0 and 1, and the end goes to 2; a gap would end the list early for StoredType.
      if (MiniportRequest232034(&pdev->miniport, &request, &reply)) ++index;  // the list has no holes
    }
  }
  // Written even when nothing was stored, so entries of a longer list from before aren't read
  // again.
  const StoreTypeRequest end = {head->headIndex, index, kConfigNone, 0};
  MiniportRequest232034(&pdev->miniport, &end, &reply);
}

void ForgetPointerShapes(CAdapter* adapter) { adapter->pointerUnits[0] = adapter->pointerUnits[1] = 0; }

// The head's picture as the pointers see it.
void ApplyHeadViews(CDisplayConfigManager* manager, uint32_t head) {
  CDisplayConfig* config = ShownOf(manager, manager->heads[head]);
  if (config && config->type == kConfigPartnerView) {
    const uint32_t followed = manager->heads[head]->parameters.partnerView.followedHead;
    // The number comes from the parameters and is used as an index, so it is tested first.
    if (followed >= std::size(manager->heads)) return;
    config = ShownDesktop(manager, manager->heads[followed]);
  }
  if (config) {
    HeadViewsApply(manager->views, config);
    // The zoom is looked up on the head that owns the desktop, which for a view is the followed
    // one, and is told after the views have been applied.
    if (CDisplayConfig* zoom = ConfigListFindByType(ListsOf(manager, config->head), kConfigZoom)) zoom->AfterViews();
  }
  // What shows a view of another head's desktop has its pointer, too.
  for (const CDisplayHead* each : manager->heads) {
    CDisplayConfig* view = ShownOf(manager, each);
    if (view && view->type == kConfigPartnerView) HeadViewsApply(manager->views, view);
  }
}

void RefreshOutputProperties(CPdev* pdev) {
  constexpr uint32_t kBorderProperties = 5;
  const OutputPropertiesRequest request = {kBorderProperties, 0};
  OutputProperties properties = {};
  uint32_t reply;
  // Without the current values nothing is written back, as the block would be all zeros.
  if (!MiniportGetOutputBlock(&pdev->miniport, &request, &properties)) return;
  // The values stay as they were read; the full mask makes the miniport take all of them again.
  properties.mask = kAllOutputProperties;
  MiniportSetOutputBlock(&pdev->miniport, &properties, &reply);
}

// With each mode of a desktop the miniport forgets the view, whose own desktop may have another size by now, or have
// come back.
void ShowLostView(CDisplayConfigManager* manager) {
  const OutputTable& shown = manager->heads[0]->adapter->headTable->mirror->outputs;
  for (CDisplayHead* head : manager->heads) {
    const CDisplayConfig* view = ConfigListFindByType(ListsOf(manager, head), kConfigPartnerView);
    // A view that is listed but neither waits nor is shown lies below something else, and is left
    // there.
    if (!view || (!view->waits && view != ShownOf(manager, head))) continue;
    const uint32_t followed = head->parameters.partnerView.followedHead;
    BOOL isLost = followed < std::size(manager->heads) && ShownDesktop(manager, manager->heads[followed]);
    // One active output is enough for the view to count as present. It is lost only if the
    // followed head shows a desktop and no output of the view is active.
    for (uint32_t output = 0; output < kOutputs; ++output)
      if (view->mode.outputMask & kMaskShownOn[output] && shown.outputs[output].active) isLost = FALSE;
    if (!isLost) continue;
    const uint32_t changes = std::exchange(head->changeFlags, 0);  // of the switch before, or of one that waits
    if (!DisplaySwitchConfig(manager, head, TRUE, kConfigPartnerView))
      DisplaySwitchConfig(manager, head, FALSE, kConfigPartnerView);
    // DisplaySetConfigType still reads the flags of its own switch after this call.
    head->changeFlags = changes;
  }
}

}  // namespace

// ---- Life -----------------------------------------------------------------------------------------------------------

CDisplayConfigManager::~CDisplayConfigManager() {
  delete views;  // they are registered with the lists
  for (uint32_t i = 0; i < std::size(heads); ++i) {
    if (lists[i]) {
      // Discard unlinks the last entry, so list.last moves down until the list is empty.
      for (CConfigList& list : lists[i]->lists)
        while (list.last) Discard(lists[i], list.last);
    }
    delete lists[i];
    delete notifyLists[i];
    delete heads[i];
  }
}

namespace {

CDisplayConfigManager* CreateManager(CPdev* pdev) {
  auto* manager = new CDisplayConfigManager;
  BOOL ok = manager != nullptr;
  for (uint32_t i = 0; ok && i < std::size(manager->heads); ++i) {
    manager->heads[i] = new CDisplayHead(pdev);
    manager->notifyLists[i] = new CNotifyList(kHandleMappedEvent, NotifyMatch::Event, i);
    manager->lists[i] = new CConfigListSet;
    // Every allocation is tested, and a failure ends the loop. The manager is then deleted with
    // whatever it has so far.
    ok = manager->heads[i] && manager->notifyLists[i] && manager->lists[i];
    if (manager->heads[i]) manager->heads[i]->headIndex = i;
  }
  // Created last, because it is given the notify lists of all heads.
  if (ok) manager->views = new CHeadViewSet(pdev->adapter, manager->notifyLists);
  if (ok && manager->views) return manager;
  delete manager;
  return nullptr;
}

}  // namespace

BOOL DisplayHeadsCreate(CPdev* pdev) {
  CAdapter* adapter = pdev->adapter;
  // The adapter's first device creates the manager and later ones share it. They find null here if
  // that failed.
  if (IsSolePdev(pdev)) adapter->displayConfigs = CreateManager(pdev);
  CDisplayConfigManager* manager = adapter->displayConfigs;
  if (!manager) return FALSE;
  if (pdev->headIndex >= std::size(manager->heads)) {
    // The index has to be tested before it is used below. If this device is the only one, the
    // manager goes as well.
    DisplayHeadsDestroy(pdev);
    return FALSE;
  }
  pdev->displayConfigs = manager;
  pdev->displayHead = manager->heads[pdev->headIndex];
  pdev->notifyList = manager->notifyLists[pdev->headIndex];
  if (!pdev->displayHead->initialised) DisplayHeadInit(pdev->displayHead, pdev);
  return TRUE;
}

void DisplayHeadsDestroy(CPdev* pdev) {
  ConfigBlockCacheRelease(pdev);
  // Must come before the pointers are cleared. The head object itself survives with the manager,
  // and the next device on it runs DisplayHeadInit again.
  if (pdev->displayHead && IsOnlyPdevOnHead(pdev)) pdev->displayHead->initialised = 0;
  pdev->displayConfigs = nullptr;
  pdev->displayHead = nullptr;
  pdev->notifyList = nullptr;
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->displayConfigs;
  pdev->adapter->displayConfigs = nullptr;
}

// ---- Questions ------------------------------------------------------------------------------------------------------

BOOL DisplayCurrentConfig(CDisplayConfigManager* manager, const CDisplayHead* head, CDisplayConfig** config) {
  if (!config) return FALSE;
  *config = manager && head ? CurrentOf(manager, head) : nullptr;
  // TRUE with a null configuration is possible: the question was valid, but nothing is current.
  return manager && head;
}

BOOL DisplayFindConfig(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type,
                       CDisplayConfig** config) {
  CDisplayConfig* found = manager && head ? ConfigListFindByType(ListsOf(manager, head), type) : nullptr;
  // Null is written when there is none, so the caller's pointer is set either way. A leaving
  // configuration isn't found.
  if (config) *config = found;
  return found != nullptr;
}

BOOL DisplayHasConfig(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type) {
  return DisplayFindConfig(manager, head, type, nullptr);
}

BOOL DisplayHasView(CDisplayConfigManager* manager, const CDisplayHead* head) {
  CDisplayConfig* view;
  // A view that only waits for its mode isn't on the screen and doesn't count.
  return DisplayFindConfig(manager, head, kConfigPartnerView, &view) && !view->waits;
}

BOOL DisplayConfigIsActive(CDisplayConfigManager* manager, const CDisplayHead* head, uint32_t type) {
  CDisplayConfig* config;
  // Being active says only where it stands in its list. One that waits for a mode set was made
  // active when it was attached, too.
  return DisplayFindConfig(manager, head, type, &config) && config->state == ConfigState::Active;
}

CDisplayHead* DisplayPartnerHead(CDisplayConfigManager* manager, const CDisplayHead* head) {
  if (!manager || !head) return nullptr;
  // Head 0 is paired with head 1, and any other head with head 0.
  CDisplayHead* partner = manager->heads[head->headIndex == 0 ? 1 : 0];
  return partner->initialised ? partner : nullptr;
}

// ---- Switches -------------------------------------------------------------------------------------------------------

BOOL DisplayApplyConfig(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type, void* parameters) {
  if (!manager || !head || !parameters) return FALSE;
  DevLockExpect(head->adapter);
  head->changeFlags = 0;
  CDisplayConfig* config = ConfigListFindByType(ListsOf(manager, head), type);
  // A trial leaves the real configuration alone.
  if (config && !head->trial && config->ApplyRequest(parameters)) return TRUE;
  // A switch wouldn't make the output take them.
  if (config && !head->trial && (type == kConfigTimings || type == kConfigZoom)) return FALSE;
  // Flags set by the attempt mean that the parameters wait for a mode set, which counts as
  // success.
  if (!DisplayHeadConfigParams(head, TRUE, type, parameters)) return head->changeFlags != 0;
  // An active configuration is switched on once more so that the new parameters reach the
  // hardware; SwitchOn then makes a copy of what is on top. Otherwise they are kept for the next
  // switch.
  return !config || config->state != ConfigState::Active || DisplaySetConfigType(manager, head, TRUE, type);
}

BOOL DisplayApplyOrKeep(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t type, void* parameters) {
  ConfigParameters before;
  // Saved before the attempt, since DisplayApplyConfig may store the new parameters and fail only
  // in the switch that follows.
  const BOOL hasParameters = DisplayHeadConfigParams(head, FALSE, type, &before);
  if (DisplayApplyConfig(manager, head, type, parameters)) return TRUE;
  if (hasParameters) DisplayHeadConfigParams(head, TRUE, type, &before);
  return FALSE;
}

BOOL DisplaySetConfigType(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type) {
  if (!manager || !head || type == kConfigNone) return FALSE;
  DevLockExpect(head->adapter);
  head->changeFlags = 0;
  if (enable && !MayStandBeside(manager, head, type)) return FALSE;
  // Colour bars on a head whose output is covered would have nothing to appear on.
  if (enable && type == kConfigColourBars && !MaySwitch(manager, head)) return FALSE;
  if (type == kConfigDefaultModes) {
    // Only the wish is recorded. DisplayRefreshDefaultModes does the actual switch.
    head->defaultModesOn = enable;
    return TRUE;
  }
  if (head->trial) return TrySwitch(manager, head, enable, type);

  const BOOL done = DisplaySwitchConfig(manager, head, enable, type);
  // Done after a failed switch as well, because the attempt may have programmed a desktop again
  // and so lost the view.
  ShowLostView(manager);
  if (done && !enable && IsDesktopType(type)) AgreeOnCovered(manager, head);
  // Not only what changes the layout: a desktop may have waited for its mode set in vain.
  if (done && (IsDesktopType(type) || (type != kConfigModeSet && head->changeFlags & kChangeLayout)))
    StoreTypes(manager, head);
  ForgetPointerShapes(head->adapter);
  // What happened to a lost view or to the stored types doesn't change this answer.
  return done;
}

// Changes what the next mode set will bring back without switching anything now. The earlier
// choice is returned in the same form, so passing it in again undoes the change.
DesktopChoice DisplayChooseDesktop(CPdev* pdev, const DesktopChoice& desktop) {
  CDisplayHead* head = pdev->displayHead;
  DesktopChoice before = {kConfigDesktop, {}};
  static_assert(sizeof(DesktopParameters) == sizeof before.parameters &&
                sizeof(WideParameters) == sizeof before.parameters);  // the longest
  ForStoredTypes(pdev, head, [&](uint32_t type) {
    if (IsDesktopType(type)) before.type = type;
    // TRUE ends the search at the first desktop type. If none is stored, `before` keeps the plain
    // desktop it started with.
    return IsDesktopType(type);
  });
  DisplayHeadConfigParams(head, FALSE, before.type, before.parameters);
  DesktopChoice next = desktop;
  DisplayHeadConfigParams(head, TRUE, next.type, next.parameters);

  uint32_t count = 0, reply;
  const StoreTypeRequest stored = {head->headIndex, 0, desktop.type, 1};
  // The plain desktop needs no entry, because an empty list brings it back anyway. The end mark
  // goes to index 0 then, and to 1 after a stored type.
  if (desktop.type != kConfigDesktop && MiniportRequest232034(&pdev->miniport, &stored, &reply)) ++count;
  const StoreTypeRequest end = {head->headIndex, count, kConfigNone, 0};
  MiniportRequest232034(&pdev->miniport, &end, &reply);
  return before;
}

// Used from inside other switches, so it doesn't clear changeFlags; a caller that starts a new
// request does that first.
BOOL DisplaySwitchConfig(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable, uint32_t type) {
  return enable ? SwitchOn(manager, head, type) : SwitchOff(manager, head, type);
}

BOOL DisplayRefreshDefaultModes(CDisplayConfigManager* manager, CDisplayHead* head, BOOL enable) {
  if (!manager || !head) return FALSE;
  DevLockExpect(head->adapter);
  manager->busy = 1;
  head->changeFlags = 0;
  head->switchDone = 0;

  // Default modes can't come up beside a principal configuration, but switching them off is
  // allowed at any time.
  BOOL done = !enable || !PrincipalConfig(manager);
  if (done && head->trial) {
    done = TrySwitch(manager, head, enable, kConfigDefaultModes);
  } else if (done) {
    CConfigListSet* lists = ListsOf(manager, head);
    CDisplayConfig* config = ConfigListFindByType(lists, kConfigDefaultModes);
    if (!enable && config && config != ConfigListCurrent(lists)) {
      // It isn't on top, so removing it needs no new mode.
      Discard(lists, config);
    } else {
      done = DisplaySwitchConfig(manager, head, enable, kConfigDefaultModes);
      ForgetPointerShapes(head->adapter);
    }
  }
  // Reached on every way through the work above, trial or not, refused or done.
  head->switchDone = 1;
  manager->busy = 0;
  return done;
}

void ScalerReconfigure(CDisplayConfigManager* manager) {
  for (uint32_t head = 0; head < 2; ++head) {
    CDisplayConfig* config = ShownOf(manager, manager->heads[head]);
    CBackEndScaler* scaler = manager->heads[head]->scaler;
    // The views depend on what the scaler shows, so they are applied again only where it took the
    // new program.
    if (config && scaler && config->ProgramScaler(scaler)) ApplyHeadViews(manager, head);
  }
}

BOOL DisplaySwitchPostActions(CDisplayConfigManager* manager, CDisplayHead* head, uint32_t actions) {
  BOOL done = TRUE;
  for (uint32_t index = 0; index < 2; ++index) {
    CPdev* pdev = FindPdevByHead(head->adapter, index);
    if (!pdev) continue;
    CBackEndScaler* scaler = manager->heads[index]->scaler;
    // The bit may be set although the scaler has been released since, so the head is asked again.
    if (actions & ActionOfHead(kActionScaler, index) && scaler) done = ScalerSetEnabled(TRUE, pdev, scaler);
    if (actions & ActionOfHead(kActionOutputProperties, index)) RefreshOutputProperties(pdev);
    if (actions & ActionOfHead(kActionHeadViews, index)) ApplyHeadViews(manager, index);
  }
  CPdev* pdev = DisplayHeadPdev(head);
  // Sent last, when scaler, borders and views are in place, and also when there were no actions.
  if (pdev) NotifyBroadcast(pdev->notifyList, kEventLayoutChanged);
  return done;
}

void NotifyFollowers(CDisplayConfigManager* manager, CDisplayHead* head, int32_t x, int32_t y) {
  DevLockExpect(head->adapter);
  auto follows = [&](CDisplayConfig* config, const CDisplayHead* owner) {
    // A view reacts only to the pointer of the head that it follows, not to that of the head it
    // stands on. Other types take each movement on their own head.
    return config->type != kConfigPartnerView || owner->parameters.partnerView.followedHead == head->headIndex;
  };
  CDisplayConfig* current = ShownOf(manager, head);
  if (current && follows(current, head)) current->PointerMoved(x, y);
  CDisplayConfig* zoom = ConfigListFindByType(ListsOf(manager, head), kConfigZoom);
  // The zoom is asked for separately, as it need not be the configuration that is current.
  if (zoom) zoom->PointerMoved(x, y);
  if (head->headIndex > 1) return;
  // Heads 0 and 1 are each other's partners, 1 - 0 = 1 and 1 - 1 = 0, which is why higher indexes
  // have returned above.
  const CDisplayHead* partner = manager->heads[1 - head->headIndex];
  CDisplayConfig* other = ShownOf(manager, partner);
  if (other && other->type == kConfigPartnerView && follows(other, partner)) other->PointerMoved(x, y);
}
