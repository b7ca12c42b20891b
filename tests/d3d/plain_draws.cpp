// The commands that draw, and those that make shaders.
#include "tests/d3d/plain_inside.h"

namespace plain {
namespace {

// Copies the bytes into dwords of their own, so they outlast the stream of commands and can be
// read as DWORDs however they lay there. `bytes` must be a multiple of 4: 12 bytes make 3 tokens.
std::vector<DWORD> Tokens(const uint8_t* from, uint32_t bytes) {
  std::vector<DWORD> tokens(bytes / sizeof(DWORD));
  std::memcpy(tokens.data(), from, bytes);
  return tokens;
}

// Of the older lists: how many vertices so many primitives have, and what they are.
struct OldDraw { uint8_t command; DWORD type; bool isIndexed; uint32_t each, more; };
// The vertices of n primitives are n * each + more: four triangles of a list need 4 * 3 + 0 = 12,
// of a strip 4 * 1 + 2 = 6. RunDraw looks a command up here and uses the two numbers for indexed
// entries, to know how many indices follow.
constexpr OldDraw kOldDraws[] = {
    {D3DDP2OP_LINELIST, D3DPT_LINELIST, false, 2, 0},
    {D3DDP2OP_LINESTRIP, D3DPT_LINESTRIP, false, 1, 1},
    {D3DDP2OP_INDEXEDLINESTRIP, D3DPT_LINESTRIP, true, 1, 1},
    {D3DDP2OP_TRIANGLELIST, D3DPT_TRIANGLELIST, false, 3, 0},
    {D3DDP2OP_TRIANGLESTRIP, D3DPT_TRIANGLESTRIP, false, 1, 2},
    {D3DDP2OP_INDEXEDTRIANGLESTRIP, D3DPT_TRIANGLESTRIP, true, 1, 2},
    {D3DDP2OP_TRIANGLEFAN, D3DPT_TRIANGLEFAN, false, 1, 2},
    {D3DDP2OP_INDEXEDTRIANGLEFAN, D3DPT_TRIANGLEFAN, true, 1, 2},
    {D3DDP2OP_INDEXEDTRIANGLELIST2, D3DPT_TRIANGLELIST, true, 3, 0},
    {D3DDP2OP_INDEXEDLINELIST2, D3DPT_LINELIST, true, 2, 0},
};

}  // namespace

// Runs wStateCount records of one command. Each case must take from the reader just what its
// record holds, data behind it included, or the next record is read from the wrong place. FALSE
// means that the command isn't one of these or that the count is 0.
bool Device::RunShader(Reader& reader, const D3DHAL_DP2COMMAND& command) {
  for (uint32_t i = 0; i < command.wStateCount; ++i) switch (command.bCommand) {
      case D3DDP2OP_CREATEVERTEXSHADER: {
        const auto record = reader.Take<D3DHAL_DP2CREATEVERTEXSHADER>();
        // The declaration comes first, the code behind it. Both are skipped even when a size is 0,
        // which leaves the reader where it is.
        const uint8_t* declaration = reader.Skip(record.dwDeclSize);
        const uint8_t* code = reader.Skip(record.dwCodeSize);
        declarations_[record.dwHandle] =
            Declaration::FromTokens(Tokens(declaration, record.dwDeclSize), record.dwCodeSize);
        // Without code the handle gets a declaration only.
        if (record.dwCodeSize) vertexShaders_[record.dwHandle] = Tokens(code, record.dwCodeSize);
        break;
      }
      case D3DDP2OP_CREATEVERTEXSHADERDECL: {
        const auto record = reader.Take<D3DHAL_DP2CREATEVERTEXSHADERDECL>();
        Declaration declaration;
        bool isOver = false;
        // Goes on to the announced number even after the end marker, so that the reader stops at
        // the next record. Of three elements with the marker last, three are taken and two kept.
        for (DWORD k = 0; k < record.dwNumVertexElements; ++k) {
          const auto element = reader.Take<D3DVERTEXELEMENT9>();
          isOver |= element.Stream == kLastVertexElement;
          if (!isOver) declaration.elements.push_back({element, ~0u});
        }
        declarations_[record.dwHandle] = declaration;
        break;
      }
      case D3DDP2OP_CREATEVERTEXSHADERFUNC: {
        const auto record = reader.Take<D3DHAL_DP2CREATEVERTEXSHADERFUNC>();
        vertexShaders_[record.dwHandle] = Tokens(reader.Skip(record.dwSize), record.dwSize);
        break;
      }
      case D3DDP2OP_CREATEPIXELSHADER: {
        const auto record = reader.Take<D3DHAL_DP2CREATEPIXELSHADER>();
        pixelShaders_[record.dwHandle] = Tokens(reader.Skip(record.dwCodeSize), record.dwCodeSize);
        break;
      }
      case D3DDP2OP_DELETEVERTEXSHADER:
      case D3DDP2OP_DELETEVERTEXSHADERDECL:
      case D3DDP2OP_DELETEVERTEXSHADERFUNC: {
        const DWORD handle = reader.Take<D3DHAL_DP2VERTEXSHADER>().dwHandle;
        // The plain delete drops both halves of a shader; the other two commands each leave the
        // half that they don't name.
        if (command.bCommand != D3DDP2OP_DELETEVERTEXSHADERFUNC) declarations_.erase(handle);
        if (command.bCommand != D3DDP2OP_DELETEVERTEXSHADERDECL) vertexShaders_.erase(handle);
        break;
      }
      case D3DDP2OP_DELETEPIXELSHADER: pixelShaders_.erase(reader.Take<D3DHAL_DP2PIXELSHADER>().dwHandle); break;
      case D3DDP2OP_SETVERTEXSHADER: {
        const DWORD handle = reader.Take<D3DHAL_DP2VERTEXSHADER>().dwHandle;
        // One handle stands for both halves here, so it is set as declaration and as function.
        Set({Kind::Declaration, 0, 0}, {handle});
        Set({Kind::Function, 0, 0}, {handle});
        // Constants that came within the declaration take effect when the shader is set, not when
        // it is created.
        for (const auto& [number, values] : declarations_[handle].constants)
          Set({Kind::VertexConstant, number, 0}, values);
        // Looking up an unknown handle with [] has just made an empty entry. It goes again, as
        // does any declaration without elements.
        if (declarations_[handle].elements.empty()) declarations_.erase(handle);
        break;
      }
      case D3DDP2OP_SETVERTEXSHADERDECL:
        Set({Kind::Declaration, 0, 0}, {reader.Take<D3DHAL_DP2VERTEXSHADER>().dwHandle});
        break;
      case D3DDP2OP_SETVERTEXSHADERFUNC:
        Set({Kind::Function, 0, 0}, {reader.Take<D3DHAL_DP2VERTEXSHADER>().dwHandle});
        break;
      case D3DDP2OP_SETPIXELSHADER:
        Set({Kind::PixelShader, 0, 0}, {reader.Take<D3DHAL_DP2PIXELSHADER>().dwHandle});
        break;
      default: return false;
    }
  // With a count of 0 the switch was never reached, so even an unknown command gets here.
  return command.wStateCount != 0;
}

// In the table a stream is {buffer, stride, offset}; the buffer 0 is what comes with a call.
Device::Source Device::Find(const Key& key, const host::D3dVertices& vertices, int64_t offset) {
  // Used for vertex streams and for indices alike, since both are stored in the same form. A
  // stride of 0 means that nothing is set and gives an empty source. The stream's own offset is
  // added only for a buffer of its own; what comes with a call starts at `offset` alone, in its
  // buffer if it has one, otherwise in program_.
  const Values& stream = Get(key);
  if (!stream[1]) return {};
  if (stream[0]) return {&buffers_[stream[0]], offset + stream[2], stream[1]};
  if (vertices.buffer) return {&buffers_[vertices.buffer->Handle()], offset, stream[1]};
  return {&program_, offset, stream[1]};
}

// Must run before each draw that reads from streams, because the offset and the vertices that come
// with a call can change from one command to the next. The same byte offset goes to every stream.
void Device::BindStreams(const host::D3dVertices& vertices, int64_t offset) {
  for (uint32_t i = 0; i < streams_.size(); ++i) streams_[i] = Find({Kind::Stream, i, 0}, vertices, offset);
}

// Gives Draw a function that turns the running number of a vertex into base + index. Indices may
// have 2 or 4 bytes; `index` starts at 0 so that the upper half is clear for short ones.
void Device::DrawIndexed(DWORD type, uint32_t count, const Source& indices, int64_t base) {
  Draw(type, count, [&](uint32_t number) {
    uint32_t index = 0;
    const int64_t at = indices.offset + number * indices.stride;
    // An index outside the buffer counts as 0. With offset 6 and stride 2, number 3 lies at byte
    // 12 and needs a buffer of at least 14.
    if (indices.bytes && at >= 0 && at + indices.stride <= int64_t(indices.bytes->size()))
      std::memcpy(&index, &(*indices.bytes)[at], indices.stride);
    return base + index;
  });
}

// Tries three groups in turn: the older lists of the table, commands with their data inline, and
// those made of records. In the first two wPrimitiveCount is the number of primitives, in the last
// the number of records.
bool Device::RunDraw(Reader& reader, const D3DHAL_DP2COMMAND& command) {
  const host::D3dVertices& vertices = reader.vertices;
  const uint16_t count = command.wPrimitiveCount;
  // Here the vertex format comes with each call, so declaration, function and stream 0 are made
  // from it before anything is drawn. Buffer 0 leads Find to the call's own vertices.
  if (runtime_ == host::Runtime::Seven) {
    const DWORD stride = Declaration::FromFormat(vertices.format).bytes;
    states_[{Kind::Declaration, 0, 0}] = states_[{Kind::Function, 0, 0}] = {vertices.format};
    states_[{Kind::Stream, 0, 0}] = {0, stride, 0};
  }
  // Vertices in sequence: from(5) turns 0, 1, 2 into 5, 6, 7.
  const auto from = [](int64_t start) { return [start](uint32_t number) { return start + number; }; };

  for (const OldDraw& draw : kOldDraws) {
    if (draw.command != command.bCommand) continue;
    const uint16_t start = reader.Take<D3DHAL_DP2STARTVERTEX>().wVStart;
    BindStreams(vertices, vertices.offset);
    if (!draw.isIndexed) return Draw(draw.type, count, from(start)), true;
    // Three triangles of an indexed strip have (3 * 1 + 2) * 2 = 10 bytes of indices. `start` is
    // then added to each index.
    const uint32_t bytes = (count * draw.each + draw.more) * 2;
    const uint8_t* data = reader.Skip(bytes);
    const std::vector<uint8_t> indices(data, data + bytes);
    return DrawIndexed(draw.type, count, {&indices, 0, 2}, start), true;
  }

  switch (command.bCommand) {
    case D3DDP2OP_TRIANGLEFAN_IMM:
    case D3DDP2OP_LINELIST_IMM: {
      const bool isFan = command.bCommand == D3DDP2OP_TRIANGLEFAN_IMM;
      if (isFan) reader.Take<D3DHAL_DP2TRIANGLEFAN_IMM>();
      // The vertices begin at a whole dword, and so does the next command after them; hence the
      // second Align below.
      reader.Align();
      const uint32_t stride = Get({Kind::Stream, 0, 0})[1], bytes = (isFan ? count + 2 : 2 * count) * stride;
      const uint8_t* data = reader.Skip(bytes);
      const std::vector<uint8_t> inlined(data, data + bytes);
      // Clears the other streams, so that none is read from an earlier draw. Stream 0 points to a
      // local vector and is good for this draw only; the other draws bind theirs anew.
      streams_ = {};
      streams_[0] = {&inlined, 0, stride};
      Draw(isFan ? D3DPT_TRIANGLEFAN : D3DPT_LINELIST, count, from(0));
      reader.Align();
      return true;
    }
    case D3DDP2OP_INDEXEDLINELIST:
    case D3DDP2OP_INDEXEDTRIANGLELIST: {
      const bool hasFlags = command.bCommand == D3DDP2OP_INDEXEDTRIANGLELIST;
      std::vector<uint8_t> indices;
      // A triangle has three 2-byte indices and 2 bytes of flags, a line just two indices.
      // Dropping the flags leaves a dense list with a stride of 2: two triangles take 16 bytes and
      // keep 12.
      for (uint32_t i = 0; i < count; ++i) {
        const uint8_t* data = reader.Skip(hasFlags ? 8 : 4);
        indices.insert(indices.end(), data, data + (hasFlags ? 6 : 4));
      }
      BindStreams(vertices, vertices.offset);
      DrawIndexed(hasFlags ? D3DPT_TRIANGLELIST : D3DPT_LINELIST, count, {&indices, 0, 2}, 0);
      return true;
    }
  }

  for (uint32_t i = 0; i < count; ++i) switch (command.bCommand) {
      case D3DDP2OP_POINTS: {
        const auto record = reader.Take<D3DHAL_DP2POINTS>();
        BindStreams(vertices, vertices.offset);
        Draw(D3DPT_POINTLIST, record.wCount, from(record.wVStart));
        break;
      }
      case D3DDP2OP_SETSTREAMSOURCE: {
        const auto record = reader.Take<D3DHAL_DP2SETSTREAMSOURCE>();
        // This record has no offset, so the 0 also clears one that SETSTREAMSOURCE2 left.
        Set({Kind::Stream, record.dwStream, 0}, {record.dwVBHandle, record.dwStride, 0});
        break;
      }
      case D3DDP2OP_SETSTREAMSOURCE2: {
        const auto record = reader.Take<D3DHAL_DP2SETSTREAMSOURCE2>();
        Set({Kind::Stream, record.dwStream, 0}, {record.dwVBHandle, record.dwStride, record.dwOffset});
        break;
      }
      case D3DDP2OP_SETSTREAMSOURCEUM: {
        const auto record = reader.Take<D3DHAL_DP2SETSTREAMSOURCEUM>();
        // Buffer 0 makes Find turn to what comes with the call.
        Set({Kind::Stream, record.dwStream, 0}, {0, record.dwStride, 0});
        break;
      }
      case D3DDP2OP_SETINDICES: {
        const auto record = reader.Take<D3DHAL_DP2SETINDICES>();
        Set({Kind::Indices, 0, 0}, {record.dwVBHandle, record.dwStride, 0});
        break;
      }
      case D3DDP2OP_DRAWPRIMITIVE: {
        const auto record = reader.Take<D3DHAL_DP2DRAWPRIMITIVE>();
        // VStart counts vertices, so it goes into the numbering and the streams are bound without
        // an offset.
        BindStreams(vertices, 0);
        Draw(record.primType, record.PrimitiveCount, from(record.VStart));
        break;
      }
      case D3DDP2OP_DRAWPRIMITIVE2: {
        const auto record = reader.Take<D3DHAL_DP2DRAWPRIMITIVE2>();
        // FirstVertexOffset is in bytes, so it goes into the binding and the numbering starts at
        // 0.
        BindStreams(vertices, record.FirstVertexOffset);
        Draw(record.primType, record.PrimitiveCount, from(0));
        break;
      }
      case D3DDP2OP_CLIPPEDTRIANGLEFAN: {
        const auto record = reader.Take<D3DHAL_DP2CLIPPEDTRIANGLEFAN>();
        BindStreams(vertices, record.FirstVertexOffset);
        Draw(D3DPT_TRIANGLEFAN, record.PrimitiveCount, from(0));
        break;
      }
      case D3DDP2OP_DRAWINDEXEDPRIMITIVE: {
        const auto record = reader.Take<D3DHAL_DP2DRAWINDEXEDPRIMITIVE>();
        BindStreams(vertices, 0);
        Source indices = Find({Kind::Indices, 0, 0}, vertices, 0);
        // StartIndex counts indices and is made into bytes: 6 with a stride of 2 moves the source
        // by 12. The stride is known only after Find.
        indices.offset += record.StartIndex * indices.stride;
        DrawIndexed(record.primType, record.PrimitiveCount, indices, record.BaseVertexIndex);
        break;
      }
      case D3DDP2OP_DRAWINDEXEDPRIMITIVE2: {
        const auto record = reader.Take<D3DHAL_DP2DRAWINDEXEDPRIMITIVE2>();
        // Both offsets are in bytes already, so they go to BindStreams and Find as they are, and
        // no base is left to add.
        BindStreams(vertices, record.BaseVertexOffset);
        DrawIndexed(record.primType, record.PrimitiveCount,
                    Find({Kind::Indices, 0, 0}, vertices, record.StartIndexOffset), 0);
        break;
      }
      default: return false;
    }
  return count != 0;
}

}  // namespace plain
