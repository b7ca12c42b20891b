// A control panel on a board with a monitor at each of its four outputs.
#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "host/engine/engine.h"
#include "host/miniport/miniport.h"
#include "platform/utility.h"

namespace bench {

class PanelCalls {
 public:
  PanelCalls();

  void ReadChange() { Ask(kAskChange, 24); }
  void ListScreens() { Ask(kAskScreens, 4 + 4 * 192); }
  // The same requests to the miniport.
  void ListScreensServices();

 private:
  struct Sent {
    uint32_t code;
    std::vector<uint8_t> input, output;
  };
  void Ask(uint32_t code, uint32_t replyBytes);

  host::BoardProfile profile_;
  std::unique_ptr<host::Board> board_;
  std::unique_ptr<host::Miniport> miniport_;
  std::unique_ptr<host::Driver> driver_;
  std::optional<host::Display> display_;
  std::vector<Sent> sent_;
  uint32_t reply_[193];
};

}  // namespace bench
