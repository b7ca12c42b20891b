// A program that uses Direct3D on a head of 200 x 120 pixels.
#pragma once

#include "driver/core/device_lock.h"
#include "driver/d3d/head_record.h"
#include "host/engine/direct_draw.h"
#include "tests/session/session.h"

// Start has to succeed before the other methods are used, since they all reach through the
// session.
class OneProgram : public testing::Test {
 protected:
  void Start(host::BoardProfile profile = host::PlainProfile(), uint32_t bits = 32,
             const std::map<std::string, uint32_t>& options = {}) {
    profile.miniport.modes = {{200, 120, 60}};
    profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
    session = std::make_unique<Session>(profile);
    // Options are set before Load, so they are there when the driver starts.
    for (const auto& [key, value] : options) session->miniport.SetOption(key, value);
    ASSERT_TRUE(session->Load() && session->EnableHead(0, host::Mode(200, 120, bits)));
    ASSERT_TRUE(session->heads[0]->EnableSurface() && session->heads[0]->EnableDirectDraw());
  }
  void TearDown() override {
    // A test that never called Start has no session to unload.
    if (!session) return;
    session->Unload();
    // Asked only after Unload: whatever the driver still holds then fails the test.
    EXPECT_EQ(session->LeftBehind(), "");
  }
  host::Display& Display() { return *session->heads[0]; }
  CAdapter* Adapter() { return session->Pdev()->adapter; }

  // Of the only program.
  D3dLocalRecord* Record() { return Adapter()->direct3d[0]->locals.begin()->value; }
  // Finds the driver's view by the surface's handle. Record takes the first program in the list,
  // so one must already exist.
  CSurfaceView* View(const host::DrawSurface& surface) {
    return D3dFindView(Record(), kViewSurface, surface.Local()->lpSurfMore->dwSurfaceHandle);
  }

  std::unique_ptr<Session> session;
};
