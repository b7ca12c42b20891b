/*
 * Takes the calls that OpenGL clients make to the driver, checks them and hands them to the
 * function with the number in the request's first word. ClientEscapeDispatch repeats Serve while
 * the answer is kClientNotYet; Serve checks sizes against a table built at compile time and
 * buffers the blocks; Run takes the locks, finds the client and calls the function from the table.
 * The status goes back in the first word of the output. A few simple questions are answered at the
 * end of the code.
 */
#include "driver/d3d/client/functions.h"

#include "driver/chip/registers.h"
#include "driver/core/requests.h"
#include "driver/core/settings.h"
#include "driver/core/shared_blocks.h"
#include "driver/d3d/client/windows.h"
#include "driver/display/flip_controller.h"
#include "driver/surface/process_memory.h"

namespace {

// What a function needs besides buffers of the right size.
enum Need : uint32_t {
  // The order counts: Check takes kKnownClient and whatever follows it as needing a client.
  kNothing,
  kDevice,           // that is enabled
  // The device may be disabled and the client lost. The functions that destroy things ask for no
  // more than this, so clients can still give them back then.
  kKnownClient,
  kClientAndDevice,
  kWorkingClient,    // of this device, and not lost
};

struct Row {
  uint32_t inputBytes, outputBytes;
  Need need;
  uint32_t (*serve)(const ClientCall& call, const void* request, void* reply);  // null: nobody serves it
};

// The highest number, not how many there are; the table has one row more, so that this number is a
// valid index.
constexpr uint32_t kFunctions = 39;
struct Table {
  Row rows[kFunctions + 1] = {};

  template <class Request, uint32_t (*serve)(const ClientCall&, const Request&, typename Request::Reply*)>
  constexpr void Add(Need need) {
    using Reply = typename Request::Reply;
    // Captures nothing, so it converts to the plain function pointer in Row. The sizes come from
    // the same types as the casts, which is why Serve has to compare them before the call.
    const auto serveBlocks = [](const ClientCall& call, const void* request, void* reply) {
      return serve(call, *static_cast<const Request*>(request), static_cast<Reply*>(reply));
    };
    rows[Request::kNumber] = {sizeof(Request), sizeof(Reply), need, serveBlocks};
  }
};

// Numbers that aren't added keep a null `serve`, by which Serve recognises them as unknown. A new
// function needs its line here, and a number used twice would silently replace the earlier row.
constexpr Table kTable = [] {
  Table t;
  t.Add<ClientQueryState, ClientEscQueryState>(kKnownClient);
  t.Add<ClientGetConfig, ClientEscGetConfig>(kNothing);
  t.Add<ClientPresent, ClientEscPresent>(kWorkingClient);
  t.Add<ClientCreate, ClientEscCreateClient>(kDevice);
  t.Add<ClientDestroy, ClientEscDestroyClient>(kKnownClient);
  t.Add<ClientAttach, ClientEscAttachClient>(kClientAndDevice);
  t.Add<ClientCreateBuffer, ClientEscCreateBuffer>(kWorkingClient);
  t.Add<ClientDestroyBuffer, ClientEscDestroyBuffer>(kKnownClient);
  t.Add<ClientCreateContext, ClientEscCreateContext>(kWorkingClient);
  t.Add<ClientDestroyContext, ClientEscDestroyContext>(kKnownClient);
  t.Add<ClientCreateList, ClientEscCreatePrimList>(kWorkingClient);
  t.Add<ClientDestroyList, ClientEscDestroyPrimList>(kKnownClient);
  t.Add<ClientCreateStream, ClientEscCreateStream>(kWorkingClient);
  t.Add<ClientDestroyStream, ClientEscDestroyStream>(kKnownClient);
  t.Add<ClientUploadStream, ClientEscUploadStream>(kWorkingClient);
  t.Add<ClientCreateResource, ClientEscCreateResource>(kWorkingClient);
  t.Add<ClientDestroyResource, ClientEscDestroyResource>(kKnownClient);
  t.Add<ClientUpdateResource, ClientEscUpdateResource>(kWorkingClient);
  t.Add<ClientResourceList, ClientEscResourceList>(kKnownClient);
  t.Add<ClientLockResource, ClientEscLockResource>(kWorkingClient);
  t.Add<ClientUnlockResource, ClientEscUnlockResource>(kWorkingClient);
  t.Add<ClientWaitResource, ClientEscWaitResource>(kWorkingClient);
  t.Add<ClientQueryBusy, ClientEscQueryBusy>(kWorkingClient);
  t.Add<ClientCreateShader, ClientEscCreateShader>(kKnownClient);
  t.Add<ClientCopyPixels, ClientEscCopyPixels>(kWorkingClient);
  t.Add<ClientSetStereoPair, ClientEscSetStereoPair>(kWorkingClient);
  t.Add<ClientStopPair, ClientEscStopPair>(kWorkingClient);
  t.Add<ClientQueryPair, ClientEscQueryPair>(kWorkingClient);
  t.Add<ClientEventSource256, ClientEscEventSource256>(kWorkingClient);
  t.Add<ClientReadPixels, ClientEscReadPixels>(kWorkingClient);
  t.Add<ClientFlipResource, ClientEscFlipResource>(kWorkingClient);
  t.Add<ClientExecute, ClientEscExecute>(kWorkingClient);
  t.Add<ClientSwap, ClientEscSwap>(kWorkingClient);
  t.Add<ClientWaitIdle, ClientEscWaitIdle>(kWorkingClient);
  t.Add<ClientSetContextWindow, ClientEscSetContextWindow>(kWorkingClient);
  t.Add<ClientQueryResolveFrags, ClientEscQueryResolveFrags>(kNothing);
  t.Add<ClientSetMirror, ClientEscSetMirror>(kKnownClient);
  t.Add<ClientUpdateMirror, ClientEscUpdateMirror>(kKnownClient);
  t.Add<ClientQueryHead, ClientEscQueryHead>(kNothing);
  return t;
}();

constexpr uint32_t kMostInput = sizeof(ClientPresent), kMostOutput = sizeof(ClientConfigReply);
// Serve keeps both blocks in arrays of these sizes on its stack. A larger request or reply type
// stops the build here instead of overrunning them.
static_assert([] {
  for (const Row& row : kTable.rows)
    if (row.inputBytes > kMostInput || row.outputBytes > kMostOutput) return false;
  return true;
}());

// Callers' blocks may lie anywhere.
uint32_t FirstWord(const void* block) {
  uint32_t word;
  __builtin_memcpy(&word, block, sizeof word);
  return word;
}

CClient* FindClient(const CPdev* pdev, uint32_t handle) {
  const uint32_t process = CurrentProcess();
  for (CClient* client : HeadClientsOf(pdev)->clients)
    if (client->handle == handle) return client->process == process ? client : nullptr;
  return nullptr;
}

uint32_t Check(const ClientCall& call, Need need) {
  if (need >= kKnownClient && !call.client) return kClientUnknown;
  if (need == kWorkingClient) {
    if (call.client->pdev != call.pdev) return kClientOfOtherDevice;
    if (call.client->isLost) return kClientLost;
  }
  // Reached by kKnownClient as well, which passes on a disabled device.
  return need != kNothing && need != kKnownClient && !call.pdev->enabled ? kClientDisabled : kClientDone;
}

uint32_t Run(CPdev* pdev, const Row& row, const void* request, void* reply, BOOL mayWait) {
  // Locked before the client is looked up, so that the pointer stays good until the function has
  // returned. Hardware access and the floating-point area are taken after the check, and the
  // guards let go in reverse order.
  CDevLockGuard lock(pdev);
  const ClientCall call = {pdev, FindClient(pdev, static_cast<const ClientRequest*>(request)->client), mayWait};
  if (const uint32_t status = Check(call, row.need)) [[unlikely]] return status;
  CHwAccessGuard access(pdev->adapter);
  CFpuGuard fpu(&pdev->fpuArea);
  const BOOL sharesContents = row.need == kWorkingClient && HeadClientsOf(pdev)->hasCompanions;
  // Check has ensured a client for kWorkingClient, so no test for null is needed. The contents are
  // passed back below even if the function fails.
  if (sharesContents) [[unlikely]] ClientTakeContents(call.client);
  // In stereo they draw for each eye themselves. What the others show is for both.
  const bool drawsInStereo =
      pdev->transform.flags & kTransformCopy && call.client && call.client->pairUses[kPairOfDesktop];
  // Turned off just for the length of the call, and on again whatever the status is.
  if (drawsInStereo) [[unlikely]] pdev->transform.copiesEnabled = FALSE;
  const uint32_t status = row.serve(call, request, reply);
  if (drawsInStereo) [[unlikely]] pdev->transform.copiesEnabled = TRUE;
  if (sharesContents) [[unlikely]] ClientPassContents(call.client);
  return status;
}

// The configuration tells of all boards: none of their devices may end meanwhile.
uint32_t RunBesideOthers(CPdev* pdev, const Row& row, const void* request, void* reply, BOOL mayWait) {
  // Taken before the device's lock inside Run and held until after that is released. NumberBoards
  // walks the list of all devices meanwhile.
  const CWindowsGuard devices;
  return Run(pdev, row, request, reply, mayWait);
}

uint32_t Serve(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output, BOOL mayWait) {
  if (!pdev) return kClientNoDevice;
  if (!input) return kClientNoInput;
  // The size is checked before the first word is read, as that needs four bytes.
  if (inputBytes < 4 || inputBytes > 0x7FFFFFFF) return kClientWrongInputSize;
  const uint32_t function = FirstWord(input);
  if (function > kFunctions || !kTable.rows[function].serve) return kClientUnknownFunction;
  const Row& row = kTable.rows[function];
  if (inputBytes != row.inputBytes) return kClientWrongInputSize;
  if (!output) return kClientNoOutput;
  if (outputBytes != row.outputBytes) return kClientWrongOutputSize;

  // What a reply doesn't say stays as it was.
  alignas(8) uint8_t copy[kMostInput], reply[kMostOutput];
  const void* request = input;  // the graphics engine's own copy
  // Aligned input is used where it lies. Otherwise it is copied, because the functions read it
  // through a typed reference.
  if (reinterpret_cast<uintptr_t>(input) % 4) {
    MemCopyBytes(copy, input, inputBytes);
    request = copy;
  }
  const bool hasMore = outputBytes > sizeof(ClientReply);  // than the status
  if (hasMore) MemCopyBytes(reply, output, outputBytes);
  const auto run = function == ClientGetConfig::kNumber ? RunBesideOthers : Run;
  const uint32_t status = run(pdev, row, request, reply, mayWait);
  // After a failure the caller's block keeps its old contents, apart from the status that
  // ClientEscapeDispatch writes at its start.
  if (hasMore && !status) MemCopyBytes(output, reply, outputBytes);
  return status;
}

}  // namespace

uint32_t ClientEscapeDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output) {
  uint32_t status, looksLeft = kLooksForFlips;
  // Run gives up its lock between two tries, so others can get on during the pause. When no looks
  // are left `mayWait` is false, and a function must then answer something other than
  // kClientNotYet, or the loop wouldn't end.
  while ((status = Serve(pdev, inputBytes, input, outputBytes, output, looksLeft != 0)) == kClientNotYet) {
    if (looksLeft) --looksLeft;
    FlipControllerPause();
  }
  // The bound on the status keeps out kClientNoInput, where the input is null and its first word
  // can't be read.
  if (status > kClientNoInput && inputBytes >= 4 && FirstWord(input) == ClientQueryHead::kNumber)
    status = kClientNotListed;  // whatever it was
  // Answers 1 even for a failed request, since the status itself could be delivered. The other
  // answers below are for callers without room for it.
  if (output && outputBytes >= sizeof status) {
    __builtin_memcpy(output, &status, sizeof status);
    return 1;
  }
  return !status ? 1 : status == kClientUnknownFunction ? 0 : 0xFFFFFFFF;
}

// ---- Questions ------------------------------------------------------------------------------------------------------

uint32_t ClientEscQueryState(const ClientCall& call, const ClientQueryState&, ClientStateReply* reply) {
  // Needs just a known client, so a client that is lost or whose device is disabled can still ask.
  reply->deviceEnabled = call.pdev->enabled;
  reply->lost = call.client->isLost;
  return kClientDone;
}

uint32_t ClientEscEventSource256(const ClientCall& call, const ClientEventSource256&, ClientReply*) {
  // The seven words not given here are 0.
  const uint32_t words[9] = {256, HeadIndexToCode(call.pdev->headIndex)};
  return MiniportRequest(call.pdev->miniport, kRequestEventSource, words, nullptr) ? kClientDone
                                                                                   : kClientSource256Refused;
}

uint32_t ClientEscWaitIdle(const ClientCall& call, const ClientWaitIdle&, ClientReply*) {
  EngineDrainWait(call.pdev->adapter);
  return kClientDone;
}

uint32_t ClientEscQueryResolveFrags(const ClientCall& call, const ClientQueryResolveFrags&,
                                    ClientResolveFragsReply* reply) {
  // Only the value 1 counts as on; other nonzero values are reported as off.
  reply->isOn = SettingValue(call.pdev, Setting::ResolveAlphaBlendedFrags) == 1;
  return kClientDone;
}

uint32_t ClientEscQueryHead(const ClientCall& call, const ClientQueryHead&, ClientHeadReply* reply) {
  // The view is what NumberBoards stored last; it isn't worked out anew here.
  reply->view = call.pdev->adapter->clients->view;
  reply->head = call.pdev->headIndex;
  return kClientDone;
}
