#include "driver/core/strings.h"

namespace {

template <class Char>
uint32_t Length(const Char* s) {
  uint32_t length = 0;
  if (s)
    while (s[length]) ++length;
  return length;
}

template <class Char>
Char* Copy(Char* to, const Char* from) {
  if (to && from) {
    Char* end = to;
    while ((*end++ = *from++)) {}
  }
  return to;
}

}  // namespace

WCHAR* WStrCopy(WCHAR* to, const WCHAR* from) { return Copy(to, from); }
void WStrCat(WCHAR* to, const WCHAR* from) {
  if (to) Copy(to + Length(to), from);
}
uint32_t WStrLength(const WCHAR* s) { return Length(s); }

char* StrCopy(char* to, const char* from) { return Copy(to, from); }
uint32_t StrLength(const char* s) { return Length(s); }

int32_t StrCompare(const char* a, const char* b) {
  while (*a && *a == *b) ++a, ++b;
  auto x = static_cast<uint8_t>(*a), y = static_cast<uint8_t>(*b);
  return x < y ? -1 : x > y;
}

void StrUpper(char* s) {
  for (; *s; ++s)
    if (*s >= 'a' && *s <= 'z') *s -= 'a' - 'A';
}
