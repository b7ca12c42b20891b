// Packets that an OpenGL program sends with one call.
#pragma once

#include "driver/d3d/client/client.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/command_reader.h"
#include "driver/ddvideo/aggregate.h"

struct ClientRun {
  CPdev* pdev;
  CClientContext* context;
  CommandReader reader;    // at the records of the current packet
  uint32_t hasDrawn = FALSE;  // and nobody waits for that yet
  const ClientResource* clipTarget = nullptr;  // whose clip `clip` is; null: none has been found yet
  WindowClip clip = {};

  CD3dRenderState* State() const { return context->current->state; }
};

// A copy of what lies in a program's memory, where it may change at any time.
class CKeptPackets {
 public:
  CKeptPackets(uint32_t address, uint32_t length) : words_(static_cast<uint8_t*>(DevAlloc(length ? length : 4))) {
    if (!words_ || KernelCopyFromUser(words_, reinterpret_cast<const void*>(address), length)) return;
    DevFree(words_);
    words_ = nullptr;
  }
  ~CKeptPackets() { DevFree(words_); }
  CKeptPackets(const CKeptPackets&) = delete;
  CKeptPackets& operator=(const CKeptPackets&) = delete;

  const uint8_t* Words() const { return words_; }  // null: it couldn't be read

 private:
  uint8_t* words_;
};

// A handler answers a ClientStatus; anything but 0 ends the call. Where its row in the table has a record size, the
// reader has `count` whole records. Other handlers check for themselves, and leave the reader behind their packet.
using PacketHandler = uint32_t (*)(ClientRun& run, uint32_t count);

uint32_t PacketDrawables(ClientRun& run, uint32_t count);
uint32_t PacketClears(ClientRun& run, uint32_t count);
uint32_t PacketVertices(ClientRun& run, uint32_t count);
uint32_t D3dSetClientStates(ClientRun& run, uint32_t count);
uint32_t D3dSetClientSamplerStates(ClientRun& run, uint32_t count);
uint32_t PacketRenderStates(ClientRun& run, uint32_t count);
uint32_t PacketStageStates(ClientRun& run, uint32_t count);
uint32_t PacketVertexInput(ClientRun& run, uint32_t count);
uint32_t PacketScissor(ClientRun& run, uint32_t count);
uint32_t PacketViewport(ClientRun& run, uint32_t count);
uint32_t PacketDepthRange(ClientRun& run, uint32_t count);
uint32_t PacketDepthScale(ClientRun& run, uint32_t count);
uint32_t PacketTransforms(ClientRun& run, uint32_t count);
uint32_t PacketLights(ClientRun& run, uint32_t count);
uint32_t PacketMaterials(ClientRun& run, uint32_t count);
uint32_t D3dSetClientColorMaterial(ClientRun& run, uint32_t count);
uint32_t D3dSetClientAmbient(ClientRun& run, uint32_t count);
uint32_t D3dSetClientBlendColor(ClientRun& run, uint32_t count);
uint32_t PacketClipPlanes(ClientRun& run, uint32_t count);
uint32_t PacketDeleteShader(ClientRun& run, uint32_t count);
uint32_t PacketSetShader(ClientRun& run, uint32_t count);
uint32_t PacketConstants(ClientRun& run, uint32_t count);
uint32_t PacketBindShader(ClientRun& run, uint32_t count);
// The whole program of pixels that are drawn without a shader, with its constants.
uint32_t D3dSetClientPixelConstants(ClientRun& run, uint32_t count);
uint32_t PacketCreatePixelShader(ClientRun& run, uint32_t count);
uint32_t PacketDeletePixelShader(ClientRun& run, uint32_t count);
uint32_t PacketStageConstants(ClientRun& run, uint32_t count);
uint32_t PacketBumpMatrix(ClientRun& run, uint32_t count);
uint32_t PacketColourKeys(ClientRun& run, uint32_t count);
uint32_t PacketSelectContext(ClientRun& run, uint32_t count);
uint32_t PacketStreams(ClientRun& run, uint32_t count);
uint32_t PacketUploadStream(ClientRun& run, uint32_t count);
uint32_t PacketIndexedDraws(ClientRun& run, uint32_t count);
uint32_t PacketRangeDraws(ClientRun& run, uint32_t count);
uint32_t PacketBufferRanges(ClientRun& run, uint32_t count);
uint32_t PacketOffsetRanges(ClientRun& run, uint32_t count);
uint32_t PacketLists(ClientRun& run, uint32_t count);
uint32_t PacketCopyPixels(ClientRun& run, uint32_t count);
uint32_t PacketUploads(ClientRun& run, uint32_t count);
uint32_t PacketFills(ClientRun& run, uint32_t count);

// A part of a resource as a part of the desktop, for those who only know that.
struct DesktopPart {
  const CSurface* surface;
  RECTL area;
};
inline DesktopPart OnDesktop(const CPdev* pdev, const ClientResource* resource, const RECTL& r) {
  if (resource->memory->special != kSpecialFront || !ClientsDrawOnPicture(pdev)) return {resource->surface, r};
  return {pdev->aggregate->primarySurface, {r.left / 2, r.top / 2, (r.right + 1) / 2, (r.bottom + 1) / 2}};
}

// From one surface into another, scaled and converted as it needs. FALSE: refused.
BOOL CopyBetweenSurfaces(CPdev* pdev, CSurface* to, CSurface* from, const RECTL& destination, const RECTL& source,
                         const RECTL* drawn = nullptr);
BOOL FillSurface(CPdev* pdev, CSurface* surface, const RECTL& rectangle, uint32_t value);
// Finds streams again that uploads have moved since the context drew last.
void FindRenamedStreams(CD3dRenderState* state);
// Ends the draws of a call: what was drawn reaches memory, and vertices that came with the call are forgotten.
void FinishClientDraws(ClientRun* run);
// Finds where draws go on the present target. FALSE: there is no such window. The clip must not be copied.
BOOL FindClip(ClientRun* run);
inline BOOL ClipToTarget(ClientRun& run, WindowClip* clip) {
  // Windows don't change while a call runs.
  if (run.clipTarget != run.context->target && !FindClip(&run)) return FALSE;
  *clip = run.clip;
  return TRUE;
}
// From now on the context draws on these surfaces. FALSE: there is no such target.
BOOL BindClientDrawable(ClientRun* run, const ClientDrawable& drawable);
