// Streams of Direct3D commands, written record by record as the runtime does for applications' calls.
//
//   host::D3dCommands commands;
//   commands.Scene(true).Clear(D3DCLEAR_TARGET, 0xFF204060);
//   commands.Render(D3DRS_ZENABLE, D3DZB_FALSE).Render(D3DRS_LIGHTING, 0);
//   commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1}).Scene(false);
//   context.Send(commands);
#pragma once

#include <cstring>
#include <span>
#include <vector>

#include "platform/d3d.h"

namespace host {

// Builds one contiguous stream of headers, each followed by its records. last_ is the offset of
// the latest header, and grows_ tells whether Add may still raise that header's count. Two calls
// of Render in a row give one header with a count of 2 and two records, 4 + 2 * 8 = 20 bytes.
class D3dCommands {
 public:
  const std::vector<uint8_t>& Bytes() const { return bytes_; }
  // Whoever changes the length through this must know that last_ and grows_ don't follow.
  std::vector<uint8_t>& Bytes() { return bytes_; }
  bool IsEmpty() const { return bytes_.empty(); }
  // Resets last_ and grows_ along with the bytes, so the next Add starts with a header again.
  void Clear() { *this = {}; }

  // Where the last command begins: what the driver names when it refuses it.
  uint32_t Last() const { return last_; }

  // A command with whatever behind it.
  template <typename... Parts>
  D3dCommands& Command(D3DHAL_DP2OPERATION operation, uint16_t count, const Parts&... parts) {
    last_ = static_cast<uint32_t>(bytes_.size());
    // The count given here need not be one of records that Add could continue, so the next Add has
    // to begin a new command.
    grows_ = false;
    const D3DHAL_DP2COMMAND header = {operation, 0, {count}};
    Put(header);
    (Put(parts), ...);
    return *this;
  }
  // One record, together with what belongs to it. It joins the command before it if that is of the same kind.
  template <typename... Parts>
  D3dCommands& Add(D3DHAL_DP2OPERATION operation, const Parts&... parts) {
    auto* before = reinterpret_cast<D3DHAL_DP2COMMAND*>(bytes_.data() + last_);
    // grows_ comes first: in an empty stream there is no header to read. A full 16-bit count also
    // starts a new command.
    if (grows_ && before->bCommand == operation && before->wStateCount < 0xFFFF) {
      // Must happen before Put, which may move the bytes and leave `before` dangling.
      ++before->wStateCount;
      (Put(parts), ...);
    } else {
      Command(operation, 1, parts...);
      // Set after Command, which clears it.
      grows_ = true;
    }
    return *this;
  }
  // Copies the other stream as it is; equal commands on both sides of the seam keep separate
  // headers. An empty stream changes nothing, so last_ keeps naming a real command.
  D3dCommands& Append(const D3dCommands& more) {
    if (more.IsEmpty()) return *this;
    const uint32_t start = static_cast<uint32_t>(bytes_.size());
    bytes_.insert(bytes_.end(), more.bytes_.begin(), more.bytes_.end());
    last_ = start + more.last_;
    grows_ = more.grows_;
    return *this;
  }

  // ---- States

  D3dCommands& Render(DWORD state, DWORD value) {
    return Add(D3DDP2OP_RENDERSTATE, D3DHAL_DP2RENDERSTATE{state, {value}});
  }
  // Passes the bit pattern, not the number: 1.0f travels as 0x3F800000.
  D3dCommands& RenderFloat(DWORD state, float value) { return Render(state, Bits(value)); }
  D3dCommands& Stage(uint32_t stage, uint32_t state, DWORD value) {
    return Add(D3DDP2OP_TEXTURESTAGESTATE,
               D3DHAL_DP2TEXTURESTAGESTATE{static_cast<uint16_t>(stage), static_cast<uint16_t>(state), value});
  }
  D3dCommands& StageFloat(uint32_t stage, uint32_t state, float value) { return Stage(stage, state, Bits(value)); }
  D3dCommands& Transform(DWORD which, const D3DMATRIX& matrix) {
    return Add(D3DDP2OP_SETTRANSFORM, D3DHAL_DP2SETTRANSFORM{which, matrix});
  }
  // The runtime sends both together.
  D3dCommands& Viewport(DWORD x, DWORD y, DWORD width, DWORD height, float near = 0, float far = 1) {
    return Add(D3DDP2OP_VIEWPORTINFO, D3DHAL_DP2VIEWPORTINFO{x, y, width, height})
        .Add(D3DDP2OP_ZRANGE, D3DHAL_DP2ZRANGE{near, far});
  }
  D3dCommands& Scissor(const RECTL& part) { return Add(D3DDP2OP_SETSCISSORRECT, part); }
  D3dCommands& Material(const D3DMATERIAL7& material) { return Add(D3DDP2OP_SETMATERIAL, material); }
  D3dCommands& Light(DWORD index, const D3DLIGHT7& light) {
    // The light follows its record directly and counts with it as one. LightOn uses the same
    // operation without a light, so a single command can hold records of different lengths.
    return Add(D3DDP2OP_SETLIGHT, D3DHAL_DP2SETLIGHT{index, D3DHAL_SETLIGHT_DATA}, light);
  }
  D3dCommands& LightOn(DWORD index, bool isOn) {
    return Add(D3DDP2OP_SETLIGHT, D3DHAL_DP2SETLIGHT{index, isOn ? D3DHAL_SETLIGHT_ENABLE : D3DHAL_SETLIGHT_DISABLE});
  }
  D3dCommands& ClipPlane(DWORD index, float a, float b, float c, float d) {
    return Add(D3DDP2OP_SETCLIPPLANE, D3DHAL_DP2SETCLIPPLANE{index, {a, b, c, d}});
  }
  // Four floats each.
  D3dCommands& VertexConstants(DWORD first, std::span<const float> values) {
    return Constants(D3DDP2OP_SETVERTEXSHADERCONST, first, values);
  }
  D3dCommands& PixelConstants(DWORD first, std::span<const float> values) {
    return Constants(D3DDP2OP_SETPIXELSHADERCONST, first, values);
  }
  D3dCommands& StateBlock(DWORD operation, DWORD handle, DWORD type = 0) {
    return Add(D3DDP2OP_STATESET, D3DHAL_DP2STATESET{operation, handle, type});
  }

  // ---- What draws

  D3dCommands& Scene(bool begins) { return Render(D3DRENDERSTATE_SCENECAPTURE, begins); }
  // Without rectangles the runtime has the driver clear the viewport.
  D3dCommands& Clear(DWORD what, DWORD colour, float depth = 1, DWORD stencil = 0, std::span<const RECTL> parts = {}) {
    // The count is that of the rectangles, not of records, so this goes through Command and two
    // clears never merge.
    Command(D3DDP2OP_CLEAR, static_cast<uint16_t>(parts.size()),
            D3DHAL_DP2CLEAR{parts.empty() ? what | D3DCLEAR_COMPUTERECTS : what, colour, depth, stencil});
    for (const RECTL& part : parts) Put(part);
    return *this;
  }

 private:
  static DWORD Bits(float value) {
    DWORD bits;
    std::memcpy(&bits, &value, sizeof(bits));
    return bits;
  }
  D3dCommands& Constants(D3DHAL_DP2OPERATION operation, DWORD first, std::span<const float> values) {
    // Eight floats make a count of 2 with 32 bytes behind it. The length must be a multiple of
    // four: the count is rounded down, but all floats are written.
    return Add(operation, D3DHAL_DP2SETSHADERCONST{first, static_cast<DWORD>(values.size() / 4)}, values);
  }
  template <typename Part>
  void Put(const Part& part) {
    // Whatever has data() and size() is written as its elements, everything else as its own bytes.
    // Parts must therefore be plain data without pointers to follow.
    if constexpr (requires { part.data(); part.size(); }) Write(part.data(), part.size() * sizeof(*part.data()));
    else Write(&part, sizeof(part));
  }
  void Write(const void* data, size_t bytes) {
    const auto* from = static_cast<const uint8_t*>(data);
    bytes_.insert(bytes_.end(), from, from + bytes);
  }

  std::vector<uint8_t> bytes_;
  uint32_t last_ = 0;
  bool grows_ = false;
};

}  // namespace host
