/*
 * Gathers bytes in one block of memory and writes them out as files. Append empties a full block
 * into the next numbered file, or enlarges the block for a piece at least as large as the block
 * itself. Close writes the remainder under the plain name and frees everything.
 */
#include "driver/core/dump_buffer.h"

#include "driver/core/strings.h"

namespace {

constexpr ULONG kTag = 'F' | 'I' << 8 | 'L' << 16 | 'E' << 24;
constexpr uint32_t kFirstCapacity = 0x400000;
constexpr WCHAR kPrefix[] = u"\\??\\";
constexpr uint32_t kDigits = 3;

void* Allocate(uint32_t bytes) { return EngAllocMem(FL_ZERO_MEMORY, bytes, kTag); }

void Free(void* memory) {
  if (memory) EngFreeMem(memory);
}

BOOL WriteFile(const DumpBuffer* buffer) {
  EngDeleteFile(buffer->fileName);
  ULONG file;
  void* mapped = EngMapFile(buffer->fileName, buffer->used, &file);
  if (!mapped) return FALSE;
  __builtin_memcpy(mapped, buffer->data, buffer->used);
  EngUnmapFile(file);
  return TRUE;
}

// The number stands behind the name only during the write, so that Close finds the plain name.
// Sequence 47 gives 047.
void Flush(DumpBuffer* buffer) {
  WCHAR* digits = buffer->fileName + WStrLength(buffer->fileName);
  digits[0] = static_cast<WCHAR>(u'0' + buffer->sequence / 100 % 10);
  digits[1] = static_cast<WCHAR>(u'0' + buffer->sequence / 10 % 10);
  digits[2] = static_cast<WCHAR>(u'0' + buffer->sequence % 10);
  // A number whose file couldn't be written is used again for the next one.
  if (WriteFile(buffer)) ++buffer->sequence;
  digits[0] = digits[1] = digits[2] = 0;
  buffer->used = 0;
  __builtin_memset(buffer->data, 0, buffer->capacity);
}

BOOL Grow(DumpBuffer* buffer, uint64_t needed) {
  uint64_t capacity = buffer->capacity;
  while (capacity < needed) capacity *= 2;
  if (capacity > 0x80000000) return FALSE;
  auto* grown = static_cast<uint8_t*>(Allocate(static_cast<uint32_t>(capacity)));
  if (!grown) return FALSE;
  __builtin_memcpy(grown, buffer->data, buffer->used);
  Free(buffer->data);
  buffer->data = grown;
  buffer->capacity = static_cast<uint32_t>(capacity);
  return TRUE;
}

// Also takes a half-made buffer: memory comes zeroed, so a part that was refused is null.
void Delete(DumpBuffer* buffer) {
  Free(buffer->data);
  Free(buffer->fileName);
  Free(buffer);
}

}  // namespace

DumpBuffer* DumpBufferCreate(const WCHAR* name) {
  auto* buffer = static_cast<DumpBuffer*>(Allocate(sizeof(DumpBuffer)));
  if (!buffer) return nullptr;
  buffer->capacity = kFirstCapacity;
  buffer->data = static_cast<uint8_t*>(Allocate(kFirstCapacity));
  // The prefix's size includes the terminator: a name of 8 characters takes 10 + (8 + 3) * 2 = 32
  // bytes.
  buffer->fileName = static_cast<WCHAR*>(Allocate(sizeof(kPrefix) + (WStrLength(name) + kDigits) * sizeof(WCHAR)));
  if (!buffer->data || !buffer->fileName) {
    Delete(buffer);
    return nullptr;
  }
  WStrCopy(buffer->fileName, kPrefix);
  WStrCat(buffer->fileName, name);
  return buffer;
}

void DumpBufferAppend(DumpBuffer* buffer, const void* bytes, uint32_t count) {
  if (!buffer) return;
  // One round is enough: an emptied block holds any piece smaller than itself, and a grown one
  // holds the old and the new bytes.
  while (buffer->capacity - buffer->used < count) {
    if (count < buffer->capacity) Flush(buffer);
    else if (!Grow(buffer, uint64_t{buffer->used} + count)) return;
  }
  __builtin_memcpy(buffer->data + buffer->used, bytes, count);
  buffer->used += count;
}

void DumpBufferClose(DumpBuffer* buffer) {
  if (!buffer) return;
  WriteFile(buffer);
  Delete(buffer);
}
