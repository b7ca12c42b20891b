// The boards that stand in this machine. Register accesses and touches of an aperture find theirs by the address.
#pragma once

#include <cstdint>

namespace host {

class Board;

void PlugIn(Board* board);
void PullOut(Board* board);

}  // namespace host
