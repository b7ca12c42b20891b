#include "driver/display/mode_list.h"

#include "tests/session/session.h"

namespace {

class ModeList : public testing::Test {
 protected:
  void SetUp() override {
    profile.miniport.modes = {{1024, 768, 60}, {1024, 768, 75}, {1024, 768, 70}, {1024, 768, 85}, {320, 200, 60}};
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
  struct Case { uint32_t frequency; int index; };
  // Three depths of each size and rate: 8, 16, 32.
  for (auto [frequency, index] : {Case{75, 5}, Case{72, 8}, Case{200, 11}, Case{50, -1}, Case{0, 2}, Case{1, 2}})
    EXPECT_EQ(Pick(1024, 768, 32, frequency), index) << frequency;
  EXPECT_EQ(Pick(1024, 769, 32, 60), -1);
  EXPECT_EQ(Pick(0, 0, 0, 0), 0);
  EXPECT_EQ(session->books.Left(), "");
}

TEST_F(ModeList, SkipsWhatCannotBeUsedAndStaysInTheBuffer) {
  session->miniport.AlterReply(IOCTL_VIDEO_QUERY_AVAIL_MODES, [](host::Reply& reply) {
    auto* modes = reinterpret_cast<VIDEO_MODE_INFORMATION*>(reply.bytes.data());
    modes[0].NumberOfPlanes = 2;  // 2 x 8 bits are no 16
    modes[1].AttributeFlags = 1;
    modes[2].BitsPerPlane = 24;
  });
  const HANDLE miniport = session->miniport.Device();
  EXPECT_EQ(Pick(1024, 768, 16, 60), -1);
  EXPECT_EQ(DrvGetModes(miniport, 0, nullptr), 12 * sizeof(DEVMODEW));
  std::vector<DEVMODEW> modes(3);
  EXPECT_EQ(DrvGetModes(miniport, 3 * sizeof(DEVMODEW) - 1, modes.data()), 2 * sizeof(DEVMODEW));
  EXPECT_EQ(modes[0].dmDisplayFrequency, 75u);
  EXPECT_EQ(modes[1].dmBitsPerPel, 16u);
  EXPECT_EQ(modes[2].dmSize, 0u);
  EXPECT_EQ(std::u16string(modes[0].dmDeviceName), u"QVLKESTD");
}
