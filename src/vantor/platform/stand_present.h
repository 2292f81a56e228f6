// For the test stand: frames shown at an even rate, and the times at which they
// were. `main` calls `init_stand_present` before there is an application; the
// renderer asks for the state at every frame that it shows.
#pragma once
#include <cstdint>
#include <mutex>
#include <optional>

#include "vantor/platform/dispatcher.h"
#include "vantor/platform/trace_file.h"

namespace vantor {

struct StandPresent {
  static constexpr uint32_t rate = 60;  // frames a second

  std::mutex lock;  // for all below
  /// Wait for the next tick of the rate before showing a frame.
  bool pacing = false;
  Instant start;
  uint64_t next_tick = 0;
  std::optional<Instant> last_present;
  /// Empty without a log.
  WriteLine log;

  /// A frame was shown: remembers when, and writes it down. Takes the lock.
  void note_present(Instant now);
};

/// Reads ONDREL_CORVEL_STAND_PRESENT_HZ ("60" turns pacing on) and
/// ONDREL_CORVEL_STAND_PRESENT_LOG (a file). With neither there is no state.
void init_stand_present();
/// Null outside of the test stand.
StandPresent* stand_present();

/// Whether ONDREL_PERF is set, to whatever value. Read once.
bool perf_enabled();

}  // namespace vantor
