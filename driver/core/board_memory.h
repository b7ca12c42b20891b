// The board's memory as the miniport hands it out: frame buffer and registers, system pages for the engine, and views
// for client processes.
#pragma once

#include "driver/core/pdev.h"

// Whole pages that the engine can reach.
BOOL AllocSysPages(CAdapter* adapter, uint32_t pages, void** memory, uint32_t* deviceAddress);
BOOL FreeSysPages(CAdapter* adapter, void* memory);
// The same from another pool, which chips from revision 32 don't have.
BOOL AllocSysPagesType34(CAdapter* adapter, uint32_t pages, void** memory, uint32_t* deviceAddress);
BOOL FreeSysPagesType34(CAdapter* adapter, void* memory);

// Makes pages visible to the calling process. Both words of the reply go back with the unmap.
BOOL MapAperturePages(CPdev* pdev, uint32_t pages, uint32_t address, uint32_t flag, MapPagesReply* reply);
BOOL UnmapAperturePages(CPdev* pdev, uint32_t address, uint32_t size);

// Pages for engine virtual memory; the result is their handle, 0 when refused.
uint32_t MiniportAllocHeapPages(CAdapter* adapter, uint32_t size, uint32_t kind, uint32_t* address,
                                uint32_t* allocated);
BOOL MiniportFreeHeapPages(CAdapter* adapter, uint32_t address, uint32_t handle);

BOOL MiniportAnnounceModuleInit(CPdev* pdev);
BOOL FrameBufferModuleInit(CPdev* pdev);
void FrameBufferModuleCleanup(CPdev* pdev);
BOOL RegisterApertureModuleInit(CPdev* pdev);
void RegisterApertureModuleCleanup(CPdev* pdev);
BOOL MiniportNotifyModuleInit(CPdev* pdev);
