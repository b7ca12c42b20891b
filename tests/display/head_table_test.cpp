#include "driver/display/head_table.h"

#include "driver/core/geometry.h"
#include "tests/session/session.h"

namespace {

class HeadTable : public testing::Test {
 protected:
  void SetUp() override {
    ASSERT_TRUE(session.Load() && session.EnableHead(0));
    table = session.Pdev()->adapter->headTable;
    ASSERT_NE(table, nullptr);
    for (uint32_t head = 0; head < kMaximumHeads; ++head) table->heads[head].outputs = {};
    table->mirror->outputs = {};
  }

  Session session;
  CHeadTable* table = nullptr;
};

}  // namespace

TEST_F(HeadTable, FindsOutputsInHeadsBeforeTheMirror) {
  table->heads[0].outputs.outputs[0] = {1, 0, 0, 3, 0, 0};
  table->heads[2].outputs.outputs[1] = {1, 1, 0, 2, 0, 0};
  table->mirror->outputs.outputs[1] = {1, 0, 0, 1, 0, 0};
  table->mirror->outputs.outputs[3] = {1, 0, 0, 0, 0, 0};

  EXPECT_EQ(FindHeadForOutput(table, 1), 2);
  EXPECT_EQ(HeadRecordOfOutput(table, 1), &table->heads[2]);
  EXPECT_EQ(OutputPipe(table, 1), 2);
  EXPECT_EQ(HeadRecordOfOutput(table, 3), table->mirror);
  EXPECT_EQ(OutputPipe(table, 3), 0);
  EXPECT_EQ(OutputPipe(table, 2), -1);
  EXPECT_EQ(HeadOutputPipe(table, 0, 0), 3);
  EXPECT_EQ(HeadOutputPipe(table, 0, 1), -1);
  EXPECT_EQ(MirrorRecordFirstOutput(table), 1);

  // The mirror's first output is counted once.
  std::vector<uint32_t> found;
  for (uint32_t n = 0, output; OutputEnumerate(table, n, &output); ++n) found.push_back(output);
  EXPECT_EQ(found, (std::vector<uint32_t>{0, 1, 3}));
  uint32_t output;
  EXPECT_TRUE(FindOutputOfPipe(table, 3, 0, &output));
  EXPECT_EQ(output, 0u);
  EXPECT_FALSE(FindOutputOfPipe(table, 3, 1, &output));

  for (uint32_t none : {4u, 5u, 0xFFFFFFFFu}) {
    EXPECT_EQ(OutputPipe(table, none), -1);
    EXPECT_FALSE(IsOutputOnHead(table, 0, none));
  }
}

TEST_F(HeadTable, DividesTheDesktopAmongTheOutputs) {
  struct Case {
    const char* what;
    uint32_t width, height, rotation, columns, rows, column, row;
    RECTL expected;
  };
  static constexpr Case kCases[] = {
      {"two columns", 2048, 768, 0, 2, 1, 1, 0, {1024, 0, 2048, 768}},
      {"2 x 2", 2048, 1536, 0, 2, 2, 1, 1, {1024, 768, 2048, 1536}},
      {"turned", 768, 1024, 1, 1, 1, 0, 0, {0, 0, 1024, 768}},
      {"no grid", 800, 600, 0, 0, 0, 0, 0, {0, 0, 800, 600}},
  };
  for (const Case& test : kCases) {
    SCOPED_TRACE(test.what);
    HeadRecord& record = table->heads[1];
    record.mode = {};
    record.mode.width = test.width;
    record.mode.height = test.height;
    record.mode.rotation = test.rotation;
    record.outputs.columns = test.columns;
    record.outputs.rows = test.rows;
    record.outputs.outputs[2] = {1, test.column, test.row, 0, 0, 0};
    RECTL rect = {};
    ASSERT_TRUE(HeadOutputRect(table, 2, 1, &rect));
    EXPECT_TRUE(RectEqual(rect, test.expected))
        << rect.left << ' ' << rect.top << ' ' << rect.right << ' ' << rect.bottom;
    EXPECT_FALSE(HeadOutputRect(table, 0, 1, &rect));
  }
}
