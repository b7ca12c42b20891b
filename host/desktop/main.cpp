// Loads a driver module on a board with two heads, puts a desktop on each, tells what the driver said, and takes
// everything down again.
#include <cstdio>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "host/board/board.h"
#include "host/engine/engine.h"
#include "host/miniport/miniport.h"

namespace {

constexpr uint32_t kHeads = 2;
constexpr uint32_t kWidth = 1024, kHeight = 768, kBitsPerPixel = 32;

void PrintDriver(const char* module, const host::Driver& driver) {
  std::printf("%s: interface version 0x%X, %zu entries:", module, driver.Version(), driver.Table().size());
  for (auto& entry : driver.Table()) std::printf(" %u", entry.iFunc);
  std::printf("\n");
}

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
  std::printf("  device %u x %u, %u bits per pixel, %u Hz; %u x %u mm, %u dots per inch, colour bits %u %u %u\n",
              gdi.ulHorzRes, gdi.ulVertRes, gdi.cBitsPixel * gdi.cPlanes, gdi.ulVRefresh, gdi.ulHorzSize,
              gdi.ulVertSize, gdi.ulLogPixelsX, gdi.ulDACRed, gdi.ulDACGreen, gdi.ulDACBlue);
  std::printf("  abilities 0x%X 0x%X\n", display.DevInfo().flGraphicsCaps, display.DevInfo().flGraphicsCaps2);
}

void PrintDesktop(const host::Display& display) {
  const SIZEL size = display.Surface()->sizlBitmap;
  std::printf("  desktop %d x %d, the driver is asked for 0x%X\n", size.cx, size.cy, display.Hooks());
}

bool Run(const char* module, host::Miniport& miniport) {
  std::string why;
  auto driver = host::Driver::Load(module, &why);
  if (!driver) {
    std::printf("%s: %s\n", module, why.c_str());
    return false;
  }
  PrintDriver(module, *driver);

  std::vector<std::unique_ptr<host::Display>> displays;
  for (uint32_t head = 0; head < kHeads; ++head) {
    std::printf("head %u\n", head);
    auto& display = displays.emplace_back(std::make_unique<host::Display>(*driver, miniport.Device(head)));
    PrintModes(display->Modes());
    miniport.ForgetRequests();
    POINTL origin = {static_cast<LONG>(head * kWidth), 0};
    if (!display->EnablePdev(host::Mode(kWidth, kHeight, kBitsPerPixel, 60, origin))) {
      std::printf("  the driver refuses %u x %u with %u bits per pixel\n", kWidth, kHeight, kBitsPerPixel);
      return false;
    }
    PrintDevice(*display);
    if (!display->EnableSurface()) {
      std::printf("  the driver gives no desktop\n");
      return false;
    }
    PrintDesktop(*display);
    // Not a failure as long as the driver has no DirectDraw.
    if (display->EnableDirectDraw())
      std::printf("  DirectDraw: %zu heaps, %zu video formats\n", display->Heaps().size(), display->FourCCs().size());
    else
      std::printf("  no DirectDraw\n");
    std::printf("  asked the miniport %u times, for %u settings and %u board parameters\n", miniport.Requests(),
                miniport.Requests(kRequestReadValue), miniport.Requests(kRequestGetParam));
  }
  return true;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc != 2) {
    std::fprintf(stderr, "usage: %s MODULE\n", argv[0]);
    return 2;
  }
  std::setvbuf(stdout, nullptr, _IOLBF, 0);  // what was printed stays, whatever a driver does
  const host::Books books;
  auto profile = host::PlainProfile(kHeads);
  host::Board board(profile.board);
  host::Miniport miniport(board, profile.miniport);
  bool worked = Run(argv[1], miniport);

  std::string left = books.Left() + miniport.LeftBehind();
  if (left.empty()) std::printf("shut down, nothing left behind\n");
  else std::printf("shut down; left behind:\n%s", left.c_str());
  return worked && left.empty() ? 0 : 1;
}
