// The board's miniport: answers the device requests of every head, lends the shared blocks, and does the interrupt side
// of the board. It remembers what the driver took, so that a test can ask what was left behind.
#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "host/board/board.h"
#include "platform/miniport.h"

namespace host {

struct DisplayMode {
  uint32_t width, height, refresh;
};

// The outputs show another surface than the one that the driver draws the desktop on.
struct ShownSurface {
  uint32_t kind = kSurfaceNone;  // kSurfaceDeeper and so on
  uint32_t quarterTurns = 0;
  uint32_t pixelMode = 0;        // 1: ten bits a channel; 2: grey; 3: grey, through the tables of each output
};

struct MiniportSetup {
  uint32_t heads = 1;    // 1 or 2; with 2, video memory is split between them
  uint32_t outputs = 0;  // attached, at most 4; 0: one for each head. A desktop may lie over several of them.
  uint32_t capabilities = kCapManyChunks | kCapManyChunks2 | kCapBusPages | kCapNoPadding;
  uint32_t features = 0;     // BoardFeature
  bool hasOverlays = true;   // units that may show films
  bool doublesOverlays = false;  // which show each column twice
  bool hasEnginePages = false;  // lends pages that the engine finds through a table of its own, from revision 32
  uint32_t fenceSerial = 0;  // the serials that count as issued and passed at the start; fences step by 8
  uint32_t retireSerial = 0;
  // What each output can show, with 8, 16 and 32 bits per pixel.
  std::vector<DisplayMode> modes = {{640, 480, 60},   {800, 600, 60},   {1024, 768, 60},  {1024, 768, 75},
                                    {1280, 1024, 60}, {1400, 1050, 60}, {1600, 1200, 60}, {1920, 1200, 60}};
  // 25 or 30: the second output is a television of so many frames a second, with 576 or 486 lines of 720 pixels. It
  // shows brightness and colours (kDepthWide) besides the modes above.
  uint32_t television = 0;
  bool hasBorders = false;  // around pictures that aren't the output's own desktop
  bool deepColour = false;  // modes of 32 bits have ten bits a channel
  ShownSurface shown;       // on all heads
  std::optional<ShownSurface> secondShown;  // on the second one, if that differs
  std::map<uint32_t, uint32_t> parameters;  // board parameters that differ from the usual
};

struct BoardProfile {
  BoardSetup board;
  MiniportSetup miniport;
};
// Everything the easy way: command rings in bus pages, 64 MB of local and of second memory.
BoardProfile PlainProfile(uint32_t heads = 1, uint32_t chipWord = 0x0001);
// Revision 32, whose engine has pages of the machine behind a table of its own.
BoardProfile EnginePagesProfile(uint32_t heads = 1);
// Revision 4 with small command rings in local memory.
BoardProfile LocalRingsProfile(uint32_t heads = 1);

inline constexpr uint32_t kAnyRequest = 0;

// What a request is about to answer. A test may change all of it; `bytes` may grow or shrink. The request has been
// carried out by then, so what it lent stays lent even when `succeeds` is cleared: RefuseRequest comes before that.
struct Reply {
  uint32_t head;
  const void* input;
  std::vector<uint8_t>& bytes;
  bool& succeeds;
};

class Miniport {
 public:
  // The board has to outlive its miniport.
  explicit Miniport(Board& board, const MiniportSetup& setup = {});
  ~Miniport();
  Miniport(const Miniport&) = delete;
  Miniport& operator=(const Miniport&) = delete;

  // The handle that stands for a head: goes to DrvEnablePDEV and EngDeviceIoControl. Null for a head that isn't there.
  HANDLE Device(uint32_t head = 0) const;

  MiniportShared& Shared() const;
  GammaBlock& Gamma() const;
  void* Adapter() const;  // kAdapterBytes, zeroed at the first attach

  // The colours that the head gives to 8-bit pixels.
  std::array<VIDEO_CLUTDATA, 256> Palette(uint32_t head = 0) const;

  // ---- Board parameters and stored values, as a test sets them or the driver left them
  // A parameter of the board reads like one of head 0.
  uint32_t Parameter(uint32_t id, uint32_t head = 0) const;
  void SetParameter(uint32_t id, uint32_t value, uint32_t head = 0);
  // A configuration option by its key "section.name".
  void SetOption(const std::string& key, uint32_t value);

  // ---- Faults
  // Refuses the calling thread's k-th request from now (1 = the next), counting only those of `code` when one is given.
  // Without one, memory is always taken back.
  void RefuseRequest(uint32_t k, uint32_t code = kAnyRequest);
  // TRUE once that request has come and was refused.
  bool HasRefused() const;
  // Lets a test change every answer to `code`; an empty function ends that.
  void AlterReply(uint32_t code, std::function<void(Reply&)> change);

  // ---- Books
  uint32_t Requests(uint32_t code = kAnyRequest) const;  // how often it came, refused ones included
  void ForgetRequests();
  // One line for each thing that it was told and keeps: parameters, values, modes, timings, colours.
  std::string Kept() const;
  // One line for each thing that the driver still holds or gave back wrongly; empty when it cleaned up.
  std::string LeftBehind() const;

  struct Inside;

 private:
  std::unique_ptr<Inside> inside_;
};

}  // namespace host
