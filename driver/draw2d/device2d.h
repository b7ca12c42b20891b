// What 2D drawing keeps for each device.
#pragma once

#include "driver/draw2d/dev_bitmap.h"
#include "driver/draw2d/pacer.h"

class CEngineChannelA;
class CEngineChannelB;
class CEngineChannelC;
class CGdiShadowSurface;
class CPointerState;

// What the outermost operation on the desktop draws, while somebody watches.
struct ExpectedDamage {
  uint32_t lockDepth = 0;  // of the operation; 0: nothing
  RECTL rectangle;
  CLIPOBJ* clip;
};

// While armed, a client's copy to this pixel means: copy the whole desktop.
struct WholeCopy {
  BOOL isArmed;
  POINTL at;
};

struct Device2d : DevObject {
  CDevSurface primary;    // what the graphics engine draws the desktop on
  CDevSurface displayed;  // what is shown in its place, while CPdev::transform is active
  CDevSurface copy;       // a client's surface that gets the same picture
  uint32_t hasPrimary = 0, hasDisplayed = 0;  // they were given memory, and have to give it back

  CDevBitmapPool bitmaps;
  COffscreenRing* offscreen = nullptr;  // null: refused
  uint32_t largestBitmap = 0x4000000;   // bytes that a device bitmap may have
  CGdiShadowSurface* shadows = nullptr;
  HBITMAP savedScreen = nullptr;        // what DrvSaveScreenBits keeps
  CTransferPacer pacer;
  CPointerState* pointer = nullptr;
  CEngineChannelB* patterns = nullptr;  // colour brushes
  CEngineChannelA* colours = nullptr;
  CEngineChannelC* workImages[4] = {};  // two for uploads, two for downloads
  ExpectedDamage expectedDamage;
  uint32_t pictureClients = 0;  // on doubled desktops: new bitmaps as large as the picture are the picture itself
  WholeCopy wholeCopy = {};
  BOOL turnsGrey = FALSE;               // bitmaps in true colours, on their way to a palette of greys
};

void ShadowSurfacesDelete(Device2d* device);
void SavedScreenDelete(Device2d* device);

BOOL DevBitmapsModuleInit(CPdev* pdev);
void DevBitmapsModuleCleanup(CPdev* pdev);
