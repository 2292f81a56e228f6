/*
 * Times the GPU by placing stamps among its commands and reading them back in later frames. A
 * frame's stamps all go to the slot at current_; end_frame then moves on to the next of four and
 * tries to resolve those still pending. A slot that comes round again unread gets one last try
 * before it counts as dropped.
 */
#include "vantor/render/gpu_timer.h"

#include <algorithm>

namespace vantor {

void GpuTimer::begin_frame(platform::gpu::Context& context) {
  Slot& slot = slots_[current_];
  if (slot.pending && !resolve(context, slot))
    with_perf_stats([](PerfStats& stats) { ++stats.dropped_gpu_frames; });
  slot.pending = false;
  slot.kinds.clear();
  stamp(context, PassKind::FrameStart);
}

void GpuTimer::mark(platform::gpu::Context& context, PassKind kind) {
  // FrameStart is counted too, so 510 marks fit; time after the last of them goes to Rest with the
  // closing stamp.
  if (slots_[current_].kinds.size() < most_marks) stamp(context, kind);
}

void GpuTimer::end_frame(platform::gpu::Context& context) {
  stamp(context, PassKind::Rest);
  slots_[current_].pending = true;
  current_ = (current_ + 1) % slots_.size();
  for (Slot& slot : slots_) {
    if (slot.pending && resolve(context, slot)) slot.pending = false;
  }
}

void GpuTimer::stamp(platform::gpu::Context& context, PassKind kind) {
  Slot& slot = slots_[current_];
  if (slot.kinds.size() == slot.stamps.size()) slot.stamps.emplace_back();
  context.mark_time(slot.stamps[slot.kinds.size()]);
  slot.kinds.push_back(kind);
}

bool GpuTimer::resolve(platform::gpu::Context& context, Slot& slot) {
  std::array<uint64_t, pass_kinds> passes{};
  uint64_t first = 0;
  uint64_t last = 0;
  for (size_t i = 0; i < slot.kinds.size(); ++i) {
    std::optional<uint64_t> time = context.time_of(slot.stamps[i]);
    if (!time) return false;
    if (i == 0) {
      first = last = *time;
      continue;
    }
    // Keeps the unsigned difference from wrapping if a stamp runs backwards: 100, 90, 130 gives 0
    // and 30.
    uint64_t later = std::max(last, *time);
    passes[static_cast<size_t>(slot.kinds[i])] += later - last;
    last = later;
  }
  with_perf_stats([&](PerfStats& stats) { stats.record_gpu_frame(last - first, passes); });
  return true;
}

}  // namespace vantor
