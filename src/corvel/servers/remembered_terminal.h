// The terminal that the next start opens, in `far-v1/last-active-v1.json`. A running
// window saves it through ProfileState::last_active.
#pragma once
#include <functional>
#include <string>
#include <vector>

#include "base/result.h"
#include "corvel/profile/state_store.h"
#include "headless/records/last_active.h"
#include "platform/os/clock.h"

namespace corvel {

/// The next start opens the list of servers in place of a terminal that `is_it` knows. Failures are
/// dropped.
void forget_terminal(const StateStore& store,
                     const std::function<bool(const headless::ExactTerminal&)>& is_it);

/// After a server was forgotten: a terminal there, or at a fleet place behind it, is
/// no longer opened at the next start. Failures are dropped.
void forget_terminals_of_source(const std::string& config_dir, const headless::SourceKind& source);

/// A brain on this machine, as its hello and its session tell of it.
struct RunningBrain {
  std::string instance;
  std::string instance_uuid;
  std::string boot_id;
  /// The panes that have not ended, the one to open first. At least one.
  std::vector<std::string> live_panes;
};

enum class FirstTerminal {
  Ready,
  /// Nothing was changed: what runs decides what is opened next.
  ClientRuns,
};

/// For the program that starts a brain and then the client: makes sure that the client
/// opens a terminal: the one that was left if it lives on another machine or still lives here,
/// else one of this brain. The pool of connections gets the brain if it is missing there.
base::Result<FirstTerminal> prepare_first_terminal(
    const std::string& config_dir, const RunningBrain& brain,
    const platform::Clock& clock = platform::system_clock());

}  // namespace corvel
