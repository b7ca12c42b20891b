// Smooth edges: the 3D engine draws into a larger companion of a surface (CSurface::shadowPair). From then on the
// companion holds the contents, until somebody needs the surface's own pixels. Under the device lock.
#pragma once

#include "driver/surface/transfer.h"
#include "platform/ddraw.h"

// The setting "AAMode", as the calling process's profile has it.
struct SmoothingMode {
  enum Method : uint32_t { Supersampling = 0, OtherDepth = 2, WithoutDepth = 4 };

  explicit SmoothingMode(const CPdev* pdev);

  bool isForced;      // also for those who don't ask for it
  bool isEverywhere;  // not only while programs flip surfaces of the size of the screen
  uint32_t method;    // Method, or another one
  uint32_t columns, rows;  // in the place of four
};

inline bool HintsSmoothing(const DD_SURFACE_LOCAL& local) {
  return local.lpSurfMore && local.lpSurfMore->ddsCapsEx.dwCaps2 & DDSCAPS2_HINTANTIALIASING;
}

// Gives a surface that Direct3D will draw into its companion, when it is to have one and there is memory.
void DdSupersampleTarget(CPdev* pdev, const DD_SURFACE_LOCAL& local, CSurface* surface);

// For buffers that several programs draw on: they ask for nothing, but the settings may force it on everybody. Depths
// have more rows than their picture: both companions get the scale that so many rows have.
void SurfaceCreateSupersampled(CPdev* pdev, CSurface* surface, uint32_t rows);

// Depth buffers for drawing with smooth edges are others than the usual ones.
bool DdIsSmoothDepth(const CPdev* pdev, const DD_SURFACE_LOCAL& local);
BOOL DdCreateDepthSurface(CPdev* pdev, DD_SURFACE_LOCAL* local, DDSURFACEDESC* description);

// For requests with a surface whose companion holds the contents: leads them there, or brings the contents back first.
uint32_t SupersampledTransfer(const XferRequest& request);
// Brings the contents back.
void SupersampleResolve(CSurface* surface);
