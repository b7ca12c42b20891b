// The controllers of the display pipes, as flips program them: a control word, the start addresses of four buffers, and
// the layout of the picture.
#pragma once

#include "driver/core/pdev.h"
#include "platform/board.h"

struct PipeBuffers { uint32_t shown, requested; };

class CCrtc : public DevObject {
 public:
  explicit CCrtc(CAdapter* adapter) : adapter(adapter) {}
  virtual ~CCrtc() = default;
  CCrtc(const CCrtc&) = delete;
  CCrtc& operator=(const CCrtc&) = delete;

  // Fields are set in a word that the caller has read and writes back.
  virtual uint32_t ReadControl() const = 0;
  virtual void WriteControl(uint32_t control) = 0;
  virtual void SetBufferField(uint32_t* control, uint32_t buffer) const = 0;
  virtual void SetImmediateField(uint32_t* control, BOOL immediate) const = 0;
  virtual void SetPairedField(uint32_t* control, BOOL paired) const = 0;

  virtual BOOL IsEnabled() const = 0;
  // The two differ until the requested buffer is on the screen.
  virtual PipeBuffers GetBufferState() const = 0;
  // A bit for each buffer that a pipe shows or is about to show.
  virtual uint32_t RequestedBuffers() const = 0;
  virtual void WriteStartAddress(uint32_t buffer, uint32_t address) = 0;
  virtual uint32_t ReadStartAddress(uint32_t buffer) const = 0;
  virtual uint32_t ReadSurfaceReg() const = 0;
  virtual void WriteSurfaceReg(uint32_t value) = 0;
  // Returns after the next blank, or after a while when none comes.
  virtual void WaitVblank() const = 0;

  // Sets another layout of the picture, while the pipe shows none.
  virtual void SetSurfaceRegSafe(uint32_t value);

  CAdapter* adapter;
};

// One pipe.
class CCrtcUnit : public CCrtc {
 public:
  CCrtcUnit(CAdapter* adapter, uint32_t pipe) : CCrtc(adapter), pipe(pipe) {}

  uint32_t ReadControl() const override;
  void WriteControl(uint32_t control) override;
  void SetBufferField(uint32_t* control, uint32_t buffer) const override;
  void SetImmediateField(uint32_t* control, BOOL immediate) const override;
  void SetPairedField(uint32_t*, BOOL) const override {}
  BOOL IsEnabled() const override;
  PipeBuffers GetBufferState() const override;
  uint32_t RequestedBuffers() const override { return 1u << GetBufferState().requested; }
  void WriteStartAddress(uint32_t buffer, uint32_t address) override;
  uint32_t ReadStartAddress(uint32_t buffer) const override;
  uint32_t ReadSurfaceReg() const override;
  void WriteSurfaceReg(uint32_t value) override;
  void WaitVblank() const override;
  // For who waits for several pipes: a blank has begun since the last look. What was seen then stays in `last`.
  static constexpr uint32_t kNoLook = 0xFFFFFFFF;
  virtual BOOL HasBlanked(uint32_t* last) const = 0;

  uint32_t pipe;
  uint32_t baseOffset = 0;  // of the pipe's part of the picture
};
// Pipes 0 and 1.
class CCrtcA final : public CCrtcUnit {
 public:
  CCrtcA(CAdapter* adapter, uint32_t unit) : CCrtcUnit(adapter, unit) {}
  BOOL HasBlanked(uint32_t* last) const override;
};
// Pipes 2 and 3.
class CCrtcB : public CCrtcUnit {
 public:
  CCrtcB(CAdapter* adapter, uint32_t unit) : CCrtcUnit(adapter, 2 + unit) {}
  void SetPairedField(uint32_t* control, BOOL paired) const override;
  BOOL HasBlanked(uint32_t* last) const override;
};

// One of these as an overlay, which has the blanks of the pipe below it.
class CCrtcOverlay final : public CCrtcB {
 public:
  CCrtcOverlay(CAdapter* adapter, uint32_t unit) : CCrtcB(adapter, unit), unit(unit) {}
  BOOL IsEnabled() const override { return CCrtcB::IsEnabled() && HasBlanks(); }
  PipeBuffers GetBufferState() const override;
  void WaitVblank() const override;
  BOOL HasBlanks() const;

  uint32_t unit;
};

// Several pipes that show one picture, or no pipe at all. It passes everything on to the board's objects, which it
// doesn't own. Its control words have the form of those of pipes 0 and 1.
class CCrtcGroup final : public CCrtc {
 public:
  CCrtcGroup(CAdapter* adapter, uint32_t pipes) : CCrtc(adapter), pipes(pipes) {}

  uint32_t ReadControl() const override;
  // No pipe is switched on or off by this.
  void WriteControl(uint32_t control) override;
  void SetBufferField(uint32_t* control, uint32_t buffer) const override;
  void SetImmediateField(uint32_t* control, BOOL immediate) const override;
  void SetPairedField(uint32_t*, BOOL) const override {}
  BOOL IsEnabled() const override;
  PipeBuffers GetBufferState() const override;
  uint32_t RequestedBuffers() const override;
  void WriteStartAddress(uint32_t buffer, uint32_t address) override;
  uint32_t ReadStartAddress(uint32_t buffer) const override;
  uint32_t ReadSurfaceReg() const override;
  void WriteSurfaceReg(uint32_t value) override;
  void SetSurfaceRegSafe(uint32_t value) override;
  void WaitVblank() const override;
  // Finds out which part of the picture each pipe has been set up for: they show neighbouring parts, from the first on.
  void ResetBase();

  uint32_t pipes;  // a bit for each

 private:
  CCrtcUnit* First() const;
};

// Each of these pipes of the board goes dark at its next blank. The answer has a bit for those that weren't.
uint32_t DarkenPipes(const CAdapter* adapter, uint32_t pipes);

// Of the board, in CAdapter::displayUnits.
BOOL DisplayUnitsCreate(CAdapter* adapter);
void DisplayUnitsDelete(CAdapter* adapter);
