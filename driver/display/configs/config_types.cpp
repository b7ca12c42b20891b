/*
 * Turns a type number into a configuration object, built here for the two switch types and by the
 * family functions for the rest; only view types are also given the view set.
 */
#include "driver/display/configs/config_types.h"

namespace {

// Has nothing of its own to show: switching it re-establishes the head's other configurations.
class CSwitchConfig : public CDisplayConfig {
 public:
  CSwitchConfig(uint32_t type, CDisplayHead* head) : CDisplayConfig(type, head) {
    kind = kListSwitch;
    flags |= kConfigAttachLater;
  }
};

class CDisplayConfigType13 final : public CSwitchConfig {
 public:
  explicit CDisplayConfigType13(CDisplayHead* head) : CSwitchConfig(kConfigModeSet, head) {}
};

class CDisplayConfigType14 final : public CSwitchConfig {
 public:
  explicit CDisplayConfigType14(CDisplayHead* head) : CSwitchConfig(kConfigBase, head) {}
};

}  // namespace

CDisplayConfig* DisplayConfigNew(uint32_t type, CDisplayHead* head, CHeadViewSet* views) {
  switch (type) {
    case kConfigModeSet: return new CDisplayConfigType13(head);
    case kConfigBase: return new CDisplayConfigType14(head);
    case kConfigZoom:
    case kConfigPartnerView: return ViewConfigNew(type, head, views);
    case kConfigDefaultModes: return DefaultModesConfigNew(head);
    case kConfigTimings: return TimingConfigNew(head);
    case kConfigColourBars: return ColourBarsConfigNew(head);
    // The desktop family gets whatever has no case, kConfigNone and unknown numbers included, so a
    // new type of another family needs its own case here.
    default: return DesktopConfigNew(type, head);
  }
}
