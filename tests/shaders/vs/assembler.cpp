/*
 * Translates lines of vertex shader assembly into a stream of 32-bit tokens for tests.
 * AssembleLines splits each line into a name and operands, encodes version and definition lines
 * itself, and leaves other names to OpcodeNamed and registers to Operand. An unknown register or
 * opcode fails the running test through gtest, but assembly goes on.
 */
#include "tests/shaders/vs/assembler.h"

#include <gtest/gtest.h>

#include <bit>
#include <cstdlib>
#include <string>

#include "driver/shaders/vs/tokens.h"

namespace {

// Stops at the first character that is no digit, which callers use to pass text with a tail, such
// as "5]". Without digits the result is 0.
uint32_t Number(std::string_view text) { return std::strtoul(std::string(text).c_str(), nullptr, 10); }

// The name must be one of the four letters; `find` has no usable place for others.
uint32_t Component(char name) { return std::string_view("xyzw").find(name); }

std::string_view Trimmed(std::string_view text) {
  while (text.starts_with(' ')) text.remove_prefix(1);
  while (text.ends_with(' ')) text.remove_suffix(1);
  return text;
}

// What follows `prefix`, up to the components.
bool Register(std::string_view name, std::string_view prefix, uint32_t type, uint32_t* token) {
  // The token changes only on a match, so Operand can try one prefix after another on the same
  // token.
  if (!name.starts_with(prefix)) return false;
  *token |= type << 28 | Number(name.substr(prefix.size()));
  return true;
}

uint32_t Operand(std::string_view text, bool destination) {
  // A hexadecimal number after # becomes the token as it stands, without any mark added.
  if (text.starts_with('#')) return std::strtoul(std::string(text.substr(1)).c_str(), nullptr, 16);
  uint32_t token = kParameterMark;
  if (text.starts_with('-')) {
    token |= 1 << 24;
    text.remove_prefix(1);
  }
  std::string_view components;
  const size_t bracket = text.find(']');
  // The search starts behind the bracket, because the address in c[a0.x + 5].yz has a dot of its
  // own.
  if (const size_t dot = text.find('.', bracket == text.npos ? 0 : bracket); dot != text.npos) {
    components = text.substr(dot + 1);
    text = text.substr(0, dot);
  }

  if (bracket != text.npos) {  // c[a0.x + n]
    const size_t plus = text.find('+');
    token |= kVsConstant << 28 | kRelativeMark | (plus == text.npos ? 0 : Number(text.substr(plus + 1)));
  } else if (text == "oPos" || text == "oFog" || text == "oPts") {
    token |= kVsRasterizer << 28 | (text == "oPos" ? kVsPosition : text == "oFog" ? kVsFog : kVsPointSize);
  } else {
    EXPECT_TRUE(Register(text, "oD", kVsAttribute, &token) || Register(text, "oT", kVsTexCoord, &token) ||
                Register(text, "r", kVsTemporary, &token) || Register(text, "v", kVsInput, &token) ||
                Register(text, "c", kVsConstant, &token) || Register(text, "a", kVsAddress, &token))
        << text;
  }

  if (destination) {
    // One bit per component: "xz" gives 5.
    uint32_t mask = components.empty() ? 0xF : 0;
    for (char name : components) mask |= 1 << Component(name);
    return token | mask << 16;
  }
  if (components.empty()) return token | kPlainSwizzle << 16;
  // Two bits per place, with the last letter repeated: "xy" reads as xyyy and gives 0x54.
  for (uint32_t place = 0; place < 4; ++place)
    token |= Component(components[std::min<size_t>(place, components.size() - 1)]) << (16 + 2 * place);
  return token;
}

uint32_t OpcodeNamed(std::string_view name) {
  // Each number below 100 is looked up, so OpcodeInfo8 must return an entry even for unused ones.
  for (uint32_t opcode = 0; opcode < 100; ++opcode)
    if (name == OpcodeInfo8(opcode)->name) return opcode;
  ADD_FAILURE() << "no opcode " << name;
  return 0;
}

}  // namespace

Tokens AssembleLines(std::vector<std::string_view> lines) {
  Tokens tokens;
  for (std::string_view line : lines) {
    const size_t blank = line.find(' ');
    const std::string_view name = line.substr(0, blank);
    std::vector<std::string_view> operands;
    for (std::string_view rest = blank == line.npos ? "" : line.substr(blank); !rest.empty();) {
      const size_t comma = rest.find(',');
      operands.push_back(Trimmed(rest.substr(0, comma)));
      rest = comma == rest.npos ? "" : rest.substr(comma + 1);
    }

    if (name.starts_with("vs.")) {
      // The major version must be a single digit: "vs.1.1" gives 0xFFFE0101.
      tokens.push_back(0xFFFE0000 | Number(name.substr(3)) << 8 | Number(name.substr(5)));
    } else if (name == "dcl") {
      // The first operand holds two numbers parted by a blank; the second number goes into the
      // bits from 16 up.
      tokens.insert(
          tokens.end(),
          {kVsDcl, kParameterMark | Number(operands[0]) | Number(operands[0].substr(operands[0].find(' '))) << 16,
           Operand(operands[1], true)});
    } else if (name == "defb") {
      tokens.insert(tokens.end(),
                    {kVsDefb, kParameterMark | 0x60000000 | Number(operands[0].substr(1)), Number(operands[1])});
    } else if (name == "def") {
      tokens.insert(tokens.end(), {kVsDef, Operand(operands[0], true)});
      // Floats are stored by their bits, so 1.0 becomes 0x3F800000. Four values must follow the
      // register.
      for (uint32_t i = 1; i <= 4; ++i)
        tokens.push_back(std::bit_cast<uint32_t>(std::strtof(std::string(operands[i]).c_str(), nullptr)));
    } else {
      tokens.push_back(OpcodeNamed(name));
      for (size_t i = 0; i < operands.size(); ++i) tokens.push_back(Operand(operands[i], i == 0));
    }
  }
  tokens.push_back(kVsEnd);
  return tokens;
}
