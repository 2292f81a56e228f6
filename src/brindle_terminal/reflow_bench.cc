// Another width for a terminal with 100,000 lines of history.
#include <benchmark/benchmark.h>

#include <random>
#include <string>

#include "brindle_terminal/term.h"
#include "parvex/processor.h"

namespace brindle_terminal {
namespace {

constexpr int lines = 100'000;

/// Lines of 0 to 79 characters, as listings and logs have them, and now and then a longer one.
void fill(Term& term) {
  std::minstd_rand random(1);
  std::string line;
  parvex::Processor processor;
  for (int i = 0; i < lines; ++i) {
    line.assign(random() % 10 == 0 ? random() % 300 : random() % 80, 'x');
    processor.feed(term, line += "\r\n");
  }
}

/// From 80 columns to `columns`, and back.
void reflow(benchmark::State& state, bool back) {
  TermListener listener;
  Term term(80, 24, Config{.history = lines}, listener);
  fill(term);
  auto columns = static_cast<int>(state.range(0));
  for (auto _ : state) {
    if (back) state.PauseTiming();
    term.resize(columns, 24);
    back ? state.ResumeTiming() : state.PauseTiming();
    term.resize(80, 24);
    if (!back) state.ResumeTiming();
  }
}

BENCHMARK_CAPTURE(reflow, from_80, false)
    ->Arg(40)
    ->Arg(79)
    ->Arg(100)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(reflow, to_80, true)
    ->Arg(40)
    ->Arg(79)
    ->Arg(100)
    ->Arg(200)
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace brindle_terminal
