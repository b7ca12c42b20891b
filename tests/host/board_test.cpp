#include "host/board/board.h"

#include <gtest/gtest.h>

#include "platform/kernel.h"

namespace host {
namespace {

TEST(Board, RegistersAnswerThroughTheirWindow) {
  Board board({});
  KernelStoreRegister(board.Registers() + kMmio8FC, 7);
  EXPECT_EQ(KernelLoadRegister(board.Registers() + kMmio8FC), 7u);
  EXPECT_EQ(KernelLoadRegister(board.Registers() + kMmioBusStatus) & 0x57, 0x50u);
}

}  // namespace
}  // namespace host
