/*
 * Callers hand in a function that updates one PerfStats shared by the whole process, and it is
 * dropped uncalled while perf_enabled() is false.
 */
#include "vantor/render/perf_stats.h"

#include <algorithm>
#include <mutex>
#include <numeric>

#include "vantor/platform/stand_present.h"

namespace vantor {

void PerfStats::record_pass_counters(const PassCounters& counters) {
  ++frames;
  for (size_t i = 0; i < pass_kinds; ++i) batches[i] += counters[i];
  most_batches = std::max(most_batches, std::accumulate(counters.begin(), counters.end(), 0u));
}

void PerfStats::record_gpu_frame(uint64_t total_ns,
                                 const std::array<uint64_t, pass_kinds>& passes_ns) {
  gpu_frame_ns.push_back(total_ns);
  for (size_t i = 0; i < pass_kinds; ++i) gpu_pass_ns[i].push_back(passes_ns[i]);
}

void with_perf_stats(const std::function<void(PerfStats&)>& update) {
  if (!perf_enabled()) return;
  static std::mutex lock;
  static PerfStats stats;
  // Held while `update` runs, so `update` must not call with_perf_stats itself: one thread can't
  // lock this mutex twice.
  std::lock_guard held(lock);
  update(stats);
}

}  // namespace vantor
