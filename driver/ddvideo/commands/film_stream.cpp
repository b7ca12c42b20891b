/*
 * Takes frames out of a process's memory and has a presenter show them. A command arrives with a
 * lock and is either a frame or a control request, such as a question about capabilities or output
 * modes. A frame's description is checked first, then a film surface of fitting format and size is
 * kept or made, filled, and passed to the presenter. The stream remembers the film and the last
 * description: while these still fit, the presenter only gets the next picture, otherwise it gets
 * a whole new setup.
 */
#include "driver/ddvideo/commands/film_stream.h"

#include <iterator>

#include "driver/core/device_lock.h"
#include "driver/core/geometry.h"
#include "driver/ddvideo/commands/component_blits.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/memory/heap.h"
#include "driver/surface/transfer.h"

namespace {

// ---- Pixels ---------------------------------------------------------------------------------------------------------

// Those that no surface can hold become others on their way.
using Convert = void (*)(uint32_t* to, const uint8_t* from, uint32_t count);

// The pixel function is a template argument, so each kind of pixel gets a loop of its own, without
// a call through a pointer for every pixel.
template <uint32_t bytes, uint32_t (*pixel)(const uint8_t*)>
void Each(uint32_t* to, const uint8_t* from, uint32_t count) {
#pragma GCC unroll 4
  for (uint32_t i = 0; i < count; ++i) to[i] = pixel(from + bytes * i);
}

// Copied rather than dereferenced, because pixels of six bytes don't all start at a multiple of
// four.
uint32_t WordAt(const uint8_t* at) {
  uint32_t word;
  __builtin_memcpy(&word, at, sizeof(word));
  return word;
}
uint32_t HalfAt(const uint8_t* at) {
  uint16_t half;
  __builtin_memcpy(&half, at, sizeof(half));
  return half;
}

uint32_t FromRgb(const uint8_t* at) { return uint32_t{at[0]} << 16 | uint32_t{at[1]} << 8 | at[2]; }
uint32_t FromBgr(const uint8_t* at) { return uint32_t{at[2]} << 16 | uint32_t{at[1]} << 8 | at[0]; }
// Repeats the grey in three channels: 0x80 becomes 0x808080.
uint32_t FromGrey(const uint8_t* at) { return at[0] * 0x10101u; }
// The fourth byte chooses: with 0 the first byte is a grey, otherwise the first three are a
// colour. It isn't passed on itself.
uint32_t FromRgbOrGrey(const uint8_t* at) { return at[3] ? FromRgb(at) : FromGrey(at); }
uint32_t FromBgrOrGrey(const uint8_t* at) { return at[3] ? FromBgr(at) : FromGrey(at); }

// Bits 5-14 of each channel.
constexpr uint32_t kTenBits = 0x7FE0;
// The factor has bits 0, 10 and 20 set and so puts the same ten bits into each channel: 0x3FF
// becomes 0x3FFFFFFF.
uint32_t FromDeepGrey(const uint8_t* at) { return (HalfAt(at) >> 5 & 0x3FF) * 0x100401; }
// Red goes from bits 5-14 to 20-29. Green lies in the upper half of the word, at bits 21-30, and
// goes to 10-19. Blue comes from the third half-word and goes to 0-9. A red of 0x7FE0 alone gives
// 0x3FF00000.
uint32_t FromDeepRgb(const uint8_t* at) {
  const uint32_t redGreen = WordAt(at);
  return (redGreen & kTenBits) << 15 | (redGreen >> 11 & kTenBits << 5) | (HalfAt(at + 4) >> 5 & 0x3FF);
}
// The same with the first and third channel exchanged.
uint32_t FromDeepBgr(const uint8_t* at) {
  const uint32_t blueGreen = WordAt(at);
  return (HalfAt(at + 4) & kTenBits) << 15 | (blueGreen >> 11 & kTenBits << 5) | (blueGreen >> 5 & 0x3FF);
}

struct PixelKind {
  uint32_t format;  // of the surface
  uint32_t bytes;   // of a pixel, in the first plane
  Convert convert;  // null: the pixels stay as they are
};
// Indexed by the format code of the block, so the order of the rows matters. Each row with a
// conversion needs a surface format of four bytes a pixel, because that is what the conversions
// write.
constexpr PixelKind kPixels[] = {
    {Format::kNone, 0, nullptr},
    {Format::R5G6B5, 2, nullptr},
    {Format::A8R8G8B8, 4, nullptr},
    {Format::X8R8G8B8, 4, nullptr},
    {Format::A8B8G8R8, 4, nullptr},
    {Format::X8B8G8R8, 4, nullptr},
    {Format::A2B10G10R10, 4, nullptr},
    {Format::A2R10G10B10, 4, nullptr},
    {Format::A2R10G10B10, 8, Each<8, FromDeepRgb>},
    {Format::YV12, 1, nullptr},
    {Format::NV12, 1, nullptr},
    {Format::UYVY, 2, nullptr},
    {Format::YUY2, 2, nullptr},
    {Format::YUY2Pairs, 4, nullptr},
    {Format::X8R8G8B8, 3, Each<3, FromRgb>},
    {Format::A2R10G10B10, 6, Each<6, FromDeepRgb>},
    {Format::A2R10G10B10, 8, Each<8, FromDeepBgr>},
    {Format::X8R8G8B8, 3, Each<3, FromBgr>},
    {Format::X8R8G8B8, 1, Each<1, FromGrey>},
    {Format::A2R10G10B10, 2, Each<2, FromDeepGrey>},
    {Format::A8R8G8B8, 4, Each<4, FromRgbOrGrey>},
    {Format::A8R8G8B8, 4, Each<4, FromBgrOrGrey>},
};
// Catches a missing or surplus row, but not two rows in the wrong order.
static_assert(std::size(kPixels) == kStreamBgrOrGrey + 1);

bool HasPlanes(uint32_t format) { return format == Format::YV12 || format == Format::NV12; }

// ---- Frames ---------------------------------------------------------------------------------------------------------

uint8_t* PixelsOf(const VideoStreamBlock& block) { return reinterpret_cast<uint8_t*>(block.pixels); }

// FALSE: no such frame can lie there.
BOOL ReadFrame(const VideoStreamBlock& block, StreamFrame* frame) {
  // Comes first, because the format is an index into the table and the sides are multiplied below.
  if (block.format == 0 || block.format >= std::size(kPixels) || !block.width || !block.height ||
      block.width > kLargestSide || block.height > kLargestSide || !block.pixels)
    return FALSE;
  const PixelKind& kind = kPixels[block.format];
  const uint32_t rowBytes = block.width * kind.bytes;
  // What holds if the block says nothing else: rows without gaps and no rectangle. A plain frame
  // brings its aspect and rectangle in the block itself; a control block may point to parameters,
  // which then replace all of these.
  VideoStreamParameters parameters = {0, 0, {0, 0, 0, 0}, rowBytes};
  if (!(block.flags & kStreamControl)) {
    parameters.aspect = block.aspect;
    parameters.rectangle = block.rectangle;
  } else if (block.parameters && !ReadCommand(block.parameters, &parameters)) {
    return FALSE;
  }
  // These two flags may differ between frames of one film. If they stayed, the comparison with the
  // last frame would fail and the presenter would be set up again. For the same reason aspects
  // that aren't flagged as present become 0.
  constexpr uint32_t kOfFrames = ~(kStreamControl | kStreamSecondField);
  *frame = {block.width,
            block.height,
            block.format,
            parameters.pitch,
            block.flags & kOfFrames,
            block.flags & kStreamHasAspect ? parameters.aspect : 0,
            block.flags & kStreamHasOutputAspect ? parameters.outputAspect : 0,
            parameters.rectangle};
  // The last row needs only its pixels, not the whole pitch: 640 x 480 at four bytes with a pitch
  // of 4096 takes 4096 * 479 + 2560 bytes.
  uint64_t bytes = uint64_t{frame->pitch} * (frame->height - 1) + rowBytes;
  // The colour planes take half as many rows again, rounded up: a height of 5 counts as 5 + 3
  // rows.
  if (HasPlanes(kind.format))
    bytes = uint64_t{frame->pitch} * frame->height + uint64_t{frame->pitch} * ((frame->height + 1) / 2);
  // The sum was made in 64 bits and has to fit into 32 before the range is checked, or the cast
  // would hide a part of it.
  return frame->pitch >= rowBytes && !(bytes >> 32) && KernelIsUserRange(PixelsOf(block), static_cast<uint32_t>(bytes));
}

// Keeps the film while format and size fit and it still has its memory. Otherwise it is replaced,
// and the stream has none if that fails.
BOOL EnsureFilm(CFilmStream* stream, const StreamFrame& frame) {
  const CPdev* pdev = stream->pdev;
  CSurface*& film = stream->film;
  const uint32_t format = kPixels[frame.format].format;
  if (film && film->block && film->format->id == format && film->width == frame.width && film->height == frame.height)
    return TRUE;
  if (film) {
    // Before the deletion, so that the mirror isn't left with a pointer to a film that is gone.
    VideoMirrorForget(stream->pdev, film);
    delete film;
    film = nullptr;
  }
  CSurfaceRequest request;
  request.flags = kSurfaceLocal;
  request.column = kColumnPlain;
  request.format = FindFormatById(pdev->adapter->formats, format);
  request.width = frame.width;
  request.height = frame.height;
  film = HasPlanes(format) ? PlanarSurfaceCreate(stream->pdev, request) : SurfaceCreate(stream->pdev, &request);
  return film != nullptr;
}

// What can't be read stays as it was.
void CopyConverted(CSurface* film, const StreamFrame& frame, const uint8_t* pixels, Convert convert) {
  // The process's memory is read in parts through a buffer on the stack, so a bad address ends as
  // a failed copy. kMostBytes has to cover the largest pixel that is converted.
  constexpr uint32_t kAtOnce = 256, kMostBytes = 8;
  alignas(8) uint8_t part[kAtOnce * kMostBytes];
  const uint32_t bytes = kPixels[frame.format].bytes, pitch = SurfaceGetPitch(film);
  // The engine may still be reading the previous frame from this surface, and the processor writes
  // to it directly.
  GpuResourceWaitIdle(film);
  uint8_t* row = SurfaceLock(film, kLockWrite, nullptr);
  for (uint32_t y = 0; row && y < frame.height; ++y, row += pitch) {
    const uint8_t* from = pixels + y * frame.pitch;
    for (uint32_t x = 0; x < frame.width; x += kAtOnce) {
      // A width of 600 is read as 256, 256 and 88 pixels.
      const uint32_t count = frame.width - x < kAtOnce ? frame.width - x : kAtOnce;
      if (!KernelCopyFromUser(part, from + x * bytes, count * bytes)) {
        SurfaceUnlock(film);
        return;
      }
      convert(reinterpret_cast<uint32_t*>(row) + x, part, count);
    }
  }
  SurfaceUnlock(film);
}

void CopyFrame(CSurface* film, const StreamFrame& frame, uint8_t* pixels) {
  // Other formats are uploaded as they are, with the film's own format named as the client's.
  if (const Convert convert = kPixels[frame.format].convert) return CopyConverted(film, frame, pixels, convert);
  SurfaceUploadRequest upload;
  upload.clientAddress = pixels;
  upload.clientPitch = frame.pitch;
  upload.clientFormat = film->format->id;
  upload.source = {0, 0, static_cast<LONG>(frame.width), static_cast<LONG>(frame.height)};
  SurfaceUpload(film, upload);
}

MirrorPicture PictureOf(const StreamFrame& frame, CSurface* film) {
  // Coded films have whole macroblocks, of which the last one isn't all meant to be seen.
  constexpr uint32_t kCodedHeight = 1088, kSeenHeight = 1080;
  // 1088 is 68 macroblocks of 16 rows; the lowest eight rows are left out.
  const uint32_t height = frame.height == kCodedHeight ? kSeenHeight : frame.height;
  MirrorPicture picture;
  picture.film = film;
  picture.source = {0, 0, static_cast<LONG>(frame.width), static_cast<LONG>(height)};
  // Without an aspect from the stream, the size of the seen picture decides, before any rectangle
  // cuts it down.
  picture.aspect =
      frame.flags & kStreamHasAspect ? frame.aspect : AspectOf({picture.source.right, picture.source.bottom});
  RECTL shown = frame.shown;
  // An empty rectangle, or one that lies outside the picture, leaves the whole picture; others are
  // cut to it.
  if (shown.left < shown.right && shown.top < shown.bottom && RectIntersectWith(&shown, picture.source))
    picture.source = shown;
  if (frame.flags & kStreamHasOutputAspect) picture.outputAspect = frame.outputAspect;
  picture.pace.isIgnored = (frame.flags & kStreamOwnPace) != 0;
  picture.placement = frame.flags & kStreamNativeSize ? MirrorPlacement::Native
                      : frame.flags & kStreamFill     ? MirrorPlacement::Fill
                                                      : MirrorPlacement::KeepAspect;
  return picture;
}

// Carries out one frame. The caller can ask for a new setup, and a missing film, one without
// memory or a changed description also leads to one.
BOOL Show(CFilmStream* stream, const VideoStreamBlock& block, bool isNew) {
  StreamFrame frame;
  if (!ReadFrame(block, &frame)) return FALSE;
  isNew |= !stream->film || !stream->film->block || !(frame == stream->last);
  if (isNew && !EnsureFilm(stream, frame)) return FALSE;
  stream->last = frame;
  // Filled before the presenter hears of it, so that it doesn't show the old contents.
  CopyFrame(stream->film, frame, PixelsOf(block));
  return isNew ? PresenterUpdate(stream->presenter, PictureOf(frame, stream->film))
               : PresenterPresent(stream->presenter, {stream->film});
}

// The caller's version is read first. For another version the answer is zeros, which are still
// written, and FALSE.
BOOL AnswerCapabilities(uint32_t address) {
  constexpr uint32_t kVersion = 2;
  VideoStreamCapabilities answer;
  if (!ReadCommand(address, &answer)) return FALSE;
  const bool isKnown = answer.version == kVersion;
  answer = isKnown ? VideoStreamCapabilities{kVersion, 0x800001CF, 31, 0x1FFFFF}
                   : VideoStreamCapabilities{answer.version, 0, 0, 0};
  return WriteCommand(address, answer) && isKnown;
}

// ---- Modes of the output --------------------------------------------------------------------------------------------

constexpr uint32_t kMostModes = 43, kNoStandard = 255;

// The modes have to be declared before the count: the initialiser of the count fills them.
struct ModeList : DevObject {
  explicit ModeList(CPdev* pdev) : count(MirrorOutputList(pdev, kMostModes, modes)) {}

  UtilityMode modes[kMostModes];
  uint32_t count;
};

BOOL ListOutputs(const ModeList& list, uint32_t address) {
  VideoStreamOutputs request;
  if (!ReadCommand(address, &request)) return FALSE;
  // A count of 0 asks how many there are; the caller can then come back with enough room.
  if (!request.count) {
    request.count = list.count;
    return WriteCommand(address, request);
  }
  // Never more than the caller has room for: with room for 10 and a list of 12, ten are written.
  const uint32_t filled = request.count < list.count ? request.count : list.count;
  for (uint32_t i = 0; i < filled; ++i) {
    const UtilityMode& mode = list.modes[i];
    const bool hasStandard = mode.id != kNoStandard;
    const VideoStreamMode answer = {
        mode.width, mode.height, mode.bitsPerPixel, hasStandard ? mode.id : 0u, mode.refresh, 0, 0, filled};
    // The answers follow the request's header without gaps, and each one carries the number that
    // was filled.
    if (!WriteCommand(address + sizeof(request) + i * sizeof(answer), answer)) return FALSE;
  }
  return TRUE;
}

BOOL SelectOutput(CPdev* pdev, const ModeList& list, uint32_t address) {
  VideoStreamOutputs request;
  if (!list.count || !ReadCommand(address, &request)) return FALSE;
  const UtilityMode* chosen = nullptr;
  // A standard goes before a size. The number for "no standard" is left out, as it would match the
  // first mode without one.
  for (uint32_t i = 0; i < list.count && !chosen; ++i)
    if (request.standard && list.modes[i].id == request.standard && request.standard != kNoStandard)
      chosen = &list.modes[i];
  // The first mode of the same size and depth is taken; the refresh rate isn't compared.
  for (uint32_t i = 0; i < list.count && !chosen; ++i) {
    const UtilityMode& mode = list.modes[i];
    if (mode.width == request.width && mode.height == request.height && mode.bitsPerPixel == request.bitsPerPixel)
      chosen = &mode;
  }
  // An unknown mode is reported in the status, so the command itself still succeeds if the block
  // can be written.
  request.status = chosen ? static_cast<uint32_t>(MirrorOutputSelect(pdev, *chosen)) : uint32_t{kOutputNoSuchMode};
  return WriteCommand(address, request);
}

BOOL ServeOutputs(CPdev* pdev, const VideoStreamBlock& block) {
  const auto* list = new ModeList(pdev);
  if (!list) return FALSE;
  const BOOL isDone = block.control == kStreamListOutputs ? ListOutputs(*list, block.parameters)
                                                          : SelectOutput(pdev, *list, block.parameters);
  delete list;
  return isDone;
}

}  // namespace

// The mirror and the presenter let go of the film before it is deleted.
CFilmStream::~CFilmStream() {
  if (film) VideoMirrorForget(pdev, film);
  MirrorPresenterRelease(presenter);
  delete film;
}

CFilmStream* VideoCmdCreateStream(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  CVideoPresenter* presenter = MirrorPresenterCreate(pdev);
  auto* stream = presenter ? new CFilmStream(pdev, presenter) : nullptr;
  // The presenter belongs to the stream only once that exists, so here it has to be given back.
  if (presenter && !stream) MirrorPresenterRelease(presenter);
  return stream;
}

BOOL VideoCmdLockDispatch(CFilmStream* stream, const VideoStreamBlock& block) {
  DevLockExpect(stream->pdev->adapter);
  // Without the control flag the block is a plain frame, and its control code isn't looked at.
  if (!(block.flags & kStreamControl)) return Show(stream, block, false);
  switch (block.control) {
    case kStreamPresent: return Show(stream, block, false);
    // Sets the presenter up again even if the description hasn't changed.
    case kStreamReconfigure: return Show(stream, block, true);
    case kStreamCapabilities: return AnswerCapabilities(block.parameters);
    case kStreamSelectOutput:
    case kStreamListOutputs: return ServeOutputs(stream->pdev, block);
    default: return FALSE;
  }
}
