#include "driver/ddvideo/handler_table.h"

namespace {

// The handler that is linked last runs first.
template <class Handler, class Step>
void Link(Handler*& first, Step& handler) {
  first = handler.SetNext(first);
}

}  // namespace

void HandlerTableBuild(CHandlerTable2d* table, const CPdev* pdev) {
  if (pdev->transform.active) {
    Link(table->OpTransfer, table->shownTransfer_);
    Link(table->OpCreateView, table->shownCreateView_);
    Link(table->OpCreateSurface, table->shownCreateSurface_);
    Link(table->OpLock, table->shownLock_);
    Link(table->OpUnlock, table->shownUnlock_);
  }
  if (CanFlip(pdev)) Link(table->OpCreateSurface, table->deepCreateSurface_);
  else if (pdev->transform.flags & kTransformGrey) Link(table->OpCreateSurface, table->greyCreateSurface_);
}

void HandlerTableCopyDesktop(CHandlerTable2d* table, BOOL on) {
  table->OpTransfer = &table->transfer_;
  table->OpLock = &table->lock_;
  table->OpUnlock = &table->unlock_;
  if (!on) return;
  Link(table->OpTransfer, table->shownTransfer_);
  Link(table->OpLock, table->shownLock_);
  Link(table->OpUnlock, table->shownUnlock_);
}
