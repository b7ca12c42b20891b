// The board's control panel: a program that sees and changes what the driver lets utilities change. It knows the driver
// by escapes alone.
//
//   host::ControlPanel panel(*driver, display);
//   for (const auto& output : panel.Outputs()) Draw(output.place, output.monitor);
//   panel.Zoom(2);
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "host/engine/engine.h"
#include "platform/utility.h"

namespace host {

struct PanelMode {
  uint32_t width, height, refresh;
  auto operator<=>(const PanelMode&) const = default;
};

// What a monitor says, read by the panel. Modes are empty when the data aren't whole.
struct MonitorDescription {
  explicit MonitorDescription(const std::vector<uint8_t>& data);
  std::string maker;
  std::vector<PanelMode> modes;  // the preferred one first
};

class ControlPanel {
 public:
  using Words = std::vector<uint32_t>;

  // The display needs a desktop whenever something is asked.
  ControlPanel(Driver& driver, Display& display) : driver_(driver), display_(display) {}

  // Any request. Words that didn't come back are 0.
  struct Reply {
    uint32_t result;
    Words words;
    uint32_t operator[](uint32_t i) const { return words[i]; }
    Words Part(uint32_t first, uint32_t count) const { return {words.begin() + first, words.begin() + first + count}; }
    template <class Record> const Record& As() const { return reinterpret_cast<const Record&>(words[0]); }
  };
  Reply Ask(uint32_t code, const Words& fields = {}, uint32_t replyBytes = kServiceBytes);
  bool Tell(uint32_t code, const Words& fields = {}) {
    const Reply reply = Ask(code, fields);
    return reply.result == kServed && reply[0] == 1;
  }

  // ---- Outputs
  struct Output {
    uint32_t number;
    OutputDescription::Type type;
    bool isUsable;
    bool isPlaced;            // a pipe shows something on it
    bool isOwn;               // it shows this display's desktop
    RECTL place;              // its part of the desktop, turned like the picture
    RECTL shown;              // what a zoom leaves of that
    uint32_t clock;           // of pixels, in kHz
    std::vector<uint8_t> monitor;
  };
  std::vector<Output> Outputs();  // that have a monitor attached
  // Pixels of 32 bits in the current process's memory, not turned; null when there are none.
  uint32_t* CopyDesktop();

  std::optional<PanelMode> PreferredTiming();
  bool SetPreferredTiming(const PanelMode& mode);
  std::vector<PanelMode> Timings();
  // How wide and high a pixel becomes: 1, 2 or 4.
  bool Zoom(uint32_t factor) { return Tell(kSetZoom, {factor}); }
  POINTL MoveView(POINTL to);

  // ---- Screens, whose keys name ramps
  struct Screen {
    uint32_t key, flags, number;
    RECTL desktop;
  };
  std::vector<Screen> Screens();
  template <uint32_t count> struct Ramps {
    uint16_t entries[3][count];
    bool operator==(const Ramps&) const = default;
  };
  using CoarseRamps = Ramps<256>;
  using FineRamps = Ramps<1024>;
  bool LoadRamps(uint32_t key, const CoarseRamps& ramps);
  bool LoadRamps(uint32_t key, const FineRamps& ramps);
  bool ReadRamps(uint32_t key, CoarseRamps& ramps);
  bool ReadRamps(uint32_t key, FineRamps& ramps);

  // ---- Colours of films and the like, by the kind of output
  enum Control : uint32_t { kBrightness = 2, kContrast = 4, kGamma = 5, kHue = 6, kSaturation = 7 };
  bool SetColour(uint32_t kind, Control control, int32_t value) {
    return Tell(kSetColour, {0, kind, control, static_cast<uint32_t>(value)});
  }

  // ---- Features of the desktop
  struct Change {
    bool isDone;
    uint32_t flags, width, height, bitsPerPixel;
  };
  Change SwitchFeature(uint32_t feature, bool isOn, bool isTest = false);

  // ---- Settings, by number
  SettingState ReadSetting(uint32_t number) { return Ask(kAskSetting, {number}).As<SettingState>(); }
  bool ChangeSetting(uint32_t number, uint32_t value) { return Tell(kSetSetting, {number, value, 0}); }

  // ---- Profiles: settings for programs of one name
  bool StoreProfile(const std::string& program, const Words& record);
  bool BindProcess(uint32_t process, const std::string& program);

  // ---- Films on the second output
  // Those of this process, whose pictures have the first aspect.
  bool ShowFilms(uint32_t process, float aspect, float outputAspect = 4.0f / 3);

  // ---- Changes
  // What other programs have changed since somebody last asked.
  struct News {
    uint32_t flags, width, height;
  };
  News FetchNews();
  // Sets the current process's event whenever there is some. Each registration has a key of its own.
  bool Follow(HANDLE event, uint32_t key);
  bool Unfollow(HANDLE event, uint32_t key);

 private:
  uint32_t Escape(ULONG escape, Words& request, void* reply, uint32_t replyBytes);
  bool Register(HANDLE event, uint32_t key, bool isOn);

  Driver& driver_;
  Display& display_;
};

}  // namespace host
