// Token streams from applications that are wrong in every way.
#include <cstring>
#include <memory>
#include <random>

#include "driver/shaders/vs/tokens.h"
#include "host/engine/engine.h"
#include "tests/random.h"
#include "tests/shaders/vs/shader_run.h"

namespace {

using namespace vs_test;

// The material for the mutations: declarations and definitions in the first, relative constants
// and partial writes in the second, the m-prefixed instructions of vs.1.0 in the third. A new
// instruction is exercised here once it appears in one of them.
std::vector<Tokens> LegalShaders() {
  return {
      Assemble("vs.1.1", "dcl 0 0, v0", "dcl 3 0, v3", "dcl 5 1, v8", "def c5, 0, 1, -2, 0.5", "defb b3, 1",
               "m4x4 oPos, v0, c0", "m3x3 r0.xyz, v3, c4", "dp3 r0.w, r0, r0", "rsq r0.w, r0.w", "mul r0.xyz, r0, r0.w",
               "dp3 r1.x, r0, c8", "dp3 r1.y, r0, c9", "mov r1.w, c10.x", "lit r2, r1", "mul oD0, r2.y, c11",
               "mul oD1, r2.z, c12", "mov oT0.xy, v8", "mov oT1, v8", "mov oFog.x, r0.w", "mov oPts.x, c5.y"),
      Assemble("vs.1.1", "mov a0.x, v2.x", "m4x3 r0.xyz, v0, c[a0.x + 30]", "mov r0.w, c0.x",
               "mad r1, r0, c1.x, r0.wzyx", "exp r2, r0.x", "log r3, r2.x", "add r4, r2, r3", "dst r5, r4, r1",
               "slt r6, r5, c2", "sge r7, r6.yzwx, r5", "min r8, r7, r6", "max r9, r8, -r7", "frc r10.xy, r9",
               "expp r10.z, r9.w", "logp r10.w, r9.x", "mov r11, c[a0.x + 200]", "mad r11, r10.x, r11.y, r9.z",
               "mov oT3, r11", "m3x2 oT2.xy, r11, c126", "nop", "mov oPos, r10"),
      Assemble("vs.1.0", "mov oPos, v0", "mround r0, c1, c2", "mclamp r1, c1, c2, c3", "mcross r2, v1, v2",
               "mfloor r3, r2", "mswizzle r3, r3, #80805401", "mpow r4, r3, r2", "mlog r5, r4", "mexp r6, r5",
               "mfrac r7, r6", "mdp3 r8, r7, c3", "mindex r9, r8, c[a0.x + 130], c64",
               "mindex #8C0F0000, r9.x, c[a0.x + 126], c1", "mindex r10, r1, r2, c1", "mmult r11, r3, c7",
               "minsert r0.x, r11", "mwrmask r0, r1", "mad oT0, c1, c2.x, c3.y", "mov oD0, r9"),
  };
}

// Wrong in one to four places, mostly behind the first token.
Tokens Mutated(const std::vector<Tokens>& legal, std::mt19937& random) {
  // The limit must not be 0, which would divide by zero; the sizes checked below see to that.
  const auto below = [&](uint32_t limit) { return static_cast<uint32_t>(random() % limit); };
  Tokens tokens = legal[below(legal.size())];
  for (uint32_t changes = 1 + below(4); changes && tokens.size() > 2; --changes) {
    // The first token is hit about once in fifty times, as a broken version would mostly end the
    // matter there.
    const uint32_t at = below(50) ? 1 + below(tokens.size() - 1) : 0;
    uint32_t& token = tokens[at];
    switch (below(11)) {
      case 0: token ^= 1u << below(32); break;
      case 1: token = (token & ~0xFFu) | below(below(2) ? 16 : 256); break;
      case 2: token = (token & ~0xFFFFu) | below(100); break;
      case 3: token = (token & ~0x70000000u) | below(8) << 28; break;
      case 4: token ^= kRelativeMark; break;
      // A comment states its length in the upper half, so this one may claim far more tokens than
      // follow.
      case 5: token = (below(2) ? below(64) : random()) << 16 | kVsComment; break;
      case 6: tokens.erase(tokens.begin() + at); break;
      // Inserting or erasing can move the elements, so the reference to the token is not used
      // after this.
      case 7: tokens.insert(tokens.begin() + at, token); break;
      // Cuts the stream once in twenty times. At position 0 nothing is left, and the loop ends on
      // its size check.
      case 8: tokens.resize(below(20) ? tokens.size() : at); break;
      case 9: token = random(); break;
      case 10: {  // a piece of another shader
        const Tokens& other = legal[below(legal.size())];
        // Leaves out the other shader's first token and copies up to 23. With one token left the
        // count is below(1), so 0.
        const uint32_t from = 1 + below(other.size() - 1), count = below(std::min<uint32_t>(24, other.size() - from));
        tokens.insert(tokens.begin() + at, other.begin() + from, other.begin() + from + count);
        break;
      }
    }
  }
  return tokens;
}

}  // namespace

// Nothing is read behind the stream, nothing hangs, and what compiles runs.
TEST(VertexMutations, AreRefusedOrRun) {
  std::mt19937 random(1 + Given("SEED"));
  const std::vector<Tokens> legal = LegalShaders();
  // The unchanged streams have to compile, or refusals further down would say nothing about the
  // mutations. The low bit of the first token chooses the layout.
  for (const Tokens& tokens : legal)
    EXPECT_TRUE(Shader(tokens[0] & 1 ? Layout::kDirectX9 : Layout::kDirectX8, tokens).Get());

  const host::Books books;
  Engine engine;
  uint32_t compiled = 0;
  const uint32_t rounds = Given("CALLS", 3000);
  for (uint32_t i = 0; i < rounds; ++i) {
    const Tokens stream = Mutated(legal, random);
    std::unique_ptr<uint32_t[]> tokens(new uint32_t[stream.size()]);  // ends where the stream does
    std::memcpy(tokens.get(), stream.data(), stream.size() * sizeof(uint32_t));
    // A random subset of flags, with bit 1 kept clear, and a parameter from 1 to 4.
    const ShaderCompileArgs args = {random() & 0x7D, 1 + static_cast<uint32_t>(random() % 4)};
    const uint32_t bytes = stream.size() * sizeof(uint32_t);
    CShaderTokenBuffer* buffer =
        random() & 1 ? ShaderTokenBufferCreate(tokens.get(), bytes) : ShaderTokenBufferCreate8(tokens.get(), bytes);
    CHwVertexProgram* program = ShaderObjCompile(buffer, &args);
    if (program) {
      ++compiled;
      // The AND of two draws sets a bit one time in four, which leaves more settings sparse.
      for (uint32_t id = 0; id < kPropSettings; ++id) ShaderObjSetProperty(program, id, random() & random());
      ShaderObjEmitFixed(program);
      // The image size is in bytes, 12 for an instruction of three words.
      const host::chip::VertexProgram taken(ShaderObjGetImage(program)->words, ShaderObjGetImageSize(program) / 12);
      if (!taken.Fault().empty()) {
        std::string text;
        // Collects the listing for the message. The pointer has to be cleared before text goes out
        // of scope.
        host::machine.debugger = &text;
        buffer->Disassemble(true);
        host::machine.debugger = nullptr;
        FAIL() << "stream " << i << ", flags " << args.flags << ": " << taken.Fault() << "\n" << text;
      }
      engine.VertexEngine::Run(taken, engine.vertices);
      ShaderObjRelease(program);
    }
    ShaderObjRelease(buffer);
  }
  EXPECT_EQ(books.Left(), "");
  // Bounds for the mix: of 3000 rounds more than 150 and fewer than 1500 must compile. Outside
  // them the mutations are too harsh or too mild to test both refusal and running.
  EXPECT_GT(compiled, rounds / 20);
  EXPECT_LT(compiled, rounds / 2);
}
