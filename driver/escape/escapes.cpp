// Private requests of the board's own programs.
// NOT DONE: those of the OpenGL client, of windows that are tracked, and the large requests of utilities. They are
// answered like unknown ones.
#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/escape/utility_service.h"

namespace {

enum EscapeCode : uint32_t {
  kEscapeQuerySupport = 8,
  kEscapeOpenGlCommand = 0x1100,
  kEscapeUtility = 0x800A,
  kEscapeUtility2 = 0x80060608,
};

uint32_t EscQuerySupport(uint32_t inputBytes, const void* input) {
  uint32_t code;
  if (!input || inputBytes < sizeof code) return 0;
  MemCopyBytes(&code, input, sizeof code);
  switch (code) {
    case kEscapeOpenGlCommand: return 1;
    case kEscapeUtility: return 0xFFFF0000 | kEscapeUtility;
    case kEscapeUtility2: return kEscapeUtility2;
    default: return 0;
  }
}

}  // namespace

ULONG DDICALL DrvEscape(SURFOBJ* pso, ULONG iEsc, ULONG cjIn, PVOID pvIn, ULONG cjOut, PVOID pvOut) {
  CPdev* pdev = PdevOf(pso->dhpdev);
  const CDevLockGuard lock(pdev);
  switch (iEsc) {
    case kEscapeQuerySupport: return EscQuerySupport(cjIn, pvIn);
    case kEscapeOpenGlCommand: return kRequestFailed;  // commands come another way
    case kEscapeUtility:
    case kEscapeUtility2: return EscapePacketDispatch(pdev, cjIn, pvIn, cjOut, pvOut);
    default: return 0;
  }
}
