/*
 * Loads a display driver, keeps its function table, and takes a display device on it from PDEV to
 * desktop to DirectDraw and back. A driver comes from a module or straight from an entry point;
 * either way its named function pointers are filled in once, and displays call it through them. A
 * display holds only a reference to its driver, so the driver has to outlive it. The PDEV comes
 * first when enabling and goes last when disabling. The clock's thread may call the driver beside
 * drawing, but not while the mode is switched or the display is taken down.
 */
#include "host/engine/engine.h"

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>

#include "host/engine/colours.h"
#include "host/engine/fonts.h"
#include "host/engine/inside.h"

namespace host {
namespace {

constexpr ULONG kEngineVersion = 0x30000;
constexpr ULONG kPatterns = 6;
constexpr std::chrono::milliseconds kTick(50);

// Widths other than 8, 16 and 24 all count as 32, 0 included.
ULONG FormatOfBits(uint32_t bits) {
  switch (bits) {
    case 8:
      return BMF_8BPP;
    case 16:
      return BMF_16BPP;
    case 24:
      return BMF_24BPP;
    default:
      return BMF_32BPP;
  }
}

// A buffer of exactly the size that the driver is told, so that a checked build sees it write behind it.
std::unique_ptr<uint8_t[]> Sized(uint32_t bytes) {
  auto buffer = std::make_unique<uint8_t[]>(bytes);
  // Bytes that the driver doesn't write stay 0xCD, so a field it leaves out doesn't pass for a
  // zero.
  std::memset(buffer.get(), 0xCD, bytes);
  return buffer;
}

}  // namespace

// ---- Driver ---------------------------------------------------------------------------------------------------------

std::unique_ptr<Driver> Driver::Load(const char* module, std::string* why) {
  std::string ignored;
  std::string& reason = why ? *why : ignored;
  void* handle = dlopen(module, RTLD_NOW | RTLD_LOCAL);
  if (!handle) {
    reason = dlerror();
    return nullptr;
  }
  auto entry = reinterpret_cast<EntryPoint>(dlsym(handle, "DrvEnableDriver"));
  auto driver = entry ? Start(entry) : nullptr;
  if (driver) {
    // From here on the destructor closes the module. A driver made by Start alone keeps a null
    // module_ and has nothing to close.
    driver->module_ = handle;
  } else {
    reason = entry ? "DrvEnableDriver refuses" : "the module has no DrvEnableDriver";
    dlclose(handle);
  }
  return driver;
}

std::unique_ptr<Driver> Driver::Start(EntryPoint entry) {
  auto buffer = std::make_unique<DRVENABLEDATA>();
  if (!entry(kEngineVersion, sizeof(DRVENABLEDATA), buffer.get())) return nullptr;
  std::unique_ptr<Driver> driver(new Driver);
  driver->version_ = buffer->iDriverVersion;
  driver->table_.assign(buffer->pdrvfn, buffer->pdrvfn + buffer->c);
// Looks up DrvBitBlt, for one, under INDEX_DrvBitBlt and casts it to PFN_DrvBitBlt. The
// constructor leaves these pointers uninitialized, so a field added to DriverEntries needs a line
// here, or it holds garbage instead of null.
#define ENTRY(name) driver->name = reinterpret_cast<PFN_##name>(driver->Entry(INDEX_##name))
  ENTRY(DrvEnablePDEV);
  ENTRY(DrvCompletePDEV);
  ENTRY(DrvDisablePDEV);
  ENTRY(DrvEnableSurface);
  ENTRY(DrvDisableSurface);
  ENTRY(DrvAssertMode);
  ENTRY(DrvResetPDEV);
  ENTRY(DrvDisableDriver);
  ENTRY(DrvCreateDeviceBitmap);
  ENTRY(DrvDeleteDeviceBitmap);
  ENTRY(DrvRealizeBrush);
  ENTRY(DrvDitherColor);
  ENTRY(DrvStrokePath);
  ENTRY(DrvBitBlt);
  ENTRY(DrvCopyBits);
  ENTRY(DrvStretchBlt);
  ENTRY(DrvSetPalette);
  ENTRY(DrvTextOut);
  ENTRY(DrvEscape);
  ENTRY(DrvSetPointerShape);
  ENTRY(DrvMovePointer);
  ENTRY(DrvLineTo);
  ENTRY(DrvSaveScreenBits);
  ENTRY(DrvGetModes);
  ENTRY(DrvDestroyFont);
  ENTRY(DrvGetDirectDrawInfo);
  ENTRY(DrvEnableDirectDraw);
  ENTRY(DrvDisableDirectDraw);
  ENTRY(DrvIcmSetDeviceGammaRamp);
  ENTRY(DrvGradientFill);
  ENTRY(DrvStretchBltROP);
  ENTRY(DrvAlphaBlend);
  ENTRY(DrvTransparentBlt);
  ENTRY(DrvDeriveSurface);
  ENTRY(DrvNotify);
  ENTRY(DrvSynchronizeSurface);
#undef ENTRY
  return driver;
}

// The order matters: fonts are forgotten while the driver is still enabled, and callbacks of
// driver objects are cleared before dlclose takes their code away.
Driver::~Driver() {
  Font::Forget(*this);
  if (DrvDisableDriver) DrvDisableDriver();
  ForgetDriverCallbacks();
  if (module_) dlclose(module_);
}

PFN Driver::Entry(ULONG index) const {
  auto found = std::find_if(table_.begin(), table_.end(), [=](auto& entry) { return entry.iFunc == index; });
  return found == table_.end() ? nullptr : found->pfn;
}

// ---- Display --------------------------------------------------------------------------------------------------------

DEVMODEW Mode(uint32_t width, uint32_t height, uint32_t bitsPerPixel, uint32_t frequency, POINTL origin) {
  DEVMODEW mode = {};
  mode.dmSpecVersion = 0x401;
  mode.dmSize = sizeof(mode);
  mode.dmFields = DM_POSITION | DM_BITSPERPEL | DM_PELSWIDTH | DM_PELSHEIGHT | DM_DISPLAYFREQUENCY;
  mode.dmPosition = origin;
  mode.dmLogPixels = 96;
  mode.dmBitsPerPel = bitsPerPixel;
  mode.dmPelsWidth = width;
  mode.dmPelsHeight = height;
  mode.dmDisplayFrequency = frequency;
  return mode;
}

Display::Display(Driver& driver, HANDLE device) : driver_(driver), device_(device), hdev_(new HDEV_{}) {
  static std::atomic<uint32_t> lastSerial = 0;
  hdev_->driver = &driver;
  hdev_->serial = ++lastSerial;
}

Display::~Display() { Disable(); }

std::vector<DEVMODEW> Display::Modes() {
  ULONG bytes = driver_.DrvGetModes(device_, 0, nullptr);
  if (bytes < sizeof(DEVMODEW)) return {};
  auto buffer = Sized(bytes);
  ULONG written = driver_.DrvGetModes(device_, bytes, reinterpret_cast<DEVMODEW*>(buffer.get()));
  std::vector<DEVMODEW> modes;
  // Each mode is followed by dmDriverExtra private bytes, which are skipped. The smaller size
  // bounds the walk, so a driver that claims to have written more than the buffer holds can't lead
  // it past the end.
  for (uint32_t at = 0; at + sizeof(DEVMODEW) <= std::min(written, bytes);) {
    std::memcpy(&modes.emplace_back(), buffer.get() + at, sizeof(DEVMODEW));
    at += sizeof(DEVMODEW) + modes.back().dmDriverExtra;
  }
  return modes;
}

bool Display::Enable(const DEVMODEW& mode) {
  if (EnablePdev(mode) && EnableSurface() && EnableDirectDraw()) return true;
  // Works after a failure at any step: without a PDEV it returns at once, otherwise it undoes only
  // what was enabled.
  Disable();
  return false;
}

bool Display::EnablePdev(const DEVMODEW& mode, uint32_t gdiInfoBytes, uint32_t devInfoBytes) {
  if (Pdev()) Stop("Display", "is enabled already");
  DEVMODEW asked = mode;
  WCHAR name[] = u"qvlkestd";
  HSURF patterns[kPatterns] = {};
  auto gdiInfo = Sized(gdiInfoBytes), devInfo = Sized(devInfoBytes);
  hdev_->dhpdev = driver_.DrvEnablePDEV(&asked, nullptr, kPatterns, patterns, gdiInfoBytes,
                                        reinterpret_cast<GDIINFO*>(gdiInfo.get()), devInfoBytes,
                                        reinterpret_cast<DEVINFO*>(devInfo.get()), Handle(), name, device_);
  if (!Pdev()) return false;
  // Copies no more than either side has. When fewer bytes were asked for, the rest of gdiInfo_
  // keeps what it had, which is zero the first time.
  std::memcpy(&gdiInfo_, gdiInfo.get(), std::min<size_t>(gdiInfoBytes, sizeof(gdiInfo_)));
  std::memcpy(&devInfo_, devInfo.get(), std::min<size_t>(devInfoBytes, sizeof(devInfo_)));
  hdev_->palette = devInfo_.hpalDefault;
  hdev_->format = FormatOfBits(gdiInfo_.cBitsPixel * gdiInfo_.cPlanes);
  hdev_->abilities = devInfo_.flGraphicsCaps;
  origin_ = mode.dmPosition;
  driver_.DrvCompletePDEV(Pdev(), Handle());
  return true;
}

bool Display::EnableSurface() {
  surface_ = driver_.DrvEnableSurface(Pdev());
  if (!surface_) return false;
  Expect(Lent::Surface, surface_, "DrvEnableSurface");
  driver_.DrvNotify(Surface(), DN_DEVICE_ORIGIN, &origin_);
  return true;
}

bool Display::EnableDirectDraw() {
  if (!drawDevice_) drawDevice_ = DirectDrawDevice::Enable(Handle());
  return drawDevice_ != nullptr;
}

void Display::Disable() {
  if (!Pdev()) return;
  // Must come before ticking_ is taken: it joins the clock's thread, whose Tick waits for that
  // mutex, so joining under it would deadlock.
  StopClock();
  if (drawDevice_) {
    drawDevice_->LoseSurfaces(true);
    drawDevice_->CloseOpened();
  }
  std::scoped_lock guard(ticking_, hdev_->lock);
  if (drawDevice_) driver_.DrvDisableDirectDraw(Pdev());
  if (surface_) driver_.DrvDisableSurface(Pdev());
  surface_ = nullptr;
  driver_.DrvDisablePDEV(Pdev());
  // Marks the display as disabled: another Disable, such as the destructor's, then does nothing,
  // and EnablePdev may run again.
  hdev_->dhpdev = nullptr;
  drawDevice_.reset();
}

bool Display::AssertMode(bool isOn) {
  if (!isOn && drawDevice_) drawDevice_->LoseSurfaces(false);
  std::scoped_lock guard(ticking_, hdev_->lock);
  return driver_.DrvAssertMode(Pdev(), isOn);
}

// ---- Clock ----------------------------------------------------------------------------------------------------------

void Display::Tick() {
  // Leaves the HDEV's lock alone, so a tick can run beside drawing, while Disable and AssertMode
  // take both locks and wait for it to end.
  std::lock_guard guard(ticking_);
  // Hooks is 0 without a desktop, so a tick before EnableSurface or after Disable calls nothing.
  if (devInfo_.flGraphicsCaps2 & GCAPS2_SYNCTIMER && Hooks() & HOOK_SYNCHRONIZE)
    driver_.DrvSynchronizeSurface(Surface(), nullptr, DSS_TIMER_EVENT);
}

void Display::StartClock() {
  if (clock_.joinable()) return;
  clock_ = std::jthread([this](std::stop_token stop) {
    // The mutex guards nothing and nobody notifies; the wait is there to be cut short. After 50 ms
    // without a stop request it answers false and Tick runs, while a request ends the loop at
    // once.
    std::mutex asleep;
    std::condition_variable_any stopped;
    std::unique_lock lock(asleep);
    while (!stopped.wait_for(lock, stop, kTick, [&] { return stop.stop_requested(); })) Tick();
  });
}

// Assigning an empty jthread asks the old one to stop and joins it, so none of the clock's ticks
// is under way on return.
void Display::StopClock() { clock_ = {}; }

DHPDEV Display::Pdev() const { return hdev_->dhpdev; }
SURFOBJ* Display::Surface() const { return surface_ ? &surface_->object : nullptr; }
ULONG Display::Hooks() const { return surface_ ? surface_->hooks : 0; }

}  // namespace host
