// The boards' own video component: it asks the driver by way of surfaces whose memory holds its questions.
//
//   host::VideoFunction function(directDraw, kVideoCmdProcessing);
//   VideoProcessBlock block = {.flags = kProcessEvenLines};
//   block.source.surface = function.NameOf(*film);
//   function.Blit(block, *picture, all);
#pragma once

#include <cstring>
#include <memory>

#include "host/engine/direct_draw.h"
#include "platform/video.h"

namespace host {

class VideoFunction {
 public:
  // Without a surface for commands it isn't open; otherwise the header tells what the driver thinks of it.
  VideoFunction(DirectDraw& directDraw, const GUID& function);

  bool IsOpen() const { return header_ && header_->status == kVideoCmdDone && header_->code; }
  VideoCmdHeader& Header() { return *header_; }
  uint32_t Do(uint32_t verb);  // the status that comes of it
  DrawSurface& Surface() { return *surface_; }

  // What blocks call a surface; 0 when the driver doesn't say.
  uint32_t NameOf(DrawSurface& surface);
  // Functions 4 and 9. The block says what is read, if it isn't the command surface.
  template <typename Block>
  HRESULT Blit(Block& block, DrawSurface& target, const RECTL& to, const host::Blit& how = {}) {
    return Carry(block, [&] { return target.Blt(to, *surface_, kCorner, how); });
  }
  // The other way round: the driver looks at a surface.
  template <typename Block>
  HRESULT Ask(Block& block, DrawSurface& source) {
    return Carry(block, [&] { return surface_->Blt(kCorner, source, kCorner); });
  }
  // Function 8. False when the driver has refused.
  bool Send(VideoStreamBlock& block);

 private:
  static constexpr RECTL kCorner = {0, 0, 1, 1};

  // Drivers read blocks in the memory of their process alone.
  HRESULT Carry(auto& block, const auto& command) {
    void* copy = process_.Allocate(sizeof(block));
    std::memcpy(copy, &block, sizeof(block));
    header_->command = reinterpret_cast<uint32_t>(copy);
    const HRESULT result = command();
    header_->command = 0;
    std::memcpy(&block, copy, sizeof(block));
    process_.Free(copy);
    return result;
  }

  Process& process_;
  std::shared_ptr<DrawSurface> surface_;
  VideoCmdHeader* header_ = nullptr;  // in the process's memory, which stays where it is
};

}  // namespace host
