// Vertices and indices in memory that the engine reads.
#include <cstring>

#include "driver/ddvideo/dd_callbacks.h"
#include "host/engine/direct3d.h"
#include "tests/d3d/one_program.h"

namespace {

using Buffers = OneProgram;

// Each write goes to the buffer and to a plain vector, and after each the whole buffer is read
// back. So a write that lands in the wrong place shows up as well as one that is lost. The first
// read is already defined, because write 0 fills all 10000 bytes.
TEST_F(Buffers, KeepWhatProgramsWrite) {
  struct Case { host::BoardProfile profile; uint32_t options; };
  // The low byte of the options is for vertices, the next one for indices. 0x1101 gives vertices
  // 0x01 and indices 0x11.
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
        // Bit 0 of the kind's byte decides whose memory it is. For 0xE01 the vertices give 1, but
        // the indices give 0x0E & 1 = 0, so that buffer has to be the runtime's.
        EXPECT_EQ(buffer->IsDrivers(), (test.options >> (hasIndices ? 8 : 0) & 1) != 0);
        std::vector<uint8_t> expected(10000);
        for (uint32_t i = 0; i < 30; ++i) {
          // Sizes run from 1 to 204 bytes and starts lie 300 apart, so the small parts never
          // overlap, and the last ends at 8700 + 204 = 8904. The value i + 1 is never 0, which is
          // what the vector starts with.
          std::vector<uint8_t> part(i * 7 + 1, static_cast<uint8_t>(i + 1));
          // A multiple of 5 discards, even if 3 divides it too, as with 15. Of the others,
          // multiples of 3 such as 3 and 6 lock without flags, and the rest promise not to
          // overwrite.
          const DWORD flags = i % 5 == 0 ? DDLOCK_DISCARDCONTENTS : i % 3 ? DDLOCK_NOOVERWRITE : DWORD{0};
          // After a discard the old contents are undefined, so only a write of the full size
          // leaves bytes that can be compared.
          if (flags == DDLOCK_DISCARDCONTENTS) part.assign(10000, static_cast<uint8_t>(i + 1));
          const uint32_t at = part.size() == 10000 ? 0 : i * 300;
          ASSERT_TRUE(buffer->Write(part.data(), part.size(), at, flags));
          std::memcpy(expected.data() + at, part.data(), part.size());
          ASSERT_EQ(buffer->Read(), expected);
        }
        // The memory stays until the last lock ends.
        uint8_t* const memory = buffer->Lock();
        ASSERT_TRUE(memory && buffer->Lock() == memory);
        // Two locks are held here. The write at 6000 comes after the first Unlock and still has to
        // reach the buffer.
        for (const uint32_t at : {5000, 6000}) {
          memory[at] = expected[at] = 0xAB;
          buffer->Unlock();
        }
        EXPECT_EQ(buffer->Read(), expected);
      }
    }
    process.End();
    // Googletest calls TearDown just once, after the body, so the loop does it for each case
    // before the next Start. That last call then finds no session.
    TearDown();
    session.reset();
  }
}

// The board's user says which memory serves for vertices, and which for indices.
TEST_F(Buffers, LieWhereTheSettingSays) {
  enum : uint32_t { kOffered = 1, kNotInLocal = 2, kNotInNonLocal = 4, kNotOnBus = 8, kLocalFirst = 16 };
  // Where the machine has a part for the engine, or only pages that lie apart.
  struct Case { uint32_t options; ViewLocation withHeap, withPages; };
  constexpr ViewLocation kRuntimes = kViewInSystem;
  // With a heap, kOffered alone gives non-local memory; without that it is the bus, and without
  // both, local memory. With pages the order differs: options 3 end on the bus, but 19, with local
  // memory first yet forbidden, fall to the runtime.
  constexpr Case kCases[] = {{kOffered, kViewInNonLocal, kViewInLocal},
                             {kOffered | kLocalFirst, kViewInLocal, kViewInLocal},
                             {kOffered | kLocalFirst | kNotInLocal, kViewInNonLocal, kRuntimes},
                             {kOffered | kNotInLocal, kViewInNonLocal, kViewOnBus},
                             {kOffered | kNotInNonLocal, kViewOnBus, kViewOnBus},
                             {kOffered | kNotInNonLocal | kNotOnBus, kViewInLocal, kViewInLocal},
                             {kOffered | kNotInLocal | kNotInNonLocal | kNotOnBus, kRuntimes, kRuntimes},
                             {0, kRuntimes, kRuntimes}};
  for (const bool hasPages : {false, true})
    for (size_t i = 0; i < std::size(kCases); ++i) {
      // Vertices take row i and indices the row three further on, modulo 7, so the two always
      // differ and each row serves both kinds. For i = 0 the setting is 1 | 3 << 8 = 0x301.
      const Case both[] = {kCases[i], kCases[(i + 3) % std::size(kCases)]};
      SCOPED_TRACE(testing::Message() << "options " << both[0].options << ", " << both[1].options << ", pages "
                                      << hasPages);
      Start(hasPages ? host::EnginePagesProfile() : host::PlainProfile(), 32,
            {{"DirectX.VertexBuffers", both[0].options | both[1].options << 8}});
      host::Process process;
      {
        host::DirectDraw application(Display(), process);
        for (const bool hasIndices : {false, true}) {
          const auto buffer = application.CreateBuffer({.bytes = 10000, .hasIndices = hasIndices});
          ASSERT_TRUE(buffer);
          // The place is read from the driver's record while the buffer lives. A buffer in the
          // runtime's memory has a view too, with kViewInSystem.
          const CSurfaceView* view = D3dFindView(Record(), kViewBuffer, buffer->Handle());
          ASSERT_TRUE(view);
          EXPECT_EQ(view->location, hasPages ? both[hasIndices].withPages : both[hasIndices].withHeap) << hasIndices;
        }
      }
      process.End();
      TearDown();
      session.reset();
    }
}

// The runtime asks before it creates, but needn't keep to the answer.
TEST_F(Buffers, AreRefusedWhenTheEngineCantReadThem) {
  constexpr DWORD kVertices = DDSCAPS2_VERTEXBUFFER, kIndices = DDSCAPS2_INDEXBUFFER;
  struct Case { DWORD width, height, caps, caps2, size; bool isGood; };
  // The first two rows are good, even with a width of 0. Each later one breaks a single rule: not
  // write-only, neither kind, a kind too many, the older description, or too large. 0x8001 *
  // 0x1000 is 4096 bytes above 128 MB, and 0x10001 * 0x10000 would pass for 65536 if cut to 32
  // bits.
  constexpr Case kCases[] = {
      {100, 1, DDSCAPS_WRITEONLY, kVertices, sizeof(DDSURFACEDESC2), true},
      {0, 100, DDSCAPS_WRITEONLY, kIndices, sizeof(DDSURFACEDESC2), true},
      {100, 1, 0, kVertices, sizeof(DDSURFACEDESC2), false},
      {100, 1, DDSCAPS_WRITEONLY, 0, sizeof(DDSURFACEDESC2), false},
      {100, 1, DDSCAPS_WRITEONLY, kVertices | DDSCAPS2_COMMANDBUFFER, sizeof(DDSURFACEDESC2), false},
      {100, 1, DDSCAPS_WRITEONLY, kIndices | DDSCAPS2_NPATCHES, sizeof(DDSURFACEDESC2), false},
      {100, 1, DDSCAPS_WRITEONLY, kVertices, sizeof(DDSURFACEDESC), false},
      {0x8001, 0x1000, DDSCAPS_WRITEONLY, kVertices, sizeof(DDSURFACEDESC2), false},
      {0x10000, 0x10000, DDSCAPS_WRITEONLY, kVertices, sizeof(DDSURFACEDESC2), false},  // 0 in 32 bits
      {0x10001, 0x10000, DDSCAPS_WRITEONLY, kVertices, sizeof(DDSURFACEDESC2), false}};
  // Both kinds are offered, so a refusal can come only from the description.
  Start(host::PlainProfile(), 32, {{"DirectX.VertexBuffers", 0x101}});
  DD_DIRECTDRAW_GLOBAL directDraw = {};
  directDraw.dhpdev = Display().Pdev();
  for (const Case& test : kCases) {
    SCOPED_TRACE(&test - kCases);
    DDSURFACEDESC2 description = {};
    description.dwSize = test.size;
    description.dwWidth = test.width;
    description.dwHeight = test.height;
    description.ddsCaps.dwCaps = DDSCAPS_EXECUTEBUFFER | test.caps;
    description.ddsCapsEx.dwCaps2 = test.caps2;
    auto* older = reinterpret_cast<DDSURFACEDESC*>(&description);
    DD_CANCREATESURFACEDATA question = {&directDraw, older, 0, 1, nullptr};
    // The driver answers in each case, also when it refuses. The verdict itself is in ddRVal.
    EXPECT_EQ(DdCanCreateD3DBuffer(&question), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(question.ddRVal, test.isGood ? DD_OK : E_NOTIMPL);

    DD_SURFACE_GLOBAL global = {};
    DD_SURFACE_LOCAL local = {};
    local.lpGbl = &global;
    DD_SURFACE_LOCAL* list[] = {&local};
    // The same description goes to creation even after a refusal, so creation has to check it
    // again.
    DD_CREATESURFACEDATA create = {&directDraw, older, list, 1, 1, nullptr};
    EXPECT_EQ(DdCreateD3DBuffer(&create), DDHAL_DRIVER_HANDLED);
    EXPECT_EQ(create.ddRVal, test.isGood ? DD_OK : E_NOTIMPL);
    EXPECT_EQ(global.dwReserved1 != 0, test.isGood);
    // Refused surfaces are destroyed as well, so the call has to cope with a dwReserved1 of 0.
    DD_DESTROYSURFACEDATA destroy = {&directDraw, &local, 1, nullptr};
    EXPECT_EQ(DdDestroyD3DBuffer(&destroy), DDHAL_DRIVER_HANDLED);
  }
}

}  // namespace
