// The board as driver and board itself see it: registers, packet indexes, control words, and the facts that the
// miniport reports about it.
#pragma once

#include <cstdint>

// ---- Facts about the board -----------------------------------------------------------------------------------------

// Chip word: variant mask in bits 0-7, revision in bits 8-15.
constexpr uint32_t ChipRevision(uint32_t chipWord) { return chipWord >> 8 & 0xFF; }
constexpr uint32_t ChipVariants(uint32_t chipWord) { return chipWord & 0xFF; }

// MiniportShared::boardFeatures
enum BoardFeature : uint32_t {
  kFeatureCommandSurface9 = 1u << 0,
  kFeatureMirror = 1u << 3,
  kFeatureSecondOverlayLayout = 1u << 4,
  kFeature3d = 1u << 6,
  kFeatureMultiView = 1u << 7,
  kFeatureStereo = 1u << 8,
  kFeatureMirrorOptions = 1u << 10,
  kFeatureDisplayedView = 1u << 12,
  kFeatureVolumeTextures = 1u << 13,
};

// MiniportShared::capabilities
enum BoardCapability : uint32_t {
  kCapLocalRings = 1u << 1,         // with kCapLocalRingsOnly: command rings only in local memory
  kCapManyChunks = 1u << 2,         // with bit 21: eight command chunks; with bit 20: bus pages
  kCapBusPagesByHeap = 1u << 3,
  kCapNonLocal = 1u << 4,
  kCapPciPostingFlush = 1u << 6,    // read the configuration ports before a kick
  kCapReadBackBeforeKick = 1u << 7,
  kCapNonLocalAsBus = 1u << 10,     // the engine is told kind 3 for kind 2
  kCapNoPadding = 1u << 11,
  kCapWidePadding = 1u << 14,
  kCapLocalUploads = 1u << 15,
  kCapNonLocalHeap = 1u << 17,
  kCapBusPages = 1u << 20,
  kCapManyChunks2 = 1u << 21,
  kCapLocalRingsOnly = 1u << 25,
};

// ---- Registers (byte offsets in the register window) ----------------------------------------------------------------

inline constexpr uint32_t kRegisterWindowBytes = 0x2000;

enum Mmio : uint32_t {
  kMmioSlots = 0x000,               // descriptor slots, 16 bytes each
  kMmioWindowSync = 0x314,          // 1: make the CPU windows current
  kMmioBusStatus = 0x318,
  kMmioBusSetup = 0x330,
  kMmioPageTable0 = 0x334,          // four registers
  kMmioBusLanes = 0x354,
  kMmioPageTableBase = 0x360,       // bus address; bit 0: there is a table
  kMmioPageTableLast = 0x364,       // its last page
  kMmioPageTableFlush = 0x368,
  kMmioStatusAddress = 0x400,       // where the engine writes its progress
  kMmioRingPosition = 0x404,        // new fetch position; starts nothing
  kMmioRingEnd = 0x408,             // fetch up to here; bits 0-1: memory kind of the ring
  kMmioRangePosition = 0x40C,
  kMmioRangeEnd = 0x410,
  kMmioLastTag = 0x41C,
  kMmioDrainStatus = 0x450,
  kMmioFetchStatus = 0x8F0,
  kMmio8FC = 0x8FC,
  kMmioProgramStatus = 0x908,
  kMmioProbeSelect = 0x910,         // entry of one of the 3D engine's memories: index, bank, word, type
  kMmioProbeData = 0x914,
  kMmioProgramIndex = 0x918,        // first instruction of an upload into the register area
  kMmioProgramWord = 0x91C,         // its words, one after the other
  kMmioProgramSource = 0x920,       // bit 0: programs run from memory, not from the register area
  kMmioProgramRoom = 0x924,
  kMmioProbeControl = 0x938,
  kMmioDirectAccess = 0x940,
  kMmioBC0 = 0xBC0,
  kMmioPackets = 0x1000,            // packet registers, see PacketRegister
  kMmioHeads = 0x1800,              // display controllers
};
inline constexpr uint32_t kSlotCount = 20;
inline constexpr uint32_t kPacketRegisters = 256;
constexpr uint32_t PacketRegister(uint32_t index) { return kMmioPackets + 4 * index; }
inline constexpr uint32_t kFetchStatusIdle = 1u << 17;    // of kMmioFetchStatus
inline constexpr uint32_t kDrainStatusIdle = 1u << 22;    // of kMmioDrainStatus; also: there is room for more writes

// Display pipes 0 and 1 are the units of one kind of controller, 2 and 3 those of another, whose control word holds the
// fields marked * two bits higher. A unit's registers lie 0x200 bytes apart.
constexpr uint32_t PipeRegister(uint32_t pipe, uint32_t first, uint32_t second) {
  return (pipe < 2 ? first : second) + 0x200 * (pipe & 1);
}
constexpr uint32_t PipeControl(uint32_t pipe) { return PipeRegister(pipe, 0x1800, 0x19A8); }
constexpr uint32_t PipeStartAddress(uint32_t pipe, uint32_t buffer) {
  return PipeRegister(pipe, 0x1824, 0x19C8) + 4 * buffer;
}
// Layout word of the picture: width, tiling kind, format code. See ScanFormat.
constexpr uint32_t PipeSurface(uint32_t pipe) { return PipeRegister(pipe, 0x1834, 0x19D8); }
constexpr uint32_t PipeFieldShift(uint32_t pipe) { return pipe < 2 ? 0 : 2; }
constexpr uint32_t HeadStatus(uint32_t head) { return 0x1900 + 0x200 * head; }  // bit 0: scan-out
// Only controllers of the first kind tell their line: the blank starts behind the blank line.
constexpr uint32_t PipeBlankLine(uint32_t unit) { return 0x1920 + 0x200 * unit; }
constexpr uint32_t PipeCurrentLine(uint32_t unit) { return 0x1924 + 0x200 * unit; }
constexpr uint32_t PipeFlipLine(uint32_t unit) { return 0x192C + 0x200 * unit; }  // the blank line once more
inline constexpr uint32_t kPipeLineMask = 0xFFF, kPipeFlipLineShift = 16;
inline constexpr uint32_t kDisplayPipes = 4, kPipeBuffers = 4;
enum PipeControlField : uint32_t {
  kPipeEnable = 1u << 0,
  kPipeImmediate = 1u << 6,         // * show the requested buffer at once, not at the blank
  kPipeBuffer = 3u << 7,            // * requested
  kPipeBufferShift = 7,
  kPipePaired = 1u << 11,           // *
  kPipeShown = 3u << 16,            // buffer on the screen; only the board writes it
  kPipeShownShift = 16,
  kPipeStatus = 1u << 18,
  kPipeBlankToggle = 1u << 20,      // changes at every blank; second kind only
  kOverlayFilters = 7u << 3,        // these are an overlay's
  kOverlayGammaOff = 1u << 11,
  kOverlayDoublesColumns = 1u << 14,
  kOverlayDoublesLines = 1u << 15,
};
inline constexpr uint32_t kPipeFieldParity = 1u << 2;  // of a start address
// Format codes of a picture that an output can show, bits 24-29 of its layout word.
enum ScanFormat : uint32_t {
  kScanPackedYuv = 0x2E,            // on overlays; bit 23 of the layout word: YUY2, else UYVY
  kScanPalette = 0x10,
  kScan565 = 0x20,
  kScan565Texture = 0x28,           // the same, in the words of the 3D engine
  kScan32 = 0x30,                   // 8:8:8, or 10:10:10 in a mode of deep colour
  kScan888 = 0x32,
  kScan101010 = 0x34,               // red in bits 20-29
  kScanYuv32 = 0x3B,                // 8:8:8 again, but Y, U and V: what a television is sent
};
inline constexpr uint32_t kScanYuy2 = 1u << 23;

// Overlays. Unit u is pipe 2 + u: control word, start addresses and surface register are that pipe's. While it drives
// no output, its picture lies over the one of pipe u, and it has the blanks of pipe u, also while it is off.
inline constexpr uint32_t kOverlayUnits = 2;
constexpr uint32_t OverlayPipe(uint32_t unit) { return 2 + unit; }
constexpr uint32_t OverlayRegister(uint32_t unit, uint32_t first) { return first + 0x200 * unit; }
constexpr uint32_t OverlayKeyHigh(uint32_t unit) {
  return OverlayRegister(unit, 0x1880);
}  // three channels of ten bits
constexpr uint32_t OverlayKeyLow(uint32_t unit) { return OverlayRegister(unit, 0x1884); }
constexpr uint32_t OverlayMixer(uint32_t unit) { return OverlayRegister(unit, 0x1888); }  // is PointerUnitSelect, too
constexpr uint32_t OverlayColumns(uint32_t unit) { return OverlayRegister(unit, 0x190C); }  // of the output, see below
constexpr uint32_t OverlayLines(uint32_t unit) { return OverlayRegister(unit, 0x1928); }
constexpr uint32_t OverlaySourceStart(uint32_t unit) { return OverlayRegister(unit, 0x19AC); }  // columns, 16.16
constexpr uint32_t OverlaySourceEnd(uint32_t unit) { return OverlayRegister(unit, 0x19B0); }
constexpr uint32_t OverlayLastColumn(uint32_t unit) { return OverlayRegister(unit, 0x19B4); }  // of the source, << 16
constexpr uint32_t OverlayGammaIndex(uint32_t unit) { return OverlayRegister(unit, 0x19B8); }
constexpr uint32_t OverlayGammaRed(uint32_t unit) { return OverlayRegister(unit, 0x19BC); }  // value << 8
constexpr uint32_t OverlayGammaGreen(uint32_t unit) { return OverlayRegister(unit, 0x19C0); }
constexpr uint32_t OverlayGammaBlue(uint32_t unit) { return OverlayRegister(unit, 0x19C4); }
constexpr uint32_t OverlayClampLow(uint32_t unit) {
  return OverlayRegister(unit, 0x19DC);
}  // three channels of ten bits
constexpr uint32_t OverlayClampHigh(uint32_t unit) { return OverlayRegister(unit, 0x19E0); }
constexpr uint32_t OverlayStep(uint32_t unit) { return OverlayRegister(unit, 0x19E4); }  // of 65536; 0xFFFC: one column
constexpr uint32_t OverlayTapIndex(uint32_t unit) { return OverlayRegister(unit, 0x19E8); }
constexpr uint32_t OverlayTaps(uint32_t unit) { return OverlayRegister(unit, 0x19EC); }  // two of 64, the index goes on
constexpr uint32_t OverlayFirstLine(uint32_t unit) { return OverlayRegister(unit, 0x19F0); }  // of the source
constexpr uint32_t OverlayEndLine(uint32_t unit) { return OverlayRegister(unit, 0x19F4); }
constexpr uint32_t OverlayPipeOptions(uint32_t unit) { return 0x1C00 + 4 * unit; }
constexpr uint32_t OverlayStatus(uint32_t unit) { return 0x1C0C + 4 * unit; }  // read only

// OverlayMixer. Bit 4 belongs to the pointer.
enum OverlayMixerField : uint32_t {
  kOverlayBlends = 1u << 0,
  kOverlayConstantAlpha = 1u << 1,  // that of bits 16-23, not the pixels' own
  kOverlayVisible = 1u << 2,
  kOverlayOpaque = 1u << 3,  // cleared with blending
  kOverlaySourceKey = 1u << 6,  // the key hides pixels of the overlay; clear: it shows it where the desktop has the key
  kOverlayAlphaShift = 16,
};
// OverlayColumns and OverlayLines: the first in bits 0-11, the last in bits 16-27.
inline constexpr uint32_t kOverlayLastShift = 16, kOverlayPlaceMask = 0xFFF;
inline constexpr uint32_t kOverlayInterlaced = 1u << 31;  // of OverlayLines
inline constexpr uint32_t kOverlayGammaShift = 8;          // of an entry
inline constexpr uint32_t kOverlayGammaNext = 1u << 31;    // of OverlayGammaBlue: the index goes on
inline constexpr uint32_t kOverlayTapShift1 = 3, kOverlayTapShift2 = 19;  // a sign and ten bits each
inline constexpr uint32_t kOverlayPipeOption = 1u << 10;   // of OverlayPipeOptions

// The capture unit writes the fields that the video port receives into buffers in memory. It passes over those that are
// off. The first word of a buffer is its address, the second the layout word of its surface.
inline constexpr uint32_t kCaptureBuffers = 4, kCaptureVbiBuffers = 2;
constexpr uint32_t CaptureVbiAddress(uint32_t buffer) { return 0x1C80 + 4 * buffer; }
constexpr uint32_t CaptureAddress(uint32_t buffer) { return 0x1C8C + 4 * buffer; }
constexpr uint32_t CaptureSurface(uint32_t buffer) { return 0x1C9C + 4 * buffer; }
inline constexpr uint32_t kCaptureOddLines = 1u << 2;  // of an address, where lines lie two apart
enum CaptureRegister : uint32_t {
  kCaptureLines = 0x1C88,           // where picture and VBI begin and end in a field, see CaptureLinesField
  kCaptureEnabled = 0x1CAC,         // buffers that are on, see CaptureBufferOn
  kCaptureControl = 0x1CB0,
  kCaptureHeight = 0x1CB4,          // lines that are captured of each field
  kCaptureStatus = 0x1CB8,          // read only
};
enum CaptureLinesField : uint32_t {  // six bits each
  kCaptureFirstLineShift = 0,
  kCaptureVbiStartShift = 8,
  kCaptureFirstLineAgainShift = 16,
  kCaptureVbiEndShift = 24,
};
constexpr uint32_t CaptureBufferOn(uint32_t buffer) { return 1u << 8 * buffer; }
constexpr uint32_t CaptureVbiBufferOn(uint32_t buffer) { return 6u << 8 * buffer; }
enum CaptureControlField : uint32_t {
  kCaptureOn = 1u << 0,
  kCaptureScales = 1u << 4,         // with kCaptureNarrow: every other column is left out
  kCaptureInterleaves = 1u << 5,    // lines lie two apart, those of each field in buffers of its own
  kCaptureStarted = 1u << 6,
  kCaptureNarrow = 1u << 7,         // the buffers have fewer than 640 columns, or half of the field's
  kCaptureDoubleClock = 0x20000,
};
constexpr uint32_t CaptureFieldBit(uint32_t buffer) {
  return 0x2000000u << buffer;
}  // of kCaptureControl: has odd lines
inline constexpr uint32_t kCaptureOddField = 1u << 8, kCaptureFillingShift = 14,
                          kCaptureFilling = 3;  // of kCaptureStatus

// Hardware pointers. Head h uses unit h & 1; heads h and h ^ 2 are its two halves.
constexpr uint32_t PointerColour(uint32_t unit) { return 0x18C0 + 0x200 * unit; }  // of the index selected in control
constexpr uint32_t PointerControl(uint32_t unit) { return 0x18C4 + 0x200 * unit; }
constexpr uint32_t PointerPosition(uint32_t unit) { return 0x18C8 + 0x200 * unit; }
constexpr uint32_t PointerImageAddress(uint32_t unit) { return 0x18CC + 0x200 * unit; }
constexpr uint32_t PointerImageFormat(uint32_t unit) { return 0x18D0 + 0x200 * unit; }
constexpr uint32_t PointerUnitSelect(uint32_t unit) { return 0x1888 + 0x200 * unit; }  // bit 4: half; keep the others
enum PointerControlField : uint32_t {
  kPointerMode = 7u << 0,
  kPointerOff = 0,
  kPointerMono = 2,
  kPointerColours = 4,
  kPointerViewFlag = 1u << 3,
  kPointerIndexShift = 8,           // four bits: palette index for PointerColour
};
inline constexpr uint32_t kPointerSecondHalf = 1u << 4;  // of PointerUnitSelect
// The image covers the 64 columns and rows before the position; 0 hides it.
inline constexpr uint32_t kPointerXShift = 14, kPointerYShift = 0, kPointerPositionMask = 0xFFF;
inline constexpr uint32_t kPointerSize = 64;
// A pixel is one bit in each plane: bit x % 32 of the row's dword 2 x plane + x / 32.
enum PointerPlane : uint32_t {
  kPlaneXor = 0, kPlaneAnd = 1, kMonoPlanes = 2,
  kPlaneIndex = 0, kPlaneAlpha = 4, kPlaneInvert = 9, kColourPlanes = 10,  // four, five and one
};
inline constexpr uint32_t kMonoPointerFormat = 0x05000000, kColourPointerFormat = 0x04000000;
inline constexpr uint32_t kMonoPointerRowBytes = 32, kColourPointerRowBytes = 128;

// A packet index names the register at 0x1000 + 4 x index; some act on the fetcher instead.
enum PacketIndex : uint8_t {
  kPktStream = 0x00,                // addresses of eight vertex streams
  kPktStreamStride = 0x10,          // two in each of four words
  kPktFirstVertex = 0x18,
  kPktVertexLimit = 0x19,
  kPktIgnore = 0x20,                // takes a word, writes nothing
  kPktPad = 0x21,                   // takes no word
  kPktRepeatHeader = 0x22,
  kPktRepeat = 0x23,
  kPktRetireAddress = 0x24,         // stores the retire value there
  kPktRetireValue = 0x25,
  kPktNotify = 0x26,                // value 2 raises the notification
  kPktJump = 0x27,
  kPktRangeStart = 0x28,
  kPktRangeEnd = 0x29,
  kPktPrimitive = 0x2C,
  kPktElementStart = 0x2D,
  kPktElement = 0x2E,
  kPktStageProgram0 = 0x30,         // start addresses of the vertex engine's programs
  kPktStageProgram2 = 0x32,         // those of stages 3-6 follow
  kPktProgramControl = 0x3C,        // bit 31: program code has changed
  kPktClipProgram = 0x3E,
  kPktVertexProgram = 0x40,
  kPktPatternStart = 0x41,          // the program's second part. With another value lines begin their pattern anew
  kPktStageControl = 0x44,
  kPktFogSource = 0x45,
  kPktCoordinateFormats = 0x46,
  kPktRaster = 0x47,
  kPktGuardBand = 0x48,             // four words
  kPktClipControl = 0x4C,
  kPktDepthBias = 0x51,
  kPktContextMarker = 0x52,
  kPktVertex0 = 0x58,               // first word of corner k at + k, then 0x5D and 0x5E or 0x5F
  kPktVertexZ = 0x5D,
  kPktVertexY = 0x5E,
  kPktVertexYLast = 0x5F,           // the position that follows completes the rectangle and draws it
  kPktVertexX = 0x60,               // position; 0x61 colour, 0x63-0x66 texture coordinates of units 0-3
  kPktVertexColour = 0x61,
  kPktVertexTexture = 0x63,
  kPktUnitFilter = 0x70,            // 0x70-0x7A belong to the texture unit whose control word was written last
  kPktUnitWrap = 0x71,
  kPktUnitBorder = 0x72,
  kPktUnitKey = 0x73,
  kPktUnitKeyMask = 0x74,
  kPktUnitCoordinates = 0x75,
  kPktUnitAuxiliary = 0x76,
  kPktUnitAddress = 0x77,
  kPktUnitLayout = 0x78,
  kPktUnitHeight = 0x79,
  kPktUnitLayoutFormat = 0x7A,      // from revision 4
  kPktUnitControl = 0x80,           // of unit k at + k
  kPktUnitSync = 0x87,              // goes before changes of units
  kPktSurface0 = 0x88,              // address; the layout word follows; slots 0-3
  kPktSurface1 = 0x8A,
  kPktSurface2 = 0x8C,
  kPktSurface3 = 0x8E,
  kPktStageAlphaInput = 0x98,       // combiner; the colour's words count for alpha too, until these are written
  kPktStageInput = 0x99,            // names the stage in bits 0-4
  kPktStageAlphaOutput = 0x9A,
  kPktStageOutput = 0x9B,
  kPktStageConstants = 0x9E,        // two words for each of two constants
  kPktClockRatio = 0xAC,
  kPktDepthClear = 0xAD,            // what kOperationClearDepth writes
  kPktVariantSetup = 0xAE,
  kPktFenceTag = 0xAF,
  kPktDepthRange = 0xB0,            // two words
  kPktDepthTest = 0xB2,
  kPktStencil = 0xB3,
  kPktDepthWrites = 0xB4,
  kPktFogControl = 0xB5,
  kPktFogNear = 0xB6,
  kPktFogFar = 0xB7,
  kPktFogTable = 0xB8,              // 64 words, one after the other
  kPktAlphaTest = 0xB9,
  kPktBlend = 0xBA,
  kPktBlendGreenRed = 0xBB,         // constant of the blend, 10 bits: green, red << 16
  kPktBlendAlphaBlue = 0xBC,
  kPktSampleScale = 0xBD,
  kPktFragmentBuffer = 0xBE,
  kPktFragmentMode = 0xBF,
  kPktControl = 0xC0,
  kPktSource = 0xC1,                // point, element number in a source without rows, or start of a line
  kPktDestination = 0xC2,
  kPktSize = 0xC3,                  // sets the size, starts nothing
  kPktLineEndFraction = 0xC4,
  kPktColour = 0xC5,                // also the colour of set bits, and the colour key
  kPktColourMask = 0xC6,            // mask of the colour key
  kPktBackColour = 0xC6,            // colour of clear bits
  kPktPatternRows0 = 0xC7,          // monochrome pattern, a byte for each row; rows 4-7 follow
  kPktPatternRows4 = 0xC8,
  kPktWriteMask = 0xC9,
  kPktClipTopLeft = 0xCA,
  kPktClipBottomRight = 0xCB,       // exclusive
  kPktSpacer = 0xDD,                // no effect; stands next to fence tags
  kPktFormatsChanged = 0xDE,        // on chips without a vertex engine
  kPktDrawSource = 0xE1,            // 0xE1-0xE5 set 0xC1-0xC5 and start the operation
  kPktDrawDestination = 0xE2,
  kPktDraw = 0xE3,
  kPktDrawLineEndFraction = 0xE4,
  kPktDrawColour = 0xE5,
};

// Words of kPktProgramControl.
inline constexpr uint32_t kProgramsStopped = 0x20000000;
inline constexpr uint32_t kProgramsChanged = 0x80000000;
// The shader constant in whose w vertex programs keep how long a strip of lines with a pattern is already.
inline constexpr uint32_t kPatternConstant = 268;

// The word of kPktControl.
enum ControlField : uint32_t {
  kControlOperation = 0xF,          // see ControlOperation
  kControlMixShift = 4,             // result bit = mix >> (2 x source bit + target bit) & 1
  kControlSourceShift = 8,          // surface slots
  kControlTargetShift = 10,
  kControlColourPattern = 1u << 12, // fill: with the 8 x 8 pixels of slot 3
  kControlMonoPattern = 1u << 13,   // fill: with the pattern rows
  kControlPatternXShift = 14,
  kControlPatternYShift = 17,
  kControlRightToLeft = 1u << 12,   // copy
  kControlBottomToTop = 1u << 13,   // copy
  kControlTransparent = 1u << 12,   // expansion: clear bits leave the target alone
  kControlWholePixels = 1u << 21,   // line: points are pixels, not sixteenths of pixels
  kControlAllStages = 1u << 19,     // 3D: ten combiner stages, not five
  kControlColourKey = 1u << 22,     // copy
  kControlClip = 1u << 23,
};

// The 2D engine draws in this many columns and rows of a surface, and in none behind them. The 3D engine reaches
// farther.
inline constexpr int32_t kEngineReach = 4064, kEngine3dReach = 4096;
enum ControlOperation : uint32_t {
  kOperationFill = 0,
  kOperationLine = 1,
  kOperationCopy = 2,
  kOperationExpand = 3,             // one-bit source
  kOperationSynchronise6 = 6,       // these two draw nothing and are no mode to be restored
  kOperationSynchronise7 = 7,
  kOperationClearDepth = 8,         // all of the surface in slot 1, as far as FastClearBytes; starts with this word
  kOperationResolve = 9,            // fragments become pixels; starts with this word, too
  kOperationRectangle3d = 0xC,
};
inline constexpr uint32_t kControlNoOperation = 1u << 8;  // with kOperationClearDepth: a mode only
constexpr uint32_t FastClearBytes(uint32_t revision) { return revision < 4 ? 0x300000 : 0x3C0000; }
constexpr bool IsControlMode(uint32_t control) { return (control & 0xE) != 6; }

// Fence tags: a serial, a multiple of 8, with these bits.
enum FenceTagBit : uint32_t {
  kTagWriteBack = 1u << 0,          // store the tag in the status area when all earlier work is done
  kTagNotification = 1u << 2,
};
inline constexpr uint32_t kStoreInterrupts = 1u << 1;  // in the address of a store: the miniport hears of it

// Bits 0-1 of ring ends, range ends and surface addresses.
enum MemorySpace : uint32_t { kMemoryVideo = 0, kMemoryNonLocal = 2, kMemoryBus = 3 };
inline constexpr uint32_t kRangeFramed = 2;            // bits 0-1 of a range start
inline constexpr uint32_t kSecondMemory = 0x08000000;  // video address at which the second memory starts
inline constexpr uint32_t kSlotValid = 1u << 28;       // first word of a descriptor slot
