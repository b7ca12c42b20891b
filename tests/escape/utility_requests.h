// One sensible request for each code that utilities know, and for some of the kinds that a code has.
#pragma once

#include <cstdint>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

#include "host/panel/panel.h"

// Describes a request as a code, the words after its header and the room for the reply, and builds
// a list of them that covers the codes. The order of the list matters: trials come before the
// changes they try, and what is switched on is mostly switched off again further down. IsQuestion
// and IsTrial sort the requests by whether they should leave the settings alone. Whoever runs the
// list supplies the desktop's size, an event and memory for the copy of the desktop.
struct UtilityWish {
  using Words = std::vector<uint32_t>;
  uint32_t code;
  Words fields = {};
  uint32_t replyBytes = kServiceBytes;

  // Names a request in messages by its code and first three words, with 0 for words it doesn't
  // have. The longest text has fewer than 50 characters.
  std::string Name() const {
    char text[80];
    std::snprintf(text, sizeof text, "0x%X {%u, %u, %u}", code, fields.size() > 0 ? fields[0] : 0,
                  fields.size() > 1 ? fields[1] : 0, fields.size() > 2 ? fields[2] : 0);
    return text;
  }
  // Words at their places in the request, which begins with three of its own.
  static UtilityWish At(uint32_t code, uint32_t count, std::initializer_list<std::pair<uint32_t, uint32_t>> words,
                        uint32_t replyBytes = kServiceBytes) {
    // Offsets count bytes from the start of the request, so 12 is field 0 and 48 is field 9. Words
    // that aren't named stay 0. An offset in the header or behind count makes at() throw instead
    // of writing elsewhere.
    UtilityWish wish = {code, Words(count), replyBytes};
    for (auto [offset, value] : words) wish.fields.at(offset / 4 - 3) = value;
    return wish;
  }
};

// Codes that only tell something.
inline bool IsQuestion(uint32_t code) {
  // Built once, at the first call. Codes up to kAskPointer needn't be listed, as the range below
  // takes them in, apart from the two it excludes.
  static const std::set<uint32_t> kQuestions = {
      kAskFeatureAvailable, kAskFeature, kAskFeatureParameters, kAskMiniport232200, kAskListedMode,
      kAskOutputParameters, kAskOutputOrder, kAskFilmOptions, kAskColour, kAskOutputClock, kAskOutput, kAskOutputState,
      kAskOutputs, kAskOutputPlace, kAskProfileCapabilities, kAskProfile, kAskProcessSettings, kAskDesktopAndView,
      kAskScreenCount, kAskScreens, kAskRamps, kAskModeListSize, kAskModeList, kAskBoardDescription, kAskView,
      kAskZoom, kAskKnownViews, kAskOldSetting, kAskSetting, kAskViewCentred, kAskValue, kAskModeTiming,
      kAskRateTiming, kAskPanMode, kAskMonitorNames, kAskSecondPropertyFlag, kAskSecondProperty, kAskPropertyRange,
      kAskProperty, kAskInformationWord, kAskInformationStatus, kAskConnector, kAskHeadState, kAskOutputFlags,
      kAskPreferredTiming, kAskListedTiming, kAskSecondOutput, kAskPointerKind};
  // One of the first counts mode sets.
  return (code <= kAskPointer && code != kCopyDesktop && code != kAskHeadCapabilities) || kQuestions.contains(code);
}

// Those that are told to change nothing, by the word that says so.
inline bool IsTrial(const UtilityWish& wish) {
  // The word stands at a different place in each request and is read without a check, so the
  // request must have at least that many fields.
  switch (wish.code) {
    case kSetFeature: return wish.fields[2];
    case kSetFeatureParameters: return wish.fields[1];
    case kSetOutputParameters: return wish.fields[2];
    case kSetOutputOrder: return wish.fields[0];
    case kSetSetting: return wish.fields[2];
    // These have no such word, as trying is all they do.
    case kTryFeature:
    case kTryMode: return true;
    default: return false;
  }
}

// For a desktop of this size, and an event and some memory of the program.
inline std::vector<UtilityWish> UtilityWishes(uint32_t width, uint32_t height, uint32_t event, uint32_t memory) {
  using Wish = UtilityWish;
  std::vector<Wish> wishes;
  // Appends in the order written, which is the order in which the requests are meant to be sent.
  const auto add = [&](std::initializer_list<Wish> more) { wishes.insert(wishes.end(), more); };
  // Walks through each number between the two codes. One set of words serves them all, and only
  // kCopyDesktop gets the program's memory as its first.
  for (uint32_t code = kAskInterfaceVersion; code <= kAskPointer; ++code)
    add({{code, {code == kCopyDesktop ? memory : 0, 1, 2, 3, 20, 10}}});
  // On, then off for each kind, so that none is still followed when the next one begins. The reply
  // has room for one word.
  for (uint32_t kind : {1, 2, 3, 4, 6})
    for (uint32_t isOn : {1, 0}) add({{kFollowDisplay, {kind, isOn, 7, 0, event, 0, event}, 4}});
  add({{kAskChange},
       {kAskMiniportWord, {1}},
       {kAskMiniportWord, {2}},
       {kSetFilmWindows, {1}},
       {kTellOfHead},
       {kShowNamedFrame}});
  add({Wish::At(kSetFilmWindows, 40,
                {{12, 2}, {16, 0x79616C70}, {20, 0x652E7265}, {24, 0x6578}, {28, 0x1000}, {48, 0x1001}})});

  for (uint32_t feature : {1, 2, 3, 4, 5, 6, 8, 9, 10, 11, 12, 16, 17, 19, 20, 21, 22, 23, 25, 26, 27, 28, 100, 101}) {
    add({{kAskFeatureAvailable, {feature}}, {kAskFeature, {feature}}, {kAskFeatureParameters, {feature, 0x10003F}}});
    // Trials come first, so they are answered before the real change has been made. Within each
    // round the value goes to 1 and then 0.
    for (uint32_t isTest : {1, 0}) {
      for (uint32_t value : {1, 0}) add({{kSetFeature, {feature, value, isTest}}});
      add({{kSetFeatureParameters, {feature, isTest, 1, 8, 4, 48, 36, 1, 0}}});
      add({{kSetFeatureParameters, {feature, isTest, 2, 0, 1, 2, 1, 1, 0}}});
    }
    // The same words as the first set of parameters above, but with 0 at the place of the test
    // word, since the code itself says that it is a trial.
    add({{kTryFeature, {feature, 0, 1, 8, 4, 48, 36, 1, 0}}});
  }
  for (uint32_t feature : {100, 101}) {
    add({{kAskOutputParameters, {feature, 0, 0x3F}},
         {kSetOutputParameters, {feature, 0, 1, 1, 2}},
         {kSetOutputParameters, {feature, 0, 0, 1, 2}}});
    // The third word is 0, so IsTrial counts this as a real change, unlike the first of the two
    // above.
    add({{kSetOutputParameters, {feature, 0, 0, 4, 0, width, height, 32, 60, 255}}});
  }
  add({{kAskMiniport232200},
       {kAskListedMode, {0}},
       {kAskMiniport23220C, {1, 2, 3, 4}},
       {kAskOutputOrder},
       {kSetOutputOrder, {1, 1, 0, 0xFFFFFFFF, 0xFFFFFFFF}}});
  // The same order as in the trial just before, now for real.
  add({{kSetOutputOrder, {0, 1, 0, 0xFFFFFFFF, 0xFFFFFFFF}},
       {kShowNextFilm},
       {kSetFilmProcess, {1, 0, 0, 0, 0, 0, 0, 1}},
       {kSetFilmOptions, {1}},
       {kAskFilmOptions}});

  // Each kind is asked for before it is changed, and the last value it gets is 10000.
  for (uint32_t kind = 1; kind <= 5; ++kind)
    add({{kAskColour, {0, kind, 4}}, {kSetColour, {0, kind, 4, 9000}}, {kSetColour, {0, kind, 4, 10000}}});
  // Numbers 0 to 3 are asked for whether or not the board has that many outputs.
  for (uint32_t output = 0; output < 4; ++output)
    for (uint32_t code : {kAskOutputClock, kAskOutput, kAskOutputState, kAskOutputPlace}) add({{code, {output}}});
  add({{kAskOutputs}});

  // A name of eight letters, with its record behind the longest name.
  constexpr uint32_t kName = 12, kRecord = 1036;
  // The name has 1024 bytes, from 12 to 1036, and the record 11 words behind it. That makes 256 +
  // 11 = 267 fields, with the record's words set at fields 257 and 259.
  const auto profile = [&](uint32_t code) {
    Wish wish = Wish::At(code, (kRecord - 12) / 4 + 11,
                         {{kName, 0x656D6167}, {kName + 4, 0x6578652E}, {kRecord + 4, 2}, {kRecord + 12, 3}});
    return wish;
  };
  // Stored before it is asked for. The removal follows below and has the same name, so it finds
  // this profile.
  add({profile(kSetProfile),
       profile(kAskProfile),
       {kSetProcessProfile, {1, 44, 0x656D6167, 0x6578652E, 0}},
       {kSetProcessProfile, {0, 44, 0}}});
  add({{kAskProfileCapabilities}, {kAskProcessSettings, {44}}, profile(kRemoveProfile)});

  for (uint32_t key : {0x00, 0x11}) {
    Wish ramps = {kSetRamps, {key}, 0};
    // Three straight ramps of 256 entries, two entries to a word, the lower one first. For i = 1
    // the entries 2 and 3 give 0x03030202, for i = 127 the word is 0xFFFFFEFE, and i = 128 starts
    // the next ramp at 0.
    for (uint32_t i = 0; i < 384; ++i) ramps.fields.push_back((i % 128 * 2 * 0x101) | (i % 128 * 2 + 1) * 0x101 << 16);
    add({ramps, {kAskRamps, {key}}});
  }
  add({{kAskDesktopAndView},
       {kAskScreenCount},
       {kAskScreens},
       {kAskMiniport2320C8, {1, 2, 3, 4, 5, 6, 7, 8}},
       {kAskMiniport2320CC, {1, 2, 3, 4, 5, 6}},
       {kAskModeListSize},
       {kAskModeList},
       {kAskBoardDescription}});

  // The mode is tried with the same size that is set next, so the change asks for the desktop that
  // is there already.
  add({{kTryMode, {0, 0, width, height, 32, 0, 0}},
       {kSetMode, {0, 0, width, height, 32, 0}},
       {kTryTiming, Wish::Words(20, 60)}});
  // Zoom 2 is followed by 1, so the later requests don't work on an enlarged desktop.
  add({{kSetTiming, Wish::Words(16, 60)},
       {kAskView},
       {kSetView, {16, 10}},
       {kAskZoom},
       {kSetZoom, {2}},
       {kSetZoom, {1}}});
  add({Wish::At(kAskAdjustedTiming, 22, {{12, width}, {16, height}, {20, 32}, {36, 60}}), {kAskKnownViews}});

  for (uint32_t number : {7, 13, 14})
    add({{kAskOldSetting, {number}}, {kSetOldSetting, {number, 1}}, {kSetOldSetting, {number, 0}}});
  // Takes in numbers that no setting has, such as 5 and 7, which the driver has to refuse. For the
  // others the two trials come first, and the value ends at 1.
  for (uint32_t number = 1; number <= 25; ++number) {
    add({{kAskSetting, {number}}});
    for (uint32_t isTest : {1, 0})
      for (uint32_t value : {2, 1}) add({{kSetSetting, {number, value, isTest}}});
  }
  for (uint32_t code : kOtherBoardsCodes) add({{code}});
  add({{kAskNothing}});

  // The second round takes back what the first one switched on, so the event is no longer followed
  // afterwards.
  for (uint32_t isOn : {1, 0}) {
    add({{kFollowView, {7, 0, event, 0, isOn, event}, 4},
         {kSetViewCentred, {7, 0, event, isOn, event}, 4},
         {kFollowHead, {7, 0, event, 0, isOn, event}}});
    add({{kSetPanMode, {isOn}}, {kSetOutputOption, {isOn}}});
  }
  // Offset 1232 is field 305, the last of the 306.
  add({Wish::At(kSetValue, 306, {{16, 0x756C6176}, {144, 0x79656B}, {208, 77}, {1232, 4}})});
  // Asks for the value just set: the same words stand four bytes earlier here, at 12 and 140
  // instead of 16 and 144.
  add({Wish::At(kAskValue, 48, {{12, 0x756C6176}, {140, 0x79656B}})});
  add({{kAskViewCentred}, {kAskOutputOption}, {kCheckMonitor}, {kAskMonitorMode, {0}}, {kAskPanMode}});
  add({{kTryModeTiming, {width, height, 32, 0, 512, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
       {kAskModeTiming, {width, height, 32, 0}}});
  add({{kAskRateTiming, {width, height, 32, 0, 0}}, {kSetMonitorNames, Wish::Words(32, 0x6E6F6D)}, {kAskMonitorNames}});
  add({{kSetMonitorTimings, {32, 0, 0, 0, width, height, 32, 0, 0, 0, 0, 0}},
       {kTrySizeTiming, {width, height, 0, 0, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}});

  // Goes through each number between the two codes, so a code added in that range is asked for as
  // well. Each kind is a single bit.
  for (uint32_t code = kAskSecondPropertyFlag; code <= kAskOutputFlags; ++code)
    for (uint32_t kind : {1, 2, 4, 64}) add({{code, {kind, 3}}});
  for (uint32_t state : {1, 0}) add({{kSetHeadState, {state}}});
  // Set first, so that the question after it has a timing to find.
  add({{kSetPreferredTiming, {width, height, 60}},
       {kAskPreferredTiming},
       {kAskListedTiming, {0}},
       {kAskListedTiming, {1}}});
  add({{kAskMiniport, {1, 2}, 8}, {kAskRawData, {1, 0, 0}}, {kAskMiniport232118, {1, 2, 3}}});
  // The restoring comes last and undoes the two changes before it.
  add({{kSetDisplay, {width, height, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
       {kSetDisplaySize, {width, height, 0}},
       {kRestoreDisplay}});
  // The second request ends the loan and carries no event.
  add({{kLendEvent, {1, event, 0}}, {kLendEvent, {0, 0, 1}}, {kAskDebugOption}});

  add({{kAskSecondOutput, {0, 0}},
       {kAskSecondOutput, {0, 1}},
       {kAskSecondOutput, {43, 1}},
       {kAskPointerKind},
       {kAskDamage, {0x1234}}});
  // Switched on in the first round and off in the second, so the list doesn't end with these still
  // on.
  for (uint32_t isOn : {1, 0})
    add({{kSetSecondOutput, {isOn, 1, width, height, 32, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
         {kSetSecondOutput, {isOn, 0, width, height, 32, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
         {kShareDoubledPicture, {isOn}},
         {kSetWholeCopy, {isOn, 1, 2}}});
  return wishes;
}
