/*
 * Builds a program in a fixed array by appending fragments from a table and then setting fields in
 * the last one appended. Edits therefore belong between one ComposeAddFragment and the next.
 * Whatever doesn't fit clears isWhole_, which stays false until Clear, so errors needn't be
 * checked at each step: ComposeProgramImage answers null at the end.
 */
#include "driver/shaders/composer.h"

#include "driver/shaders/fragments.h"

using namespace hw_encoding;

namespace {

// Most fragments are so short that a copy of bytes would take longer to start. The empty statements keep the compiler
// from making one.
void CopyInstructions(HwInstruction* to, const HwInstruction* from, uint32_t count) {
  for (; count >= 4; count -= 4, to += 4, from += 4) {
    to[0] = from[0];
    to[1] = from[1];
    to[2] = from[2];
    to[3] = from[3];
    asm volatile("");
  }
  for (; count; --count) {
    *to++ = *from++;
    asm volatile("");
  }
}

}  // namespace

void CProgramComposer::Clear() {
  fragment_ = size_ = 0;
  isWhole_ = true;
}

void CProgramComposer::ComposeAddFragment(Fragment fragment) {
  const ProgramFragment* const from = &kFragments[static_cast<uint32_t>(fragment)];
  const uint32_t start = size_, count = from->instructions;
  last_ = from;
  // Set even when the fragment doesn't fit. Then fragment_ equals size_, and Edited sends all
  // changes to nowhere_.
  fragment_ = start;
  // size_ never exceeds the maximum, so the subtraction can't wrap. At 510, a fragment of 3 is
  // refused, as 2 are left.
  if (count > kMostInstructions - start) {
    isWhole_ = false;
    return;
  }
  size_ = start + count;
  CopyInstructions(code_ + start, kFragmentCode + from->first, count);
}

// Adds to the registers already there, so a second call would move them again. Slot 0 is what the
// fragment was written for.
void CProgramComposer::ComposeAddReloc(uint32_t slot) {
  if (!isWhole_ || !slot) return;
  auto move = [distance = kSlotRegisters * slot]<Slot source>(HwInstruction* instruction) {
    constexpr Field kRegister = kSource[source].reg;
    constexpr Field kHigh = {kHighBits.word, kHighBits.shift, kHighBits.width + kHighOwner.width};
    // Just the low field is read, so the fragment's own register has to fit into it. The carry
    // goes into the high bits, which belong to one source per instruction.
    const uint32_t reg = kRegister.Get(*instruction) + distance;
    kRegister.Set(instruction, reg);
    kHigh.Set(instruction, reg >> kRegister.width | source << kHighBits.width);
  };
  const FragmentRelocation* relocation = kFragmentRelocations + last_->firstRelocation;
  for (const FragmentRelocation* end = relocation + last_->relocations; relocation != end; ++relocation) {
    HwInstruction* instruction = &code_[fragment_ + relocation->instruction];
    if (relocation->source == kSlotB) move.operator()<kSlotB>(instruction);
    else if (relocation->source == kSlotC) move.operator()<kSlotC>(instruction);
    else move.operator()<kSlotA>(instruction);
  }
}

void CProgramComposer::ComposeSetConstant(uint32_t instruction, Slot source, uint32_t constant) {
  constexpr Field kHigh = {kHighBits.word, kHighBits.shift, kHighBits.width + kHighOwner.width};
  HwInstruction* edited = Edited(instruction);
  kSource[source].reg.Set(edited, constant);
  kHigh.Set(edited, constant >> kSource[source].reg.width | source << kHighBits.width);
}

void CProgramComposer::ComposeAddSwizzle(uint32_t instruction, uint32_t swizzle) {
  HwInstruction* edited = Edited(instruction);
  kSharedLow.Set(edited, swizzle);
  kSharedHigh.Set(edited, swizzle >> kSharedLow.width);
}

void CProgramComposer::ComposeAddValue(uint32_t instruction, uint32_t value) {
  constexpr uint32_t kLowBits = 10;
  HwInstruction* edited = Edited(instruction);
  // The value's low 10 bits go to the top of word 1 and the other 22 to the bottom of word 2:
  // 0xC01 puts 1 in the first and 3 in the second.
  edited->words[1] = (edited->words[1] & ((1u << (32 - kLowBits)) - 1)) | value << (32 - kLowBits);
  edited->words[2] = (edited->words[2] & ~0u << (32 - kLowBits)) | value >> kLowBits;
}

void CProgramComposer::ComposePadTo32() {
  while (size_ % 32) ComposeAddFragment(Fragment::Filler);
}

HwInstruction* CProgramComposer::ComposeProgramImage() const {
  if (!isWhole_) return nullptr;
  // ImageSize follows size_, so the caller has to read it before the next program is begun.
  auto* image = static_cast<HwInstruction*>(DevAlloc(ImageSize()));
  if (image) CopyInstructions(image, code_, size_);
  return image;
}
