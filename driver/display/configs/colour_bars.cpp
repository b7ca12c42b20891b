// A test picture in place of the desktop.
#include <iterator>

#include "driver/display/configs/config_types.h"
#include "driver/display/display_head.h"
#include "driver/display/mode_match.h"
#include "driver/display/scaler.h"

namespace {

// kBars is laid out in these units and ModeSetup asks for a mode of this size, so a change here
// needs new rectangles there.
constexpr SIZEL kSize = {142, 107};

// The first rectangle spans the whole picture and overlaps the others, which keep a margin of one
// inside it: 1 to 141 across and 1 to 106 down. Right and bottom edges are exclusive, so
// neighbours share a number: seven bars of 20 take 140 units, from 1 to 141.
constexpr ScalerRectangle kBars[] = {
    {{0, 0, 142, 107}, 0xD4D0C8},
    {{1, 1, 21, 71}, 0xFFFFFF},    {{21, 1, 41, 71}, 0xFFFF00},  {{41, 1, 61, 71}, 0x00FFFF},
    {{61, 1, 81, 71}, 0x00FF00},   {{81, 1, 101, 71}, 0xFF00FF}, {{101, 1, 121, 71}, 0xFF0000},
    {{121, 1, 141, 71}, 0x0000FF},
    {{1, 71, 21, 80}, 0x0000FF},   {{21, 71, 41, 80}, 0x000000}, {{41, 71, 61, 80}, 0xFF00FF},
    {{61, 71, 81, 80}, 0x000000},  {{81, 71, 101, 80}, 0x00FFFF}, {{101, 71, 121, 80}, 0x000000},
    {{121, 71, 141, 80}, 0xFFFFFF},
    {{1, 80, 26, 106}, 0x083E59},  {{26, 80, 51, 106}, 0xFFFFFF}, {{51, 80, 76, 106}, 0x3A0080},
    {{76, 80, 141, 106}, 0x000000},
};

class CColorBarsConfig final : public CDisplayConfig {
 public:
  explicit CColorBarsConfig(CDisplayHead* head) : CDisplayConfig(kConfigColourBars, head) {
    kind = kListExclusive;
    // The first flag lets SwitchOn list the bars while they wait for a mode set. The second lets
    // PrincipalConfig find them, so that MayStandBeside turns away types that may not replace
    // others.
    flags |= kConfigAttachLater | kConfigPrincipal;
  }

  // There is one pattern, whatever its number.
  BOOL ApplyRequest(const void* parameters) override {
    // TRUE tells DisplayApplyConfig that nothing more has to be done with the parameters.
    head->parameters.colourBars = *static_cast<const ColourBarsParameters*>(parameters);
    return TRUE;
  }
  BOOL ModeSetup(CDisplayHead* onHead) override;
  BOOL ProgramScaler(CBackEndScaler* scaler) override;
};

BOOL CColorBarsConfig::ModeSetup(CDisplayHead* onHead) {
  if (!DisplayConfigReadBlock(this, onHead, kLayoutColourBars, 0)) return FALSE;
  block.timingWords[1] = onHead->adapter->shared->colourBarBase - onHead->outputs[0].colourBarOffset;
  ModeRecord* modes;
  uint32_t count, index;
  if (!DisplayConfigQueryModes(this, onHead, &modes, &count)) return FALSE;
  DisplayConfigFilterModes(this, onHead, modes, count, &count, kFilterValid);
  ModeRecord asked = {};
  asked.width = kSize.cx;
  asked.height = kSize.cy;
  asked.bitsPerPixel = 32;
  // The second search runs only if the first finds nothing, and index is read only after one of
  // them has succeeded.
  const BOOL isThere = ModeMatch(modes, count, asked, kMatchNotBelow | kMatchDepth, &index) ||
                       ModeMatch(modes, count, asked, kMatchNotAbove | kMatchDepth, &index);
  const BOOL done = isThere && DisplayConfigModeRequest(this, onHead, modes[index], nullptr);
  // The request above still reads modes[index], so the list is freed after it.
  DisplayConfigFree(modes);
  return done;
}

BOOL CColorBarsConfig::ProgramScaler(CBackEndScaler* scaler) {
  ScalerSetPicture(scaler, kSize, kBars, std::size(kBars));
  return SetScaler(scaler, DispCfgHeadIndex(this), -1);
}

}  // namespace

CDisplayConfig* ColourBarsConfigNew(CDisplayHead* head) { return new CColorBarsConfig(head); }
