// What the engine has lent to drivers, and how it may refuse to lend more.
#pragma once

#include <cstdint>
#include <string>

namespace host {

enum class Lent {
  Memory,
  Event,
  Mapping,
  DriverObject,
  Surface,
  UserMemory,
  HeapRange,
  File,
  FloatState,
  Palette,
  Clip,
  Path,
  Window,
};

// Looks at everything that was lent since it was made and hasn't come back.
//   const host::Books books;  ... a session ...  EXPECT_EQ(books.Left(), "");
class Books {
 public:
  Books();
  // One line for each thing, empty when nothing is left. Checked builds add who asked for it.
  std::string Left() const;
  uint32_t Count(Lent kind) const;
  uint32_t Bytes(Lent kind) const;

 private:
  uint64_t since_;
};

// Refuses the k-th thing that the calling thread asks for from now on (1 is the next one), and the following ones when
// `times` is above 1. 0 refuses nothing.
void RefuseAllocation(uint32_t k, uint32_t times = 1);
// How many things were asked for since then; below k, the refusal never came to pass.
uint32_t AllocationsAsked();

// The engine's drawing that drivers fall back to.
enum class Service {
  TextOut,
  BitBlt,
  CopyBits,
  TransparentBlt,
  StrokePath,
  LineTo,
  StretchBlt,
  AlphaBlend,
  GradientFill,
  PlgBlt,
  StretchBltROP,
};
inline constexpr uint32_t kServices = 11;
// How often drivers have called it so far.
uint32_t Calls(Service service);

}  // namespace host
