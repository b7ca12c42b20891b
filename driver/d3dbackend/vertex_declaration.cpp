/*
 * Turns four descriptions of vertices (older token lists, D3D9 element arrays, flexible vertex
 * formats and the OpenGL client's packed words) into one list of elements, and that into fetches.
 * The parsers fill elements_ through Append, with offsets in dwords. VertexDeclRelayout then
 * spreads the elements over slots_, by input register for a shader, or by meaning through
 * LayOutFixed and SetDefaults. VertexDeclBuildFetch sorts the used slots by stream and offset, and
 * has to come after the relayout, since it reads nothing but slots_. kTypes serves both halves:
 * sizes for parsing, masks and conversions for fetching.
 */
#include "driver/d3dbackend/vertex_declaration.h"

#include <iterator>

namespace {

// ---- What an element's type becomes ---------------------------------------------------------------------------------

constexpr uint32_t kOneInW = 8;

// The mask has a bit for each dword that a type takes, not for each component: SHORT4 has 2 dwords
// and mask 3. In ones are the components that become one, with 8 for w.
struct TypeRow {
  uint8_t dwords, mask, ones, conversion;
};
constexpr TypeRow kTypes[] = {
    {1, 1, kOneInW, kFetchFloats},       // FLOAT1
    {2, 3, kOneInW, kFetchFloats},       // FLOAT2
    {3, 7, kOneInW, kFetchFloats},       // FLOAT3
    {4, 15, 0, kFetchFloats},            // FLOAT4
    {1, 1, 0, kFetchColour},             // D3DCOLOR
    {1, 1, 0, kFetchBytes},              // UBYTE4
    {1, 1, kOneInW, kFetchSignedWords},  // SHORT2
    {2, 3, 0, kFetchSignedWords},        // SHORT4
    // Of the OpenGL client alone.
    {1, 1, 0, kFetchByteFractions},
    {2, 3, 0, kFetchSignedFractions},
    {2, 3, 0, kFetchWordFractions},
};
// These go on where the D3D types end, and index the last three rows of kTypes, 8 to 10. IsKnown
// keeps them out of the declarations that applications give.
enum ClientType : uint8_t { kClientBytes = D3DDECLTYPE_SHORT4 + 1, kClientSignedWords, kClientWords };
constexpr bool IsKnown(uint32_t type) { return type <= D3DDECLTYPE_SHORT4; }
constexpr uint32_t FloatsOf(uint32_t type) { return type <= D3DDECLTYPE_FLOAT4 ? type + 1 : 0; }
constexpr uint32_t FloatType(uint32_t count) { return D3DDECLTYPE_FLOAT1 + count - 1; }

VertexFetch FetchOf(const VertexElement& element, uint32_t input) {
  const TypeRow& type = kTypes[element.type];
  VertexFetch fetch = {};
  fetch.offset = element.offset;
  fetch.stream = element.stream;
  fetch.conversion = type.conversion;
  fetch.input = input;
  fetch.mask = type.mask;
  fetch.ones = type.ones;
  fetch.dwords = type.dwords;
  fetch.isUsed = 1;
  return fetch;
}

// An input that takes nothing from its vertex, but is part of it.
VertexFetch Constant(const VertexFetch& place, uint32_t input, uint32_t ones) {
  // Mask and dwords stay zero, so nothing is read and ones alone decides the value. The borrowed
  // place makes the entry sort next to a real element.
  VertexFetch fetch = {};
  fetch.offset = place.offset;
  fetch.stream = place.stream;
  fetch.input = input;
  fetch.ones = ones;
  fetch.isUsed = 1;
  return fetch;
}

// ---- What inputs mean to fixed processing ---------------------------------------------------------------------------

enum FixedInput : uint32_t {
  kInputPosition = 0,
  kInputWeights = 1,
  kInputPosition2 = 1,
  kInputIndices = 2,
  kInputNormal2 = 2,
  kInputNormal = 3,
  kInputPointSize = 4,
  kInputDiffuse = 5,
  kInputSpecular = 6,
  kInputFog = 11,
};

struct Place {
  uint8_t slot, input;
};
// The slot is one past the last, which LayOutFixed takes as a sign to leave the element out.
constexpr Place kNowhere = {kVertexSlots, 0};

constexpr Place PlaceOf(uint32_t usage, uint32_t index) {
  // All coordinate sets get the same input number here; only their slots tell them apart.
  if (usage == D3DDECLUSAGE_TEXCOORD)
    return index < kCoordinateSets ? Place{static_cast<uint8_t>(kSlotCoordinates + index), kFirstCoordinateInput}
                                   : kNowhere;
  if (index == 1) {
    switch (usage) {
      case D3DDECLUSAGE_POSITION: return {kSlotPosition2, kInputPosition2};
      case D3DDECLUSAGE_NORMAL: return {kSlotNormal2, kInputNormal2};
      case D3DDECLUSAGE_COLOR: return {kSlotSpecular, kInputSpecular};
    }
  }
  if (index) return kNowhere;
  switch (usage) {
    case D3DDECLUSAGE_POSITION:
    case D3DDECLUSAGE_POSITIONT: return {kSlotPosition, kInputPosition};
    case D3DDECLUSAGE_BLENDWEIGHT: return {kSlotWeights, kInputWeights};
    case D3DDECLUSAGE_BLENDINDICES: return {kSlotIndices, kInputIndices};
    case D3DDECLUSAGE_NORMAL: return {kSlotNormal, kInputNormal};
    case D3DDECLUSAGE_PSIZE: return {kSlotPointSize, kInputPointSize};
    case D3DDECLUSAGE_COLOR: return {kSlotDiffuse, kInputDiffuse};
    case D3DDECLUSAGE_FOG: return {kSlotFog, kInputFog};
    default: return kNowhere;
  }
}

struct Meaning {
  uint8_t usage, index;
};
// Of the numbers that inputs have in the older declarations.
constexpr Meaning kMeanings[] = {
    {D3DDECLUSAGE_POSITION, 0}, {D3DDECLUSAGE_BLENDWEIGHT, 0}, {D3DDECLUSAGE_BLENDINDICES, 0},
    {D3DDECLUSAGE_NORMAL, 0},   {D3DDECLUSAGE_PSIZE, 0},       {D3DDECLUSAGE_COLOR, 0},
    {D3DDECLUSAGE_COLOR, 1},    {D3DDECLUSAGE_TEXCOORD, 0},    {D3DDECLUSAGE_TEXCOORD, 1},
    {D3DDECLUSAGE_TEXCOORD, 2}, {D3DDECLUSAGE_TEXCOORD, 3},    {D3DDECLUSAGE_TEXCOORD, 4},
    {D3DDECLUSAGE_TEXCOORD, 5}, {D3DDECLUSAGE_TEXCOORD, 6},    {D3DDECLUSAGE_TEXCOORD, 7},
    {D3DDECLUSAGE_POSITION, 1}, {D3DDECLUSAGE_NORMAL, 1},      {D3DDECLUSAGE_POSITION, 0},
};

constexpr uint32_t kStreams = 8, kShaderInputs = 16;

}  // namespace

void VertexFetchList::VertexDeclSortElement(VertexFetch fetch) {
  if (count_ == kMostInputs) return;
  // Streams count first, then offsets: offset 3 of stream 1 is 259, behind 255, the last of stream
  // 0. Entries with equal keys stay in the order in which they came, as only greater ones are
  // moved.
  auto key = [](const VertexFetch& entry) { return entry.stream << 8 | entry.offset; };
  uint32_t at = count_++;
  for (; at && key(words_[at - 1]) > key(fetch); --at) words_[at] = words_[at - 1];
  words_[at] = fetch;
}

// Offsets are in dwords. For the older declarations usage holds the number of the input, and index
// isn't read.
BOOL CVertexDecl::Append(uint32_t stream, uint32_t offset, uint32_t type, uint32_t usage, uint32_t index) {
  // Behind the last dword that a fetch reaches.
  if (offset > 0xFF) return FALSE;
  return elements_.Append({static_cast<uint8_t>(stream), static_cast<uint8_t>(offset), static_cast<uint8_t>(type),
                           static_cast<uint8_t>(usage), static_cast<uint8_t>(index)});
}

HRESULT CVertexDecl::VertexDeclParseDx8(const uint32_t* tokens, uint32_t bytes) {
  enum Token : uint32_t { kNop, kStream, kStreamData, kTessellator, kConstants, kExtension, kUnknown, kEnd };
  constexpr uint32_t kFlag = 1u << 28;  // of the tessellator's stream, and of dwords that are passed over
  constexpr uint32_t kNoStream = kStreams;
  // kNoStream is one past the valid streams and makes elements fail that come before a stream
  // token. In declared each stream has a bit, as it may be named just once.
  uint32_t stream = kNoStream, size = 0, declared = 0;
  isNumbered_ = 1;
  for (uint32_t left = bytes / 4; left;) {
    const uint32_t token = *tokens++;
    --left;
    // The top three bits are the kind of token. Those of the tessellator and of extensions end in
    // the default and fail.
    switch (token >> 29) {
      case kNop:
      case kUnknown: break;
      case kStream:
        stream = token & 15;
        if (token & kFlag || stream >= kStreams || declared >> stream & 1) return D3DERR_INVALIDCALL;
        declared |= 1u << stream;
        size = 0;
        break;
      case kStreamData: {
        if (stream == kNoStream) return D3DERR_INVALIDCALL;
        // Token 0x40020000 is of kind 2, with type 2 and register 0: a FLOAT3 at the current
        // offset, after which size is 3 dwords higher.
        const uint32_t reg = token & 31, type = token >> 16 & 15;
        if (token & kFlag) {
          size += type;
          break;
        }
        // Registers 16 and 17 pass here though shaders have 16 inputs; only the fixed layout gives
        // them a meaning, through kMeanings.
        if (!IsKnown(type) || reg >= std::size(kMeanings) || !Append(stream, size, type, reg))
          return D3DERR_INVALIDCALL;
        size += kTypes[type].dwords;
        break;
      }
      case kConstants: {
        const uint32_t count = token >> 25 & 15;
        uint32_t address = token & 127;
        // Tested before the loop, which would otherwise read past the tokens and take left below
        // zero.
        if (left < 4 * count) return D3DERR_INVALIDCALL;
        for (uint32_t i = 0; i < count; ++i, tokens += 4, left -= 4)
          if (!constants_.Append({{tokens[0], tokens[1], tokens[2], tokens[3]}, address++})) return D3DERR_INVALIDCALL;
        break;
      }
      case kEnd: return 0;
      default: return D3DERR_INVALIDCALL;
    }
  }
  return D3DERR_INVALIDCALL;
}

HRESULT CVertexDecl::VertexDeclParseDx9(const D3DVERTEXELEMENT9* elements, uint32_t count) {
  constexpr uint32_t kEndStream = 0xFF;
  for (const D3DVERTEXELEMENT9* end = elements + count; elements != end && elements->Stream != kEndStream; ++elements) {
    if (elements->Stream >= kStreams || elements->Usage > D3DDECLUSAGE_SAMPLE || !IsKnown(elements->Type) ||
        !Append(elements->Stream, elements->Offset / 4, elements->Type, elements->Usage, elements->UsageIndex))
      return D3DERR_INVALIDCALL;
    isPretransformed_ |= elements->Usage == D3DDECLUSAGE_POSITIONT;
  }
  return 0;
}

HRESULT CVertexDecl::VertexDeclFromFvf(uint32_t format) {
  uint32_t at = 0;
  bool isComplete = true;
  auto add = [&](uint32_t type, uint32_t usage, uint32_t index = 0) {
    // After the first failure nothing more is appended. The offset still moves on, and the verdict
    // waits for the end.
    isComplete = isComplete && Append(0, at, type, usage, index);
    at += kTypes[type].dwords;
  };

  const uint32_t position = format & D3DFVF_POSITION_MASK;
  const bool hasIndices = format & D3DFVF_LASTBETA_UBYTE4;
  switch (position) {
    case D3DFVF_XYZ:
    case D3DFVF_XYZRHW:
    case D3DFVF_XYZW:
      if (hasIndices) return D3DERR_INVALIDCALL;
      isPretransformed_ = position == D3DFVF_XYZRHW;
      add(position == D3DFVF_XYZ ? D3DDECLTYPE_FLOAT3 : D3DDECLTYPE_FLOAT4,
          isPretransformed_ ? D3DDECLUSAGE_POSITIONT : D3DDECLUSAGE_POSITION);
      break;
    case D3DFVF_XYZB1:
    case D3DFVF_XYZB2:
    case D3DFVF_XYZB3:
    case D3DFVF_XYZB4: {
      add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_POSITION);
      // With the flag, the last weight is a dword of indices instead: XYZB3 gives (10 - 6) / 2 + 1
      // - 1 = 2 weights, then the indices. XYZB1 leaves no weights, hence the test that follows.
      const uint32_t weights = (position - D3DFVF_XYZB1) / 2 + 1 - hasIndices;
      if (weights) add(FloatType(weights), D3DDECLUSAGE_BLENDWEIGHT);
      if (hasIndices) add(D3DDECLTYPE_UBYTE4, D3DDECLUSAGE_BLENDINDICES);
      break;
    }
    default: return D3DERR_INVALIDCALL;
  }
  if (format & D3DFVF_NORMAL) add(D3DDECLTYPE_FLOAT3, D3DDECLUSAGE_NORMAL);
  if (format & D3DFVF_PSIZE) add(D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_PSIZE);
  if (format & D3DFVF_DIFFUSE) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR);
  if (format & D3DFVF_SPECULAR) add(D3DDECLTYPE_D3DCOLOR, D3DDECLUSAGE_COLOR, 1);
  if (format & D3DFVF_FOG) add(D3DDECLTYPE_FLOAT1, D3DDECLUSAGE_FOG);
  const uint32_t sets = (format & D3DFVF_TEXCOUNT_MASK) >> D3DFVF_TEXCOUNT_SHIFT;
  if (sets > kCoordinateSets) return D3DERR_INVALIDCALL;
  // Two bits for each set, from bit 16 on, choose its number of floats: 0 means two, 3 means one.
  constexpr uint8_t kCounts[] = {2, 3, 4, 1};
  for (uint32_t i = 0; i < sets; ++i)
    add(FloatType(kCounts[format >> (16 + 2 * i) & 3]), D3DDECLUSAGE_TEXCOORD, i);
  return isComplete ? 0 : D3DERR_INVALIDCALL;
}

// ---- The OpenGL client's description --------------------------------------------------------------------------------

namespace {

enum : uint8_t { kSkipped = 0xF0 };  // and so many dwords
// The largest code is also the mask behind the shift, so it has to be all ones and stay within
// types. Types from kSkipped up make no element; what they have above it is the number of dwords
// to pass over.
struct ClientInput {
  uint8_t usage, index;
  uint8_t shift, codes;  // in the first word: where its code lies, and the largest one
  uint8_t streamWord, streamShift;
  uint8_t types[8];      // by code
};
constexpr uint8_t kF1 = D3DDECLTYPE_FLOAT1, kF2 = D3DDECLTYPE_FLOAT2, kF3 = D3DDECLTYPE_FLOAT3,
                  kF4 = D3DDECLTYPE_FLOAT4;
constexpr uint8_t kNone = kSkipped;
// In the order in which vertices have them.
constexpr ClientInput kClientInputs[] = {
    {D3DDECLUSAGE_POSITION, 0, 0, 3, 1, 0, {kF2, kF3, kF4, D3DDECLTYPE_SHORT4}},
    {D3DDECLUSAGE_NORMAL, 0, 2, 3, 1, 4, {kNone, kF3, kSkipped + 2, kSkipped + 3}},
    {D3DDECLUSAGE_PSIZE, 0, 28, 1, 1, 0, {kNone, kF1}},
    {D3DDECLUSAGE_COLOR,
     0,
     4,
     7,
     1,
     8,
     {kNone, kF3, kClientBytes, kClientSignedWords, kClientWords, kF4, kSkipped + 1, kNone}},
    {D3DDECLUSAGE_TANGENT, 0, 7, 1, 1, 12, {kNone, kSkipped + 3}},
    {D3DDECLUSAGE_COLOR,
     1,
     8,
     7,
     1,
     16,
     {kNone, kF3, kClientBytes, kClientSignedWords, kClientWords, kF4, kSkipped + 1, kNone}},
    {D3DDECLUSAGE_FOG, 0, 29, 3, 1, 28, {kNone, kF1, kF1, kF1}},
    {D3DDECLUSAGE_TEXCOORD, 0, 16, 7, 2, 0, {kNone, kF1, kF2, kF3, kF4, kSkipped + 8, kSkipped + 8, kSkipped + 8}},
    {D3DDECLUSAGE_TEXCOORD, 1, 19, 7, 2, 4, {kNone, kF1, kF2, kF3, kF4, kSkipped + 8, kSkipped + 8, kSkipped + 8}},
    {D3DDECLUSAGE_TEXCOORD, 2, 22, 7, 2, 8, {kNone, kF1, kF2, kF3, kF4, kSkipped + 8, kSkipped + 8, kSkipped + 8}},
    {D3DDECLUSAGE_TEXCOORD, 3, 25, 7, 2, 12, {kNone, kF1, kF2, kF3, kF4, kSkipped + 8, kSkipped + 8, kSkipped + 8}},
};
constexpr uint32_t DwordsOf(uint8_t type) { return type >= kSkipped ? type - kSkipped : kTypes[type].dwords; }

// Calls `add` (input, its number, type, stream).
void ForEachInput(const ClientVertexInput& input, auto add) {
  for (uint32_t i = 0; i < std::size(kClientInputs); ++i) {
    const ClientInput& row = kClientInputs[i];
    // Coordinate set 0 has its code in bits 16 to 18, and code 2 means FLOAT2. Streams are three
    // bits wide, which keeps them below kStreams.
    add(row, i, row.types[input.words[0] >> row.shift & row.codes], input.words[row.streamWord] >> row.streamShift & 7);
  }
}

}  // namespace

uint32_t ClientVertexSize(const ClientVertexInput& input, uint32_t stream) {
  uint32_t dwords = 0;
  // Sizes are added up as if the inputs were packed, whatever offsets the words give: a position
  // of three floats and a colour of four bytes make 16.
  ForEachInput(input, [&](const ClientInput&, uint32_t, uint8_t type, uint32_t of) {
    if (of == stream) dwords += DwordsOf(type);
  });
  return dwords * 4;
}

HRESULT CVertexDecl::VertexDeclFromKey(const ClientVertexInput& input) {
  constexpr uint32_t kIsPretransformed = 1u << 11, kBehindOthers = 255;
  isClients_ = 1;
  isPretransformed_ = (input.words[0] & kIsPretransformed) != 0;
  uint32_t size[kStreams] = {};
  bool isComplete = true;
  ForEachInput(input, [&](const ClientInput& row, uint32_t i, uint8_t type, uint32_t stream) {
    // Each input has a byte, four to a word from words[3] on: input 5 has the second byte of
    // words[4]. The value 255 puts it right behind the one before it in its stream.
    const uint32_t given = input.words[3 + i / 4] >> 8 * (i % 4) & 255;
    const uint32_t at = given == kBehindOthers ? size[stream] : given;
    if (type < kSkipped) isComplete = isComplete && Append(stream, at, type, row.usage, row.index);
    size[stream] = at + DwordsOf(type);
  });
  return isComplete ? 0 : D3DERR_INVALIDCALL;
}

HRESULT CVertexDecl::VertexDeclRelayout(CHwProgram* program) {
  isForShader_ = program && program->current && !isPretransformed_;
  // The fixed layout depends on the elements alone and is kept. A shader's depends on the program
  // too, so it is made again at each call.
  if (!isForShader_ && isLaidOutFixed_) return 0;
  for (VertexFetch& slot : slots_) slot = {};
  isLaidOutFixed_ = !isForShader_;
  if (!isForShader_) {
    LayOutFixed();
    return 0;
  }

  const VsDeclRecord* records = nullptr;
  uint32_t count = 0;
  // A failure leaves the slots empty and isLaidOutFixed_ cleared, so that the next call lays them
  // out afresh.
  if (!isNumbered_ && !ProgramFetchInputDecls(program, &records, &count)) return D3DERR_INVALIDCALL;
  const uint32_t isRead = ShaderObjGetInputMask(program->current);
  const VertexFetch* first = nullptr;
  for (const VertexElement& element : elements_) {
    // Numbered elements name their register themselves; the others are looked up by usage and
    // index. Where no record matches, kShaderInputs remains and the element is left out.
    uint32_t reg = isNumbered_ ? element.usage : kShaderInputs;
    for (uint32_t i = 0; i < count; ++i)
      if (records[i].usage == element.usage && records[i].usageIndex == element.index) reg = records[i].inputRegister;
    if (reg >= kShaderInputs || !(isRead >> reg & 1)) continue;
    slots_[reg] = FetchOf(element, reg);
    if (!first) first = &slots_[reg];
  }
  // What the vertices don't have is zero.
  const VertexFetch place = first ? *first : VertexFetch{};
  // All four components become zero, w included, unlike most defaults of fixed processing.
  for (uint32_t i = 0; i < kShaderInputs; ++i)
    if (isRead >> i & 1 && !slots_[i].isUsed) slots_[i] = Constant(place, i, 0);
  return 0;
}

void CVertexDecl::LayOutFixed() {
  has_ = blendWeights_ = 0;
  for (uint8_t& coordinates : coordinates_) coordinates = 0;
  for (const VertexElement& element : elements_) {
    const Meaning meaning = isNumbered_ ? kMeanings[element.usage] : Meaning{element.usage, element.index};
    const Place place = PlaceOf(meaning.usage, meaning.index);
    if (place.slot == kVertexSlots) continue;
    VertexFetch& slot = slots_[place.slot];
    slot = FetchOf(element, place.input);
    // Only what the vertex itself has gets a bit; SetDefaults fills slots without touching this.
    has_ |= 1u << place.slot;
    switch (place.slot) {
      case kSlotWeights: blendWeights_ = FloatsOf(element.type); break;
      case kSlotIndices:
        if (element.type == D3DDECLTYPE_UBYTE4) slot.conversion = kFetchMatrixNumbers;
        break;
      case kSlotPointSize:
      case kSlotFog:
        // Where programs look for them.
        if (element.type == D3DDECLTYPE_FLOAT1) slot.mask = kOneInW;
        break;
      default:
        // Stays 0 for types other than floats, and for sets that the vertex lacks.
        if (place.slot >= kSlotCoordinates) coordinates_[place.slot - kSlotCoordinates] = FloatsOf(element.type);
    }
  }
  SetDefaults();
}

void CVertexDecl::SetDefaults() {
  const VertexFetch& position = slots_[kSlotPosition];
  auto fill = [&](uint32_t slot, uint32_t input, uint32_t ones) {
    if (!slots_[slot].isUsed) slots_[slot] = Constant(position, input, ones);
  };
  constexpr uint32_t kOneInZ = 4;
  // Only empty slots are filled. A missing normal is (0, 0, 1, 1) for the client and (0, 0, 0, 1)
  // for others.
  fill(kSlotNormal, kInputNormal, isClients_ ? kOneInZ | kOneInW : kOneInW);
  fill(kSlotDiffuse, kInputDiffuse, 15);
  // This has to come before the specular slot is filled, or the default would pass for a colour of
  // the vertex. The same dword is then fetched twice, for two inputs.
  if (!isClients_ && !slots_[kSlotFog].isUsed && slots_[kSlotSpecular].isUsed) {
    // The second colour's alpha.
    slots_[kSlotFog] = slots_[kSlotSpecular];
    slots_[kSlotFog].input = kInputFog;
  }
  fill(kSlotSpecular, kInputSpecular, 0);
  fill(kSlotFog, kInputFog, 0);
  for (uint32_t i = 0; i < kCoordinateSets; ++i) fill(kSlotCoordinates + i, kFirstCoordinateInput, kOneInW);
}

void CVertexDecl::VertexDeclBuildFetch(VertexFetchList* list) const {
  list->Clear();
  for (uint32_t i = 0; i < kShaderInputs; ++i)
    if (slots_[i].isUsed) list->VertexDeclSortElement(slots_[i]);
}

void CVertexDecl::SplitIndices(VertexFetch* weights, VertexFetch* indices) const {
  *weights = slots_[kSlotWeights];
  *indices = *weights;
  // The last dword of the weights holds the indices. Three weights with mask 7 become two with
  // mask 3, and the indices lie 2 dwords on. A single one leaves no weights, and the indices take
  // its place. Both results are copies, so the slots stay as they are.
  weights->mask >>= 1;
  if (--weights->dwords == 0) weights->isUsed = 0;
  indices->offset += weights->dwords;
  indices->conversion = kFetchMatrixNumbers;
  indices->input = kInputIndices;
  indices->mask = indices->dwords = 1;
  indices->ones = 0;
}
