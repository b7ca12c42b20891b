// What the driver draws on a desktop, the graphics engine draws once more on a bitmap of its own.
#pragma once

#include "host/engine/drawing.h"
#include "tests/random.h"
#include "tests/session/session.h"

class DrawnTwice : public testing::Test {
 protected:
  DrawnTwice(LONG width, LONG height) : width_(width), height_(height) {}

  // A board whose driver isn't loaded yet.
  void Prepare(host::BoardProfile profile) {
    plain.reset();
    session.reset();
    profile.miniport.modes = {{uint32_t(width_), uint32_t(height_), 60}};
    session.emplace(profile);
    session->miniport.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);  // no call waits for its own end
  }
  void Begin(uint32_t bits, host::Rgb ground) {
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(width_, height_, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface());
    plain.emplace(*session->heads[0], width_, height_, host::Keeper::Engine);
    host::Brush brush(ground);
    Draw([&](host::Canvas& canvas) { return canvas.Fill({0, 0, width_, height_}, brush); });
  }
  SURFOBJ& Desktop() { return *session->heads[0]->Surface(); }
  template <class Call>
  void Draw(Call call) {
    for (SURFOBJ* target : {&Desktop(), plain->Object()}) {
      host::Canvas canvas(*target);
      ASSERT_TRUE(call(canvas));
    }
  }
  std::string Difference() { return host::Difference(*host::Read(Desktop()), *plain); }
  LONG Below(LONG limit) { return static_cast<LONG>(random() % limit); }

  std::mt19937 random{1 + Given("SEED")};
  std::optional<Session> session;
  std::optional<host::Bitmap> plain;

 private:
  const LONG width_, height_;
};
