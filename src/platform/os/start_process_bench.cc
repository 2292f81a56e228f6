// What a start costs the thread that asks for it, alone and in a process that
// holds much memory, where fork() would copy the page tables first.
#include <benchmark/benchmark.h>

#include <chrono>
#include <string>

#include "platform/os/child.h"

namespace platform {
namespace {

void start(benchmark::State& state) {
  std::string held(static_cast<size_t>(state.range(0)) << 20, 'x');
  benchmark::DoNotOptimize(held.data());
  for (auto _ : state) {
    auto begin = std::chrono::steady_clock::now();
    Child child = start_child({.program = "/bin/true"}).value();
    state.SetIterationTime(
        std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count());
  }
}
BENCHMARK(start)->ArgName("MiB")->Arg(0)->Arg(1024)->UseManualTime()->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace platform
