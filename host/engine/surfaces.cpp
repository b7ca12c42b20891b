// Surfaces: the driver's own under the engine's handles, and bitmaps in system memory.
#include <atomic>
#include <cstdlib>
#include <cstring>

#include "host/engine/inside.h"
#include "host/engine/pixels.h"

using namespace host;

namespace {

// The object and its handle refer to each other, so EngUnlockSurface can get from a SURFOBJ back
// to its surface. Each surface gets a number of its own in `iUniq`, also when several threads
// create them.
HSURF Create(DHSURF dhsurf, SIZEL size, ULONG format, USHORT type) {
  static std::atomic<ULONG> lastUnique = 0;
  auto* surface = new HSURF_{};
  surface->object.dhsurf = dhsurf;
  surface->object.hsurf = surface;
  surface->object.sizlBitmap = size;
  surface->object.iBitmapFormat = format;
  surface->object.iType = type;
  surface->object.iUniq = ++lastUnique;
  return surface;
}

HSURF CreateBitmap(SIZEL size, uint32_t pitch, ULONG format, bool isTopDown, void* bits) {
  HSURF surface = Create(nullptr, size, format, STYPE_BITMAP);
  SURFOBJ& object = surface->object;
  object.cjBits = pitch * size.cy;
  // Memory is allocated, and later freed with the surface, only if the caller brings none. It
  // isn't filled here; both callers do that.
  if (!bits) surface->bits.reset(new uint8_t[object.cjBits]);
  object.fjBitmap = isTopDown ? BMF_TOPDOWN : 0;
  object.pvBits = bits ? bits : surface->bits.get();
  // `pvScan0` is the top row of the picture. Bottom-up bitmaps keep it last in memory: with 4 rows
  // of 8 bytes it is at offset 24, and `lDelta` is -8.
  object.pvScan0 = static_cast<uint8_t*>(object.pvBits) + (isTopDown ? 0 : object.cjBits - pitch);
  object.lDelta = isTopDown ? LONG(pitch) : -LONG(pitch);
  return surface;
}

HSURF LendSurface(HSURF surface) {
  Lend(Lent::Surface, surface);
  return surface;
}

// Bits rounded up to bytes: 10 pixels of 1 bit take 2. The product is 64 bits wide so that a large
// width can't overflow it.
uint64_t LeastPitch(SIZEL size, ULONG format) { return (uint64_t(size.cx) * BitsPerPixel(format) + 7) / 8; }

}  // namespace

HSURF host::MakeBitmap(SIZEL size, ULONG format) {
  // Rows are padded to multiples of 4 bytes. The bitmap isn't entered with Lend, so it belongs to
  // the engine and goes to FreeBitmap, not to EngDeleteSurface.
  HSURF bitmap = CreateBitmap(size, (LeastPitch(size, format) + 3) & ~3u, format, true, nullptr);
  std::memset(bitmap->bits.get(), 0, bitmap->object.cjBits);
  return bitmap;
}

void host::FreeBitmap(HSURF bitmap) { delete bitmap; }

extern "C" {

HSURF DDICALL EngCreateDeviceSurface(DHSURF dhsurf, SIZEL sizl, ULONG iFormatCompat) {
  return Refused() ? nullptr : LendSurface(Create(dhsurf, sizl, iFormatCompat, STYPE_DEVICE));
}

HBITMAP DDICALL EngCreateDeviceBitmap(DHSURF dhsurf, SIZEL sizl, ULONG iFormatCompat) {
  return Refused() ? nullptr : LendSurface(Create(dhsurf, sizl, iFormatCompat, STYPE_DEVBITMAP));
}

HBITMAP DDICALL EngCreateBitmap(SIZEL sizl, LONG lWidth, ULONG iFormat, ULONG fl, PVOID pvBits) {
  if (sizl.cx <= 0 || sizl.cy <= 0 || iFormat < BMF_1BPP || iFormat > BMF_32BPP) return nullptr;
  // A width of zero or less leaves the pitch to the engine; a given one counts in bytes.
  uint64_t least = LeastPitch(sizl, iFormat), pitch = lWidth > 0 ? lWidth : (least + 3) & ~3ull;
  // The size limit lets CreateBitmap multiply in 32 bits. Refused() is asked last, only for
  // requests that are otherwise valid.
  if (pitch < least || pitch * sizl.cy > INT32_MAX || Refused()) return nullptr;
  HSURF surface = CreateBitmap(sizl, pitch, iFormat, fl & BMF_TOPDOWN, pvBits);
  // Bits that the caller brings are never touched.
  if (!pvBits) std::memset(surface->bits.get(), fl & BMF_NOZEROINIT ? 0xCD : 0, surface->object.cjBits);
  return LendSurface(surface);
}

BOOL DDICALL EngAssociateSurface(HSURF hsurf, HDEV hdev, ULONG flHooks) {
  Expect(Lent::Surface, hsurf, "EngAssociateSurface");
  if (!hdev || Refused()) return FALSE;
  hsurf->object.hdev = hdev;
  hsurf->object.dhpdev = hdev->dhpdev;
  hsurf->hooks = flHooks;
  return TRUE;
}

BOOL DDICALL EngDeleteSurface(HSURF hsurf) {
  Return(Lent::Surface, hsurf, "EngDeleteSurface");
  if (hsurf->locks) Stop("EngDeleteSurface", "is given a locked surface");
  // Must come before the delete, as it is given the object's address.
  ForgetWindowsOn(&hsurf->object);
  delete hsurf;
  return TRUE;
}

SURFOBJ* DDICALL EngLockSurface(HSURF hsurf) {
  Expect(Lent::Surface, hsurf, "EngLockSurface");
  if (Refused()) return nullptr;
  // Locks are counted, so each needs an unlock of its own. The result points into the surface and
  // is no copy.
  ++hsurf->locks;
  return &hsurf->object;
}

void DDICALL EngUnlockSurface(SURFOBJ* pso) {
  if (!pso || !pso->hsurf) Stop("EngUnlockSurface", "is given no surface");
  Expect(Lent::Surface, pso->hsurf, "EngUnlockSurface");
  // Compares the count from before it is lowered, so 0 means there was no lock to give back.
  if (pso->hsurf->locks-- == 0) Stop("EngUnlockSurface", "is given a surface that isn't locked");
}

}  // extern "C"
