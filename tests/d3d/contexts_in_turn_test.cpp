// Contexts take turns on one engine, and their buffers get other contents behind its back. Each says only what has
// changed for itself.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

// The picture is a grid of 8 by 8 cells of 8 pixels, and a cell's colour tells which contents a
// draw has read. The helpers write buffers or add bindings to a command list and note in the
// Program what they did, so the expected picture follows from the notes alone. The notes must keep
// step with the driver: commands are sent in the order they were built, and a buffer is refilled
// only after the draws that read it were sent. The later tests borrow the fixture for many small
// buffers and for shaders whose names are used again.
class Direct3dContextsInTurn : public Direct3d {
 protected:
  static constexpr uint32_t kCells = 8, kCell = 8, kSide = kCells * kCell, kAll = kCells * kCells;

  // Four corners for each cell, with the colour at some place behind them.
  struct Layout { DWORD format; uint32_t dwords, colour; };
  // In the second, the point size moves the colour from dword 4 to 5. The fourth equals the first,
  // but its buffer is created with isSystem. The fifth has the first's format with two spare
  // dwords at the end, so whoever compares formats alone would step by 20 bytes instead of 28.
  static constexpr Layout kLayouts[] = {{D3DFVF_XYZRHW | D3DFVF_DIFFUSE, 5, 4},
                                        {D3DFVF_XYZRHW | D3DFVF_PSIZE | D3DFVF_DIFFUSE, 6, 5},
                                        {D3DFVF_TLVERTEX, 8, 4},
                                        {D3DFVF_XYZRHW | D3DFVF_DIFFUSE, 5, 4},
                                        {D3DFVF_XYZRHW | D3DFVF_DIFFUSE, 7, 4}};  // nothing else differs
  static constexpr uint32_t kBuffers = std::size(kLayouts);

  // Each program has buffers of its own, so a refill by one must not show in what the other draws.
  struct Program {
    std::optional<host::D3dContext> context;
    std::shared_ptr<host::D3dBuffer> vertices[kBuffers], indices[2];
    // The colours last written to each vertex buffer. A draw takes its expected colour from here
    // when it is added, so later refills don't change what is expected of it.
    std::array<DWORD, kAll> colours[kBuffers];
    std::array<uint32_t, kAll> cells[2];  // that the indices lead to
    // The stream's offset is kept in whole cells, not in bytes or corners, so that it can be added
    // to a cell's number.
    uint32_t bound = 0, boundIndices = 0, skipped = 0;
  };

  // An application that wants its old contents to be gone gets other memory at once; else it waits.
  DWORD SomeLock() { return random() % 2 ? DWORD{DDLOCK_DISCARDCONTENTS} : 0; }

  // Writes the whole buffer anew and notes the colours. The four corners of a cell come in strip
  // order, left before right and upper before lower.
  void FillVertices(Program& program, uint32_t which) {
    const Layout& layout = kLayouts[which];
    std::vector<DWORD> data;
    for (uint32_t cell = 0; cell < kAll; ++cell) {
      const DWORD colour = program.colours[which][cell] = 0xFF000000 | random();
      for (uint32_t corner = 0; corner < 4; ++corner) {
        const size_t start = data.size();
        // Every dword starts as the bits of 1, which serves as the reciprocal w and the point
        // size. The lines below replace just the position and the colour.
        data.resize(start + layout.dwords, plain::AsBits(1));
        // Cell 9 is in column 1 and row 1, so its corner 0 lies at 8, 8 and its corner 3 at 16,
        // 16.
        data[start] = plain::AsBits((cell % kCells + corner % 2) * kCell);
        data[start + 1] = plain::AsBits((cell / kCells + corner / 2) * kCell);
        data[start + 2] = plain::AsBits(0.5f);
        data[start + layout.colour] = colour;
      }
    }
    ASSERT_TRUE(program.vertices[which]->Write(data.data(), data.size() * 4, 0, SomeLock()));
  }
  // Makes 64 entries of six indices, each leading to a random cell. Cells may come up twice or not
  // at all. A draw uses five of the six: the strip's first two triangles fill the cell, and the
  // third has no area because corner 2 comes again. The sixth leads to the opposite end of the
  // grid, for cell 10 to corner 215 in cell 53.
  void FillIndices(Program& program, uint32_t which) {
    std::vector<uint16_t> shorts;
    std::vector<uint32_t> longs;
    for (uint32_t& cell : program.cells[which]) {
      cell = random() % kAll;
      // Whoever reads one too many draws across the picture.
      for (const uint32_t corner :
           {4 * cell, 4 * cell + 1, 4 * cell + 2, 4 * cell + 3, 4 * cell + 2, 4 * kAll - 1 - 4 * cell}) {
        // The highest index is 255, so nothing is lost in 16 bits. Buffer 0 gets the short ones
        // and buffer 1 the long ones.
        shorts.push_back(corner);
        longs.push_back(corner);
      }
    }
    if (which) ASSERT_TRUE(program.indices[which]->Write(longs.data(), longs.size() * 4, 0, SomeLock()));
    else ASSERT_TRUE(program.indices[which]->Write(shorts.data(), shorts.size() * 2, 0, SomeLock()));
  }

  // Changes the note at once, although the driver learns of it only when the commands are sent.
  // Draws added to the same list afterwards must therefore count on the new binding.
  void Bind(Program& program, host::D3dCommands& commands) {
    program.bound = random() % kBuffers;
    program.skipped = random() % 3;
    const Layout& layout = kLayouts[program.bound];
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{layout.format});
    // The offset is in bytes: four corners of four bytes a dword make 16 for each dword of the
    // layout. Skipping two cells of the first layout gives 2 * 5 * 16 = 160 bytes, which is eight
    // corners of 20 bytes.
    commands.Add(D3DDP2OP_SETSTREAMSOURCE2,
                 D3DHAL_DP2SETSTREAMSOURCE2{0, program.vertices[program.bound]->Handle(),
                                            program.skipped * layout.dwords * 16, layout.dwords * 4});
  }
  void BindIndices(Program& program, host::D3dCommands& commands) {
    program.boundIndices = random() % 2;
    commands.Add(D3DDP2OP_SETINDICES,
                 D3DHAL_DP2SETINDICES{program.indices[program.boundIndices]->Handle(), program.boundIndices ? 4u : 2u});
  }

  // The same SEED gives the same run again, as long as the order of calls to random() stays as it
  // is.
  std::mt19937 random{1 + Given("SEED")};
};

TEST_F(Direct3dContextsInTurn, ShowWhatEachHasBound) {
  // Buffers of either kind in the board's memory, or the runtime's.
  struct Case {
    uint32_t chip, buffers;
  } const cases[] = {{0x0001, 0x101}, {0x0401, 0x101}, {0x0001, 0x001}, {0x0001, 0x000}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << "chip " << test.chip << ", buffers " << test.buffers);
    Start({.profile = host::PlainProfile(1, test.chip), .options = {{"DirectX.VertexBuffers", test.buffers}}});
    {
      const Surface target = Target(kSide, kSide);
      ASSERT_TRUE(target && target->Fill({0, 0, kSide, kSide}, 0) == DD_OK);
      // Holds one colour for each cell and starts as 0, like the filled target, so cells that
      // nobody has drawn are checked too.
      std::vector<uint32_t> expected(kAll);
      Program programs[2];
      for (Program& program : programs) {
        // Both contexts draw on the same target, and so they share one expected picture.
        program.context.emplace(*directDraw, *target);
        ASSERT_TRUE(program.context->IsOpen());
        for (uint32_t i = 0; i < kBuffers; ++i) {
          program.vertices[i] = directDraw->CreateBuffer({.bytes = kAll * kLayouts[i].dwords * 16, .isSystem = i == 3});
          ASSERT_TRUE(program.vertices[i]);
          FillVertices(program, i);
        }
        for (uint32_t i = 0; i < 2; ++i) {
          program.indices[i] = directDraw->CreateBuffer({.bytes = kAll * 6 * (i ? 4 : 2), .hasIndices = true});
          ASSERT_TRUE(program.indices[i]);
          FillIndices(program, i);
        }
        host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
        commands.Viewport(0, 0, kSide, kSide).Render(D3DRS_CULLMODE, D3DCULL_NONE);
        // The pixel takes colour and alpha straight from the vertex. Alpha matters as well, since
        // whole pixels are compared below.
        commands.Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
        commands.Stage(0, D3DTSS_ALPHAOP, D3DTOP_SELECTARG1).Stage(0, D3DTSS_ALPHAARG1, D3DTA_DIFFUSE);
        Bind(program, commands);
        BindIndices(program, commands);
        ASSERT_EQ(program.context->Send(commands), DD_OK);
      }
      // A turn sends only what has changed for this program. Whatever the other one has bound in
      // between has to be undone by the driver, or the draws read the wrong buffer.
      for (uint32_t step = 0; step < 600 && !HasFailure(); ++step) {
        SCOPED_TRACE(testing::Message() << "step " << step);
        Program& program = programs[random() % 2];
        host::D3dCommands commands;
        for (uint32_t draws = 1 + random() % 3; draws; --draws) {
          if (random() % 4 == 0) Bind(program, commands);
          if (random() % 6 == 0) BindIndices(program, commands);
          // Leaves out as many cells as the stream skips, or a plain draw would run past the
          // buffer's end. With two skipped, first is at most 61 and the cell at most 63.
          const uint32_t first = random() % (kAll - program.skipped);
          const bool isIndexed = random() % 2;
          uint32_t cell = first + program.skipped;
          if (isIndexed) {
            // Those that the stream doesn't have any more lead nowhere.
            cell = program.cells[program.boundIndices][first] + program.skipped;
            // Only the draw is dropped. Bindings added in this round stay in the list, as they are
            // noted already.
            if (cell >= kAll) continue;
            commands.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                         D3DHAL_DP2DRAWINDEXEDPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, 0, 4 * kAll, 6 * first, 3});
          } else {
            // The start is counted in corners from the stream's offset, so the skipped cells
            // aren't added here.
            commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 4 * first, 2});
          }
          expected[cell] = program.colours[program.bound][cell];
        }
        // The list is empty when all draws were dropped and nothing was bound anew.
        if (!commands.IsEmpty()) {
          ASSERT_EQ(program.context->Send(commands), DD_OK) << "at " << program.context->ErrorOffset();
        }
        // May hit the buffer that was just drawn from, perhaps before the engine has read it. The
        // draws already sent must still show the old colours, and later ones the new, without
        // another binding.
        if (random() % 3 == 0) FillVertices(program, random() % kBuffers);
        if (random() % 3 == 0) FillIndices(program, random() % 2);
        // The target is read in every 50th step only, so that draws and refills can pile up in
        // between.
        if (step % 50 != 49) continue;
        const std::vector<uint32_t> pixels = target->Read();
        uint32_t wrong = 0;
        // Pixel 593 is in row 9 and column 17, which is row 1 and column 2 of the grid, so it
        // belongs to cell 10.
        for (uint32_t i = 0; i < pixels.size(); ++i)
          wrong += pixels[i] != expected[i / kSide / kCell * kCells + i % kSide / kCell];
        EXPECT_EQ(wrong, 0u);
      }
    }
    End();
    if (HasFailure()) return;
  }
}

// One call draws from more buffers than books are kept of at a time. All get other contents as soon as it returns.
TEST_F(Direct3dContextsInTurn, ReadAnyNumberOfBuffers) {
  Start({.options = {{"DirectX.VertexBuffers", 0x101}}});
  {
    struct Corner { float x, y, z, w; DWORD colour; };
    const Surface target = Target(kSide, kSide);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, kSide, kSide)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kLayouts[0].format});
    std::vector<std::shared_ptr<host::D3dBuffer>> buffers;
    // Holds all pixels, not cells. The 64 quads cover the whole target, so it needn't be filled
    // first.
    std::vector<uint32_t> expected(kSide * kSide);
    for (uint32_t cell = 0; cell < kAll; ++cell) {
      Corner corners[4];
      const LONG x = cell % kCells * kCell, y = cell / kCells * kCell;
      const DWORD colour = 0xFF000000 | random();
      for (uint32_t i = 0; i < 4; ++i)
        corners[i] = {float(x + i % 2 * kCell), float(y + i / 2 * kCell), 0.5f, 1, colour};
      for (uint32_t i = 0; i < kCell * kCell; ++i) expected[(y + i / kCell) * kSide + x + i % kCell] = colour;
      buffers.push_back(directDraw->CreateBuffer({.bytes = sizeof(corners)}));
      ASSERT_TRUE(buffers.back() && buffers.back()->IsDrivers() && buffers.back()->Write(corners, sizeof(corners)));
      commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, buffers.back()->Handle(), sizeof(Corner)});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, 2});
    }
    ASSERT_EQ(context.Send(commands), DD_OK);
    // Corners of zeros have no area, so a cell whose buffer is read too late lacks its colour.
    const Corner nothing[4] = {};
    for (size_t i = buffers.size(); i--;) ASSERT_TRUE(buffers[i]->Write(nothing, sizeof(nothing)));
    EXPECT_TRUE(target->Read() == expected);
  }
}

// Names are given once more when what had them has gone, also while it was bound.
TEST_F(Direct3dContextsInTurn, KeepNothingOfDeletedShaders) {
  constexpr DWORD kName = 5, kInputs[] = {0x20000000, 0x40020000, 0xFFFFFFFF};  // a place
  constexpr DWORD kCode[] = {D3DVS_VERSION(1, 1), D3DSIO_MOV, 0xC00F0000, 0x90E40000, D3DSIO_END};
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Eight);
  uint32_t bytes = 0;
  for (DWORD name = kName; name < kName + 6; ++name) {
    ASSERT_EQ(context.Send(host::D3dCommands()
                               .Add(D3DDP2OP_CREATEVERTEXSHADER,
                                    D3DHAL_DP2CREATEVERTEXSHADER{name, sizeof kInputs, sizeof kCode}, kInputs, kCode)
                               .Add(D3DDP2OP_DELETEVERTEXSHADER, name)),
              DD_OK);
    // The first round may leave memory that is kept for later use. Only what is held after it
    // counts, and the five further names must add nothing to that.
    if (name == kName) bytes = session->books.Bytes(host::Lent::Memory);
  }
  EXPECT_EQ(session->books.Bytes(host::Lent::Memory), bytes);
}

// Creates one name four times for each kind of shader, with two contents by turns, and deletes it
// after each draw. If anything made for the former contents were still used, the wrong one of the
// two colours would show.
TEST_F(Direct3dContextsInTurn, DrawByTheLastOfEachName) {
  constexpr DWORD kName = 5, kWhole = 15 << D3DSP_WRITEMASK_SHIFT, kPlain = 0xE4 << D3DSP_SWIZZLE_SHIFT;
  const auto reg = [](DWORD file, DWORD number) { return 1u << 31 | file << D3DSP_REGTYPE_SHIFT | number; };
  enum { kDeclaration, kFunction, kPixelShader, kKinds };
  // Each shows one colour or the other.
  const auto make = [&](host::D3dCommands& commands, uint32_t kind, DWORD which) {
    if (kind == kDeclaration) {
      // The vertex carries both colours, at bytes 16 and 20, and the declaration chooses which of
      // them is read.
      const D3DVERTEXELEMENT9 elements[] = {
          {0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
          {0, uint16_t(16 + 4 * which), D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
      commands.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{kName, 2}, elements);
    } else if (kind == kFunction) {
      // Passes the position on as it is and takes the colour from constant 0 or 1, which hold the
      // same red and blue as the vertices.
      const DWORD code[] = {D3DVS_VERSION(1, 1), 31, 1u << 31 | D3DDECLUSAGE_POSITION, reg(D3DSPR_INPUT, 0) | kWhole,
                            D3DSIO_MOV, reg(D3DSPR_ATTROUT, 0) | kWhole, reg(D3DSPR_CONST, which) | kPlain,
                            D3DSIO_MOV, reg(D3DSPR_RASTOUT, 0) | kWhole, reg(D3DSPR_INPUT, 0) | kPlain, D3DSIO_END};
      commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{kName, sizeof(code)}, code);
    } else {
      const DWORD code[] = {D3DPS_VERSION(1, 1), D3DSIO_MOV, reg(D3DSPR_TEMP, 0) | kWhole,
                            reg(D3DSPR_CONST, which) | kPlain, D3DSIO_END};
      commands.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{kName, sizeof(code)}, code);
    }
  };
  constexpr DWORD kColours[] = {0xFFFF0000, 0xFF0000FF};
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  for (uint32_t kind = 0; kind < kKinds; ++kind) {
    SCOPED_TRACE(kind);
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, 8, 8)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
    const std::array<float, 8> constants = {1, 0, 0, 1, 0, 0, 1, 1};
    commands.VertexConstants(0, constants).PixelConstants(0, constants);
    // A vertex function gets positions that still go through the projection. The other two kinds
    // use corners that are in pixels already.
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                 D3DHAL_DP2VERTEXSHADER{kind == kFunction ? DWORD{D3DFVF_XYZ} : DWORD{D3DFVF_XYZRHW}});
    ASSERT_EQ(context.Send(commands), DD_OK);
    constexpr D3DHAL_DP2OPERATION kSet[] = {D3DDP2OP_SETVERTEXSHADERDECL, D3DDP2OP_SETVERTEXSHADERFUNC,
                                            D3DDP2OP_SETPIXELSHADER};
    constexpr D3DHAL_DP2OPERATION kDelete[] = {D3DDP2OP_DELETEVERTEXSHADERDECL, D3DDP2OP_DELETEVERTEXSHADERFUNC,
                                               D3DDP2OP_DELETEPIXELSHADER};
    struct { float x, y, z, w; DWORD colours[2]; } corners[3];
    const float size = kind == kFunction ? 4 : 40;  // before the projection, or behind it
    // One triangle covers the whole target. In pixels its long side runs where x + y is 39, while
    // the target's far corner has 16. Before the projection the sum is 3, and the far corner has
    // 2.
    for (uint32_t i = 0; i < 3; ++i)
      corners[i] = {i == 1 ? size : -1, i == 2 ? size : -1, 0.5f, 1, {kColours[0], kColours[1]}};
    const host::D3dVertices vertices = {.data = corners, .bytes = sizeof(corners), .count = 3};
    for (const DWORD which : {0, 1, 0, 1}) {
      host::D3dCommands set, shader, draw;
      set.Add(kSet[kind], kName);
      make(shader, kind, which);
      draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
      draw.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
      // Every second one is named before it's there, which may be refused.
      if (which) context.Send(set.Append(draw), vertices);
      ASSERT_EQ(context.Send(shader.Append(set).Append(draw), vertices), DD_OK);
      // Pixel 27 is in row 3 and column 3, well inside the triangle.
      EXPECT_EQ(target->Read()[27] & 0xFFFFFF, kColours[which] & 0xFFFFFF);
      ASSERT_EQ(context.Send(host::D3dCommands().Add(kDelete[kind], kName)), DD_OK);
    }
    // The stream was the last call's, although others lie in the same place now.
    context.Send(host::D3dCommands()
                     .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW})
                     .Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{0}));
    // Green is neither of the two colours, so a single pixel drawn from the old stream would be
    // seen.
    EXPECT_EQ(target->Fill({0, 0, 8, 8}, 0xFF00FF00), DD_OK);
    context.Send(host::D3dCommands().Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1}),
                 {.data = corners, .bytes = sizeof(corners), .count = 3});
    EXPECT_EQ(target->Read(), std::vector<uint32_t>(64, 0xFF00FF00));
  }
}

}  // namespace
