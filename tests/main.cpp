#include <sys/syscall.h>
#include <sys/utsname.h>
#include <unistd.h>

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

// An emulator names the machine that it plays. All four gigabytes are the program's there, and looking for leaks would
// never end. Nor does a 32-bit program have the addresses to keep much of what it has freed.
extern "C" __attribute__((no_sanitize("address"))) const char* __asan_default_options() {
  utsname system;
  syscall(SYS_uname, &system);  // the sanitizer doesn't run yet, and its uname() with it
  return system.machine[0] == 'i' ? "quarantine_size_mb=32:full_address_space=1:detect_leaks=0"
                                  : "quarantine_size_mb=32";
}

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  testing::UnitTest::GetInstance()->listeners().Append(new GivenPrinter);
  return RUN_ALL_TESTS();
}
