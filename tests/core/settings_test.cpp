/*
 * Runs ConfigModuleInit on small test boards and checks which values the settings take from
 * defaults, stored options, parameters, shared board data and the head's replies. Most cases are
 * rows of one table: a row arranges its board, the module starts, and a reader fetches one value.
 * Arranging has to come first, since the settings are worked out while the module starts. The
 * other tests follow two devices on one board, an oversized stored value, and a start during which
 * allocations fail one after the other.
 */
#include "driver/core/settings.h"

#include <bit>
#include <functional>

#include "driver/core/options.h"
#include "tests/core/config_fixture.h"

namespace {

// One row of the table. The chip word goes to the board's constructor, arrange runs between making
// the device and starting the module, and read runs after that.
struct SettingCase {
  const char* what;
  uint32_t chipWord;
  std::function<void(host::Miniport&, CPdev*)> arrange;
  std::function<uint32_t(CPdev*)> read;
  uint32_t expected;
};

// Generic, so that it serves both Setting and HeadSetting: SettingValue is chosen by the type of
// the argument.
auto Of(auto setting) {
  return [setting](CPdev* pdev) { return SettingValue(pdev, setting); };
}
auto Stored(const char* key, uint32_t value) {
  return [=](host::Miniport& miniport, CPdev*) { miniport.SetOption(key, value); };
}
auto HeadParam(uint32_t id, uint32_t value) {
  // The head's number is taken when the row runs, because no device exists yet when the table is
  // built.
  return [=](host::Miniport& miniport, CPdev* pdev) { miniport.SetParameter(id, value, pdev->headIndex); };
}
auto Features(uint32_t features) {
  return [=](host::Miniport& miniport, CPdev*) { miniport.Shared().boardFeatures = features; };
}
// The head's answer for the mode, if it was asked about the configuration that it runs.
auto AnsweredMode(uint32_t ModeRecord::*field, uint32_t value) {
  // Changes the reply to each request that applies a configuration. The field is a member pointer,
  // so one helper serves the pixel mode and the output mask.
  return [=](host::Miniport& miniport, CPdev*) {
    miniport.AlterReply(kRequestApplyConfig, [=](host::Reply& reply) {
      auto& answer = *reinterpret_cast<ApplyConfigReply*>(reply.bytes.data());
      answer.mode.*field = value;
      // A request whose first entry has kind 0 gets an answer marked invalid. A head that was
      // asked about the wrong configuration therefore doesn't show the arranged value, and the row
      // fails.
      answer.valid &= static_cast<const ApplyConfigRequest*>(reply.input)->config.kinds[0].kind != 0;
    });
  };
}
// Runs a before b, so where both write the same thing, b's value stays.
auto Both(auto a, auto b) {
  return [=](host::Miniport& miniport, CPdev* pdev) { a(miniport, pdev), b(miniport, pdev); };
}
void Nothing(host::Miniport&, CPdev*) {}

// Pairs of rows stand on both sides of a decision. A clock word of 0x10000 | 150 counts as slow
// and 151 as fast, so the upper half must be left out of the comparison: as a whole the first word
// would be the larger. A stored 512 is capped to 128, while 100 passes. Rows that expect a bit to
// be absent set the others, as 0xFFFFDFFF does for 0x2000, so that testing a wrong bit shows up.
// 0x40ACCCCD is 5.4 as a float.
const SettingCase kCases[] = {
    {"plain default", 1, Nothing, Of(Setting::AAMode), 82},
    {"stored value", 1, Stored("3D.AAMode", 7), Of(Setting::AAMode), 7},
    {"longest key", 1, Stored("DirectX.OffscreenPlainYUY2ForcePitchEqualToWidth", 1),
     Of(Setting::OffscreenPlainYUY2ForcePitchEqualToWidth), 1},
    {"unreadable value", 1,
     Both(Stored("3D.AAMode", 7),
          [](auto& m, CPdev*) {
            // With the read failing, the stored 7 can't be seen and the default of 82 has to
            // stand.
            m.AlterReply(kRequestReadValue, [](host::Reply& reply) { reply.succeeds = false; });
          }),
     Of(Setting::AAMode), 82},

    {"early chip", 1, Nothing, Of(Setting::FragSize), std::bit_cast<uint32_t>(4.0f)},
    {"early chip", 1, Nothing, Of(Setting::MemLevels), 0x3FFF8842},
    {"early chip", 1, Nothing, Of(Setting::TEDLFCounters), 0x4087},
    {"early chip", 1, Nothing, Of(Setting::CullNoneMode), 0},
    {"late chip", 0x410, Nothing, Of(Setting::FragSize), 0x40ACCCCD},
    {"late chip", 0x410, Nothing, Of(Setting::MemLevels), 0x3FF00842},
    {"late chip", 0x410, Nothing, Of(Setting::TEDLFCounters), 0x1E4087},
    {"late chip", 0x410, Nothing, Of(Setting::CullNoneMode), 1},
    {"fast clears allowed", 0x40, [](auto& m, CPdev*) { m.Shared().clearOptions = 8; }, Of(Setting::EnableZinit), 1},
    {"chip without fast clears", 1, [](auto& m, CPdev*) { m.Shared().clearOptions = 8; }, Of(Setting::EnableZinit), 0},
    {"slow clock", 1, [](auto& m, CPdev*) { m.Shared().clockB = 0x10000 | 150; }, Of(Setting::D3DEnable), 0},
    {"fast clock", 1, [](auto& m, CPdev*) { m.Shared().clockB = 151; }, Of(Setting::D3DEnable), 1},

    {"nothing said", 1, Nothing, Of(Setting::AGPSize), kUndecided},
    {"above the cap", 1, Stored("3D.AGPSize", 512), Of(Setting::AGPSize), 128},
    {"below the cap", 1, Stored("3D.AGPSize", 100), Of(Setting::AGPSize), 100},
    {"chip without", 0x1F01, Nothing, Of(Setting::VirtualMemory), 0},
    {"any value but 0", 0x2001, Nothing, Of(Setting::VirtualMemory), 1},
    {"switched off", 0x2001, Stored("System.VirtualMemory", 0), Of(Setting::VirtualMemory), 0},
    {"board without stereo", 1, Features(0), Of(Setting::StereoDisplayMode), kUndecided},
    {"board with stereo", 1, Features(0x100), Of(Setting::StereoDisplayMode), 1},
    {"stereo off", 1, Both(Features(0x100), [](auto& m, CPdev*) { m.Shared().stereoOff = 1; }),
     Of(Setting::StereoDisplayMode), 0},
    {"stored mode", 1, Both(Features(0x100), Stored("OGL.StereoDisplayMode", 2)), Of(Setting::StereoDisplayMode), 2},
    {"first variant", 1, Stored("OGL.DMAWriteEvent", 1), Of(Setting::DMAWriteEvent), 1},
    {"later variant", 2, Stored("OGL.DMAWriteEvent", 1), Of(Setting::DMAWriteEvent), 0},
    {"board without", 1, Features(0xFFFFDFFF), Of(Setting::ExtendedVolumeTexture), 0},
    {"board with", 1, Features(0x2000), Of(Setting::ExtendedVolumeTexture), 1},
    {"head without", 1, HeadParam(54, 1), Of(Setting::DxVaSupport), 0},
    {"forced", 1, Both(HeadParam(54, 1), Stored("DirectX.DxVaSupport", 2)), Of(Setting::DxVaSupport), 2},

    {"debug flag", 1, Stored("System.BmDebugFlags", 4), Of(Setting::TessaryEnable), 0},
    {"debug flag", 1, Stored("System.BmDebugFlags", 4), Of(Setting::HwPureDevice), 0},
    {"debug flag", 1, Stored("System.BmDebugFlags", 4), [](CPdev* pdev) { return pdev->adapter->registerMode; }, 1},
    {"other debug flags", 1, Stored("System.BmDebugFlags", ~4u), Of(Setting::HwPureDevice), 1},
    {"other debug flags", 1, Stored("System.BmDebugFlags", ~4u),
     [](CPdev* pdev) { return pdev->adapter->registerMode; }, 0},

    {"plain mode", 1, Nothing, HasOverlays, 1},
    {"mode without overlays", 1, AnsweredMode(&ModeRecord::pixelMode, 3), HasOverlays, 0},
    {"head without overlays", 1, HeadParam(178, 1), HasOverlays, 0},
    {"mode that the head can't show", 1, Both(HeadParam(178, 1), [](auto&, CPdev* pdev) { pdev->width = 1000; }),
     HasOverlays, 1},
    {"mode with borders", 1, Both(HeadParam(178, 1), [](auto&, CPdev* pdev) {
       pdev->width = 1000;
       // Packs to 0x60182: 2 at the bottom, 24 from bit 4 and 6 from bit 16. The width is the same
       // as in the row before, so the border bits alone turn the result around.
       pdev->modeFlags = 2 | 24 << 4 | 6 << 16;  // 24 columns, 6 rows
     }),
     HasOverlays, 0},
    {"described output", 1, AnsweredMode(&ModeRecord::outputMask, 1u << 30), Of(Setting::OutputMask), 1},
    {"other outputs", 1, AnsweredMode(&ModeRecord::outputMask, ~0xC0000300), Of(Setting::OutputMask), 0},
    {"other mode", 1, [](auto&, CPdev* pdev) { pdev->modeFlags = ~4u; }, Of(Setting::ModeSubstituted), 0},
    {"substituted mode", 1, [](auto&, CPdev* pdev) { pdev->modeFlags = 4; }, Of(Setting::ModeSubstituted), 1},

    {"board parameter", 1, [](auto& m, CPdev*) { m.SetParameter(152, 77); }, Of(Setting::MemoryLimit), 77},
    {"first head", 1, [](auto& m, CPdev*) { m.SetParameter(40, 3); }, Of(HeadSetting::MirrorMayAttach), 3},
    {"debug flag", 1, Both([](auto& m, CPdev*) { m.SetParameter(40, 3); }, Stored("System.BmDebugFlags", 4)),
     Of(HeadSetting::MirrorMayAttach), 0},
    {"second memory", 1, [](auto& m, CPdev*) { m.SetParameter(53, 3), m.Shared().secondMemorySize = 1; },
     Of(HeadSetting::BoardParam53), 3},
    {"no second memory", 1, [](auto& m, CPdev*) { m.SetParameter(53, 3), m.Shared().secondMemorySize = 0; },
     Of(HeadSetting::BoardParam53), 0},
    {"head parameter", 1, Both(HeadParam(177, 2), HeadParam(178, 1)), Of(HeadSetting::GreyPalette), 2},
    {"head parameter masked", 1, Both(HeadParam(177, 2), HeadParam(178, 0)), Of(HeadSetting::GreyPalette), 0},
};

}  // namespace

TEST(Settings, TakeOptionsParametersAndTheBoardIntoAccount) {
  uint32_t row = 0;
  for (const SettingCase& c : kCases) {
    // Several rows share a description, so the number tells them apart.
    SCOPED_TRACE(testing::Message() << "row " << row++ << ": " << c.what);
    // A board and a device of its own for each row, so nothing that one row stores reaches the
    // next. The device is declared second and thus goes first.
    ConfigBoard board(c.chipWord);
    ConfigDevice device(board);
    c.arrange(board.miniport, device);
    ASSERT_TRUE(ConfigModuleInit(device));
    EXPECT_EQ(c.read(device), c.expected);
  }
}

// Parameter 40 is set for the board and parameter 29 for head 1 alone. The first head takes the
// board's 1 in both rounds, the second only when its own parameter is 1.
TEST(Settings, SecondHeadAsksWhetherItMayHaveWhatTheBoardOffers) {
  for (uint32_t allowed : {0u, 1u}) {
    ConfigBoard board;
    board.miniport.SetParameter(40, 1);
    board.miniport.SetParameter(29, allowed, 1);
    ConfigDevice first(board, 0);
    ASSERT_TRUE(ConfigModuleInit(first));
    ConfigDevice second(board, 1);
    ASSERT_TRUE(ConfigModuleInit(second));
    EXPECT_EQ(SettingValue(first, HeadSetting::MirrorMayAttach), 1u);
    EXPECT_EQ(SettingValue(second, HeadSetting::MirrorMayAttach), allowed);
  }
}

// A written option shows in the option table at once, but the settings keep their old values until
// another device starts. Then AAMode goes from 82 to 6, while VirtualMemory stays 1 on this chip
// although 0 was written.
TEST(Settings, ChangeWhenAnotherDeviceStartsUnlessTheBoardNeedsThemFixed) {
  ConfigBoard board(0x2001);
  ConfigDevice first(board, 0);
  ASSERT_TRUE(ConfigModuleInit(first));
  const CConfigTable& options = *board.adapter->configTable;
  EXPECT_TRUE(options[Option::AAMode]->ConfigOptionWrite(first, 6));
  EXPECT_TRUE(options[Option::VirtualMemory]->ConfigOptionWrite(first, 0));
  EXPECT_EQ(options[Option::AAMode]->ConfigOptionRead(first), 6u);
  EXPECT_EQ(SettingValue(first, Setting::AAMode), 82u);

  {
    // In a scope of its own, so that the last check runs after the second device is gone.
    ConfigDevice second(board, 1);
    ASSERT_TRUE(ConfigModuleInit(second));
    EXPECT_EQ(SettingValue(first, Setting::AAMode), 6u);
    EXPECT_EQ(SettingValue(first, Setting::VirtualMemory), 1u);
  }
  EXPECT_EQ(SettingValue(first, Setting::AAMode), 6u);  // the board's objects outlive its second device
}

TEST(Settings, ReadNoMoreOfAStoredValueThanTheyHaveRoomFor) {
  ConfigBoard board;
  ConfigDevice device(board);
  // The reply fills its whole data area with 0x11 and reports that many bytes. A setting is one
  // 32-bit word, so just four of them may arrive: 0x11111111.
  board.miniport.AlterReply(kRequestReadValue, [](host::Reply& reply) {
    auto* value = reinterpret_cast<ValueReadReply*>(reply.bytes.data());
    memset(value->data, 0x11, sizeof(value->data));
    value->bytes = sizeof(value->data);
    value->status = 0;
  });
  ASSERT_TRUE(ConfigModuleInit(device));
  EXPECT_EQ(SettingValue(device, Setting::AAMode), 0x11111111u);
}

TEST(Settings, LeaveNothingBehindWhenMemoryIsRefused) {
  uint32_t failures = 0;
  // Refuses the first allocation, then the second, and so on. The loop has no bound of its own: it
  // ends when a start asks for fewer than k allocations, so that none was refused.
  for (uint32_t k = 1;; ++k) {
    SCOPED_TRACE(testing::Message() << "allocation " << k);
    ConfigBoard board;
    // Opened after the board is made, so that the board's own memory doesn't count as left behind.
    const host::Books books;
    {
      ConfigDevice device(board);
      host::RefuseAllocation(k);
      BOOL ready = ConfigModuleInit(device);
      bool refused = host::AllocationsAsked() >= k;
      // Ends the refusal before the checks and the device's teardown.
      host::RefuseAllocation(0);
      if (!refused) break;
      // A start may also succeed without the refused memory, and such rounds aren't counted. After
      // a failed one everything must be released while the device still exists: its destructor
      // isn't there to clean up for the module.
      if (!ready) {
        ++failures;
        ASSERT_EQ(books.Left(), "");
        ASSERT_EQ(board.adapter->configTable, nullptr);
        ASSERT_EQ(board.adapter->settings, nullptr);
        ASSERT_EQ(device->features, nullptr);
      }
    }
    // Reached after successful starts too, when the device has gone.
    ASSERT_EQ(books.Left(), "");
  }
  // Keeps the loop from passing emptily, should refusals stop reaching the module.
  EXPECT_GT(failures, 500u);
}
