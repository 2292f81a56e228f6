/*
 * Holds one state for the whole process, built from the environment and handed out as a plain
 * pointer. Without pacing or a working log nothing is installed, and callers get null. Once
 * installed, the state is never replaced.
 */
#include "vantor/platform/stand_present.h"

#include <fmt/format.h>

#include <memory>

#include "platform/os/environment.h"

namespace vantor {
namespace {

std::unique_ptr<StandPresent>& installed() {
  static std::unique_ptr<StandPresent> state;
  return state;
}

}  // namespace

void StandPresent::note_present(Instant now) {
  std::lock_guard held(lock);
  last_present = now;
  double since = std::chrono::duration<double, std::milli>(now - start).count();
  // Written under the lock, so lines of two threads can't mix.
  if (log) log(fmt::format("{:.4f}\n", since));
}

void init_stand_present() {
  if (installed()) return;
  auto state = std::make_unique<StandPresent>();
  state->pacing = platform::environment_variable("ONDREL_CORVEL_STAND_PRESENT_HZ") == "60";
  if (auto path = platform::environment_variable("ONDREL_CORVEL_STAND_PRESENT_LOG"))
    state->log = create_trace_file(*path).value_or(nullptr);
  // A log file that can't be created counts as no log. Nothing is installed then, so a later call
  // reads the environment again.
  if (!state->pacing && !state->log) return;
  state->start = std::chrono::steady_clock::now();
  installed() = std::move(state);
}

StandPresent* stand_present() {
  return installed().get();
}

bool perf_enabled() {
  // Fixed at the first call; later changes to the variable have no effect.
  static const bool enabled = platform::environment_variable("ONDREL_PERF").has_value();
  return enabled;
}

}  // namespace vantor
