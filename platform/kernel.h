// What the machine itself offers to the driver: register and port access, the pause inside waits for the board,
// guarded access to user memory. On a real machine most of these are one instruction; here they let the board run.
#pragma once

#include <cstddef>
#include <cstdint>

// Calling conventions of the interface: DDI entries, callbacks and services; and the routines that take their
// first two arguments in registers.
#define DDICALL __attribute__((stdcall))
#define REGCALL __attribute__((fastcall))

extern "C" {

// Board registers. Nothing else may touch the register window.
uint32_t REGCALL KernelLoadRegister(const volatile void* address);
void REGCALL KernelStoreRegister(volatile void* address, uint32_t value);

// 32-bit accesses to the processor's I/O ports.
uint32_t REGCALL KernelLoadPort(uint32_t port);
void REGCALL KernelStorePort(uint32_t port, uint32_t value);

// Called in every pass of a loop that waits for the board or the miniport. The name says what is waited for; a wait
// that can never end stops the program with it.
void REGCALL KernelPause(const char* wait);

// Writes the processor's caches back to memory, and empties them.
void REGCALL KernelFlushCaches();

// Guarded access to memory of the calling process. FALSE (0) when any byte faults or is not user memory; what was
// copied before the fault stays copied.
int32_t REGCALL KernelCopyFromUser(void* to, const void* from, uint32_t bytes);
int32_t REGCALL KernelCopyToUser(void* to, const void* from, uint32_t bytes);

// TRUE when [address, address + bytes) doesn't wrap and lies wholly in the user address space.
int32_t REGCALL KernelIsUserRange(const void* address, uint32_t bytes);

// Adds 0 atomically to the byte's aligned dword: faults (FALSE) where the process may not write, and loses no write of
// another thread.
int32_t REGCALL KernelProbeUserWrite(void* address);

}  // extern "C"
