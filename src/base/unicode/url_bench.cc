/*
 * Times reading a URL and writing it back, for ASCII and for Cyrillic, and reading one very long
 * host name by itself.
 */
#include <benchmark/benchmark.h>

#include "base/unicode/url.h"

namespace base {
namespace {

void read_and_write(benchmark::State& state, std::string_view text) {
  for (auto _ : state) benchmark::DoNotOptimize(read_url(text)->text());
}
BENCHMARK_CAPTURE(read_and_write, plain, "https://www.example.org/src/main.cc?line=12#end");
BENCHMARK_CAPTURE(read_and_write, international, "https://www.пример.рф/страница");

/// The longest name that is still read.
void long_international_name(benchmark::State& state) {
  // "é" takes 2 bytes, so the name ends at exactly 4096. Anything longer would be turned down
  // before the work to be timed.
  std::string name;
  while (name.size() < 4096) name += "é";
  for (auto _ : state) benchmark::DoNotOptimize(read_web_host(name));
}
BENCHMARK(long_international_name)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace base
