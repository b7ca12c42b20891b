// Programs that draw by the board's OpenGL client: what each has on a head. Under the device lock.
#pragma once

#include "driver/core/containers.h"
#include "driver/d3d/contexts.h"
#include "driver/draw2d/surface_save.h"
#include "driver/memory/process_mapping.h"
#include "driver/memory/seen_memory.h"
#include "platform/client.h"

class CClient;
class CClientBuffer;
class CClientStream;
class CKeyedHandleTable;
class CPrimList;
class CVideoPresenter;
struct HeadClients;
struct ResourceBackup;

// ---- Resources ------------------------------------------------------------------------------------------------------

// Surfaces that all programs of a head share: each draws for its windows where they lie.
enum SpecialSurface : uint32_t {
  kSpecialFront,
  kSpecialBack,
  kSpecialThird,
  kSpecialBoth,  // front and back buffer in one
  kSpecialDepth,
  kSpecialAllOnes,
  kSpecialFilm,
  kSpecialFilmBack,
  kSpecialSecondFilm,
  kSpecialSecondFilmBack,
  kSpecialSecondEye,
  kSpecialSecondEyeBack,
  kSpecialSecondEyeDepth,
  kSpecialSurfaces
};
inline constexpr uint32_t kNotSpecial = kSpecialSurfaces;

// Memory that may have several users. All but the first have surfaces of their own in it. It goes with the last user.
struct ClientMemory : DevObject {
  ClientMemory() = default;
  ~ClientMemory();
  ClientMemory(const ClientMemory&) = delete;
  ClientMemory& operator=(const ClientMemory&) = delete;

  CPdev* pdev = nullptr;
  CSurface* surface = nullptr;         // of textures the largest level of the first face
  CMipCubeTexture* texture = nullptr;  // owns the surface when there is one
  uint32_t special = kNotSpecial;
  uint32_t identity = 0;  // a number by which others ask for a share
  uint32_t creator = 0;   // handle of the client that had it first
  uint32_t uses = 0;
};

// A surface or texture, by the handle that its client chose.
struct ClientResource : DevObject {
  ClientResource(CClient* client, uint32_t handle) : client(client), handle(handle) {}
  // Takes it off the screen, and out of contexts that use it.
  ~ClientResource();
  ClientResource(const ClientResource&) = delete;
  ClientResource& operator=(const ClientResource&) = delete;

  // Whether presents, clears and copies take it.
  bool IsTarget() const { return description.kind < kResourceTexture; }

  CClient* const client;
  const uint32_t handle;
  ClientResourceDescription description;
  ClientMemory* memory = nullptr;
  ClientResource *previous = nullptr, *next = nullptr;  // in CClient::inSpecial
  CSurface* surface = nullptr;  // of textures the largest level of the first face
  CMipCubeTexture* texture = nullptr;
  CSurfaceView* view = nullptr;  // Direct3D's states name it by its own handle
  CSurface* locked = nullptr;    // the level that its program reaches now
  // Bits in a pixel of a linear buffer; 0: this is none. Its program finds the pixels one behind the other, but the
  // surface is an image of 32-bit texels, in rows of the driver's choice.
  uint32_t linearBits = 0;
};
// The programs of a head draw on the same memory, but each by surfaces of its own. With smooth edges the contents may
// lie in the larger companions: before a call its program's surfaces are told so, and after it the shared record.
void ClientTakeContents(CClient* client);
void ClientPassContents(CClient* client);
// The pixels of a linear buffer, as its program counts them: slices lie one below the other.
RECTL ClientBufferArea(const ClientResource* buffer);
// Null for levels and faces that aren't there.
CSurface* ClientLevelSurface(const ClientResource* resource, uint32_t level, uint32_t face);

// ---- Contexts -------------------------------------------------------------------------------------------------------

struct ClientDrawable { uint32_t target, depth; };  // handles of resources

// Where the engine stores how far a context's draws have come.
struct CompletionSlot {
  uint32_t* memory = nullptr;
  uint32_t userAddress = 0;
  uint32_t deviceAddress = 0;  // 0: there is none
};

struct CClientContext : DevObject {
  CClientContext(CClient* client, uint32_t handle) : client(client), handle(handle) {}
  ~CClientContext();
  CClientContext(const CClientContext&) = delete;
  CClientContext& operator=(const CClientContext&) = delete;

  CClient* const client;
  const uint32_t handle;
  // Null after a change of the mode, until the client makes the context anew.
  CD3dContext* contexts[2] = {};
  CD3dContext* current = nullptr;
  uint32_t keys[2] = {};  // by which packets choose one of them
  uint32_t window = 0;    // where it draws
  CompletionSlot slot;

  DevVector<ClientDrawable> drawables;  // a draw goes to each
  ClientResource* target = nullptr;     // null: nothing can be drawn
  CClientBuffer* vertexBuffer = nullptr;
  BOOL mayPresent = TRUE, mayDraw = TRUE;  // in this call
  uint32_t patternStart = 0;               // of lines, as the engine was told last
  uint32_t lastDraw = 0;                   // fence serial behind the last call that drew

  ClientVertexInput vertexInput = {{0, 0, 0, ~0u, ~0u, ~0u, ~0u}};
  uint32_t vertexBytes = 0;
};

// The context draws in this window from now on.
void ClientBindWindow(CPdev* pdev, CClientContext* context, uint32_t window);
// Both Direct3D contexts end.
void ClientContextClose(CClientContext* context);

// ---- Clients --------------------------------------------------------------------------------------------------------

template <class T>
using ClientTable = DevMap<uint32_t, T*>;  // by the handles that the client chooses

template <class T>
T* ClientFind(const ClientTable<T>& table, uint32_t handle) {
  T* const* found = table.Find(handle);
  return found ? *found : nullptr;
}
template <class T>
void ClientDeleteAll(ClientTable<T>* table) {
  while (table->Size()) {
    T* object = table->begin()[table->Size() - 1].value;
    table->Erase(table->begin()[table->Size() - 1].key);
    delete object;
  }
}

// Frames that the program sends to the second output.
struct CClientMirrorStream {
  CVideoPresenter* presenter = nullptr;  // null: it sends none
  uint32_t window = 0;
  uint32_t flags = 0;
  float aspect = 0, screenAspect = 0;
  // Of the last frame.
  BOOL isChanged = TRUE;
  RECTL area = {};
};
void ClientMirrorStreamRelease(CClient* client);
// To a mirror that has a presenter.
void ClientMirrorStreamUpdate(CClientMirrorStream* mirror, CSurface* film, RECTL area);
// The client's part in the head's pairs ends.
void ClientLeavePairs(CClient* client);
// Before a resource goes: frames go to the next program's.
void ClientForgetShown(const ClientResource* resource);
// Before memory goes that an eye sees.
void ClientEndPairsOn(const ClientMemory* memory);
// Where frames of this resource go when the program names no destination. Null: there is no pair.
ClientResource* ClientPairedResource(const HeadClients* head, const ClientResource* source);
// What programs draw on the head's film appears over the desktop. FALSE: the board can't show it, or shows another one.
BOOL ClientShowFilm(CPdev* pdev, CSurface* film);
// Before a resource goes: what its program has drawn there isn't seen any longer.
void ClientLeaveFilm(const ClientResource* resource);
// OpenGL's frames in stereo rest while applications flip the screen.
void ClientFeaturesSuspend(CPdev* pdev);
void ClientFeaturesResume(CPdev* pdev);

class CClient : public DevObject {
 public:
  CClient() = default;
  ~CClient() = default;  // has given back everything by then
  CClient(const CClient&) = delete;
  CClient& operator=(const CClient&) = delete;

  uint32_t handle = 0;
  CAdapter* adapter = nullptr;  // null: it has ended, and waits for its process to do the same
  uint32_t head = 0;
  CPdev* pdev = nullptr;
  D3dLocalRecord* record = nullptr;  // its surfaces and buffers, as Direct3D's contexts know them
  uint32_t process = 0;
  uint32_t profile = 0;  // whose settings count
  DRIVEROBJ* lifetime = nullptr;
  HDEV lifetimeDevice = nullptr;
  BOOL isLost = TRUE;  // after a change of the mode: it has to attach itself again

  // Where the process sees the video memory.
  uint32_t aperture = 0;
  HANDLE apertureProcess = nullptr;
  struct Event { uint32_t user; BOOL isRegistered; } blankEvent = {}, writeEvent = {};

  ClientTable<ClientResource> resources;
  struct { ClientResource *first = nullptr, *last = nullptr; } inSpecial;  // those in special memory
  ClientTable<ResourceBackup> backups;  // of resources that went with the mode
  DevVector<CSeenMemory*> seenMemory;   // where it had locked them; owned
  DevMap<uint32_t, SurfaceSaveSlot> savedPixels;  // that come back when the client asks for the resource again
  ClientTable<CClientContext> contexts;
  ClientTable<CClientBuffer> buffers;
  ClientTable<CClientStream> streams;
  ClientTable<CPrimList> lists;
  CClientMirrorStream mirror;
  uint32_t pairUses[2] = {};  // of EyePairKind
  CKeyedHandleTable* completionPage = nullptr;  // null until a context needs a slot
};

// Two surfaces that the outputs show in turns, one for each eye. Programs that draw in stereo count.
struct EyePair {
  uint32_t users = 0;
  BOOL isActive = FALSE;   // the board knows of it
  const CSurface* eyes[2] = {};  // of ClientMemory
  // The right eye's resource, by the number of its program: frames without a destination go to the first of them.
  struct Shown { CClient* client; uint32_t resource; };
  DevMap<uint32_t, Shown> shown;
};
enum EyePairKind : uint32_t { kPairOfDesktop, kPairOfFilms, kEyePairs };

struct HeadClients {
  EyePair pairs[kEyePairs];
  BOOL hasCompanions = FALSE;  // of special surfaces: the contents may lie there
  BOOL arePairsSuspended = FALSE;  // an application has the screen
  DevVector<CClient*> clients;  // owned
  CProcessMappingRegistry mappings;
  uint32_t blankEvents = 0;  // that are registered
  ClientMemory* special[kSpecialSurfaces] = {};  // null: nobody uses it
};
// Memory for what comes with a call. It is kept for the next ones.
class CKeptBlock {
 public:
  CKeptBlock() = default;
  ~CKeptBlock() { DevFree(memory_); }
  CKeptBlock(const CKeptBlock&) = delete;
  CKeptBlock& operator=(const CKeptBlock&) = delete;

  // Null when memory is refused. Valid until the next call.
  uint8_t* Get(uint32_t bytes) {
    if (bytes <= size_ && memory_) return memory_;
    DevFree(memory_);
    size_ = bytes < kLeast ? kLeast : bytes;
    return memory_ = static_cast<uint8_t*>(DevAlloc(size_));
  }

 private:
  static constexpr uint32_t kLeast = 16384;
  uint8_t* memory_ = nullptr;
  uint32_t size_ = 0;
};

struct BoardClients : DevObject {
  CKeptBlock packets;
  DevVector<RECTL> parts, windowParts;  // of the present that is under way
  HeadClients heads[kBoardHeads];
  uint32_t writeEvents = 0;
  uint32_t view = 0;  // which of the boards that draw together this one is
};
inline HeadClients* HeadClientsOf(const CPdev* pdev) { return &pdev->adapter->clients->heads[pdev->headIndex]; }

// A new number, different from all before, on whatever board.
uint32_t NewClientNumber();

// The mode changes: all that lies in video memory goes, and the clients are lost.
void ClientReleaseHeadResources(CPdev* pdev);

BOOL ClientsModuleInit(CPdev* pdev);
void ClientsModuleCleanup(CPdev* pdev);
