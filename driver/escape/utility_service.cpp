#include "driver/escape/utility_service.h"

#include "driver/core/device_lock.h"

namespace {

uint32_t Least(uint32_t a, uint32_t b, uint32_t c) { return a < b ? (a < c ? a : c) : (b < c ? b : c); }

struct Buffers : DevObject {
  UtilityRequest request = {};
  UtilityReply reply = {};
};

}  // namespace

uint32_t EscapePacketDispatch(CPdev* pdev, uint32_t inputBytes, const void* input, uint32_t outputBytes, void* output) {
  constexpr uint32_t kHeaderBytes = 12;
  if (!pdev || !input || !output || inputBytes < kHeaderBytes) return kNotServed;
  DevLockExpect(pdev->adapter);
  auto* buffers = new Buffers;
  if (!buffers) return kNotServed;

  uint32_t header[3];
  MemCopyBytes(header, input, sizeof header);
  MemCopyBytes(&buffers->request, input, Least(header[1], kServiceBytes, inputBytes));
  uint32_t result = kNotServed;
  switch (header[0] >> 16) {
    case 4: result = UtilEscDisplay(pdev, buffers->request, &buffers->reply); break;
  }
  if (result == kServed) MemCopyBytes(output, &buffers->reply, Least(header[2], kServiceBytes, outputBytes));
  delete buffers;
  return result;
}
