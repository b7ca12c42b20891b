#include "driver/core/profiles.h"

#include <string>

#include "tests/core/config_fixture.h"

namespace {

constexpr uint32_t kProcess = 100, kOther = 200;

class Profiles : public testing::Test {
 protected:
  void Start() {
    ASSERT_TRUE(ConfigModuleInit(device));
    ASSERT_TRUE(ProfileModuleInit(device));
    store = device->adapter->profiles;
    accessor = device->adapter->profileAccessor;
  }

  ConfigBoard board;
  ConfigDevice device{board};
  CAppProfileStore* store = nullptr;
  const AppProfileAccessor* accessor = nullptr;
};

}  // namespace

TEST_F(Profiles, OverrideTheSettingsOfTheBoard) {
  board.miniport.SetOption("3D.AAMode", 0x5F);
  board.miniport.SetOption("3D.TEFilteringOptions", 0x7F000000);
  board.miniport.SetOption("3D.FlipOnVBlank", 9);
  board.miniport.SetOption("OGL.WideSpan", 5);
  Start();
  const struct {
    uint32_t AppProfileRecord::*field;
    uint32_t (*read)(const AppProfileAccessor*, uint32_t);
    std::vector<uint32_t> byCode;  // from code 0, which leaves the board's setting
  } kRows[] = {
      {&AppProfileRecord::aaMode, AppProfileAAMode, {0x5F, 0x52, 0x53, 0x50, 0x51, 0x54}},
      {&AppProfileRecord::teFilteringOptions,
       AppProfileTEFilteringOptions,
       {0x7F000000, 0x7FFFFFFF, 0x7F020202, 0x7F020303}},
      {&AppProfileRecord::flipOnVBlank, AppProfileFlipOnVBlank, {9, 3, 1, 2}},
      {&AppProfileRecord::wideSpan, AppProfileWideSpan, {5, 0, 1}},
      {&AppProfileRecord::tintamaraFullScreen, AppProfileTintamaraFullScreen, {0, 0, 1}},
      {&AppProfileRecord::overlay, AppProfileOverlay, {0, 0, 1}},
      {&AppProfileRecord::alternateVendor, AppProfileAlternateVendor, {0, 0, 1}},
      {&AppProfileRecord::independentBackBuffers, AppProfileIndependentBackBuffers, {0, 0, 1}},
      {&AppProfileRecord::stereo, AppProfileStereo, {0, 0, 1}},
      {&AppProfileRecord::stereoZ, AppProfileStereoZ, {0, 0, 1}},
      {&AppProfileRecord::oglVersion, AppProfileOglVersion, {0, 1, 2, 3}},
  };
  for (const auto& row : kRows) {
    for (uint32_t code = 0; code < row.byCode.size(); ++code) {
      AppProfileRecord record = {};
      record.*row.field = code;
      ASSERT_TRUE(AppProfileAddByName(store, "app", &record));
      AppProfileBindProcess(store, kProcess, "app");
      EXPECT_EQ(row.read(accessor, kProcess), row.byCode[code]) << "row " << &row - kRows << ", code " << code;
    }
  }
}

// Its bits are set and cleared one by one, and the others stay.
TEST_F(Profiles, SmoothTheSameWhateverTheBoardDoes) {
  for (const uint32_t mode : {0x50, 0x5F}) {
    ConfigBoard other;
    ConfigDevice head(other);
    other.miniport.SetOption("3D.AAMode", mode);
    ASSERT_TRUE(ConfigModuleInit(head) && ProfileModuleInit(head));
    constexpr uint32_t kExpected[] = {0x52, 0x53, 0x50, 0x51, 0x54};
    for (uint32_t code = 1; code <= 5; ++code) {
      const AppProfileRecord record = {.aaMode = code};
      ASSERT_TRUE(AppProfileAddByName(head->adapter->profiles, "app", &record));
      AppProfileBindProcess(head->adapter->profiles, kProcess, "app");
      EXPECT_EQ(AppProfileAAMode(head->adapter->profileAccessor, kProcess), kExpected[code - 1]) << mode;
    }
  }
}

TEST_F(Profiles, DefaultRecordSaysWhatTheBoardIsSetTo) {
  struct Row {
    const char* key;
    uint32_t value;
    uint32_t AppProfileRecord::*field;
    uint32_t code;
  };
  for (const Row& row : std::initializer_list<Row>{
           {"3D.AAMode", 0x50, &AppProfileRecord::aaMode, 3},
           {"3D.AAMode", 0x51, &AppProfileRecord::aaMode, 4},
           {"3D.AAMode", 0x52, &AppProfileRecord::aaMode, 1},
           {"3D.AAMode", 0x53, &AppProfileRecord::aaMode, 2},
           {"3D.AAMode", 0x54, &AppProfileRecord::aaMode, 5},
           {"3D.TEFilteringOptions", 0x7FFFFFFF, &AppProfileRecord::teFilteringOptions, 1},
           {"3D.TEFilteringOptions", 0x020202, &AppProfileRecord::teFilteringOptions, 2},
           {"3D.TEFilteringOptions", 0x020303, &AppProfileRecord::teFilteringOptions, 3},
           {"3D.TEFilteringOptions", 1, &AppProfileRecord::teFilteringOptions, 0},
           {"3D.FlipOnVBlank", 1, &AppProfileRecord::flipOnVBlank, 2},
           {"3D.FlipOnVBlank", 2, &AppProfileRecord::flipOnVBlank, 3},
           {"3D.FlipOnVBlank", 3, &AppProfileRecord::flipOnVBlank, 1},
           {"3D.TintamaraFullScreen", 1, &AppProfileRecord::tintamaraFullScreen, 2},
           {"3D.TintamaraFullScreen", 2, &AppProfileRecord::tintamaraFullScreen, 0},
           {"OGL.WideSpan", 1, &AppProfileRecord::wideSpan, 2},
           {"OGL.Overlay", 1, &AppProfileRecord::overlay, 2},
           {"OGL.AlternateVendor", 2, &AppProfileRecord::alternateVendor, 1},
           {"OGL.Version", 0x101, &AppProfileRecord::oglVersion, 1},
           {"OGL.Version", 0x102, &AppProfileRecord::oglVersion, 2},
           {"OGL.Version", 0x103, &AppProfileRecord::oglVersion, 3},
       }) {
    ConfigBoard other;
    ConfigDevice head(other);
    other.miniport.SetOption(row.key, row.value);
    ASSERT_TRUE(ConfigModuleInit(head));
    ASSERT_TRUE(ProfileModuleInit(head));
    EXPECT_EQ(AppProfileDefaultRecord(head->adapter->profiles)->*row.field, row.code) << row.key << " = " << row.value;
  }
}

TEST_F(Profiles, AreFoundByNameInAnyCase) {
  Start();
  AppProfileRecord record = {.oglVersion = 1};
  EXPECT_TRUE(AppProfileAddByName(store, "maze.exe", &record));
  record.oglVersion = 2;
  EXPECT_TRUE(AppProfileAddByName(store, "MAZE.exe", &record));
  EXPECT_EQ(AppProfileByName(store, "Maze.EXE")->oglVersion, 2u);
  EXPECT_FALSE(AppProfileExists(store, "maze"));
  AppProfileRemoveByName(store, "mAZE.exe");
  EXPECT_FALSE(AppProfileExists(store, "maze.exe"));
  EXPECT_EQ(AppProfileByName(store, "maze.exe"), AppProfileDefaultRecord(store));

  EXPECT_TRUE(AppProfileAddByName(store, std::string(1023, 'a').c_str(), &record));
  EXPECT_TRUE(AppProfileExists(store, std::string(1023, 'A').c_str()));
  EXPECT_FALSE(AppProfileAddByName(store, std::string(1024, 'a').c_str(), &record));
  EXPECT_FALSE(AppProfileAddByName(store, "", &record));
  EXPECT_FALSE(AppProfileAddByName(store, nullptr, &record));
  EXPECT_FALSE(AppProfileAddByName(store, "x", nullptr));
}

TEST_F(Profiles, ProcessesKeepTheProfileTheyWereBoundTo) {
  Start();
  AppProfileRecord record = {.oglVersion = 1};
  ASSERT_TRUE(AppProfileAddByName(store, "app", &record));
  AppProfileBindProcess(store, kProcess, "APP");
  AppProfileBindProcess(store, kOther, "unknown");
  AppProfileBindProcess(store, 0, "app");
  record.oglVersion = 2;
  ASSERT_TRUE(AppProfileAddByName(store, "app", &record));
  EXPECT_EQ(AppProfileOglVersion(accessor, kProcess), 1u);
  AppProfileBindProcess(store, kProcess, "app");
  EXPECT_EQ(AppProfileOglVersion(accessor, kProcess), 2u);

  // Whoever isn't bound follows the current default.
  AppProfileRecord written = {.oglVersion = 9};
  AppProfileSetDefault(store, 1, &written);
  EXPECT_EQ(AppProfileOglVersion(accessor, kOther), 3u);
  AppProfileSelectDefault(store, 1);
  EXPECT_EQ(AppProfileOglVersion(accessor, kOther), 9u);
  EXPECT_EQ(AppProfileById(store, 0), AppProfileDefaultRecord(store));
  AppProfileRemoveById(store, kProcess);
  EXPECT_EQ(AppProfileOglVersion(accessor, kProcess), 9u);

  // Process 0 is the caller.
  uint32_t caller = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(EngGetCurrentProcessId()));
  AppProfileBindProcess(store, caller, "app");
  EXPECT_EQ(AppProfileOglVersion(accessor, 0), 2u);
}

TEST_F(Profiles, LeaveNothingBehindWhenMemoryIsRefused) {
  ASSERT_TRUE(ConfigModuleInit(device));
  const host::Books books;
  for (uint32_t k : {1u, 2u}) {
    host::RefuseAllocation(k);
    EXPECT_FALSE(ProfileModuleInit(device));
    EXPECT_EQ(books.Left(), "");
    EXPECT_EQ(device->adapter->profiles, nullptr);
  }
  ASSERT_TRUE(ProfileModuleInit(device));
  AppProfileRecord record = {};
  host::RefuseAllocation(1);
  EXPECT_FALSE(AppProfileAddByName(device->adapter->profiles, "app", &record));
  EXPECT_FALSE(AppProfileExists(device->adapter->profiles, "app"));
}
