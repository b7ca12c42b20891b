// Zero-terminated strings of bytes and of 16-bit units. A copy from or to null does nothing, and null has no length.
#pragma once

#include "platform/ddi.h"

WCHAR* WStrCopy(WCHAR* to, const WCHAR* from);
void WStrCat(WCHAR* to, const WCHAR* from);
uint32_t WStrLength(const WCHAR* s);

char* StrCopy(char* to, const char* from);
int32_t StrCompare(const char* a, const char* b);  // -1, 0 or 1; bytes are unsigned
uint32_t StrLength(const char* s);
void StrUpper(char* s);
