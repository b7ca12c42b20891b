/*
 * Writes of several megabytes go through a dump buffer, and the files it leaves are compared byte
 * for byte. Full buffers go to numbered files, and closing writes the rest under the plain name.
 */
#include "driver/core/dump_buffer.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/engine/engine.h"

namespace {

constexpr uint32_t kMega = 1 << 20;

TEST(DumpBuffer, GrowsForLargeWritesAndFlushesForOthers) {
  const host::Books books;
  std::vector<uint8_t> bytes(5 * kMega);
  // The second term shifts the pattern every 4096 bytes, so misplaced pages don't look alike.
  for (uint32_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(i * 7 + i / 4096);
  auto part = [&](uint32_t count) { return std::vector(bytes.begin(), bytes.begin() + count); };

  DumpBuffer* buffer = DumpBufferCreate(u"c:\\small");
  DumpBufferAppend(buffer, bytes.data(), 3 * kMega);
  // Doesn't fit behind the first 3 MB, so those go to file 000; the next append pushes these 2 MB
  // to 001.
  DumpBufferAppend(buffer, bytes.data(), 2 * kMega);
  DumpBufferAppend(buffer, bytes.data(), 3 * kMega - 1);
  DumpBufferClose(buffer);
  ASSERT_TRUE(host::FindFile(u"\\??\\c:\\small000") && host::FindFile(u"\\??\\c:\\small001"));
  EXPECT_EQ(*host::FindFile(u"\\??\\c:\\small000"), part(3 * kMega));
  EXPECT_EQ(*host::FindFile(u"\\??\\c:\\small001"), part(2 * kMega));
  ASSERT_TRUE(host::FindFile(u"\\??\\c:\\small"));
  EXPECT_EQ(*host::FindFile(u"\\??\\c:\\small"), part(3 * kMega - 1));

  buffer = DumpBufferCreate(u"c:\\large");
  DumpBufferAppend(buffer, bytes.data(), 100);
  DumpBufferAppend(buffer, bytes.data(), 5 * kMega);
  // The 100 bytes move along into the larger buffer and no file is written.
  EXPECT_EQ(buffer->capacity, 8 * kMega);
  host::RefuseAllocation(1);
  // One size can't be allocated, the other would wrap when added to the bytes held. Both are
  // dropped whole.
  for (uint32_t tooMuch : {9 * kMega, 0xFFFFFFF0u}) DumpBufferAppend(buffer, bytes.data(), tooMuch);
  host::RefuseAllocation(0);
  EXPECT_EQ(host::FindFile(u"\\??\\c:\\large000"), nullptr);
  DumpBufferClose(buffer);
  ASSERT_TRUE(host::FindFile(u"\\??\\c:\\large"));
  EXPECT_EQ(host::FindFile(u"\\??\\c:\\large")->size(), 5 * kMega + 100);

  // Creation fails at each of its first three allocations, and the other calls accept the null it
  // returns.
  for (uint32_t k = 1; k <= 3; ++k) {
    host::RefuseAllocation(k);
    buffer = DumpBufferCreate(u"c:\\none");
    EXPECT_EQ(buffer, nullptr);
    DumpBufferAppend(buffer, bytes.data(), 1);
    DumpBufferClose(buffer);
  }
  host::RefuseAllocation(0);
  EXPECT_EQ(books.Left(), "");
}

}  // namespace
