// The boards that stand in this machine. The register side of kernel.h finds the board by the address.
#pragma once

#include <cstdint>

namespace host {

class Board;

void PlugIn(Board* board);
void PullOut(Board* board);

}  // namespace host
