/*
 * Exercises the shader toolkit from creating objects to running and listing what it compiled. Most
 * tests compile the shared kShader and then look at its exported records, its machine words or its
 * results on the engine. Where a host::Books stands at the top of a test, it is asked at the end,
 * after the objects are gone, whether anything is left. Properties take effect in the image
 * through ShaderObjEmitFixed, so the tests set them first, emit, and then read sizes and masks.
 */
#include "driver/shaders/vs/toolkit.h"

#include <cstring>
#include <thread>

#include "driver/shaders/vs/tokens.h"
#include "host/engine/engine.h"
#include "tests/shaders/vs/shader_run.h"

namespace {

using namespace vs_test;

// Covers records, a matrix, relative addressing and scalar operations in one shader. v1 is read
// without a declaration, so the mask of inputs differs from the list of declarations.
const Tokens kShader = Assemble("vs.1.1", "dcl 0 0, v0", "dcl 5 9, v7", "def c9, 1, 2, -3, 0.5", "m4x4 oPos, v0, c0",
                                "mov a0.x, c9.x", "dp3 r0, v1, c[a0.x + 3]", "rsq r0.w, r0.x", "mul r1, v1, r0.w",
                                "mad r2, r1.x, r1.yzxw, r1.zxyw", "exp r3, r2.x", "mul oD0, r3, c9", "mov oT0.xy, v7");

// Copies the words, so the result outlives a temporary Shader in the caller's expression. A
// program without an image, or null, gives an empty vector.
std::vector<uint32_t> Image(const CHwVertexProgram* program) {
  const HwInstruction* image = ShaderObjGetImage(program);
  if (!image) return {};
  return {image->words, image->words + ShaderObjGetImageSize(program) / sizeof(uint32_t)};
}

}  // namespace

TEST(VertexToolkit, ObjectsCountTheirReferences) {
  const host::Books books;
  for (uint32_t kind : {kShaderTokenBuffer, kShaderTokenBuffer8, kShaderHwProgram, kShaderIrProgram}) {
    // Interface numbers run one behind the kinds, except that kShaderTokenBuffer answers to
    // kInterfaceTokenBuffer.
    const uint32_t own = kind == kShaderTokenBuffer ? kInterfaceTokenBuffer : kind - 1;
    CShaderObject* object = CreateShaderObject(kind);
    ASSERT_TRUE(object);
    for (uint32_t id = 0; id < 5; ++id) {
      const bool has = id == kInterfaceBase || id == own;
      EXPECT_EQ(object->QueryInterface(id), has ? object : nullptr) << kind << ", " << id;
      // A new object has one reference and a successful query adds another, so AddRef reports 3
      // after a match and 2 after a miss. The releases below bring the count back to 1 for the
      // next number.
      EXPECT_EQ(object->AddRef(), has ? 3u : 2u);
      object->Release();
      if (has) object->Release();
    }
    EXPECT_EQ(object->Release(), 0u);
  }
  EXPECT_FALSE(CreateShaderObject(0));
  EXPECT_FALSE(CreateShaderObject(5));
  EXPECT_EQ(books.Left(), "");

  ShaderCompileArgs args;
  ShaderCompileArgsInit(&args);
  uint32_t size = 7;
  // These entry points accept null: they answer with null, zero or false, and the two without a
  // result just have to return.
  EXPECT_FALSE(ShaderObjCompile(nullptr, &args));
  EXPECT_EQ(ShaderObjRelease(nullptr), 0u);
  EXPECT_FALSE(ShaderObjGetImage(nullptr));
  EXPECT_EQ(ShaderObjGetImageSize(nullptr), 0u);
  EXPECT_FALSE(ShaderObjExport(nullptr, kExportConstantBytes, &size, 4));
  ShaderObjSetProperty(nullptr, 0, 1);
  ShaderObjEmitFixed(nullptr);
}

TEST(VertexToolkit, RecordsAndPropertiesOfAProgram) {
  const Shader shader(Layout::kDirectX9, kShader);
  CHwVertexProgram* program = shader.Get();
  ASSERT_TRUE(program);

  uint32_t size = 0;
  EXPECT_FALSE(ShaderObjExport(program, kExportDeclarationBytes, &size, 3));
  EXPECT_TRUE(ShaderObjExport(program, kExportDeclarationBytes, &size, 4));
  // Two declarations of three words: the two numbers of the dcl, then the register, as in 5, 9, 7.
  // A constant takes five words, four floats and its register, hence 20 bytes below.
  EXPECT_EQ(size, 24u);
  uint32_t words[6];
  EXPECT_FALSE(ShaderObjExport(program, kExportDeclarations, words, 23));
  ASSERT_TRUE(ShaderObjExport(program, kExportDeclarations, words, 24));
  EXPECT_EQ(std::vector<uint32_t>(words, words + 6), (std::vector<uint32_t>{0, 0, 0, 5, 9, 7}));
  EXPECT_TRUE(ShaderObjExport(program, kExportConstantBytes, &size, 4));
  EXPECT_EQ(size, 20u);
  ASSERT_TRUE(ShaderObjExport(program, kExportConstants, words, 20));
  EXPECT_EQ(std::vector<uint32_t>(words, words + 5),
            (std::vector<uint32_t>{0x3F800000, 0x40000000, 0xC0400000, 0x3F000000, 9}));
  EXPECT_FALSE(ShaderObjExport(program, 0, words, 24));
  EXPECT_FALSE(ShaderObjExport(program, 5, words, 24));

  // Switches everything off before emitting, so that the masks and the size are those of the plain
  // shader.
  for (uint32_t id = 0; id < 14; ++id) ShaderObjSetProperty(program, id, 0);
  ShaderObjEmitFixed(program);
  // Bits 0, 1 and 7 for v0, v1 and v7; v1 counts because it is read.
  EXPECT_EQ(ShaderObjGetInputMask(program), 0x83u);
  EXPECT_EQ(ShaderObjGetOutputFlags(program), 1u << 0 | 1u << 1 | 1u << 3 | 1u << 11);
  const uint32_t bytes = ShaderObjGetImageSize(program);
  for (uint32_t id = 0; id < 14; ++id) {
    const uint32_t before = ShaderObjGetProperty(program, id);
    ShaderObjSetProperty(program, id, 1);
    // Properties outside this set take the write silently and read as they did before.
    const bool reads = id < 5 || id == 8 || id == 9 || id == kPropTableFog;
    EXPECT_EQ(ShaderObjGetProperty(program, id), reads ? 1 : before) << id;
  }
  EXPECT_EQ(ShaderObjGetProperty(program, kPropTexcoordProcessing), 0u);
  // Emitting again with the properties on replaces the earlier image, and the code for them makes
  // it longer.
  ShaderObjEmitFixed(program);
  EXPECT_GT(ShaderObjGetImageSize(program), bytes);

  // Without records any size will do.
  const Shader plain(Layout::kDirectX9, Assemble("vs.1.1", "mov oPos, v0"));
  EXPECT_TRUE(ShaderObjExport(plain.Get(), kExportDeclarations, nullptr, 0));
}

TEST(VertexToolkit, RefusedMemoryGivesNullOrTheSameProgram) {
  const host::Books books;
  const auto run = [](const Shader& shader) {
    Engine engine;
    // Engine::Run doesn't load the shader's def record, so c9 comes from here too. Its x is 4.5,
    // which keeps c[a0.x + 3] within these sixteen.
    for (uint32_t n = 0; n < 16; ++n) engine.constants[n] = {n * 0.5f, 1, n - 3.0f, n * 0.25f};
    for (auto& vertex : engine.vertices) vertex.inputs.fill({0.5f, 0.25f, 1, 2});
    engine.Run(shader);
    std::vector<Vector> results = {engine.vertices[1].outputs[0], engine.vertices[1].outputs[1]};
    return results;
  };
  const auto expected = run(Shader(Layout::kDirectX9, kShader));
  // After a single refusal a second attempt can succeed; a long series denies that as well.
  for (uint32_t times : {1u, 1000u}) {
    for (uint32_t k = 1;; ++k) {
      host::RefuseAllocation(k, times);
      const Shader shader(Layout::kDirectX9, kShader);
      // Has to be asked before refusal is switched off. Once a compilation makes fewer than k
      // requests, each of its requests has had its turn and the loop ends.
      const bool refused = host::AllocationsAsked() >= k;
      host::RefuseAllocation(0);
      if (shader.Get()) {
        EXPECT_EQ(run(shader), expected) << k;
      }
      if (!refused) break;
      EXPECT_LE(k, 30u);  // the engine's memory is slow
    }
  }
  EXPECT_EQ(books.Left(), "");
}

// Each board has its own lock, and all share the pools of small blocks.
TEST(VertexToolkit, BoardsCompileAtTheSameTime) {
  const host::Books books;
  // The pools must exist before the second thread starts and may go only after the join, since
  // both threads take blocks from them.
  ASSERT_TRUE(SmallBlockHeapCreate());
  const std::vector<uint32_t> expected = Image(Shader(Layout::kDirectX9, kShader).Get());
  ASSERT_FALSE(expected.empty());
  const auto board = [&] {
    for (int i = 0; i < 100; ++i)
      if (Image(Shader(Layout::kDirectX9, kShader).Get()) != expected) ADD_FAILURE() << "round " << i;
  };
  std::thread other(board);
  board();
  other.join();
  SmallBlockHeapDestroy();
  EXPECT_EQ(books.Left(), "");
}

TEST(VertexToolkit, ListsBuffers) {
  Tokens tokens = Assemble("vs.1.1", "mov a0.x, c9.y", "mad r11.yz, -r2.zxyw, v3, c[a0.x + 5].wwww", "mov oD1, v12",
                           "mov oT3.xw, -c95", "mov oFog.x, r0.x", "mov oPts.x, r1.xxxx", "m4x4 oPos, v0, c4");
  tokens[0] = 0xFFFE0203;
  // Two tokens of comment whose bytes include 0x1F, 0x20 and 0x7E: the first prints as a dot, the
  // others as themselves.
  const uint32_t comment[] = {0x0002FFFE, 0x0A206941, 0x7E1F2000};
  tokens.insert(tokens.begin() + 1, std::begin(comment), std::end(comment));
  const auto listing = [&tokens](bool dump) {
    std::string text;
    host::machine.debugger = &text;
    for (const auto create : {ShaderTokenBufferCreate, ShaderTokenBufferCreate8}) {
      CShaderTokenBuffer* buffer = create(tokens.data(), tokens.size() * 4);
      // The buffer refers to the caller's tokens instead of copying them, so they have to outlive
      // it.
      EXPECT_EQ(buffer->GetTokens(), tokens.data());
      EXPECT_EQ(buffer->GetByteSize(), tokens.size() * 4);
      buffer->Disassemble(dump);
      ShaderObjRelease(buffer);
    }
    host::machine.debugger = nullptr;
    return text;
  };
  const std::string plain = R"(vs.2.3
mov     a0.x, c9.y
mad     r11.yz, -r2.zxyw, v3, c[a0.x + 5].w
mov     oD1, v12
mov     oT3.xw, -c95
mov     oFog.x, r0.x
mov     oPts.x, r1.x
m4x4    oPos, v0, c4
)";
  // Twice, because both kinds of buffer wrote to the same string. The comment is left out, and
  // c[a0.x + 5].wwww shrinks to .w.
  EXPECT_EQ(listing(false), plain + plain);
  // Every token stands before its meaning.
  const std::string start = R"(FFFE0203    ; vs.2.3
0002FFFE    ; COMMENT
0A206941    ; Ai .
7E1F2000    ; . .~
00000001    ; (1) mov     a0.x, c9.y
B0010000
A0550009
00000004    ; (2) mad )", whole = listing(true);
  // The start belongs to the first buffer's listing and the footer below to the second's.
  EXPECT_EQ(whole.substr(0, start.size()), start);
  EXPECT_TRUE(whole.ends_with("\n0000FFFF    ; FOOTER\n")) << whole;
}
