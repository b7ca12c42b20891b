// Applications draw with DirectDraw, on a driver that keeps its surfaces in plain memory.
#include "host/engine/direct_draw.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "host/engine/direct3d.h"
#include "host/engine/direct_draw_device.h"
#include "host/engine/engine.h"
#include "host/engine/windows.h"
#include "platform/d3d.h"
#include "tests/host/small_driver.h"

namespace {

// The one state through which tests steer the driver's functions below and see which of them were
// called.
struct DrawState {
  std::vector<std::string> calls;  // what changes something
  std::vector<DD_SURFACE_LOCAL*> surfaces;
  DD_SURFACE_LOCAL* shown = nullptr;
  uint32_t busy = 0;  // so many calls are put off
  uint32_t blits = 0, process = 0;
  HRESULT lockAnswer = DD_OK, announceAnswer = DD_OK;
  bool asksForMemory = false, forgetsPitch = false;
  std::vector<uint8_t> commands;  // of the last call
  std::string vertices;
  HRESULT drawAnswer = DD_OK;
  PFND3DPARSEUNKNOWNCOMMAND parseUnknown = nullptr;
} draw;

// With busy = 2, two calls answer DDERR_WASSTILLDRAWING and the third one gives the result. The
// call counts as handled either way; only ddRVal tells whether something may happen, so functions
// that draw must look at it before they do.
DWORD Answer(auto* data, HRESULT result = DD_OK) {
  data->ddRVal = draw.busy ? DDERR_WASSTILLDRAWING : result;
  if (draw.busy) --draw.busy;
  return DDHAL_DRIVER_HANDLED;
}
// The number in dwReserved1 is a pointer to a vector on the heap, made by CreateSurface or
// CreateBuffer and deleted by DestroySurface. It is 0 for surfaces whose memory is not the
// driver's, so this has to be known before calling.
std::vector<uint8_t>& MemoryOf(const DD_SURFACE_LOCAL* local) {
  return *reinterpret_cast<std::vector<uint8_t>*>(local->lpGbl->dwReserved1);
}

DWORD DDICALL MapMemory(DD_MAPMEMORYDATA* data) {
  draw.calls.push_back(data->bMap ? "map" : "unmap");
  // A mark rather than an address: Lock expects to be handed the same one for the process.
  data->fpProcess = 0x1000;
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL CreateSurface(DD_CREATESURFACEDATA* data) {
  for (DWORD i = 0; i < data->dwSCnt; ++i) {
    DD_SURFACE_LOCAL* local = data->lplpSList[i];
    DD_SURFACE_GLOBAL& global = *local->lpGbl;
    if (draw.asksForMemory) {
      // The engine is asked to allocate: for 4 by 4 pixels 64 bytes, in rows of 16. dwReserved1 is
      // left alone, and the surface is not listed among the driver's.
      global.fpVidMem = DDHAL_PLEASEALLOC_USERMEM;
      global.dwUserMemSize = global.wWidth * global.wHeight * 4;
      global.lPitch = global.wWidth * 4;
      continue;
    }
    // Rows are 8 bytes longer than their pixels, 72 for a width of 16, so that whoever ignores
    // lPitch gets a wrong picture.
    const LONG pitch = global.wWidth * 4 + 8;
    draw.surfaces.push_back(local);
    global.dwReserved1 = reinterpret_cast<ULONG>(new std::vector<uint8_t>(pitch * global.wHeight));
    // Pixels are found through dwReserved1, not here, but this must not be 0, as CreateSurfaceEx
    // takes that for a surface that goes.
    global.fpVidMem = 0x1E325;
    global.lPitch = draw.forgetsPitch ? 0 : pitch;
    local->ddsCaps.dwCaps |= DDSCAPS_LOCALVIDMEM;
    if (local->ddsCaps.dwCaps & DDSCAPS_PRIMARYSURFACE) draw.shown = local;
  }
  data->ddRVal = DD_OK;
  // Not handled, together with DD_OK, leaves the allocation to the engine.
  return draw.asksForMemory ? DDHAL_DRIVER_NOTHANDLED : DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL DestroySurface(DD_DESTROYSURFACEDATA* data) {
  data->ddRVal = DD_OK;
  if (!data->lpDDSurface->lpGbl->dwReserved1) return DDHAL_DRIVER_NOTHANDLED;
  draw.calls.push_back("destroy");
  // Buffers come here as well. They were never in this list, so nothing is erased for them.
  std::erase(draw.surfaces, data->lpDDSurface);
  delete &MemoryOf(data->lpDDSurface);
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL Lock(DD_LOCKDATA* data) {
  if (!data->lpDDSurface->lpGbl->dwReserved1) return DDHAL_DRIVER_NOTHANDLED;
  EXPECT_EQ(data->fpProcess, 0x1000u);
  draw.process = host::Process::Current().Id();
  const LONG pitch = data->lpDDSurface->lpGbl->lPitch;
  // The pointer is to the corner of the rectangle: left 2 and top 3 at a pitch of 72 give 3 * 72 +
  // 2 * 4 = 224.
  data->lpSurfData =
      MemoryOf(data->lpDDSurface).data() + (data->bHasRect ? data->rArea.top * pitch + data->rArea.left * 4 : 0);
  return Answer(data, draw.lockAnswer);
}
DWORD DDICALL Unlock(DD_UNLOCKDATA* data) {
  draw.calls.push_back("unlock");
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_NOTHANDLED;
}
// Only fills and plain copies.
DWORD DDICALL Blt(DD_BLTDATA* data) {
  const RECTL &to = data->rDest, &from = data->rSrc;
  const bool isFill = data->dwFlags & DDBLT_COLORFILL;
  // What is refused here the engine has to do by itself. This comes before Answer, so a refused
  // call uses up none of draw.busy. A fill has no source to look at, hence isFill is asked first.
  if (!isFill && (data->dwFlags & (DDBLT_KEYSRC | DDBLT_KEYSRCOVERRIDE) || !data->lpDDSrcSurface->lpGbl->dwReserved1 ||
                  to.right - to.left != from.right - from.left || to.bottom - to.top != from.bottom - from.top))
    return DDHAL_DRIVER_NOTHANDLED;
  Answer(data);
  // A call that is put off must leave the pixels and the count alone, as it will come again.
  if (data->ddRVal != DD_OK) return DDHAL_DRIVER_HANDLED;
  ++draw.blits;
  for (LONG y = 0; y < to.bottom - to.top; ++y)
    for (LONG x = 0; x < to.right - to.left; ++x) {
      const auto at = [&](const DD_SURFACE_LOCAL* local, const RECTL& r) {
        return MemoryOf(local).data() + (r.top + y) * local->lpGbl->lPitch + (r.left + x) * 4;
      };
      const uint32_t pixel = isFill ? data->bltFX.dwFillColor : host::LoadPixel(at(data->lpDDSrcSurface, from), 4);
      host::StorePixel(at(data->lpDDDestSurface, to), 4, pixel);
    }
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL Flip(DD_FLIPDATA* data) {
  // The engine and the driver must agree on what is shown, also after flips that were put off,
  // which change nothing here.
  EXPECT_EQ(data->lpSurfCurr, draw.shown);
  Answer(data);
  if (data->ddRVal == DD_OK) draw.shown = data->lpSurfTarg;
  if (data->ddRVal == DD_OK) draw.calls.push_back("flip");
  return DDHAL_DRIVER_HANDLED;
}

DWORD DDICALL SetExclusiveMode(DD_SETEXCLUSIVEMODEDATA* data) {
  draw.calls.push_back(data->dwEnterExcl ? "enter" : "leave");
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
// With all that are attached.
uint32_t CountFrom(const DD_SURFACE_LOCAL* local, const DD_SURFACE_LOCAL* first) {
  // Follows the attachments down. Back buffers form a ring that leads back to the first surface,
  // so this one is passed along to stop there: a screen with two back buffers gives 3, a texture
  // of two levels 2.
  uint32_t count = 1;
  for (const DD_ATTACHLIST* link = local->lpAttachList; link; link = link->lpLink)
    if (link->lpAttached != first) count += CountFrom(link->lpAttached, first);
  return count;
}
DWORD DDICALL CreateSurfaceEx(DD_CREATESURFACEEXDATA* data) {
  DD_SURFACE_LOCAL* local = data->lpDDSLcl;
  EXPECT_TRUE(data->lpDDLcl->lpGbl && local->lpSurfMore->dwSurfaceHandle);
  // The same call tells of surfaces that come and of those that go; without fpVidMem it is the
  // latter.
  draw.calls.push_back(local->lpGbl->fpVidMem ? "announce " + std::to_string(CountFrom(local, local)) : "forget");
  data->ddRVal = draw.announceAnswer;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL DestroyDDLocal(DD_DESTROYDDLOCALDATA* data) {
  draw.calls.push_back("end");
  data->ddRVal = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}

// ---- Direct3D

DWORD DDICALL CreateContext(D3DNTHAL_CONTEXTCREATEDATA* data) {
  draw.calls.push_back("create " + std::to_string(data->dwhContext));
  // On entry the field holds the runtime's number, which the log has just kept; on return it is
  // the driver's handle, by which DestroyContext is called later.
  data->dwhContext = 77;
  data->ddrval = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL DestroyContext(D3DNTHAL_CONTEXTDESTROYDATA* data) {
  draw.calls.push_back("destroy " + std::to_string(data->dwhContext));
  data->ddrval = DD_OK;
  return DDHAL_DRIVER_HANDLED;
}
// Applications' memory is the driver's to read, too, as long as nobody asks for too much.
DWORD DDICALL DrawPrimitives2(D3DNTHAL_DRAWPRIMITIVES2DATA* data) {
  const DD_SURFACE_GLOBAL& buffer = *data->lpDDCommands->lpGbl;
  EXPECT_LE(data->dwCommandOffset + data->dwCommandLength, buffer.dwLinearSize);
  const auto* start = reinterpret_cast<const uint8_t*>(buffer.fpVidMem) + data->dwCommandOffset;
  draw.commands.assign(start, start + data->dwCommandLength);
  if (data->dwFlags & D3DHALDP2_USERMEMVERTICES)
    draw.vertices.assign(static_cast<const char*>(data->lpVertices) + data->dwVertexOffset, data->dwVertexLength);
  // The driver may write render states back; a test reads this one through the context.
  data->lpdwRStates[7] = 1234;
  // Counted from the start of the buffer and not of the commands, so their offset is included.
  data->dwErrorOffset = data->dwCommandOffset + data->dwCommandLength - 4;
  data->ddrval = draw.busy ? DDERR_WASSTILLDRAWING : draw.drawAnswer;
  if (draw.busy) --draw.busy;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL CreateBuffer(DD_CREATESURFACEDATA* data) {
  const auto& description = *reinterpret_cast<DDSURFACEDESC2*>(data->lpDDSurfaceDesc);
  // Only vertex buffers are taken. The rest are answered with E_NOTIMPL but as handled, so the
  // runtime has to find memory itself.
  const bool takes = description.ddsCapsEx.dwCaps2 & DDSCAPS2_VERTEXBUFFER;
  DD_SURFACE_LOCAL& local = **data->lplpSList;
  if (takes) local.ddsCaps.dwCaps |= DDSCAPS_LOCALVIDMEM;
  if (takes) local.lpGbl->fpVidMem = 1;
  if (takes) local.lpGbl->dwReserved1 = reinterpret_cast<ULONG>(new std::vector<uint8_t>(description.dwWidth));
  data->ddRVal = takes ? DD_OK : E_NOTIMPL;
  return DDHAL_DRIVER_HANDLED;
}
DWORD DDICALL LockBuffer(DD_LOCKDATA* data) {
  data->lpSurfData = MemoryOf(data->lpDDSurface).data();
  return Answer(data);
}

DWORD DDICALL GetDriverInfo(DD_GETDRIVERINFODATA* data) {
  bool isKnown = data->guidInfo == GUID_Miscellaneous2Callbacks;
  if (isKnown)
    *static_cast<DD_MISCELLANEOUS2CALLBACKS*>(data->lpvData) = {
        sizeof(DD_MISCELLANEOUS2CALLBACKS), DDHAL_MISC2CB32_CREATESURFACEEX | DDHAL_MISC2CB32_DESTROYDDLOCAL, nullptr,
        CreateSurfaceEx, nullptr, DestroyDDLocal};
  // The assignment is meant: it runs only if the GUID matched, and then lets the condition
  // through.
  if (data->guidInfo == GUID_NTCallbacks && (isKnown = true))
    *static_cast<DD_NTCALLBACKS*>(data->lpvData) = {sizeof(DD_NTCALLBACKS), DDHAL_NTCB32_SETEXCLUSIVEMODE, nullptr,
                                                    SetExclusiveMode, nullptr};
  if (data->guidInfo == GUID_D3DCallbacks3 && (isKnown = true))
    *static_cast<D3DNTHAL_CALLBACKS3*>(data->lpvData) = {
        sizeof(D3DNTHAL_CALLBACKS3), D3DHAL3_CB32_DRAWPRIMITIVES2, nullptr, nullptr, nullptr, DrawPrimitives2};
  // Here the data go the other way: lpvData is a function of the engine, kept for the driver to
  // call.
  if (data->guidInfo == GUID_D3DParseUnknownCommandCallback && (isKnown = true))
    draw.parseUnknown = reinterpret_cast<PFND3DPARSEUNKNOWNCOMMAND>(data->lpvData);
  data->ddRVal = isKnown ? DD_OK : DDERR_CURRENTLYNOTAVAIL;
  return DDHAL_DRIVER_HANDLED;
}

BOOL DDICALL GetInfo(DHPDEV, DD_HALINFO* hal, DWORD* heaps, VIDEOMEMORY*, DWORD* fourCCs, DWORD*) {
  *hal = {};
  *heaps = *fourCCs = 0;
  hal->dwSize = sizeof(*hal);
  hal->dwFlags = DDHALINFO_GETDRIVERINFOSET;
  hal->GetDriverInfo = GetDriverInfo;
  // Static, because the engine uses these tables after the function has returned.
  static D3DNTHAL_CALLBACKS contexts = {sizeof(contexts), CreateContext, DestroyContext, {}};
  static DD_D3DBUFCALLBACKS buffers = {sizeof(buffers), 0x1E,       nullptr, CreateBuffer,
                                       DestroySurface,  LockBuffer, Unlock};
  hal->lpD3DHALCallbacks = &contexts;
  hal->lpD3DBufCallbacks = &buffers;
  hal->vmiData.dwDisplayWidth = small_driver::state.width;
  hal->vmiData.dwDisplayHeight = small_driver::state.height;
  hal->vmiData.ddpfDisplay = host::RgbFormat(32, 0xFF0000, 0xFF00, 0xFF);
  // More is promised than Blt does: copies from system memory, source keys and stretching are all
  // refused there, which makes the engine step in.
  hal->ddCaps.dwCaps = DDCAPS_BLT | DDCAPS_BLTCOLORFILL | DDCAPS_CANBLTSYSMEM;
  hal->ddCaps.dwCKeyCaps = DDCKEYCAPS_SRCBLT;
  hal->ddCaps.dwSVBCaps = DDCAPS_BLT | DDCAPS_CANBLTSYSMEM;
  hal->ddCaps.dwFXCaps = DDFXCAPS_BLTSTRETCHX | DDFXCAPS_BLTSTRETCHY;
  hal->ddCaps.ddsCaps.dwCaps =
      DDSCAPS_OFFSCREENPLAIN | DDSCAPS_FLIP | DDSCAPS_PRIMARYSURFACE | DDSCAPS_TEXTURE | DDSCAPS_MIPMAP;
  return TRUE;
}
BOOL DDICALL EnableDraw(DHPDEV, DD_CALLBACKS* device, DD_SURFACECALLBACKS* surface, DD_PALETTECALLBACKS*) {
  device->dwFlags = DDHAL_CB32_CREATESURFACE | DDHAL_CB32_MAPMEMORY;
  device->CreateSurface = CreateSurface;
  device->MapMemory = MapMemory;
  surface->dwFlags = DDHAL_SURFCB32_DESTROYSURFACE | DDHAL_SURFCB32_LOCK | DDHAL_SURFCB32_UNLOCK | DDHAL_SURFCB32_BLT |
                     DDHAL_SURFCB32_FLIP;
  surface->DestroySurface = DestroySurface;
  surface->Lock = Lock;
  surface->Unlock = Unlock;
  surface->Blt = Blt;
  surface->Flip = Flip;
  return TRUE;
}
void DDICALL DisableDraw(DHPDEV) { draw.calls.push_back("disable"); }

BOOL DDICALL EnableDriver(ULONG version, ULONG bytes, DRVENABLEDATA* data) {
  small_driver::Enable(version, bytes, data);
  static std::vector<DRVFN> table;
  // Starts afresh from the functions of small_driver each time, so entries do not pile up when the
  // driver is started again. The table is static as data points into it afterwards, and its
  // address is taken only after the last push_back, which may move it.
  table.assign(data->pdrvfn, data->pdrvfn + data->c);
  table.push_back({INDEX_DrvGetDirectDrawInfo, reinterpret_cast<PFN>(GetInfo)});
  table.push_back({INDEX_DrvEnableDirectDraw, reinterpret_cast<PFN>(EnableDraw)});
  table.push_back({INDEX_DrvDisableDirectDraw, reinterpret_cast<PFN>(DisableDraw)});
  data->pdrvfn = table.data();
  data->c = table.size();
  return TRUE;
}

class DirectDraw : public testing::Test {
 protected:
  void SetUp() override {
    // This has to come before the driver starts and not after it, as parseUnknown is filled in
    // during this function and must stay.
    draw = {};
    small_driver::state = {};
    driver = host::Driver::Start(EnableDriver);
    display.emplace(*driver, nullptr);
    ASSERT_TRUE(display->Enable(host::Mode(100, 60, 32)));
  }

  // Members are destroyed from the last to the first: the display refers to the driver and must go
  // before it.
  std::unique_ptr<host::Driver> driver;
  std::optional<host::Display> display;
  host::Process process;
};

std::vector<uint32_t> Pixels(LONG width, LONG height, auto pixel) {
  std::vector<uint32_t> pixels;
  for (LONG y = 0; y < height; ++y)
    for (LONG x = 0; x < width; ++x) pixels.push_back(pixel(x, y));
  return pixels;
}
// Different for each pixel as long as y stays below 255, and never 0 there, so a pixel from the
// wrong place or one not drawn is noticed.
uint32_t Pattern(LONG x, LONG y) { return 0x100 * x + y + 1; }

TEST_F(DirectDraw, BlitsAreTheDriversOrTheEngines) {
  host::DirectDraw directDraw(*display, process);
  auto source = directDraw.Create({.width = 16, .height = 8});
  auto system = directDraw.Create({.width = 16, .height = 8, .caps = DDSCAPS_SYSTEMMEMORY | DDSCAPS_OFFSCREENPLAIN});
  auto target = directDraw.Create({.width = 40, .height = 20});
  ASSERT_TRUE(source && system && target);
  for (auto* surface : {source.get(), system.get()}) ASSERT_TRUE(surface->Write(Pixels(16, 8, Pattern)));
  EXPECT_EQ(draw.process, process.Id());
  source->SetSourceKey({Pattern(3, 3), Pattern(3, 3)});

  struct Case {
    host::DrawSurface& from;
    RECTL to, part;
    host::Blit how;
    bool isDrivers;
  } const cases[] = {
      {*source, {2, 3, 10, 9}, {1, 2, 9, 8}, {}, true},
      {*source, {2, 3, 18, 15}, {1, 2, 9, 8}, {}, false},
      {*source, {2, 3, 6, 6}, {1, 2, 9, 8}, {}, false},
      {*source, {2, 3, 10, 9}, {1, 2, 9, 8}, {.key = host::Blit::Key::Sources}, false},
      {*source,
       {2, 3, 10, 9},
       {1, 2, 9, 8},
       {.key = host::Blit::Key::Given, .given = {Pattern(4, 4), Pattern(4, 4)}},
       false},
      {*system, {2, 3, 10, 9}, {1, 2, 9, 8}, {}, false},
  };
  for (const Case& c : cases) {
    // No source pixel in these parts is 7: that is Pattern(0, 6), and the parts begin at x = 1.
    ASSERT_EQ(target->Fill({0, 0, 40, 20}, 7), DD_OK);
    draw.blits = 0;
    // Whoever draws is put off three times first, be it in the driver's Blt or in the engine's
    // locks.
    draw.busy = 3;
    const uint32_t own = host::DirectDraw::OwnBlits();
    ASSERT_EQ(target->Blt(c.to, c.from, c.part, c.how), DD_OK);
    EXPECT_EQ(draw.blits, c.isDrivers);
    EXPECT_EQ(host::DirectDraw::OwnBlits() - own, !c.isDrivers);
    const uint32_t key = c.how.key == host::Blit::Key::Sources ? Pattern(3, 3) : c.how.given.dwColorSpaceLowValue;
    EXPECT_EQ(target->Read(), Pixels(40, 20, [&](LONG x, LONG y) -> uint32_t {
                const RECTL &to = c.to, &from = c.part;
                if (x < to.left || x >= to.right || y < to.top || y >= to.bottom) return 7;
                // The source is sampled at the middle of each target pixel. Four columns from
                // eight take 1, 3, 5 and 7; sixteen from eight take 0, 0, 1, 1 and so on; at equal
                // size each takes its own.
                const uint32_t pixel =
                    Pattern(from.left + (2 * (x - to.left) + 1) * (from.right - from.left) / (2 * (to.right - to.left)),
                            from.top + (2 * (y - to.top) + 1) * (from.bottom - from.top) / (2 * (to.bottom - to.top)));
                return pixel == key ? 7 : pixel;
              }));
  }
  // Column 46 is beyond a width of 40. Without a window such a rectangle is refused and not cut.
  EXPECT_EQ(target->Blt({30, 0, 46, 8}, *source, {0, 0, 16, 8}), host::DDERR_INVALIDRECT);
  // What overlaps is copied as it was.
  ASSERT_TRUE(target->Write(Pixels(40, 20, Pattern)));
  // 38 by 18 pixels grow to 39 by 19, so the driver refuses and the engine copies. The last column
  // takes (2 * 38 + 1) * 38 / (2 * 39) = 37, the last row 17.
  ASSERT_EQ(target->Blt({1, 1, 40, 20}, *target, {0, 0, 38, 18}), DD_OK);
  EXPECT_EQ(target->Read().back(), Pattern(37, 17));

  // Without waiting, the answer comes back at once. It also uses up busy, so that the calls after
  // it are not put off.
  draw.busy = 1;
  EXPECT_EQ(target->Fill({0, 0, 1, 1}, 0, {.waits = false}), DDERR_WASSTILLDRAWING);
  draw.asksForMemory = true;
  auto own = directDraw.Create({.width = 4, .height = 4});
  ASSERT_TRUE(own && own->Write(Pixels(4, 4, Pattern)));
  EXPECT_EQ(own->Read(), Pixels(4, 4, Pattern));
}

TEST_F(DirectDraw, WindowsCutBlits) {
  host::DirectDraw directDraw(*display, process);
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
  auto image = directDraw.Create({.width = 30, .height = 20});
  ASSERT_TRUE(screen && image && image->Write(Pixels(30, 20, Pattern)));
  // It reaches 10 columns past the right edge of the screen. With a window these are cut off
  // instead of making the call fail.
  host::Window window(*display->Surface(), {80, 10, 110, 30});
  window.Cover({{85, 5, 90, 20}, {95, 15, 200, 18}});
  ASSERT_EQ(screen->Blt({80, 10, 110, 30}, *image, {0, 0, 30, 20}, {.window = &window}), DD_OK);
  const auto isSeen = [](LONG x, LONG y) {
    return x >= 80 && y >= 10 && y < 30 && !(x >= 85 && x < 90 && y < 20) && !(x >= 95 && y >= 15 && y < 18);
  };
  EXPECT_EQ(screen->Read(),
            Pixels(100, 60, [&](LONG x, LONG y) { return isSeen(x, y) ? Pattern(x - 80, y - 10) : 0; }));
  window.Cover({{0, 0, 100, 60}});
  draw.blits = 0;
  EXPECT_EQ(screen->Fill({80, 10, 110, 30}, 5, {.window = &window}), DD_OK);
  EXPECT_EQ(draw.blits, 0u);
}

TEST_F(DirectDraw, SurfacesOfAnApplicationChangePlacesAtAFlip) {
  host::DirectDraw directDraw(*display, process);
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2});
  ASSERT_TRUE(screen);
  const std::vector<DD_SURFACE_LOCAL*> locals = draw.surfaces;
  ASSERT_EQ(locals.size(), 3u);
  for (uint32_t frame = 1; frame <= 6; ++frame) {
    ASSERT_EQ(screen->Back().Fill({0, 0, 100, 60}, frame), DD_OK);
    draw.busy = 2;
    ASSERT_EQ(screen->Flip(), DD_OK);
    // Frame 1 is shown in locals[1], frame 2 in locals[2], frame 3 in locals[0] again, while
    // screen remains what is in front and Back() the next to draw on.
    EXPECT_EQ(draw.shown, locals[frame % 3]);
    EXPECT_EQ(screen->Local(), draw.shown);
    EXPECT_EQ(screen->Read()[0], frame);
  }
  // Frame 6 is in front, 4 and 5 wait behind. A named target trades places with the front, so 5 is
  // seen and 6 is found at Back(1).
  ASSERT_EQ(screen->Flip(0, &screen->Back(1)), DD_OK);
  EXPECT_EQ(screen->Read()[0], 5u);
  EXPECT_EQ(screen->Back(1).Read()[0], 6u);
  EXPECT_EQ(screen->Back(1).Flip(), host::DDERR_UNSUPPORTED);
  ASSERT_NE(draw.shown, locals[0]);
  draw.busy = 2;
  draw.calls.clear();
  screen.reset();
  EXPECT_EQ(draw.shown, locals[0]);
  // The surface that was shown first is brought back before anything is destroyed. The two
  // attempts that were put off leave no trace in the log.
  EXPECT_EQ(draw.calls, (std::vector<std::string>{"flip", "destroy", "destroy", "destroy", "leave"}));
}

TEST_F(DirectDraw, EverythingGoesBeforeTheProcessAndTheDevice) {
  host::Process other;
  host::DirectDraw directDraw(*display, process), otherDraw(*display, other);
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
  auto texture = directDraw.Create({.width = 8, .height = 8, .caps = DDSCAPS_TEXTURE, .levels = 4});
  auto survivor = otherDraw.Create({.width = 8, .height = 8});
  ASSERT_TRUE(screen && texture && survivor);
  EXPECT_EQ(texture->Back(2).Size().cx, 1);
  ASSERT_EQ(screen->Flip(), DD_OK);
  host::DrawSurface::Pixels pixels;
  // Left locked, so that the end of the process has to unlock it.
  ASSERT_EQ(texture->Lock(pixels), DD_OK);
  EXPECT_EQ(texture->Fill({0, 0, 8, 8}, 0), host::DDERR_SURFACEBUSY);
  draw.calls.clear();
  process.End();
  // The newest surface goes first: the texture is unlocked and its four levels destroyed, then the
  // screen flips back and loses its two surfaces, and only then the application and its mapping
  // end.
  EXPECT_EQ(draw.calls, (std::vector<std::string>{"unlock", "destroy", "destroy", "destroy", "destroy", "flip",
                                                  "destroy", "destroy", "leave", "end", "unmap"}));
  EXPECT_EQ(draw.surfaces, std::vector{survivor->Local()});
  EXPECT_EQ(texture->Unlock(), host::DDERR_SURFACELOST);
  EXPECT_EQ(survivor->Fill({0, 0, 8, 8}, 1), DD_OK);

  draw.calls.clear();
  display->Disable();
  // The other application has to be ended before DirectDraw is disabled on the device.
  EXPECT_EQ(draw.calls, (std::vector<std::string>{"destroy", "end", "unmap", "disable"}));
  EXPECT_TRUE(survivor->IsLost());
  EXPECT_FALSE(otherDraw.Create({.width = 8, .height = 8}));
}

// Its Direct3D keeps a handle for each.
TEST_F(DirectDraw, DriversLearnOfSurfacesOnceTheyAreMade) {
  host::DirectDraw directDraw(*display, process);
  constexpr DWORD kInProcess = DDSCAPS_SYSTEMMEMORY | DDSCAPS_TEXTURE;
  struct Case {
    host::SurfaceWish wish;
    std::vector<std::string> calls;
  } const cases[] = {
      {{.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 2},
       {"enter", "announce 3", "destroy", "destroy", "destroy", "leave"}},
      {{.width = 8, .height = 8, .caps = DDSCAPS_TEXTURE, .levels = 2}, {"announce 2", "destroy", "destroy"}},
      {{.width = 8, .height = 8, .caps = kInProcess, .levels = 2}, {"announce 2", "forget", "forget"}},
  };
  for (const Case& c : cases) {
    draw.calls.clear();
    // The surface is a temporary and destroyed at once, so the log has both its making and its
    // end.
    EXPECT_TRUE(directDraw.Create(c.wish));
    EXPECT_EQ(draw.calls, c.calls);
    draw.announceAnswer = E_OUTOFMEMORY;
    HRESULT why = DD_OK;
    draw.calls.clear();
    EXPECT_FALSE(directDraw.Create(c.wish, &why));
    EXPECT_EQ(why, E_OUTOFMEMORY);
    // The driver logs the announcement before it refuses. What was made has to be undone just as
    // if it had succeeded, forgetting included.
    EXPECT_EQ(draw.calls, c.calls);
    draw.announceAnswer = DD_OK;
  }
}

TEST_F(DirectDraw, CommandsOfOneKindShareAHeader) {
  host::D3dCommands commands;
  commands.Render(7, 1).Render(14, 0).Stage(1, D3DTSS_COLOROP, 2);
  // Two states of one kind take one header of 4 bytes and two pairs of 8, so the next command
  // starts at 20.
  EXPECT_EQ(commands.Last(), 20u);
  commands.Clear(D3DCLEAR_TARGET, 5).Clear(D3DCLEAR_TARGET, 6);
  const uint8_t expected[] = {8, 0,  2, 0, 7, 0, 0, 0, 1,    0,    0, 0, 14, 0,  0,  0, 0, 0, 0,
                              0, 25, 0, 1, 0, 1, 0, 1, 0,    2,    0, 0, 0,  42, 0,  0, 0, 9, 0,
                              0, 0,  5, 0, 0, 0, 0, 0, 0x80, 0x3F, 0, 0, 0,  0,  42, 0, 0, 0};
  // std::equal reads as many bytes as are expected, so there have to be that many. What follows
  // them is not compared.
  ASSERT_GT(commands.Bytes().size(), sizeof(expected));
  EXPECT_TRUE(std::equal(std::begin(expected), std::end(expected), commands.Bytes().begin()));

  host::D3dCommands more;
  // The engine's parser knows the length of the first command and steps over it; it stops at the
  // second.
  more.Command(D3DDP2OP_SETPRIORITY, 2, DWORD{1}, DWORD{2}, DWORD{3}, DWORD{4}).Command(D3DDP2OP_EXT, 0);
  PVOID resume = nullptr;
  ASSERT_TRUE(draw.parseUnknown);
  EXPECT_EQ(draw.parseUnknown(more.Bytes().data(), &resume), DD_OK);
  EXPECT_EQ(resume, more.Bytes().data() + more.Last());
  EXPECT_EQ(draw.parseUnknown(resume, &resume), D3DERR_COMMAND_UNPARSED);
}

TEST_F(DirectDraw, ContextsDrawOnWhatIsInTheBack) {
  host::DirectDraw directDraw(*display, process);
  auto screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE | DDSCAPS_3DDEVICE, .backBuffers = 1});
  ASSERT_FALSE(screen);  // not announced
  screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE, .backBuffers = 1});
  ASSERT_TRUE(screen);
  for (const auto& [runtime, words] : {std::pair(host::Runtime::Seven, 3u), {host::Runtime::Nine, 5u}}) {
    draw.calls.clear();
    {
      host::D3dContext context(directDraw, screen->Back(), nullptr, runtime);
      ASSERT_EQ(context.Created(), DD_OK);
      const host::D3dCommands scene = std::move(host::D3dCommands().Scene(true));
      draw.busy = 2;
      ASSERT_EQ(context.Send(scene, {.data = "xabc", .bytes = 4, .count = 3, .offset = 1}), DD_OK);
      EXPECT_EQ(draw.commands, scene.Bytes());
      EXPECT_EQ(draw.vertices, "abc");
      EXPECT_EQ(context.RenderState(7), 1234u);
      ASSERT_EQ(screen->Flip(), DD_OK);
      // The flip has exchanged what is behind the back buffer, so the context must first tell the
      // driver the new handle, in 3 or 5 words put before the commands.
      const DWORD back = screen->Back().Local()->lpSurfMore->dwSurfaceHandle;
      draw.drawAnswer = E_FAIL;
      for (int i = 0; i < 2; ++i) {  // until the driver has understood
        EXPECT_EQ(context.Send(scene), draw.drawAnswer);
        // The driver counts the added words too, but the application must get an offset within
        // what it sent.
        EXPECT_EQ(context.ErrorOffset(), scene.Bytes().size() - 4);
        ASSERT_EQ(draw.commands.size(), scene.Bytes().size() + 4 * words);
        DWORD told;
        std::memcpy(&told, draw.commands.data() + (runtime == host::Runtime::Nine ? 8 : 4), 4);
        EXPECT_EQ(told, back);
        // The first Send failed, so the words are sent once more; after one success they are left
        // out.
        draw.drawAnswer = DD_OK;
      }
      EXPECT_EQ(context.Send(scene), DD_OK);
      EXPECT_EQ(draw.commands, scene.Bytes());
    }
    EXPECT_EQ(draw.calls, (std::vector<std::string>{"create " + std::to_string(DWORD(runtime)), "flip", "destroy 77"}));
  }
}

TEST_F(DirectDraw, ContextsEndBeforeAndAfterAllElse) {
  enum End { kProcess, kApplication, kDevice, kDriver, kEnds };
  for (int end = 0; end < kEnds; ++end) {
    SCOPED_TRACE(end);
    auto owner = std::make_unique<host::Process>();
    auto directDraw = std::make_unique<host::DirectDraw>(*display, *owner);
    auto target = directDraw->Create({.width = 8, .height = 8});
    ASSERT_TRUE(target);
    std::optional<host::D3dContext> context;
    context.emplace(*directDraw, *target);
    ASSERT_EQ(context->Send(host::D3dCommands().Scene(true)), DD_OK);
    draw.calls.clear();
    if (end == kProcess) owner->End();
    if (end == kApplication) directDraw.reset();
    if (end >= kDevice) display->Disable();
    if (end == kDriver) {
      display.reset();
      driver.reset();
    }
    EXPECT_TRUE(context->IsLost());
    EXPECT_EQ(context->Send(host::D3dCommands().Scene(true)), host::DDERR_SURFACELOST);
    context.reset();
    const auto count = std::count(draw.calls.begin(), draw.calls.end(), "destroy 77");
    // Disabling the device alone does not destroy the context, or kDriver would find a call as
    // well. Once the driver is gone there is nobody left to call; in the other cases it must be
    // called once, not twice.
    EXPECT_EQ(count, end != kDriver);
    // The round after this one needs a driver and a display again.
    if (end == kDevice) SetUp();
  }
}

TEST_F(DirectDraw, BuffersAreTheDriversOrTheRuntimes) {
  host::DirectDraw directDraw(*display, process);
  for (const bool hasIndices : {false, true})
    for (const bool isSystem : {false, true}) {
      draw.calls.clear();
      auto buffer = directDraw.CreateBuffer({.bytes = 6, .hasIndices = hasIndices, .isSystem = isSystem});
      ASSERT_TRUE(buffer);
      EXPECT_EQ(buffer->IsDrivers(), !hasIndices && !isSystem);
      EXPECT_TRUE(buffer->Write("hello", 6));
      // Six bytes from 1 on would end at 7, past the size of 6.
      EXPECT_FALSE(buffer->Write("hello", 6, 1));
      const auto bytes = buffer->Read();
      EXPECT_STREQ(reinterpret_cast<const char*>(bytes.data()), "hello");
      const bool isDrivers = buffer->IsDrivers();
      buffer.reset();
      EXPECT_EQ(draw.calls.front(), "announce 1");
      EXPECT_EQ(draw.calls.back(), isDrivers ? "destroy" : "forget");
    }
}

TEST_F(DirectDraw, DriversAreStoppedThatAnswerNonsense) {
  host::DirectDraw directDraw(*display, process);
  auto surface = directDraw.Create({.width = 8, .height = 8});
  draw.lockAnswer = DDERR_OUTOFVIDEOMEMORY;
  // EXPECT_DEATH runs its statement in a child process, so the test itself goes on to the next
  // one.
  EXPECT_DEATH(surface->Read(), "Lock: gives an answer");
  draw.forgetsPitch = true;
  EXPECT_DEATH(directDraw.Create({.width = 8, .height = 8}), "CreateSurface: gives a surface rows");
}

}  // namespace
