/*
 * Runs the life of an OpenGL client on one head of a board, from its creation through changes of
 * the mode to its end. A client is entered in the list of its head, and is reached from there when
 * a device goes or gives up its resources. Losing a device only releases what the engine uses and
 * marks the client lost; attaching it again restores that. The end can come by a call, with the
 * device, or from the system when the process dies, and these paths meet in Close. The adapter
 * pointer of the client tells them whether that has been done, so it is cleared last.
 */
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/functions.h"
#include "driver/d3d/client/resources.h"
#include "driver/d3d/client/vertex_memory.h"
#include "driver/d3d/head_record.h"
#include "driver/display/flip_controller.h"
#include "driver/surface/process_memory.h"

namespace {

D3dHeadRecord* HeadRecordOf(const CClient* client) { return client->adapter->direct3d[client->head]; }
// Direct3D's programs are known by their DirectDraw objects.
DD_DIRECTDRAW_LOCAL* RecordKey(CClient* client) { return reinterpret_cast<DD_DIRECTDRAW_LOCAL*>(client); }

// ---- Events ---------------------------------------------------------------------------------------------------------
// The miniport signals one event of each kind: only the first program that wants it, and the last one that goes, are
// told.

void SetEvent(CClient* client, CClient::Event* event, uint32_t* count, const SizedRequest& request, uint32_t whose,
              BOOL on) {
  // Makes repeated calls harmless: a client is counted once at most, and one that never registered
  // takes nothing off the count.
  if (event->isRegistered == on) return;
  const uint32_t words[3] = {whose, static_cast<uint32_t>(on), event->user};
  // The miniport is asked just at the edges. With on and a count of 0, or off and a count of 1,
  // the request is sent; with on and a count of 2, the test is true at once and the count becomes
  // 3.
  const BOOL isDone = *count != (on ? 0u : 1u) || MiniportRequest(client->pdev->miniport, request, words, nullptr);
  // A refused registration leaves count and client as they were. A refused removal is still
  // carried out here, since the client goes anyway.
  if (on && !isDone) return;
  *count += on ? 1 : -1;
  event->isRegistered = on;
}

// The settings are asked for registration only. Removal always goes through, so that a setting
// changed in between can't leave an event registered.
void SetEvents(CClient* client, BOOL on) {
  BoardClients* board = client->adapter->clients;
  if (!on || SettingValue(client->pdev, Setting::VSyncEvent))
    SetEvent(client, &client->blankEvent, &board->heads[client->head].blankEvents, kRequestBlankEvent,
             HeadIndexToCode(client->head), on);
  if (!on || SettingValue(client->pdev, Setting::DMAWriteEvent))
    SetEvent(client, &client->writeEvent, &board->writeEvents, kRequestWriteEvent, 1, on);
}

// ---- Ends -----------------------------------------------------------------------------------------------------------

// What the engine draws with and on. Clients that come back find their shared resources again. Lost ones may have some,
// too, when they have tried to come back.
void ReleaseMemory(CClient* client, BOOL keepsPixels) {
  // The order matters: contexts are closed before the resources they draw on are deleted, and
  // pixels are backed up while those resources still exist. The contexts stay in their table,
  // closed.
  ClientLeavePairs(client);
  SetEvents(client, FALSE);
  for (const auto& [handle, context] : client->contexts) ClientContextClose(context);
  ClientMirrorStreamRelease(client);
  if (keepsPixels) {
    ClientLoseVertexMemory(client);
    ClientBackUpResources(client);
    ClientKeepSeenMemory(client);
  }
  ClientDeleteAll(&client->resources);
  client->isLost = TRUE;
}

// Everything but the object itself.
void Close(CClient* client) {
  CAdapter* adapter = client->adapter;
  DevLockExpect(adapter);
  CHwAccessGuard access(adapter);
  CFpuGuard fpu(&client->pdev->fpuArea);
  HeadClients* head = &adapter->clients->heads[client->head];
  // A client whose creation failed was never entered, and then the loop simply finds nothing.
  for (uint32_t i = 0; i < head->clients.Size(); ++i) {
    if (head->clients[i] != client) continue;
    head->clients.RemoveAt(i);
    break;
  }
  ReleaseMemory(client, FALSE);
  ClientMirrorStreamRelease(client);
  ClientDeleteAll(&client->contexts);
  ClientFreeVertexMemory(client);
  ClientForgetBackups(client);
  ClientFreeSeenMemory(client);
  if (client->aperture) ProcessMappingUnmap(&head->mappings, client->pdev, client->aperture, client->apertureProcess);
  if (client->record) D3dLocalRecordRemove(HeadRecordOf(client), RecordKey(client));
  client->record = nullptr;
  // Has to be the last step. ClientProcessCleanup reads this without the lock, and takes null as
  // leave to delete the object, so nothing here may touch the client afterwards.
  __atomic_store_n(&client->adapter, nullptr, __ATOMIC_RELEASE);
}

void ClientDelete(CClient* client) {
  // A process that is ending right now deletes the client itself, as soon as that is closed.
  const BOOL isOurs = !client->lifetime || EngDeleteDriverObj(client->lifetime, FALSE, FALSE);
  // Done in both cases. When the driver object couldn't be deleted, its callback is left to free
  // the memory once it sees the adapter cleared.
  Close(client);
  if (isOurs) delete client;
}

BOOL HasToBeFlipped(CClient* client) {
  for (const auto& [handle, resource] : client->resources)
    if (ClientHasToBeFlipped(resource)) return TRUE;
  return FALSE;
}

// FALSE: the screen has to show something else first.
BOOL CloseOffScreen(CClient* client, CAdapter* adapter, BOOL mayWait) {
  // Asked again under the lock, because another thread may have closed the client since the caller
  // read the pointer.
  const CDevLockGuard lock(adapter);
  if (!client->adapter) return TRUE;
  if (mayWait) {
    const CHwAccessGuard access(adapter);
    const CFpuGuard fpu(&client->pdev->fpuArea);
    if (HasToBeFlipped(client)) return FALSE;
  }
  Close(client);
  return TRUE;
}

// The process has ended, without a word.
BOOL DDICALL ClientProcessCleanup(DRIVEROBJ* lifetime) {
  auto* client = static_cast<CClient*>(lifetime->pvObj);
  if (!client) return FALSE;
  // Counts down to a look that no longer waits. With a start of 3, the looks at 3, 2 and 1 may be
  // put off by a pending flip, and the one at 0 closes regardless, so a dead process can't hang
  // here.
  for (uint32_t looksLeft = kLooksForFlips;; --looksLeft) {
    CAdapter* adapter = __atomic_load_n(&client->adapter, __ATOMIC_ACQUIRE);
    if (!adapter || CloseOffScreen(client, adapter, looksLeft != 0)) break;
    // The lock has been released by now, so others can go on while this one waits.
    FlipControllerPause();
  }
  delete client;
  return TRUE;
}

// ---- Beginnings -----------------------------------------------------------------------------------------------------

BOOL ClientInit(CClient* client, CPdev* pdev, const ClientCreate& request) {
  client->handle = NewClientNumber();
  client->adapter = pdev->adapter;
  client->head = pdev->headIndex;
  client->pdev = pdev;
  client->process = CurrentProcess();
  client->profile = request.process;
  client->blankEvent.user = request.blankEvent;
  client->writeEvent.user = request.writeEvent;
  client->lifetimeDevice = pdev->hdev;
  client->lifetime = EngCreateDriverObj(client, ClientProcessCleanup, pdev->hdev);
  // On failure the caller runs ClientDelete, which copes with a client that is only partly set up.
  // That is why nothing is undone here.
  if (!client->lifetime || !(client->record = D3dLocalRecordCreate(pdev, RecordKey(client)))) return FALSE;
  client->apertureProcess = reinterpret_cast<HANDLE>(request.aperture);
  // The process has one view, and gives it back as it was asked for.
  for (const CClient* other : HeadClientsOf(pdev)->clients)
    if (other->process == client->process) client->apertureProcess = other->apertureProcess;
  if (!ProcessMappingMap(&HeadClientsOf(pdev)->mappings, pdev, &client->aperture, client->apertureProcess))
    return FALSE;
  client->isLost = FALSE;
  SetEvents(client, TRUE);
  return TRUE;
}

// Its process has to find it by a device that lives.
BOOL ClientMoveDriverObj(CClient* client, CPdev* pdev) {
  if (client->lifetimeDevice == pdev->hdev) return TRUE;
  // Made before the old one is given up, so a failure leaves the client with a working one.
  DRIVEROBJ* lifetime = EngCreateDriverObj(client, ClientProcessCleanup, pdev->hdev);
  if (!lifetime) return FALSE;
  if (DRIVEROBJ* old = EngLockDriverObj(client->lifetime)) {
    // The callback of the old object does nothing when it finds null here. Without this, the
    // client could be deleted twice, once by each object.
    old->pvObj = nullptr;
    EngUnlockDriverObj(client->lifetime);
  }
  EngDeleteDriverObj(client->lifetime, FALSE, FALSE);
  client->lifetime = lifetime;
  client->lifetimeDevice = pdev->hdev;
  return TRUE;
}

}  // namespace

uint32_t NewClientNumber() {
  static constinit uint32_t last = 0;
  const uint32_t number = __atomic_add_fetch(&last, 1, __ATOMIC_RELAXED);
  // 0 is never handed out. After 0xFFFFFFFF the sum wraps to 0, and the second try gives 1.
  return number ? number : NewClientNumber();
}

uint32_t ClientEscCreateClient(const ClientCall& call, const ClientCreate& request, ClientCreateReply* reply) {
  auto* client = new CClient;
  if (!client) return kClientOutOfMemory;
  uint32_t status = kClientDone;
  if (!ClientInit(client, call.pdev, request)) status = kClientNotInitialised;
  else if (!HeadClientsOf(call.pdev)->clients.Append(client)) status = kClientNotEntered;
  // ClientDelete serves both failures, before and after the client was initialised.
  if (status) {
    ClientDelete(client);
    return status;
  }
  reply->client = client->handle;
  reply->clientHigh = 0;
  return kClientDone;
}

uint32_t ClientEscDestroyClient(const ClientCall& call, const ClientDestroy&, ClientReply*) {
  // Nothing has been changed at this point, so the caller can simply repeat the call. One that may
  // not wait has its client deleted at once.
  if (call.mayWait && HasToBeFlipped(call.client)) return kClientNotYet;
  ClientDelete(call.client);
  return kClientDone;
}

// After a change of the mode, on the device that shows the head now.
uint32_t ClientEscAttachClient(const ClientCall& call, const ClientAttach&, ClientReply*) {
  CClient* client = call.client;
  if (!ClientMoveDriverObj(client, call.pdev)) return kClientNotAttached;
  // The restoring below works on the client alone, so the new device has to be in place before it.
  client->pdev = call.pdev;
  ClientFreeCompletionPage(client);
  ClientFreeSeenMemory(client);
  // Also what it has taken over from another client since.
  if (!ClientRestoreResources(client)) return kClientNotAttached;
  // A client that was never lost still has its events. For the others ReleaseMemory took them
  // back.
  if (!client->isLost) return kClientDone;
  client->isLost = FALSE;
  SetEvents(client, TRUE);
  return kClientDone;
}

void ClientReleaseHeadResources(CPdev* pdev) {
  DevLockExpect(pdev->adapter);
  if (!pdev->adapter->clients) return;
  CFpuGuard fpu(&pdev->fpuArea);
  for (CClient* client : HeadClientsOf(pdev)->clients)
    if (client->pdev == pdev) ReleaseMemory(client, TRUE);
}

BOOL ClientsModuleInit(CPdev* pdev) {
  BoardClients*& clients = pdev->adapter->clients;
  // The board's devices share one object, so only the first device makes it.
  if (!clients) clients = new BoardClients;
  return clients != nullptr;
}

void ClientsModuleCleanup(CPdev* pdev) {
  BoardClients*& clients = pdev->adapter->clients;
  HeadClients* head = HeadClientsOf(pdev);
  // Clients outlive the device when the head has another one.
  CPdev* other = nullptr;
  if (!IsOnlyPdevOnHead(pdev))
    for (other = pdev->adapter->firstPdev; other->headIndex != pdev->headIndex;) other = other->next;
  // Goes backwards because ClientDelete takes the client out of this very list. Going forwards,
  // the one that moves into the gap would be passed over.
  for (uint32_t i = head->clients.Size(); i-- > 0;) {
    CClient* client = head->clients[i];
    if (client->pdev != pdev) continue;
    if (!other) {
      ClientDelete(client);
      continue;
    }
    CHwAccessGuard access(pdev->adapter);
    ReleaseMemory(client, TRUE);
    client->pdev = other;
  }
  // The lists belong to the whole board, and stay until its last device goes.
  if (!IsSolePdev(pdev)) return;
  delete clients;
  clients = nullptr;
}
