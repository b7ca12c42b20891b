#include <iostream>

#include <gtest/gtest.h>

#include "tests/random.h"

namespace {

// Says how to repeat what has failed.
class GivenPrinter : public testing::EmptyTestEventListener {
  void OnTestStart(const testing::TestInfo&) override { given.clear(); }
  void OnTestEnd(const testing::TestInfo& test) override {
    if (!test.result()->Failed() || given.empty()) return;
    std::cout << "Again: ";
    for (const auto& [name, value] : given) std::cout << name << '=' << value << ' ';
    std::cout << "./check --gtest_filter=" << test.test_suite_name() << '.' << test.name() << std::endl;
  }
};

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  testing::UnitTest::GetInstance()->listeners().Append(new GivenPrinter);
  return RUN_ALL_TESTS();
}
