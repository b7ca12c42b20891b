// Intermediate programs as tests write them down.
#pragma once

#include "driver/shaders/vs/hw_encoder.h"
#include "driver/shaders/vs/ir_program.h"

namespace vs_test {

// Serves as source and as destination, so that one notation covers both. A non-null address makes
// a source relative, or sets the destination flag.
struct Operand {
  HwFile file;
  uint32_t reg;
  uint32_t components = kHwIdentity;  // swizzle of a source, write mask of a destination
  bool negate = false;
  const HwAddressForm* address = nullptr;

  Operand operator-() const {
    Operand result = *this;
    result.negate = !negate;
    return result;
  }
  // ("xyzw") selects components; as a destination, it writes them
  Operand operator()(const char* names) const {
    Operand result = *this;
    uint32_t selector = 0;
    result.components = 0;
    for (uint32_t c = 0; c < 4; ++c) {
      // The position in the text is the selector, so names must come from this list. When they run
      // out, the last one repeats: "xy" selects x, y, y, y, or 0x248.
      if (*names) selector = static_cast<uint32_t>(__builtin_strchr("xyzw01na", *names++) - "xyzw01na");
      result.components |= selector << 3 * c;
    }
    return result;
  }
};

inline Operand R(uint32_t n) { return {kHwTemporary, n}; }
inline Operand V(uint32_t n) { return {kHwInput, n}; }
inline Operand O(uint32_t n) { return {kHwOutput, n}; }
inline Operand C(uint32_t n) { return {kHwConstant, n}; }
inline Operand S(uint32_t n) { return {kHwScratch, n}; }
inline Operand A0() { return {kHwAddress, 1}; }
// K, CA and Slot name the same constant file as C and differ just in the address form they point
// to.
inline Operand K(uint32_t n) { return {kHwConstant, n, kHwIdentity, false, &kByDriverConstants}; }
inline Operand CA(uint32_t n) { return {kHwConstant, n, kHwIdentity, false, &kByShaderAddress}; }
inline Operand Slot(uint32_t n) { return {kHwConstant, n, kHwIdentity, false, &kByCoordinateSlots}; }

// Turns selectors into write bits. Repeats do no harm: "xy" gives x and y once, mask 3. Selectors
// from 4 up fall outside the mask and are dropped.
inline uint32_t MaskOf(uint32_t swizzle) {
  uint32_t mask = 0;
  for (uint32_t c = 0; c < 4; ++c) mask |= 1u << HwSelectorOf(swizzle, c);
  return mask & kMaskAll;
}

// Operands left out become register 0 of the file numbered 0, with identity swizzle. An
// instruction has one address form, so with several addressed operands the last one, in the order
// to, a, b, c, decides.
inline HwInstrDesc Describe(uint32_t operation, Operand to, Operand a, Operand b = {}, Operand c = {}) {
  HwInstrDesc desc;
  desc.SetOperation(operation);
  desc.destFile = to.file;
  desc.destReg = to.reg;
  desc.writeMask = MaskOf(to.components);
  desc.destFlag = to.address;
  if (to.address) desc.SetAddress(*to.address);
  const Operand* from[3] = {&a, &b, &c};
  for (int i = 0; i < 3; ++i) {
    HwSource& source = desc.sources[i];
    source.file = from[i]->file;
    source.reg = from[i]->reg;
    source.swizzle = from[i]->components;
    source.negate = from[i]->negate;
    source.relative = from[i]->address;
    if (from[i]->address) desc.SetAddress(*from[i]->address);
  }
  return desc;
}

}  // namespace vs_test
