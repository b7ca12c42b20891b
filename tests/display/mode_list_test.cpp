/*
 * Checks which record ModePick chooses and which modes DrvGetModes lists, against a miniport whose
 * modes are known. SetUp describes six entries of size and rate, and the session built from them
 * answers with 18 records, three depths for each entry in a row. Two of the tests change the
 * miniport's replies through AlterReply before they ask, so the driver's code meets odd records
 * without other changes to the session.
 */
#include "driver/display/mode_list.h"

#include <cstring>

#include "tests/session/session.h"

namespace {

class ModeList : public testing::Test {
 protected:
  void SetUp() override {
    profile.miniport.modes = {{320, 200, 60},  {1024, 768, 60}, {1024, 768, 75},
                              {1024, 768, 70}, {1024, 768, 85}, {1024, 768, 70}};
    session.emplace(profile);
  }
  // The index of the picked mode, which is its place in the miniport's list; -1 for none.
  int Pick(uint32_t width, uint32_t height, uint32_t bits, uint32_t frequency) {
    VIDEO_MODE_INFORMATION mode;
    return ModePick(session->miniport.Device(), host::Mode(width, height, bits, frequency), &mode) ? int(mode.ModeIndex)
                                                                                                   : -1;
  }

  host::BoardProfile profile = host::PlainProfile();
  std::optional<Session> session;
};

}  // namespace

TEST_F(ModeList, PicksTheFastestThatWasAskedFor) {
  // An index is three times the entry's place plus 0, 1 or 2 for the depth. 75 Hz is entry 2, so
  // 32 bits make 2 * 3 + 2 = 8. For 72 the next lower rate is 70, which entries 3 and 5 share, and
  // the first wins: 3 * 3 + 2 = 11.
  struct Case { uint32_t frequency; int index; };
  // Three depths of each size and rate: 8, 16, 32.
  for (auto [frequency, index] : {Case{75, 8}, Case{72, 11}, Case{200, 14}, Case{50, -1}, Case{0, 5}, Case{1, 5}})
    EXPECT_EQ(Pick(1024, 768, 32, frequency), index) << frequency;
  EXPECT_EQ(Pick(1024, 769, 32, 60), -1);
  EXPECT_EQ(Pick(0, 0, 0, 0), 3);
  EXPECT_EQ(session->books.Left(), "");
}

TEST_F(ModeList, SkipsWhatCannotBeUsedAndStaysInTheBuffer) {
  session->miniport.AlterReply(IOCTL_VIDEO_QUERY_AVAIL_MODES, [](host::Reply& reply) {
    auto* modes = reinterpret_cast<VIDEO_MODE_INFORMATION*>(reply.bytes.data());
    modes[3].NumberOfPlanes = 2;  // 2 x 8 bits are no 16
    modes[4].AttributeFlags = 1;
    modes[5].BitsPerPlane = 24;
  });
  const HANDLE miniport = session->miniport.Device();
  EXPECT_EQ(Pick(1024, 768, 16, 60), -1);
  EXPECT_EQ(DrvGetModes(miniport, 0, nullptr), 15 * sizeof(DEVMODEW));
  std::vector<DEVMODEW> modes(5);
  // One byte less than five records leaves room for four. Records 3 to 5 are left out, so the
  // fourth is the miniport's record 6, at 75 Hz, and the fifth place stays as it was.
  EXPECT_EQ(DrvGetModes(miniport, 5 * sizeof(DEVMODEW) - 1, modes.data()), 4 * sizeof(DEVMODEW));
  EXPECT_EQ(modes[1].dmBitsPerPel, 16u);
  EXPECT_EQ(modes[3].dmDisplayFrequency, 75u);
  EXPECT_EQ(modes[4].dmSize, 0u);
  EXPECT_EQ(std::u16string(modes[0].dmDeviceName), u"QVLKESTD");
}

// The miniport says how many records there are and how far apart.
TEST_F(ModeList, StepsThroughTheMiniportsRecords) {
  constexpr uint32_t kModes = 18, kOurs = sizeof(VIDEO_MODE_INFORMATION), kLonger = kOurs + 16;
  VIDEO_NUM_MODES size = {kModes, kLonger};
  session->miniport.AlterReply(IOCTL_VIDEO_QUERY_NUM_AVAIL_MODES, [&](host::Reply& reply) {
    *reinterpret_cast<VIDEO_NUM_MODES*>(reply.bytes.data()) = size;
  });
  session->miniport.AlterReply(IOCTL_VIDEO_QUERY_AVAIL_MODES, [](host::Reply& reply) {
    // From the last record down, because they move apart: going up, record 1 would be written over
    // the start of record 2 before that one was moved.
    for (uint32_t i = kModes; i-- > 0;)
      std::memmove(&reply.bytes[i * kLonger], &reply.bytes[i * kOurs], kOurs);
    reinterpret_cast<VIDEO_MODE_INFORMATION*>(&reply.bytes[(kModes - 1) * kLonger])->BitsPerPlane = 24;
  });
  EXPECT_EQ(Pick(1024, 768, 32, 75), 8);
  EXPECT_EQ(DrvGetModes(session->miniport.Device(), 0, nullptr), (kModes - 1) * sizeof(DEVMODEW));

  // None, shorter than what we read of them, and more than there is memory: 64 bytes, to who counts in 32 bits.
  for (VIDEO_NUM_MODES wrong : {VIDEO_NUM_MODES{0, kOurs}, {kModes, kOurs / 2}, {0x33333334, kOurs}}) {
    // The reply's function holds size by reference, so the next request sees the new value. At 80
    // bytes a record, 0x33333334 of them are 0x1000000040 bytes, of which 32 bits keep 0x40.
    size = wrong;
    EXPECT_EQ(DrvGetModes(session->miniport.Device(), 0, nullptr), 0u);
    EXPECT_EQ(Pick(1024, 768, 32, 75), -1);
  }
  EXPECT_EQ(session->books.Left(), "");
}
