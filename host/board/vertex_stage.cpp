#include "host/board/vertex_stage.h"

#include <algorithm>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

namespace {

constexpr uint32_t Field(uint32_t word, uint32_t first, uint32_t bits) { return word >> first & ((1u << bits) - 1); }

// An element word: what the engine reads of each vertex, and into which input.
constexpr uint32_t kLastElement = 1u << 31;
enum Conversion : uint32_t {
  kFloats = 0,
  kBytes = 1,
  kByteFractions = 2,
  kPlainBytes = 3,
  kColourBytes = 5,  // blue lies first
  kColourFractions = 6,
  kPlainBytes7 = 7,
  kWords = 8,
  kWordFractions = 9,
  kSignedFractions = 10,
  kSignedFractions11 = 11,
};

// Bits 12-14 of the primitive word, and bits 26-28 of a draw.
constexpr uint32_t kTriangles = 3;
constexpr uint32_t kNoVertexFetch = 0x60;
constexpr uint32_t kFromData = 5;

constexpr uint32_t kInstructionBytes = 4 * VertexProgram::kInstructionWords;
constexpr uint32_t kLongestProgram = 4096;

}  // namespace

void VertexStage::Write(uint32_t index, uint32_t value) {
  switch (index) {
    case kPktVertexProgram:
      start_ = value;
      break;
    case kPktProgramControl:
      if (value & kProgramsChanged) kept_.clear();
      break;
    case kPktPrimitive:
      primitive_ = value;
      break;
    case kPktElementStart:
      nextElement_ = value;
      break;
    case kPktElement:
      // Words come in groups; what follows the last element is filler.
      if (nextElement_ >= elements_.size()) break;
      elements_[nextElement_] = value;
      nextElement_ = value & kLastElement ? elements_.size() : nextElement_ + 1;
      break;
  }
}

void VertexStage::StartUpload(uint32_t instruction) { nextWord_ = instruction * VertexProgram::kInstructionWords; }

void VertexStage::Upload(uint32_t word) {
  if (nextWord_ >= area_.size()) Stop("a vertex program passes the end of the register area");
  area_[nextWord_++] = word;
}

void VertexStage::TakeConstants(const uint32_t* words, uint32_t count) {
  const uint32_t constants = words[0], first = words[1];
  if (constants * 4 + 4 != count) {
    if (4 * count >= sizeof(test_)) memcpy(test_, words, sizeof(test_));
    return;
  }
  if (first >= kVertexConstants || constants > kVertexConstants - first) {
    Stop("constants %u to %u are sent", first, first + constants - 1);
  }
  memcpy(&engine_.constants[first], words + 4, constants * sizeof(Vector));
}

// Read anew for each draw: code that changes under a late draw shows, and code that changes without notice.
VertexProgram VertexStage::FetchProgram() {
  if (!isFromMemory_) {
    const uint32_t first = start_ / 4;
    if (first >= kAreaInstructions) Stop("a vertex program starts at 0x%08X of the register area", start_);
    return VertexProgram(&area_[first * VertexProgram::kInstructionWords], kAreaInstructions - first);
  }
  const uint32_t space = start_ & 3;
  uint32_t address = (start_ & ~3u) * 3;
  std::vector<uint32_t> words;
  for (uint32_t i = 0; i < kLongestProgram; ++i, address += kInstructionBytes) {
    uint32_t instruction[VertexProgram::kInstructionWords];
    memcpy(instruction, memory_.At(space, address, kInstructionBytes), kInstructionBytes);
    words.insert(words.end(), std::begin(instruction), std::end(instruction));
    if (VertexProgram::Ends(instruction)) break;
  }
  const auto [kept, isNew] = kept_.try_emplace(start_, words);
  if (!isNew && kept->second != words) Stop("the engine still keeps another vertex program for 0x%08X", start_);
  return VertexProgram(words.data(), words.size() / VertexProgram::kInstructionWords);
}

void VertexStage::FetchVertex(uint32_t space, uint32_t address, uint32_t bytes, VertexEngine::Vertex& vertex) const {
  for (const uint32_t element : elements_) {
    const uint32_t offset = 4 * Field(element, 4, 8), conversion = Field(element, 12, 4);
    const uint32_t mask = Field(element, 22, 4), ones = Field(element, 26, 4);
    Vector& input = vertex.inputs[Field(element, 16, 4)];
    for (uint32_t i = 0; i < 4; ++i) input[i] = ones >> i & 1;
    const uint32_t length = 4 * __builtin_popcount(mask);
    if (offset + length > bytes) Stop("vertex element 0x%08X lies outside of a vertex of %u bytes", element, bytes);
    uint8_t data[16] = {};
    if (mask) memcpy(data, memory_.At(space, address + offset, length), length);

    uint16_t words[8];
    memcpy(words, data, sizeof(words));
    const uint32_t wordCount = mask & 2 ? 4 : 2;
    switch (mask ? conversion : ~0u) {
      case kFloats:
        for (uint32_t i = 0, next = 0; i < 4; ++i)
          if (mask >> i & 1) memcpy(&input[i], data + 4 * next++, 4);
        break;
      case kBytes:
      case kPlainBytes:
      case kPlainBytes7:
        for (uint32_t i = 0; i < 4; ++i) input[i] = data[i];
        break;
      case kByteFractions:
        for (uint32_t i = 0; i < 4; ++i) input[i] = data[i] / 255.0f;
        break;
      case kColourBytes:
      case kColourFractions:
        for (uint32_t i = 0; i < 4; ++i) {
          const float value = data[i == 3 ? 3 : 2 - i];
          input[i] = conversion == kColourBytes ? value : value / 255;
        }
        break;
      case kWords:
      case kWordFractions:
        for (uint32_t i = 0; i < wordCount; ++i) input[i] = conversion == kWords ? words[i] : words[i] / 65535.0f;
        break;
      case kSignedFractions:
      case kSignedFractions11:
        for (uint32_t i = 0; i < wordCount; ++i) input[i] = (2 * static_cast<int16_t>(words[i]) + 1) / 65535.0f;
        break;
      case ~0u:
        break;
      default:
        Stop("vertex element 0x%08X has an unknown format", element);
    }
    if (element & kLastElement) break;
  }
}

void VertexStage::Draw(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count) {
  if (Field(primitive_, 0, 7) == kNoVertexFetch) return;
  if (Field(frame, 26, 3) != kFromData || Field(primitive_, 12, 3) != kTriangles || count != 2) {
    Stop("draw 0x%08X of primitive 0x%08X is more than the engine can fetch", frame, primitive_);
  }
  const uint32_t bytes = 4 * (Field(frame, 17, 6) + 1), end = words[1] & ~3u;
  const VertexProgram program = FetchProgram();
  for (uint32_t address = words[0] & ~3u; end - address >= 3 * bytes && address < end; address += 3 * bytes) {
    VertexEngine::Vertices vertices;
    for (uint32_t i = 0; i < kVerticesAtOnce; ++i) FetchVertex(space, address + i * bytes, bytes, vertices[i]);
    engine_.Run(program, vertices);
    if (isCollecting) triangles.push_back(vertices);
  }
}

}  // namespace host::chip
