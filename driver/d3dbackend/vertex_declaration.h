// Where the inputs of vertex processing come from: a vertex declaration, or a vertex format.
#pragma once

#include "driver/core/containers.h"
#include "driver/shaders/hw_program.h"
#include "platform/client.h"

// What the engine makes of an input's dwords.
enum FetchConversion : uint32_t {
  kFetchFloats = 0,
  kFetchBytes = 1,
  kFetchByteFractions = 2,
  kFetchMatrixNumbers = 3,
  kFetchColour = 6,
  kFetchWordFractions = 9,
  kFetchSignedWords = 10,
  kFetchSignedFractions = 11
};

// One input as the engine's streams deliver it. Inputs that lie nowhere have components that are 0 or 1.
struct VertexFetch {
  uint32_t offset : 8;  // dwords in a vertex of the stream
  uint32_t stream : 3;
  uint32_t conversion : 4;  // FetchConversion
  uint32_t input : 4;
  uint32_t mask : 4;    // dwords that are read; of floats the components that they become
  uint32_t ones : 4;    // components that are 1 when they aren't read
  uint32_t dwords : 3;
  uint32_t isUsed : 1;
  uint32_t : 1;

  bool operator==(const VertexFetch&) const = default;
};
inline constexpr uint32_t kMostInputs = 16;

// In the order of the streams, and in each by place.
class VertexFetchList {
 public:
  void Clear() { count_ = 0; }
  void VertexDeclSortElement(VertexFetch fetch);
  const VertexFetch* Words() const { return words_; }
  uint32_t Count() const { return count_; }

 private:
  uint32_t count_ = 0;
  VertexFetch words_[kMostInputs];
};

// What vertices may have for fixed processing. A shader's inputs have the first sixteen places instead.
enum VertexSlotNumber : uint32_t {
  kSlotPosition = 0,
  kSlotPosition2 = 1,
  kSlotWeights = 2,
  kSlotIndices = 3,
  kSlotNormal = 4,
  kSlotNormal2 = 5,
  kSlotPointSize = 7,
  kSlotDiffuse = 8,
  kSlotSpecular = 9,
  kSlotFog = 10,
  kSlotCoordinates = 16,  // eight sets
  kVertexSlots = 24
};
inline constexpr uint32_t kFirstCoordinateInput = 7, kCoordinateSets = 8;

struct VertexElement {
  uint8_t stream;
  uint8_t offset;  // dwords
  uint8_t type;
  uint8_t usage;
  uint8_t index;   // of the usage
};

class CVertexDecl : public DevObject {
 public:
  CVertexDecl() = default;
  CVertexDecl(const CVertexDecl&) = delete;
  CVertexDecl& operator=(const CVertexDecl&) = delete;

  // Once for each object. All answer 0 or D3DERR_INVALIDCALL; the declaration is of no use then.
  HRESULT VertexDeclParseDx8(const uint32_t* tokens, uint32_t bytes);
  HRESULT VertexDeclParseDx9(const D3DVERTEXELEMENT9* elements, uint32_t count);
  HRESULT VertexDeclFromFvf(uint32_t format);
  HRESULT VertexDeclFromKey(const ClientVertexInput& input);

  // Fills the slots for a compiled shader; for fixed processing without one, and whenever the vertices are transformed
  // already. D3DERR_INVALIDCALL when memory is refused.
  HRESULT VertexDeclRelayout(CHwProgram* program);
  // Of a layout for a shader: everything that it reads.
  void VertexDeclBuildFetch(VertexFetchList* list) const;

  BOOL IsForShader() const { return isForShader_; }
  BOOL IsPretransformed() const { return isPretransformed_; }
  BOOL Has(VertexSlotNumber slot) const { return has_ >> slot & 1; }
  uint32_t BlendWeights() const { return blendWeights_; }
  // Of a set of texture coordinates; 0 when the vertices don't have it.
  uint32_t Coordinates(uint32_t set) const { return coordinates_[set]; }
  const VertexFetch& Slot(uint32_t slot) const { return slots_[slot]; }
  // For vertices whose last blend weight is the index of their matrices.
  void SplitIndices(VertexFetch* weights, VertexFetch* indices) const;

  // Constants that come with the declaration.
  const DevVector<HwConstRecord>& Constants() const { return constants_; }

 private:
  BOOL Append(uint32_t stream, uint32_t offset, uint32_t type, uint32_t usage, uint32_t index = 0);
  void LayOutFixed();
  void SetDefaults();

  DevVector<VertexElement> elements_;
  DevVector<HwConstRecord> constants_;
  uint8_t isPretransformed_ = 0, isForShader_ = 0;
  uint8_t isLaidOutFixed_ = 0;  // the slots are those of fixed processing
  uint8_t isNumbered_ = 0;  // a shader's inputs are those of the tokens
  uint8_t isClients_ = 0;   // of the OpenGL client
  uint8_t blendWeights_ = 0;
  uint32_t has_ = 0;  // by VertexSlotNumber: it isn't a default
  uint8_t coordinates_[kCoordinateSets] = {};
  VertexFetch slots_[kVertexSlots] = {};
};

// What a vertex has in a stream, as the OpenGL client describes it.
uint32_t ClientVertexSize(const ClientVertexInput& input, uint32_t stream);
