// The board's miniport as the driver sees it: device requests with their block sizes, and the memory that it lends to
// every device of a board.
#pragma once

#include "platform/ddi.h"

// ---- Device requests -----------------------------------------------------------------------------------------------

// A request code: device type video, buffered, any access.
constexpr uint32_t VideoRequest(uint32_t function) { return 0x230000u | function << 2; }

// Standard requests.
inline constexpr uint32_t IOCTL_VIDEO_QUERY_AVAIL_MODES = VideoRequest(0x100);
inline constexpr uint32_t IOCTL_VIDEO_QUERY_NUM_AVAIL_MODES = VideoRequest(0x101);
inline constexpr uint32_t IOCTL_VIDEO_RESET_DEVICE = VideoRequest(0x105);
inline constexpr uint32_t IOCTL_VIDEO_SET_COLOR_REGISTERS = VideoRequest(0x107);
inline constexpr uint32_t IOCTL_VIDEO_MAP_VIDEO_MEMORY = VideoRequest(0x110);
inline constexpr uint32_t IOCTL_VIDEO_UNMAP_VIDEO_MEMORY = VideoRequest(0x111);
inline constexpr uint32_t IOCTL_VIDEO_QUERY_PUBLIC_ACCESS_RANGES = VideoRequest(0x112);
inline constexpr uint32_t IOCTL_VIDEO_FREE_PUBLIC_ACCESS_RANGES = VideoRequest(0x113);
inline constexpr uint32_t IOCTL_VIDEO_SHARE_VIDEO_MEMORY = VideoRequest(0x114);
inline constexpr uint32_t IOCTL_VIDEO_UNSHARE_VIDEO_MEMORY = VideoRequest(0x115);
inline constexpr uint32_t IOCTL_VIDEO_SET_COLOR_LUT_DATA = VideoRequest(0x11F);

// Private requests of this board.
enum BoardRequest : uint32_t {
  kRequestApplyConfig = 0x232000,
  kRequestApplyConfigEx = 0x232004,
  kRequestConfigModeInForce = 0x232008,
  kRequestWriteConfigA = 0x23200C,
  kRequestWriteConfigB = 0x232010,
  kRequestCustomTimingQuery = 0x232014,
  kRequestCustomTimingApply = 0x232018,
  kRequestCustomTimingBuild = 0x23201C,
  kRequestCustomTimingCheck = 0x232020,
  kRequestValidateConfig = 0x232024,
  kRequestConfigKeyQuery = 0x232028,
  kRequestQueryConfig = 0x23202C,
  kRequestStoredTypeRead = 0x232030,
  kRequestStoredTypeWrite = 0x232034,
  kRequestResolveConfigMode = 0x232038,
  kRequestUtilityTable = 0x232080,
  kRequestHeadInfo = 0x232084,
  kRequestOutputFlags = 0x23208C,
  kRequestGetOutputBlock = 0x232090,
  kRequestSetOutputBlock = 0x232094,
  kRequestGetOutputDword = 0x232098,
  kRequestGetHeadDword = 0x23209C,
  kRequestPreferredTiming = 0x2320A0,
  kRequest2320A4 = 0x2320A4,
  kRequestQueryInfo = 0x2320A8,
  kRequest2320AC = 0x2320AC,
  kRequest2320B0 = 0x2320B0,
  kRequestSetColorAdjust = 0x2320B4,
  kRequestGetColorAdjust = 0x2320B8,
  kRequestMonitorData = 0x2320BC,
  kRequestSetGammaRamp = 0x2320C0,
  kRequestGetGammaRamp = 0x2320C4,
  kRequest2320C8 = 0x2320C8,
  kRequest2320CC = 0x2320CC,
  kRequestTimingRanges = 0x2320D0,
  kRequestInverseRamp = 0x2320D4,
  kRequestPreferredMode = 0x2320D8,
  kRequestSetPreferredMode = 0x2320DC,
  kRequestReadModeList = 0x2320E0,
  kRequestWriteValue = 0x232100,
  kRequestReadValue = 0x232104,
  kRequestSetParam = 0x232110,
  kRequestGetParamEx = 0x232114,
  kRequest232118 = 0x232118,
  kRequestOutputTiming = 0x23211C,
  kRequestOutputTimingApply = 0x232120,
  kRequestMonitorCheck = 0x232124,
  kRequest232128 = 0x232128,
  kRequestGetParam = 0x23212C,
  kRequestSetHeadParam = 0x232130,
  kRequestDisplayChange = 0x232134,
  kRequestDisplaySize = 0x232138,
  kRequestZoomQuery = 0x232180,
  kRequestViewSizeCheck = 0x232184,
  kRequestUtilityPassThrough = 0x232190,
  kRequestOverlayUnit = 0x232198,
  kRequest23219C = 0x23219C,
  kRequestRawData = 0x2321A0,
  kRequest232200 = 0x232200,
  kRequest232204 = 0x232204,
  kRequest232208 = 0x232208,
  kRequest23220C = 0x23220C,
  kRequestAnnounce = 0x232280,
  kRequestAllocSysPages = 0x232284,
  kRequestFreeSysPages = 0x232288,
  kRequestInterruptSource = 0x232290,
  kRequestFenceNotifications = 0x232294,
  kRequestQueueInterrupt = 0x232298,
  kRequestUnitInterrupt = 0x23229C,
  kRequestFlipUnits = 0x2322A0,
  kRequestPresenterMode = 0x2322A8,
  kRequestEventSource = 0x2322AC,
  kRequestAllocMemory = 0x2322B0,
  kRequestFreeMemory = 0x2322B4,
  kRequestModeOverride = 0x2322B8,
  kRequestWriteEvent = 0x2322BC,
  kRequestBlankEvent = 0x2322C0,
  kRequestStartNotice = 0x2322C4,
  kRequestMapNonLocalRange = 0x23300C,
  kRequestUnmapNonLocalRange = 0x233010,
  kRequestQueryHead = 0x23301C,
  kRequestPdevEnabled = 0x233020,
  kRequestModeNumber = 0x233024,
  kRequestMapAperturePages = 0x233030,
  kRequestUnmapAperturePages = 0x233034,
  kRequestAttach = 0x233038,
  kRequestDetach = 0x233040,
  kRequestSendConfig = 0x233048,
  kRequestBoardId = 0x23304C,
  kRequestCurrentConfig = 0x233054,
  kRequestAllocHeapPages = 0x23305C,
  kRequestFreeHeapPages = 0x233060,
  kRequestReenableNotice = 0x233070,
  kRequestModeRecordCount = 0x233074,
  kRequestModeRecordList = 0x233078,
};

struct RequestShape {
  uint32_t code;
  uint32_t inputBytes;
  uint32_t outputBytes;
};
inline constexpr uint32_t kAnySize = 0xFFFFFFFF;

// Sizes of the fixed blocks that go in and come back.
inline constexpr RequestShape kRequestShapes[] = {
    {IOCTL_VIDEO_QUERY_AVAIL_MODES, 0, kAnySize},
    {IOCTL_VIDEO_QUERY_NUM_AVAIL_MODES, 0, 8},
    {IOCTL_VIDEO_RESET_DEVICE, 0, 0},
    {IOCTL_VIDEO_SET_COLOR_REGISTERS, 1028, 0},
    {IOCTL_VIDEO_MAP_VIDEO_MEMORY, 4, 16},
    {IOCTL_VIDEO_UNMAP_VIDEO_MEMORY, 4, 0},
    {IOCTL_VIDEO_QUERY_PUBLIC_ACCESS_RANGES, 0, 12},
    {IOCTL_VIDEO_FREE_PUBLIC_ACCESS_RANGES, 4, 0},
    {IOCTL_VIDEO_SHARE_VIDEO_MEMORY, 16, 12},
    {IOCTL_VIDEO_UNSHARE_VIDEO_MEMORY, 16, 0},
    {IOCTL_VIDEO_SET_COLOR_LUT_DATA, 1544, 0},
    {kRequestApplyConfig, 1796, 88},
    {kRequestApplyConfigEx, 2792, 88},
    {kRequestConfigModeInForce, 84, 4},
    {kRequestWriteConfigA, 1712, 4},
    {kRequestWriteConfigB, 1720, 4},
    {kRequestCustomTimingQuery, 1804, 68},
    {kRequestCustomTimingApply, 2852, 4},
    {kRequestCustomTimingBuild, 1872, 68},
    {kRequestCustomTimingCheck, 1864, 8},
    {kRequestValidateConfig, 1800, 260},
    {kRequestConfigKeyQuery, 8, 16},
    {kRequestQueryConfig, 16, 1716},
    {kRequestStoredTypeRead, 8, 12},
    {kRequestStoredTypeWrite, 16, 4},
    {kRequestResolveConfigMode, 1796, 992},
    {kRequestUtilityTable, 772, 4},
    {kRequestHeadInfo, 4, 888},
    {kRequestOutputFlags, 4, 16},
    {kRequestGetOutputBlock, 8, 52},
    {kRequestSetOutputBlock, 52, 4},
    {kRequestGetOutputDword, 4, 4},
    {kRequestGetHeadDword, 4, 4},
    {kRequestPreferredTiming, 16, 4},
    {kRequest2320A4, 12, 4},
    {kRequestQueryInfo, 1, 132},
    {kRequest2320AC, 4, 8},
    {kRequest2320B0, 4, 4},
    {kRequestSetColorAdjust, 32, 4},
    {kRequestGetColorAdjust, 4, 32},
    {kRequestMonitorData, 20, 4},
    {kRequestSetGammaRamp, 1552, 4},
    {kRequestGetGammaRamp, 8, 1540},
    {kRequest2320C8, 32, 28},
    {kRequest2320CC, 24, 28},
    {kRequestTimingRanges, 4, 152},
    {kRequestInverseRamp, 8, 8},
    {kRequestPreferredMode, 4, 20},
    {kRequestSetPreferredMode, 20, 4},
    {kRequestReadModeList, 1, 1032},
    {kRequestWriteValue, 1228, 4},
    {kRequestReadValue, 204, 1032},
    {kRequestSetParam, 8, 4},
    {kRequestGetParamEx, 4, 8},
    {kRequest232118, 12, 68},
    {kRequestOutputTiming, 140, 72},
    {kRequestOutputTimingApply, 208, 4},
    {kRequestMonitorCheck, 128, 4},
    {kRequest232128, 8, 8},
    {kRequestGetParam, 8, 8},
    {kRequestSetHeadParam, 12, 4},
    {kRequestDisplayChange, 76, 4},
    {kRequestDisplaySize, 12, 4},
    {kRequestZoomQuery, 8, 4},
    {kRequestViewSizeCheck, 12, 4},
    {kRequestUtilityPassThrough, kAnySize, kAnySize},
    {kRequestOverlayUnit, 20, 4},
    {kRequest23219C, 4, 64},
    {kRequestRawData, 12, 2060},
    {kRequest232200, 4, 16},
    {kRequest232204, 4, 32},
    {kRequest232208, 20, 24},
    {kRequest23220C, 16, 16},
    {kRequestAnnounce, 0, 4},
    {kRequestAllocSysPages, 24, 24},
    {kRequestFreeSysPages, 24, 24},
    {kRequestInterruptSource, 12, 0},
    {kRequestFenceNotifications, 4, 0},
    {kRequestQueueInterrupt, 12, 0},
    {kRequestUnitInterrupt, 12, 0},
    {kRequestFlipUnits, 24, 0},
    {kRequestPresenterMode, 4, 4},
    {kRequestEventSource, 36, 0},
    {kRequestAllocMemory, 4, 4},
    {kRequestFreeMemory, 4, 0},
    {kRequestModeOverride, 16, 16},
    {kRequestWriteEvent, 12, 0},
    {kRequestBlankEvent, 12, 0},
    {kRequestStartNotice, 0, 0},
    {kRequestMapNonLocalRange, 16, 4},
    {kRequestUnmapNonLocalRange, 8, 0},
    {kRequestQueryHead, 4, 8},
    {kRequestPdevEnabled, 4, 4},
    {kRequestModeNumber, 4, 0},
    {kRequestMapAperturePages, 12, 8},
    {kRequestUnmapAperturePages, 8, 1},
    {kRequestAttach, 20, 20},
    {kRequestDetach, 4, 4},
    {kRequestSendConfig, 1712, 4},
    {kRequestBoardId, 4, 8},
    {kRequestCurrentConfig, 4, 1712},
    {kRequestAllocHeapPages, 8, 12},
    {kRequestFreeHeapPages, 8, 1},
    {kRequestReenableNotice, 0, 0},
    {kRequestModeRecordCount, 0, 4},
    {kRequestModeRecordList, 4, kAnySize},
};

// ---- Blocks of the requests ----------------------------------------------------------------------------------------

inline constexpr uint32_t kAdapterBytes = 59852;  // memory that the miniport keeps for the driver's CAdapter

struct AttachRequest {
  uint32_t attachWord;  // 0 before the first attach
  uint32_t adapterBytes;
  uint32_t reserved[3];
};
struct MiniportShared;
struct GammaBlock;
struct AttachReply {
  uint32_t attachWord;
  uint32_t reserved;
  void* adapter;
  GammaBlock* gamma;
  MiniportShared* shared;
};
static_assert(sizeof(AttachRequest) == 20 && sizeof(AttachReply) == 20);

struct HeadReply { uint32_t headByte, headIndex; };

struct ModeOverrideBlock { uint32_t width, height, bitsPerPixel, refresh; };
static_assert(sizeof(ModeOverrideBlock) == 16);

// Both ways of the page requests.
struct SysPageBlock {
  void* address;
  uint32_t reserved4;
  uint32_t deviceAddress;
  uint32_t reserved12;
  uint32_t bytes;
  uint32_t type;  // 1 or 34
};
static_assert(sizeof(SysPageBlock) == 24);

struct MapPagesRequest { uint32_t address, bytes, flag; };
struct MapPagesReply { uint32_t address, token; };
struct HeapPagesReply { uint32_t address, bytes, handle; };
static_assert(sizeof(MapPagesRequest) == 12 && sizeof(HeapPagesReply) == 12);

struct ParameterReply { uint32_t value, reserved; };
struct ReadParameterRequest { uint32_t id, head; };
struct WriteParameterRequest { uint32_t id, value; };
struct WriteHeadParameterRequest { uint32_t id, head, value; };

// Parameters of the board. Those of the second group have a value for each head.
enum BoardParameter : uint32_t {
  kParameterOutputWord = 1,      // passed on with the colour bars
  kParameterBorderLeft = 5,      // insets of outputs with borders
  kParameterBorderTop = 6,
  kParameterBorderRight = 7,
  kParameterBorderBottom = 8,
  kParameterHasNoBorders = 9,    // non-zero: outputs with borders have no rectangle of their own
  kParameterIsPartitioned = 23,  // each head has its own part of video memory
  kParameterPartitions = 24,     // how many parts: 2 or 4
  kParameterPointerMode = 25,    // 1: no hardware pointer on outputs with borders, 2: nowhere
  kParameterIsReadOnly = 27,     // the driver stores no options
  kParameterDefaultWidth = 49,   // first entry of the default modes
  kParameterDefaultHeight = 50,
  kParameterDefaultBits = 51,
  kParameterGapCompensation = 70,
  kParameterSecondOutput = 73,   // 1: pictures that are shown twice change in the blanks of both outputs
  kParameterGreyBytes = 74,      // greys travel to 32-bit surfaces as single bytes
  kParameterDeepTargets = 101,   // 3D pictures have ten bits a channel where the desktop is shown as another picture
  kParameterType4Allowed = 105,  // outputs of type 4 can be used
  kParameterPlainLayouts = 108,  // plain desktops ask for their layout without a word of their own
  kParameterConfiguration = 112,
  kParameterHeadEvents = 120,    // the miniport is told for which heads events are wanted
  kParameterDoublePointer = 127,
  kParameterReducePointerColours = 128,
  kParameterDrawnPointer = 131,  // the engine may draw the pointer
  kParameterGreyUploads = 133,   // colours that applications bring to grey desktops become greys
  kParameterSecondMemory = 135,
  kParameterMemoryLimit = 152,   // of what the driver manages, in bytes; 0: 128 MB
  kParameterBoardWord = 160,     // for utilities
  kParameterEqualPartitions = 161,  // else the first head gets three quarters of a memory that has room for both

  kParameterHeadState = 3,
  kParameterSingleUse = 28,
  kParameterSpanningOwner = 29,
  kParameterMayHaveBorders = 30,
  kParameterHasBorders = 31,
  kParameterPanMode = 32,
  kParameterArrangement = 33,    // of outputs, with the two below
  kParameterArrangementWord = 34,
  kParameterReflection = 36,
  kParameterSideBySide = 38,     // a wide desktop
  kParameterWideKind = 39,
  kParameterMirrorMayAttach = 40,
  kParameterMirrorAspect = 41,   // in 1/65536
  kParameterMirrorDrawn = 42,    // 2: also films that are drawn, not flipped
  kParameterMirrorAspectMode = 43,
  kParameterMirrorCut = 44,      // to what a window shows of the film
  kParameterMirrorPacing = 45,   // films keep step with the output: 2 always, 3 never, else where the rates are close
  kParameterMirrorPace = 46,     // that of the film doesn't count
  kParameterNoDecoder = 54,      // the board decodes no films for the head
  kParameterGridColumns = 55,
  kParameterGridRows = 56,
  kParameterOutputOrder = 57,    // a byte for each position: the output + 1
  kParameterAlternate = 60,      // an output without a desktop stands for another one
  kParameterHasGaps = 65,
  kParameterFirstGap = 66,       // of four
  kParameterOutputOption = 82,
  kParameterPreferredMode = 91,  // default modes start with the output's preferred one
  kParameterSpanningKind = 98,
  kParameterWideRotation = 99,
  kParameterGreyPalette = 177,   // 1: 256 greys, 2: 256 greys around the system colours
  kParameterHasGreyPalette = 178,
  kParameterDeepPictures = 179,
  kParameterWideTurn = 180,
  kParameterHeadSwitch = 181,
};

inline constexpr uint32_t kOptionSelector1 = 2, kOptionSelector2 = 5;  // of configuration options
struct ValueReadRequest {
  char key[192];
  uint32_t selector1, selector2;
  uint32_t maximumBytes;
};
struct ValueReadReply {
  uint8_t data[1024];
  uint32_t bytes;
  uint32_t status;  // 0 = read
};
struct ValueWriteRequest {
  char key[192];
  uint32_t selector1, selector2;
  uint8_t data[1024];
  uint32_t bytes;
};
static_assert(sizeof(ValueReadRequest) == 204 && sizeof(ValueReadReply) == 1032 && sizeof(ValueWriteRequest) == 1228);

inline constexpr uint32_t kOutputs = 4, kMaximumHeads = 4;

// A display mode of a head, as it travels through the configuration requests.
struct ModeRecord {
  uint32_t kind;  // names its output table in the configuration block; 0 when the driver asks
  uint32_t width, height, bitsPerPixel;
  uint8_t refreshRates[8];  // offered, in Hz
  uint32_t refreshCount;
  uint8_t refreshInUse;
  uint8_t reserved29[3];
  uint32_t outputMask;  // see OutputMask
  uint32_t reserved36[2];
  uint32_t primaryAddress;  // of the surface that is shown
  uint32_t columns, rows;   // the desktop's grid of outputs
  uint32_t rotation;        // quarter turns
  uint32_t pixelMode;       // 1: ten bits a channel; 2: grey; 3: grey, through the tables of each output
  uint32_t columnGaps[3];
  uint32_t rowGap;
  uint32_t reserved80;
};
static_assert(sizeof(ModeRecord) == 84 && offsetof(ModeRecord, refreshInUse) == 28);
static_assert(offsetof(ModeRecord, outputMask) == 32 && offsetof(ModeRecord, primaryAddress) == 44);
static_assert(offsetof(ModeRecord, columns) == 48 && offsetof(ModeRecord, rotation) == 56);
static_assert(offsetof(ModeRecord, columnGaps) == 64 && offsetof(ModeRecord, rowGap) == 76);
inline constexpr uint32_t kPixelModeNoOverlays = 3;

enum ModeKind : uint32_t {
  kModePlain = 1,
  kModeStacked = 5,             // over two outputs, one above the other
  kModeSideBySide = 6,
  kModeMirror = 12,             // films
  kModeView = 13,               // of another head's desktop
  kModeColourBars = 14,
  kModeTurned = 16,
  kModeTurned2 = 18,
  kModeStackedTurned = 19,
  kModeSideBySideTurned = 20,
  kModeFirstGrid = 21,          // 21 to 24 keep their columns and rows when the desktop is turned
  kModeLastGrid = 24,
};
// Other kinds show something else than the head's desktop, and the head keeps the mode that it had.
constexpr bool IsDesktopModeKind(uint32_t kind) {
  return !(kind >= 12 && kind <= 15) && kind != 26 && kind != 27;
}

// ModeRecord::outputMask, with the bits of heads and outputs below.
enum OutputMask : uint32_t {
  kMaskBorders = 1u << 15,        // border insets; the second bit is for the other kind of output
  kMaskBorders2 = 1u << 16,
  kMaskDeepColour = 1u << 27,     // ten bits a channel
  kMaskMemoryTest = 1u << 28,     // the driver checks whether its surfaces find room
};
inline constexpr uint32_t kMaskFollowsHead[kMaximumHeads] = {1u << 0, 1u << 1, 1u << 22, 1u << 23};
inline constexpr uint32_t kMaskShownOn[kOutputs] = {1u << 2, 1u << 3, 1u << 24, 1u << 25};         // by output
inline constexpr uint32_t kMaskOutputRecord[kOutputs] = {1u << 8, 1u << 9, 1u << 30, 1u << 31};  // that counts

// Where the outputs stand that a mode drives: a grid of columns and rows, and one entry for each output of the board.
struct OutputPlace { uint32_t active, column, row, pipe, reserved, option; };
struct OutputTable {
  uint32_t columns, rows;
  OutputPlace outputs[kOutputs];
  uint32_t optionIsCommon;    // one option for all active outputs, that of commonOutput
  uint32_t commonOutput;
  uint32_t reserved112[2];
  uint32_t shiftsTurnedView;  // turned by a quarter or three, the view starts behind its own width
};
static_assert(sizeof(OutputTable) == 124 && offsetof(OutputTable, optionIsCommon) == 104);

// One way of driving a head: the kinds of mode that it offers (ended by kind 0), and the output table of each kind.
struct ConfigKind { uint32_t kind, value; };
inline constexpr uint32_t kConfigTables = 10;
struct ConfigBlock {
  union {
    uint32_t words[428];
    struct {
      ConfigKind kinds[48];
      OutputTable tables[kConfigTables];
      uint32_t reserved1624[11];
      uint32_t usesSecondPool;   // the driver's own surfaces go to the second memory first
      uint32_t isPartitioned;    // kParameterIsPartitioned, for desktops of two outputs
      uint32_t timingWords[2];   // the second also places colour bars and default modes
      uint32_t reserved1684[5];
      uint32_t hasSelectedOutput;
      uint32_t selectedOutput;
    };
  };
};
static_assert(offsetof(ConfigBlock, tables) == 4 * 96 && offsetof(ConfigBlock, usesSecondPool) == 4 * 417);
static_assert(offsetof(ConfigBlock, timingWords) == 4 * 419 && offsetof(ConfigBlock, selectedOutput) == 4 * 427);
struct ApplyConfigRequest { ConfigBlock config; ModeRecord mode; };
struct ApplyConfigReply { ModeRecord mode; uint32_t valid; };
static_assert(sizeof(ConfigBlock) == 1712 && sizeof(ApplyConfigRequest) == 1796 && sizeof(ApplyConfigReply) == 88);

// Keys of the layouts that kRequestQueryConfig knows. The grids are named by columns and rows. Only the miniport knows
// what tells the variants of a layout apart.
enum LayoutKey : uint32_t {
  kLayoutPlain = 0,
  kLayoutPlain2 = 30,
  kLayoutOfBoard = 23,          // plain, with four parts of memory and on some boards
  kLayoutDescribed = 24,        // plain, for an output that describes itself
  kLayoutDescribedTurned = 25,
  kLayoutTurned = 20,
  kLayoutTurned2 = 33,
  kLayoutTurnedPart1 = 17,      // where each head has its part of memory
  kLayoutTurnedPart2 = 32,
  kLayoutDefaultModes = 2,
  kLayoutFollow = 3,            // shows another head's desktop
  kLayoutFollowOwn = 27,
  kLayoutGrid2x1 = 5,
  kLayoutGrid1x2 = 11,
  kLayoutGrid3x1 = 12,
  kLayoutGrid1x3 = 13,
  kLayoutGrid4x1 = 14,
  kLayoutGrid1x4 = 15,
  kLayoutGrid2x2 = 16,
  kLayoutWide1 = 18,            // wide desktops of other kinds
  kLayoutWide2 = 31,
  kLayoutWideTurned = 22,       // as a whole
  kLayoutWideTurnedEach = 21,   // each output where it stands
  kLayoutArranged1 = 8,         // the two arrangements, without and with their word
  kLayoutArranged1Word = 1,
  kLayoutArranged2 = 10,
  kLayoutArranged2Word = 9,
  kLayoutArrangedAgain = 6,
  kLayoutReflectedX = 28,
  kLayoutReflectedY = 29,
  kLayoutColourBars = 19,
};
// Goes with the keys of turned desktops: by how many quarters, and the outputs that stand side by side before that.
enum LayoutParameter : uint32_t {
  kOneQuarter = 1u << 0,  // the others are the bits above it
  kOneColumn = 1u << 4,
  kTwoColumns = 1u << 5,
};
struct QueryConfigRequest { uint32_t key, parameter1, parameter2, head; };
struct QueryConfigReply { ConfigBlock config; uint32_t valid; };
static_assert(sizeof(QueryConfigRequest) == 16 && sizeof(QueryConfigReply) == 1716);

// The miniport writes the mode records to the given address and answers their number.
struct ModeRecordsRequest { ConfigBlock config; ModeRecord* records; uint32_t capacity; };
static_assert(sizeof(ModeRecordsRequest) == 1720);

// What an output makes of a mode.
struct OutputRecord {
  uint32_t present, width, height;
  uint32_t reserved12[3];
  uint16_t zoomX, zoomY;           // 0 in the second: as the first
  uint32_t reserved28;
  uint32_t viewStepX, viewStepY;   // never 0
  uint32_t viewX, viewY;
  uint32_t reserved48;
  uint32_t refresh;                // the output's own choice
  uint32_t flags;                  // see OutputRecordFlag
  uint32_t colourBarOffset;        // MiniportShared::colourBarBase less this goes into ConfigBlock::timingWords
};
enum OutputRecordFlag : uint32_t {
  kOutputPaired = 1u << 0,
  kOutputZoom1 = 1u << 7,
  kOutputZoom2 = 1u << 8,
  kOutputZoom4 = 1u << 9
};
struct ValidateConfigRequest { ModeRecord mode; ConfigBlock config; uint32_t refresh; };
struct ValidateConfigReply { OutputRecord outputs[4]; uint32_t valid; };
static_assert(sizeof(OutputRecord) == 64 && offsetof(OutputRecord, zoomX) == 24 && offsetof(OutputRecord, viewX) == 40);
static_assert(offsetof(OutputRecord, refresh) == 52 && offsetof(OutputRecord, flags) == 56);
static_assert(sizeof(ValidateConfigRequest) == 1800 && sizeof(ValidateConfigReply) == 260);

// A surface that a mode needs in video memory.
struct SurfaceDescriptor {
  uint32_t width, height;
  uint32_t depth;  // bits per pixel, or a SurfaceDepth
  uint32_t address, head;
  uint32_t kind;  // see SurfaceKind
  uint32_t pool;  // 1-4 the first pool of heads 0-3, 5-8 their second, 0 none
  uint32_t passedBack[12];
};
enum SurfaceDepth : uint32_t { kDepthVideo = 0x40000, kDepthWide = 0xB0000, kDepthDeepColour = 0xC0000 };
enum SurfaceKind : uint32_t {
  kSurfaceNone = 0,
  kSurfacePrimary = 1,
  kSurfaceDeeper = 3,  // 3 to 5 are shown in place of the primary, whose picture is copied there in another form
  kSurfaceTurned = 4,
  kSurfaceDeeperTurned = 5,
  kSurfacePrimary2 = 6,
  kSurfaceScalerSource = 7,    // 8, 9 and 11 too are read by a scaler
  kSurfaceColourBars = 8,
  kSurfaceScalerTable = 9,
  kSurfaceDoubled = 10,        // shown like 3 to 5
  kSurfaceScalerWork = 11,
  kSurfaceSecondOutput = 12,   // the same
  kSurfaceMirrored = 13,       // the same
  kSurfaceKinds = 14,
};
inline constexpr uint32_t kPlanSurfaces = 13;
struct SurfacePlanRequest { ModeRecord mode; ConfigBlock config; };
struct SurfacePlanReply { SurfaceDescriptor surfaces[kPlanSurfaces]; uint32_t valid; };
static_assert(sizeof(SurfaceDescriptor) == 76 && sizeof(SurfacePlanRequest) == 1796 && sizeof(SurfacePlanReply) == 992);

// The answer is an ApplyConfigReply.
struct ProgramHeadRequest {
  ConfigBlock config;
  ModeRecord mode;
  uint32_t refresh;
  uint32_t usesScaler;
  SurfaceDescriptor surfaces[kPlanSurfaces];
};
static_assert(sizeof(ProgramHeadRequest) == 2792 && offsetof(ProgramHeadRequest, refresh) == 1796);

// The configuration types of a head are a list that ends with type 0 or an answer that isn't valid.
struct StoredTypeRequest { uint32_t head, index; };
struct StoredTypeReply { uint32_t type, parameter, valid; };
struct StoreTypeRequest { uint32_t head, index, type, state; };
static_assert(sizeof(StoredTypeReply) == 12 && sizeof(StoreTypeRequest) == 16);

struct ZoomRequest { uint32_t head, zoom; };
struct ViewSizeRequest { uint32_t head, width, height; };

// ---- Timings of an output

struct TimingRecord { uint32_t words[16]; };  // the first is the refresh rate
struct TimingReply { TimingRecord timing; uint32_t valid; };
struct QueryTimingRequest { ConfigBlock config; ModeRecord mode; uint32_t timingWord, refresh; };
struct AdjustTimingRequest {
  ConfigBlock config;
  ModeRecord mode;
  TimingRecord timing;
  uint32_t timingWord, adjustment, argument;
};
struct CheckTimingRequest { ConfigBlock config; ModeRecord mode; TimingRecord timing; uint32_t timingWord; };
struct CheckTimingReply { uint32_t word, status; };  // status 0 = accepted
struct ApplyTimingRequest {
  ConfigBlock config;
  ModeRecord mode;
  TimingRecord timing;
  uint32_t timingWord;
  SurfaceDescriptor surfaces[kPlanSurfaces];  // all zeros: keep those that there are
};
static_assert(sizeof(TimingReply) == 68 && sizeof(QueryTimingRequest) == 1804 && sizeof(AdjustTimingRequest) == 1872);
static_assert(sizeof(CheckTimingRequest) == 1864 && sizeof(ApplyTimingRequest) == 2852);

struct ListedTimingRequest { uint32_t selector, index; };
struct ListedTimingReply { uint32_t words[3], valid; };
struct OfferTimingRequest { uint32_t words[3], head; OutputTable outputs; };
struct OfferTimingReply { TimingRecord timing; uint32_t status, flags; };
static_assert(sizeof(ListedTimingReply) == 16 && sizeof(OfferTimingRequest) == 140 && sizeof(OfferTimingReply) == 72);

// ---- What board and outputs say about themselves

struct BoardIdReply { uint32_t board, revision; };

// The mode of an output. The id is that of a television standard, or 255.
struct ListedMode { uint32_t id, width, height, refresh; };
inline constexpr uint32_t kNoStandard = 255;
struct PreferredModeReply { ListedMode mode; uint32_t valid; };
struct ModeListReply {
  struct { ListedMode mode; uint32_t flags[4]; } entries[32];
  uint32_t count, reserved;
};
static_assert(sizeof(PreferredModeReply) == 20 && sizeof(ModeListReply) == 1032);

// All zeros: a plain analogue output.
struct OutputInformation {
  uint32_t outputType;
  uint32_t hasMonitorData;
  uint32_t hasSize;          // the words at 68 to 84 count
  uint32_t isType3, isType5;
  uint32_t hasCurrentMode;   // kRequestPreferredMode tells it
  uint32_t isUnusable;
  uint32_t isType4;
  uint32_t word32, isUnusable36, word40;
  uint32_t hasModeList;      // kRequestReadModeList tells it
  uint32_t largestWidth, largestHeight;
  uint32_t isSetUp;
  uint32_t timing1[7];       // width, height, five timing words
  uint32_t timing2[4];       // width, height, two timing words
  uint32_t usesWideFormat;   // default modes take kDepthWide
  uint32_t word108;
  uint32_t reserved112[186];
  uint32_t preferredWidth, preferredHeight, preferredRefresh;
  uint32_t state;            // without bit 31
  uint32_t word872, spanning, word880, isValid;
};
static_assert(sizeof(OutputInformation) == 888 && offsetof(OutputInformation, hasModeList) == 44);
static_assert(offsetof(OutputInformation, timing1) == 60 && offsetof(OutputInformation, timing2) == 88);

struct AdapterStatus {
  struct { uint32_t isAttached, reserved[2]; } outputs[kOutputs];
  uint32_t words48[9];
  uint32_t canMirror;        // an output can show video
  uint32_t words88[3];
  uint32_t hasGapOptions;    // head parameters 65 to 69 exist
  uint32_t words104[2];
  uint32_t dualHead;         // 0, 1 or 2
  uint32_t words116[4];
};
static_assert(sizeof(AdapterStatus) == 132 && offsetof(AdapterStatus, canMirror) == 84);
static_assert(offsetof(AdapterStatus, hasGapOptions) == 100 && offsetof(AdapterStatus, dualHead) == 112);

struct OutputFlagsReply { uint32_t words[4]; };

// Both ways: a write changes the words that its mask names.
struct OutputProperties { uint32_t key, words[11], mask; };
inline constexpr uint32_t kAllOutputProperties = 0xFFF;
struct OutputPropertiesRequest { uint32_t key, reserved; };
static_assert(sizeof(OutputProperties) == 52);

// ---- Colours

struct GammaRamp256 { uint16_t red[256], green[256], blue[256]; };
struct SetGammaRequest {
  uint32_t target;  // see GammaTarget
  uint32_t first, count, flags;
  GammaRamp256 ramp;
};
constexpr uint32_t GammaTarget(uint32_t pipe) { return 0xFFFFF000 | pipe << 4 | pipe; }
inline constexpr uint32_t kGammaReloadsPointers = 1u << 12;  // of `flags`, for the driver itself
struct GetGammaRequest { uint32_t target, reserved; };
struct GetGammaReply { uint32_t valid; GammaRamp256 ramp; };
static_assert(sizeof(SetGammaRequest) == 1552 && sizeof(GetGammaReply) == 1540);

struct InverseRampRequest { uint32_t pipe, one; };
struct InverseRampReply { uint32_t valid, isInverted; };

struct ColorAdjustBlock {
  int32_t mode, brightness, enable, contrast, gamma, hue, saturation;
  int32_t kindOrValid;  // in a write the output kind, in a reply whether the block is valid
};
static_assert(sizeof(ColorAdjustBlock) == 32);

// Question and answer lie in blocks of the driver.
enum OverlayUnitFunction : uint32_t { kOverlayShown = 1, kOverlayQuery = 2 };
struct OverlayUnitRequest {
  uint32_t function;
  const uint32_t* question;
  uint32_t questionBytes;
  uint32_t* answer;
  uint32_t answerBytes;
};
static_assert(sizeof(OverlayUnitRequest) == 20);

struct FlipUnitsRequest { uint32_t drivesPipe[4], queue, reserved; };
// Codes by which interrupt requests name a pipe.
inline constexpr uint32_t kPipeCodes[4] = {0, 1, 0, 2};
enum InterruptSource : uint32_t {
  kInterruptHead = 1,            // with the code of the head
  kInterruptScaler = 2,          // with the pipe
  kInterruptMirror = 4,          // with the code of the pipe
  kInterruptBlankCounter = 32,   // with the slot of MiniportShared::vblankCounters
  kInterruptSecondOutput = 512,  // with the code of the head
};
// Of kRequestBlankEvent and kRequestWriteEvent: an event of the calling process is signalled.
struct UserEventRequest { uint32_t which, enable; HANDLE event; };
struct InterruptSourceRequest { uint32_t source, which, enable; };
struct FlipInterruptRequest { uint32_t enable, which, headCode; };
static_assert(sizeof(FlipUnitsRequest) == 24 && sizeof(InterruptSourceRequest) == 12 &&
              sizeof(FlipInterruptRequest) == 12);

// ---- Memory that the miniport lends --------------------------------------------------------------------------------

// Written by the engine.
struct EngineStatus {
  uint32_t retired;       // last chunk-retire serial that the engine has passed
  uint32_t reserved4[11];
  uint32_t fenceTag;      // last fence tag; bits 0-2 are flags
  uint32_t reserved52[3];
};
static_assert(sizeof(EngineStatus) == 64 && offsetof(EngineStatus, fenceTag) == 48);

struct CFenceRequestQueue {
  MiniportShared* block;
  struct { uint32_t serial; void* record; } entries[64];
  uint32_t readIndex;   // miniport
  uint32_t writeIndex;  // driver
  uint32_t count;       // driver +, miniport -
};
static_assert(sizeof(CFenceRequestQueue) == 528);

enum FenceRequestType : uint32_t { kFenceRequestFlip = 0, kFenceRequestMirror = 1 };
inline constexpr uint32_t kFenceRequestFree = 1;  // of `flags`
enum FlipRequestOption : uint32_t { kFlipRequestImmediate = 1u << 0, kFlipRequestOverlayGroup = 1u << 1 };
struct FlipRequest { uint32_t serial, flags, type, target, mask, options; };
struct MirrorRequest { uint32_t serial, flags, type, address; };
static_assert(sizeof(FlipRequest) == 24 && sizeof(MirrorRequest) == 16);

// Records whose insides belong to subsystems that come later; the sizes are fixed.
struct PipeTiming {
  uint32_t reserved0[5];
  uint32_t flags;         // see PipeTimingFlag
  uint16_t zoomX, zoomY;  // the view is this much smaller than the output; 0: 1, or in the second as the first
  uint32_t reserved28[11];
  uint32_t scanFlags;     // bit 0: interlaced
  uint32_t reserved76[13];
};
enum PipeTimingFlag : uint32_t {
  kTimingByte20Bit0 = 1u << 0,
  kTimingByte22Bit3 = 1u << 19,
  kTimingByte23Bit2 = 1u << 26,
};
static_assert(sizeof(PipeTiming) == 128 && offsetof(PipeTiming, zoomX) == 24 && offsetof(PipeTiming, scanFlags) == 72);
struct PointerRecord {
  uint32_t flags;
  uint32_t reserved;
  GammaRamp256 gamma;  // the pointer's colours don't pass the output's ramp
  uint8_t reserved1544[512];
};
inline constexpr uint32_t kPointerHasNoAlpha = 3u << 1;  // of `flags`
struct OutputTiming { uint32_t kind, timing, clocks[6]; };
// The scaler that shows a desktop in another size on an output. It is the driver's; the miniport counts its blanks.
struct ScalerObject {
  void* driverPart;         // what the miniport doesn't read lies elsewhere
  uint32_t reserved4[1447];
  uint32_t hasRendered;
  uint32_t isPending;       // something changed that the output doesn't show yet
  uint32_t semaphore;       // 1 while somebody has the engine's 2D side; taken by atomic exchange
  uint32_t isCalibrated;
  uint32_t framePeriod[2];  // 64-bit microseconds
  uint32_t renderTime[2];
  uint32_t blanks;          // miniport: vertical blanks of the scaler's pipe; the driver clears it when it renders
  uint32_t semaphoreOwner;
  uint32_t triggerMode;
  uint32_t extraFrames;
  uint32_t divider;         // blanks from one frame to the next
  uint32_t reserved5844[5];
  uint32_t isEnabled;
  uint32_t pipe;            // 65535: none
  uint32_t reserved5872[3];
  uint32_t sourceHead;
  uint32_t reserved5888[4];
  uint32_t isFlipping[4];   // by head: the picture comes from another surface than the desktop's
  uint32_t reserved5920[2];
};
inline constexpr uint32_t kScalerNoPipe = 65535;
static_assert(sizeof(ScalerObject) == 5928 && offsetof(ScalerObject, blanks) == 5824);
static_assert(offsetof(ScalerObject, semaphore) == 5800 && offsetof(ScalerObject, semaphoreOwner) == 5828);
static_assert(offsetof(ScalerObject, isEnabled) == 5864 && offsetof(ScalerObject, pipe) == 5868);
static_assert(offsetof(ScalerObject, sourceHead) == 5884 && offsetof(ScalerObject, isFlipping) == 5904);
struct ScalerSlot { uint32_t inUse; ScalerObject scaler; };

enum FlipStatus : uint32_t {
  kFlipQueued = 0,
  kFlipHandedOver = 1,  // the miniport shows it at a vertical blank
  kFlipDone = 2,
};
struct FlipEntry { uint32_t buffer, address, immediate, status; };
struct FlipQueueState {
  FlipEntry entries[16];
  uint32_t depth, count, writeIndex, readIndex;
  uint32_t bufferCounter;
  uint32_t acceptMask;
  uint32_t lastAddress, previousAddress;
  uint32_t immediateMode;
  uint32_t paired;    // each flip programs two buffers
  uint32_t armed;     // the last flip waits for a vertical blank
  uint32_t blanks;    // miniport: since the last flip that it showed; the driver clears it
  uint32_t counterB;
  uint32_t interval;  // blanks that an armed flip waits
  uint32_t kind;
};
enum FlipQueue : uint32_t { kFlipQueueShared = 4, kFlipQueueOverlays = 5, kFlipQueues = 7 };
inline constexpr uint32_t kFlipTargetOverlays = 1000;  // FlipRequest::target of overlay unit 0
static_assert(sizeof(FlipQueueState) == 316 && offsetof(FlipQueueState, depth) == 256);

struct HeadRecord {
  ModeRecord mode;
  ConfigBlock config;
  OutputTable outputs;
  OutputRecord pipes[4];
  uint8_t reserved2176[988];
};
static_assert(offsetof(HeadRecord, outputs) == 1796 && offsetof(HeadRecord, pipes) == 1920);
static_assert(sizeof(PointerRecord) == 2056 && sizeof(ScalerSlot) == 5932 && sizeof(HeadRecord) == 3164);

// Register writes that the driver records and the miniport carries out, at each field of a film.
struct RegisterValue { uint32_t offset, value; };
struct RegWriteList {
  static constexpr uint32_t kRoom = 300;       // pairs that the buffer holds
  static constexpr uint32_t kNone = 0xFFFFFFFF;

  uint32_t state;
  uint32_t reserved1, reserved2;
  uint32_t count;
  RegisterValue* buffer;    // lent by the miniport; null: none yet
  uint32_t kind;            // 0: wants no buffer
  uint32_t callerWord;
  uint32_t reserved7;
  uint32_t patchRegister1;  // the miniport may replace the values of these two, or kNone
  uint32_t reserved9;
  uint32_t patchRegister2;
};
static_assert(sizeof(RegWriteList) == 11 * 4);
struct RegWriteListSet {
  RegWriteList lists[5];
  uint32_t used;
};

// A film whose frames the 3D engine draws into a ring of buffers, which are shown in turn.
enum PresenterMode : uint32_t {
  kPresenterOff = 0,
  kPresenterRunsLists = 1,   // at each field the miniport draws the frame again by the recorded writes
  kPresenterRunsLists2 = 2,
  kPresenterLooksUp = 3,     // frames are announced in the frame table
  kPresenterRunsLists4 = 4,
  kPresenterModes = 5,
};
constexpr bool IsPresenterActive(uint32_t mode) { return mode != kPresenterOff && mode != kPresenterLooksUp; }
inline constexpr uint32_t kPresenterBuffers = 3;
struct PresenterRecord {
  uint32_t inUse;
  uint32_t mode;             // see PresenterMode; kRequestPresenterMode tells the miniport of a change
  uint32_t parameter;
  uint32_t flipTarget;       // of FlipRequest
  uint32_t field;            // of the last flip
  uint32_t kind;
  uint32_t buffers[kPresenterBuffers];  // addresses
  uint32_t current;          // buffer that is drawn next; the miniport moves it on, too
  uint32_t bufferCount;      // 0, 2 or 3
  RegWriteListSet lists;
  uint32_t parameter2;
  uint32_t hasFailed;        // kPresenterRunsLists4: the last frame couldn't be drawn
};
static_assert(sizeof(PresenterRecord) == 276 && offsetof(PresenterRecord, buffers) == 24);
static_assert(offsetof(PresenterRecord, lists) == 44 && offsetof(PresenterRecord, parameter2) == 268);
// What a presenter's list does: its callerWord. Where films are drawn by fields, the next number is the lower field's,
// of the odd lines. The first patch register holds the address that is read, the second the one that is drawn to.
enum PresenterList : uint32_t {
  kListDrawsFilm = 0xABCD0000,    // into the buffer
  kListFills = 0xABCD0002,        // the buffer
  kListCopiesField = 0xABCD0003,  // of the film, into a surface of its own
  kListDrawsField = 0xABCD0005,   // that copy, into the buffer
  kListAppliesGamma = 0xABCD0011,
};

// Frames that can be flipped by their number: those of a presenter, or of the video port, which flips them by itself.
inline constexpr uint32_t kNoFrame = 0xFFFF;
struct FrameTable {
  struct {
    uint32_t key;      // a surface
    uint32_t address;
    uint32_t value;    // kNoFrame: empty
  } frames[4];
  uint32_t current;
  uint32_t fieldMode;  // 0, 1: that field alone, 2: both
};
static_assert(sizeof(FrameTable) == 56 && offsetof(FrameTable, fieldMode) == 52);

// MiniportShared::mirrorFlipStatus. The miniport clears it when the output shows the frame.
inline constexpr uint32_t kMirrorFramePending = 1;
// MiniportShared::mirrorFrameFlags. A film that is shown pixel by pixel has both of the last two.
enum MirrorFrameFlags : uint32_t { kMirrorFrameHasFields = 1, kMirrorFrameFills = 2, kMirrorFrameKeepsAspect = 4 };
inline constexpr uint32_t kMirrorFlipsTelevision = 2;  // MiniportShared::mirrorTvFlip

using ExchangeRoutine = int32_t(REGCALL*)(volatile uint32_t* word, uint32_t value);
using IncrementRoutine = void(REGCALL*)(volatile uint32_t* word);

// MiniportShared::engineMode
enum EngineMode : uint32_t { kEngineMode2d = 1, kEngineMode3d = 2, kEngineModeScaler = 3 };

// The block through which driver and miniport talk beside the requests. Each word names who writes it.
struct MiniportShared {
  uint8_t gap0[4];
  uint32_t size;                                // M: the miniport's size of this block
  EngineStatus* statusArea;                     // M: where the engine reports its progress; lies inside this block
  uint32_t deviceAddress;                       // M: the address at which the engine sees this block
  uint32_t statusWriteBack;                     // M: goes to kMmioStatusAddress: device address of the status area + 32
  uint32_t fenceSerial;                         // D: last fence serial issued; steps by 8, never 0
  uint32_t fenceAbort;                          // M: non-zero ends every fence wait
  uint32_t retireWordAddress;                   // M: device address of EngineStatus::retired
  uint32_t retireSerial;                        // D: last retire serial issued; steps by 1, never 0
  uint32_t retireAbort;                         // M: non-zero ends every wait for a retire serial
  uint32_t boardLevel;                          // M: 0x500, 0x501 ...
  uint32_t chipWord;                            // M: variant mask in bits 0-7, revision in bits 8-15
  uint32_t boardFeatures;                       // M: see BoardFeature
  uint8_t gap52[4];
  uint32_t stereoOff;                           // M: non-zero: no stereo display mode by default
  uint32_t processorFeatures;                   // M: bit 8: non-temporal prefetch
  uint32_t multiprocessor;  // D: 1 with more than one processor: every kick then goes through the gate
  uint32_t gateWord;                            // B: 0 free, 1 held by the driver, 2 held and a kick is wanted
  uint32_t ringEnd;                             // D: latest ring end meant for Reg::RingEnd, kind bits included
  uint32_t pendingNotifications;                // B: notify packets kicked and not yet serviced
  CFenceRequestQueue* fenceQueue;               // D: points at fenceRequests
  CFenceRequestQueue fenceRequests;             // B
  FlipRequest* flipRequestList;                 // D: points at flipRequests
  FlipRequest flipRequests[32];                 // B
  MirrorRequest* mirrorRequestList;             // D: points at mirrorRequests
  MirrorRequest mirrorRequests[4];              // B
  uint8_t gap1452[12];
  PipeTiming pipeTimings[4];                    // M: one for each display pipe
  uint8_t gap1976[144];
  uint32_t adapterGroupLow;                     // M: bits 0-15 of the adapter group id
  uint8_t gap2124[267];
  uint8_t clearOptions;                         // M: bit 3: fast depth clears may be on by default
  uint8_t gap2392[10];
  uint8_t headOptions;                          // M: bit 4: a head option word starts at 1, not 2
  uint8_t gap2403[17];
  uint32_t colourBarBase;                       // M
  uint8_t gap2424[20];
  PointerRecord pointerRecords[4];              // M: hardware pointer state of each head
  uint8_t gap10668[1620];
  EngineStatus status;                          // B: written by the engine
  uint8_t gap12352[192];
  uint32_t boardIdentity[5];                    // M
  uint8_t boardText1[32];                       // M
  uint32_t boardWords[2];                       // M
  uint8_t boardText2[32];                       // M
  uint32_t boardFeatureWords[3];                // M
  uint8_t boardBytes[4];                        // M
  uint32_t boardModeWords[3];                   // M
  uint32_t modeChangeMarker;                    // D
  uint32_t boardCode;                           // M: 16 bits
  uint32_t boardType;                           // M
  OutputTiming outputTimings[4];                // M
  uint8_t gap12804[3372];
  uint32_t clockA;                              // M: low 16 bits
  uint32_t clockB;                              // M: low 16 bits
  uint8_t gap16184[460];
  uint32_t apertureBaseBits;                    // M: bits 25-27 go into every slot window
  uint8_t gap16648[3388];
  uint32_t layoutKeyTest;                       // M
  uint32_t layoutKeyBoard;                      // M
  uint8_t gap20044[968];
  ExchangeRoutine exchange;                     // M: atomic exchange: returns the previous value
  IncrementRoutine increment;                   // M: atomic increment
  uint8_t gap21020[4];
  uint32_t hardwareAccess;                      // B: 0 free; taken through `exchange` only, released by a plain store
  uint32_t controlMode;                         // D: last engine control mode
  uint32_t registerWrites;                      // D: counts direct register writes between two looks at the engine
  uint8_t gap21036[4];
  uint32_t register8FC;                         // D: last value stored in that register
  uint32_t drainedValue;                        // M: what kMmioDrainStatus shows when the engine is idle
  uint8_t gap21048[8];
  uint32_t apertureEngineBase;                  // M
  uint8_t gap21060[4];
  uint32_t frameBufferLength;                   // D: length of the CPU aperture
  uint8_t gap21068[4];
  uint32_t localMemorySize;                     // M: bytes
  uint32_t secondMemorySize;                    // M: bytes
  uint8_t gap21080[72];
  uint32_t engineMode;                          // D: see EngineMode
  uint8_t gap21156[12];
  ScalerObject* activeScaler;                   // D: the scaler in use, null = none
  ScalerSlot scalerSlots[4];                    // D
  uint8_t gap44900[4];
  uint32_t mirrorFlipStatus;                    // B
  uint32_t mirrorOutputMode;                    // B
  uint32_t mirrorQueue;                         // B
  uint8_t gap44916[4];
  uint32_t mirrorFrames[2];                     // M: 64-bit frame counter
  uint32_t mirrorSource[4];                     // D: source rectangle of the frame
  uint8_t gap44944[24];
  uint32_t mirrorFrameFlags;                    // D
  uint32_t mirrorTvFlip;                        // D: bit 1
  FlipQueueState flipQueues[7];                 // B
  uint8_t gap47188[72];
  uint32_t capabilities;                        // M: see BoardCapability
  uint8_t gap47264[60];
  uint32_t heapLocalBytes;                      // M
  uint32_t vblankCounters[3];                   // M
  uint32_t adapterGroupHigh;                    // M: low byte: bits 24-31 of the adapter group id
  uint32_t adapterGroupMiddle;                  // M: low byte: bits 16-23 of the adapter group id
  uint8_t gap47348[4];
  uint32_t systemMemorySize[2];                 // M: 64-bit byte count
  HeadRecord headRecords[4];                    // M
  HeadRecord mirrorRecord;                      // M
  uint32_t videoPort[2];                        // D
  DRIVEROBJ* presenterMapping;                  // D
  PEVENT presenterEvent;                        // D
  PresenterRecord presenterRecords[4];          // B
  FrameTable frameTable;                        // D
  uint32_t attachWord;                          // D: 1 is a condition for engine virtual memory
  uint8_t gap64360[20];
  uint32_t interruptOptions;                    // M: bit 31: vertical-blank interrupts on request
  uint32_t* interruptPage;                      // M
  uint8_t gap64388[52];
  uint32_t mirrorCopyRequest;                   // B: raised by the miniport, cleared by the driver
  uint32_t decoderInUse;                        // D
};
static_assert(sizeof(MiniportShared) == 64448);
static_assert(offsetof(MiniportShared, size) == 4);
static_assert(offsetof(MiniportShared, statusArea) == 8);
static_assert(offsetof(MiniportShared, deviceAddress) == 12);
static_assert(offsetof(MiniportShared, statusWriteBack) == 16);
static_assert(offsetof(MiniportShared, fenceSerial) == 20);
static_assert(offsetof(MiniportShared, fenceAbort) == 24);
static_assert(offsetof(MiniportShared, retireWordAddress) == 28);
static_assert(offsetof(MiniportShared, retireSerial) == 32);
static_assert(offsetof(MiniportShared, retireAbort) == 36);
static_assert(offsetof(MiniportShared, boardLevel) == 40);
static_assert(offsetof(MiniportShared, chipWord) == 44);
static_assert(offsetof(MiniportShared, boardFeatures) == 48);
static_assert(offsetof(MiniportShared, stereoOff) == 56);
static_assert(offsetof(MiniportShared, processorFeatures) == 60);
static_assert(offsetof(MiniportShared, multiprocessor) == 64);
static_assert(offsetof(MiniportShared, gateWord) == 68);
static_assert(offsetof(MiniportShared, ringEnd) == 72);
static_assert(offsetof(MiniportShared, pendingNotifications) == 76);
static_assert(offsetof(MiniportShared, fenceQueue) == 80);
static_assert(offsetof(MiniportShared, fenceRequests) == 84);
static_assert(offsetof(MiniportShared, flipRequestList) == 612);
static_assert(offsetof(MiniportShared, flipRequests) == 616);
static_assert(offsetof(MiniportShared, mirrorRequestList) == 1384);
static_assert(offsetof(MiniportShared, mirrorRequests) == 1388);
static_assert(offsetof(MiniportShared, pipeTimings) == 1464);
static_assert(offsetof(MiniportShared, adapterGroupLow) == 2120);
static_assert(offsetof(MiniportShared, clearOptions) == 2391);
static_assert(offsetof(MiniportShared, headOptions) == 2402);
static_assert(offsetof(MiniportShared, colourBarBase) == 2420);
static_assert(offsetof(MiniportShared, pointerRecords) == 2444);
static_assert(offsetof(MiniportShared, status) == 12288);
static_assert(offsetof(MiniportShared, boardIdentity) == 12544);
static_assert(offsetof(MiniportShared, boardText1) == 12564);
static_assert(offsetof(MiniportShared, boardWords) == 12596);
static_assert(offsetof(MiniportShared, boardText2) == 12604);
static_assert(offsetof(MiniportShared, boardFeatureWords) == 12636);
static_assert(offsetof(MiniportShared, boardBytes) == 12648);
static_assert(offsetof(MiniportShared, boardModeWords) == 12652);
static_assert(offsetof(MiniportShared, modeChangeMarker) == 12664);
static_assert(offsetof(MiniportShared, boardCode) == 12668);
static_assert(offsetof(MiniportShared, boardType) == 12672);
static_assert(offsetof(MiniportShared, outputTimings) == 12676);
static_assert(offsetof(MiniportShared, clockA) == 16176);
static_assert(offsetof(MiniportShared, clockB) == 16180);
static_assert(offsetof(MiniportShared, apertureBaseBits) == 16644);
static_assert(offsetof(MiniportShared, layoutKeyTest) == 20036);
static_assert(offsetof(MiniportShared, layoutKeyBoard) == 20040);
static_assert(offsetof(MiniportShared, exchange) == 21012);
static_assert(offsetof(MiniportShared, increment) == 21016);
static_assert(offsetof(MiniportShared, hardwareAccess) == 21024);
static_assert(offsetof(MiniportShared, controlMode) == 21028);
static_assert(offsetof(MiniportShared, registerWrites) == 21032);
static_assert(offsetof(MiniportShared, register8FC) == 21040);
static_assert(offsetof(MiniportShared, drainedValue) == 21044);
static_assert(offsetof(MiniportShared, apertureEngineBase) == 21056);
static_assert(offsetof(MiniportShared, frameBufferLength) == 21064);
static_assert(offsetof(MiniportShared, localMemorySize) == 21072);
static_assert(offsetof(MiniportShared, secondMemorySize) == 21076);
static_assert(offsetof(MiniportShared, engineMode) == 21152);
static_assert(offsetof(MiniportShared, activeScaler) == 21168);
static_assert(offsetof(MiniportShared, scalerSlots) == 21172);
static_assert(offsetof(MiniportShared, mirrorFlipStatus) == 44904);
static_assert(offsetof(MiniportShared, mirrorOutputMode) == 44908);
static_assert(offsetof(MiniportShared, mirrorQueue) == 44912);
static_assert(offsetof(MiniportShared, mirrorFrames) == 44920);
static_assert(offsetof(MiniportShared, mirrorSource) == 44928);
static_assert(offsetof(MiniportShared, mirrorFrameFlags) == 44968);
static_assert(offsetof(MiniportShared, mirrorTvFlip) == 44972);
static_assert(offsetof(MiniportShared, flipQueues) == 44976);
static_assert(offsetof(MiniportShared, capabilities) == 47260);
static_assert(offsetof(MiniportShared, heapLocalBytes) == 47324);
static_assert(offsetof(MiniportShared, vblankCounters) == 47328);
static_assert(offsetof(MiniportShared, adapterGroupHigh) == 47340);
static_assert(offsetof(MiniportShared, adapterGroupMiddle) == 47344);
static_assert(offsetof(MiniportShared, systemMemorySize) == 47352);
static_assert(offsetof(MiniportShared, headRecords) == 47360);
static_assert(offsetof(MiniportShared, mirrorRecord) == 60016);
static_assert(offsetof(MiniportShared, videoPort) == 63180);
static_assert(offsetof(MiniportShared, presenterMapping) == 63188);
static_assert(offsetof(MiniportShared, presenterEvent) == 63192);
static_assert(offsetof(MiniportShared, presenterRecords) == 63196);
static_assert(offsetof(MiniportShared, frameTable) == 64300);
static_assert(offsetof(MiniportShared, attachWord) == 64356);
static_assert(offsetof(MiniportShared, interruptOptions) == 64380);
static_assert(offsetof(MiniportShared, interruptPage) == 64384);
static_assert(offsetof(MiniportShared, mirrorCopyRequest) == 64440);
static_assert(offsetof(MiniportShared, decoderInUse) == 64444);

struct GammaBlock {
  uint32_t reserved0;
  uint32_t size;  // miniport; must be 36872
  uint8_t gap8[6144];
  struct { uint16_t red[1024], green[1024], blue[1024]; } ramps[5];  // by display pipe, written by the miniport
};
static_assert(sizeof(GammaBlock) == 36872 && offsetof(GammaBlock, ramps) == 6152);
