// The board as driver and board itself see it: registers, packet indexes, control words, and the facts that the miniport
// reports about it.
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
  kMmioProgramRoom = 0x924,
  kMmioDirectAccess = 0x940,
  kMmioBC0 = 0xBC0,
  kMmioPackets = 0x1000,            // 256 packet registers
  kMmioHeads = 0x1800,              // display controllers
};
inline constexpr uint32_t kSlotCount = 20;

// A packet index names the register at 0x1000 + 4 x index; some act on the fetcher instead.
enum PacketIndex : uint8_t {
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
  kPktContextMarker = 0x52,
  kPktSurface0 = 0x88,              // address; the layout word follows; slots 0-3
  kPktFenceTag = 0xAF,
  kPktControl = 0xC0,
  kPktSource = 0xC1,
  kPktDestination = 0xC2,
  kPktSize = 0xC3,                  // sets the size, starts nothing
  kPktColour = 0xC5,
  kPktColourMask = 0xC6,
  kPktWriteMask = 0xC9,
  kPktClipTopLeft = 0xCA,
  kPktClipBottomRight = 0xCB,
  kPktDraw = 0xE3,                  // sets the size and starts the operation
};
