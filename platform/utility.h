// How the board's utilities, its control panel among them, talk to the driver: by an escape whose input begins with a
// header, in which a code says what is asked, and goes on with the fields of that code. The reply has no header.
#pragma once

#include "platform/miniport.h"

enum UtilityEscape : uint32_t {
  kEscapeQuerySupport = 8,  // whether the driver knows an escape
  kEscapeUtility = 0x800A,
  kEscapeUtility2 = 0x80060608,      // the same
  kEscapeUtilityLarge = 0x80021119,  // for requests about screens, also those with fine ramps
  kEscapeSmoothing = 0x80090002,     // switches the smoothing of 3D pictures off, and on again
};

struct UtilityHeader {
  uint32_t code;
  uint32_t inputBytes;   // that the caller supplies, this header included
  uint32_t outputBytes;  // that it accepts
};
static_assert(sizeof(UtilityHeader) == 12);
inline constexpr uint32_t kServiceBytes = 2148;  // the largest request and the largest reply, but for fine ramps

// What the escape answers.
enum UtilityResult : uint32_t {
  kNotServed = 0,  // nobody knows the code
  kServed = 1,     // the reply goes to the caller, and says whether it was done
  kRequestFailed = 0xFFFFFFFF,
};

// The upper half of a code is its group. A number at a name's end is the miniport's request that answers.
enum UtilityCode : uint32_t {
  // ---- Driver, board and desktop
  kAskInterfaceVersion = 0,
  kAskBoard = 1,
  kAskCapabilities = 2,
  kAskDesktopSize = 3,
  kAskHead = 4,
  kAskHeadClocks = 5,
  kAskBoardVersion = 6,
  kAskMemory = 7,
  kAskHeadCapabilities = 8,  // and how many modes have been set
  kAskBoardState = 9,
  kAskFileNames = 10,
  kAskTiming = 11,
  kAskBoardName = 12,
  kAskChannelMasks = 14,
  kCopyDesktop = 15,
  kAskPointer = 16,

  // ---- Changes, and films on the second output
  kFollowDisplay = 0x10001,
  kAskChange = 0x10002,  // since somebody last asked
  kAskMiniportWord = 0x10003,
  kSetFilmWindows = 0x10008,  // or asks whose windows are wanted
  kTellOfHead = 0x10009,  // those who follow it
  kShowNamedFrame = 0x1000A,

  // ---- Features of the display, by FeatureNumber
  kAskFeatureAvailable = 0x40001,
  kAskFeature = 0x40002,
  kSetFeature = 0x40003,
  kAskFeatureParameters = 0x40004,
  kSetFeatureParameters = 0x40005,
  kAskMiniport232200 = 0x40006,
  kAskListedMode = 0x40007,
  kAskMiniport23220C = 0x40008,
  kTryFeature = 0x40009,
  kAskOutputParameters = 0x4000A,  // of a feature that each output has for itself
  kSetOutputParameters = 0x4000B,
  kAskOutputOrder = 0x4000C,
  kSetOutputOrder = 0x4000D,
  kShowNextFilm = 0x4000E,  // on the second output
  kSetFilmProcess = 0x4000F,
  kSetFilmOptions = 0x40010,
  kAskFilmOptions = 0x40011,  // whether there are any

  // ---- Colours of films, by the kind of output
  kAskColour = 0x50001,
  kSetColour = 0x50002,

  // ---- Outputs
  kAskOutputClock = 0x60001,
  kAskOutput = 0x60002,       // OutputDescription
  kAskOutputState = 0x60003,  // OutputState
  kAskOutputs = 0x60004,      // that the head uses
  kAskOutputPlace = 0x60005,

  // ---- Profiles: settings for programs of one name
  kSetProcessProfile = 0x70000,
  kAskProfileCapabilities = 0x70001,
  kAskProfile = 0x70002,
  kSetProfile = 0x70003,
  kRemoveProfile = 0x70004,
  kAskProcessSettings = 0x70005,

  // ---- Screens and their gamma ramps
  kAskDesktopAndView = 0x80001,
  kAskScreenCount = 0x80002,
  kAskScreens = 0x80003,  // ScreenList
  kSetRamps = 0x80004,
  kAskRamps = 0x80005,
  kAskMiniport2320C8 = 0x80006,
  kAskMiniport2320CC = 0x80007,
  kSetFineRamps = 0x80008,  // of 1024 entries, which only the large escape has room for
  kAskFineRamps = 0x80009,
  kAskModeListSize = 0x8000A,
  kAskModeList = 0x8000B,
  kAskBoardDescription = 0x8000C,

  // ---- Modes, timings, and the view of an enlarged desktop
  kTryMode = 0x10000000,
  kSetMode = 0x10000001,
  kTryTiming = 0x10000002,
  kSetTiming = 0x10000003,
  kAskView = 0x10000004,
  kSetView = 0x10000005,
  kAskZoom = 0x10000006,
  kSetZoom = 0x10000007,
  kAskAdjustedTiming = 0x10000008,
  kAskKnownViews = 0x1000000C,

  // ---- Settings, by number
  kAskOldSetting = 0x20000000,  // older utilities have numbers of their own
  kSetOldSetting = 0x20000001,
  kAskSetting = 0x2000000E,  // SettingState
  kSetSetting = 0x2000000F,  // SettingChange

  // ---- Always refused
  kAskNothing = 0x30000000,

  // ---- Heads and their monitors
  kFollowView = 0x40000000,
  kSetViewCentred = 0x40000001,
  kAskViewCentred = 0x40000002,
  kSetValue = 0x40000005,  // that the miniport keeps under a name
  kAskValue = 0x40000006,
  kAskOutputOption = 0x40000007,  // and whether the monitor has timings of its own
  kSetOutputOption = 0x40000008,
  kTryModeTiming = 0x40000009,  // a mode with the timing that it would have
  kAskModeTiming = 0x4000000A,
  kCheckMonitor = 0x4000000B,   // another one loses its names
  kAskMonitorMode = 0x4000000C,
  kAskRateTiming = 0x4000000D,  // for one of the rates that a mode offers
  kSetPanMode = 0x40000010,
  kAskPanMode = 0x40000011,
  kSetMonitorNames = 0x40000012,
  kAskMonitorNames = 0x40000013,
  kFollowHead = 0x40000014,
  kSetMonitorTimings = 0x40000016,
  kTrySizeTiming = 0x40000017,  // like kTryTiming, for a desktop of another size

  // ---- Properties of outputs, by the kind of output
  kAskSecondPropertyFlag = 0x60000000,  // some kinds have a second one
  kAskSecondProperty = 0x60000001,
  kSetSecondProperty = 0x60000002,
  kAskPropertyRange = 0x60000003,
  kAskProperty = 0x60000004,
  kSetProperty = 0x60000005,
  kAskOutputWord = 0x60000006,
  kAskInformationWord = 0x60000007,
  kAskInformationStatus = 0x60000008,
  kAskConnector = 0x60000009,
  kResetProperties = 0x6000000A,
  kAskHeadState = 0x6000000B,
  kSetHeadState = 0x6000000C,
  kAskOutputFlags = 0x60000010,

  // ---- Preferred timings
  kSetPreferredTiming = 0x7000000D,
  kAskPreferredTiming = 0x7000000E,
  kAskListedTiming = 0x70000017,

  // ---- The miniport
  kAskMiniport = 0x80000001,  // whatever the words say
  kAskRawData = 0x80000002,
  kAskMiniport232118 = 0x80000004,
  kSetDisplay = 0x80000005,
  kSetDisplaySize = 0x80000006,
  kRestoreDisplay = 0x80000007,

  // ---- Others
  kLendEvent = 0x90000001,  // or take it back
  kAskDebugOption = 0xA0000000,

  // ---- The second output, and doubled desktops
  kAskSecondOutput = 0xB0000003,
  kSetSecondOutput = 0xB0000004,
  kShareDoubledPicture = 0xB000000E,
  kAskPointerKind = 0xB000000F,
  kAskDamage = 0xB0000010,
  kSetWholeCopy = 0xB0000011,  // which copy of one pixel stands for the whole desktop
};

// What only other boards have. The answers are zeros.
inline constexpr uint32_t kOtherBoardsCodes[] = {
    13,         0x1000000B, 0x1000000D, 0x20000002, 0x20000003, 0x20000004, 0x20000005, 0x20000006, 0x20000007,
    0x20000008, 0x20000009, 0x2000000A, 0x2000000B, 0x40000003, 0x40000004, 0x4000000E, 0x4000000F, 0x40000015,
    0x6000000D, 0x6000000E, 0x6000000F, 0x60000011, 0x60000012, 0x80000000, 0x90000000, 0x9000FFFF};

// ---- Features of the display ----------------------------------------------------------------------------------------

enum FeatureNumber : uint32_t {
  kFeatureArrangement = 1,
  kFeatureDefaultModes = 2,
  kFeatureWide = 3, kFeatureWide1 = 17, kFeatureWide2 = 27,
  kFeatureSpanning = 4, kFeatureSpanning1 = 18, kFeatureSpanning2 = 28,
  kFeaturePartnerView = 5, kFeaturePartnerView2 = 23, kFeaturePartnerView3 = 25,
  kFeatureOutputState = 6, kFeatureOutputState2 = 13, kFeatureOutputState3 = 14,
  kFeatureMonitorWords = 7,
  kFeaturePartnerDesktop = 8,
  kFeatureRotation = 9,
  kFeatureBoardSwitch = 10,
  kFeatureBorders = 11,
  kFeatureColourBars = 12,
  kFeatureGrid3x1 = 16, kFeatureGrid4x1 = 21, kFeatureGrid2x2 = 22,
  kFeatureDesktop = 19, kFeatureDesktop2 = 26,
  kFeatureGaps = 20,
  kFeatureTimings = 100,
  kFeaturePreferredMode = 101,
};

// ---- Outputs --------------------------------------------------------------------------------------------------------

struct OutputDescription {
  enum Type : uint32_t { kPlain = 1, kWithMonitorData = 2, kType3 = 3, kType4 = 4, kType5 = 5 };
  enum Flag : uint32_t { kUsable = 1, kSelected = 2 };
  struct TimingRange { uint32_t first, second, reserved, third; };

  uint32_t isValid;
  uint32_t type;
  uint32_t flags;
  uint32_t monitorDataBytes;
  uint8_t monitorData[256];
  uint32_t rangeWords[2];
  TimingRange ranges[12];
};
static_assert(sizeof(OutputDescription) == 472 && offsetof(OutputDescription, ranges) == 280);

struct OutputState {
  enum Flag : uint32_t { kCanShowFilms = 1, kIsPlaced = 2, kIsConfigured = 4, kIsDetected = 8 };
  enum Role : uint32_t { kFilms = 1, kMirrors = 2, kDefaultModes = 8 };

  uint32_t isValid;
  uint32_t isAttached;
  uint32_t hasPipe;
  RECTL part;   // of the desktop that it belongs to
  RECTL shown;  // what a zoom leaves of that
  uint32_t flags;
  uint32_t roles;
};
static_assert(sizeof(OutputState) == 52 && offsetof(OutputState, shown) == 28);

// ---- Screens --------------------------------------------------------------------------------------------------------

struct ScreenRecord {
  enum Flag : uint32_t {
    kFirstPair = 1, kSecondPair = 2,  // of the board's outputs
    kOwnDesktop = 4, kOtherDesktop = 8,
    kListed = 16, kShows = 32, kAlternate = 64,
    kOrdinaryType = 128,
    kDeepColour = 16 << 8,
  };
  static constexpr uint32_t kDualHeadShift = 8;
  static constexpr uint32_t kKeyType3 = 8;
  static constexpr LONG kUnknown = -0x7FFFFFFF - 1;  // where no desktop is

  uint32_t reserved0;
  uint32_t key;  // of its ramps, too: bits 0-3 the output, 4-7 the pipe, 8-11 see kKeyType3, then the board
  uint32_t flags;
  POINTL position;
  SIZEL desktop;
  POINTL range;  // in which the view moves; while the output shows something, where the view is
  SIZEL view;
  uint16_t board[4];
  uint32_t number, type;
  uint32_t monitorDataBytes;
  uint8_t monitorData[128];
};
static_assert(sizeof(ScreenRecord) == 192 && offsetof(ScreenRecord, board) == 44);
struct ScreenList { uint32_t count; ScreenRecord screens[kOutputs]; };
static_assert(sizeof(ScreenList) == 772);

// ---- Settings -------------------------------------------------------------------------------------------------------

// Switches are 1 when they are on, 2 when they are off.
enum UtilitySetting : uint32_t {
  kSettingFullScreen = 1,       // programs that fill the screen get ten bits a channel
  kSettingAAMode = 2,
  kSettingFiltering = 3,
  kSettingFlipOnVBlank = 4,
  kSettingDeepTargets = 6,      // so do 3D pictures where the desktop is shown as another picture
  kSettingTextGamma = 8,        // in tenths
  kSettingSecondMemory = 9,
  kSettingPointerSize = 10,
  kSettingPointerColours = 11,
  kSettingDecoder = 12,
  kSettingOverlays = 13,
  kSettingGreyPictures = 14,    // of this, 17 and 23 one is on
  kSettingGreyPalette = 15,     // see kParameterGreyPalette
  kSettingConfiguration = 16,
  kSettingDeepPictures = 17,
  kSettingOverlayPitch = 18,
  kSettingOverlayAutoFlip = 19,
  kSettingOverlayEmulation = 20,
  kSettingStereo = 21,
  kSettingHeadSwitch = 22,
  kSettingPlainPictures = 23,
  kSettingSecondOutput = 24,
  kSettingOverlayPitchYuy2 = 25,
};
struct SettingState { uint32_t valid, current, reference; };
struct SettingChange { uint32_t isDone = 0, flags = 0, width = 0, height = 0, bitsPerPixel = 0; };
static_assert(sizeof(SettingState) == 12 && sizeof(SettingChange) == 20);
