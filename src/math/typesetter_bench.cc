// From the source of a formula to its pixels.
#include <benchmark/benchmark.h>

#include "math/typesetter.h"

namespace math {
namespace {

void typeset(benchmark::State& state, std::string_view source) {
  Typesetter typesetter;
  for (auto _ : state)
    benchmark::DoNotOptimize(typesetter.draw(source, {.font_px = 14, .is_display = true}));
}
BENCHMARK_CAPTURE(typeset, letter, "x")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(typeset, fraction, "\\sum_{k=1}^{\\infty} \\frac{1}{k^2} = \\frac{\\pi^2}{6}")
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(typeset, no_formula, "list; do echo $i")->Unit(benchmark::kMicrosecond);

/// Draws the first formula of a window, for which the fonts are opened.
void open_fonts(benchmark::State& state) {
  for (auto _ : state)
    benchmark::DoNotOptimize(Typesetter().draw("\\sum \\frac{1}{x}", {.is_display = true}));
}
BENCHMARK(open_fonts)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace math
