// Handing ranges of frames to the engine, and the board's two command buffers as a whole.
#pragma once

#include "driver/ring/command_buffer.h"

// Runs frames that lie in a chunk. Addresses are the engine's.
void IndirectChunkSubmit(CIndirectCmdBuffer* buffer, CCmdBufferChunk* chunk, uint32_t start, uint32_t end,
                         uint32_t startFlags);
void IndirectBufferSubmit(CIndirectCmdBuffer* buffer, uint32_t start, uint32_t end, uint32_t startFlags,
                          uint32_t endKind);
// The same, but the engine begins with the next kick.
void IndirectBufferPut(CIndirectCmdBuffer* buffer, uint32_t start, uint32_t end, uint32_t startFlags, uint32_t endKind);

// Marks the chunk as busy until the engine has run everything that was submitted before.
void IndirectChunkRetire(CCmdBufferChunk* chunk, CPrimaryDmaBuffer* primary);

BOOL CmdBuffersModuleInit(CPdev* pdev);
void CmdBuffersModuleCleanup(CPdev* pdev);
