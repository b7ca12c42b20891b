// Loads a driver module on one board after another: with desktops, games, films, OpenGL programs and utilities.
// Compares what the outputs show with what they should, and saves it in the module's folder.
#include <sys/wait.h>
#include <unistd.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "host/board/board.h"
#include "host/board/picture.h"
#include "host/desktop/applications.h"
#include "host/desktop/body.h"
#include "host/desktop/camera.h"
#include "host/desktop/knot.h"
#include "host/desktop/movie.h"
#include "host/desktop/scene.h"
#include "host/engine/drawing.h"
#include "host/engine/engine.h"
#include "host/engine/pixels.h"
#include "host/miniport/miniport.h"
#include "host/panel/panel.h"

namespace {

// Runs a driver through one session after another and tells whether the outputs showed the right
// pictures. For each session main forks a child, which loads the driver on a fresh board, draws
// through it, looks at the board's outputs and has Machine::Save print the verdict and store the
// picture. The child's words go to a temporary file and its result to its exit status; main then
// waits for the children in the order they were started and copies those files out. Sessions share
// no memory, so a driver that crashes ends its own session and no other.
constexpr uint32_t kHeads = 2;
// The index is the head. The second has 8 bits per pixel, so a desktop with a palette is tried
// beside one of 32 bits. RunWide uses the first entry, too.
struct {
  uint32_t width, height, bitsPerPixel;
} constexpr kModes[kHeads] = {{1024, 768, 32}, {1400, 1050, 8}};

// The largest mode is the one with the most pixels, and of equals the first stays: 1600 x 1200
// (1920000) wins over 1920 x 900 (1728000). The set drops repeated depths and sorts them. An empty
// list prints 0 x 0.
void PrintModes(const std::vector<DEVMODEW>& modes) {
  std::set<uint32_t> depths;
  uint32_t width = 0, height = 0;
  for (auto& mode : modes) {
    depths.insert(mode.dmBitsPerPel);
    if (mode.dmPelsWidth * mode.dmPelsHeight > width * height) width = mode.dmPelsWidth, height = mode.dmPelsHeight;
  }
  std::printf("  %zu modes up to %u x %u, bits per pixel:", modes.size(), width, height);
  for (uint32_t depth : depths) std::printf(" %u", depth);
  std::printf("\n");
}

void PrintDevice(const host::Display& display) {
  const GDIINFO& gdi = display.GdiInfo();
  // The depth is bits per plane times planes, so 8 bits in 1 plane and 1 bit in 8 planes both
  // print 8.
  std::printf("  device %u x %u, %u bits per pixel, %u Hz; %u x %u mm, %u dots per inch, colour bits %u %u %u\n",
              gdi.ulHorzRes, gdi.ulVertRes, gdi.cBitsPixel * gdi.cPlanes, gdi.ulVRefresh, gdi.ulHorzSize,
              gdi.ulVertSize, gdi.ulLogPixelsX, gdi.ulDACRed, gdi.ulDACGreen, gdi.ulDACBlue);
}

// Drivers hand calls that their board can't draw back to the engine.
void PrintShares() {
  struct Kind { const char* name; ULONG hook; host::Service service; };
  for (const Kind& kind : {Kind{"fills and blits", HOOK_BITBLT, host::Service::BitBlt},
                           {"copies", HOOK_COPYBITS, host::Service::CopyBits},
                           {"texts", HOOK_TEXTOUT, host::Service::TextOut},
                           {"lines", HOOK_LINETO, host::Service::LineTo},
                           {"paths", HOOK_STROKEPATH, host::Service::StrokePath},
                           {"stretched copies", HOOK_STRETCHBLT, host::Service::StretchBlt},
                           {"copies with a transparent colour", HOOK_TRANSPARENTBLT, host::Service::TransparentBlt},
                           {"blends", HOOK_ALPHABLEND, host::Service::AlphaBlend},
                           {"gradients", HOOK_GRADIENTFILL, host::Service::GradientFill}}) {
    // A kind of which the driver was given no calls is left out. The counters are asked without a
    // display, so the numbers aren't split by head.
    const uint32_t given = host::CallsGiven(kind.hook), back = host::Calls(kind.service);
    if (given) std::printf("  %s: %u, of which %u fell back to the graphics engine\n", kind.name, given, back);
  }
}

// A board that has just started, with its driver.
struct Machine {
  // These three belong to the child process in main and outlive the session, which just borrows
  // them.
  host::Driver& driver;
  host::Board& board;
  host::Miniport& miniport;
  // Ends with a slash or is empty, since Save puts the name straight behind it.
  const std::string folder;  // for the pictures

  // Says whether a picture is right, in these words, and saves it. True when all is well.
  bool Save(const std::string& what, bool isRight, const char* right, const char* wrong, const host::Picture& picture,
            const std::string& name) const {
    // Saved whatever the verdict, so that a wrong picture can be looked at, too. A file that can't
    // be written makes the answer false even when the picture is right.
    const bool isSaved = host::SavePng(picture, folder + name);
    std::printf("%s%s, %s: %s\n", isRight ? "" : "WRONG: ", what.c_str(), isRight ? right : wrong,
                isSaved ? (folder + name).c_str() : "can't be saved");
    return isRight && isSaved;
  }
};

// The same calls on a bitmap of the engine's own give the picture that should be there.
std::unique_ptr<host::Bitmap> Expected(host::Display& display, Arrow& pointer, POINTL at, const Film* film = nullptr) {
  const SIZEL size = display.Surface()->sizlBitmap;
  auto expected = std::make_unique<host::Bitmap>(display, size.cx, size.cy, host::Keeper::Engine);
  // The order is that of the layers: desktop, film, pointer. `at` has to be the place that
  // Arrow::Show was given, or the comparison fails.
  DrawScene(display, *expected);
  if (film) film->Draw(*expected);
  pointer.Draw(*expected, at);
  return expected;
}

// A desktop with all colours and a picture on it, for applications, too.
bool Start(host::Display& display, uint32_t width, uint32_t height) {
  // The first step that fails ends the start. RunHeads doesn't come through here because it goes
  // on without DirectDraw, and RunWide and RunPanel don't ask for it.
  if (!display.EnablePdev(host::Mode(width, height, 32)) || !display.EnableSurface() || !display.EnableDirectDraw())
    return false;
  DrawScene(display, *display.Surface());
  return true;
}

// An application shows some frames. `look` gets the number of each, and ends it all when it answers false. `missing` is
// printed when the application can't start.
constexpr uint32_t kFramesBehindDesktop = 3;  // after so many, nothing is left of the desktop
// Calls Start once, then Play and `look` in turn, with numbers from 0. When Play or `look` fails
// nothing is printed here, so a `look` that has something to say prints it itself, as in
// RunBlocks.
template <class Application, class Look = bool (*)(uint32_t)>
bool Show(Application& application, uint32_t frames, const char* missing, Look look = [](uint32_t) { return true; }) {
  if (!application.Start()) {
    std::printf("%s\n", missing);
    return false;
  }
  for (uint32_t i = 0; i < frames; ++i)
    if (!application.Play() || !look(i)) return false;
  return true;
}

// Blends and gradients may differ by one step of a channel of eight bits, smoothed text by three, and where it is dark
// by five.
bool IsLike(uint32_t one, uint32_t other) {
  // A step of eight bits is worth four of ten, so this is five of them. A channel that is off by
  // 20 still passes, one by 21 doesn't.
  constexpr int kSteps = 20;  // of ten bits
  for (uint32_t shift : {0, 10, 20})
    if (std::abs(int(one >> shift & 0x3FF) - int(other >> shift & 0x3FF)) > kSteps) return false;
  return true;
}

// Compares what an output shows with the part of the desktop that begins at `left`, and saves it.
bool CheckOutput(const Machine& machine, uint32_t output, host::Bitmap& expected, LONG left, LONG width,
                 const std::string& name) {
  const host::Picture picture = machine.board.Look(output);
  // A picture of another size fails at once, and the loops then don't run, so no pixel outside the
  // picture is asked for.
  bool isSame = picture.width == uint32_t(width) && picture.height == uint32_t(expected->sizlBitmap.cy);
  // The bitmap's pixels are in its own format, palette indices when it has 8 bits. DeepOf turns
  // them into colours of ten bits a channel, as the output gives them. The loops end at the first
  // pixel that isn't alike.
  const HPALETTE_& colours = host::PaletteOf(*expected.Object());
  for (LONG y = 0; isSame && y < LONG(picture.height); ++y)
    for (LONG x = 0; isSame && x < width; ++x)
      isSame = IsLike(picture.At(x, y), colours.DeepOf(expected.Pixel(left + x, y)));
  return machine.Save("output " + std::to_string(output), isSame, "as it was drawn", "shows something else", picture,
                      name);
}

// As the board's control panel does it: it switches the desktop over two outputs on, and sets the mode that the driver
// answers.
bool RunWide(const Machine& machine) {
  constexpr uint32_t kArrangement = 2, kSideBySide = 1;
  host::Display display(machine.driver, machine.miniport.Device(0));
  auto show = [&](uint32_t width, uint32_t height) {
    return display.EnablePdev(host::Mode(width, height, kModes[0].bitsPerPixel)) && display.EnableSurface();
  };
  // The panel talks to the driver through a running display, so a desktop in a plain mode is set
  // up first.
  if (!show(kModes[0].width, kModes[0].height)) return false;
  host::ControlPanel panel(machine.driver, display);
  panel.Ask(kSetFeatureParameters, {kFeatureWide, 0, kArrangement, 0, kSideBySide});
  // The answer carries the size of the new desktop. That size, not one worked out here, is set
  // once the old desktop is gone.
  const host::ControlPanel::Change wide = panel.SwitchFeature(kFeatureWide, true);
  if (!wide.isDone) {
    std::printf("the driver refuses a desktop over both outputs\n");
    return false;
  }
  display.Disable();
  if (!show(wide.width, wide.height)) return false;
  DrawScene(display, *display.Surface());
  Arrow pointer;
  // Five of the arrow's 12 columns lie on the first output and seven on the second: on a desktop
  // 2048 wide it goes from 1019 to 1030, and the second output begins at 1024.
  const POINTL between = {LONG(wide.width / 2) - 5, 300};  // the outputs
  if (!pointer.Show(machine.driver, display, between)) return false;
  const auto expected = Expected(display, pointer, between);
  bool isRight = true;
  // Each output shows one half. `&=` doesn't stop at a wrong one, so both pictures are saved.
  for (uint32_t output = 0; output < 2; ++output) {
    const LONG width = LONG(wide.width / 2);
    isRight &= CheckOutput(machine, output, *expected, LONG(output) * width, width,
                           "wide" + std::to_string(output) + ".png");
  }
  return isRight;
}

// A refused mode, desktop or pointer ends the session. A missing film, game or overlay is printed
// and doesn't count as a failure.
bool RunHeads(const Machine& machine) {
  std::vector<std::unique_ptr<host::Display>> displays;
  for (uint32_t head = 0; head < kHeads; ++head) {
    std::printf("head %u\n", head);
    auto& display =
        displays.emplace_back(std::make_unique<host::Display>(machine.driver, machine.miniport.Device(head)));
    PrintModes(display->Modes());
    // The counts printed below begin here, so they hold the start of this head, without the list
    // of modes or the head before.
    machine.miniport.ForgetRequests();
    const auto [width, height, bits] = kModes[head];
    // The second head lies to the right of the first, at 1024, 0. Drawing still counts from each
    // head's own corner.
    const POINTL origin = {head ? LONG(kModes[0].width) : 0, 0};
    if (!display->EnablePdev(host::Mode(width, height, bits, 60, origin))) {
      std::printf("  the driver refuses %u x %u with %u bits per pixel\n", width, height, bits);
      return false;
    }
    PrintDevice(*display);
    if (!display->EnableSurface()) {
      std::printf("  the driver gives no desktop\n");
      return false;
    }
    display->StartClock();
    // Not a failure as long as the driver has no DirectDraw.
    if (display->EnableDirectDraw())
      std::printf("  DirectDraw: %zu heaps, %zu video formats\n", display->DrawDevice()->Heaps().size(),
                  display->DrawDevice()->FourCCs().size());
    else
      std::printf("  no DirectDraw\n");
    std::printf("  asked the miniport %u times, for %u settings and %u board parameters\n", machine.miniport.Requests(),
                machine.miniport.Requests(kRequestReadValue), machine.miniport.Requests(kRequestGetParam));
  }

  // Both are there before anything is drawn, so each drawing could spoil the other's picture.
  Arrow pointer;
  constexpr POINTL kPointer = {500, 300};
  for (auto& display : displays) {
    DrawScene(*display, *display->Surface());
    if (!pointer.Show(machine.driver, *display, kPointer)) return false;
  }
  std::printf("drawing calls\n");
  // Printed before the film and the game can add to the counts.
  PrintShares();

  // The first desktop shows a film from now on, the second is away for the length of a game.
  bool isRight = true;
  // Has to live until the heads are compared, because Expected draws the film's picture with it.
  // When it is empty, the first head is expected to show the desktop and the pointer alone.
  std::optional<Film> film(*displays[0]);
  if (!film->Play(50)) {
    std::printf("no film: the driver gives no surfaces\n");
    film.reset();
  }
  // The game's life ends with this `if` and its `else`, before the desktop is drawn again below.
  // Its last frame is therefore checked in here.
  if (Game game(*displays[1]); game.Play(20))
    isRight &= CheckOutput(machine, 1, *game.LastFrame(), 0, LONG(kModes[1].width), "game.png");
  else
    std::printf("no game: the driver gives no buffers to flip\n");
  DrawScene(*displays[1], *displays[1]->Surface());  // one of the buffers was the desktop's
  std::printf("DirectDraw: %u blits fell back to the graphics engine\n", host::DirectDraw::OwnBlits());
  for (uint32_t head = 0; head < kHeads; ++head) {
    // The film belongs to the first head alone. The second has to look as if there had been no
    // game.
    const auto expected = Expected(*displays[head], pointer, kPointer, !head && film ? &*film : nullptr);
    isRight &= CheckOutput(machine, head, *expected, 0, LONG(kModes[head].width),
                           "head" + std::to_string(head) + ".png");
  }

  // Comes after the comparison of the heads, which expects nothing on the first desktop but the
  // film and the pointer.
  Cinema cinema(*displays[0]);
  if (cinema.Play(25)) {
    const host::Picture picture = machine.board.Look(0);
    isRight &= machine.Save("25 frames of a film over the desktop", cinema.IsIn(picture),
                            "the last one as it was drawn", "the last one with other colours", picture, "film.png");
  } else {
    std::printf("no film over the desktop: the driver has no overlay\n");
  }
  return isRight;
}

// A utility asks for the player's films on the second output.
bool RunMirror(const Machine& machine) {
  host::Display display(machine.driver, machine.miniport.Device(0));
  if (!Start(display, 1024, 768)) return false;
  Film film(display);
  // The film's process is named to the driver before the film plays, so the request is there for
  // its first frame.
  const bool isAccepted = host::ControlPanel(machine.driver, display).ShowFilms(film.Process(), Film::Aspect());
  host::Picture picture;
  // The board calls this while the film plays. Frames of pipe 0 are passed over, and each of pipe
  // 1 replaces the one before, so the latest stays. The check below takes a picture without width
  // or height for nothing shown.
  machine.board.OnFrame([&](uint32_t pipe) {
    if (pipe == 1) picture = machine.board.Look(1);
  });
  if (!isAccepted || !film.Play(50)) return false;
  machine.board.OnFrame({});
  return machine.Save("a film on the second output", picture.width && picture.height, "shown", "nothing is shown",
                      picture, "mirror.png");
}

// Every blank has to show a whole frame: the last one, or the one before.
bool ShowsFrame(host::Board& board, SIZEL size, uint32_t newest, uint32_t* shown) {
  const host::Picture picture = board.Look(1);
  // Tries the newest frame and up to two before it: for 10 these are 10, 9 and 8, for 2 just 2 and
  // 1, as frame 0 ends the loop. With the 3 added on the left, a small `newest` doesn't wrap
  // round.
  for (uint32_t frame = newest; frame + 3 > newest && frame; --frame) {
    // The match has to be exact, without the tolerance of IsLike, so a picture put together from
    // two frames isn't taken for either where they differ.
    bool isIt = picture.width == uint32_t(size.cx) && picture.height == uint32_t(size.cy);
    for (LONG y = 0; isIt && y < size.cy; ++y)
      for (LONG x = 0; isIt && x < size.cx; ++x)
        isIt = host::NarrowColour(picture.At(x, y)) == Blocks::PixelOf(size, frame, x, y);
    if (!isIt) continue;
    *shown = frame;
    return true;
  }
  return false;
}

// Direct3D has the second head for itself.
bool RunBlocks(const Machine& machine) {
  constexpr uint32_t kFrames = 60;
  static constexpr SIZEL kSize = {800, 600};
  host::Display first(machine.driver, machine.miniport.Device(0)), display(machine.driver, machine.miniport.Device(1));
  if (!Start(first, kSize.cx, kSize.cy) || !Start(display, kSize.cx, kSize.cy)) return false;
  Blocks blocks(display);
  uint32_t shown = 0, last = 0;
  const auto look = [&](uint32_t frame) {
    if (frame < kFramesBehindDesktop) return true;
    // A frame may stay for several looks, but an older one may not come back: after frame 9, both
    // 9 and 10 pass and 8 fails.
    if (!ShowsFrame(machine.board, kSize, blocks.Frame(), &shown) || shown < last) {
      std::printf("after frame %u of the blocks the second head shows something else\n", blocks.Frame());
      return false;
    }
    last = shown;
    return true;
  };
  // `look` has judged the frames by now, so Save gets `true` and just stores the last picture.
  // When Show fails, none is saved.
  return Show(blocks, kFrames, "no blocks: the driver gives no context", look) &&
         machine.Save(std::to_string(kFrames) + " frames of blocks by Direct3D", true, "each shown whole", "",
                      machine.board.Look(1), "blocks.png");
}

// Two ways to the same picture.
bool RunBody(const Machine& machine) {
  constexpr uint32_t kFrames = 24;
  host::Display display(machine.driver, machine.miniport.Device(0));
  if (!Start(display, 1024, 768)) return false;
  Body body(display);
  uint32_t most = 0;
  const auto compare = [&](uint32_t frame) {
    // The worst frame counts, so good ones later don't make up for it. Differences gets nothing
    // but the picture, so both renderings have to be in it. The limit below is 786432 / 1000 =
    // 786, and 785 still passes.
    if (frame >= kFramesBehindDesktop) most = std::max(most, Body::Differences(machine.board.Look(0)));
    return true;
  };
  return Show(body, kFrames, "no body: the driver gives no context", compare) &&
         machine.Save(std::to_string(kFrames) + " frames of a body in fog, by fixed functions and by shaders",
                      most < 1024 * 768 / 1000, "both alike", "they differ", machine.board.Look(0), "body.png");
}

// Judges the last frame alone. Movie::Differences works out the frame that Play counted last, so
// the picture is taken when Show is through.
bool RunMovie(const Machine& machine) {
  constexpr uint32_t kFrames = 30;
  host::Display display(machine.driver, machine.miniport.Device(0));
  if (!Start(display, 1024, 768)) return false;
  Movie movie(display);
  if (!Show(movie, kFrames, "no movie: the driver gives no decoder")) return false;
  const host::Picture picture = machine.board.Look(0);
  // The limit is 84480 / 50 = 1689 pixels, about two in a hundred of the film.
  const bool isRight = movie.Differences(picture) < 352 * 240 / 50;  // colours run into each other at edges
  return machine.Save(std::to_string(kFrames) + " frames of a film that the board decodes, with a subtitle", isRight,
                      "the last one is right", "the last one differs", picture, "movie.png");
}

// The second head shows what comes in by the video port.
bool RunCamera(const Machine& machine) {
  constexpr uint32_t kFields = 60;
  // Set before there is a display, so that whatever the driver reads while it starts one already
  // has the option.
  machine.miniport.SetOption("DirectX.VPEEnable", 1);
  host::Display first(machine.driver, machine.miniport.Device(0)), display(machine.driver, machine.miniport.Device(1));
  if (!Start(first, 800, 600) || !Start(display, 800, 600)) return false;
  Camera camera(machine.board, display);
  if (!camera.Play(kFields)) {
    std::printf("no camera: the driver has no video port\n");
    return false;
  }
  const host::Picture picture = machine.board.Look(1);
  return machine.Save(std::to_string(kFields) + " fields of a camera on the second head", camera.IsIn(picture),
                      "the last one is right", "the last one differs", picture, "camera.png");
}

// An OpenGL program among the windows of a desktop.
bool RunKnot(const Machine& machine) {
  constexpr uint32_t kFrames = 30;
  host::Display display(machine.driver, machine.miniport.Device(0));
  if (!Start(display, 1024, 768)) return false;
  // Has to be read before the knot starts, since Knot::IsIn compares the surroundings of the
  // window with it.
  const auto desktop = host::Read(*display.Surface());
  Knot knot(machine.driver, display);
  if (!Show(knot, kFrames, "no knot: the driver gives no context")) return false;
  machine.board.Run();
  machine.board.Blank(0);
  const host::Picture picture = machine.board.Look(0);
  return machine.Save(std::to_string(kFrames) + " frames of a knot by OpenGL", knot.IsIn(*desktop, picture),
                      "in its window", "not just in its window", picture, "knot.png");
}

// What the board's control panel sees, and what it changes.
bool RunPanel(const Machine& machine) {
  host::Display display(machine.driver, machine.miniport.Device(0));
  if (!display.EnablePdev(host::Mode(1024, 768, 32)) || !display.EnableSurface()) return false;
  DrawScene(display, *display.Surface());
  host::ControlPanel panel(machine.driver, display);
  for (const auto& output : panel.Outputs()) {
    const host::MonitorDescription monitor(output.monitor);
    std::printf("output %u: a monitor of \"%s\" with %zu modes", output.number, monitor.maker.c_str(),
                monitor.modes.size());
    // A monitor may come without modes, and then there is no first one to print.
    if (!monitor.modes.empty())
      std::printf(", best %u x %u at %u Hz", monitor.modes[0].width, monitor.modes[0].height, monitor.modes[0].refresh);
    const RECTL& place = output.place;
    if (output.isPlaced)
      std::printf("; shows %d, %d to %d, %d of the desktop", place.left, place.top, place.right, place.bottom);
    std::printf("\n");
  }
  const auto screens = panel.Screens();
  if (screens.empty()) return false;

  // The pictures are all taken in this way, after a run and a blank of the first head, so they can
  // be compared with each other.
  const auto look = [&] {
    machine.board.Run();
    machine.board.Blank(0);
    return machine.board.Look(0);
  };
  const host::Picture before = look();
  bool isRight = machine.Save("a desktop before its control panel changes it", true, "plain", "", before, "panel.png");
  // A single pixel that differs from `before` counts as a change, and `before` stays the measure
  // throughout. So each change has to be taken back before the next check: with the brighter ramps
  // still loaded, the zoom would pass even if it did nothing.
  const auto check = [&](const char* what, bool isAccepted, const char* name) {
    const host::Picture picture = look();
    isRight &= machine.Save(what, isAccepted && picture.pixels != before.pixels, "the output shows it",
                            "nothing has changed", picture, name);
  };
  // An exponent of 1 gives a straight line, 0.5 a brighter curve with the same ends: entry 256 is
  // about 16400 with the first and 32784 with the second. Entry 1023 is 65535 with both, the most
  // that fits.
  const auto ramps = [](double exponent) {
    host::ControlPanel::FineRamps made;
    for (auto& colour : made.entries)
      for (uint32_t i = 0; i < std::size(colour); ++i)
        colour[i] = uint16_t(std::lround(65535 * std::pow(i / 1023.0, exponent)));
    return made;
  };
  check("brighter ramps", panel.LoadRamps(screens[0].key, ramps(0.5)), "ramps.png");
  isRight &= panel.LoadRamps(screens[0].key, ramps(1));
  const bool isZoomed = panel.Zoom(2);
  panel.MoveView({200, 100});
  check("twice as large", isZoomed, "zoom.png");
  isRight &= panel.Zoom(1);
  // Text on the desktop is just pixels by now, so the scene is drawn again for the new gamma to
  // show. This change isn't taken back, as no check follows.
  const bool isSet = panel.ChangeSetting(kSettingTextGamma, 10);
  DrawScene(display, *display.Surface());
  check("another gamma for text", isSet, "text.png");
  return isRight;
}

}  // namespace

// Returns 0 when all sessions passed, 1 when one failed, and 2 when the arguments are wrong,
// before a driver is loaded.
int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s MODULE\n", argv[0]);
    return 2;
  }
  // setvbuf has to come before the first output. The children inherit the setting by fork, so it
  // holds for their files, too.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // what was printed stays, whatever a driver does
  // "out/driver.so" gives "out/". Without a slash rfind answers npos, which plus 1 wraps to 0, so
  // the folder is empty.
  const std::string module = argv[1], folder = module.substr(0, module.rfind('/') + 1);
  // The sessions run side by side, each in a process of its own, and tell what they did one after the other.
  struct Running { pid_t process; std::FILE* told; };
  std::vector<Running> sessions;
  // Returns at once in the parent and not at all in the child. The profile comes by value, so main
  // can change its own for the next session.
  auto run = [&](const char* title, auto session, host::BoardProfile profile) {
    std::FILE* told = std::tmpfile();
    // Text still in the buffer would be copied by fork and printed by both processes.
    std::fflush(stdout);
    // The file is open already, so parent and child share it. Without one there is no fork, and
    // the -1 makes the session a failure at the end, like a fork that didn't work.
    const pid_t process = told ? fork() : -1;
    sessions.push_back({process, told});
    if (process) return;
    dup2(fileno(told), STDOUT_FILENO);
    std::printf("\n%s\n", title);
    const host::Books books;
    host::Board board(profile.board);
    host::Miniport miniport(board, profile.miniport);
    std::string why;
    bool isRight = false;
    if (auto driver = host::Driver::Load(argv[1], &why)) isRight = session(Machine{*driver, board, miniport, folder});
    else std::printf("%s: %s\n", argv[1], why.c_str());
    // The driver's life has ended with the `if` above, and the session's displays are gone, so
    // what is still held now was left behind.
    const std::string left = books.Left() + miniport.LeftBehind();
    if (!left.empty()) std::printf("left behind:\n%s", left.c_str());
    std::fflush(stdout);
    // Ends the child here, or it would go on in main and fork sessions of its own. _Exit needn't
    // flush, hence the line before. Something left behind fails a session even when its pictures
    // are right.
    std::_Exit(isRight && left.empty() ? 0 : 1);
  };
  auto profile = host::PlainProfile(kHeads);
  profile.miniport.parameters[kParameterDrawnPointer] = 1;  // on the second head, which has no pointer of its own
  run("A desktop on each head, with a film and a game", RunHeads, profile);
  run("Direct3D on the second head", RunBlocks, host::PlainProfile(kHeads));
  run("Direct3D's fixed functions and shaders", RunBody, host::PlainProfile());
  run("OpenGL in a window", RunKnot, host::PlainProfile());
  run("A film that the board decodes", RunMovie, host::PlainProfile());
  run("The control panel", RunPanel, host::PlainProfile());
  run("A camera", RunCamera, host::PlainProfile(kHeads));
  profile = host::PlainProfile();
  profile.miniport.outputs = 2;
  // Copied after the profile got two outputs and before it gets the drawn pointer, which is for
  // RunWide alone.
  host::BoardProfile mirroring = profile;
  mirroring.miniport.features = kFeatureMirror;
  profile.miniport.parameters[kParameterDrawnPointer] = 1;
  run("A film on the second output", RunMirror, mirroring);
  run("One desktop over both outputs", RunWide, profile);

  bool isAllRight = true;
  for (const Running& session : sessions) {
    // Stays 1 for a session without a process. A child that a signal ended gives something other
    // than 0, too.
    int status = 1;
    if (session.process > 0) waitpid(session.process, &status, 0);
    // The child wrote through the same file offset, so it stands at the end now.
    if (session.told) std::rewind(session.told);
    for (int c; session.told && (c = std::fgetc(session.told)) != EOF;) std::putchar(c);
    if (status) std::printf("THIS FAILED\n"), isAllRight = false;
  }
  std::printf("\n%s; the pictures are in %s\n", isAllRight ? "All is right" : "Something FAILED, see above",
              folder.empty() ? "this folder" : folder.c_str());
  return isAllRight ? 0 : 1;
}
