// One sensible request for each code that utilities know, and for some of the kinds that a code has.
#pragma once

#include <cstdint>
#include <cstdio>
#include <set>
#include <string>
#include <vector>

#include "host/panel/panel.h"

struct UtilityWish {
  using Words = std::vector<uint32_t>;
  uint32_t code;
  Words fields = {};
  uint32_t replyBytes = kServiceBytes;

  std::string Name() const {
    char text[80];
    std::snprintf(text, sizeof text, "0x%X {%u, %u, %u}", code, fields.size() > 0 ? fields[0] : 0, fields.size() > 1 ? fields[1] : 0,
                  fields.size() > 2 ? fields[2] : 0);
    return text;
  }
  // Words at their places in the request, which begins with three of its own.
  static UtilityWish At(uint32_t code, uint32_t count, std::initializer_list<std::pair<uint32_t, uint32_t>> words,
                        uint32_t replyBytes = kServiceBytes) {
    UtilityWish wish = {code, Words(count), replyBytes};
    for (auto [offset, value] : words) wish.fields.at(offset / 4 - 3) = value;
    return wish;
  }
};

// Codes that only tell something.
inline bool IsQuestion(uint32_t code) {
  static const std::set<uint32_t> kQuestions = {
      0x40001, 0x40002, 0x40004, 0x40006, 0x40007, 0x4000A, 0x4000C, 0x40011, 0x50001, 0x60001, 0x60002, 0x60003, 0x60004, 0x60005,
      0x70001, 0x70002, 0x70005, 0x80001, 0x80002, 0x80003, 0x80005, 0x8000A, 0x8000B, 0x8000C, 0x10000004, 0x10000006,
      0x1000000C, 0x20000000, 0x2000000E, 0x40000002, 0x40000006, 0x4000000A, 0x4000000D, 0x40000011, 0x40000013, 0x60000000,
      0x60000001, 0x60000003, 0x60000004, 0x60000007, 0x60000008, 0x60000009, 0x6000000B, 0x60000010, 0x7000000E, 0x70000017,
      0xB0000003, 0xB000000F};
  // The eighth counts mode sets.
  return (code <= 16 && code != 15 && code != 8) || kQuestions.contains(code);
}

// Those that are told to change nothing, by the word that says so.
inline bool IsTrial(const UtilityWish& wish) {
  switch (wish.code) {
    case 0x40003: return wish.fields[2];
    case 0x40005: return wish.fields[1];
    case 0x4000B: return wish.fields[2];
    case 0x4000D: return wish.fields[0];
    case 0x2000000F: return wish.fields[2];
    case 0x40009:
    case 0x10000000: return true;
    default: return false;
  }
}

// For a desktop of this size, and an event and some memory of the program.
inline std::vector<UtilityWish> UtilityWishes(uint32_t width, uint32_t height, uint32_t event, uint32_t memory) {
  using Wish = UtilityWish;
  std::vector<Wish> wishes;
  const auto add = [&](std::initializer_list<Wish> more) { wishes.insert(wishes.end(), more); };
  for (uint32_t code = 0; code <= 16; ++code) add({{code, {code == 15 ? memory : 0, 1, 2, 3, 20, 10}}});
  for (uint32_t kind : {1, 2, 3, 4, 6})
    for (uint32_t isOn : {1, 0}) add({{0x10001, {kind, isOn, 7, 0, event, 0, event}, 4}});
  add({{0x10002}, {0x10003, {1}}, {0x10003, {2}}, {0x10008, {1}}, {0x10009}, {0x1000A}});
  add({Wish::At(0x10008, 40, {{12, 2}, {16, 0x79616C70}, {20, 0x652E7265}, {24, 0x6578}, {28, 0x1000}, {48, 0x1001}})});

  for (uint32_t feature : {1, 2, 3, 4, 5, 6, 8, 9, 10, 11, 12, 16, 17, 19, 20, 21, 22, 23, 25, 26, 27, 28, 100, 101}) {
    add({{0x40001, {feature}}, {0x40002, {feature}}, {0x40004, {feature, 0x10003F}}});
    for (uint32_t isTest : {1, 0}) {
      for (uint32_t value : {1, 0}) add({{0x40003, {feature, value, isTest}}});
      add({{0x40005, {feature, isTest, 1, 8, 4, 48, 36, 1, 0}}});
      add({{0x40005, {feature, isTest, 2, 0, 1, 2, 1, 1, 0}}});
    }
    add({{0x40009, {feature, 0, 1, 8, 4, 48, 36, 1, 0}}});
  }
  for (uint32_t feature : {100, 101}) {
    add({{0x4000A, {feature, 0, 0x3F}}, {0x4000B, {feature, 0, 1, 1, 2}}, {0x4000B, {feature, 0, 0, 1, 2}}});
    add({{0x4000B, {feature, 0, 0, 4, 0, width, height, 32, 60, 255}}});
  }
  add({{0x40006}, {0x40007, {0}}, {0x40008, {1, 2, 3, 4}}, {0x4000C}, {0x4000D, {1, 1, 0, 0xFFFFFFFF, 0xFFFFFFFF}}});
  add({{0x4000D, {0, 1, 0, 0xFFFFFFFF, 0xFFFFFFFF}}, {0x4000E}, {0x4000F, {1, 0, 0, 0, 0, 0, 0, 1}}, {0x40010, {1}}, {0x40011}});

  for (uint32_t kind = 1; kind <= 5; ++kind)
    add({{0x50001, {0, kind, 4}}, {0x50002, {0, kind, 4, 9000}}, {0x50002, {0, kind, 4, 10000}}});
  for (uint32_t output = 0; output < 4; ++output)
    for (uint32_t code : {0x60001, 0x60002, 0x60003, 0x60005}) add({{code, {output}}});
  add({{0x60004}});

  // A name of eight letters, with its record behind the longest name.
  constexpr uint32_t kName = 12, kRecord = 1036;
  const auto profile = [&](uint32_t code) {
    Wish wish = Wish::At(code, (kRecord - 12) / 4 + 11, {{kName, 0x656D6167}, {kName + 4, 0x6578652E}, {kRecord + 4, 2}, {kRecord + 12, 3}});
    return wish;
  };
  add({profile(0x70003), profile(0x70002), {0x70000, {1, 44, 0x656D6167, 0x6578652E, 0}}, {0x70000, {0, 44, 0}}});
  add({{0x70001}, {0x70005, {44}}, profile(0x70004)});

  for (uint32_t key : {0x00, 0x11}) {
    Wish ramps = {0x80004, {key}, 0};
    for (uint32_t i = 0; i < 384; ++i) ramps.fields.push_back((i % 128 * 2 * 0x101) | (i % 128 * 2 + 1) * 0x101 << 16);
    add({ramps, {0x80005, {key}}});
  }
  add({{0x80001}, {0x80002}, {0x80003}, {0x80006, {1, 2, 3, 4, 5, 6, 7, 8}}, {0x80007, {1, 2, 3, 4, 5, 6}}, {0x8000A}, {0x8000B}, {0x8000C}});

  add({{0x10000000, {0, 0, width, height, 32, 0, 0}}, {0x10000001, {0, 0, width, height, 32, 0}}, {0x10000002, Wish::Words(20, 60)}});
  add({{0x10000003, Wish::Words(16, 60)}, {0x10000004}, {0x10000005, {16, 10}}, {0x10000006}, {0x10000007, {2}}, {0x10000007, {1}}});
  add({Wish::At(0x10000008, 22, {{12, width}, {16, height}, {20, 32}, {36, 60}}), {0x1000000B}, {0x1000000C}, {0x1000000D}});

  for (uint32_t number : {7, 13, 14}) add({{0x20000000, {number}}, {0x20000001, {number, 1}}, {0x20000001, {number, 0}}});
  for (uint32_t number = 1; number <= 25; ++number) {
    add({{0x2000000E, {number}}});
    for (uint32_t isTest : {1, 0})
      for (uint32_t value : {2, 1}) add({{0x2000000F, {number, value, isTest}}});
  }
  for (uint32_t code = 2; code <= 11; ++code) add({{0x20000000 | code}});
  add({{0x30000000}});

  for (uint32_t isOn : {1, 0}) {
    add({{0x40000000, {7, 0, event, 0, isOn, event}, 4}, {0x40000001, {7, 0, event, isOn, event}, 4}, {0x40000014, {7, 0, event, 0, isOn, event}}});
    add({{0x40000010, {isOn}}, {0x40000008, {isOn}}});
  }
  add({Wish::At(0x40000005, 306, {{16, 0x756C6176}, {144, 0x79656B}, {208, 77}, {1232, 4}})});
  add({Wish::At(0x40000006, 48, {{12, 0x756C6176}, {140, 0x79656B}})});
  add({{0x40000002}, {0x40000003}, {0x40000004}, {0x40000007}, {0x4000000B}, {0x4000000C, {0}}, {0x4000000E}, {0x4000000F}, {0x40000011}});
  add({{0x40000009, {width, height, 32, 0, 512, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}, {0x4000000A, {width, height, 32, 0}}});
  add({{0x4000000D, {width, height, 32, 0, 0}}, {0x40000012, Wish::Words(32, 0x6E6F6D)}, {0x40000013}, {0x40000015}});
  add({{0x40000016, {32, 0, 0, 0, width, height, 32, 0, 0, 0, 0, 0}}, {0x40000017, {width, height, 0, 0, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}});

  for (uint32_t code = 0; code <= 18; ++code)
    for (uint32_t kind : {1, 2, 4, 64}) add({{0x60000000 | code, {kind, 3}}});
  for (uint32_t state : {1, 0}) add({{0x6000000C, {state}}});
  add({{0x7000000D, {width, height, 60}}, {0x7000000E}, {0x70000017, {0}}, {0x70000017, {1}}});
  add({{0x80000000}, {0x80000001, {1, 2}, 8}, {0x80000002, {1, 0, 0}}, {0x80000004, {1, 2, 3}}});
  add({{0x80000005, {width, height, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0}}, {0x80000006, {width, height, 0}}, {0x80000007}});
  add({{0x90000000}, {0x90000001, {1, event, 0}}, {0x90000001, {0, 0, 1}}, {0x9000FFFF}, {0xA0000000}});

  add({{0xB0000003, {0, 0}}, {0xB0000003, {0, 1}}, {0xB0000003, {43, 1}}, {0xB000000F}, {0xB0000010, {0x1234}}});
  for (uint32_t isOn : {1, 0})
    add({{0xB0000004, {isOn, 1, width, height, 32, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
         {0xB0000004, {isOn, 0, width, height, 32, 60, 0, 0, 0, 0, 0, 0, 0, 0, 0}},
         {0xB000000E, {isOn}},
         {0xB0000011, {isOn, 1, 2}}});
  return wishes;
}
