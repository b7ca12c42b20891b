// Vertex constants come in runs that overlap, out of memory that the program soon uses for others.
#include <random>

#include "tests/d3d/application.h"
#include "tests/random.h"

namespace {

using namespace drawn;

class Direct3dConstants : public Direct3d {};

// Two contexts take turns at random on one board, and an array for each keeps what its program set
// last. After a draw the board's constants must equal the array of the context that drew, so
// values left by the other one count as errors.
TEST_F(Direct3dConstants, HaveTheirLastValuesWhenADrawNeedsThem) {
  constexpr uint32_t kConstants = 256;
  constexpr DWORD kShader = 1;
  using Vector = std::array<float, 4>;
  const float triangle[3][3] = {{0, 0, 0}, {1, 0, 0}, {0, 1, 0}};
  Start();
  const Surface target = Target(32, 32);
  ASSERT_TRUE(target);
  struct Program {
    std::optional<host::D3dContext> context;
    std::array<Vector, kConstants> values = {};  // also of those that it never sets, whatever the other one does
  } programs[2];
  const DWORD code[] = {D3DVS_VERSION(1, 1), 31,         0x80000000, 0x900F0000,
                        D3DSIO_MOV,          0xC00F0000, 0x90E40000, D3DSIO_END};
  for (Program& program : programs) {
    program.context.emplace(*directDraw, *target);
    host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
    commands.Viewport(0, 0, 32, 32);
    commands.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{kShader, sizeof(code)}, code);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ});
    commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{kShader});
    ASSERT_EQ(program.context->Send(commands), DD_OK);
  }

  std::mt19937 random(1 + Given("SEED"));
  for (uint32_t step = 0; step < 60; ++step) {
    Program& program = programs[random() % 2];
    host::D3dCommands commands;
    // One to five runs go into the same commands. Where they overlap the later one holds, and the
    // array is filled in the same order.
    for (uint32_t runs = 1 + random() % 5; runs; --runs) {
      // A run may start as far as 299, past the last constant. Three in four are short, up to 8
      // vectors, and the others have up to 90.
      const uint32_t first = random() % 300, count = 1 + random() % (random() % 4 ? 8 : 90);
      std::vector<float> floats(4 * count);
      // Whole numbers below 1000 are exact as floats, so the board's values can be compared for
      // equality.
      for (float& value : floats) value = static_cast<float>(random() % 1000);
      commands.VertexConstants(first, floats);
      // A start past the end counts as 255: a run of 5 from 280 sets only constant 255, with its
      // first vector. A run of 10 from 250 sets 250 to 255, and its last four vectors are dropped.
      const uint32_t start = std::min(first, kConstants - 1);
      for (uint32_t i = 0; i < count && start + i < kConstants; ++i)
        program.values[start + i] = {floats[4 * i], floats[4 * i + 1], floats[4 * i + 2], floats[4 * i + 3]};
    }
    const bool draws = random() % 3;
    if (draws) {
      commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(triangle[0])});
      commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    }
    ASSERT_EQ(program.context->Send(commands, {.data = triangle, .bytes = sizeof(triangle), .count = 3}), DD_OK);
    // Without a draw the board needn't have the new values yet. They stay in the array, so the
    // context's next draw is held to them too.
    if (!draws) continue;
    const host::BoardState state = session->board.State();
    // All 256 are compared, not just those of this step, as the other context may have changed any
    // of them since.
    for (uint32_t i = 0; i < kConstants; ++i) {
      ASSERT_EQ(state.constants[i], program.values[i]) << "constant " << i << " at step " << step;
    }
  }
}

// The factor of texture stages may be all that changes from draw to draw.
TEST_F(Direct3dConstants, ColourTextureStages) {
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target);
  host::D3dCommands commands = plain::InitialStates(host::Runtime::Nine);
  // The stage takes its first argument alone, and that is the factor, so each pixel shows the
  // factor itself.
  commands.Viewport(0, 0, 8, 8)
      .Render(D3DRS_CULLMODE, D3DCULL_NONE)
      .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
      .Stage(0, D3DTSS_COLORARG1, D3DTA_TFACTOR)
      .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZRHW});
  // The two legs are 20 long, and 8 + 8 is less than 20, so the triangle covers the whole target.
  const float triangle[3][4] = {{0, 0, 0.5f, 1}, {20, 0, 0.5f, 1}, {0, 20, 0.5f, 1}};
  for (const uint32_t factor : {0xFF0000FFu, 0xFF00FF00u, 0xFFFF0000u}) {
    commands.Render(D3DRS_TEXTUREFACTOR, factor);
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(triangle[0])});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    ASSERT_EQ(context.Send(commands, {.data = triangle, .bytes = sizeof(triangle), .count = 3}), DD_OK);
    // Index 27 is row 3, column 3 of 8. The top byte is left out of the comparison.
    EXPECT_EQ(target->Read()[27] & 0xFFFFFF, factor & 0xFFFFFF);
    // Later rounds start from empty commands and send only the factor and the draw, so the factor
    // has to take effect with no other state changed.
    commands = {};
  }
}

// With the newest runtime a shader's own constants hold for its draws alone, whatever the application sets.
TEST_F(Direct3dConstants, ThatShadersDefineAreTheirOwn) {
  Start();
  {
    const Surface target = Target(8, 8);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
    states.Viewport(0, 0, 8, 8)
        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
    // Both hand on constant 0 as the colour. The second one defines it: green.
    constexpr DWORD kOne = 0x3F800000;
    const std::vector<DWORD> start = {D3DVS_VERSION(1, 1), 31, 0x80000000, 0x900F0000},
                             define = {D3DSIO_DEF, 0xA00F0000, 0, kOne, 0, kOne},
                             rest = {D3DSIO_MOV, 0xD00F0000, 0xA0E40000, D3DSIO_MOV,
                                     0xC00F0000, 0x90E40000, D3DSIO_END};
    for (const DWORD shader : {1, 3}) {
      std::vector<DWORD> code = start;
      // The definition has to stand between the declaration and the first instruction that uses
      // it.
      if (shader == 3) code.insert(code.end(), define.begin(), define.end());
      code.insert(code.end(), rest.begin(), rest.end());
      // The size is in bytes: 11 tokens make 44 for the first shader, and 17 make 68 for the
      // second.
      states.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{shader, DWORD(4 * code.size())},
                 code);
    }
    states.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ});
    ASSERT_EQ(context.Send(states), DD_OK);
    // The long side runs through (1, -1), so this one triangle covers all of the view from -1 to
    // 1.
    const float corners[3][3] = {{-1, 1, 0.5f}, {3, 1, 0.5f}, {-1, -3, 0.5f}};
    DWORD blue = 0;
    // The draws show 0, green, 51, green, green and 153. The first is black, as nothing has set
    // the constant yet.
    for (const DWORD shader : {1, 3, 1, 3, 3, 1}) {
      host::D3dCommands draw;
      draw.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{shader});
      // The application sets constant 0 while the shader with its own definition is chosen. That
      // draw must stay green, yet the value has to be kept for the next draw with shader 1.
      if (shader == 3) draw.VertexConstants(0, std::array<float, 4>{0, 0, float(blue += 51) / 255, 1});
      draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])})
          .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
      ASSERT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
      EXPECT_EQ(target->Read()[9] & 0xFFFFFF, shader == 3 ? 0x00FF00 : blue);
    }
  }
}

// With older ones what was set last holds, whoever it was: the shader, or the application.
TEST_F(Direct3dConstants, ThatOldShadersDefineBecomeTheApplications) {
  constexpr DWORD kPlaces[] = {0x20000000, 0x40020000, 0xFFFFFFFF}, kOne = 0x3F800000;
  constexpr DWORD kGreen = 0x00FF00;
  for (const bool isPixelShader : {false, true}) {
    SCOPED_TRACE(isPixelShader);
    Start();
    {
      const Surface target = Target(8, 8);
      ASSERT_TRUE(target);
      host::D3dContext context(*directDraw, *target, nullptr, host::Runtime::Eight);
      host::D3dCommands states = plain::InitialStates(host::Runtime::Eight);
      states.Viewport(0, 0, 8, 8)
          .Render(D3DRS_CULLMODE, D3DCULL_NONE)
          .Render(D3DRS_LIGHTING, 0)
          .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
          .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE);
      // Both hand on constant 2 as the colour. The second one defines it.
      for (const DWORD shader : {1, 3}) {
        std::vector<DWORD> code = {isPixelShader ? D3DPS_VERSION(1, 1) : D3DVS_VERSION(1, 1)};
        if (shader == 3) code.insert(code.end(), {D3DSIO_DEF, 0xA00F0002, 0, kOne, 0, kOne});
        code.insert(code.end(), {D3DSIO_MOV, isPixelShader ? 0x800F0000 : 0xD00F0000, 0xA0E40002});
        // Only a vertex shader has to hand on the position as well.
        if (!isPixelShader) code.insert(code.end(), {D3DSIO_MOV, 0xC00F0000, 0x90E40000});
        code.push_back(D3DSIO_END);
        const DWORD bytes = 4 * code.size();
        if (isPixelShader) states.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{shader, bytes}, code);
        else
          states.Add(D3DDP2OP_CREATEVERTEXSHADER, D3DHAL_DP2CREATEVERTEXSHADER{shader, sizeof(kPlaces), bytes}, kPlaces,
                     code);
      }
      // Pixel shaders run behind fixed vertex processing, so a vertex format is chosen once here.
      // In the other round the steps below choose the vertex shader.
      if (isPixelShader) states.Add(D3DDP2OP_SETVERTEXSHADER, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ});
      ASSERT_EQ(context.Send(states), DD_OK);
      const float corners[3][3] = {{-1, 1, 0.5f}, {3, 1, 0.5f}, {-1, -3, 0.5f}};
      // Shader 3 writes green when it is chosen, and shader 1 then still shows green. A blue of
      // 102 set after choosing shader 3 replaces its definition and lasts into the next draw with
      // shader 1. Choosing shader 3 again brings green back.
      struct Step { DWORD shader, set, shown;  // set: a blue, after the shader
      } const steps[] = {{1, 51, 51}, {3, 0, kGreen}, {1, 0, kGreen}, {3, 102, 102}, {1, 0, 102}, {3, 0, kGreen}};
      for (const auto& [shader, set, shown] : steps) {
        SCOPED_TRACE(testing::Message() << "shader " << shader << ", set " << set);
        host::D3dCommands draw;
        draw.Add(isPixelShader ? D3DDP2OP_SETPIXELSHADER : D3DDP2OP_SETVERTEXSHADER, shader);
        const std::array<float, 4> blue = {0, 0, set / 255.0f, 1};
        // A set of 0 means that the application sets nothing. The constant has to follow the
        // choice of the shader, or the definition would replace it.
        if (set) isPixelShader ? draw.PixelConstants(2, blue) : draw.VertexConstants(2, blue);
        draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])})
            .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
        ASSERT_EQ(context.Send(draw, {.data = corners, .bytes = sizeof(corners), .count = 3}), DD_OK);
        EXPECT_EQ(target->Read()[9] & 0xFFFFFF, shown);
      }
    }
    // The context and the target are gone by now, as the inner block ends before the session does.
    End();
  }
}

}  // namespace
