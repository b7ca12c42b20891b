/*
 * Keeps the table of registers that the board accepts and turns it into a lookup for one chip. The
 * constructor drops the rows that a chip of its revision lacks and writes the number of each
 * remaining row into an array with one byte per 32-bit register. Loaded and Stored look an offset
 * up there in one step, and Row leads back to the table. Refuse is the slow way out: it searches
 * the whole table, so that its message can tell a register of a later chip from one that no chip
 * has.
 */
#include "host/board/registers.h"

#include <iterator>

#include "host/board/memory.h"

namespace host::chip {

namespace {

constexpr uint32_t kDisplayUnitBytes = 0x200;  // the second unit's registers lie so far behind the first one's
constexpr uint32_t kDisplayUnitsEnd = kMmioHeads + kDisplayUnitBytes;
constexpr bool kReadOnly = true;

// Takes the number of a packet register, not its offset; PacketRegister makes the offset. Such
// rows leave isReadOnly at false, so they can be written as well as read.
constexpr RegisterRow Packets(const char* name, uint32_t index, uint32_t count = 1, uint32_t revision = 0) {
  return {name, Unit::Drawing, PacketRegister(index), count, revision};
}

// Offsets count bytes, while counts are registers of four bytes. A row with a revision exists from
// that chip on, and 0 means from the first. The order is free because no two rows overlap, but the
// table has to stay below 255 rows: their numbers are kept in bytes, and 0xFF stands for no row.
constexpr RegisterRow kRows[] = {
    {"descriptor slots", Unit::Windows, kMmioSlots, 4 * kSlotCount},
    {"window synchronisation", Unit::Windows, kMmioWindowSync, 1},

    {"scene mark", Unit::Bus, 0x308, 1},
    {"bus status", Unit::Bus, kMmioBusStatus, 1, 0, kReadOnly},
    {"bus set-up", Unit::Bus, kMmioBusSetup, 1, 32},
    {"page table parts", Unit::Bus, kMmioPageTable0, 4, 32},
    {"bus lanes", Unit::Bus, kMmioBusLanes, 1, 32},
    {"page table", Unit::Bus, kMmioPageTableBase, 3, 32},

    {"status address", Unit::Fetcher, kMmioStatusAddress, 1},
    {"ring position", Unit::Fetcher, kMmioRingPosition, 1},
    {"ring end", Unit::Fetcher, kMmioRingEnd, 1},
    {"range position and end", Unit::Fetcher, kMmioRangePosition, 2, 0, kReadOnly},
    {"last tag", Unit::Fetcher, kMmioLastTag, 1, 0, kReadOnly},
    {"engine status", Unit::Fetcher, kMmioDrainStatus, 1, 0, kReadOnly},
    {"fetcher status", Unit::Fetcher, kMmioFetchStatus, 1, 0, kReadOnly},
    {"fetcher set-up", Unit::Fetcher, kMmio8FC, 1},
    {"direct access", Unit::Fetcher, kMmioDirectAccess, 1},

    {"program status", Unit::Programs, kMmioProgramStatus, 1, 0, kReadOnly},
    {"probe selector and data", Unit::Programs, kMmioProbeSelect, 2},
    {"program upload", Unit::Programs, kMmioProgramIndex, 2},
    {"program source", Unit::Programs, kMmioProgramSource, 1},
    {"program room", Unit::Programs, kMmioProgramRoom, 1, 0, kReadOnly},
    {"probe control", Unit::Programs, kMmioProbeControl, 1},
    {"texture cache", Unit::Programs, kMmioBC0, 1},

    Packets("vertex streams", kPktStream, 8),
    Packets("vertex strides", kPktStreamStride, 4),
    Packets("vertex range", kPktFirstVertex, 2),
    Packets("empty packet", kPktIgnore),
    Packets("packets of the fetcher", kPktRepeatHeader, 8),
    Packets("primitive", kPktPrimitive),
    Packets("vertex elements", kPktElementStart, 2),
    Packets("stage programs", kPktStageProgram0),
    Packets("stage programs", kPktStageProgram2, 5),
    Packets("program control", kPktProgramControl),
    Packets("clip program", kPktClipProgram),
    Packets("vertex program", kPktVertexProgram, 2),
    Packets("vertex stages", kPktStageControl, 4),
    Packets("guard band and clipping", kPktGuardBand, 5),
    Packets("depth bias", kPktDepthBias),
    Packets("context marker", kPktContextMarker),
    Packets("corners", kPktVertex0, 4),
    Packets("corner coordinates", kPktVertexZ, 3),
    Packets("corner attributes", kPktVertexX, 9),
    Packets("texture unit", kPktUnitFilter, 10),
    Packets("texture layout format", kPktUnitLayoutFormat, 1, 4),
    Packets("texture units", kPktUnitControl, 4),
    Packets("texture synchronisation", kPktUnitSync),
    Packets("surfaces", kPktSurface0, 8),
    Packets("combiner stage", kPktStageAlphaInput, 4),
    Packets("combiner constants", kPktStageConstants, 4),
    Packets("clock ratio", kPktClockRatio),
    Packets("depth clear value", 0xAD),
    Packets("variant set-up", kPktVariantSetup),
    Packets("fence tag", kPktFenceTag),
    Packets("pixel tests, fog and blending", kPktDepthRange, 16),
    Packets("2D operation", kPktControl, 12),
    Packets("fragment registers", 0xD0, 4),
    Packets("spacer", kPktSpacer),
    Packets("changed formats", kPktFormatsChanged),
    Packets("start of a 2D operation", kPktDrawSource, 5),
    Packets("fragment registers", 0xF0, 4),

    // There are two of each unit.
    {"pipe control", Unit::Outputs, PipeControl(0), 1},
    {"pipe surfaces", Unit::Outputs, PipeStartAddress(0, 0), 5},
    {"colour key and blending", Unit::Outputs, 0x1880, 3},
    {"pointer", Unit::Outputs, PointerColour(0), 5},
    {"head status", Unit::Outputs, HeadStatus(0), 1, 0, kReadOnly},
    {"overlay columns", Unit::Outputs, 0x190C, 1},
    {"lines of a pipe", Unit::Outputs, PipeBlankLine(0), 2, 0, kReadOnly},
    {"overlay rows", Unit::Outputs, 0x1928, 1},
    {"flip line", Unit::Outputs, PipeFlipLine(0), 1, 0, kReadOnly},
    {"overlay", Unit::Outputs, PipeControl(2), 20},

    {"overlay flags", Unit::Outputs, 0x1C00, 2},
    {"overlay status", Unit::Outputs, 0x1C0C, 2, 0, kReadOnly},
    {"video port", Unit::VideoPort, 0x1C80, 14},
    {"video port status", Unit::VideoPort, 0x1CB8, 1, 0, kReadOnly},
};

// Looks at the beginning of a row alone, so a row must not reach from the first unit into the
// second.
constexpr bool IsDoubled(const RegisterRow& row) { return row.first >= kMmioHeads && row.first < kDisplayUnitsEnd; }

// Runs while compiling, so a row that overlaps another one stops the build. The copies for the
// second display unit aren't part of the comparison.
constexpr bool IsEachRegisterNamedOnce() {
  for (const RegisterRow& row : kRows) {
    for (const RegisterRow& other : kRows) {
      // Both ranges leave out their end: 3 registers at 0x1880 reach up to 0x188C, where the next
      // row may begin.
      if (&row != &other && row.first < other.first + 4 * other.count && other.first < row.first + 4 * row.count)
        return false;
    }
  }
  return true;
}
static_assert(IsEachRegisterNamedOnce());

}  // namespace

RegisterMap::RegisterMap(uint32_t revision) : revision_(revision) {
  rows_.fill(kNone);
  for (uint8_t i = 0; i < std::size(kRows); ++i) {
    const RegisterRow& row = kRows[i];
    // The registers of a skipped row keep kNone, so touching them leads to Refuse.
    if (revision < row.revision) continue;
    for (uint32_t k = 0; k < row.count; ++k) {
      // Three registers at 0x1880 fill the entries 0x620 to 0x622.
      rows_[row.first / 4 + k] = i;
      // The second unit's entries lie 0x80 further on and get the same row number, so both units
      // share name and access.
      if (IsDoubled(row)) rows_[(row.first + kDisplayUnitBytes) / 4 + k] = i;
    }
  }
}

const RegisterRow& RegisterMap::Row(uint8_t row) { return kRows[row]; }

// `access` is put into the messages as it stands, so it has to be a participle such as "read".
void RegisterMap::Refuse(const char* access, uint32_t offset) const {
  for (const RegisterRow& row : kRows) {
    // An offset that isn't a multiple of 4 fits no row and gets the last message.
    if (offset % 4 != 0 || offset < row.first || offset >= row.first + 4 * row.count) continue;
    if (revision_ < row.revision)
      Stop("register 0x%03X is %s: chips have it (%s) from revision %u on, this one is of revision %u", offset, access,
           row.name, row.revision, revision_);
    // The chip has the register, so what failed was a write to a read-only one.
    Stop("register 0x%03X (%s) can't be %s", offset, row.name, access);
  }
  Stop("register 0x%03X is %s, which the chip doesn't have", offset, access);
}

}  // namespace host::chip
