/*
 * Compiles vertex shaders from blocks in client memory and checks the programs that come out, the
 * refusal of false sizes and the state after a failed allocation. ClientBlock lays size words and
 * tokens right before forbidden pages, CShaderSource reads them, and HwProgramCompileVsFunc or
 * HwProgramCompileVs turns the source into a CHwProgram. A source has to be read successfully
 * before it is compiled.
 */
#include "driver/shaders/hw_program.h"

#include <gtest/gtest.h>

#include "host/engine/books.h"
#include "host/engine/process.h"
#include "tests/shaders/vs/assembler.h"

namespace {

// In the calling process's memory, right before pages that nobody may touch.
class ClientBlock {
 public:
  ClientBlock(const std::vector<uint32_t>& words) : data_(host::Process::Current().Allocate(4 * words.size())) {
    memcpy(data_, words.data(), 4 * words.size());
  }
  ~ClientBlock() { host::Process::Current().Free(data_); }
  ClientBlock(const ClientBlock&) = delete;
  ClientBlock& operator=(const ClientBlock&) = delete;
  operator const void*() const { return data_; }

 private:
  void* data_;
};

std::vector<uint32_t> Join(std::vector<uint32_t> head, const Tokens& tail) {
  head.insert(head.end(), tail.begin(), tail.end());
  return head;
}

// Has one input, v0, and one defined constant, c5. The tests count on both.
const Tokens& Shader() {
  static const Tokens tokens =
      Assemble("vs.1.1", "dcl 0 0, v0", "def c5, 1, 0.5, 0, -2", "add oPos, v0, c5", "mov oT0, v0");
  return tokens;
}

}  // namespace

TEST(HwProgram, ShadersAreCompiledForBothWaysOfTheirCoordinates) {
  const uint32_t bytes = 4 * Shader().size();
  const ClientBlock block(Join({7, bytes}, Shader()));
  CShaderSource source;
  ASSERT_TRUE(source.ReadFunction(block));
  CHwProgram program;
  ASSERT_EQ(HwProgramCompileVsFunc(&program, source, TRUE), 0);
  EXPECT_EQ(program.image, ShaderObjGetImage(program.compiled[1]));
  EXPECT_GT(program.imageBytes, 0u);
  ASSERT_EQ(program.constants.Size(), 1u);
  EXPECT_EQ(program.constants[0].constantRegister, 5u);
  const VsDeclRecord* records;
  uint32_t count = 0;
  ASSERT_TRUE(ProgramFetchInputDecls(&program, &records, &count));
  EXPECT_EQ(count, 1u);

  // The second call changes nothing and returns false. The option must reach both compiled
  // programs, not only the one in use.
  EXPECT_TRUE(HwProgramSetOption(&program, kPropPointSize, 1));
  EXPECT_FALSE(HwProgramSetOption(&program, kPropPointSize, 1));
  for (const CHwVertexProgram* compiled : program.compiled)
    EXPECT_EQ(ShaderObjGetProperty(compiled, kPropPointSize), 1u);
}

TEST(HwProgram, ShaderBlocksThatLieAreRefused) {
  const uint32_t bytes = 4 * Shader().size();
  // Here isRead is about reaching the memory, and result about what is found there. Some sizes
  // wrap when added in 32 bits: 0xFFFFFFF4 + (bytes + 12) is just bytes, so the sum alone wouldn't
  // give them away.
  const struct {
    uint32_t declarationBytes, codeBytes;
    bool isRead;
    HRESULT result;
  } kCases[] = {
      {0, bytes, true, 0},
      {0, 0, true, 0},
      {bytes, 0, true, 0},
      {4, bytes - 4, true, D3DERR_INVALIDCALL},  // the code lacks its version
      {3, bytes - 3, true, D3DERR_INVALIDCALL},
      {0, bytes - 4, true, D3DERR_INVALIDCALL},
      {0, 3, true, D3DERR_INVALIDCALL},
      {0, bytes + 4096, false, 0},
      {4096, bytes, false, 0},
      {0xFFFFFFFC, bytes, false, 0},
      {0xFFFFFFF4, bytes + 12, false, 0},
      {bytes, 0xFFFFFFFF, false, 0},
      {0x80000000, 0x80000000, false, 0},
  };
  for (const auto& test : kCases) {
    SCOPED_TRACE(testing::Message() << test.declarationBytes << ", " << test.codeBytes);
    const ClientBlock block(Join({7, test.declarationBytes, test.codeBytes}, Shader()));
    CShaderSource source;
    ASSERT_EQ(source.ReadCombined(block), test.isRead);
    if (!test.isRead) continue;
    CHwProgram program;
    uint32_t inputs = 0;
    EXPECT_EQ(HwProgramCompileVs(&program, source, FALSE, TRUE, &inputs), test.result);
    // A block without code succeeds but leaves no image and no inputs.
    const bool isCompiled = test.codeBytes && !test.result;
    EXPECT_EQ(program.image != nullptr, isCompiled);
    EXPECT_EQ(inputs, isCompiled ? 1u : 0u);
  }
  CShaderSource source;
  EXPECT_FALSE(source.ReadCombined(nullptr));
  // The first word would be the last one of the address space, and the next would wrap to 0.
  EXPECT_FALSE(source.ReadFunction(reinterpret_cast<const void*>(0xFFFFFFFC)));
}

// The next try gives a whole program.
TEST(HwProgram, RefusedMemoryLeavesNoHalfProgram) {
  const host::Books books;
  const ClientBlock block(Join({7, uint32_t(4 * Shader().size())}, Shader()));
  CHwProgram program;
  for (uint32_t k = 1;; ++k) {
    SCOPED_TRACE(k);
    // Refuses the k-th allocation, for rising k, until an attempt asks for fewer and so runs
    // undisturbed. All attempts share one program object, so what a failed one leaves behind must
    // not spoil the next.
    host::RefuseAllocation(k);
    CShaderSource source;
    const bool works = source.ReadFunction(block) && !HwProgramCompileVsFunc(&program, source, TRUE);
    const bool happened = host::AllocationsAsked() >= k;
    // Ends the refusal before the checks, which may allocate, too.
    host::RefuseAllocation(0);
    EXPECT_EQ(program.image != nullptr, works);
    EXPECT_EQ(program.current != nullptr, works);
    if (!happened) {
      EXPECT_TRUE(works);
      break;
    }
  }
}
