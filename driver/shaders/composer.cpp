#include "driver/shaders/composer.h"

#include "driver/shaders/fragments.h"

using namespace hw_encoding;

void CProgramComposer::Clear() {
  fragment_ = size_ = 0;
  isWhole_ = true;
}

void CProgramComposer::ComposeAddFragment(Fragment fragment) {
  last_ = &kFragments[static_cast<uint32_t>(fragment)];
  fragment_ = size_;
  if (last_->instructions > kMostInstructions - size_) {
    isWhole_ = false;
    return;
  }
  const HwInstruction* from = kFragmentCode + last_->first;
  for (const HwInstruction* end = from + last_->instructions; from != end; ++from) code_[size_++] = *from;
}

void CProgramComposer::ComposeAddReloc(uint32_t slot) {
  if (!isWhole_) return;
  auto move = [distance = kSlotRegisters * slot]<Slot source>(HwInstruction* instruction) {
    constexpr Field kRegister = kSource[source].reg;
    const uint32_t reg = kRegister.Get(*instruction) + distance;
    kRegister.Set(instruction, reg);
    kHighBits.Set(instruction, reg >> kRegister.width);
    kHighOwner.Set(instruction, source);
  };
  const FragmentRelocation* relocation = kFragmentRelocations + last_->firstRelocation;
  for (const FragmentRelocation* end = relocation + last_->relocations; relocation != end; ++relocation) {
    HwInstruction* instruction = &code_[fragment_ + relocation->instruction];
    if (relocation->source == kSlotB) move.operator()<kSlotB>(instruction);
    else if (relocation->source == kSlotC) move.operator()<kSlotC>(instruction);
    else move.operator()<kSlotA>(instruction);
  }
}

void CProgramComposer::ComposeAddSwizzle(uint32_t instruction, uint32_t swizzle) {
  HwInstruction* edited = Edited(instruction);
  kSharedLow.Set(edited, swizzle);
  kSharedHigh.Set(edited, swizzle >> kSharedLow.width);
}

void CProgramComposer::ComposeAddValue(uint32_t instruction, uint32_t value) {
  constexpr uint32_t kLowBits = 10;
  HwInstruction* edited = Edited(instruction);
  edited->words[1] = (edited->words[1] & ((1u << (32 - kLowBits)) - 1)) | value << (32 - kLowBits);
  edited->words[2] = (edited->words[2] & ~0u << (32 - kLowBits)) | value >> kLowBits;
}

void CProgramComposer::ComposePadTo32() {
  while (size_ % 32) ComposeAddFragment(Fragment::Filler);
}

HwInstruction* CProgramComposer::ComposeProgramImage() const {
  if (!isWhole_) return nullptr;
  auto* image = static_cast<HwInstruction*>(DevAlloc(ImageSize()));
  if (!image) return nullptr;
  for (uint32_t i = 0; i < size_; ++i) image[i] = code_[i];
  return image;
}
