// The configurations of one head: a stack of exclusive ones whose last is current, and two lists of additive ones.
#pragma once

#include "driver/display/configs/display_config.h"

struct CConfigList {
  CDisplayConfig* first = nullptr;
  CDisplayConfig* last = nullptr;
};

// The configurations belong to the manager. One of them is in one list at most.
struct CConfigListSet : DevObject {
  CConfigList lists[3];  // by ConfigListKind - 1
  BOOL followsPointer = FALSE;  // one of them wants to know where it is

  CConfigList& OfKind(uint32_t kind) { return lists[kind - 1]; }
};

// FALSE for null.
BOOL ConfigListAttach(CConfigListSet* set, BOOL attach, CDisplayConfig* config);

// These change nothing. Null when there is none.
CDisplayConfig* ConfigListNextAfterDetach(CConfigListSet* set, const CDisplayConfig* config);  // takes its place
CDisplayConfig* ConfigListReplaced(CConfigListSet* set, const CDisplayConfig* config);         // loses its place
CDisplayConfig* ConfigListCurrent(CConfigListSet* set);
CDisplayConfig* ConfigListFindByType(CConfigListSet* set, uint32_t type);
inline BOOL ConfigListContains(CConfigListSet* set, uint32_t type) {
  return ConfigListFindByType(set, type) != nullptr;
}
