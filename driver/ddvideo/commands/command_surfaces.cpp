/*
 * Runs the command protocol that an application speaks through a surface's memory. Creation
 * attaches a CVideoCommands to the surface, and that object remembers which function is open. An
 * unlock reads the header and runs its verb, which may open a function. After that, a lock can
 * carry out a stream command, and a blit runs a processing or presenting command. The header lies
 * in the application's memory, so it is worked on as a copy and written back where an answer is
 * due.
 */
#include "driver/ddvideo/commands/command_surfaces.h"

#include "driver/core/device_lock.h"
#include "driver/ddvideo/commands/component_blits.h"
#include "driver/ddvideo/commands/film_stream.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/surface/process_memory.h"
#include "platform/board.h"

namespace {

// What a surface keeps of the function that it has opened.
class CVideoCommands final : public OwnedObject {
 public:
  CVideoCommands() = default;
  ~CVideoCommands() override { Close(); }
  CVideoCommands(const CVideoCommands&) = delete;
  CVideoCommands& operator=(const CVideoCommands&) = delete;

  // May be called repeatedly: the pointers are cleared after deletion, and deleting null does
  // nothing. Both opening another function and destroying the object rely on this.
  void Close() {
    delete marker;
    delete stream;
    marker = nullptr;
    stream = nullptr;
    function = kVideoCmdNone;
  }

  uint32_t function = kVideoCmdNone;
  CSurface* marker = nullptr;     // function 4
  CFilmStream* stream = nullptr;  // function 8
};

// Nobody else has owned objects with such surfaces.
CVideoCommands* CommandsOf(const CSurface* surface) {
  // The cast holds because DdCmdSurfaceCreate puts a CVideoCommands into slot 0 before it attaches
  // the surface. Call this for command surfaces only.
  return static_cast<CVideoCommands*>(surface->ownedObjects.pairs[0].object);
}

void* HeaderOf(const DD_SURFACE_LOCAL& local) { return reinterpret_cast<void*>(local.lpGbl->fpVidMem); }

// Two of the functions exist only on boards with the matching feature bit. Without it their GUIDs
// are answered like unknown ones.
uint32_t DdCmdSurfaceIdentify(const CPdev* pdev, const GUID& guid) {
  const uint32_t features = pdev->shared->boardFeatures;
  if (guid == kVideoCmdProcessing) return kVideoCmdFunctionProcessing;
  if (guid == kVideoCmdStream && features & kFeatureMirror) return kVideoCmdFunctionStream;
  if (guid == kVideoCmdPresenting && features & kFeatureCommandSurface9) return kVideoCmdFunctionPresenting;
  return kVideoCmdNone;
}

void DdCmdSurfaceOpen(CPdev* pdev, CVideoCommands* commands, VideoCmdHeader* header) {
  // Opening replaces whatever was open, even when the new function turns out to be unknown or its
  // stream can't be made. payloadSize then stays 0.
  commands->Close();
  header->command = 0;
  header->payloadSize = 0;
  header->status = kVideoCmdDone;
  commands->function = header->code;
  switch (header->code) {
    case kVideoCmdFunctionProcessing:
      header->payloadSize = sizeof(VideoProcessBlock);
      break;
    case kVideoCmdFunctionPresenting:
      header->payloadSize = sizeof(VideoPresentBlock);
      break;
    case kVideoCmdFunctionStream:
      commands->stream = VideoCmdCreateStream(pdev);
      if (commands->stream) header->payloadSize = sizeof(VideoStreamBlock);
      else header->status = kVideoCmdNoStream;
      break;
    default:
      header->status = kVideoCmdUnknownFunction;
  }
}

void RunVerb(CPdev* pdev, CVideoCommands* commands, VideoCmdHeader* header) {
  switch (header->verb) {
    case kVideoCmdReport: {
      // For these two functions the status is left as it stands in the header, so a report doesn't
      // cover up the result of an earlier command.
      const bool keepsStatus =
          commands->function == kVideoCmdFunctionProcessing || commands->function == kVideoCmdFunctionPresenting;
      if (!keepsStatus) header->status = kVideoCmdDone;
      break;
    }
    case kVideoCmdOpen:
      header->code = DdCmdSurfaceIdentify(pdev, header->function);
      DdCmdSurfaceOpen(pdev, commands, header);
      break;
    case kVideoCmdNothing:
      break;
    case kVideoCmdLookUp:
      // Only asks whether the function exists. Unlike opening, it leaves the current function and
      // its stream alone.
      header->code = DdCmdSurfaceIdentify(pdev, header->function);
      header->status = header->code ? kVideoCmdDone : kVideoCmdUnknownFunction;
      break;
    default:
      header->status = kVideoCmdUnknownVerb;
  }
  // The verb is used up, so another unlock without a new one reports instead of running it again.
  header->verb = kVideoCmdReport;
}

}  // namespace

BOOL DdCmdSurfaceCreate(CPdev* pdev, DD_SURFACE_LOCAL* local) {
  DevLockExpect(pdev->adapter);
  DD_SURFACE_GLOBAL* global = local->lpGbl;
  if (!global->wWidth || !global->wHeight || global->wWidth > kLargestSide || global->wHeight > kLargestSide)
    return FALSE;
  CSurfaceRequest request;
  request.flags = kSurfaceSystem | kSurfaceClientMemory;
  request.format = FindFormatById(pdev->adapter->formats, Format::CommandChannel);
  request.clientAddress = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(local));
  request.width = global->wWidth;
  request.height = global->wHeight;
  CSurface* surface = SurfaceCreate(pdev, &request);
  auto* commands = surface ? new CVideoCommands : nullptr;
  // Covers both failures: without a surface no commands are made, and deleting the null surface
  // does nothing.
  if (!commands) {
    delete surface;
    return FALSE;
  }
  surface->ownedObjects.pairs[0] = {commands, TRUE};
  const uint32_t size = surface->request.size;
  global->fpVidMem = DDHAL_PLEASEALLOC_USERMEM;
  // Even a tiny surface gets room for a whole header, as unlock and lock copy one in full whatever
  // the width and height.
  global->dwUserMemSize = (size < sizeof(VideoCmdHeader) ? sizeof(VideoCmdHeader) : size) + kGuardBytes;
  global->lPitch = static_cast<LONG>(SurfaceGetPitch(surface));
  DdSurfaceAttachLocal(local, surface);
  return TRUE;
}

void DdCmdSurfaceUnlock(CPdev* pdev, const DD_SURFACE_LOCAL& local) {
  DevLockExpect(pdev->adapter);
  // The verb runs on this copy, so a change that the application makes meanwhile can't alter it
  // halfway. If the memory can't be read, nothing runs.
  VideoCmdHeader header;
  if (!KernelCopyFromUser(&header, HeaderOf(local), sizeof(header))) return;
  RunVerb(pdev, CommandsOf(DdSurfaceOf(&local)), &header);
  KernelCopyToUser(HeaderOf(local), &header, sizeof(header));
}

void DdCmdSurfaceLock(CPdev* pdev, DD_LOCKDATA* data) {
  DevLockExpect(pdev->adapter);
  const DD_SURFACE_LOCAL& local = *data->lpDDSurface;
  // The plain answer is set first. It stands if no stream is open, if the header or block can't be
  // read, or if the dispatch returns false.
  data->lpSurfData = HeaderOf(local);
  data->ddRVal = DD_OK;
  VideoCmdHeader header;
  VideoStreamBlock block;
  CFilmStream* stream = CommandsOf(DdSurfaceOf(&local))->stream;
  if (!stream || !KernelCopyFromUser(&header, HeaderOf(local), sizeof(header)) ||
      !ReadCommand(header.command, &block) || !VideoCmdLockDispatch(stream, block))
    return;
  header.status = kVideoCmdDone;
  KernelCopyToUser(HeaderOf(local), &header, sizeof(header));
  // A command that was carried out refuses the lock itself. Its result is in the header's status,
  // not in the return value.
  data->lpSurfData = nullptr;
  data->ddRVal = DDERR_WASSTILLDRAWING;
}

HRESULT DdCmdSurfaceBlt(CPdev* pdev, const DD_BLTDATA& data) {
  DevLockExpect(pdev->adapter);
  const CSurface* source = DdSurfaceOf(data.lpDDSrcSurface);
  // When both sides are command surfaces, the source's command is the one that runs.
  const DD_SURFACE_LOCAL& local = source && IsCommandSurface(source) ? *data.lpDDSrcSurface : *data.lpDDDestSurface;
  CVideoCommands* commands = CommandsOf(DdSurfaceOf(&local));
  const bool isKnown =
      commands->function == kVideoCmdFunctionProcessing || commands->function == kVideoCmdFunctionPresenting;
  // Blits with no function open, or with a stream, do nothing and count as done.
  if (!isKnown) return DD_OK;
  VideoCmdHeader header;
  if (!KernelCopyFromUser(&header, HeaderOf(local), sizeof(header))) return E_INVALIDARG;
  return commands->function == kVideoCmdFunctionProcessing
             ? VideoCmdBltDispatch(pdev, data, header.command, &commands->marker)
             : GreyCommandRun(pdev, data, header.command);
}
