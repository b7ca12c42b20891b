// The configurations of one head: a stack of exclusive ones, of which the last is current, and two lists of others that
// stand beside it.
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

// These only look. Null when there is none.
CDisplayConfig* ConfigListNextAfterDetach(CConfigListSet* set, const CDisplayConfig* config);  // comes after it
CDisplayConfig* ConfigListReplaced(CConfigListSet* set, const CDisplayConfig* config);         // gives way to this one
CDisplayConfig* ConfigListCurrent(CConfigListSet* set);
CDisplayConfig* ConfigListFindByType(CConfigListSet* set, uint32_t type);
inline BOOL ConfigListContains(CConfigListSet* set, uint32_t type) {
  return ConfigListFindByType(set, type) != nullptr;
}
