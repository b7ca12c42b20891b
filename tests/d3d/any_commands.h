// Streams of Direct3D commands as a runtime would send them, and what becomes of them when somebody writes into them.
#pragma once

#include <array>
#include <cstring>
#include <random>
#include <span>
#include <vector>

#include "host/engine/d3d_commands.h"

namespace drawn {

// A base for tests that throw commands at a driver. Legal builds a well-formed stream with small
// random contents, and Spoil then damages its bytes. Names that exist come from the deriving
// class.
class AnyCommands {
 protected:
  // Gives 0 to limit - 1. A limit of 0 would divide by zero, so callers keep empty containers away
  // from it.
  uint32_t Below(uint32_t limit) { return random() % limit; }
  DWORD Odd() {
    // Values at the edges of 16 and 32 bits and of the sign, and the bit patterns of a float NaN
    // and infinity.
    constexpr DWORD kOdd[] = {0,          1,          0x7FFF,     0xFFFF,     0x10000,    0x7FFFFFFF,
                              0x80000000, 0x80000001, 0xFFFFFFFE, 0xFFFFFFFF, 0x7FC00000, 0x7F800000};
    // Two in three come from the table, one in six is any number, and one in six lies below 300,
    // where many states and sizes are.
    return Below(3) ? kOdd[Below(std::size(kOdd))] : Below(2) ? random() : Below(300);
  }
  // The corners are drawn independently, so a rectangle may be empty or turned around, such as one
  // from 39 to 5.
  RECTL Place() { return {LONG(Below(40)), LONG(Below(40)), LONG(Below(80)), LONG(Below(80))}; }
  // Needs at least one entry in names.
  DWORD Name() { return names[Below(names.size())]; }

  // Something of each command, as a runtime would send it.
  host::D3dCommands Legal() {
    host::D3dCommands commands;
    const float matrix[] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};
    // One to six commands. A break leaves the switch alone, so the loop goes on with the next
    // pick.
    for (uint32_t i = 1 + Below(6); i; --i) switch (Below(34)) {
        case 0: commands.Render(Below(210), Below(12)); break;
        case 1: commands.Stage(Below(8), Below(29), Below(5)); break;
        case 2: commands.Stage(Below(4), D3DTSS_TEXTUREMAP, Name()); break;
        case 3: commands.Viewport(Below(10), Below(10), 50, 50); break;
        case 4: commands.Scissor(Place()); break;
        case 5: commands.Material({}); break;
        case 6:
          commands.Light(Below(20), {1 + Below(3), {1, 1, 1, 1}, {}, {}, {}, {0, 0, 1}, 10, 1, 1, 0, 0, 0.5f, 1})
              .LightOn(Below(20), Below(2));
          break;
        case 7: commands.Add(D3DDP2OP_SETTRANSFORM, DWORD{1 + Below(300)}, matrix); break;
        case 8: commands.Add(D3DDP2OP_MULTIPLYTRANSFORM, DWORD{1 + Below(300)}, matrix); break;
        case 9: commands.ClipPlane(Below(6), 0, 0, 1, 0); break;
        // One to four registers of four floats each, cut from the identity matrix.
        case 10: commands.VertexConstants(Below(250), std::span(matrix, 4 * (1 + Below(4)))); break;
        case 11: commands.PixelConstants(Below(8), std::span(matrix, 4)); break;
        case 12: commands.StateBlock(Below(6), 1 + Below(4), 1 + Below(3)); break;
        case 13: {
          const RECTL parts[] = {Place(), Place()};
          // None, one or both of the rectangles are passed, so clearing without a list is tried as
          // well.
          commands.Clear(1 + Below(15), random(), 0.5f, 1, std::span(parts, Below(3)));
          break;
        }
        case 14:
          commands.Add(D3DDP2OP_TEXBLT,
                       D3DHAL_DP2TEXBLT{Name(), Name(), {LONG(Below(20)), LONG(Below(20))}, Place(), 0});
          break;
        case 15:
          commands.Add(D3DDP2OP_BLT, D3DHAL_DP2BLT{Name(), Place(), Below(3), Name(), Place(), Below(3), 0});
          break;
        case 16: commands.Add(D3DDP2OP_COLORFILL, D3DHAL_DP2COLORFILL{Name(), Place(), DWORD(random())}); break;
        case 17:
          commands.Add(D3DDP2OP_VOLUMEBLT,
                       D3DHAL_DP2VOLUMEBLT{Name(), Name(), Below(4), Below(4), Below(4), {0, 0, 8, 8, 0, 4}, 0});
          break;
        case 18:
          commands.Add(D3DDP2OP_BUFFERBLT, D3DHAL_DP2BUFFERBLT{Name(), Name(), Below(100), {Below(100), 200}, 0});
          break;
        case 19:
          // Half the time the depth buffer's name is 0, which sets a target without depths.
          commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{Name(), Below(2) ? Name() : 0});
          break;
        case 20:
          commands.Add(D3DDP2OP_SETSTREAMSOURCE2,
                       D3DHAL_DP2SETSTREAMSOURCE2{Below(8), Name(), Below(64), 4 * Below(20)});
          break;
        // Two or four bytes for an index.
        case 21: commands.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{Name(), 2 + 2 * Below(2)}); break;
        case 22:
          commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                       D3DHAL_DP2VERTEXSHADER{Below(2) ? D3DFVF_XYZ | D3DFVF_DIFFUSE : D3DFVF_TLVERTEX});
          break;
        case 23: commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{1 + Below(6), Below(4), Below(5)}); break;
        case 24:
          commands.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                       D3DHAL_DP2DRAWINDEXEDPRIMITIVE{1 + Below(6), int32_t(Below(4)), 0, 10, Below(4), Below(5)});
          break;
        case 25: commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{Below(2), 4 * Below(12)}); break;
        case 26: {
          const DWORD code[] = {D3DVS_VERSION(1, 1), 1, 0xC00F0000, 0x90E40000, 0xFFFF};  // mov oPos, v0
          const D3DVERTEXELEMENT9 element = {0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0};
          // Handles 1, 3 and 5. Bit 0 is reserved in vertex formats, so an odd number can't be
          // mistaken for one. The declaration and the code made here share the handle.
          const DWORD handle = 1 + 2 * Below(3);
          commands.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{handle, 1}, element);
          commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{handle, sizeof(code)}, code);
          break;
        }
        case 27: {
          const DWORD code[] = {D3DPS_VERSION(1, 1), 1, 0x800F0000, 0x90E40000, 0xFFFF};  // mov r0, v0
          commands.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{1 + Below(3), sizeof(code)}, code);
          break;
        }
        case 28: {
          const auto operation = D3DHAL_DP2OPERATION(Below(2) ? D3DDP2OP_SETPIXELSHADER : D3DDP2OP_DELETEPIXELSHADER);
          commands.Add(operation, D3DHAL_DP2PIXELSHADER{Below(4)});
          break;
        }
        case 29: {
          // Setting and deleting draw on the same three handles as creating does, so a stream may
          // name a shader that isn't there, or delete the one in use.
          constexpr D3DHAL_DP2OPERATION kShaders[] = {D3DDP2OP_SETVERTEXSHADERFUNC, D3DDP2OP_DELETEVERTEXSHADERFUNC,
                                                      D3DDP2OP_DELETEVERTEXSHADERDECL};
          commands.Add(kShaders[Below(3)], D3DHAL_DP2VERTEXSHADER{1 + 2 * Below(3)});
          break;
        }
        case 30: {
          const DWORD inputs[] = {0x20000000, 0x40020000, 0xFFFFFFFF},
                      code[] = {D3DVS_VERSION(1, 1), 1, 0xC00F0000, 0x90E40000, 0xFFFF};
          // The handle to set is drawn anew, so in two of three cases it differs from the one just
          // created.
          commands.Add(D3DDP2OP_CREATEVERTEXSHADER,
                       D3DHAL_DP2CREATEVERTEXSHADER{1 + 2 * Below(3), sizeof(inputs), sizeof(code)}, inputs, code);
          commands.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{1 + 2 * Below(3)});
          break;
        }
        case 31:
          // The vertices stand in the command itself. 32 floats are 128 bytes, enough for a fan of
          // two triangles, which has four vertices of up to 32 bytes.
          commands.Command(D3DDP2OP_TRIANGLEFAN_IMM, 1 + Below(2), DWORD{Below(8)}, std::vector<float>(32, 20));
          break;
        case 32: commands.Command(D3DDP2OP_LINELIST_IMM, 1 + Below(2), std::vector<float>(32, 20)); break;
        case 33: {
          constexpr D3DHAL_DP2OPERATION kQueries[] = {D3DDP2OP_CREATEQUERY, D3DDP2OP_ISSUEQUERY,
                                                      D3DDP2OP_RESPONSEQUERY};
          // The three query commands get the same two words, whatever each of them reads from
          // these.
          commands.Add(kQueries[Below(3)], std::array<DWORD, 2>{Below(4), Below(12)});
          break;
        }
      }
    return commands;
  }
  // Does one or two damages: a random byte, a cut at any length including 0, or, three times in
  // five, an odd value in place of an aligned word. The emptiness test guards Below after a cut to
  // nothing.
  void Spoil(std::vector<uint8_t>& bytes) {
    for (uint32_t i = 1 + Below(2); i && !bytes.empty(); --i) switch (Below(5)) {
        case 0: bytes[Below(bytes.size())] = random(); break;
        case 1: bytes.resize(Below(bytes.size() + 1)); break;
        default: {
          // Rounded down to a multiple of 4. In 10 bytes the offset may be 8, where a word no
          // longer fits, and then nothing is written.
          const size_t at = Below(bytes.size()) & ~3u;
          const DWORD value = Odd();
          if (at + 4 <= bytes.size()) std::memcpy(&bytes[at], &value, 4);
        }
      }
  }

  // The deriving class has to fill it before Legal is called, because Name picks from it without
  // looking whether it is empty.
  std::vector<DWORD> names;  // of surfaces and buffers
  // The one source of chance here, so a test that seeds it can repeat its stream.
  std::mt19937 random;
};

}  // namespace drawn
