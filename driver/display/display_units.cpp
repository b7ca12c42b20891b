/*
 * Drives the display pipes through their registers, one at a time or as a group that shows one
 * picture. A caller reads a control word, sets fields in it and writes it back; a group does this
 * in the form of pipes 0 and 1 and converts for the others. Waiting for blanks rests on
 * HasBlanked, which each kind of pipe answers in its own way and which needs the result of the
 * look before. The adapter owns the units, and groups reach them through its table, so the units
 * must outlive any use of a group.
 */
#include "driver/display/display_units.h"

#include "driver/chip/registers.h"

namespace {

constexpr uint32_t kMostLooks = 10000;  // of a wait for a blank

// Replaces only the bits of the field and cuts off what doesn't fit it: word 0xF0, field 0x30 and
// value 0x10 give 0xD0.
uint32_t WithField(uint32_t word, uint32_t field, uint32_t value) { return (word & ~field) | (value & field); }
uint32_t WithBuffer(uint32_t control, uint32_t shift, uint32_t buffer) {
  return WithField(control, kPipeBuffer << shift, buffer << kPipeBufferShift << shift);
}
uint32_t WithFlag(uint32_t control, uint32_t flag, BOOL on) { return WithField(control, flag, on ? flag : 0); }

template <class Act>
void ForEachUnit(const CCrtcGroup* group, Act act) {
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe)
    if (group->pipes >> pipe & 1) act(group->adapter->displayUnits[pipe]);
}

// Between the control words of the two kinds. The second has its fields two bits higher.
constexpr uint32_t kMovedFields = kPipeImmediate | kPipeBuffer | kPipePaired;
// Bits other than the moved fields and the enable bit are dropped. The way back also keeps the
// shown buffer and the status, which stand in the same place in both kinds.
uint32_t ToSecondKind(uint32_t control) { return (control & kMovedFields) << 2 | (control & kPipeEnable); }
uint32_t FromSecondKind(uint32_t control) {
  return (control >> 2 & kMovedFields) | (control & (kPipeEnable | kPipeShown | kPipeStatus));
}

}  // namespace

void CCrtc::SetSurfaceRegSafe(uint32_t value) {
  const uint32_t control = ReadControl();
  // An unchanged layout returns before the pipe is touched, so the picture doesn't go dark for
  // nothing.
  if (value == ReadSurfaceReg()) return;
  WaitVblank();
  WriteControl(control & ~kPipeEnable);
  // Switching off takes hold at a blank, so a second one has to pass before the layout may change.
  // The saved control word then restores the enable bit as it was: a pipe that was off stays off.
  WaitVblank();
  WriteSurfaceReg(value);
  WriteControl(control);
}

// ---- One pipe -------------------------------------------------------------------------------------------------------

uint32_t CCrtcUnit::ReadControl() const { return RegRead(adapter, PipeControl(pipe)); }
void CCrtcUnit::WriteControl(uint32_t control) { RegWrite(adapter, PipeControl(pipe), control); }

void CCrtcUnit::SetBufferField(uint32_t* control, uint32_t buffer) const {
  *control = WithBuffer(*control, PipeFieldShift(pipe), buffer);
}
void CCrtcUnit::SetImmediateField(uint32_t* control, BOOL immediate) const {
  *control = WithFlag(*control, kPipeImmediate << PipeFieldShift(pipe), immediate);
}
void CCrtcB::SetPairedField(uint32_t* control, BOOL paired) const {
  *control = WithFlag(*control, kPipePaired << PipeFieldShift(pipe), paired);
}

BOOL CCrtcUnit::IsEnabled() const { return (ReadControl() & kPipeEnable) != 0; }

PipeBuffers CCrtcUnit::GetBufferState() const {
  const uint32_t control = ReadControl();
  const uint32_t requested = (control >> PipeFieldShift(pipe) & kPipeBuffer) >> kPipeBufferShift;
  // A pipe that is off shows nothing, and never will.
  return {control & kPipeEnable ? (control & kPipeShown) >> kPipeShownShift : requested, requested};
}

void CCrtcUnit::WriteStartAddress(uint32_t buffer, uint32_t address) {
  // The offset is added on writing but not taken off on reading: ReadStartAddress returns the
  // register as it stands, and ResetBase relies on that.
  RegWrite(adapter, PipeStartAddress(pipe, buffer), baseOffset + address);
}
uint32_t CCrtcUnit::ReadStartAddress(uint32_t buffer) const { return RegRead(adapter, PipeStartAddress(pipe, buffer)); }
uint32_t CCrtcUnit::ReadSurfaceReg() const { return RegRead(adapter, PipeSurface(pipe)); }
void CCrtcUnit::WriteSurfaceReg(uint32_t value) { RegWrite(adapter, PipeSurface(pipe), value); }

void CCrtcUnit::WaitVblank() const {
  uint32_t last = kNoLook;
  // The limit ends the wait on a pipe whose blanks never come.
  for (uint32_t i = 0; i < kMostLooks && !HasBlanked(&last); ++i) KernelPause("blank");
}
BOOL CCrtcA::HasBlanked(uint32_t* last) const {
  const auto line = [&](uint32_t offset) { return RegRead(adapter, offset) & kPipeLineMask; };
  const uint32_t before = *last;
  *last = line(PipeCurrentLine(pipe)) > line(PipeBlankLine(pipe));
  // Only a step from outside the blank into it counts. Looks of 1, 0, 1 succeed at the third: the
  // first may have met a blank already under way. kNoLook isn't zero, so a first look never
  // succeeds.
  return *last && !before;
}
BOOL CCrtcB::HasBlanked(uint32_t* last) const {
  const uint32_t before = *last;
  *last = ReadControl() & kPipeBlankToggle;
  // The bit flips with each blank, so any change since the last look means one has begun. The
  // first look has nothing to compare with and only records the bit.
  return *last != before && before != kNoLook;
}

// Looks at the pipe below, not its own: overlay unit 0 is pipe 2 and takes its blanks from pipe 0.
BOOL CCrtcOverlay::HasBlanks() const { return (RegRead(adapter, PipeControl(unit)) & kPipeEnable) != 0; }
// What no blank will ever show isn't waited for.
PipeBuffers CCrtcOverlay::GetBufferState() const {
  const PipeBuffers buffers = CCrtcB::GetBufferState();
  return buffers.shown == buffers.requested || HasBlanks() ? buffers
                                                           : PipeBuffers{buffers.requested, buffers.requested};
}
void CCrtcOverlay::WaitVblank() const {
  if (HasBlanks()) CCrtcB::WaitVblank();
}

// ---- Several --------------------------------------------------------------------------------------------------------

CCrtcUnit* CCrtcGroup::First() const {
  // The lowest bit decides: pipes 0b0110 give unit 1. The test for none is needed because counting
  // the trailing zeros of 0 is undefined.
  return pipes ? adapter->displayUnits[__builtin_ctz(pipes)] : nullptr;
}

uint32_t CCrtcGroup::ReadControl() const {
  const CCrtcUnit* first = First();
  if (!first) return 0;
  return first->pipe < 2 ? first->ReadControl() : FromSecondKind(first->ReadControl());
}
void CCrtcGroup::WriteControl(uint32_t control) {
  ForEachUnit(this, [&](CCrtcUnit* unit) {
    const uint32_t own = unit->pipe < 2 ? control : ToSecondKind(control);
    // Each pipe keeps its own enable bit, read afresh; the one in the caller's word, which came
    // from the first pipe, is ignored.
    unit->WriteControl(WithField(own, kPipeEnable, unit->ReadControl()));
  });
}
void CCrtcGroup::SetBufferField(uint32_t* control, uint32_t buffer) const {
  *control = WithBuffer(*control, 0, buffer);
}
void CCrtcGroup::SetImmediateField(uint32_t* control, BOOL immediate) const {
  *control = WithFlag(*control, kPipeImmediate, immediate);
}

// The miniport may count the blanks of any of them: while one is off, nobody can rely on them.
BOOL CCrtcGroup::IsEnabled() const {
  BOOL enabled = pipes != 0;
  ForEachUnit(this, [&](const CCrtcUnit* unit) { enabled &= unit->IsEnabled(); });
  return enabled;
}

// A pipe that has joined the others goes on with the buffer that it had: that alone is no flip under way.
PipeBuffers CCrtcGroup::GetBufferState() const {
  // One past buffers 0 to 3, so it can't equal a requested buffer and the two stay different while
  // any pipe waits. With 1 requested by the first pipe, a second at 2 shown and 2 requested gives
  // {1, 1}; at 2 shown and 1 requested, {4, 1}.
  constexpr uint32_t kNoBuffer = 4;
  const CCrtcUnit* first = First();
  if (!first) return {0, 0};
  const uint32_t requested = first->GetBufferState().requested;
  BOOL waiting = FALSE;
  ForEachUnit(this, [&](const CCrtcUnit* unit) {
    const PipeBuffers own = unit->GetBufferState();
    waiting |= own.shown != own.requested;
  });
  return {waiting ? kNoBuffer : requested, requested};
}
uint32_t CCrtcGroup::RequestedBuffers() const {
  uint32_t buffers = 0;
  // Pipes that ask for buffers 1 and 2 give 0b110, so a buffer that only one of them uses still
  // counts.
  ForEachUnit(this, [&](const CCrtcUnit* unit) { buffers |= unit->RequestedBuffers(); });
  return buffers;
}

void CCrtcGroup::WriteStartAddress(uint32_t buffer, uint32_t address) {
  ForEachUnit(this, [&](CCrtcUnit* unit) { unit->WriteStartAddress(buffer, address); });
}
uint32_t CCrtcGroup::ReadStartAddress(uint32_t buffer) const {
  const CCrtcUnit* first = First();
  return first ? first->ReadStartAddress(buffer) : 0xFFFFFFFF;
}
uint32_t CCrtcGroup::ReadSurfaceReg() const {
  const CCrtcUnit* first = First();
  return first ? first->ReadSurfaceReg() : 0;
}
void CCrtcGroup::WriteSurfaceReg(uint32_t value) {
  ForEachUnit(this, [&](CCrtcUnit* unit) { unit->WriteSurfaceReg(value); });
}
void CCrtcGroup::SetSurfaceRegSafe(uint32_t value) {
  // The inherited sequence wouldn't work on a group, whose WriteControl leaves the enable bits
  // alone. Each unit goes dark and comes back by itself, one after the other.
  ForEachUnit(this, [&](CCrtcUnit* unit) { unit->SetSurfaceRegSafe(value); });
}
void CCrtcGroup::WaitVblank() const {
  // Only the first pipe's blank is awaited; the others may have theirs at another time. Without
  // pipes it returns at once.
  if (const CCrtcUnit* first = First()) first->WaitVblank();
}

// Compares the start addresses of buffer 0, so those must belong to the same picture. With
// 0x100000 in the first pipe and 0x100A00 in the second, the second gets 0xA00, and a later write
// of 0x200000 reaches it as 0x200A00. An address below the first one's gives 0.
void CCrtcGroup::ResetBase() {
  const uint32_t start = ReadStartAddress(0);
  ForEachUnit(this, [&](CCrtcUnit* unit) {
    const uint32_t own = unit->ReadStartAddress(0);
    unit->baseOffset = own > start ? own - start : 0;
  });
}

uint32_t DarkenPipes(const CAdapter* adapter, uint32_t pipes) {
  uint32_t last[kDisplayPipes], lit = 0;
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    last[pipe] = CCrtcUnit::kNoLook;
    if (pipes >> pipe & 1 && adapter->displayUnits[pipe]->IsEnabled()) lit |= 1u << pipe;
  }
  // Kept for the answer, since lit loses a bit with each pipe that goes dark.
  const uint32_t dark = lit;
  for (uint32_t i = 0; lit; ++i) {
    for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
      CCrtcUnit* unit = adapter->displayUnits[pipe];
      // A pipe is passed over until its blank begins. Once the looks are used up, those still lit
      // are switched off regardless, which ends the loop.
      if (!(lit >> pipe & 1) || (!unit->HasBlanked(&last[pipe]) && i < kMostLooks)) continue;
      unit->WriteControl(unit->ReadControl() & ~kPipeEnable);
      lit &= ~(1u << pipe);
    }
    if (lit) KernelPause("blanks of several outputs");
  }
  return dark;
}

// ---- Those of the board ---------------------------------------------------------------------------------------------

BOOL DisplayUnitsCreate(CAdapter* adapter) {
  for (uint32_t pipe = 0; pipe < kDisplayPipes; ++pipe) {
    CCrtcUnit*& unit = adapter->displayUnits[pipe];
    if (pipe < 2) unit = new CCrtcA(adapter, pipe);
    else unit = new CCrtcB(adapter, pipe - 2);
    // Units made before a failure stay in the table for DisplayUnitsDelete.
    if (!unit) return FALSE;
  }
  return TRUE;
}

void DisplayUnitsDelete(CAdapter* adapter) {
  for (CCrtcUnit*& unit : adapter->displayUnits) {
    delete unit;
    // Cleared so that a second call deletes only null pointers, which does nothing.
    unit = nullptr;
  }
}
