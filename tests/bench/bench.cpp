// Does the driver's most frequent operations over and over, for tools/measure to count their instructions.
//   bench                             lists them: name, limit and how many rounds to count, with tabs between
//   bench NAME ROUNDS ENGINE_ROUNDS   runs one, and the engine's part of it
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "driver/core/device_lock.h"
#include "driver/core/memory.h"
#include "driver/ring/command_buffer.h"
#include "driver/shaders/vs/toolkit.h"
#include "host/engine/books.h"
#include "tests/bench/shaders.h"

namespace {

CAdapter adapter;

struct Ring final : CCmdBufferPool {
  Ring() : CCmdBufferPool(&::adapter, 0, {}) {
    write = words;
    limit = words + std::size(words);
  }
  void MakeRoom() override { write = words; }

  uint32_t words[32768];
};
Ring ring;

void Compile(const bench::Tokens& tokens, CShaderTokenBuffer* (*create)(const uint32_t*, uint32_t)) {
  ShaderCompileArgs args;
  ShaderCompileArgsInit(&args);
  args.flags |= kCompileRedirectTexcoords | kCompileOffsetPosition;
  CShaderTokenBuffer* buffer = create(tokens.data(), tokens.size() * sizeof(uint32_t));
  CHwVertexProgram* program = ShaderObjCompile(buffer, &args);
  if (!program) abort();
  ShaderObjRelease(program);
  ShaderObjRelease(buffer);
}

// Rewrites the fixed sequences of the shortest program with these properties set.
template <uint32_t... properties>
void EmitFixed() {
  static CHwVertexProgram* program = [] {
    constexpr uint32_t kTokens[] = {0xFFFE0101, 1, 0xC00F0000, 0x90E40000, 0xFFFF};  // mov oPos, v0
    const ShaderCompileArgs args = {0, 4};
    CShaderTokenBuffer* buffer = ShaderTokenBufferCreate(kTokens, sizeof(kTokens));
    CHwVertexProgram* made = ShaderObjCompile(buffer, &args);
    ShaderObjRelease(buffer);
    (ShaderObjSetProperty(made, properties, properties == kPropDepthBytes ? 16 : properties ? 1 : 0x3F), ...);
    return made;
  }();
  ShaderObjEmitFixed(program);
}

struct Benchmark {
  const char* name;
  uint32_t limit;      // instructions
  void (*operation)();
  void (*engine)();    // what the engine's services take of it
  uint32_t rounds = 1000;
  uint32_t memory = 0;  // times that a round may ask the engine for memory
};

const Benchmark kBenchmarks[] = {
    {"device lock, taken and released", 60, [] { CDevLockGuard guard(&adapter); }, [] { EngGetCurrentThreadId(); }},
    {"32 bytes, allocated and freed", 120, [] { DevFree(DevAlloc(32)); }, [] {}},
    {"packet of four registers", 15,
     [] { ring.Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(0x5C0, 1, 2, 3); }, [] {}},
    {"fixed sequences of 4 instructions", 150 + 4 * 15, [] { EmitFixed(); }, [] {}},
    {"fixed sequences of 61 instructions", 150 + 61 * 15,
     [] { EmitFixed<kPropClipPlanes, kPropPointSize, kPropDepthOffset, kPropPositionTest, kPropDepthBytes>(); }, [] {}},
    {"vertex shader of 128 slots", 400'000,
     [] {
       static const auto shaders = bench::RandomShaders(10, 128);
       static uint32_t next = 0;
       Compile(shaders[next++ % shaders.size()], ShaderTokenBufferCreate);
     },
     [] {}, 100, 30},
    {"slowest vertex shader of 128 slots", 5'000'000,
     [] {
       static const auto shader = bench::SlowestShader();
       Compile(shader, ShaderTokenBufferCreate);
     },
     [] {}, 10, 30},
    {"vertex shader of 32767 slots", 300'000'000,
     [] {
       static const auto shaders = bench::RandomShaders(1, 32767);
       Compile(shaders[0], ShaderTokenBufferCreate8);
     },
     [] {}, 1, 40},
};

}  // namespace

int main(int argc, char** argv) {
  for (const Benchmark& benchmark : kBenchmarks) {
    if (argc < 4) {
      printf("%s\t%u\t%u\n", benchmark.name, benchmark.limit, benchmark.rounds);
      continue;
    }
    if (strcmp(argv[1], benchmark.name)) continue;

    if (!SmallBlockHeapCreate()) return 1;
    benchmark.operation();
    host::RefuseAllocation(0);
    for (int i = atoi(argv[2]); i; --i) benchmark.operation();
    for (int i = atoi(argv[3]); i; --i) benchmark.engine();
    if (uint32_t asked = host::AllocationsAsked(); asked > atoi(argv[2]) * benchmark.memory) {
      fprintf(stderr, "%s: asked the engine for memory or events %u times\n", benchmark.name, asked);
      return 1;
    }
  }
}
