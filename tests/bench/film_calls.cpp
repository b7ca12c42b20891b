/*
 * Drives the driver's motion compensation callbacks as a film player would: it decodes MPEG-2
 * pictures from residuals and macroblock records, and makes a full frame from one field of a film.
 * The constructor starts driver and display, makes the surfaces, and runs the calls once while no
 * limit on words applies yet. Later calls rewind the ring and the frame buffer, write over the
 * same place and abort if they took too many words. The methods for services repeat just the
 * system calls that go with them.
 */
#include "tests/bench/film_calls.h"

#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "driver/core/entries.h"
#include "driver/ddvideo/aggregate.h"
#include "driver/ddvideo/decoder/motion_comp.h"
#include "driver/ring/command_buffer.h"

namespace bench {

namespace {

constexpr int kWidth = 352, kHeight = 240;
constexpr uint32_t kMacroblocks = 30, kMostControlBytes = kMacroblocks * sizeof(DXVA_MBctrl_P_HostResidDiff_1);

// Copies in one run without regard to the pitch, which suits buffers that hold records and not
// rows of pixels.
void Write(host::DrawSurface& surface, const void* data, size_t bytes) {
  host::DrawSurface::Pixels pixels;
  if (surface.Lock(pixels) != DD_OK) abort();
  memcpy(pixels.data, data, bytes);
  surface.Unlock();
}

}  // namespace

FilmCalls::FilmCalls() {
  miniport_.SetOption("DisplayDriver.SyncDrawingRateAuto", 0);
  driver_ = host::Driver::Start(DrvEnableDriver);
  display_.emplace(*driver_, static_cast<DEVICE_OBJECT*>(miniport_.Device()));
  // The steps build on each other, and the first that fails keeps the later ones from running.
  if (!display_->EnablePdev(host::Mode(1024, 768, 32)) || !display_->EnableSurface() || !display_->EnableDirectDraw())
    abort();
  pdev_ = PdevOf(display_->Pdev());
  directDraw_.emplace(*display_);
  local_.lpGbl = display_->DrawDevice()->Global();

  const auto open = [&](DD_MOTIONCOMP_LOCAL& instance, const GUID& guid, void* data, DWORD bytes) {
    instance.guid = guid;
    DD_CREATEMOCOMPDATA create = {
        &local_, &instance, &instance.guid, kWidth, kHeight, host::CodedFormat(FourCC("YV12")),
        data,    bytes,     E_FAIL,         nullptr};
    DdCreateMoComp(&create);
    if (create.ddRVal != DD_OK) abort();
  };
  DXVA_ConnectMode mode = {DXVA_ModeMPEG2_A, DXVA_RESTRICTED_MODE_MPEG2_A};
  open(decoder_, DXVA_ModeMPEG2_A, &mode, sizeof(mode));
  DXVA_VideoDesc film = {sizeof(film), 720, 480, DXVA_SampleFieldInterleavedEvenFirst, FourCC("YUY2"), {}, {}};
  open(bob_, DXVA_DeinterlaceBobDevice, &film, sizeof(film));

  DDCOMPBUFFERINFO kinds[DXVA_NUM_TYPES_COMP_BUFFERS];
  DD_GETMOCOMPCOMPBUFFDATA question = {&local_, &decoder_.guid, kWidth, kHeight, {}, 0, kinds, E_FAIL, nullptr};
  DdGetMoCompBuffInfo(&question);
  const auto make = [&](DWORD type) {
    // The driver has filled kinds with one entry for each type of buffer, so the DXVA type is the
    // index, and the buffer gets the size and format that the driver asks for.
    const DDCOMPBUFFERINFO& kind = kinds[type];
    return directDraw_->Create({.width = kind.dwWidthToCreate,
                                .height = kind.dwHeightToCreate,
                                .format = kind.ddPixelFormat,
                                .caps = kind.ddCompCaps.dwCaps});
  };
  residuals_ = make(DXVA_RESIDUAL_DIFFERENCE_BUFFER);
  for (uint16_t i = 0; i < 3; ++i) {
    pictures_[i] =
        directDraw_->Create({.width = kWidth, .height = kHeight, .format = host::CodedFormat(FourCC("YV12"))});
    // The index goes in as the input data of the call. Picture parameters name their references by
    // such indices: 0 forward, 1 backward.
    DD_BEGINMOCOMPFRAMEDATA begin = {&local_, &decoder_, pictures_[i]->Local(), sizeof(i), &i, 0, nullptr,
                                     E_FAIL,  nullptr};
    DdBeginMoCompFrame(&begin);
  }
  film_ = directDraw_->Create({.width = 720, .height = 480, .format = host::CodedFormat(FourCC("YUY2"))});
  frame_ = directDraw_->Create({.width = 800, .height = 600});
  for (int kind = 0; kind < kKinds; ++kind) {
    parameters_[kind] = make(DXVA_PICTURE_DECODE_BUFFER);
    controls_[kind] = make(DXVA_MACROBLOCK_CONTROL_BUFFER);
    DXVA_PictureParameters head = {};
    head.wForwardRefPictureIndex = 0;
    head.wBackwardRefPictureIndex = 1;
    // DXVA wants the size in macroblocks less one: 352 / 16 - 1 = 21 and 240 / 16 - 1 = 14.
    head.wPicWidthInMBminus1 = kWidth / 16 - 1;
    head.wPicHeightInMBminus1 = kHeight / 16 - 1;
    head.bPicIntra = kind == kIntra;
    head.bPicBackwardPrediction = kind == kBoth;
    Write(*parameters_[kind], &head, sizeof(head));
    // Kind is the index, so the entries have to keep the order of the kinds.
    constexpr uint32_t kTypes[] = {kMacroblockIntra, kMacroblockForward | kMacroblockFrameMotion,
                                   kMacroblockForward | kMacroblockBackward | kMacroblockFrameMotion};
    uint8_t records[kMostControlBytes] = {};
    const size_t size = kind == kIntra ? sizeof(DXVA_MBctrl_I_HostResidDiff_1) : sizeof(DXVA_MBctrl_P_HostResidDiff_1);
    for (uint32_t i = 0; i < kMacroblocks; ++i) {
      DXVA_MBctrl_P_HostResidDiff_1 record = {};
      record.wMBaddress = i;
      record.wMBtype = kTypes[kind];
      // Where the residuals of this macroblock start, in dwords. Each has six blocks, so
      // macroblock 2 starts after 12 of them.
      record.dwMB_SNL = i * 6 * kResidualBlockBytes / 4;
      record.wPatternCode = 0xFC0;
      for (DXVA_MVvalue& vector : record.MVector) vector = {3, 5};
      // An intra record has the same fields at its front but no vectors, so copying fewer bytes is
      // enough to make one.
      memcpy(records + i * size, &record, size);
    }
    Write(*controls_[kind], records, sizeof(records));
  }
  board_.Run();
  // Rewind returns to these two places, so they have to be kept before the first Decode.
  start_ = pdev_->commandRing->write;
  frames_ = pdev_->indirectBuffer->write;
  // The first ones send everything that the board never heard of.
  for (Kind kind : {kIntra, kForward, kBoth}) Decode(kind, 1);
  Bob();
  isWarm_ = true;
}

void FilmCalls::Rewind() {
  pdev_->commandRing->write = start_;
  pdev_->indirectBuffer->write = pdev_->indirectBuffer->lastSubmitted = frames_;
}

// Adds the dwords in the ring and in the frame buffer since Rewind. Going over the limit is fatal,
// but only once isWarm_ is set, since the first calls send more.
void FilmCalls::CheckWords(const char* what, uint32_t most) {
  const uint32_t words = pdev_->commandRing->write - start_ + (pdev_->indirectBuffer->write - frames_);
  if (words <= most || !isWarm_) return;
  fprintf(stderr, "%s takes %u words\n", what, words);
  abort();
}

void FilmCalls::Services(uint32_t kicks) {
  EngGetCurrentThreadId();
  CFpuSaveArea& area = pdev_->aggregate->fpuArea;
  // The state is restored only if saving it worked, as there is nothing to restore otherwise.
  if (EngSaveFloatingPointState(area.buffer, area.size)) EngRestoreFloatingPointState(area.buffer);
  while (kicks--) KernelStoreRegister(board_.Registers() + kMmioRingEnd, pdev_->commandRing->RingEnd());
}

// The descriptions and the surfaces are matched by position, so both lists keep the same order.
// macroblocks may be kMacroblocks at most, as the control buffers hold no more records.
void FilmCalls::Decode(Kind kind, uint32_t macroblocks) {
  constexpr uint32_t kWords[] = {24, 96, 132};
  Rewind();
  DXVA_BufferDescription buffers[3] = {};
  buffers[0].dwTypeIndex = DXVA_PICTURE_DECODE_BUFFER;
  buffers[1].dwTypeIndex = DXVA_MACROBLOCK_CONTROL_BUFFER;
  buffers[2].dwTypeIndex = DXVA_RESIDUAL_DIFFERENCE_BUFFER;
  buffers[1].dwNumMBsInBuffer = macroblocks;
  DDMOCOMPBUFFERINFO surfaces[] = {{sizeof(surfaces[0]), parameters_[kind]->Local(), 0, 0, nullptr},
                                   {sizeof(surfaces[0]), controls_[kind]->Local(), 0, 0, nullptr},
                                   {sizeof(surfaces[0]), residuals_->Local(), 0, 0, nullptr}};
  DWORD answer;
  DD_RENDERMOCOMPDATA render = {&local_, &decoder_, 3, surfaces, kDxvaExecute, buffers, sizeof(buffers), &answer,
                                sizeof(answer), E_FAIL, nullptr};
  DdRenderMoComp(&render);
  if (render.ddRVal != DD_OK) abort();
  // A fixed part and a share for each macroblock: 30 of them with forward prediction may take 800
  // + 30 * 96 = 3680 words, and with both directions 900 + 30 * 132 = 4860.
  CheckWords("a picture", (kind == kBoth ? 900 : 800) + macroblocks * kWords[kind]);
}

// Copies the control records as a driver must before it reads a program's memory, then adds the
// services of the kicks. 30 records of 32 bytes just fill the copy.
void FilmCalls::DecodeServices(Kind kind, uint32_t macroblocks, uint32_t kicks) {
  uint8_t copy[kMostControlBytes];
  KernelCopyFromUser(copy, reinterpret_cast<void*>(controls_[kind]->Local()->lpGbl->fpVidMem), macroblocks * 32);
  Services(kicks);
}

void FilmCalls::Bob() {
  Rewind();
  DXVA_DeinterlaceBlt blt = {};
  blt.SrcRect = {0, 0, 720, 480};
  blt.DstRect = {0, 0, 800, 600};
  blt.Source[0].SampleFormat = DXVA_SampleFieldInterleavedEvenFirst;
  // The target comes first and the film second. The rectangles above cover each of them whole, so
  // the picture is also stretched from 720 x 480 to 800 x 600.
  DDMOCOMPBUFFERINFO surfaces[] = {{sizeof(surfaces[0]), frame_->Local(), 0, 0, nullptr},
                                   {sizeof(surfaces[0]), film_->Local(), 0, 0, nullptr}};
  DD_RENDERMOCOMPDATA render = {&local_,     &bob_,   2, surfaces, kDxvaVideoBlt, &blt,
                                sizeof(blt), nullptr, 0, E_FAIL,   nullptr};
  DdRenderMoComp(&render);
  if (render.ddRVal != DD_OK) abort();
  CheckWords("a frame of one field", 300);
}

void FilmCalls::BobServices() { Services(2); }

}  // namespace bench
