/*
 * Copies the results of one compilation over another's, replacing its records, and gives FALSE
 * when a vector can't grow.
 */
#include "driver/shaders/vs/compile_args.h"

namespace {

template <class T>
BOOL CopyRecords(DevVector<T>* to, const DevVector<T>& from) {
  to->Clear();
  if (!from.Size()) return TRUE;
  // from[0] is only a filler for the new records, which is why empty vectors return earlier.
  if (!to->Resize(from.Size(), from[0])) return FALSE;
  __builtin_memcpy(to->begin(), from.begin(), from.Size() * sizeof(T));
  return TRUE;
}

}  // namespace

BOOL ShaderCompileResult::CopyFrom(const ShaderCompileResult& other) {
  __builtin_memcpy(redirected, other.redirected, sizeof(redirected));
  boolsDefined = other.boolsDefined;
  boolsTrue = other.boolsTrue;
  return CopyRecords(&declarations, other.declarations) && CopyRecords(&constants, other.constants);
}
