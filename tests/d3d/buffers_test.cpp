// Vertices and indices in memory that the engine reads.
#include <cstring>

#include "host/engine/direct3d.h"
#include "tests/d3d/one_program.h"

namespace {

using Buffers = OneProgram;

TEST_F(Buffers, KeepWhatProgramsWrite) {
  struct Case { host::BoardProfile profile; uint32_t options; };
  const Case cases[] = {{host::PlainProfile(), 0x101},          // where the engine reaches system memory
                        {host::PlainProfile(), 0xE01},          // the board's own memory first, no indices
                        {host::EnginePagesProfile(), 0x1101}};
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    Start(test.profile, 32, {{"DirectX.VertexBuffers", test.options}});
    host::Process process;
    {
      host::DirectDraw application(Display(), process);
      for (const bool hasIndices : {false, true}) {
        const auto buffer = application.CreateBuffer({.bytes = 10000, .hasIndices = hasIndices});
        ASSERT_TRUE(buffer);
        EXPECT_EQ(buffer->IsDrivers(), (test.options >> (hasIndices ? 8 : 0) & 1) != 0);
        std::vector<uint8_t> expected(10000);
        for (uint32_t i = 0; i < 30; ++i) {
          std::vector<uint8_t> part(i * 7 + 1, static_cast<uint8_t>(i + 1));
          const DWORD flags = i % 5 == 0 ? DDLOCK_DISCARDCONTENTS : i % 3 ? DDLOCK_NOOVERWRITE : DWORD{0};
          if (flags == DDLOCK_DISCARDCONTENTS) part.assign(10000, static_cast<uint8_t>(i + 1));
          const uint32_t at = part.size() == 10000 ? 0 : i * 300;
          ASSERT_TRUE(buffer->Write(part.data(), part.size(), at, flags));
          std::memcpy(expected.data() + at, part.data(), part.size());
          ASSERT_EQ(buffer->Read(), expected);
        }
      }
    }
    process.End();
    TearDown();
    session.reset();
  }
}

}  // namespace
