// The types of display configuration, and what a head remembers of each: the parameters that were last asked for.
#pragma once

#include "platform/miniport.h"

enum ConfigType : uint32_t {
  kConfigNone = 0,
  kConfigDesktop = 1,       // the ordinary desktop, turned if asked
  kConfigZoom = 2,          // a part of the desktop, enlarged, that follows the pointer
  kConfigPartnerView = 9,   // a view of another head's desktop
  kConfigArrangement = 10,  // the desktop on several outputs, as three options say
  kConfigWide = 11,         // a desktop doubled in width or height over two outputs
  kConfigDefaultModes = 12,
  kConfigModeSet = 13,      // brings the head's configurations back in a new mode
  kConfigBase = 14,         // the same for both heads, in the mode that they have
  kConfigColourBars = 15,
  kConfigGrid = 16,         // a desktop over columns x rows of outputs
  kConfigTimings = 17,      // timings of its own for an output
};

// One record for each type that has parameters.
struct DesktopParameters {
  uint32_t reserved[2];
  uint32_t variant;  // 1, 2
  uint32_t rotation;
};
struct ZoomParameters {
  uint32_t factor;   // 1, 2, 4
  uint32_t panMode;  // see CPanViewport
  uint32_t centred;
};
struct PartnerViewParameters {
  RECTL view;  // of the followed desktop; kept current while the view pans
  uint32_t scalerOption;
  uint32_t panMode;
  RECTL bounds;
  uint32_t followedHead;
  uint32_t ownLayout;  // asks for a layout of its own
  uint32_t mode[5];
  uint32_t rotation;
};
struct ArrangementParameters {
  uint32_t isSecond;    // the second one of the two arrangements
  uint32_t word;        // for the miniport
  uint32_t reflection;  // 1: left and right are exchanged, 2: top and bottom
};
struct WideParameters {
  uint32_t isSideBySide;  // else one output stands above the other
  uint32_t kind;          // 0-2: which of the features that do this
  uint32_t rotation;
  uint32_t turn;          // kTurnsEach: each output's part by itself, else the desktop as a whole
};
inline constexpr uint32_t kTurnsEach = 2;
// Which films the second output shows, and how.
struct DefaultModesParameters { uint32_t aspect, isCut, aspectMode, drawnFilms, reserved, ignoresPace; };
struct ModeSetParameters {
  uint32_t width, height, bitsPerPixel, refresh;
  uint32_t reserved;
  uint32_t kept[4];        // belongs to the head, and stays as it is
  uint32_t readParameter;  // goes with the request for a configuration block
};
struct ColourBarsParameters { uint32_t pattern, reserved[2]; };
struct GridParameters { uint32_t columns, rows; };
struct TimingParameters {
  uint32_t refresh;
  uint32_t accepted;
  uint32_t adjustment;  // 1-10
  uint32_t store;       // 1-8
  uint32_t output;
  uint32_t selector;
};
// A head has all of them. Whoever changes one type's works on a copy, which can be of any type.
struct HeadParameters {
  DesktopParameters desktop;
  ZoomParameters zoom;
  PartnerViewParameters partnerView;
  ArrangementParameters arrangement;
  WideParameters wide;
  DefaultModesParameters defaultModes;
  ModeSetParameters modeSet;
  ColourBarsParameters colourBars;
  GridParameters grid;
  TimingParameters timing;
};
union ConfigParameters {
  DesktopParameters desktop;
  ZoomParameters zoom;
  PartnerViewParameters partnerView;
  ArrangementParameters arrangement;
  WideParameters wide;
  DefaultModesParameters defaultModes;
  ModeSetParameters modeSet;
  ColourBarsParameters colourBars;
  GridParameters grid;
  TimingParameters timing;
};
static_assert(sizeof(PartnerViewParameters) == 72 && sizeof(ModeSetParameters) == 40 && sizeof(TimingParameters) == 24);

// The mode of an output that mirrors video, beside the parameters of the default modes.
struct MirrorMode {
  uint32_t width, height, bitsPerPixel, refresh;
  uint32_t surface;  // address of what is shown
  uint32_t index;    // on a trial: which of the default modes
};

// CDisplayHead::changeFlags: what a configuration would change about the head.
enum HeadChange : uint32_t {
  kChangeRefresh = 1u << 0,
  kChangeSize = 1u << 1,
  kChangeDepth = 1u << 2,
  kChangeOutputs = 1u << 3,
  kChangePicture = 1u << 4,  // nothing but a mode set is needed
  kChangeDefaultModes = 1u << 5,
  kChangeLayout = 1u << 6,  // another configuration block
  kChangeSpanning = 1u << 7,
  kChangePartition = 1u << 8,  // kParameterIsPartitioned is set, or has changed
  kChangeTimings = 1u << 9,
};
