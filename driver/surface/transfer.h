// Copies, fills and uploads between surfaces. Destinations come first.
#pragma once

#include <new>

#include "driver/surface/blit3d.h"
#include "driver/surface/surface.h"

struct RegWriteListSet;

inline constexpr uint32_t kCopyOperation = 192;  // the 2D control word's bits for a plain copy

struct SurfaceCopyRequest {
  enum Flags : uint32_t { ColourKey = 1, NoFence = 2, OwnOperation = 4, RecordList = 8, DirectRegisters = 16 };

  uint32_t flags = 0;
  RECTL source = {};
  RECTL destination = {};
  uint32_t mask = 0xFFFFFFFF;
  uint32_t colourKey = 0;
  uint32_t operation = kCopyOperation;
  RegWriteListSet* lists = nullptr;
  uint32_t listParameter = 0;
};

struct SurfaceFillRequest {
  enum Flags : uint32_t {
    OwnOperation = 1,
    NoFence = 2,
    RecordList = 4,
    OneOfSeveral = 8,  // SurfaceFinishFills follows
  };

  uint32_t flags = 0;
  RECTL rectangle = {};
  uint32_t value = 0;
  uint32_t mask = 0xFFFFFFFF;
  uint32_t operation = kCopyOperation;
  RegWriteListSet* lists = nullptr;
  uint32_t listParameter = 0;
};

// All answer 0 when the pixels didn't arrive, or only some of them. Rectangles that lead out of a surface are refused.
// A copy has the size of its destination rectangle.
uint32_t SurfaceCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request);
uint32_t SurfaceFill(CSurface* surface, SurfaceFillRequest* request);
uint32_t SurfaceCopyPlanes(CSurface* destination, CSurface* source, SurfaceCopyRequest* request);
// After fills that were OneOfSeveral: hands them over to the engine and marks both surfaces as written. `second` may be
// null.
void SurfaceFinishFills(CSurface* first, CSurface* second);
uint32_t SurfaceClearBlack(CSurface* surface);
// The pixel of an A8R8G8B8 colour, for formats of plain colours.
uint32_t ArgbToSurfaceBits(const CFormatDesc* format, uint32_t colour);

uint32_t SurfaceCpuCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request);
uint32_t SurfaceCpuFill(CSurface* surface, SurfaceFillRequest* request);
uint32_t SurfaceDmaCopy(CSurface* destination, CSurface* source, SurfaceCopyRequest* request);
uint32_t SurfaceDmaFill(CSurface* surface, SurfaceFillRequest* request);
uint32_t SurfaceDmaCopyTiled(CSurface* destination, CSurface* source, SurfaceCopyRequest* request);
uint32_t SurfaceDmaFillTiled(CSurface* surface, SurfaceFillRequest* request);
uint32_t SurfaceStagedSelfCopy(CSurface* surface, SurfaceCopyRequest* request);

// TRUE for formats between which SurfaceCopy can't copy, but SurfaceBlt3d can.
bool DdBltIsSpecialPair(const CFormatDesc& to, const CFormatDesc& from);
bool DdBltNeedsStretchPath(const CFormatDesc& to, const CFormatDesc& from);
bool DdBltNeedsConversion(const CFormatDesc& to, const CFormatDesc& from);

// Many small copies between two surfaces. The first one sets the engine up; stripsSetUp is cleared by the caller when
// it is done.
void StripBlitSetup(CSurface* destination, CSurface* source, const SurfaceCopyRequest* request);
uint32_t StripBlit(CSurface* destination, CSurface* source, const SurfaceCopyRequest* request);  // 1: with a fence

// Copies several parts, which lie `offset` further on in the source. 0: the engine can't do them in one go, and nothing
// was done.
uint32_t SurfaceCopyParts(CSurface* destination, CSurface* source, const RECTL* parts, uint32_t count, POINTL offset);

// Where a pixel lies that begins a tile: x is a multiple of 64, y one of two tile rows.
uint32_t SurfaceByteOffset(const SurfaceLayout& layout, int32_t x, int32_t y);
// The engine's coordinates of the surface begin at this pixel: multiples of 64, and of two tile rows.
void SurfaceSetOriginOffset(CSurface* surface, int32_t x, int32_t y);
// Belongs to the surfaces that take turns on the screen.
BOOL SurfaceInPrimaryChain(const CSurface* surface);

// Client pixels into a surface, or out of it.
struct SurfaceUploadRequest {
  enum Flags : uint32_t { Box = 1, WholeSurface = 2, Bordered = 4 };

  uint32_t flags = 0;
  uint8_t* clientAddress = nullptr;
  uint32_t clientPitch = 0;  // of a row of texels, also in compressed formats
  RECTL source = {};
  POINTL destination = {};
  uint32_t download = 0;  // from the surface to the client
  uint32_t front = 0, back = 1;  // slices of the surface; the client's memory begins with the first of them
  uint32_t clientSlicePitch = 0;
  uint32_t clientFormat = 0;
  uint32_t clientRows = 0;  // of a film, before its colours; 0: as many as the surface has
};
BOOL SurfaceUpload(CSurface* surface, const SurfaceUploadRequest& request);

// What a blit of DirectDraw becomes, on its way through those who change it.
struct XferRequest {
  enum Kind : uint32_t { Copy, Fill, Blit3d, Upload };
  struct Client {  // pixels of the caller
    uint32_t flags = 0;
    RECTL source = {};
    RECTL destination = {};
    uint8_t* address = nullptr;
    uint32_t pitch = 0, rows = 0;
  };

  uint32_t kind = Copy;
  CSurface* destination = nullptr;
  CSurface* source = nullptr;
  union {  // the one of its kind
    SurfaceFillRequest fill;
    SurfaceCopyRequest copy;
    Blt3dDesc blit3d;
    Client upload;
  };

  XferRequest() {}  // BlitDescInit comes first
};
// Chooses the kind and clears what belongs to it.
inline void BlitDescInit(XferRequest* request, XferRequest::Kind kind) {
  request->kind = kind;
  switch (kind) {
    case XferRequest::Copy: new (&request->copy) SurfaceCopyRequest; break;
    case XferRequest::Fill: new (&request->fill) SurfaceFillRequest; break;
    case XferRequest::Blit3d: new (&request->blit3d) Blt3dDesc; break;
    case XferRequest::Upload: new (&request->upload) XferRequest::Client; break;
  }
}
// Points to the request's rectangles, whatever its kind. Fills have no source.
void XferRequestRects(XferRequest* request, RECTL** source, RECTL** destination);
void BltDescFromArgs(Blt3dDesc* blit, const SurfaceCopyRequest* copy);
