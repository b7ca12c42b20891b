// Packets that an OpenGL program sends with one call.
#pragma once

#include "driver/d3d/client/client.h"
#include "driver/d3d/command_reader.h"

struct ClientRun {
  CPdev* pdev;
  CClientContext* context;
  CommandReader reader;    // at the records of the current packet
  BOOL hasDrawn = FALSE;
};

// Each answers a ClientStatus and leaves the reader behind its packet. Whatever but 0 ends the call.
uint32_t PacketDrawables(ClientRun& run, uint32_t count);
uint32_t PacketClears(ClientRun& run, uint32_t count);
