// Memory that a client fills with vertices and commands, and where the engine tells it how far it has come.
#pragma once

#include "driver/d3d/client/client.h"
#include "driver/surface/process_memory.h"

// A page of slots that the client's process sees. The engine writes them.
class CCompletionPage : public DevObject {
 public:
  static constexpr uint32_t kSlots = 128, kSlotBytes = 32;

  // Null: refused.
  static CCompletionPage* Create(CPdev* pdev);
  ~CCompletionPage();
  CCompletionPage(const CCompletionPage&) = delete;
  CCompletionPage& operator=(const CCompletionPage&) = delete;

  // A context that has a slot keeps it, cleared. FALSE: there is none left.
  BOOL Take(const CClientContext* context, CompletionSlot* slot);
  void Free(const CClientContext* context);
  uint32_t DeviceAddress() const { return deviceAddress_; }

 private:
  explicit CCompletionPage(CPdev* pdev) : pdev_(pdev), process_(CurrentProcess()) {}

  CPdev* pdev_;
  uint32_t process_;
  uint32_t* memory_ = nullptr;
  uint32_t deviceAddress_ = 0;
  MapPagesReply mapping_ = {};
  const CClientContext* users_[kSlots] = {};
};
// Contexts have no slots from then on.
void ClientFreeCompletionPage(CClient* client);

// The engine may write there for this client: the driver has given it the address. Bits 0 and 1 name the memory.
BOOL ClientLends(const CClient* client, uint32_t deviceAddress, uint32_t bytes);

// The mode changes: what lies in video memory goes, and the handles stay.
void ClientLoseVertexMemory(CClient* client);
// The client ends.
void ClientFreeVertexMemory(CClient* client);
