/*
 * Asks the driver what a control panel asks, through DrvEscape, and repeats on their own the
 * miniport requests that this causes. The constructor lists the screens once with recorders on the
 * requests, and ListScreensServices() sends the recorded ones again without the driver's share.
 */
#include "tests/bench/panel_calls.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/core/entries.h"

namespace bench {

PanelCalls::PanelCalls() : profile_(host::PlainProfile()) {
  profile_.miniport.outputs = 4;
  board_ = std::make_unique<host::Board>(profile_.board);
  miniport_ = std::make_unique<host::Miniport>(*board_, profile_.miniport);
  driver_ = host::Driver::Start(DrvEnableDriver);
  display_.emplace(*driver_, static_cast<DEVICE_OBJECT*>(miniport_->Device()));
  if (!display_->EnablePdev(host::Mode(1024, 768, 32)) || !display_->EnableSurface()) abort();

  for (const RequestShape& shape : kRequestShapes)
    miniport_->AlterReply(shape.code, [this, shape](host::Reply& reply) {
      const auto* input = static_cast<const uint8_t*>(reply.input);
      sent_.push_back({shape.code, {input, input + shape.inputBytes}, std::vector<uint8_t>(reply.bytes.size())});
    });
  ListScreens();
  // From here on nothing is recorded, else the replay would add to sent_ while it walks through
  // it.
  for (const RequestShape& shape : kRequestShapes) miniport_->AlterReply(shape.code, {});
  if (reply_[0] != 4 || sent_.size() > 30) {
    fprintf(stderr, "%u screens took %zu requests\n", reply_[0], sent_.size());
    exit(1);
  }
  static uint8_t monitorData[256];
  // The recorded input of such a request holds at byte 16 an address for the data, left from the
  // recorded call. A static buffer takes its place, as it outlives each replay.
  for (Sent& each : sent_) {
    void* const destination = monitorData;
    if (each.code == kRequestMonitorData) memcpy(&each.input[16], &destination, sizeof destination);
  }
}

void PanelCalls::ListScreensServices() {
  EngGetCurrentThreadId();
  for (Sent& each : sent_) {
    DWORD returned;
    EngDeviceIoControl(miniport_->Device(), each.code, each.input.data(), each.input.size(), each.output.data(),
                       each.output.size(), &returned);
  }
}

// replyBytes may be at most the 772 bytes of reply_, 193 words; ListScreens() asks for exactly
// that, 4 + 4 * 192.
void PanelCalls::Ask(uint32_t code, uint32_t replyBytes) {
  uint32_t request[] = {code, 12, replyBytes};
  if (DrvEscape(display_->Surface(), kEscapeUtility, sizeof request, request, replyBytes, reply_) != 1) abort();
}

}  // namespace bench
