// A program uses all that its client offers. At any point it ends, or the mode does, or something is refused.
#include "tests/client/desktop.h"
#include "tests/client/everything.h"

using client::Program;

namespace {

class ClientAnyPoint : public client::Desktop {
 protected:
  ClientAnyPoint() : Desktop(120, 90, [](host::BoardProfile& profile) {
      profile.miniport.outputs = 2;
      profile.miniport.features |= kFeatureMirror;
    }) {}

  static constexpr RECTL kArea = {10, 10, 60, 50};
};

}  // namespace

TEST_F(ClientAnyPoint, ProgramsEndOrLoseTheirMode) {
  size_t count = 1;
  for (size_t i = 0; i <= count; ++i) {
    for (const bool isModes : {false, true}) {
      Program program(session, kArea);
      const client::Steps steps = client::EverythingOf(program, width, height);
      count = steps.size();
      for (size_t k = 0; k < i; ++k) ASSERT_EQ(steps[k].second(), 0u) << steps[k].first;
      if (!isModes) continue;  // its process ends, and the board has all its work still to do
      SCOPED_TRACE(testing::Message() << "before " << (i < count ? steps[i].first : "the end"));
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
      if (i < steps.again) continue;
      EXPECT_EQ(program.Present(50, 40), uint32_t{kClientLost});
      ASSERT_EQ(program.Ask(ClientAttach()), 0u);
      // Whatever is left of before is in the way, or is of use.
      for (size_t k = steps.again; k < count; ++k) EXPECT_LE(steps[k].second(), 90u) << steps[k].first;
      ASSERT_EQ(program.MakeContext(), 0u);
      ASSERT_EQ(program.Send(Program::Clear(0x123456, {0, 0, 50, 40})), 0u);
      ASSERT_EQ(program.Present(50, 40), 0u);
      ASSERT_EQ(Pixels(session.Pdev())[30 * width + 30] & 0xFFFFFF, 0x123456u);
    }
  }
}

TEST_F(ClientAnyPoint, AnythingIsRefused) {
  const char* wish = std::getenv("CLIENT_REFUSALS");  // every how many-th
  const uint32_t pace = wish ? std::strtoul(wish, nullptr, 0) : 17;
  size_t left = 0;
  const auto each = [&](const char* what, uint32_t step, const std::function<void(uint32_t)>& refuse, const std::function<bool(uint32_t)>& hasRefused) {
    uint32_t k = 1;
    for (bool wasRefused = true; wasRefused; k += step) {
      const auto once = [&] {
        Program program(session, kArea);
        const client::Steps steps = client::EverythingOf(program, width, height);
        refuse(k);
        for (size_t i = 0; i < steps.size(); ++i) {
          if (i == steps.givesBack) {  // what is taken back is never refused
            wasRefused = hasRefused(k);
            host::RefuseAllocation(0);
            session.miniport.RefuseRequest(0);
          }
          EXPECT_LE(steps[i].second(), 90u) << steps[i].first;
        }
        program.process.End();
        return session.LeftBehind().size();
      };
      // The driver may keep something for the next program, but not each time.
      if (once() == left) continue;
      left = once();
      EXPECT_EQ(once(), left) << what << " " << k << "\n" << session.LeftBehind();
    }
    return k;
  };
  EXPECT_GT(each("allocation", pace, [](uint32_t k) { host::RefuseAllocation(k); }, [](uint32_t k) { return host::AllocationsAsked() >= k; }), 50u);
  EXPECT_GT(each("request", 1, [&](uint32_t k) { session.miniport.RefuseRequest(k); }, [&](uint32_t) { return session.miniport.HasRefused(); }), 5u);
  Program program(session, kArea);
  for (const auto& [name, step] : client::EverythingOf(program, width, height)) EXPECT_EQ(step(), 0u) << name;
}
