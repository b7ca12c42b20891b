/*
 * Keeps a copy of the vertex constants and sends the engine those that are marked. Setters store
 * values and set marks; ShaderConstUpload walks the marks, joins neighbours into runs and passes
 * these to WriteRun. A mark needs its word's bit in summary too, or the upload passes over it. The
 * adapter's rendering.constants notes which of the first 256 constants uploads have written, and
 * ShaderConstMarkAll uses it to send a shader cache's zeros over what another cache left there.
 */
#include "driver/shaders/shader_constants.h"

#include <bit>

#include "driver/ring/frame_writer.h"

namespace {

constexpr uint32_t kMostInPacket = 63;
constexpr uint32_t kWordsOfPrograms = CShaderConstCache::kOfPrograms / 32;  // of marks, a bit for each constant

[[gnu::noinline]] void PutOwn(const CShaderConstCache& cache, uint32_t first, uint32_t count, uint32_t* to) {
  // The subtraction is unsigned: with first 10, register 3 wraps to a huge number, so one
  // comparison covers both ends of the run.
  for (const HwConstRecord& own : cache.ownOfShader)
    if (own.constantRegister - first < count)
      __builtin_memcpy(to + 4 * (own.constantRegister - first), own.value, sizeof own.value);
}

// A run goes out as data for the vertex engine's memory: a frame header and four words that say which constants follow.
void WriteRun(CShaderConstCache* cache, uint32_t first, uint32_t count, CIndirectCmdBuffer* buffer) {
  constexpr uint32_t kForVertexEngine = 0x41000000, kVectorsShift = 17, kHead = 5;
  // The count must be above 0. A run of 100 goes out as 63 and then 37.
  do {
    const uint32_t n = count < kMostInPacket ? count : kMostInPacket;
    uint32_t* at = buffer->Reserve(kHead + 4 * n);
    at[0] = kForVertexEngine | n << kVectorsShift | (kHead - 2 + 4 * n);  // the last word's number
    at[1] = n;
    at[2] = first;
    at[3] = 1;
    at[4] = 0;
    __builtin_memcpy(at + kHead, &cache->values[first], n * sizeof(Vec4));
    // This changes the packet alone: the cache keeps the application's values for the time when
    // the shader no longer defines them.
    if (cache->ownOfShader.Size()) [[unlikely]] PutOwn(*cache, first, n, at + kHead);
    first += n;
    count -= n;
  } while (count);
}

}  // namespace

void ShaderConstMarkDirty(CShaderConstCache* cache, uint32_t first, uint32_t last) {
  // Constants 30 to 33 set bits 30 and 31 of word 0, then bits 0 and 1 of word 1.
  for (uint32_t k = first / 32, bits = 0xFFFFFFFF << first % 32; k <= last / 32; ++k, bits = 0xFFFFFFFF) {
    if (k == last / 32) bits &= 0xFFFFFFFF >> (31 - last % 32);
    cache->marked[k] |= bits;
    cache->everSet[k] |= bits;
    cache->summary |= 1u << k;
  }
}

void ShaderConstMarkAll(CShaderConstCache* cache, const CAdapter* adapter) {
  for (uint32_t k = 0; k < CShaderConstCache::kConstants / 32; ++k) {
    cache->marked[k] |= cache->everSet[k];
    if (cache->isOfShaders && k < kWordsOfPrograms) cache->marked[k] |= adapter->rendering.constants[k];
    if (cache->marked[k]) cache->summary |= 1u << k;
  }
}

void ShaderConstLoad(CShaderConstCache* cache, uint32_t first, uint32_t count, const void* values) {
  constexpr uint32_t kLast = CShaderConstCache::kOfPrograms - 1;
  if (first > kLast) first = kLast;
  if (count > kLast + 1 - first) count = kLast + 1 - first;
  if (count == 0) return;
  __builtin_memcpy(&cache->values[first], values, count * sizeof(Vec4));
  ShaderConstMarkDirty(cache, first, first + count - 1);
}

void ShaderConstSetOwn(CShaderConstCache* cache, const DevVector<HwConstRecord>* records) {
  const auto mark = [cache] {
    for (const HwConstRecord& own : cache->ownOfShader)
      ShaderConstMarkDirty(cache, own.constantRegister, own.constantRegister);
  };
  // The old list is marked before it is emptied, so that the application's values go back to those
  // registers.
  mark();
  cache->ownOfShader.RemoveAll();
  if (!records) return;
  for (const HwConstRecord& record : *records) cache->ownOfShader.Append(record);
  mark();
}

BOOL ShaderConstSet(CShaderConstCache* cache, uint32_t index, const Vec4& value) {
  // Equal bits aren't enough: a new cache holds zeros that the engine was never sent, so the first
  // set has to mark the constant even for a zero.
  if (!__builtin_memcmp(&cache->values[index], &value, sizeof(value)) && cache->everSet[index / 32] >> index % 32 & 1)
    return FALSE;
  cache->values[index] = value;
  ShaderConstMarkDirty(cache, index, index);
  return TRUE;
}

void ShaderConstClearEngine(CIndirectCmdBuffer* buffer) {
  auto* zeros = new CShaderConstCache;
  if (!zeros) return;
  ShaderConstMarkDirty(zeros, 0, CShaderConstCache::kOfPrograms - 1);
  ShaderConstUpload(zeros, buffer);
  delete zeros;
  // The upload has just noted all 256 as written, but they hold zeros now and nothing is left to
  // overwrite.
  for (uint32_t& overwritten : buffer->adapter->rendering.constants) overwritten = 0;
}

void ShaderConstUpload(CShaderConstCache* cache, CIndirectCmdBuffer* buffer) {
  uint32_t first = 0, count = 0;
  for (uint32_t summary = cache->summary; summary; summary &= summary - 1) {
    const uint32_t k = std::countr_zero(summary);
    uint32_t bits = cache->marked[k];
    cache->marked[k] = 0;
    if (k < kWordsOfPrograms) buffer->adapter->rendering.constants[k] |= bits;
    for (uint32_t at = 0; bits;) {
      const uint32_t skip = std::countr_zero(bits);
      bits >>= skip;
      at += skip;
      const uint32_t run = std::countr_one(bits);
      // Runs may cross words: marks 30 to 33 give first 30 and count 2 from word 0, and word 1
      // starts at 32, which continues the run.
      if (32 * k + at != first + count) {
        if (count) WriteRun(cache, first, count, buffer);
        first = 32 * k + at;
        count = 0;
      }
      count += run;
      at += run;
      // A full word is a run of 32, and a shift by that much is undefined.
      bits = run < 32 ? bits >> run : 0;
    }
  }
  if (count) WriteRun(cache, first, count, buffer);
  cache->summary = 0;
}
