// Where OpenGL programs draw, and with which states.
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/client/windows.h"
#include "driver/d3d/commands.h"

namespace {

// One that the client lends, or one of ours.
BOOL GetSlot(CClientContext* context, uint32_t lent) {
  // A lent slot is known by its device address alone, so it has no user address to hand back.
  // ClientEscCreateContext has asked ClientLends about its 4 bytes before this is reached.
  if (lent) {
    context->slot = {nullptr, 0, lent};
    return TRUE;
  }
  // One page serves the contexts of a client, and is made when the first of them needs a slot of
  // its own. If that fails the pointer stays null, and the next request tries again.
  CKeyedHandleTable*& page = context->client->completionPage;
  if (!page) page = CKeyedHandleTable::KeyedPagesAlloc(context->client);
  return page && page->KeyedSlotAlloc(context, &context->slot);
}

// Direct3D's contexts take the surfaces of both resources. Those that were there go last: when something is refused,
// they go on.
BOOL Open(CPdev* pdev, CClientContext* context, const ClientCreateContext& request, CSurface* target, CSurface* depth) {
  CClient* client = context->client;
  const ContextRequest wish = {client->record, target, depth, client->profile, kInterface8, kClientOpenGl};
  // Both are made from the same wish, on the same surfaces, before anything of the old pair is
  // touched.
  CD3dContext* opened[] = {D3dContextCreate(pdev, wish), D3dContextCreate(pdev, wish)};
  // The slot has to be asked for last. When either context is missing the test ends before
  // GetSlot, and context->slot keeps what it had.
  if (!opened[0] || !opened[1] || !GetSlot(context, request.slotDeviceAddress)) {
    for (const CD3dContext* each : opened)
      if (each) D3dContextTableDestroy(each->handle);
    return FALSE;
  }
  // Nothing is refused from here on, so the old pair can go. This must come before the new pair is
  // stored, or it would destroy that one instead.
  ClientContextClose(context);
  for (uint32_t i : {0, 1}) {
    context->contexts[i] = opened[i];
    context->keys[i] = request.keys[i];
  }
  context->current = opened[0];
  context->vertexInput = {{0, 0, 0, ~0u, ~0u, ~0u, ~0u}};
  context->vertexBytes = 0;
  // Comes after the pair is stored, because it sets the viewport of the contexts it finds there.
  ClientBindWindow(pdev, context, request.window);
  return TRUE;
}

}  // namespace

// The slot is given back under the same key it was taken with, the address of this object, so that
// has to happen before the address can be used again.
CClientContext::~CClientContext() {
  ClientContextClose(this);
  if (client->completionPage) client->completionPage->KeyedSlotFree(this);
}

// Leaves the object itself in the client's table, with its handle and slot, but without anything
// to draw with. A null `current` is the mark of that: calls that need to draw answer
// kClientContextIsClosed until the context is created again. Closing twice does no harm, as the
// pointers are cleared.
void ClientContextClose(CClientContext* context) {
  for (CD3dContext*& each : context->contexts) {
    if (each) D3dContextTableDestroy(each->handle);
    each = nullptr;
  }
  context->current = nullptr;
  context->target = nullptr;
  context->vertexBuffer = nullptr;
}

// The window number is kept even when the registry has no record of it, and the viewports then
// stay as they are. Otherwise edges become a corner and a size: a drawable of 10, 20, 110, 70
// gives 10, 20, 100, 50.
void ClientBindWindow(CPdev* pdev, CClientContext* context, uint32_t window) {
  context->window = window;
  const CWindowRecord* record = WindowRegistryOf(pdev)->WindowRecordLookup(window);
  if (!record) return;
  const RECTL& area = record->drawable;
  const ContextRect rect = {area.left, area.top, area.right - area.left, area.bottom - area.top};
  for (CD3dContext* each : context->contexts)
    if (each) CtxSetViewportRect(each->state, rect);
}

uint32_t ClientEscCreateContext(const ClientCall& call, const ClientCreateContext& request,
                                ClientCreateContextReply* reply) {
  CClient* client = call.client;
  const ClientResource* target = ClientFind(client->resources, request.target);
  const ClientResource* depth = ClientFind(client->resources, request.depth);
  const uint32_t lent = request.slotDeviceAddress;
  // Both surfaces are required, the depth one too, and a lent slot must be the client's own.
  if (!target || !depth || (lent && !ClientLends(client, lent, 4))) return kClientContextRefused;
  CClientContext* context = ClientFind(client->contexts, request.context);
  // A known handle is opened anew in place. The difference matters on failure: a new context is
  // taken out of the table and deleted, while an old one stays there with what it had.
  const bool isNew = !context;
  if (isNew) {
    context = request.context ? new CClientContext(client, request.context) : nullptr;
    if (!context) return kClientContextRefused;
    if (!client->contexts.Set(request.context, context)) {
      delete context;
      return kClientContextRefused;
    }
  }
  if (!Open(call.pdev, context, request, target->surface, depth->surface)) {
    if (isNew) {
      client->contexts.Erase(request.context);
      delete context;
    }
    return kClientContextRefused;
  }
  reply->context = context->handle;
  // Whoever lent the slot knows its addresses already, so those fields of the reply are left
  // alone.
  if (!lent) {
    reply->slot = context->slot.userAddress;
    reply->slotDeviceAddress = context->slot.deviceAddress;
  }
  return kClientDone;
}

uint32_t ClientEscDestroyContext(const ClientCall& call, const ClientDestroyContext& request, ClientReply*) {
  if (!request.context) return kClientContextZero;
  CClientContext* context = ClientFind(call.client->contexts, request.context);
  if (!context) return kClientUnknownContext;
  // Out of the table first, so that it never holds a deleted context. The destructor then closes
  // it and frees its slot.
  call.client->contexts.Erase(request.context);
  delete context;
  return kClientDone;
}

uint32_t ClientEscSetContextWindow(const ClientCall& call, const ClientSetContextWindow& request, ClientReply*) {
  if (!request.context) return kClientContextZero;
  CClientContext* context = ClientFind(call.client->contexts, request.context);
  if (!context) return kClientUnknownContext;
  ClientBindWindow(call.pdev, context, request.window);
  return kClientDone;
}

// The record of Direct3D's command, with its tokens behind it.
uint32_t ClientEscCreateShader(const ClientCall& call, const ClientCreateShader& request, ClientReply*) {
  if (!request.context) return kClientContextZero;
  CClientContext* context = ClientFind(call.client->contexts, request.context);
  if (!context) return kClientUnknownContext;
  if (!context->current) return kClientContextIsClosed;
  D3DHAL_DP2CREATEVERTEXSHADER record;
  const auto* from = reinterpret_cast<const uint8_t*>(request.address);
  if (!KernelCopyFromUser(&record, from, sizeof record)) return kClientShaderRefused;
  // Summed in 64 bits, so that huge sizes can't wrap. Two sizes of 0x80000000 would add up to 0 in
  // 32 bits and leave just the 12 bytes of the record, which would pass the limit below.
  const uint64_t bytes = sizeof record + uint64_t{record.dwDeclSize} + record.dwCodeSize;
  constexpr uint32_t kMost = 1 << 20;
  if (bytes > kMost) return kClientShaderRefused;
  auto* copy = static_cast<uint8_t*>(DevAlloc(static_cast<uint32_t>(bytes)));
  HRESULT answer = E_OUTOFMEMORY;
  if (copy && KernelCopyFromUser(copy, from, static_cast<uint32_t>(bytes))) {
    // The program may have changed its memory between the two copies. The command must see the
    // sizes that `bytes` was computed from, or it could read past the end of the copy.
    __builtin_memcpy(copy, &record, sizeof record);  // that the sizes were checked of
    Dp2ParseState run(context->current, nullptr);
    run.reader = CommandReader(copy, static_cast<uint32_t>(bytes));
    answer = CmdCreateVertexShader(run, 1);
  }
  DevFree(copy);
  // An answer other than 0 counts as refused, and so does a copy that failed, as E_OUTOFMEMORY is
  // still in place then.
  return answer ? kClientShaderRefused : kClientDone;
}
