// Programs that draw by the board's OpenGL client: what each has on a head. Under the device lock.
#pragma once

#include "driver/core/containers.h"
#include "driver/d3d/contexts.h"
#include "driver/d3d/head_record.h"
#include "platform/client.h"

class CClient;
class CClientBuffer;
class CClientStream;
class CCompletionPage;
class CPrimList;
struct CClientContext;

// ---- Resources -----------------------------------------------------------------------------------------------------------

// ClientResource::flags
enum ClientRecordFlags : uint32_t {
  kRecordOnPair64 = 0x2000,    // shown by a pair of surfaces, in stereo
  kRecordOnPair128 = 0x4000,
  kRecordInStereo = 0x10000,
};

// A surface or texture, by the handle that its client chose.
struct ClientResource : DevObject {
  uint32_t handle = 0;
  CClient* client = nullptr;
  ClientResourceDescription description;
  CSurface* surface = nullptr;          // the largest level of the first face
  CMipCubeTexture* texture = nullptr;   // owns the surface when there is one
  CSurfaceView* view = nullptr;         // its own handle is what Direct3D's states name
  uint32_t flags = 0;
  uint32_t identity = 0;                // of its memory: what others name to share it
  uint32_t specialSlots = 0;            // a bit for each of the head's shared surfaces that this one shows
  BOOL isLocked = FALSE;

  bool IsTarget() const { return description.kind < kResourceTexture; }
};
// Null for levels and faces that aren't there.
CSurface* ClientLevelSurface(const ClientResource* resource, uint32_t level, uint32_t face);

// ---- Contexts ------------------------------------------------------------------------------------------------------------

struct ClientDrawable { uint32_t target, depth; };  // handles of resources

// Where the engine stores how far a context's draws have come.
struct CompletionSlot { uint32_t address = 0, userAddress = 0, deviceAddress = 0; };

struct CClientContext : DevObject {
  explicit CClientContext(CClient* client) : client(client) {}
  ~CClientContext();
  CClientContext(const CClientContext&) = delete;
  CClientContext& operator=(const CClientContext&) = delete;

  CClient* const client;
  uint32_t handle = 0;
  CD3dContext* contexts[2] = {};  // null after a change of the mode, until the client makes it anew
  CD3dContext* current = nullptr;
  uint32_t keys[2] = {};          // by which packets choose one of them
  uint32_t window = 0;            // where it draws
  CompletionSlot slot;            // deviceAddress 0: nobody is told

  DevVector<ClientDrawable> drawables;  // a draw goes to each
  ClientResource* target = nullptr;     // null: nothing can be drawn
  CClientBuffer* vertexBuffer = nullptr;
  CClientBuffer* indexBuffer = nullptr;
  uint32_t stride = 0;
  BOOL mayPresent = TRUE, mayDraw = TRUE;  // in this call
  uint32_t lastDraw = 0;                   // fence serial behind the last call that drew

  ClientVertexInput vertexInput = {{0, 0, 0, ~0u, ~0u, ~0u, ~0u}};
  uint32_t vertexBytes = 0;
};

// The context draws in this window from now on.
void ClientBindWindow(CPdev* pdev, CClientContext* context, uint32_t window);

// ---- Clients -------------------------------------------------------------------------------------------------------------

template <class T>
using ClientTable = DevMap<uint32_t, T*>;  // by the handles that the client chooses

template <class T>
T* ClientFind(const ClientTable<T>& table, uint32_t handle) {
  T* const* found = table.Find(handle);
  return found ? *found : nullptr;
}

class CClient : public DevObject {
 public:
  CClient() = default;
  ~CClient();
  CClient(const CClient&) = delete;
  CClient& operator=(const CClient&) = delete;

  CPdev* pdev = nullptr;
  D3dLocalRecord* record = nullptr;  // its surfaces and buffers, as Direct3D's contexts know them
  uint32_t process = 0;              // who has called
  uint32_t profile = 0;              // whose settings count
  DRIVEROBJ* lifetime = nullptr;
  BOOL isLost = TRUE;

  ClientTable<ClientResource> resources;
  ClientTable<CClientContext> contexts;
  ClientTable<CClientBuffer> buffers;
  ClientTable<CClientStream> streams;
  ClientTable<CPrimList> lists;
  CCompletionPage* completionPage = nullptr;  // null until a context needs a slot
};
