// What the compiler calls on its own. The module links with no library of this machine.
#include <cstddef>
#include <cstdint>

// The compiler knows these functions already, as visible ones, and takes no other word for it.
asm(".hidden memcpy\n.hidden memset\n.hidden memmove\n.hidden memcmp\n.hidden strlen");

extern "C" {

void* memcpy(void* __restrict to, const void* __restrict from, size_t bytes) {
  void* result = to;
  size_t words = bytes / 4;
  size_t rest = bytes % 4;
  asm volatile("rep movsl" : "+D"(to), "+S"(from), "+c"(words) : : "memory");
  asm volatile("rep movsb" : "+D"(to), "+S"(from), "+c"(rest) : : "memory");
  return result;
}

void* memset(void* to, int value, size_t bytes) {
  void* result = to;
  size_t words = bytes / 4;
  size_t rest = bytes % 4;
  uint32_t word = (value & 0xFF) * 0x01010101u;
  asm volatile("rep stosl" : "+D"(to), "+c"(words) : "a"(word) : "memory");
  asm volatile("rep stosb" : "+D"(to), "+c"(rest) : "a"(word) : "memory");
  return result;
}

void* memmove(void* to, const void* from, size_t bytes) {
  if (reinterpret_cast<uintptr_t>(to) - reinterpret_cast<uintptr_t>(from) >= bytes) return memcpy(to, from, bytes);
  auto* d = static_cast<uint8_t*>(to) + bytes - 1;
  auto* s = static_cast<const uint8_t*>(from) + bytes - 1;
  asm volatile("std\n\trep movsb\n\tcld" : "+D"(d), "+S"(s), "+c"(bytes) : : "memory");
  return to;
}

int memcmp(const void* a, const void* b, size_t bytes) {
  auto* p = static_cast<const uint8_t*>(a);
  auto* q = static_cast<const uint8_t*>(b);
  for (; bytes; --bytes, ++p, ++q)
    if (*p != *q) return *p - *q;
  return 0;
}

// The compiler knows a loop that looks for the terminator; here it must not.
size_t strlen(const char* s) {
  size_t length = 0;
  for (; s[length]; ++length) asm volatile("");
  return length;
}

void __cxa_pure_virtual() { __builtin_trap(); }

}  // extern "C"
