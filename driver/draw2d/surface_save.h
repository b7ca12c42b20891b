// Special surfaces of 3D clients: what each head keeps of them while its mode changes.
#pragma once

#include "driver/core/pdev.h"

class CSurface;

// CSurfaceSaveRecord::surfaces: what all 3D clients of the head draw on, but for the screen itself.
enum KeptSurface : uint32_t {
  kKeptDepth,
  kKeptBack,
  kKeptThird,
  kKeptBoth,  // front and back buffer in one
  kKeptAllOnes,
  kKeptFilm,
  kKeptFilmBack,
  kKeptSecondFilm,
  kKeptSecondFilmBack,
  kKeptSecondEye,
  kKeptSecondEyeBack,
  kKeptSecondEyeDepth,
  kKeptSurfaces
};

struct SurfaceSaveSlot {
  uint32_t width, height, bitsPerPixel;
  uint8_t* pixels;  // null: nothing is saved
};
BOOL SurfaceSaveSlotCapture(SurfaceSaveSlot* slot, CSurface* surface);
// TRUE; the slot is empty afterwards. A surface of another size or depth gets nothing.
BOOL SurfaceSaveSlotRestore(SurfaceSaveSlot* slot, CSurface* surface);

struct CSurfaceSaveRecord : DevObject {
  ~CSurfaceSaveRecord();

  uint32_t restored[3] = {};  // 0: kKeptBack, kKeptThird, kKeptBoth have their pixels back
  CSurface* surfaces[kKeptSurfaces] = {};  // registered by the 3D clients, and owned
  SurfaceSaveSlot slots[6] = {};
};

BOOL SurfaceSaveModuleInit(CPdev* pdev);
void SurfaceSaveModuleCleanup(CPdev* pdev);
// Before a mode changes. TRUE when anything was saved.
BOOL SurfaceSaveAll(CSurfaceSaveRecord* record);

// Each registers a surface that its client has made anew, and gives it the pixels that were saved of the old one.
BOOL SpecialSurfaceRestore0(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptBack
BOOL SpecialSurfaceRestore1(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptThird
BOOL SpecialSurfaceRestore2(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptBoth
BOOL SpecialSurfaceRestore5(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptFilmBack
BOOL SpecialSurfaceRestore6(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptSecondFilmBack
BOOL SpecialSurfaceRestore7(CSurfaceSaveRecord* record, CSurface* surface);  // kKeptSecondEyeBack
