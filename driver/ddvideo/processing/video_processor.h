// Films that the board turns into pictures: fields become frames, and colours are adjusted.
#pragma once

#include "driver/state/stage_program.h"
#include "driver/surface/texture_set.h"
#include "platform/video.h"

// Reads every second line of a film with packed colours, as it stands in memory.
class CVideoProcTexSet final : public CTexUnitSet {
 public:
  void SetSourceMode(uint32_t serial) override;
  void Release() override;
  BOOL Build() override;
  CSurface* SourceOf(uint32_t /*unit*/) const override { return source; }

  CSurface* source = nullptr;
  uint32_t firstLine = 0;
  BOOL isFiltered = FALSE;
};
void VideoProcTexSetSource(CVideoProcTexSet* set, CSurface* source, uint32_t firstLine, BOOL isFiltered);

// Makes frames of fields: takes the lines of one, and stretches them.
class CDxvaBobDevice : public DevObject {
 public:
  explicit CDxvaBobDevice(CPdev* pdev) : pdev(pdev) {}
  ~CDxvaBobDevice() { delete work; }
  CDxvaBobDevice(const CDxvaBobDevice&) = delete;
  CDxvaBobDevice& operator=(const CDxvaBobDevice&) = delete;

  CPdev* pdev;
  CSurface* work = nullptr;  // one field
  uint32_t width = 0, height = 0;  // of the film
  CStageProgram program;  // hands on what it reads
  CVideoProcTexSet textures;
};
BOOL DxvaBobCreate(CDxvaBobDevice* bob, const DXVA_VideoDesc& film);

// ---- Requests, under the device lock, the hardware-access guard and a CFpuGuard -------------------------------------

HRESULT DxvaDeinterlaceQueryModes(const DD_RENDERMOCOMPDATA& data);
HRESULT DxvaDeinterlaceBlt(CDxvaBobDevice* bob, const DD_RENDERMOCOMPDATA& data);
HRESULT DxvaProcAmpBlt(CPdev* pdev, const DD_RENDERMOCOMPDATA& data);
