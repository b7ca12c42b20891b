// Does the driver's most frequent operations over and over, for tools/measure to count their instructions.
//   bench                             lists them: name, tab, limit
//   bench NAME ROUNDS ENGINE_ROUNDS   runs one, and the engine's part of it
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "driver/core/device_lock.h"
#include "driver/core/memory.h"
#include "driver/ring/command_buffer.h"
#include "host/engine/books.h"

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

struct Benchmark {
  const char* name;
  uint32_t limit;      // instructions
  void (*operation)();
  void (*engine)();    // what the engine's services take of it
};

const Benchmark kBenchmarks[] = {
    {"device lock, taken and released", 60, [] { CDevLockGuard guard(&adapter); }, [] { EngGetCurrentThreadId(); }},
    {"32 bytes, allocated and freed", 120, [] { DevFree(DevAlloc(32)); }, [] {}},
    {"packet of four registers", 15,
     [] { ring.Emit<kPktControl, kPktColour, kPktDestination, kPktDraw>(0x5C0, 1, 2, 3); }, [] {}},
};

}  // namespace

int main(int argc, char** argv) {
  for (const Benchmark& benchmark : kBenchmarks) {
    if (argc < 4) {
      printf("%s\t%u\n", benchmark.name, benchmark.limit);
      continue;
    }
    if (strcmp(argv[1], benchmark.name)) continue;

    if (!SmallBlockHeapCreate()) return 1;
    benchmark.operation();
    host::RefuseAllocation(0);
    for (int i = atoi(argv[2]); i; --i) benchmark.operation();
    for (int i = atoi(argv[3]); i; --i) benchmark.engine();
    if (uint32_t asked = host::AllocationsAsked()) {
      fprintf(stderr, "%s: asked the engine for memory or events %u times\n", benchmark.name, asked);
      return 1;
    }
  }
}
