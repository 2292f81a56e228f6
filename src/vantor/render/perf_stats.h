// Where the time of frames goes, collected while ONDREL_PERF is set. Nothing
// reads it yet but a debugger.
#pragma once
#include <array>
#include <chrono>
#include <cstdint>
#include <functional>
#include <vector>

namespace vantor {

/// What a stretch of a frame's time, or a batch, was spent on.
enum class PassKind : uint8_t { FrameStart, Paths, Post, Sprites, Mesh, Quads, Rest };
inline constexpr size_t pass_kinds = 7;

using PassCounters = std::array<uint32_t, pass_kinds>;

struct PerfStats {
  uint64_t frames = 0;
  std::array<uint64_t, pass_kinds> batches{};
  uint32_t most_batches = 0;  // in one frame

  uint64_t skipped_paints = 0;  // the last frame was still on its way
  uint64_t latency_waits = 0;
  std::chrono::nanoseconds longest_latency_wait{};

  uint64_t dropped_gpu_frames = 0;  // whose times came too late
  std::vector<uint64_t> gpu_frame_ns;
  std::array<std::vector<uint64_t>, pass_kinds> gpu_pass_ns;

  void record_pass_counters(const PassCounters& counters);
  void record_gpu_frame(uint64_t total_ns, const std::array<uint64_t, pass_kinds>& passes_ns);
};

/// Calls `update` with the process's statistics, one thread at a time; does
/// nothing while ONDREL_PERF isn't set.
void with_perf_stats(const std::function<void(PerfStats&)>& update);

}  // namespace vantor
