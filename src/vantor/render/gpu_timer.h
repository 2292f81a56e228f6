// How long the GPU takes for a frame and its passes. The answers arrive some
// frames later; nothing ever waits for them.
#pragma once
#include <array>
#include <cstddef>
#include <vector>

#include "platform/gpu/context.h"
#include "vantor/render/perf_stats.h"

namespace vantor {

class GpuTimer {
 public:
  static constexpr size_t most_marks = 511;  // a frame, the closing one not counted

  void begin_frame(platform::gpu::Context& context);
  /// What was drawn since the last mark is of this kind.
  void mark(platform::gpu::Context& context, PassKind kind);
  void end_frame(platform::gpu::Context& context);

 private:
  struct Slot {
    std::vector<platform::gpu::Timestamp> stamps;  // kept for the next frames
    std::vector<PassKind> kinds;                   // of the stamps set in this frame
    bool pending = false;                          // closed, and not read yet
  };

  void stamp(platform::gpu::Context& context, PassKind kind);
  /// False while the GPU hasn't got that far.
  static bool resolve(platform::gpu::Context& context, Slot& slot);

  std::array<Slot, 4> slots_;  // used in turn
  size_t current_ = 0;
};

}  // namespace vantor
