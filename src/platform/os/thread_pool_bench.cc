// How long work waits before a pool thread begins it.
#include <benchmark/benchmark.h>

#include <latch>

#include "platform/os/thread_pool.h"

namespace platform {
namespace {

void run_one_and_wait(benchmark::State& state) {
  // The pool outlives the iterations, so that later ones can find an idle worker and needn't pay
  // for starting a thread.
  ThreadPool pool;
  for (auto _ : state) {
    std::latch done(1);
    pool.run([&] { done.count_down(); });
    done.wait();
  }
}
BENCHMARK(run_one_and_wait)->Unit(benchmark::kMicrosecond);

void run_many(benchmark::State& state) {
  ThreadPool pool;
  for (auto _ : state) {
    std::latch done(10'000);
    for (int i = 0; i < 10'000; ++i) pool.run([&] { done.count_down(); });
    done.wait();
  }
  state.SetItemsProcessed(state.iterations() * 10'000);
}
// Wall time, because the jobs run on the pool's threads, whose processor time isn't counted for
// the benchmark's own.
BENCHMARK(run_many)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace platform
