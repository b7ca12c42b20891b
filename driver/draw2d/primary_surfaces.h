// The surfaces of the desktop, and what is kept of a head's picture while its mode changes.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

// Lays out the desktop's surface. FALSE also when the mode shows the desktop by way of another surface.
BOOL PrimaryModuleInit(CPdev* pdev);
void PrimarySurfacesRelease(CPdev* pdev);
// Gives them memory.
BOOL PrimarySurfacesCreate(CPdev* pdev);
// Their memory goes with the mode, and comes back before the next one is set: FALSE when there is no room for them now.
BOOL PrimarySurfacesSetResident(CPdev* pdev, BOOL on);

// ---- Special surfaces of 3D clients, one record for each head ---------------------------------------------------------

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
