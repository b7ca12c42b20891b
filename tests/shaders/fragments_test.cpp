/*
 * Checks that the host's vertex engine finds no fault in the driver's program fragments, which are
 * slices of one shared code array and get kHwEnd appended before they are read.
 */
#include <gtest/gtest.h>

#include "driver/shaders/fragments.h"
#include "driver/shaders/vs/hw_encoder.h"
#include "host/board/vertex_engine.h"

namespace {

TEST(ProgramFragments, SatisfyTheEngine) {
  for (const ProgramFragment& fragment : kFragments) {
    std::vector<HwInstruction> program(kFragmentCode + fragment.first,
                                       kFragmentCode + fragment.first + fragment.instructions);
    program.push_back(kHwEnd);
    const host::chip::VertexProgram taken(program[0].words, program.size());
    EXPECT_EQ(taken.Fault(), "") << "fragment " << &fragment - kFragments;
  }
}

}  // namespace
