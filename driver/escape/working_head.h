// The head that a request changes: the device's own, or for a test a copy that lives as long as this object.
#pragma once

#include "driver/display/display_head.h"

class WorkingHead {
 public:
  WorkingHead(CPdev* pdev, BOOL isTest) : copy_(isTest ? new CDisplayHead(pdev) : nullptr) {
    if (copy_) {
      DisplayHeadCopy(copy_, pdev->displayHead);
      copy_->trial = 1;
    }
    head_ = isTest ? copy_ : pdev->displayHead;
  }
  ~WorkingHead() { delete copy_; }
  WorkingHead(const WorkingHead&) = delete;
  WorkingHead& operator=(const WorkingHead&) = delete;

  CDisplayHead* Get() const { return head_; }  // null: no memory for a copy

 private:
  CDisplayHead* copy_;
  CDisplayHead* head_;
};
