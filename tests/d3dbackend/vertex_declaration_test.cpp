// Where declarations and vertex formats say that inputs lie.
#include "driver/d3dbackend/vertex_declaration.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <vector>

#include "tests/random.h"

namespace {

// Feeds vertex formats, DirectX 8 tokens and DirectX 9 elements to the parsers of CVertexDecl and
// checks which are refused and where the inputs of the others lie. Three tests use tables with the
// expected text, and an accepted declaration goes through VertexDeclRelayout before Places reads
// its slots. The last test gives random input to all three parsers and checks that the fetch list
// of what they accept comes out sorted.
constexpr uint32_t kFloat1 = D3DDECLTYPE_FLOAT1, kFloat3 = D3DDECLTYPE_FLOAT3;
constexpr uint32_t kStream0 = D3DVSD_STREAM(0), kEnd = D3DVSD_END;

// "slot input@stream:offset" for everything that is read of a vertex.
std::string Places(const CVertexDecl& declaration) {
  // Offsets and widths count dwords: "4@0:3x3" is slot 4 in stream 0, three dwords in and three
  // wide.
  std::string text;
  for (uint32_t i = 0; i < kVertexSlots; ++i) {
    const VertexFetch& slot = declaration.Slot(i);
    if (!slot.isUsed || !slot.mask) continue;
    text += (text.empty() ? "" : " ") + std::to_string(i) + "@" + std::to_string(slot.stream) + ":" +
            std::to_string(slot.offset) + "x" + std::to_string(slot.dwords);
  }
  return text;
}

TEST(VertexDeclaration, VertexFormats) {
  // With this flag the last blend value holds indices: XYZB3 keeps two weights in slot 2 and puts
  // its third dword in slot 3, while XYZB1 has no weight left for slot 2.
  constexpr uint32_t kIndices = D3DFVF_LASTBETA_UBYTE4;
  // Inputs follow each other: position takes dwords 0 to 2, the normal 3 to 5, and texture
  // coordinates start at 6. Without D3DFVF_FOG slot 10 shares the dword of specular; with it, slot
  // 10 gets the next one.
  const struct {
    uint32_t format;
    const char* places;  // null: refused
  } cases[] = {
      {D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_TEX1, "0@0:0x3 4@0:3x3 16@0:6x2"},
      {D3DFVF_XYZRHW | D3DFVF_DIFFUSE | D3DFVF_SPECULAR, "0@0:0x4 8@0:4x1 9@0:5x1 10@0:5x1"},
      {D3DFVF_XYZRHW | D3DFVF_SPECULAR | D3DFVF_FOG, "0@0:0x4 9@0:4x1 10@0:5x1"},
      {D3DFVF_XYZB3 | kIndices | D3DFVF_DIFFUSE, "0@0:0x3 2@0:3x2 3@0:5x1 8@0:6x1"},
      {D3DFVF_XYZB1 | kIndices, "0@0:0x3 3@0:3x1"},
      {D3DFVF_XYZB4 | D3DFVF_PSIZE, "0@0:0x3 2@0:3x4 7@0:7x1"},
      {D3DFVF_XYZ | 3 * D3DFVF_TEX1 | D3DFVF_TEXCOORDSIZE(1, 0) | D3DFVF_TEXCOORDSIZE(4, 1) | D3DFVF_TEXCOORDSIZE(3, 2),
       "0@0:0x3 16@0:3x1 17@0:4x4 18@0:8x3"},
      {D3DFVF_XYZRHW | kIndices, nullptr},
      {D3DFVF_XYZB5, nullptr},
      {D3DFVF_NORMAL, nullptr},
      {D3DFVF_XYZ | 9 * D3DFVF_TEX1, nullptr},
  };
  for (const auto& [format, places] : cases) {
    CVertexDecl declaration;
    const HRESULT result = declaration.VertexDeclFromFvf(format);
    EXPECT_EQ(result, places ? 0 : D3DERR_INVALIDCALL) << std::hex << format;
    if (result || !places) continue;
    EXPECT_EQ(declaration.VertexDeclRelayout(nullptr), 0);
    EXPECT_EQ(Places(declaration), places) << std::hex << format;
  }
}

TEST(VertexDeclaration, Tokens) {
  std::vector<uint32_t> farOff = {kStream0};
  // Eighteen skips of 15 dwords put the register at dword 270, too far to be accepted.
  for (int i = 0; i < 18; ++i) farOff.push_back(D3DVSD_SKIP(15));
  farOff.insert(farOff.end(), {D3DVSD_REG(0, kFloat3), kEnd});
  // Registers and slots are numbered apart: register 3 shows up in slot 4, register 5 in slot 8.
  // Three dwords of position and a skip of two put the first case's second input at dword 5.
  const struct {
    std::vector<uint32_t> tokens;
    const char* places;
  } cases[] = {
      {{kStream0, D3DVSD_REG(0, kFloat3), D3DVSD_SKIP(2), D3DVSD_REG(3, kFloat3), kEnd}, "0@0:0x3 4@0:5x3"},
      {{D3DVSD_STREAM(7), D3DVSD_REG(4, kFloat1), kStream0, D3DVSD_NOP, D3DVSD_REG(5, D3DDECLTYPE_D3DCOLOR), kEnd},
       "7@7:0x1 8@0:0x1"},
      {{kStream0, kStream0, kEnd}, nullptr},
      {{kStream0 | 1u << 28, kEnd}, nullptr},
      {{D3DVSD_STREAM(8), kEnd}, nullptr},
      {{D3DVSD_REG(0, kFloat3), kEnd}, nullptr},
      {{kStream0, D3DVSD_REG(31, kFloat1), kEnd}, nullptr},
      {{kStream0, D3DVSD_REG(0, 9), kEnd}, nullptr},
      {{D3DVSD_NOP}, nullptr},
      {{D3DVSD_CONST(0, 2), 0, 0, 0, 0, 0, 0, 0}, nullptr},
      {farOff, nullptr},
  };
  for (const auto& [tokens, places] : cases) {
    CVertexDecl declaration;
    // The size is in bytes here, whereas VertexDeclParseDx9 takes a count of elements.
    const HRESULT result = declaration.VertexDeclParseDx8(tokens.data(), 4 * tokens.size());
    EXPECT_EQ(result, places ? 0 : D3DERR_INVALIDCALL) << std::hex << tokens[0];
    if (result || !places) continue;
    EXPECT_EQ(declaration.VertexDeclRelayout(nullptr), 0);
    EXPECT_EQ(Places(declaration), places);
  }

  CVertexDecl declaration;
  // Two constants of four dwords go to registers 10 and 11, so the eighth dword is the last
  // component of the second.
  const uint32_t tokens[] = {D3DVSD_CONST(10, 2), 1, 2, 3, 4, 5, 6, 7, 8, kEnd};
  ASSERT_EQ(declaration.VertexDeclParseDx8(tokens, sizeof(tokens)), 0);
  ASSERT_EQ(declaration.Constants().Size(), 2u);
  EXPECT_EQ(declaration.Constants()[1].constantRegister, 11u);
  EXPECT_EQ(declaration.Constants()[1].value[3], 8u);
}

TEST(VertexDeclaration, Elements) {
  using Elements = std::vector<D3DVERTEXELEMENT9>;
  const D3DVERTEXELEMENT9 position = {0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0};
  // Element offsets are bytes: offset 8 becomes dword 2, and texture coordinate 7 lands in slot 16
  // + 7 = 23. Stream 0xFF ends the list, so the stream 200 behind it isn't refused. Normal 2 and
  // the tangent are accepted but get no place.
  const struct {
    Elements elements;
    const char* places;
  } cases[] = {
      {{position,
        {3, 8, D3DDECLTYPE_SHORT2, 0, D3DDECLUSAGE_TEXCOORD, 7},
        {0xFF, 0, 17, 0, 0, 0},
        {200, 0, 0, 0, 0, 0}},
       "0@0:0x3 23@3:2x1"},
      {{position,
        {0, 12, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_NORMAL, 2},
        {0, 24, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_TANGENT, 0}},
       "0@0:0x3"},
      {{position, {200, 0, 0, 0, D3DDECLUSAGE_NORMAL, 0}}, nullptr},
      {{position, {0, 0, 0, 0, 255, 0}}, nullptr},
      {{position, {0, 0, 8, 0, D3DDECLUSAGE_NORMAL, 0}}, nullptr},
      {{position, {0, 1024, 0, 0, D3DDECLUSAGE_NORMAL, 0}}, nullptr},
  };
  for (const auto& [elements, places] : cases) {
    CVertexDecl declaration;
    const HRESULT result = declaration.VertexDeclParseDx9(elements.data(), elements.size());
    EXPECT_EQ(result, places ? 0 : D3DERR_INVALIDCALL) << elements.back().Stream;
    if (result || !places) continue;
    EXPECT_EQ(declaration.VertexDeclRelayout(nullptr), 0);
    EXPECT_EQ(Places(declaration), places);
  }
}

// Whatever it is, it is refused or has places for its inputs.
TEST(VertexDeclaration, AnythingElse) {
  std::mt19937 random(1 + Given("SEED"));
  for (uint32_t i = 0; i < 20000; ++i) {
    CVertexDecl declaration;
    HRESULT result;
    if (i % 3 == 0) {
      result = declaration.VertexDeclFromFvf(random() & (random() % 2 ? 0xFFFFFFFF : 0xFFFF7FFE));
    } else if (i % 3 == 1) {
      std::vector<uint32_t> tokens(random() % 12);
      for (uint32_t& token : tokens) token = random() % 3 ? D3DVSD_REG(random() % 20, random() % 9) : random();
      // A stream in front and an end behind let the random tokens between them be reached; a lone
      // token stays without an end.
      if (!tokens.empty()) tokens[0] = kStream0;
      if (tokens.size() > 1) tokens.back() = kEnd;
      result = declaration.VertexDeclParseDx8(tokens.data(), 4 * tokens.size());
    } else {
      std::vector<D3DVERTEXELEMENT9> elements(random() % 70);
      for (D3DVERTEXELEMENT9& element : elements)
        element = {uint16_t(random() % 9), uint16_t(random() % 1100), uint8_t(random() % 8), 0,
                   uint8_t(random() % 14), uint8_t(random())};
      result = declaration.VertexDeclParseDx9(elements.data(), elements.size());
    }
    if (result) continue;
    ASSERT_EQ(declaration.VertexDeclRelayout(nullptr), 0);
    VertexFetchList list;
    for (uint32_t slot = 0; slot < kVertexSlots; ++slot)
      if (declaration.Slot(slot).isUsed) list.VertexDeclSortElement(declaration.Slot(slot));
    ASSERT_LE(list.Count(), kMostInputs);
    // The stream counts before the offset: stream 1 at dword 2 gives 258 and sorts behind stream 0
    // at dword 255.
    for (uint32_t k = 1; k < list.Count(); ++k)
      ASSERT_LE(list.Words()[k - 1].stream << 8 | list.Words()[k - 1].offset,
                list.Words()[k].stream << 8 | list.Words()[k].offset);
  }
}

}  // namespace
