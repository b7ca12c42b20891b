// The boards that stand in this machine. Register accesses and touches of an aperture find theirs by the address.
#pragma once

#include <cstdint>

namespace host {

class Board;

void PlugIn(Board* board);
void PullOut(Board* board);

// How often the driver has emptied the processor's caches. Nothing else comes of it here: the boards write by way of
// them.
uint32_t CacheFlushes();

}  // namespace host
