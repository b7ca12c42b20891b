/*
 * Turns register writes and draw words into runs of the vertex engine, whose results go either to
 * a callback or to a list. Register values are only stored as they come in, and a draw works with
 * whatever they hold at that moment, so state has to be sent before the draw that needs it. A draw
 * first gets its program, then makes lists of vertex numbers from its words, splits each list into
 * points, lines or triangles, loads their inputs and runs the engine on up to three corners at
 * once. The constants stay in the engine from draw to draw.
 */
#include "host/board/vertex_stage.h"

#include <algorithm>
#include <cstring>

#include "platform/board.h"

namespace host::chip {

namespace {

// The shift binds tighter than the mask: Field(0x12345678, 8, 4) is 6. Needs fewer than 32 bits,
// as a shift by the full width is undefined.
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
  kSignedWords = 10,
  kSignedFractions = 11,
};

// Bits 12-14 of the primitive word, and bits 26-28 of a draw.
enum Kind : uint32_t { kPoints, kLines, kLineStrip, kTriangles, kTriangleStrip, kFan, kQuads, kQuadStrip };
constexpr uint32_t kNoVertexFetch = 0x60;
constexpr uint32_t kIsOpenGls = 1u << 18;  // of the primitive word: flat shapes have the colour of their last corner
constexpr uint32_t kIsFlat = 1u << 12;     // of the raster word
enum DrawSource : uint32_t {
  kIndexes16 = 1,
  kIndexes32 = 2,
  kRanges = 3,
  kFromData = 5,
  kIndexes16InMemory = 6,
  kIndexes32InMemory = 7,
};

constexpr uint32_t kInstructionBytes = 4 * VertexProgram::kInstructionWords;
constexpr uint32_t kLongestProgram = 4096;

}  // namespace

void VertexStage::Write(uint32_t index, uint32_t value) {
  if (index < kPktStream + streams_.size()) streams_[index - kPktStream] = value;
  if (index >= kPktStreamStride && index < kPktStreamStride + strides_.size())
    strides_[index - kPktStreamStride] = value;
  switch (index) {
    case kPktVertexProgram:
      start_ = value;
      break;
    // Only a new value clears w of the pattern constant; the same start sent twice leaves it as it
    // is.
    case kPktPatternStart:
      if (patternStart_ != value) engine_.constants[kPatternConstant][3] = 0;
      patternStart_ = value;
      break;
    // Forgetting the kept programs lets FetchProgram accept other code at a start it has already
    // seen.
    case kPktProgramControl:
      if (value & kProgramsChanged) kept_.clear();
      break;
    case kPktPrimitive:
      primitive_ = value;
      break;
    case kPktRaster:
      isFlat_ = value & kIsFlat;
      break;
    // Stored by distance from the first register, which needs the two to have neighbouring
    // numbers.
    case kPktFirstVertex:
    case kPktVertexLimit:
      range_[index - kPktFirstVertex] = value;
      break;
    case kPktElementStart:
      nextElement_ = value;
      break;
    case kPktElement:
      // Words come in groups; what follows the last element is filler.
      if (nextElement_ >= elements_.size()) break;
      elements_[nextElement_] = value;
      // The last element moves the position past the array, so later words are dropped until the
      // element start is written again.
      nextElement_ = value & kLastElement ? elements_.size() : nextElement_ + 1;
      break;
  }
}

void VertexStage::StartUpload(uint32_t instruction) { nextWord_ = instruction * VertexProgram::kInstructionWords; }

void VertexStage::Upload(uint32_t word) {
  if (nextWord_ >= area_.size()) Stop("a vertex program passes the end of the register area");
  area_[nextWord_++] = word;
}

// A frame of constants has four words in front, the count and the first number among them: 2
// constants make 12 words. A frame of another length counts as a test instead, and its first eight
// words are kept for Probe if it has that many.
void VertexStage::TakeConstants(const uint32_t* words, uint32_t count) {
  const uint32_t constants = words[0], first = words[1];
  if (constants * 4 + 4 != count) {
    if (4 * count >= sizeof(test_)) memcpy(test_, words, sizeof(test_));
    return;
  }
  // Testing first on its own keeps the subtraction from wrapping. From 380 on, 4 constants fit and
  // 5 don't.
  if (first >= kVertexConstants || constants > kVertexConstants - first) {
    Stop("constants %u to %u are sent", first, first + constants - 1);
  }
  memcpy(&engine_.constants[first], words + 4, constants * sizeof(Vector));
}

// Read anew for each draw: code that changes under a late draw shows, and code that changes without notice.
VertexProgram VertexStage::FetchProgram() {
  // The start counts 4 for each instruction in both cases: 0x40 is instruction 16 of the area, or
  // byte 0xC0 of memory, which is 16 times 12. In memory its low two bits choose the space.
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
  // try_emplace leaves an entry that exists untouched, so the comparison is with the words seen
  // first since the last clearing.
  const auto [kept, isNew] = kept_.try_emplace(start_, words);
  if (!isNew && kept->second != words) Stop("the engine still keeps another vertex program for 0x%08X", start_);
  return VertexProgram(words.data(), words.size() / VertexProgram::kInstructionWords);
}

// For indexed sources the number is multiplied by a stride; otherwise it is itself the byte
// address of the vertex. An index outside of the range returns early and leaves the inputs zero,
// as DrawPrimitive created them, but the engine still runs that vertex.
void VertexStage::FetchVertex(const Source& source, uint32_t number, VertexEngine::Vertex& vertex) const {
  // Either order of the range will do.
  if (source.isIndexed && (number < std::min(range_[0], range_[1]) || number >= std::max(range_[0], range_[1]))) return;
  for (const uint32_t element : elements_) {
    const uint32_t stream = Field(element, 0, 3), offset = 4 * Field(element, 4, 8), conversion = Field(element, 12, 4);
    const uint32_t mask = Field(element, 22, 4), ones = Field(element, 26, 4);
    Vector& input = vertex.inputs[Field(element, 16, 4)];
    // Defaults for what the conversion doesn't fill: with ones at 8 and floats for x, y and z, w
    // stays 1.
    for (uint32_t i = 0; i < 4; ++i) input[i] = ones >> i & 1;
    const uint32_t length = 4 * __builtin_popcount(mask);
    uint32_t space = source.space, address = number;
    if (source.isIndexed) {
      space = streams_[stream] & 3;
      // Two strides share a word: stream 5 has the upper half of strides_[2].
      address = (streams_[stream] & ~3u) + number * Field(strides_[stream / 2], 16 * (stream % 2), 16);
    } else if (offset + length > source.bytes) {
      Stop("vertex element 0x%08X lies outside of a vertex of %u bytes", element, source.bytes);
    }
    uint8_t data[16] = {};
    if (mask) memcpy(data, memory_.At(space, address + offset, length), length);

    uint16_t words[8];
    memcpy(words, data, sizeof(words));
    // Each mask bit stands for four bytes, thus two words. Without the second bit only x and y are
    // replaced, and z and w keep their defaults.
    const uint32_t wordCount = mask & 2 ? 4 : 2;
    // An empty mask reads nothing and keeps the defaults, whatever its format says. The four bits
    // of a conversion can't reach ~0u.
    switch (mask ? conversion : ~0u) {
      case kFloats:
        // Floats lie packed: a mask of 9 puts the first into x and the second into w.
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
          // Bytes 2, 1, 0 go to x, y, z, and byte 3 stays w.
          const float value = data[i == 3 ? 3 : 2 - i];
          input[i] = conversion == kColourBytes ? value : value / 255;
        }
        break;
      case kWords:
      case kWordFractions:
        for (uint32_t i = 0; i < wordCount; ++i) input[i] = conversion == kWords ? words[i] : words[i] / 65535.0f;
        break;
      case kSignedWords:
      case kSignedFractions:
        for (uint32_t i = 0; i < wordCount; ++i) {
          const int32_t value = static_cast<int16_t>(words[i]);
          // Maps both ends exactly: -32768 gives -1 and 32767 gives 1. Zero becomes 1/65535, not
          // 0.
          input[i] = conversion == kSignedWords ? value : (2 * value + 1) / 65535.0f;
        }
        break;
      case ~0u:
        break;
      default:
        Stop("vertex element 0x%08X has an unknown format", element);
    }
    if (element & kLastElement) break;
  }
}

void VertexStage::DrawPrimitive(const VertexProgram& program, const Source& source,
                                std::initializer_list<uint32_t> numbers, bool isReversed, uint32_t flatCorner) {
  VertexEngine::Vertices vertices;
  uint32_t corners = 0;
  for (const uint32_t number : numbers) FetchVertex(source, number, vertices[corners++]);
  // The engine takes three vertices, so a line runs as 0, 1, 0; corners tells how many count.
  for (uint32_t i = corners; i < kVerticesAtOnce; ++i) vertices[i] = vertices[0];
  engine_.Run(program, vertices);
  if (isCollecting) triangles.push_back(vertices);
  else draw_({corners, isReversed, flatCorner, vertices, program, engine_});
}

// Corners left over at the end are dropped. The bounds add to i because count is unsigned: count -
// 2 would wrap for a short list.
void VertexStage::DrawRun(const VertexProgram& program, const Source& source, const std::vector<uint32_t>& v) {
  const uint32_t count = v.size();
  auto draw = [&](std::initializer_list<uint32_t> vertices, bool isReversed = false, uint32_t flatCorner = 0) {
    DrawPrimitive(program, source, vertices, isReversed, flatCorner);
  };
  const bool byLast = primitive_ & kIsOpenGls;
  switch (Field(primitive_, 12, 3)) {
    case kPoints:
      for (uint32_t i = 0; i < count; ++i) draw({v[i]});
      break;
    case kLines:
      for (uint32_t i = 0; i + 1 < count; i += 2) draw({v[i], v[i + 1]}, false, byLast);
      break;
    case kLineStrip:
      for (uint32_t i = 0; i + 1 < count; ++i) draw({v[i], v[i + 1]}, false, byLast);
      break;
    case kTriangles:
      for (uint32_t i = 0; i + 2 < count; i += 3) draw({v[i], v[i + 1], v[i + 2]}, false, byLast ? 2 : 0);
      break;
    case kTriangleStrip:
      // The corners keep their order in the list; odd triangles are only marked as reversed.
      for (uint32_t i = 0; i + 2 < count; ++i) draw({v[i], v[i + 1], v[i + 2]}, i & 1, byLast ? 2 : 0);
      break;
    case kFan:
      // The centre belongs to every triangle, so the colour comes from one of the two outer
      // corners.
      for (uint32_t i = 1; i + 1 < count; ++i) draw({v[0], v[i], v[i + 1]}, false, byLast ? 2 : 1);
      break;
    case kQuads:
      for (uint32_t i = 0; i + 3 < count; i += 4) {
        // Both triangles need the last corner for its colour.
        draw({v[i], v[i + 1], v[i + (isFlat_ ? 3 : 2)]}, false, 2);
        // Flat quads split into 0, 1, 3 and 1, 2, 3, others into 0, 1, 2 and 0, 2, 3.
        draw({v[i + isFlat_], v[i + 2], v[i + 3]}, false, 2);
      }
      break;
    case kQuadStrip:
      // Corner 3 gives the colour of both halves; it is third in the first triangle and second in
      // the other.
      for (uint32_t i = 0; i + 3 < count; i += 2) {
        draw({v[i], v[i + 1], v[i + 3]}, false, 2);
        draw({v[i], v[i + 3], v[i + 2]}, false, 1);
      }
      break;
  }
}

void VertexStage::DrawIndexed(const VertexProgram& program, uint32_t space, uint32_t address, uint32_t count,
                              uint32_t indexBytes) {
  std::vector<uint32_t> indexes(count);
  for (uint32_t& index : indexes) {
    // Two-byte indexes fill the low half of a zeroed number, which relies on little-endian order.
    memcpy(&index, memory_.At(space, address, indexBytes), indexBytes);
    address += indexBytes;
  }
  DrawRun(program, {true, 0, 0}, indexes);
}

void VertexStage::Draw(uint32_t frame, uint32_t space, const uint32_t* words, uint32_t count) {
  if (Field(primitive_, 0, 7) == kNoVertexFetch) return;
  const VertexProgram program = FetchProgram();
  const uint32_t source = Field(frame, 26, 3), indexes = Field(frame, 0, 16) + 1;
  if (source == kIndexes16 || source == kIndexes32) {
    const uint32_t bytes = source == kIndexes16 ? 2 : 4;
    // Three 16-bit indexes need 6 bytes, so two words do, and the spare half is ignored.
    if (indexes * bytes > 4 * count) Stop("draw 0x%08X has only %u words of indexes", frame, count);
    std::vector<uint32_t> vertices(indexes);
    for (uint32_t i = 0; i < indexes; ++i)
      memcpy(&vertices[i], reinterpret_cast<const uint8_t*>(words) + i * bytes, bytes);
    return DrawRun(program, {true, 0, 0}, vertices);
  }
  // Each pair starts anew.
  for (; count >= 2; words += 2, count -= 2) {
    const uint32_t start = words[0], end = words[1];
    const uint32_t first = start & ~3u, last = end & ~3u;
    std::vector<uint32_t> vertices;
    switch (source) {
      case kRanges:
        for (uint32_t i = start; i < end; ++i) vertices.push_back(i);
        DrawRun(program, {true, 0, 0}, vertices);
        break;
      case kFromData: {
        const uint32_t bytes = 4 * (Field(frame, 17, 6) + 1);
        // The numbers are byte addresses here. A tail shorter than a vertex is left out: 100 bytes
        // hold three vertices of 32.
        for (uint32_t at = first; at < last && last - at >= bytes; at += bytes) vertices.push_back(at);
        DrawRun(program, {false, space, bytes}, vertices);
        break;
      }
      // Bit 0 of the start: the last word holds one index only.
      case kIndexes16InMemory:
        // The low bits of the end choose the space. Start 0x101 and end 0x109 mean space 1 and
        // bytes 0x100 to 0x108: four indexes, less the one that bit 0 takes off.
        DrawIndexed(program, end & 3, start & ~1u, (last - (start & ~1u)) / 2 - (start & 1), 2);
        break;
      case kIndexes32InMemory: DrawIndexed(program, end & 3, first, (last - first) / 4, 4); break;
      default: Stop("draw 0x%08X of primitive 0x%08X: vertices from nowhere", frame, primitive_);
    }
  }
}

}  // namespace host::chip
