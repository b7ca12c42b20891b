// Turns the text of the engine's program fragments into a header with their instructions.
//   make_fragments SOURCE HEADER
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <sstream>
#include <string>
#include <vector>

#include "driver/shaders/program_fragment.h"
#include "driver/shaders/vs/hw_encoder.h"

namespace {

// Set for each line before it is parsed, so that Fail needs no position from its callers.
std::string place;  // file and line, for messages

// Since it never returns, parsers can call it in a default case and go on as if the value were
// valid. The header is opened after all parsing, so a failure here leaves an earlier header
// untouched.
[[noreturn]] void Fail(const std::string& message) {
  fprintf(stderr, "%s: %s\n", place.c_str(), message.c_str());
  exit(1);
}

struct Fragment {
  std::string name;
  std::vector<HwInstruction> code;
  // The instruction is counted from the start of its fragment, and the source is its slot in the
  // encoding, 0 to 2.
  std::vector<std::pair<uint32_t, uint32_t>> relocations;  // instruction, source
};

// One instruction's text, read from left to right.
class Line {
 public:
  explicit Line(std::string text) : text_(std::move(text)) { SkipSpace(); }

  bool AtEnd() const { return at_ == text_.size(); }
  // Moves on only if the token matches, and then also past the spaces behind it. Otherwise the
  // position stays, so callers can try one token after another.
  bool Take(const std::string& token) {
    if (text_.compare(at_, token.size(), token)) return false;
    at_ += token.size();
    SkipSpace();
    return true;
  }
  void Expect(const std::string& token) {
    if (!Take(token)) Fail("'" + token + "' expected at '" + text_.substr(at_) + "'");
  }
  // Skips no spaces afterwards, so a register's number must follow its letter directly.
  char Letter() {
    if (AtEnd()) Fail("the line ends too early");
    return text_[at_++];
  }
  uint32_t Number() {
    const size_t first = at_;
    uint32_t value = 0;
    while (!AtEnd() && isdigit(static_cast<unsigned char>(text_[at_]))) value = value * 10 + (text_[at_++] - '0');
    if (at_ == first) Fail("number expected at '" + text_.substr(at_) + "'");
    return value;
  }
  // Behind a register: a dot, and names of components or selectors. 6 is the own component negated, 7 its magnitude.
  std::vector<uint32_t> Selectors() {
    // The position in this string is the selector's value: .xyz1 gives 0, 1, 2, 5.
    static const std::string kNames = "xyzw0167";
    std::vector<uint32_t> selectors;
    // Without a dot the result is empty, and the caller decides what that means. A dot with
    // nothing valid behind it is an error.
    if (!AtEnd() && text_[at_] == '.') {
      while (++at_ < text_.size() && kNames.find(text_[at_]) != std::string::npos)
        selectors.push_back(kNames.find(text_[at_]));
      if (selectors.empty() || selectors.size() > 4) Fail("wrong components");
    }
    SkipSpace();
    return selectors;
  }

 private:
  void SkipSpace() {
    while (at_ < text_.size() && text_[at_] == ' ') ++at_;
  }

  std::string text_;
  size_t at_ = 0;
};

void ReadDestination(Line& line, HwInstrDesc* desc) {
  switch (line.Letter()) {
    case 'r': desc->destFile = kHwTemporary; break;
    case 's': desc->destFile = kHwScratch; break;
    case 'o': desc->destFile = kHwOutput; break;
    case 'a': desc->destFile = kHwAddress; break;
    case 't':
      desc->destFile = kHwConstant;
      desc->destFlag = true;
      desc->SetAddress(kByCoordinateSlots);
      break;
    default: Fail("nothing can be written there");
  }
  desc->destReg = line.Number();
  const std::vector<uint32_t> components = line.Selectors();
  // No components means all of them; .xz gives 1 | 4 = 5. The mask is never 0 afterwards, which
  // ReadInstruction relies on to see that a unit is taken.
  desc->writeMask = components.empty() ? kMaskAll : 0;
  for (uint32_t component : components) {
    if (component > kSelW) Fail("wrong components");
    desc->writeMask |= 1u << component;
  }
}

// TRUE for a register that belongs to one matrix or one light.
bool ReadSource(Line& line, HwInstrDesc* desc, HwSource* source) {
  source->negate = line.Take("-");
  const char file = line.Letter();
  source->reg = line.Number();
  // k, p and t all read constants relative to an address, and differ in which one. The address
  // belongs to the whole operation, not to the single source.
  switch (file) {
    case 'v': source->file = kHwInput; break;
    case 'r': source->file = kHwTemporary; break;
    case 's': source->file = kHwScratch; break;
    case 'c': source->file = kHwConstant; break;
    case 'k':
    case 'p':
    case 't':
      source->file = kHwConstant;
      source->relative = true;
      desc->SetAddress(file == 'k' ? kByDriverConstants : file == 'p' ? kByPipelineConstants : kByCoordinateSlots);
      break;
    default: Fail("nothing can be read there");
  }
  const std::vector<uint32_t> selectors = line.Selectors();
  // Without selectors the swizzle keeps the value it had.
  if (selectors.size() == 4) source->swizzle = HwSwizzle(selectors[0], selectors[1], selectors[2], selectors[3]);
  else if (!selectors.empty()) Fail("a source has four selectors");
  return (file == 'c' || file == 'p') && source->reg < kSlotRegisters;
}

// The encoding has one place for several things that an instruction may only have once. Whatever doesn't come out of it
// as it went in had no place.
void CheckEncoding(const HwInstrPair& pair, const HwInstruction& instruction) {
  using namespace hw_encoding;
  // Slot A has a swizzle of its own. B and C share one, stored in two parts, and the slot that
  // doesn't own it reads back as the identity. Two different rearrangements in B and C therefore
  // fail below.
  const uint32_t shared = kSharedLow.Get(instruction) | kSharedHigh.Get(instruction) << kSharedLow.width;
  const uint32_t owner = kSharedOwner.Get(instruction) ? kSlotC : kSlotB;
  for (uint32_t unit : {0, 1}) {
    for (uint32_t i = 0; i < pair.units[unit].sourceCount; ++i) {
      const HwSource& source = pair.units[unit].sources[i];
      // The second unit reads through slot C, which is also the third source of the first unit.
      const uint32_t slot = unit ? kSlotC : i;
      const uint32_t swizzle = slot == kSlotA ? kSwizzleA.Get(instruction) : slot == owner ? shared : kHwIdentity;
      // A register's bits above the lowest four have one place for all slots. Register 37 is 2 *
      // 16 + 5 and takes it; a register 20 in another slot would then read back as 4 and be
      // refused.
      const uint32_t high = kHighOwner.Get(instruction) == slot ? kHighBits.Get(instruction) << 4 : 0;
      if (kSource[slot].reg.Get(instruction) + high != source.reg || swizzle != source.swizzle ||
          kSource[slot].file.Get(instruction) != kSourceCodes[source.file] ||
          kSource[slot].negate.Get(instruction) != source.negate ||
          (source.relative && kRelative.Get(instruction) != 4 + slot)) {
        Fail("an instruction can't read all that at once");
      }
    }
  }
}

// UNIT:OPERATION DESTINATION ← SOURCE, ... [| the other unit's] [!] [×COUNT]
void ReadInstruction(Line line, Fragment* fragment) {
  if (line.Take("end")) {
    fragment->code.push_back(kHwEnd);
    fragment->code.push_back(kHwAfterEnd);
    return;
  }
  HwInstrPair pair;
  // 3 is no slot and stands for an instruction without relocation.
  uint32_t slotSource = 3;
  if (!line.Take("idle")) {
    do {
      const uint32_t unit = line.Number();
      line.Expect(":");
      // The unit goes above the low eight bits: 1:5 becomes 0x105. A unit above 1 is refused
      // before its operation is looked up.
      const uint32_t operation = unit << 8 | line.Number();
      if (unit > 1 || !HwOpcodeRowOf(operation)->hasResult) Fail("no such operation");
      HwInstrDesc* desc = &pair.units[unit];
      // A mask that isn't 0 shows that this unit was already given an operation on the same line.
      if (desc->writeMask) Fail("a unit does one thing at a time");
      desc->SetOperation(operation);
      // Number leaves the spaces behind it, and ReadDestination expects a letter at once.
      line.Take(" ");
      ReadDestination(line, desc);
      line.Expect("←");
      for (uint32_t i = 0; i < HwOpcodeRowOf(operation)->sourceCount; ++i) {
        if (i) line.Expect(",");
        if (ReadSource(line, desc, &desc->sources[i])) slotSource = unit ? hw_encoding::kSlotC : i;
      }
    } while (line.Take("|"));
  }
  if (line.Take("!"))
    for (HwInstrDesc& desc : pair.units) desc.flags = 0;
  const uint32_t count = line.Take("×") ? line.Number() : 1;
  if (!line.AtEnd()) Fail("too much");

  for (HwInstrDesc& desc : pair.units) HwInstrDescFinalise(&desc);
  for (uint32_t i = 0; i < count; ++i) {
    // Recorded before the instruction is added, so the size of the code is the index it will get.
    if (slotSource < 3) fragment->relocations.push_back({fragment->code.size(), slotSource});
    HwInstruction instruction = kHwTemplate;
    HwInstrEncodePair(pair, &instruction);
    CheckEncoding(pair, instruction);
    fragment->code.push_back(instruction);
    // The next one of a matrix: its row gives the next component.
    pair.units[0].writeMask <<= 1;
    // With ×4, a destination .x and constant c0, the four instructions write x, y, z and w from
    // c0, c1, c2 and c3. Registers of other files stay the same, and so does everything in the
    // second unit.
    for (HwSource& source : pair.units[0].sources)
      if (source.file == kHwConstant) ++source.reg;
  }
}

std::vector<Fragment> ReadFragments(const char* path) {
  std::ifstream file(path);
  std::vector<Fragment> fragments;
  std::string text;
  for (uint32_t number = 1; std::getline(file, text); ++number) {
    place = path + (":" + std::to_string(number));
    // The first character decides: # is a comment, a space begins an instruction, and anything
    // else makes the whole line the name of a new fragment.
    if (text.empty() || text[0] == '#') continue;
    if (text[0] != ' ') fragments.push_back({text, {}, {}});
    else if (fragments.empty()) Fail("an instruction without a fragment");
    else ReadInstruction(Line(text), &fragments.back());
  }
  // A file that can't be opened ends up here too, as no line is read from it.
  if (fragments.empty()) Fail("no fragments");
  return fragments;
}

// Names and table rows are written in the same order, so the value of an enumerator is the index
// of its row in kFragments. The names become enumerators as they stand, so they must be valid
// identifiers.
std::string Write(const std::vector<Fragment>& fragments) {
  std::ostringstream names, code, relocations, table;
  uint32_t instructions = 0, relocated = 0;
  // Applies to this stream alone; the counts and relocations in the others stay decimal.
  code << std::hex;
  for (const Fragment& fragment : fragments) {
    names << "  " << fragment.name << ",\n";
    for (const HwInstruction& instruction : fragment.code)
      code << "  {{0x" << instruction.words[0] << ", 0x" << instruction.words[1] << ", 0x" << instruction.words[2]
           << "}},\n";
    for (auto [instruction, source] : fragment.relocations)
      relocations << "  {" << instruction << ", " << source << "},\n";
    // A row holds start and count in the shared code, then start and count in the shared
    // relocations. Fragments with 5 and 3 instructions and 2 and 1 relocations give {0, 5, 0, 2}
    // and {5, 3, 2, 1}. The totals must grow after the row is written, as they are its starts.
    table << "  {" << instructions << ", " << fragment.code.size() << ", " << relocated << ", "
          << fragment.relocations.size() << "},\n";
    instructions += fragment.code.size();
    relocated += fragment.relocations.size();
  }
  return "// Made when the driver is built.\n#pragma once\n\n#include \"driver/shaders/program_fragment.h\"\n\n"
         "enum class Fragment : uint8_t {\n" + names.str() + "};\n\n"
         "inline constexpr HwInstruction kFragmentCode[] = {\n" + code.str() + "};\n\n"
         "inline constexpr FragmentRelocation kFragmentRelocations[] = {\n" + relocations.str() + "};\n\n"
         "inline constexpr ProgramFragment kFragments[] = {\n" + table.str() + "};\n";
}

}  // namespace

int main(int count, char** arguments) {
  if (count != 3) return 2;
  const std::string header = Write(ReadFragments(arguments[1]));
  std::ofstream file(arguments[2]);
  file << header;
  // Closing writes out what is still buffered, so the state tested next includes errors from that
  // last write.
  file.close();
  return file ? 0 : 1;
}
