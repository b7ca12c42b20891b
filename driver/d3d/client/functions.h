// What clients ask for: one overload for each request, found by the table in functions.cpp. Request and reply are the
// driver's own copies, and the reply arrives only with status 0.
#pragma once

#include "driver/d3d/client/client.h"

struct ClientCall {
  CPdev* pdev;      // whose escape it is
  CClient* client;  // null for the requests that name none
};

// Each answers a ClientStatus.
template <class Request>
using ClientServeFunction = uint32_t (*)(const ClientCall& call, const Request& request, typename Request::Reply* reply);

uint32_t ClientServe(const ClientCall& call, const ClientPresent& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientCreateBuffer& request, ClientCreateBufferReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientDestroyBuffer& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientCreateList& request, ClientCreateListReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientDestroyList& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientCreateStream& request, ClientCreateStreamReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientDestroyStream& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientUploadStream& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientCopyPixels& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientSetStereoPair& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientReadPixels& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientExecute& request, ClientReply* reply);
uint32_t ClientServe(const ClientCall& call, const ClientSwap& request, ClientSwapReply* reply);

// Escape 100000. Under the device lock.
uint32_t ClientEscapeDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output);
