// Which handlers carry out DirectDraw's operations on surfaces, and which come first. Decided once, from what the head
// shows.
#pragma once

#include "driver/ddvideo/deep_colour.h"
#include "driver/ddvideo/shown_desktop.h"

class CHandlerTable2d {
 public:
  CHandlerTable2d() = default;
  CHandlerTable2d(const CHandlerTable2d&) = delete;
  CHandlerTable2d& operator=(const CHandlerTable2d&) = delete;

  // Where each chain begins.
  CTransferHandler* OpTransfer = &transfer_;
  CCreateViewHandler* OpCreateView = &createView_;
  CCreateSurfaceHandler* OpCreateSurface = &createSurface_;
  CDestroySurfaceHandler* OpDestroySurface = &destroySurface_;
  CLockHandler* OpLock = &lock_;
  CUnlockHandler* OpUnlock = &unlock_;

 private:
  friend void HandlerTableBuild(CHandlerTable2d* table, const CPdev* pdev);
  friend void HandlerTableCopyDesktop(CHandlerTable2d* table, BOOL on);

  CTerminal<CTransferHandler, DdXferRun> transfer_;
  CTerminal<CCreateViewHandler, DdCreateViewRun> createView_;
  CTerminal<CCreateSurfaceHandler, DdCreateSurfaceRun> createSurface_;
  CTerminal<CDestroySurfaceHandler, DdDestroySurfaceRun> destroySurface_;
  CTerminal<CLockHandler, DdLockRun> lock_;
  CTerminal<CUnlockHandler, DdHandlerUnlock> unlock_;

  CStep<CTransferHandler, ShownDesktopTransfer> shownTransfer_;
  CStep<CCreateViewHandler, ShownDesktopCreateView> shownCreateView_;
  CStep<CCreateSurfaceHandler, ShownDesktopCreateSurface> shownCreateSurface_;
  CStep<CLockHandler, ShownDesktopLock> shownLock_;
  CStep<CUnlockHandler, ShownDesktopUnlock> shownUnlock_;

  CStep<CCreateSurfaceHandler, DeepColourCreateSurface> deepCreateSurface_;
  CStep<CCreateSurfaceHandler, GreyCreateSurface> greyCreateSurface_;
};

void HandlerTableBuild(CHandlerTable2d* table, const CPdev* pdev);
// Whether applications' drawing on the desktop is copied to another surface from now on. For heads that otherwise show
// the desktop itself.
void HandlerTableCopyDesktop(CHandlerTable2d* table, BOOL on);
