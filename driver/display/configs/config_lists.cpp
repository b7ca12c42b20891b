/*
 * Keeps the order and the states of a head's configurations without touching the hardware.
 * ConfigListAttach is what changes the lists; the other functions look for the configuration that
 * is current, gives way or comes next. In the exclusive list, attaching or detaching moves the
 * active state to whichever is last.
 */
#include "driver/display/configs/config_lists.h"

#include "driver/core/node_list.h"

namespace {

BOOL Holds(const CConfigList& list, const CDisplayConfig* config) {
  for (CDisplayConfig* entry = list.first; entry; entry = entry->next)
    if (entry == config) return TRUE;
  return FALSE;
}

void SetLastState(CConfigList& list, ConfigState state) {
  if (list.last) list.last->state = state;
}

}  // namespace

BOOL ConfigListAttach(CConfigListSet* set, BOOL attach, CDisplayConfig* config) {
  if (!config) return FALSE;
  CConfigList& list = set->OfKind(config->kind);
  const BOOL isExclusive = config->kind == kListExclusive;
  const BOOL isListed = Holds(list, config);
  if (attach) {
    // The old last one steps down before the new one is linked behind it. Other kinds keep the
    // first of a type: a second is not linked, and the answer is still TRUE.
    if (isExclusive) SetLastState(list, ConfigState::Inactive);
    else if (ConfigListContains(set, config->type)) return TRUE;
    if (isListed) Unlink(&list, config);
    LinkLast(&list, config);
    config->state = ConfigState::Active;
  } else if (isListed) {
    Unlink(&list, config);
    config->state = ConfigState::Inactive;
    // What lay below becomes current again.
    if (isExclusive) SetLastState(list, ConfigState::Active);
  }
  set->followsPointer = ConfigListContains(set, kConfigZoom) || ConfigListContains(set, kConfigPartnerView);
  return TRUE;
}

CDisplayConfig* ConfigListNextAfterDetach(CConfigListSet* set, const CDisplayConfig* config) {
  if (!config || config->kind != kListExclusive) return nullptr;
  CDisplayConfig* last = set->OfKind(kListExclusive).last;
  const BOOL isLast = config == last;
  // One below the top has a successor only if it may be replaced, and then the successor must
  // allow that as well.
  if (!isLast && !(config->flags & kConfigMayReplace)) return nullptr;
  for (CDisplayConfig* entry = last; entry; entry = entry->previous)
    if (entry != config && !entry->leaves && (isLast || entry->flags & kConfigMayReplace)) return entry;
  return nullptr;
}

CDisplayConfig* ConfigListReplaced(CConfigListSet* set, const CDisplayConfig* config) {
  return config && config->kind == kListExclusive ? set->OfKind(kListExclusive).last : nullptr;
}

CDisplayConfig* ConfigListCurrent(CConfigListSet* set) {
  CDisplayConfig* last = set->OfKind(kListExclusive).last;
  // A last entry that was set to inactive for a while hides the whole stack.
  return last && last->state == ConfigState::Active ? last : nullptr;
}

CDisplayConfig* ConfigListFindByType(CConfigListSet* set, uint32_t type) {
  for (const CConfigList& list : set->lists)
    for (CDisplayConfig* entry = list.first; entry; entry = entry->next)
      if (entry->type == type && !entry->leaves) return entry;
  return nullptr;
}
