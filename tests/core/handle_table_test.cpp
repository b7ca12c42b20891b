#include "driver/core/handle_table.h"

#include <gtest/gtest.h>

#include <vector>

#include "host/engine/engine.h"

namespace {

struct Resource : DevObject {
  explicit Resource(int* alive) : alive(alive) { ++*alive; }
  ~Resource() { --*alive; }
  int* alive;
};

TEST(HandleTable, HoldsWhatClientsChoose) {
  int alive = 0;
  HandleTable<Resource> table;
  auto* first = new Resource(&alive);
  auto* second = new Resource(&alive);
  EXPECT_TRUE(HandleSlotInsert(&table, first, 5));
  EXPECT_FALSE(HandleSlotInsert(&table, second, 5));
  EXPECT_TRUE(HandleSlotInsert(&table, HandleReserved<Resource>(), 2));
  EXPECT_FALSE(HandleSlotInsert(&table, second, 2));
  EXPECT_EQ(HandleSlotGet(&table, 5), first);
  for (uint32_t empty : {0u, 2u, 6u, 0xFFFFFFFFu}) EXPECT_EQ(HandleSlotGet(&table, empty), nullptr);

  // Sizes that wrap, and one that there is no memory for.
  host::RefuseAllocation(1);
  for (uint32_t wild : {0xFFFFFFFFu, 0x3FFFFFFFu, 0x40000000u, 1000u}) {
    EXPECT_FALSE(HandleSlotInsert(&table, second, wild)) << wild;
    HandleSlotSet(&table, wild, second);
    HandleSlotClear(&table, wild);
  }
  host::RefuseAllocation(0);
  EXPECT_EQ(table.Size(), 6u);

  HandleSlotSet(&table, 2, second);
  EXPECT_TRUE(HandleTableResize(&table, 9, HandleReserved<Resource>()));
  HandleSlotSet(&table, 0, new Resource(&alive));
  std::vector<Resource*> called;
  HandleTableForEach(&table, [&](Resource* resource, CPdev*) { called.push_back(resource); }, nullptr);
  EXPECT_EQ(called, (std::vector{second, first}));
  HandleTableDestroyAll(&table);
  EXPECT_EQ(alive, 0);
  EXPECT_EQ(table.Size(), 0u);
}

TEST(ClientRecord, CopiesKeepToTheirOwnData) {
  const host::Books books;
  uint8_t data[] = {1, 2, 3, 4}, less[3] = {};
  ClientRecord record, small;
  record.description[10] = 77;
  record.data = data;
  record.dataBytes = sizeof(data);
  small.data = less;
  small.dataBytes = sizeof(less);

  ClientRecord* copy = ClientRecordClone(&record);
  ASSERT_TRUE(copy);
  EXPECT_EQ(copy->description[10], 77u);
  data[3] = 9;
  EXPECT_EQ(copy->data[3], 4);
  EXPECT_FALSE(ClientRecordCopyData(&small, copy));
  EXPECT_TRUE(ClientRecordCopyData(copy, &small));
  EXPECT_EQ(copy->data[2], 0);
  EXPECT_EQ(copy->data[3], 4);
  delete copy;

  for (uint32_t k = 1; k <= 2; ++k) {
    host::RefuseAllocation(k);
    EXPECT_EQ(ClientRecordClone(&record), nullptr);
  }
  host::RefuseAllocation(0);
  EXPECT_EQ(books.Left(), "");
}

}  // namespace
