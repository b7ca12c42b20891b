// Pictures that the board decodes and processes, as their applications send them.
#pragma once

#include <memory>
#include <optional>

#include "driver/core/pdev.h"
#include "host/engine/direct_draw.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "platform/video.h"

namespace bench {

class FilmCalls {
 public:
  enum Kind { kIntra, kForward, kBoth, kKinds };

  FilmCalls();
  // Pictures of so many macroblocks. The board never comes to them: each call takes the place of the last one.
  void Decode(Kind kind, uint32_t macroblocks);
  void DecodeServices(Kind kind, uint32_t macroblocks, uint32_t kicks);
  void Bob();
  void BobServices();

 private:
  void Rewind();
  void CheckWords(const char* what, uint32_t most);
  void Services(uint32_t kicks);

  host::BoardProfile profile_ = host::PlainProfile(1, 0x0001);
  host::Board board_{profile_.board};
  host::Miniport miniport_{board_, profile_.miniport};
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> display_;
  std::optional<host::DirectDraw> directDraw_;
  CPdev* pdev_;
  uint32_t *start_, *frames_;
  bool isWarm_ = false;
  DD_DIRECTDRAW_LOCAL local_ = {};
  DD_MOTIONCOMP_LOCAL decoder_ = {}, bob_ = {};
  std::shared_ptr<host::DrawSurface> parameters_[kKinds], controls_[kKinds], residuals_, pictures_[3], film_, frame_;
};

}  // namespace bench
