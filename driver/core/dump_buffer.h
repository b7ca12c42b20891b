// Collects bytes and writes them to numbered files; for looking at decoded pictures.
#pragma once

#include "platform/ddi.h"

struct DumpBuffer {
  uint8_t* data;
  uint32_t capacity;
  uint32_t used;
  WCHAR* fileName;  // with room for the number behind it
  uint32_t sequence;
};

// Null when there is no memory. Append and close take null, so that a caller need not look.
DumpBuffer* DumpBufferCreate(const WCHAR* name);

// What doesn't fit goes to a file first. Bytes that can't be kept or written are lost.
void DumpBufferAppend(DumpBuffer* buffer, const void* bytes, uint32_t count);

// Writes the rest to the file without a number and frees the buffer.
void DumpBufferClose(DumpBuffer* buffer);
