// Special surfaces of 3D clients: what each head keeps of them while its mode changes.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

struct SurfaceSaveSlot {
  uint32_t width, height, bitsPerPixel;
  uint8_t* pixels;  // null: nothing is saved
};
BOOL SurfaceSaveSlotCapture(SurfaceSaveSlot* slot, CSurface* surface);
// TRUE; the slot is empty afterwards. A surface of another size or depth gets nothing.
BOOL SurfaceSaveSlotRestore(SurfaceSaveSlot* slot, CSurface* surface);

struct CSurfaceSaveRecord : DevObject {
  ~CSurfaceSaveRecord();

  uint32_t restored[3] = {};       // surfaces 1-3 have their pixels back
  CSurface* surfaces[12] = {};     // registered by the 3D clients, and owned
  SurfaceSaveSlot slots[9] = {};
};

BOOL SurfaceSaveModuleInit(CPdev* pdev);
void SurfaceSaveModuleCleanup(CPdev* pdev);
// Before a mode changes. TRUE when anything was saved.
BOOL SurfaceSaveAll(CSurfaceSaveRecord* record);

// Register special surface 1, 2, 3, 6, 8 or 10, which its client has made anew, and give it its pixels back.
BOOL SpecialSurfaceRestore0(CSurfaceSaveRecord* record, CSurface* surface);
BOOL SpecialSurfaceRestore1(CSurfaceSaveRecord* record, CSurface* surface);
BOOL SpecialSurfaceRestore2(CSurfaceSaveRecord* record, CSurface* surface);
BOOL SpecialSurfaceRestore5(CSurfaceSaveRecord* record, CSurface* surface);
BOOL SpecialSurfaceRestore6(CSurfaceSaveRecord* record, CSurface* surface);
BOOL SpecialSurfaceRestore7(CSurfaceSaveRecord* record, CSurface* surface);
