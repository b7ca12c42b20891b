#include "host/engine/engine.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/kernel.h"

namespace {

TEST(GuardedAccess, FaultsAnswerFalseAndKeepWhatWasCopied) {
  host::Process process, other;
  host::InProcess context(process);
  constexpr uint32_t kPage = 4096;
  // Two pages, of which the application uses the end; a closed one follows.
  auto* user = static_cast<uint8_t*>(process.Allocate(kPage + 8));
  auto* second = user + 8;
  std::memset(user, 7, kPage + 8);
  uint8_t kernel[2 * kPage] = {};

  EXPECT_TRUE(KernelCopyFromUser(kernel, user, kPage + 8));
  EXPECT_EQ(kernel[kPage + 7], 7);
  EXPECT_EQ(kernel[kPage + 8], 0);
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, kPage + 9));
  EXPECT_FALSE(KernelCopyFromUser(kernel, kernel + 100, 4));
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, 0xFFFFFFFF));
  EXPECT_FALSE(KernelCopyToUser(nullptr, kernel, 4));

  process.Protect(second, kPage, host::Access::Read);
  std::memset(kernel, 9, sizeof(kernel));
  EXPECT_FALSE(KernelCopyToUser(second - 5, kernel, 11));
  EXPECT_EQ(second[-5], 9);
  EXPECT_EQ(second[0], 7);
  EXPECT_TRUE(KernelCopyFromUser(kernel, second, 1));
  EXPECT_TRUE(KernelProbeUserWrite(second - 1));
  EXPECT_FALSE(KernelProbeUserWrite(second));

  {
    host::InProcess elsewhere(other);
    EXPECT_FALSE(KernelCopyFromUser(kernel, user, 1));
    EXPECT_FALSE(KernelProbeUserWrite(user));
    EXPECT_TRUE(KernelIsUserRange(user, 1));
  }
  process.Free(user);
  EXPECT_FALSE(KernelCopyFromUser(kernel, user, 1));
}

}  // namespace
