// Packets that an OpenGL program sends with one call.
#pragma once

#include "driver/d3d/client/client.h"
#include "driver/d3d/command_reader.h"

struct ClientRun {
  CPdev* pdev;
  CClientContext* context;
  CommandReader reader;    // at the records of the current packet
  uint32_t hasDrawn = FALSE;  // and nobody waits for that yet

  CD3dRenderState* State() const { return context->current->state; }
};

// Each answers a ClientStatus; whatever but 0 ends the call. For rows with a record size the reader has `count` whole
// records. Others read, and check, for themselves, and leave the reader behind their packet.
using PacketHandler = uint32_t (*)(ClientRun& run, uint32_t count);

uint32_t PacketDrawables(ClientRun& run, uint32_t count);
uint32_t PacketClears(ClientRun& run, uint32_t count);
uint32_t PacketVertices(ClientRun& run, uint32_t count);

// What was drawn reaches memory, and what came with the call is forgotten.
void FinishClientDraws(ClientRun* run);
// The pair's surfaces take the context's draws. FALSE: there is no such target.
BOOL BindClientDrawable(CClientContext* context, const ClientDrawable& drawable);
