// Frames that the boards' video component sends for the second output.
#pragma once

#include <memory>
#include <optional>

#include "driver/ddvideo/commands/film_stream.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"

namespace bench {

class StreamFrames {
 public:
  static constexpr uint32_t kWidth = 320, kHeight = 200, kPixels = kWidth * kHeight;

  StreamFrames();
  // Into the driver's film. The output shows another one, so that nothing else is counted.
  void Send(uint32_t format);
  // The bytes of a frame that stays as it is go to the same place.
  void Services();

 private:
  host::BoardProfile profile_ = host::PlainProfile();
  std::optional<host::Board> board_;
  std::optional<host::Miniport> miniport_;
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> head_;
  CPdev* pdev_;
  CFilmStream *shown_, *stream_;
  void* pixels_;
};

}  // namespace bench
