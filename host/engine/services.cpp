// Services that need little more than the machine itself: memory, device requests, time, arithmetic, files.
#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <mutex>

#include "host/engine/engine.h"
#include "host/engine/inside.h"

namespace host {

// The state the services below consult. A setting that is empty or zero makes its query fail, or
// makes EngDebugPrint do nothing.
Machine machine;

namespace {

// One mapping of a file. The driver works on `bytes`, a copy, and `name` says where EngUnmapFile
// writes it back.
struct OpenFile {
  std::u16string name;
  std::unique_ptr<uint8_t[]> bytes;
  uint32_t size;
};

// Guards both maps and the counter in EngMapFile.
std::mutex filesLock;
std::map<std::u16string, std::vector<uint8_t>, std::less<>> files;
std::map<ULONG, OpenFile> openFiles;

// x87 registers and the vector unit's control word.
struct FloatState {
  // fnsave writes 28 bytes of environment and eight registers of 10 bytes, 108 in all.
  uint8_t x87[108];
  uint32_t vectorControl;
};

}  // namespace

}  // namespace host

using namespace host;

extern "C" {

// ---- Memory ---------------------------------------------------------------------------------------------------------

PVOID DDICALL EngAllocMem(ULONG Flags, ULONG MemSize, ULONG Tag) {
  if (Refused()) return nullptr;
  void* memory = std::malloc(MemSize);
  if (!memory) return nullptr;
  // Memory that isn't asked to be zero gets a pattern instead, so code that counts on zeros
  // doesn't find them by luck.
  std::memset(memory, Flags & FL_ZERO_MEMORY ? 0 : 0xCD, MemSize);
  Lend(Lent::Memory, memory, MemSize, Tag);
  return memory;
}

void DDICALL EngFreeMem(PVOID Mem) {
  // The entry made by EngAllocMem is closed while the block still exists; after free the same
  // address could be lent anew.
  Return(Lent::Memory, Mem, "EngFreeMem");
  std::free(Mem);
}

// ---- Device requests ------------------------------------------------------------------------------------------------

DWORD DDICALL EngDeviceIoControl(HANDLE hDevice, DWORD dwIoControlCode, PVOID lpInBuffer, DWORD nInBufferSize,
                                 PVOID lpOutBuffer, DWORD nOutBufferSize, DWORD* lpBytesReturned) {
  // ERROR_INVALID_HANDLE. Results are Win32 error codes, with 0 for success.
  constexpr DWORD kInvalidHandle = 6;
  if (!hDevice) return kInvalidHandle;
  // Buffers of their own, so that a miniport that reaches too far is caught, and a failed request changes nothing.
  std::unique_ptr<uint8_t[]> in(nInBufferSize ? new uint8_t[nInBufferSize] : nullptr);
  std::unique_ptr<uint8_t[]> out(nOutBufferSize ? new uint8_t[nOutBufferSize] : nullptr);
  if (in) std::memcpy(in.get(), lpInBuffer, nInBufferSize);
  if (out) std::memcpy(out.get(), lpOutBuffer, nOutBufferSize);  // what isn't answered stays as it was
  auto* device = static_cast<DEVICE_OBJECT*>(hDevice);
  DWORD returned = 0;
  DWORD status =
      device->Control(device, dwIoControlCode, in.get(), nInBufferSize, out.get(), nOutBufferSize, &returned);
  // The whole buffer goes back, not just `returned` bytes. That is harmless to the rest because it
  // was filled from the caller's buffer first.
  if (status == 0 && out) std::memcpy(lpOutBuffer, out.get(), nOutBufferSize);
  if (lpBytesReturned) *lpBytesReturned = status == 0 ? returned : 0;
  return status;
}

// ---- The machine ----------------------------------------------------------------------------------------------------

BOOL DDICALL EngQueryDeviceAttribute(HDEV, ULONG devAttr, PVOID, ULONG, PVOID pvOut, ULONG ulOut) {
  // `ulOut` is checked before the write, so a buffer smaller than a ULONG is left untouched.
  if (devAttr != QDA_ACCELERATION_LEVEL || !machine.accelerationLevel || ulOut < sizeof(ULONG)) return FALSE;
  *static_cast<ULONG*>(pvOut) = *machine.accelerationLevel;
  return TRUE;
}

BOOL DDICALL EngQuerySystemAttribute(ENG_SYSTEM_ATTRIBUTE CapNum, DWORD* pCapability) {
  if (CapNum != EngNumberOfProcessors || !machine.processors) return FALSE;
  *pCapability = machine.processors;
  return TRUE;
}

// Counts per second. It must agree with the 100 ns units of EngQueryPerformanceCounter: one
// millisecond is 10,000 counts.
void DDICALL EngQueryPerformanceFrequency(LONGLONG* pFrequency) { *pFrequency = 10'000'000; }

void DDICALL EngQueryPerformanceCounter(LONGLONG* pPerformanceCount) {
  *pPerformanceCount = std::chrono::steady_clock::now().time_since_epoch() / std::chrono::nanoseconds(100);
}

void DDICALL EngDebugPrint(const char* StandardPrefix, const char* DebugMessage, va_list ap) {
  // Without a debugger the message isn't even formatted, so its arguments are never read.
  if (!machine.debugger) return;
  char text[1024];
  const int length = std::vsnprintf(text, sizeof(text), DebugMessage, ap);
  // vsnprintf returns the length the whole text would have had, so 1023 characters still fit and
  // 1024 would have been cut.
  if (length < 0 || length >= static_cast<int>(sizeof(text))) Stop("EngDebugPrint", "gets a line that is too long");
  *machine.debugger += StandardPrefix;
  *machine.debugger += text;
}

// ---- Floating point -------------------------------------------------------------------------------------------------

ULONG DDICALL EngSaveFloatingPointState(PVOID pBuffer, ULONG cjBufferSize) {
  // A null buffer asks for the size: 108 bytes and a 4-byte control word, 112. After that, 0 means
  // that nothing was saved.
  if (!pBuffer) return sizeof(FloatState);
  if (cjBufferSize < sizeof(FloatState) || Refused()) return 0;
  auto* state = static_cast<FloatState*>(pBuffer);
  Lend(Lent::FloatState, state);
  // fnsave also resets the x87 unit, so the caller goes on with its default state, while stmxcsr
  // only stores. The vector registers themselves aren't saved.
  asm volatile("fnsave %0\n\tstmxcsr %1" : "=m"(state->x87), "=m"(state->vectorControl));
  return sizeof(FloatState);
}

BOOL DDICALL EngRestoreFloatingPointState(PVOID pBuffer) {
  // Pairs with the Lend in EngSaveFloatingPointState, which recorded this same address.
  Return(Lent::FloatState, pBuffer, "EngRestoreFloatingPointState");
  auto* state = static_cast<FloatState*>(pBuffer);
  asm volatile("frstor %0\n\tldmxcsr %1" : : "m"(state->x87), "m"(state->vectorControl));
  return TRUE;
}

// The object holds the plain bits of a float in `ul1`: 1.0 is stored as 0x3F800000. The other
// functions go through this one and FLOATOBJ_GetFloat, so only these two know the layout.
void DDICALL FLOATOBJ_SetFloat(FLOATOBJ* pf, FLOATL f) { std::memcpy(&pf->ul1, &f, 4); }
// A float has 24 significant bits, so larger numbers may be rounded: 16777217 becomes 16777216.
void DDICALL FLOATOBJ_SetLong(FLOATOBJ* pf, LONG l) { FLOATOBJ_SetFloat(pf, static_cast<FLOATL>(l)); }

FLOATL DDICALL FLOATOBJ_GetFloat(FLOATOBJ* pf) {
  FLOATL f;
  std::memcpy(&f, &pf->ul1, 4);
  return f;
}

// Numbers that no LONG holds give the processor's own answer to that.
LONG DDICALL FLOATOBJ_GetLong(FLOATOBJ* pf) {
  FLOATL f = FLOATOBJ_GetFloat(pf);
  // The lower bound is a LONG itself, the upper one is just past the last. A NaN fails both
  // comparisons and so gives INT32_MIN too. The rest is cut towards zero: -1.9 gives -1.
  return f >= -2147483648.0f && f < 2147483648.0f ? static_cast<LONG>(f) : INT32_MIN;
}

void DDICALL FLOATOBJ_Add(FLOATOBJ* pf, FLOATOBJ* pf1) {
  FLOATOBJ_SetFloat(pf, FLOATOBJ_GetFloat(pf) + FLOATOBJ_GetFloat(pf1));
}
void DDICALL FLOATOBJ_Mul(FLOATOBJ* pf, FLOATOBJ* pf1) {
  FLOATOBJ_SetFloat(pf, FLOATOBJ_GetFloat(pf) * FLOATOBJ_GetFloat(pf1));
}
void DDICALL FLOATOBJ_DivLong(FLOATOBJ* pf, LONG l) {
  FLOATOBJ_SetFloat(pf, FLOATOBJ_GetFloat(pf) / static_cast<FLOATL>(l));
}

// ---- Files ----------------------------------------------------------------------------------------------------------

BOOL DDICALL EngDeleteFile(const WCHAR* pwszFileName) {
  std::lock_guard guard(filesLock);
  // Views that are still mapped have bytes of their own and stay usable. Unmapping one enters its
  // name again.
  return files.erase(pwszFileName) != 0;
}

PVOID DDICALL EngMapFile(const WCHAR* pwsz, ULONG cjSize, ULONG* piFile) {
  if (Refused()) return nullptr;
  std::lock_guard guard(filesLock);
  // Creates an empty file if there is none of that name.
  auto& content = files[pwsz];
  // Growing adds zero bytes, shrinking drops the end at once, before anything is unmapped.
  if (cjSize) content.resize(cjSize);  // 0 maps the file as it is
  static ULONG last = 0;
  // Each mapping gets its own copy, so two views of one file don't see each other's changes, and
  // the one unmapped last decides the content.
  OpenFile file = {pwsz, std::make_unique<uint8_t[]>(content.size()), static_cast<uint32_t>(content.size())};
  std::copy(content.begin(), content.end(), file.bytes.get());
  void* view = file.bytes.get();
  Lend(Lent::File, view, file.size);
  // Moving the entry moves only the pointer to the bytes, so `view` stays valid. Numbers start at
  // 1.
  openFiles.emplace(*piFile = ++last, std::move(file));
  return view;
}

BOOL DDICALL EngUnmapFile(ULONG iFile) {
  std::lock_guard guard(filesLock);
  auto found = openFiles.find(iFile);
  if (found == openFiles.end()) return FALSE;
  auto& file = found->second;
  // Must come before the erase below, which frees the bytes.
  files[file.name].assign(file.bytes.get(), file.bytes.get() + file.size);
  Return(Lent::File, file.bytes.get(), "EngUnmapFile");
  openFiles.erase(found);
  return TRUE;
}

}  // extern "C"
