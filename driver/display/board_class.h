#pragma once

#include "driver/core/pdev.h"

struct BoardClass { uint32_t boardId, revision, boardClass; };
// All zero when the miniport doesn't say.
void BoardClassQuery(BoardClass* board, const HANDLE* miniport);
