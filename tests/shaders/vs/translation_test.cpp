// Statements whose operands, registers or write masks the engine can't take as they stand.
#include <cmath>

#include "tests/shaders/vs/shader_run.h"

namespace {

using namespace vs_test;

constexpr Vector V1 = {1, 2, 3, 4}, V2 = {0.5f, -1, 2, 3}, V3 = {-2, 5, 0.25f, 8};

// The content of constant n, which tells in a result which register was read: C(7) is 7, 14, 1,
// -93. As z is 1 everywhere, it can't tell them apart.
Vector C(uint32_t n) { return {n + 0.0f, n * 2.0f, 1, n - 100.0f}; }
float Dot4(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2] + a[3] * b[3]; }
float Dot3(const Vector& a, const Vector& b) { return a[0] * b[0] + a[1] * b[1] + a[2] * b[2]; }
Vector Times(const Vector& a, const Vector& b) { return {a[0] * b[0], a[1] * b[1], a[2] * b[2], a[3] * b[3]}; }
Vector Plus(const Vector& a, const Vector& b) { return {a[0] + b[0], a[1] + b[1], a[2] + b[2], a[3] + b[3]}; }

// Lines may use several statements; the expected vector covers all four components, with zeros
// where r0 isn't written.
struct Case {
  std::vector<std::string_view> lines;  // r1, r2 and r3 hold v1, v2 and v3; r0, which starts at zero, takes the result
  Vector result;
};

// Wraps each case in the same frame and runs it with and without the optimiser, on top of the
// given flags. Both programs must give the same oD0 for each vertex.
void Expect(Layout layout, const std::vector<Case>& cases, uint32_t flags = 0) {
  for (const Case& row : cases) {
    // v4 is zero, so components of r0 that a case leaves alone compare as 0 and none is read
    // before it is written. The position is written here, as a stream without it would be refused.
    std::vector<std::string_view> lines = {"vs.1.1",     "mov r1, v1", "mov r2, v2",
                                           "mov r3, v3", "mov r0, v4", "mov oPos, v4"};
    lines.insert(lines.end(), row.lines.begin(), row.lines.end());
    lines.push_back("mov oD0, r0");
    for (uint32_t optimise : {0u, uint32_t{kCompileOptimise}}) {
      SCOPED_TRACE(std::string(row.lines.back()) + (optimise ? ", optimised" : ""));
      Engine engine;
      // Fills the shader's constants only; those that Engine sets from 352 on must survive, as
      // compiled programs may use them.
      for (uint32_t n = 0; n < 256; ++n) engine.constants[n] = C(n);
      // v5 repeats V2, so a case can take the second vector straight from an input as well as from
      // r2.
      for (auto& vertex : engine.vertices) vertex.inputs = {Vector{}, V1, V2, V3, Vector{}, V2};
      engine.Run(Shader(layout, AssembleLines(lines), {flags | optimise, 4}));
      // Output 1 is oD0. The comparison allows a few units in the last place, because powers and
      // reciprocals needn't be exact.
      for (const auto& vertex : engine.vertices)
        for (uint32_t i = 0; i < 4; ++i) EXPECT_FLOAT_EQ(vertex.outputs[1][i], row.result[i]) << "component " << i;
    }
  }
}

// Matrix rows are chosen by component, not by how many are written: m4x3 with mask xz uses c4 and
// c6 and skips c5. For lit, r1 gives 1, its x, then y to the power w, 2^4 = 16, and 1. In the last
// row -1 >= -3 holds in w alone.
const std::vector<Case> kBothLayouts = {
    {{"m4x3 r0.xz, r1, c4"}, {Dot4(V1, C(4)), 0, Dot4(V1, C(6)), 0}},
    {{"m4x4 r0, v1, c126"}, {Dot4(V1, C(126)), Dot4(V1, C(127)), Dot4(V1, C(128)), Dot4(V1, C(129))}},
    {{"m3x3 r0.xyz, c20, c20"}, {Dot3(C(20), C(20)), Dot3(C(20), C(21)), Dot3(C(20), C(22)), 0}},
    {{"m3x2 r0.xy, v1, v1"}, {Dot3(V1, V1), Dot3(V1, V2), 0, 0}},
    {{"mad r0, r1, r2.yzxw, r3.zxyw"}, Plus(Times(V1, {-1, 2, 0.5f, 3}), {0.25f, -2, 5, 8})},
    {{"mad r0, r1.x, r2.y, -r3.z"}, {-1.25f, -1.25f, -1.25f, -1.25f}},
    {{"dst r0, -r1, r2"}, {1, 2, -3, 3}},
    {{"dst r0, r1, -v5.wzyx"}, {1, -4, 3, -0.5f}},
    {{"lit r0, r1"}, {1, 1, 16, 1}},
    {{"rcp r0.yw, r1.y"}, {0, 0.5f, 0, 0.5f}},
    {{"mul r0, c200, c200"}, Times(C(200), C(200))},
    {{"mov a0.x, r1.y", "mov r0, c[a0.x + 5]"}, C(7)},
    {{"sge r0, -r1.xyzx, -r2"}, {0, 0, 0, 1}},
};

}  // namespace

TEST(VertexTranslation, OfBothLayouts) {
  Expect(Layout::kDirectX8, kBothLayouts);
  Expect(Layout::kDirectX9, kBothLayouts);
}

// The second load of a0 goes through the first: 1 + 130 reads c131, whose x is 131, and 131 + 2
// gives C(133). Here exp is the full power in each written component, sqrt(2) for 0.5, while expp
// gives 2^0 = 1, the fraction 0.5, the power and 1.
TEST(VertexTranslation, OfStreamsWithDeclarations) {
  Expect(Layout::kDirectX9,
         {
             {{"mov a0.x, r1.y", "mov r0, c[a0.x + 130]"}, C(132)},
             {{"mov a0.x, r1.y", "m4x4 r0, r1, c[a0.x + 126]"},
              {Dot4(V1, C(128)), Dot4(V1, C(129)), Dot4(V1, C(130)), Dot4(V1, C(131))}},
             {{"mov a0.x, r1.x", "mov a0.x, c[a0.x + 130].x", "mov r0, c[a0.x + 2]"}, C(133)},
             {{"exp r0, r2.x"}, {std::sqrt(2.0f), std::sqrt(2.0f), std::sqrt(2.0f), std::sqrt(2.0f)}},
             {{"exp r0.x, -r3.y"}, {1 / 32.0f, 0, 0, 0}},
             {{"log r0.xz, r3.z"}, {-2, 0, -2, 0}},
             {{"expp r0, r2.x"}, {1, 0.5f, std::sqrt(2.0f), 1}},
         });
}

// In this layout exp gives the four partial results that expp gives in the other. For mclamp the
// upper bound wins when the bounds cross: 1 with bounds 0.5 and -2 becomes -2. The mindex cases
// never load a0 themselves; r1.z is 3, so an offset of 130 reads C(133).
TEST(VertexTranslation, OfStreamsWithMacros) {
  Expect(Layout::kDirectX8,
         {
             {{"add r0, c1, c2"}, Plus(C(1), C(2))},
             {{"mad r0, -c1.yzxw, c2, c3"}, Plus(Times({-2, -1, -1, 99}, C(2)), C(3))},
             {{"mad r0, r1.x, c2.y, c3.z"}, {5, 5, 5, 5}},
             {{"mad r0, v1, v2, v3"}, Plus(Times(V1, V2), V3)},
             {{"m4x4 r0, c0, c0"}, {Dot4(C(0), C(0)), Dot4(C(0), C(1)), Dot4(C(0), C(2)), Dot4(C(0), C(3))}},
             {{"exp r0, r2.x"}, {1, 0.5f, std::sqrt(2.0f), 1}},
             {{"mpow r0.xyw, r1, r2"}, {8, 8, 0, 8}},
             {{"mlog r0, r3.z"}, {-2, -2, -2, -2}},
             {{"mexp r0.z, r3.y"}, {0, 0, 32, 0}},
             {{"mclamp r0, r3, c1, c2"}, {1, 4, 1, -98}},
             {{"mclamp r0, r1, r2, r3"}, {-2, 2, 0.25f, 4}},
             {{"mcross r0, v1, -r2"}, {-7, 0.5f, 2, 1}},
             {{"mround r0, c1, c2.z"}, {2, 3, 2, -98}},
             {{"mfloor r0, -r3"}, {2, -5, -1, -8}},
             {{"mfrac r0, r3"}, {0, 0, 0.25f, 0}},
             // y, -x, 1, -1
             {{"mov r0, r1", "mswizzle r0, r0, #80805401"}, {2, -1, 1, -1}},
             {{"mswizzle r0, -r1, #80805401"}, {-2, 1, 1, -1}},
             {{"mdp3 r0, c1, c2"}, {Dot3(C(1), C(2)), Dot3(C(1), C(2)), Dot3(C(1), C(2)), Dot3(C(1), C(2))}},
             {{"mwrmask r0, r1"}, {}},
             {{"mindex r0, r1.z, c[a0.x + 4], c64"}, C(7)},
             {{"mindex r0, r1.z, c[a0.x + 130], c64"}, C(133)},  // c64.y is 128
             {{"mindex r0, c3.x, c[a0.x + 130], c64"}, C(133)},
         });
}

// Four registers by an index of steps of c1.x, the last of them beyond c127.
TEST(VertexTranslation, IndexesRows) {
  // v1.z is 3, so the first statement starts at c125 and the second at c129. The second overwrites
  // r0 to r3, which is why the first and last row of the first go to oD0 and oT0 before it.
  const Tokens tokens =
      Assemble("vs.1.1", "mov oPos, v4", "mindex #8C0F0000, v1.z, c[a0.x + 122], c1", "mov oD0, r0", "mov oT0, r3",
               "mindex #8C0F0000, v1.z, c[a0.x + 126], c1", "mov oD1, r1", "mov oT1, r2", "mov oT2, r3");
  Engine engine;
  for (uint32_t n = 0; n < 256; ++n) engine.constants[n] = C(n);
  for (auto& vertex : engine.vertices) vertex.inputs[1] = V1;
  engine.Run(Shader(Layout::kDirectX8, tokens));
  const auto& outputs = engine.vertices[2].outputs;
  // Rows r0 and r3 of the first statement, then r1 to r3 of the second; outputs 3, 4 and 5 are
  // oT0, oT1 and oT2.
  EXPECT_EQ(outputs[1], C(125));
  EXPECT_EQ(outputs[3], C(128));
  EXPECT_EQ(outputs[2], C(130));
  EXPECT_EQ(outputs[4], C(131));
  EXPECT_EQ(outputs[5], C(132));
}

// Registers that a statement reaches by counting on.
TEST(VertexTranslation, RefusesRowsThatDontExist) {
  // m4x4 from c252 ends at c255, the last constant; from c253 it would need c256. With mask x just
  // the first row is read, so c255 can stand alone. Inputs end at v15 and temporaries at r11 in
  // the same way.
  const struct {
    std::string_view line;
    bool fine;
  } kCases[] = {
      {"m4x4 r0, r1, c252", true}, {"m4x4 r0, r1, c253", false}, {"m4x4 r0.x, r1, c255", true},
      {"m3x3 r0, c0, v13", true},  {"m4x4 r0, c0, v13", false},  {"m3x2 r0, c0, r11", false},
  };
  for (const auto& row : kCases) {
    // r1 and r11 are written first, so a refusal can't come from reading them too early.
    const Tokens tokens = Assemble("vs.1.1", "mov oPos, v0", "mov r1, v0", "mov r11, v0", row.line);
    for (Layout layout : {Layout::kDirectX8, Layout::kDirectX9})
      EXPECT_EQ(Shader(layout, tokens).Get() != nullptr, row.fine) << row.line;
  }
  // Destinations count on too: four registers from oT6 would need oT8 and oT9.
  const char* const kIndexed[] = {"mindex #CC0F0000, v0, c0, c0",  // oPos
                                  "mindex #CC0F0001, v0, c0, c0",  // oFog
                                  "mindex #EC0F0006, v0, c0, c0",  // oT6
                                  "mindex #8C0F0000, v0, c253, c0", "mindex #8C0F0000, v0, v13, c0"};
  for (const char* line : kIndexed)
    EXPECT_FALSE(Shader(Layout::kDirectX8, Assemble("vs.1.1", "mov oPos, v0", line)).Get()) << line;
}

// Each case runs without and with copy propagation and must give the same result. Swizzles
// combine: y of r1.yzxw is r1.z, 3. A mov onto its own source changes what later reads must see. A
// sign on a result can't move to the operand: -rsq(4) is -0.5, and -frc(0.25) is -0.25 where
// frc(-0.25) is 0.75.
TEST(VertexTranslation, PropagatesCopiesOnRequest) {
  const std::vector<Case> cases = {
      {{"mov r4, r1.yzxw", "mov r0, r4.yyyy"}, {3, 3, 3, 3}},
      {{"mov r1, r1.yzxw", "mov r0, r1"}, {2, 3, 1, 4}},
      {{"mov r4, -c8", "rcp r0, r4.x"}, {-0.125f, -0.125f, -0.125f, -0.125f}},
      {{"rcp r4, r1", "mov r0, -r4.x"}, {-0.25f, -0.25f, -0.25f, -0.25f}},
      {{"rcp r1.x, r1.y", "mov r0.x, r1.x"}, {0.5f, 0, 0, 0}},
      {{"rsq r4, r1", "mov r0, -r4.x"}, {-0.5f, -0.5f, -0.5f, -0.5f}},
      {{"frc r4.xy, -r3.zzzz", "mov r0.x, r4.y"}, {0.75f, 0, 0, 0}},
      {{"frc r4.xy, r3.zzzz", "mov r0.x, -r4.y"}, {-0.25f, 0, 0, 0}},
      {{"lit r4, r1", "mov r0, r4.wzyx"}, {1, 16, 1, 1}},
      {{"mfloor r4.x, r1.y", "rcp r4.x, r4.x", "mov a0.x, r4.x", "mov r0, c[a0.x + 9]"}, C(9)},
  };
  Expect(Layout::kDirectX8, cases);
  Expect(Layout::kDirectX8, cases, kCompileCopyPropagation);

  // It pays: the detour over r4 is gone.
  const Tokens tokens = Assemble("vs.1.1", "rcp r4, v1", "mov oPos, r4", "mov oD0, v0", "mov oD1, v0", "mov oT0, v0");
  // Equal results wouldn't show that the flag does anything, so the number of instructions has to
  // fall.
  EXPECT_LT(Shader(Layout::kDirectX8, tokens, {kCompileOptimise | kCompileCopyPropagation, 4}).Program().Instructions(),
            Shader(Layout::kDirectX8, tokens).Program().Instructions());
}

TEST(VertexTranslation, DeliversPositionFogAndCoordinates) {
  Engine engine;
  // Scale and offset of a viewport of 640 by 480. With w = 2, y becomes 240 - 240 * 1 / 2 = 120, z
  // 0.75, and w the reciprocal 0.5.
  engine.constants[352] = {320, -240, 1, 1};
  engine.constants[353] = {320, 240, 0, 0};
  for (uint32_t i = 0; i < 3; ++i) engine.vertices[i].inputs[0] = {i + 0.01f, 1, 1.5f, 2};
  for (Layout layout : {Layout::kDirectX8, Layout::kDirectX9}) {
    engine.Run(Shader(layout, Assemble("vs.1.1", "mov oPos, v0", "mov oFog, v0.z", "mov oT5, v0"),
                      {kCompileOptimise | kCompileOffsetPosition, 4}));
    for (const auto& vertex : engine.vertices) {
      const float x = 320 + vertex.inputs[0][0] / 2 * 320;
      // x is rounded to sixteenths: for the first vertex 321.6 becomes 321.625.
      EXPECT_EQ(vertex.outputs[0], (Vector{std::round(x * 16) / 16, 120, 0.75f, 0.5f}));
      // Slot 11 carries the position as the shader wrote it, before division and viewport.
      EXPECT_EQ(vertex.outputs[11], vertex.inputs[0]);
      // Fog travels in w of slot 10.
      EXPECT_EQ(vertex.outputs[10][3], 1.5f);
      EXPECT_EQ(vertex.outputs[8], vertex.inputs[0]);
    }
  }

  // Redirected coordinates are merged into the slots of each vertex.
  const Shader shader(Layout::kDirectX9,
                      Assemble("vs.1.1", "mov oPos, v0", "mov oT2.xy, v0", "mov oT3, c0", "mov oT2.zw, c0",
                               "mov oT5, v0"),
                      {kCompileOptimise | kCompileRedirectTexcoords, 4});
  engine.constants[0] = {5, 6, 7, 8};
  engine.Run(shader);
  // x and y come from the first write of oT2 and z and w from c0 in the later one, with a write to
  // oT3 between them.
  for (uint32_t i = 0; i < 3; ++i)
    EXPECT_EQ(engine.constants[256 + 8 + i], (Vector{engine.vertices[i].inputs[0][0], 1, 7, 8}));
  // Slot 8 is oT5, which must no longer count as an output once coordinates are redirected.
  EXPECT_EQ(ShaderObjGetOutputFlags(shader.Get()) & 1 << 8, 0u);
}
