/*
 * Encodes hand-written instruction descriptions and compares the three words of each with known
 * values. A row of the table names one operation. Encode places it in one of the two units of a
 * pair, leaves the other unit at its defaults, finalises both and lets the encoder write over the
 * template. A second test fills both units and looks at the swizzle field that they share.
 */
#include "driver/shaders/vs/hw_encoder.h"

#include <gtest/gtest.h>

#include "driver/shaders/vs/ir_program.h"
#include "driver/shaders/vs/program_image.h"

namespace {

HwSource Source(HwFile file, uint32_t reg, uint32_t swizzle = kHwIdentity) {
  HwSource source;
  source.file = file;
  source.reg = reg;
  source.swizzle = swizzle;
  return source;
}
// The offset itself isn't here: it comes from the address form of the whole instruction, which the
// row gives separately.
HwSource Relative(uint32_t reg, uint32_t swizzle = kHwIdentity) {
  HwSource source = Source(kHwConstant, reg, swizzle);
  source.relative = true;
  return source;
}

// One row: the description that goes in and the words w0 to w2 that must come out. The text is
// just the label of a failure, so it has to be kept in step with the fields by hand.
struct Case {
  const char* text;
  uint32_t operation;
  HwFile file;
  uint32_t reg, mask;
  HwSource sources[3];
  HwAddressForm address;
  uint32_t w0, w1, w2;
  uint32_t flags = 1;
  bool destFlag = false;
};

// Units have to be finalised before the pair is encoded, the unused one too, and both carry the
// same flags. The rows marked "once" pass 0 in place of 1, which clears bit 31 of the third word:
// 0xB01A21A2 becomes 0x301A21A2.
HwInstruction Encode(const Case& c) {
  HwInstrPair pair;
  // The bits above the low eight of an operation number are its unit, so they index the pair
  // directly.
  HwInstrDesc& desc = pair.units[c.operation >> 8];
  desc.SetOperation(c.operation);
  desc.destFile = c.file;
  desc.destReg = c.reg;
  desc.writeMask = c.mask;
  desc.destFlag = c.destFlag;
  for (int i = 0; i < 3; ++i) desc.sources[i] = c.sources[i];
  desc.SetAddress(c.address);
  for (HwInstrDesc& unit : pair.units) {
    unit.flags = c.flags;
    HwInstrDescFinalise(&unit);
  }
  // Encoding starts from a copy of the template, not from zeros.
  HwInstruction out = kHwTemplate;
  HwInstrEncodePair(pair, &out);
  return out;
}

TEST(VsEncoder, WordsOfTheEngine) {
  const HwAddressForm direct = kByShaderAddress;
  const uint32_t wzyx = HwSwizzle(kSelW, kSelZ, kSelY, kSelX);
  const Case cases[] = {
      {"nothing", kHwNothing0, kHwTemporary, 0, 0, {}, direct, 0x00080200, 0x00440000, 0xB01A21A2},
      {"nothing, once", kHwNothing0, kHwTemporary, 0, 0, {}, direct, 0x00080200, 0x00440000, 0x301A21A2, 0},
      {"mov r0, c20", kHwMove, kHwTemporary, 0, 15, {Source(kHwConstant, 20)}, direct,
       0x0648010F, 0x00444200, 0xB01A21A2},
      {"dp4 r14.x, v0, c0", kHwDot4, kHwTemporary, 14, 1, {Source(kHwInput, 0), Source(kHwConstant, 0)}, direct,
       0x00078600, 0x00440003, 0xBB9A21A2},
      {"mad r7, r1, k0, r0", kHwMultiplyAdd, kHwTemporary, 7, 15,
       {Source(kHwTemporary, 1), Relative(0), Source(kHwTemporary, 0)}, kByDriverConstants,
       0x0205FE00, 0x2A440087, 0xBB1A21A2},
      {"mad o9, r15.x, k19, r7.xyxy", kHwMultiplyAdd, kHwOutput, 9, 15,
       {Source(kHwTemporary, 15, HwSwizzle(kSelX)), Relative(19),
        Source(kHwTemporary, 7, HwSwizzle(kSelX, kSelY, kSelX, kSelY))},
       kByDriverConstants, 0x1A7A7E00, 0x2A8240BF, 0xBB400082},
      {"max s1, r6.z, r22.z, once", kHwMax, kHwScratch, 1, 15,
       {Source(kHwTemporary, 6, HwSwizzle(kSelZ)), Source(kHwTemporary, 22, HwSwizzle(kSelZ))}, direct,
       0x30007E00, 0x80824099, 0x31124924, 0},
      {"mov slot 4, s0", kHwMove, kHwConstant, 4, 15, {Source(kHwScratch, 0)}, kByCoordinateSlots,
       0x0408034F, 0x38440200, 0xB01A21A2, 1, true},
      {"first clip plane", kHwClipNext, kHwTemporary, 0, 15, {Source(kHwTemporary, 14), Relative(12)},
       kByDriverConstants, 0x60043E00, 0x2A4400BB, 0xBC9A21A2},
      {"mov r0, c[a0.x + 130]", kHwMove, kHwTemporary, 0, 15, {Relative(130)}, kByShaderAddressHigh,
       0x0628010F, 0x32442200, 0xB01A21A2},
      {"mul r0, c20, c20", kHwMultiply, kHwTemporary, 0, 15, {Source(kHwConstant, 20), Source(kHwConstant, 20)},
       direct, 0x20043E00, 0x10824193, 0xBA9A21A2},
      {"add r0, r1, r2.wzyx", kHwAdd, kHwTemporary, 0, 15, {Source(kHwTemporary, 1), Source(kHwTemporary, 2, wzyx)},
       direct, 0x10043E00, 0xC0440085, 0xB89A2014},
  };
  for (const Case& c : cases) {
    HwInstruction out = Encode(c);
    EXPECT_TRUE(out.words[0] == c.w0 && out.words[1] == c.w1 && out.words[2] == c.w2)
        << c.text << std::hex << ": " << out.words[0] << " " << out.words[1] << " " << out.words[2];
  }
}

// Both operations of an instruction take sources from the fields of source C and the shared swizzle.
TEST(VsEncoder, SharedSwizzleBelongsToTheOperandThatNeedsIt) {
  for (bool secondSwizzled : {false, true}) {
    HwInstrPair pair;
    pair.units[0].SetOperation(kHwAdd);
    pair.units[0].sources[1].swizzle = secondSwizzled ? HwSwizzle(kSelY) : kHwIdentity;
    pair.units[1].SetOperation(kHwMove);
    pair.units[1].sources[0].swizzle = secondSwizzled ? kHwIdentity : HwSwizzle(kSelY);
    for (HwInstrDesc& unit : pair.units) HwInstrDescFinalise(&unit);
    HwInstruction out = kHwTemplate;
    HwInstrEncodePair(pair, &out);
    // The twelve bits of the swizzle lie across two words: the top two bits of the second word are
    // its low end, the low ten bits of the third word the rest. For r2.wzyx in the table above,
    // 0xC0440085 gives 3 and 0xB89A2014 gives 0x14 << 2, together 0x53, which is w, z, y, x from
    // the low end.
    EXPECT_EQ(out.words[1] >> 30 | (out.words[2] & 0x3FF) << 2, HwSwizzle(kSelY));
    // This bit tells whose swizzle the field holds: 0 for the second source of the addition, 1 for
    // the source of the move.
    EXPECT_EQ(out.words[2] >> 22 & 1, secondSwizzled ? 0 : 1);
  }
}

}  // namespace
