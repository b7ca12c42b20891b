#include <gtest/gtest.h>

#include "tests/shaders/random_shader.h"
using namespace shader;
TEST(ShaderComparison, Legal) {
  std::mt19937 random(1);
  uint32_t open = 0, all = 0, inexact = 0, illegal = 0, statements = 0;
  for (int i = 0; i < 400; ++i) {
    Shader s = RandomShader(random, {.layout = i & 1 ? Layout::kWithMacros : Layout::kWithDeclarations,
                                     .slots = 20 + random() % 108,
                                     .keepsAllTemporaries = i % 5 == 0});
    illegal += !s.IsLegal();
    if (!s.IsLegal()) for (bool ch = true; ch;) { ch = false; for (size_t k = 0; k < s.statements.size(); ++k) { Shader t = s; t.statements.erase(t.statements.begin() + k); Results q = Evaluate(t.Tokens(), t.layout, {}, {}); if (q.readsNothing) { s = t; ch = true; break; } } }
    if (!s.IsLegal()) { for (auto& st : s.statements) { for (auto w : st) printf("%08X ", w); printf("\n"); } printf("--\n"); }

    statements += s.statements.size();
    Results r = Evaluate(s.Tokens(), s.layout, RandomConstants(random), RandomInputs(random));
    auto count = [&](const Result& x) {
      for (int k = 0; k < 4; ++k)
        if (x.mask >> k & 1) {
          ++all;
          open += x.numbers[k].IsOpen();
          inexact += x.numbers[k].error != 0;
        }
    };
    count(r.position);
    count(r.fog);
    count(r.pointSize);
    for (auto& c : r.colours) count(c);
    for (auto& c : r.coordinates) count(c);
  }
  printf("%u illegal, %u of %u open, %u inexact, %u statements\n", illegal, open, all, inexact, statements);
}
