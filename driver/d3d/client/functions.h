// What clients ask for: one function for each request, found by the table in functions.cpp. Request and reply are the
// driver's own copies, and the reply arrives only with status 0.
#pragma once

#include "driver/d3d/client/client.h"

struct ClientCall {
  CPdev* pdev;      // whose escape it is
  CClient* client;  // null for the requests that name none
  BOOL mayWait;     // for a flip, without the device lock
};

// Each answers a ClientStatus, or that it has to wait for a flip: then it is called again, and others draw meanwhile.
inline constexpr uint32_t kClientNotYet = 0xFFFFFFFF;
uint32_t ClientEscQueryState(const ClientCall& call, const ClientQueryState& request, ClientStateReply* reply);
uint32_t ClientEscGetConfig(const ClientCall& call, const ClientGetConfig& request, ClientConfigReply* reply);
uint32_t ClientEscPresent(const ClientCall& call, const ClientPresent& request, ClientReply* reply);
uint32_t ClientEscCreateClient(const ClientCall& call, const ClientCreate& request, ClientCreateReply* reply);
uint32_t ClientEscDestroyClient(const ClientCall& call, const ClientDestroy& request, ClientReply* reply);
uint32_t ClientEscAttachClient(const ClientCall& call, const ClientAttach& request, ClientReply* reply);
uint32_t ClientEscCreateBuffer(const ClientCall& call, const ClientCreateBuffer& request,
                               ClientCreateBufferReply* reply);
uint32_t ClientEscDestroyBuffer(const ClientCall& call, const ClientDestroyBuffer& request, ClientReply* reply);
uint32_t ClientEscCreateContext(const ClientCall& call, const ClientCreateContext& request,
                                ClientCreateContextReply* reply);
uint32_t ClientEscDestroyContext(const ClientCall& call, const ClientDestroyContext& request, ClientReply* reply);
uint32_t ClientEscCreatePrimList(const ClientCall& call, const ClientCreateList& request, ClientCreateListReply* reply);
uint32_t ClientEscDestroyPrimList(const ClientCall& call, const ClientDestroyList& request, ClientReply* reply);
uint32_t ClientEscCreateStream(const ClientCall& call, const ClientCreateStream& request,
                               ClientCreateStreamReply* reply);
uint32_t ClientEscDestroyStream(const ClientCall& call, const ClientDestroyStream& request, ClientReply* reply);
uint32_t ClientEscUploadStream(const ClientCall& call, const ClientUploadStream& request, ClientReply* reply);
uint32_t ClientEscCreateResource(const ClientCall& call, const ClientCreateResource& request,
                                 ClientCreateResourceReply* reply);
uint32_t ClientEscDestroyResource(const ClientCall& call, const ClientDestroyResource& request, ClientReply* reply);
uint32_t ClientEscUpdateResource(const ClientCall& call, const ClientUpdateResource& request, ClientReply* reply);
uint32_t ClientEscResourceList(const ClientCall& call, const ClientResourceList& request, ClientReply* reply);
uint32_t ClientEscLockResource(const ClientCall& call, const ClientLockResource& request, ClientLockReply* reply);
uint32_t ClientEscUnlockResource(const ClientCall& call, const ClientUnlockResource& request, ClientReply* reply);
uint32_t ClientEscWaitResource(const ClientCall& call, const ClientWaitResource& request, ClientReply* reply);
uint32_t ClientEscQueryBusy(const ClientCall& call, const ClientQueryBusy& request, ClientBusyReply* reply);
uint32_t ClientEscCreateShader(const ClientCall& call, const ClientCreateShader& request, ClientReply* reply);
uint32_t ClientEscCopyPixels(const ClientCall& call, const ClientCopyPixels& request, ClientReply* reply);
uint32_t ClientEscSetStereoPair(const ClientCall& call, const ClientSetStereoPair& request, ClientReply* reply);
uint32_t ClientEscStopPair(const ClientCall& call, const ClientStopPair& request, ClientReply* reply);
uint32_t ClientEscQueryPair(const ClientCall& call, const ClientQueryPair& request, ClientPairReply* reply);
uint32_t ClientEscEventSource256(const ClientCall& call, const ClientEventSource256& request, ClientReply* reply);
uint32_t ClientEscReadPixels(const ClientCall& call, const ClientReadPixels& request, ClientReply* reply);
uint32_t ClientEscFlipResource(const ClientCall& call, const ClientFlipResource& request, ClientReply* reply);
uint32_t ClientEscExecute(const ClientCall& call, const ClientExecute& request, ClientReply* reply);
uint32_t ClientEscSwap(const ClientCall& call, const ClientSwap& request, ClientSwapReply* reply);
uint32_t ClientEscWaitIdle(const ClientCall& call, const ClientWaitIdle& request, ClientReply* reply);
uint32_t ClientEscSetContextWindow(const ClientCall& call, const ClientSetContextWindow& request, ClientReply* reply);
uint32_t ClientEscQueryResolveFrags(const ClientCall& call, const ClientQueryResolveFrags& request,
                                    ClientResolveFragsReply* reply);
uint32_t ClientEscSetMirror(const ClientCall& call, const ClientSetMirror& request, ClientReply* reply);
uint32_t ClientEscUpdateMirror(const ClientCall& call, const ClientUpdateMirror& request, ClientReply* reply);
uint32_t ClientEscQueryHead(const ClientCall& call, const ClientQueryHead& request, ClientHeadReply* reply);

// Escape 100000. Without a device lock.
uint32_t ClientEscapeDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output);
