// The head that a request changes: the real one, or for a test a copy that lives as long as this object.
#pragma once

#include "driver/display/display_head.h"

class WorkingHead {
 public:
  // `head` may be null: then there is none to work on.
  WorkingHead(CPdev* pdev, BOOL isTest, CDisplayHead* head) : head_(head) {
    if (!isTest || !head) return;
    head_ = copy_ = new CDisplayHead(pdev);
    wasRefused_ = !copy_;
    if (!copy_) return;
    DisplayHeadCopy(copy_, head);
    copy_->trial = 1;
  }
  ~WorkingHead() { delete copy_; }
  WorkingHead(const WorkingHead&) = delete;
  WorkingHead& operator=(const WorkingHead&) = delete;

  CDisplayHead* Get() const { return head_; }
  BOOL WasRefused() const { return wasRefused_; }  // no memory for a copy

 private:
  CDisplayHead* copy_ = nullptr;
  CDisplayHead* head_;
  BOOL wasRefused_ = FALSE;
};
