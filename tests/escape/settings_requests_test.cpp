// A control panel shows the board's settings and changes them.
#include <algorithm>
#include <vector>

#include "host/engine/drawing.h"
#include "host/engine/fonts.h"
#include "host/engine/pixels.h"
#include "tests/session/session.h"

namespace {

using Words = std::vector<uint32_t>;

// Asks for settings and changes them through the driver's requests, then compares the first words
// of the replies. Each test begins with a loaded driver and a desktop of 200 x 120. Calling Unload
// and then Start on the same session begins anew with whatever was stored, which is how the tests
// tell a kept value from one that was only reported.
class SettingsRequests : public testing::Test {
 protected:
  void SetUp() override { ASSERT_TRUE(Start()); }
  bool Start() {
    return session.Load() && session.EnableHead(0, host::Mode(200, 120, 32)) && session.heads[0]->EnableSurface();
  }
  // The reply begins with whether the number is known, the value in force and a reference value.
  Words Show(uint32_t number) { return session.Ask(kAskSetting, {number}).Part(0, 3); }
  // Two words tell whether the change was taken and which flags it has. The choice of a kind of
  // picture is read with five, as width, height and depth follow.
  Words Change(uint32_t number, uint32_t value, bool isTest = false, uint32_t words = 2) {
    return session.Ask(kSetSetting, {number, value, isTest}).Part(0, words);
  }

  static host::BoardProfile Profile() {
    host::BoardProfile profile = host::PlainProfile();
    profile.miniport.modes = {{200, 120, 60}};
    return profile;
  }
  Session session{Profile()};
};

}  // namespace

// Changed, changed back and changed again without a mode set between; the next start has what was reported.
TEST_F(SettingsRequests, HoldWhatTheyReport) {
  // The value at the start, another one that is accepted, the third word of Show, and the flags
  // that a real change reports. The reference isn't always the first value: for
  // kSettingOverlayPitchYuy2 they are 1 and 2.
  struct Case { uint32_t number, first, other, reference, flags; };
  constexpr Case kCases[] = {
      {kSettingFullScreen, 2, 1, 2, 1},       {kSettingAAMode, 82, 83, 82, 1},
      {kSettingFiltering, 0xFFFFFF, 0x020202, 0xFFFFFF, 1},
      {kSettingFlipOnVBlank, 3, 1, 3, 1},     {kSettingDeepTargets, 2, 1, 2, 4},
      {kSettingTextGamma, 20, 15, 20, 0},     {kSettingPointerSize, 0, 1, 0, 16},
      {kSettingPointerColours, 0, 2, 0, 16},  {kSettingDecoder, 1, 2, 2, 4},
      {kSettingOverlays, 1, 2, 1, 4},         {kSettingOverlayPitch, 1, 2, 1, 1},
      {kSettingOverlayAutoFlip, 2, 1, 2, 1},  {kSettingOverlayEmulation, 2, 1, 2, 1},
      {kSettingStereo, 2, 1, 2, 4},           {kSettingOverlayPitchYuy2, 2, 1, 1, 1},
  };
  for (const Case& each : kCases) {
    SCOPED_TRACE(each.number);
    EXPECT_EQ(Show(each.number), (Words{1, each.first, each.reference}));
    // Setting what already holds succeeds with flags 0. The line after the trial relies on this:
    // had the trial stored the other value, going back to the first would report the flags of a
    // change.
    EXPECT_EQ(Change(each.number, each.first), (Words{1, 0}));
    EXPECT_EQ(Change(each.number, each.other, true), (Words{1, each.flags}));
    EXPECT_EQ(Change(each.number, each.first), (Words{1, 0}));  // the test has written nothing
    // Ends on the other value, so that the next start can't pass by falling back to the first one.
    // kSettingFullScreen goes 1, 2, 1 and has to come back as 1.
    for (uint32_t value : {each.other, each.first, each.other})
      EXPECT_EQ(Change(each.number, value), (Words{1, each.flags}));
  }
  session.Unload();
  ASSERT_TRUE(Start());
  for (const Case& each : kCases) EXPECT_EQ(Show(each.number)[1], each.other) << each.number;
  // Unknown numbers get zeros throughout, also in the word that tells of success.
  for (uint32_t number : {0u, 5u, 7u, 16u, 26u, 0xFFFFFFFFu}) EXPECT_EQ(Show(number), (Words{0, 0, 0})) << number;
  for (uint32_t number : {0u, 5u, 7u, 26u, 0xFFFFFFFFu}) EXPECT_EQ(Change(number, 1), (Words{0, 0})) << number;
  // The number is known here, but a gamma of 0 is refused.
  EXPECT_EQ(Change(kSettingTextGamma, 0), (Words{0, 0}));
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

// The same of what the miniport goes by.
TEST_F(SettingsRequests, HoldParametersOfTheBoard) {
  for (uint32_t number : {kSettingSecondMemory, kSettingHeadSwitch, kSettingSecondOutput}) {
    SCOPED_TRACE(number);
    // The second memory is off at 0, the other two at 2. Both directions report flags 4, and the
    // last change leaves 1 for the next start.
    const uint32_t off = number == kSettingSecondMemory ? 0 : 2;
    EXPECT_EQ(Show(number)[1], off);
    for (uint32_t value : {1u, off, 1u}) EXPECT_EQ(Change(number, value), (Words{1, 4}));
  }
  // The replies aren't looked at here. What counts is that the last value, 3, is there after the
  // next start.
  for (uint32_t value : {2u, 1u, 3u}) Change(kSettingGreyPalette, value);
  session.Unload();
  ASSERT_TRUE(Start());
  for (uint32_t number : {kSettingSecondMemory, kSettingHeadSwitch}) EXPECT_EQ(Show(number)[1], 1u) << number;
  EXPECT_EQ(session.miniport.Parameter(kParameterSecondOutput), 1u);  // shows on boards that can do it
  EXPECT_EQ(Show(kSettingGreyPalette)[1], 3u);
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}

TEST_F(SettingsRequests, SayWhenNothingWasStored) {
  for (uint32_t number : {kSettingFullScreen, kSettingTextGamma, kSettingOverlays}) {
    // The new value has to differ from the one in force, since an equal one needs no write and the
    // refusal would hit nothing: 2 becomes 1, 20 becomes 1, and 1 becomes 2.
    const uint32_t before = Show(number)[1];
    session.miniport.RefuseRequest(1, kRequestWriteValue);
    EXPECT_EQ(Change(number, before == 1 ? 2 : 1), (Words{0, 0})) << number;
    EXPECT_EQ(Show(number)[1], before) << number;
  }
  // The pointer size is refused through another request than the settings above, so both ways of
  // storing are covered.
  session.miniport.RefuseRequest(1, kRequestSetParam);
  EXPECT_EQ(Change(kSettingPointerSize, 1), (Words{0, 0}));

  // A store that doesn't answer may hold anything.
  EXPECT_EQ(Change(kSettingTextGamma, 15), (Words{1, 0}));
  // Leaves the write of the change above out of the count below.
  session.miniport.ForgetRequests();
  session.miniport.RefuseRequest(1, kRequestReadValue);
  // 15 is stored already, but as the read fails the driver can't know that and has to write it
  // again: one write, still with flags 0.
  EXPECT_EQ(Change(kSettingTextGamma, 15), (Words{1, 0}));
  EXPECT_EQ(session.miniport.Requests(kRequestWriteValue), 1u);
}

// Greys and deep pictures exclude each other: of the two parameters both change or none.
TEST_F(SettingsRequests, ChooseOneKindOfPicture) {
  constexpr uint32_t kGrey = kSettingGreyPictures, kDeep = kSettingDeepPictures, kPlain = kSettingPlainPictures;
  // Grey first, deep second, read anew from the miniport at each call.
  const auto parameters = [&] { return Words{session.miniport.Parameter(kParameterHasGreyPalette),
                                              session.miniport.Parameter(kParameterDeepPictures)}; };
  EXPECT_EQ(Show(kPlain), (Words{1, 1, 1}));
  // The flags are 0x60006 where the new kind needs another depth than the desktop has, here 8
  // instead of 32, and 0x40004 where the depth can stay.
  EXPECT_EQ(Change(kGrey, 1, true, 5), (Words{1, 0x60006, 200, 120, 8}));
  EXPECT_EQ(parameters(), (Words{0, 0}));
  EXPECT_EQ(Change(kGrey, 1, false, 5), (Words{1, 0x60006, 200, 120, 8}));
  EXPECT_EQ(parameters(), (Words{1, 0}));
  // Going from grey to deep changes both parameters. The second request fails when the first has
  // been done, so the driver has to take that one back to leave 1, 0.
  session.miniport.RefuseRequest(2, kRequestSetHeadParam);
  EXPECT_EQ(Change(kDeep, 1), (Words{0, 0}));
  EXPECT_EQ(parameters(), (Words{1, 0}));
  EXPECT_EQ(Change(kDeep, 1), (Words{1, 0x40004}));
  EXPECT_EQ(parameters(), (Words{0, 1}));
  EXPECT_EQ(Show(kDeep)[1], 1u);
  EXPECT_EQ(Change(kPlain, 1), (Words{1, 0x40004}));
  EXPECT_EQ(parameters(), (Words{0, 0}));

  // Grey again, because the next start uses a mode of 8 bits.
  EXPECT_EQ(Change(kGrey, 1)[0], 1u);
  session.Unload();
  ASSERT_TRUE(session.Load() && session.EnableHead(0, host::Mode(200, 120, 8)) && session.heads[0]->EnableSurface());
  EXPECT_EQ(Show(kGrey), (Words{1, 1, 2}));
  // Now the desktop has 8 bits, so both other kinds ask for 32. The trial for deep pictures must
  // leave grey in force, or the change to plain ones would not start from it.
  EXPECT_EQ(Change(kDeep, 1, true, 5), (Words{1, 0x60006, 200, 120, 32}));
  EXPECT_EQ(Change(kPlain, 1, false, 5), (Words{1, 0x60006, 200, 120, 32}));
}

// Each text has the gamma that was set when it was written, on both heads, and the last one holds for the next start.
TEST(TextGamma, ChangesForLaterText) {
  constexpr LONG kWidth = 300, kHeight = 120;
  host::BoardProfile profile = host::PlainProfile(2);
  profile.miniport.modes = {{kWidth, kHeight, 60}};
  Session session(profile);
  session.miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // text may wait when its gamma changes
  // Used for both starts. After a failure the remaining heads aren't touched.
  const auto start = [&] {
    bool done = session.Load();
    for (uint32_t head : {0, 1})
      done = done && session.EnableHead(head, host::Mode(kWidth, kHeight, 32)) && session.heads[head]->EnableSurface();
    return done;
  };
  const auto set = [&](uint32_t tenths) {
    return session.Ask(kSetSetting, {kSettingTextGamma, tenths, 0})[0];
  };
  ASSERT_TRUE(start());
  // Compared at the end: drawing on the heads must not have added a single call of this service.
  const uint32_t calls = host::Calls(host::Service::TextOut);
  host::Font font({.height = 30, .isSmooth = true});
  // Writes the same lines on both heads and on a plain bitmap that the host draws with its own
  // gamma, then compares them. Without isSet the driver has to use the gamma it has stored.
  const auto write = [&](std::initializer_list<uint32_t> gammas, bool isSet) {
    for (uint32_t head : {0, 1}) {
      host::Brush ground(0x336699);
      host::Canvas(*session.heads[head]->Surface()).Fill({0, 0, kWidth, kHeight}, ground);
    }
    host::Bitmap plain(*session.heads[0], kWidth, kHeight, host::Keeper::Engine);
    host::Brush ground(0x336699);
    host::Canvas(plain).Fill({0, 0, kWidth, kHeight}, ground);
    LONG y = 0;
    for (uint32_t tenths : gammas) {
      EXPECT_TRUE(!isSet || set(tenths));
      // The host keeps its gamma as a number, the setting in tenths: 15 is 1.5. It is set before
      // each line because the plain bitmap is drawn at once.
      host::textGamma = tenths / 10.0;
      for (SURFOBJ* target : {session.heads[0]->Surface(), session.heads[1]->Surface(), plain.Object()})
        EXPECT_TRUE(host::Canvas(*target).Text({5, y}, u"Gamma of text", font, {.colour = 0xFFFFFF}));
      // Three lines begin at 0, 35 and 70, so a font of height 30 fits into 120 without the gammas
      // mixing.
      y += 35;
    }
    // The host's gamma is shared by the whole program, so it goes back to 2, which is also the
    // setting's 20 at the start.
    host::textGamma = 2;
    for (uint32_t head : {0, 1}) {
      // Read only after the last line, so text that waited and took a later gamma would show up
      // here. Each colour channel may be off by 3 of 255.
      const auto shown = host::Read(*session.heads[head]->Surface());
      int furthest = 0;
      for (LONG i = 0; i < kWidth * kHeight; ++i)
        for (uint32_t shift : {0, 8, 16})
          furthest = std::max(furthest, std::abs(int(shown->Pixel(i % kWidth, i / kWidth) >> shift & 255) -
                                                 int(plain.Pixel(i % kWidth, i / kWidth) >> shift & 255)));
      EXPECT_LE(furthest, 3) << head;
    }
  };
  write({20, 10, 15}, true);
  // A refused gamma must not replace the 15 that the next start is to find.
  EXPECT_EQ(set(0), 0u);
  session.Unload();
  ASSERT_TRUE(start());
  write({15}, false);
  EXPECT_EQ(host::Calls(host::Service::TextOut) - calls, 0u);
  session.Unload();
  EXPECT_EQ(session.LeftBehind(), "");
}
