// Into a terminal of this machine and back to the list, again and again: what it takes, and how
// much memory each round leaves behind.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <fstream>

#include "corvel/main_window/testing/visitor.h"

namespace corvel {
namespace {

/// How much memory this process has, in kilobytes.
double resident() {
  std::ifstream file("/proc/self/statm");
  double all = 0, pages = 0;
  file >> all >> pages;
  return pages * static_cast<double>(sysconf(_SC_PAGESIZE)) / 1024;
}

void into_a_terminal_and_back(benchmark::State& state) {
  Visitor visitor;
  auto go = [&] {
    visitor.shown.type("enter");
    if (!visitor.open_terminal() || !visitor.leave_terminal())
      state.SkipWithError("not there and back");
  };
  visitor.sees("Локально");
  for (int i = 0; i < 20; ++i) go();
  const double before = resident();
  for (auto _ : state) go();
  state.counters["kB_left"] = (resident() - before) / static_cast<double>(state.iterations());
}
BENCHMARK(into_a_terminal_and_back)->Iterations(100)->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace corvel
