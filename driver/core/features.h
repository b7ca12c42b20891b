// The objects behind settings.h: one switch for each setting, in the order in which they are evaluated.
#pragma once

#include "driver/core/settings.h"

class CConfigOption;

// When a switch is evaluated.
enum SwitchMask : uint32_t {
  kSwitchAtStart = 1,    // when its set is built
  kSwitchAtRefresh = 2,  // when another device of the board starts, and when one is enabled again
  kSwitchAll = 0xFFFFFFFF,
};

// Holds the effective value of one setting.
class CFeatureSwitch : public DevObject {
 public:
  CFeatureSwitch(uint32_t mask, CConfigOption* option, uint32_t parameter, const CFeatureSwitch* partner);
  virtual ~CFeatureSwitch() = default;

  void Evaluate(CPdev* pdev);
  // What was stored just now counts already.
  void Take(CPdev* pdev, uint32_t value);
  uint32_t Value() const { return value_; }
  uint32_t RawValue() const { return rawValue_; }
  uint32_t Mask() const { return mask_; }

 protected:
  virtual uint32_t Read(CPdev* pdev);
  virtual uint32_t Effective(CPdev* pdev, uint32_t value);

  uint32_t mask_;
  uint32_t rawValue_;              // as stored or reported
  uint32_t value_ = 0;             // written once in each evaluation: others read it meanwhile
  CConfigOption* option_;          // null: computed without one
  uint32_t parameter_;             // id of the parameter that the miniport reports
  const CFeatureSwitch* partner_;  // the switch that this one depends on
};

struct CFeatureSet : DevObject {
  static constexpr uint32_t kListRoom = 160;

  virtual ~CFeatureSet();

  CFeatureSwitch* list[kListRoom] = {};  // owns the switches
  uint32_t count = 0;
};

class CDeviceFeatureSet : public CFeatureSet {
 public:
  // Evaluates nothing yet. *ok is FALSE when memory is refused; the set is then empty.
  CDeviceFeatureSet(BOOL* ok, CPdev* pdev);

  CFeatureSwitch* switches[static_cast<uint32_t>(Setting::Count)] = {};
};

class CPdevFeatureSet : public CFeatureSet {
 public:
  CPdevFeatureSet(BOOL* ok, CPdev* pdev);

  CFeatureSwitch* switches[static_cast<uint32_t>(HeadSetting::Count)] = {};
};

BOOL FeatureSetAdd(CFeatureSet* set, CFeatureSwitch* feature);
// Acts on the switches whose mask shares a bit with the given one.
void FeatureSetRefresh(CFeatureSet* set, CPdev* pdev, uint32_t mask);
void FeatureSetDestroyAll(CFeatureSet* set);
