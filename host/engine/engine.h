// The graphics engine: loads a driver, enables display devices on it and offers the services of platform/ddi.h.
//
//   auto driver = host::Driver::Start(DrvEnableDriver);
//   host::Display display(*driver, miniport.Device(0));
//   ASSERT_TRUE(display.Enable(host::Mode(1024, 768, 32)));
//   driver->DrvMovePointer(display.Surface(), 10, 10, nullptr);
#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "host/engine/books.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/heap.h"
#include "host/engine/process.h"
#include "platform/ddi.h"
#include "platform/ddraw.h"

namespace host {

// What drivers are told about the machine.
struct Machine {
  uint32_t processors = 1;                    // 0: the query fails
  std::optional<uint32_t> accelerationLevel;  // none: the query fails
  std::string* debugger = nullptr;            // collects what drivers print; null: nobody listens
};
extern Machine machine;

// The driver's entries under their own names; null for those that its table doesn't hold.
struct DriverEntries {
  PFN_DrvEnablePDEV DrvEnablePDEV;
  PFN_DrvCompletePDEV DrvCompletePDEV;
  PFN_DrvDisablePDEV DrvDisablePDEV;
  PFN_DrvEnableSurface DrvEnableSurface;
  PFN_DrvDisableSurface DrvDisableSurface;
  PFN_DrvAssertMode DrvAssertMode;
  PFN_DrvResetPDEV DrvResetPDEV;
  PFN_DrvDisableDriver DrvDisableDriver;
  PFN_DrvCreateDeviceBitmap DrvCreateDeviceBitmap;
  PFN_DrvDeleteDeviceBitmap DrvDeleteDeviceBitmap;
  PFN_DrvRealizeBrush DrvRealizeBrush;
  PFN_DrvDitherColor DrvDitherColor;
  PFN_DrvStrokePath DrvStrokePath;
  PFN_DrvBitBlt DrvBitBlt;
  PFN_DrvCopyBits DrvCopyBits;
  PFN_DrvStretchBlt DrvStretchBlt;
  PFN_DrvSetPalette DrvSetPalette;
  PFN_DrvTextOut DrvTextOut;
  PFN_DrvEscape DrvEscape;
  PFN_DrvSetPointerShape DrvSetPointerShape;
  PFN_DrvMovePointer DrvMovePointer;
  PFN_DrvLineTo DrvLineTo;
  PFN_DrvSaveScreenBits DrvSaveScreenBits;
  PFN_DrvGetModes DrvGetModes;
  PFN_DrvDestroyFont DrvDestroyFont;
  PFN_DrvGetDirectDrawInfo DrvGetDirectDrawInfo;
  PFN_DrvEnableDirectDraw DrvEnableDirectDraw;
  PFN_DrvDisableDirectDraw DrvDisableDirectDraw;
  PFN_DrvIcmSetDeviceGammaRamp DrvIcmSetDeviceGammaRamp;
  PFN_DrvGradientFill DrvGradientFill;
  PFN_DrvStretchBltROP DrvStretchBltROP;
  PFN_DrvAlphaBlend DrvAlphaBlend;
  PFN_DrvTransparentBlt DrvTransparentBlt;
  PFN_DrvDeriveSurface DrvDeriveSurface;
  PFN_DrvNotify DrvNotify;
  PFN_DrvSynchronizeSurface DrvSynchronizeSurface;
};

class Driver : public DriverEntries {
 public:
  using EntryPoint = decltype(&DrvEnableDriver);

  // Null when the driver can't be loaded or refuses to start.
  static std::unique_ptr<Driver> Load(const char* module, std::string* why = nullptr);
  static std::unique_ptr<Driver> Start(EntryPoint entry);
  ~Driver();  // DrvDisableDriver

  uint32_t Version() const { return version_; }
  const std::vector<DRVFN>& Table() const { return table_; }
  PFN Entry(ULONG index) const;

 private:
  Driver() = default;
  void* module_ = nullptr;
  uint32_t version_ = 0;
  std::vector<DRVFN> table_;
};

DEVMODEW Mode(uint32_t width, uint32_t height, uint32_t bitsPerPixel, uint32_t frequency = 60, POINTL origin = {0, 0});

// A display device under a driver; `device` stands for a head of the board and is what EngDeviceIoControl takes.
class Display {
 public:
  Display(Driver& driver, HANDLE device);
  ~Display();  // Disable
  Display(const Display&) = delete;
  Display& operator=(const Display&) = delete;

  // All modes that the driver offers here, asked the way the engine does: size first.
  std::vector<DEVMODEW> Modes();

  // The whole way from the device to a desktop, in the engine's order; FALSE has undone what was made. Its steps may be
  // taken one by one instead.
  bool Enable(const DEVMODEW& mode);
  bool EnablePdev(const DEVMODEW& mode, uint32_t gdiInfoBytes = sizeof(GDIINFO),
                  uint32_t devInfoBytes = sizeof(DEVINFO));
  bool EnableSurface();
  bool EnableDirectDraw();
  void Disable();
  // Another program takes the screen (FALSE), or gives it back. Nobody draws meanwhile.
  bool AssertMode(bool isOn);

  // The engine's clock calls drivers that want it every 50 ms, on a thread of its own and beside any drawing. It stands
  // still until it is started; Tick is one such call.
  void StartClock();
  void StopClock();
  void Tick();

  DHPDEV Pdev() const;
  HDEV Handle() const { return hdev_.get(); }
  SURFOBJ* Surface() const;  // the desktop; null without one
  ULONG Hooks() const;       // what the driver draws on it itself
  const GDIINFO& GdiInfo() const { return gdiInfo_; }
  const DEVINFO& DevInfo() const { return devInfo_; }

  // Null until DirectDraw is enabled.
  DirectDrawDevice* DrawDevice() const { return drawDevice_.get(); }

 private:
  Driver& driver_;
  HANDLE device_;
  std::unique_ptr<HDEV_> hdev_;
  HSURF surface_ = nullptr;
  POINTL origin_ = {};
  std::mutex ticking_;  // the desktop stays as long as a tick takes
  std::jthread clock_;
  GDIINFO gdiInfo_ = {};
  DEVINFO devInfo_ = {};
  std::unique_ptr<DirectDrawDevice> drawDevice_;
};

}  // namespace host
