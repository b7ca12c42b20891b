// Direct3D on plain arrays: carries out the commands that a driver gets, by what the interface says of each.
//
//   plain::Device device(host::Runtime::Nine);
//   device.Add(*target);
//   device.SetTarget(target.get(), nullptr);
//   device.Send(commands);
//   EXPECT_EQ(device.Difference(*target), "");
#pragma once

#include <algorithm>
#include <cstring>
#include <functional>
#include <map>
#include <memory>
#include <set>
#include <tuple>
#include <vector>

#include "host/engine/direct3d.h"
#include "tests/d3d/plain_image.h"

namespace plain {

struct Texture {
  uint32_t faces = 1, levels = 1;
  bool isInVideoMemory = true;
  std::vector<Image> images;  // level by level of each face
  Image& Level(uint32_t face, uint32_t level) { return images[face * levels + level]; }
};

// Everything that an application sets, by kind and number; for stages, the stage is the second number.
enum class Kind : uint8_t {
  Render, Stage, Transform, ClipPlane, Material, LightData, LightOn, Viewport, DepthRange, Scissor, PixelShader,
  PixelConstant, VertexConstant, Declaration, Function, Stream, Indices,
};
using Key = std::tuple<Kind, DWORD, DWORD>;
using Values = std::vector<DWORD>;
using States = std::map<Key, Values>;

inline float AsFloat(DWORD bits) {
  float value;
  std::memcpy(&value, &bits, sizeof(value));
  return value;
}
inline DWORD AsBits(float value) {
  DWORD bits;
  std::memcpy(&bits, &value, sizeof(bits));
  return bits;
}

// What a vertex is made of, and where it lies.
struct Element {
  D3DVERTEXELEMENT9 part;
  uint32_t reg;  // of a shader, in the older kind of declaration
};
struct Declaration {
  static Declaration FromFormat(DWORD format);  // D3DFVF
  static Declaration FromTokens(const std::vector<DWORD>& tokens, bool hasShader);
  const Element* Find(uint32_t usage, uint32_t index) const;

  std::vector<Element> elements;
  bool hasRegisters = false;
  uint32_t bytes = 0;  // of a vertex format
  std::vector<std::pair<DWORD, Values>> constants;  // that come with it
};

class Device {
 public:
  explicit Device(host::Runtime runtime = host::Runtime::Nine);

  // Takes over a surface and the levels and faces that came with it, with their pixels. FALSE when one can't be locked.
  bool Add(host::DrawSurface& first, uint32_t levels = 1, uint32_t faces = 1);
  void Add(host::D3dBuffer& buffer);
  // The runtime tells drivers by itself where to draw.
  void SetTarget(host::DrawSurface* target, host::DrawSurface* depth);

  void Send(const host::D3dCommands& commands, const host::D3dVertices& vertices = {});

  Image& Of(host::DrawSurface& surface);
  std::vector<uint8_t>& Of(host::D3dBuffer& buffer) { return buffers_[buffer.Handle()]; }
  // What the surface shows in place of what it should; empty when it's right.
  std::string Difference(host::DrawSurface& surface, uint32_t steps = 0, uint32_t spared = 0);

  // What was set last, or the runtime's first value.
  DWORD Render(DWORD state) const { return Get({Kind::Render, state, 0})[0]; }
  float RenderFloat(DWORD state) const { return AsFloat(Render(state)); }
  DWORD Stage(uint32_t stage, DWORD state) const { return Get({Kind::Stage, stage, state})[0]; }
  const Values& Get(const Key& key) const;
  const States& All() const { return states_; }
  // Gives a new context all that this one has. Shaders have to be made there first.
  host::D3dCommands Everything() const;
  // Adds the command that sets one of them.
  void SetAgain(host::D3dCommands& commands, const Key& key, const Values& values) const;

 private:
  struct Place {
    std::shared_ptr<Texture> texture;
    uint32_t face = 0, level = 0;
    Image& Pixels() const { return texture->Level(face, level); }
    explicit operator bool() const { return texture != nullptr; }
  };
  // Vertices or indices of a draw.
  struct Source {
    const std::vector<uint8_t>* bytes;
    int64_t offset, stride;
  };
  class Reader;
  class VertexStage;

  void Run(Reader& reader, const D3DHAL_DP2COMMAND& command);
  bool RunShader(Reader& reader, const D3DHAL_DP2COMMAND& command);
  bool RunDraw(Reader& reader, const D3DHAL_DP2COMMAND& command);
  // Of one stream, or of the indices.
  Source Find(const Key& key, const host::D3dVertices& vertices, int64_t offset);
  void BindStreams(const host::D3dVertices& vertices, int64_t offset);
  void Draw(DWORD type, uint32_t count, const std::function<int64_t(uint32_t)>& vertex);
  void DrawIndexed(DWORD type, uint32_t count, const Source& indices, int64_t base);
  Declaration CurrentDeclaration() const;
  void Set(const Key& key, Values values);
  template <typename Record>
  void SetRecord(const Key& key, const Record& record);
  void StateBlock(const D3DHAL_DP2STATESET& record);
  bool IsInSet(const Key& key, DWORD type) const;
  void Clear(const D3DHAL_DP2CLEAR& record, std::vector<RECTL> parts);
  RECTL ViewportPart() const;
  struct Box { int32_t left, top, right, bottom, front, back; };
  static void CopyLevels(const Place& to, const Place& from, int32_t x, int32_t y, int32_t z, Box part);
  void CopyTexture(const D3DHAL_DP2TEXBLT& record);
  void CopyVolume(const D3DHAL_DP2VOLUMEBLT& record);
  void CopyBuffer(const D3DHAL_DP2BUFFERBLT& record);
  void CopySurface(const D3DHAL_DP2BLT& record);
  void Fill(const D3DHAL_DP2COLORFILL& record);
  Place Find(DWORD handle) const;
  static DWORD TransformOf(DWORD type);

  const host::Runtime runtime_;
  std::map<DWORD, Place> surfaces_;
  std::map<DWORD, std::vector<uint8_t>> buffers_;
  States states_, saved_;
  std::map<DWORD, States> blocks_;
  std::map<DWORD, std::set<Key>> recorded_;  // blocks that are being recorded
  Place target_, depth_;
  D3DHAL_DP2WINFO wRange_ = {0, 1};
  std::map<DWORD, Declaration> declarations_;
  std::map<DWORD, std::vector<DWORD>> vertexShaders_, pixelShaders_;
  std::array<Source, 8> streams_ = {};
  std::vector<uint8_t> program_;  // the vertices of a call that lie in the program's memory
};

inline RECTL Common(const RECTL& a, const RECTL& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}
inline bool IsEmpty(const RECTL& part) { return part.left >= part.right || part.top >= part.bottom; }
inline RECTL Whole(const Image& image) { return {0, 0, LONG(image.width), LONG(image.height)}; }

// The order of the values that a fresh device has: what the runtimes send first.
host::D3dCommands InitialStates(host::Runtime runtime);

}  // namespace plain
