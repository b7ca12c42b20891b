// Display heads: four pipes scan pictures out of video memory by themselves, past the CPU windows, and the outputs show
// them, each with a pointer on it. What the registers don't hold (size and place of a picture, palette, gamma ramp) is
// set by the miniport.
#pragma once

#include <array>
#include <cstdint>
#include <mutex>
#include <vector>

#include "host/board/image.h"
#include "host/board/memory.h"
#include "platform/board.h"

namespace host {

inline constexpr uint32_t kBoardOutputs = 4;

// Ten bits for each channel: red in bits 20-29, blue lowest.
struct Picture {
  uint32_t width = 0, height = 0;  // 0 when the output is dark
  std::vector<uint32_t> pixels;

  uint32_t At(uint32_t x, uint32_t y) const { return pixels[y * width + x]; }
};
// The same colour as 0x00RRGGBB.
constexpr uint32_t NarrowColour(uint32_t pixel) {
  return (pixel >> 6 & 0xFF0000) | (pixel >> 4 & 0xFF00) | (pixel >> 2 & 0xFF);
}
constexpr uint32_t WidenColour(uint32_t colour) {
  auto widen = [](uint32_t channel) { return channel << 2 | channel >> 6; };
  return widen(colour >> 16 & 0xFF) << 20 | widen(colour >> 8 & 0xFF) << 10 | widen(colour & 0xFF);
}

struct PipeMode {
  uint32_t width, height;     // of the picture on the outputs
  uint32_t left = 0, top = 0;  // where it begins in the surface
  bool isDeepColour = false;  // pixels of kScan32 have ten bits a channel
};

// Enlarged pictures: each of the picture's pixels, from this place on, is so many wide and high on the outputs.
struct PipeView {
  uint32_t zoom = 1;
  uint32_t left = 0, top = 0;
  bool operator==(const PipeView&) const = default;
};

class Heads {
 public:
  // The lock is the board's, held by whoever works on it.
  Heads(const chip::VideoMemory& memory, uint32_t revision, std::recursive_mutex& working);

  uint32_t Load(uint32_t offset);
  void Store(uint32_t offset, uint32_t value);

  // A format that outputs and overlays show, as ten bits for each channel; only colours, no palette.
  static uint32_t ColourOf(uint32_t pixel, uint32_t format, bool isDeep);

  // Each pipe that is on scans so many lines. One that comes to its vertical blank shows the buffer that was requested;
  // the answer has a bit for it. At most kBlankLines at once.
  static constexpr uint32_t kBlankLines = 41;
  uint32_t Pass(uint32_t lines);
  // Up to the next blank. False for a pipe that is off.
  bool PassToBlank(uint32_t pipe);

  // A pipe of the second kind without an output is an overlay.
  bool IsOverlay(uint32_t pipe) const;

  // ---- For the miniport
  static constexpr uint32_t kNoPipe = 0xFFFFFFFF;
  // Ends an enlargement.
  void SetMode(uint32_t pipe, const PipeMode& mode);
  // One that leads out of the picture ends at its edge.
  void SetView(uint32_t pipe, const PipeView& view);
  void Connect(uint32_t output, uint32_t pipe);
  // Colours as 0x00RRGGBB.
  using Palette = std::array<uint32_t, 256>;
  void SetPalette(uint32_t pipe, const Palette& palette);
  // What becomes of a channel's value; the upper ten bits count.
  struct Ramp {
    uint16_t red[1024], green[1024], blue[1024];
  };
  void SetRamp(uint32_t pipe, const Ramp& ramp);

  // ---- What the output shows now. Ask the board: it finishes its work first.
  Picture Look(uint32_t output);

 private:
  struct Pipe {
    PipeMode mode = {};
    PipeView view;
    uint32_t address = 0;  // of the surface on the screen
    uint32_t line = 0;
    Palette palette = {};
    Ramp ramp;
  };

  static constexpr uint32_t kIsColour = 1u << 31;  // of a pixel among indexes

  // Tables that are loaded word by word.
  struct Overlay {
    std::array<double, 64> taps = {};  // weights of eight neighbours, for each sixteenth of a column up to a half
    std::array<std::array<uint8_t, 256>, 3> gamma = {};
  };

  uint32_t& Register(uint32_t offset) { return registers_[(offset - kMmioHeads) / 4]; }
  bool IsOn(uint32_t pipe) { return Register(PipeControl(pipe)) & kPipeEnable && !IsOverlay(pipe); }
  void StoreControl(uint32_t pipe, uint32_t value);
  void ShowRequested(uint32_t pipe);
  void BeginBlank(uint32_t pipe);
  chip::Image ImageOf(uint32_t pipe);
  void Scan(uint32_t pipe, Picture& picture);
  void DrawPointer(uint32_t pipe, bool isIndexed, Picture& picture);
  // See overlay.cpp.
  void StoreOverlay(uint32_t unit, uint32_t offset, uint32_t value);
  void DrawOverlay(uint32_t unit, const chip::Image& desktop, Picture& picture);
  uint32_t& SelectedColour(uint32_t unit);

  const chip::VideoMemory& memory_;
  const uint32_t revision_;
  std::recursive_mutex& working_;
  std::array<uint32_t, (kRegisterWindowBytes - kMmioHeads) / 4> registers_ = {};
  std::array<Pipe, kDisplayPipes> pipes_;
  std::array<std::array<uint32_t, 16>, 2> pointerColours_ = {};  // of each unit
  std::array<Overlay, kOverlayUnits> overlays_;
  std::array<uint32_t, kBoardOutputs> connections_;
};

}  // namespace host
