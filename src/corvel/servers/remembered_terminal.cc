/*
 * Decides which terminal the next start opens and keeps that record in step with the pool.
 * prepare_first_terminal checks the brain, holds clients off, puts the brain into the pool and
 * only then updates the record. The forgetting functions go the other way and put the list of
 * servers in place of a terminal.
 */
#include "corvel/servers/remembered_terminal.h"

#include <algorithm>

#include "corvel/profile/profile_state.h"
#include "corvel/servers/pool_file.h"
#include "corvel/servers/source.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::ExactTerminal;
using headless::is_terminal_identity;
using headless::LastActive;
using headless::ServersList;

namespace {

// One bad pane refuses the whole brain. The list must not be empty because terminal_to_open takes
// its front.
Result<> check(const RunningBrain& brain) {
  bool good = is_terminal_identity(brain.instance) && is_terminal_identity(brain.instance_uuid) &&
              is_terminal_identity(brain.boot_id) && !brain.live_panes.empty() &&
              std::ranges::all_of(brain.live_panes, is_terminal_identity);
  if (good) return {};
  return base::fail(ErrorKind::InvalidData, "the brain names no terminal that can be opened");
}

/// The default instance has no name in a source.
SourceKind source_of(const RunningBrain& brain) {
  return headless::LocalMux{brain.instance == "main" ? "" : brain.instance};
}

/// The record for this brain: of the pane that was remembered if it still lives.
ExactTerminal terminal_to_open(const RunningBrain& brain, const ExactTerminal* remembered) {
  ExactTerminal terminal{
      .source = source_of(brain),
      .pinned = true,  // the source is in the pool
      .instance = brain.instance,
      .uuid = brain.instance_uuid,
      .boot = brain.boot_id,
      .pane = brain.live_panes.front(),
  };
  bool is_here =
      remembered && remembered->uuid == terminal.uuid && remembered->boot == terminal.boot;
  // is_here is false for a null pointer, so remembered is only followed when there is one.
  bool still_lives =
      is_here && std::ranges::find(brain.live_panes, remembered->pane) != brain.live_panes.end();
  if (still_lives) terminal.pane = remembered->pane;
  return terminal;
}

Result<> remember(const std::string& config_dir, const RunningBrain& brain) {
  StateStore store(last_active_path(config_dir));
  TRY(store.claim());  // also moves a damaged file out of the way
  auto saved = store.load<LastActive>();
  // Points into saved, which must outlive it. A failed load or a missing record counts as nothing
  // remembered.
  const ExactTerminal* remembered =
      saved && *saved ? std::get_if<ExactTerminal>(&(*saved)->value) : nullptr;
  // A terminal on another machine stays as it was left; this brain can't tell whether it still
  // lives.
  if (remembered && !is_local(remembered->source)) return {};
  ExactTerminal terminal = terminal_to_open(brain, remembered);
  // An equal record is not written again, so its revision stays.
  if (remembered && *remembered == terminal) return {};
  return store.save_checked<LastActive>(terminal);
}

}  // namespace

void forget_terminal(const StateStore& store,
                     const std::function<bool(const ExactTerminal&)>& is_it) {
  (void)store.revise<LastActive>([&](const LastActive& saved) -> std::optional<LastActive> {
    // An empty result leaves the record as it is.
    const auto* terminal = std::get_if<ExactTerminal>(&saved);
    return terminal && is_it(*terminal) ? std::optional<LastActive>(ServersList{}) : std::nullopt;
  });
}

void forget_terminals_of_source(const std::string& config_dir, const SourceKind& source) {
  forget_terminal(StateStore(last_active_path(config_dir)), [&](const ExactTerminal& terminal) {
    const auto* place = std::get_if<headless::FleetPlace>(&terminal.source);
    // A fleet place is compared by its parent, any other terminal by its own source.
    return (place && place->parent ? *place->parent : terminal.source) == source;
  });
}

Result<FirstTerminal> prepare_first_terminal(const std::string& config_dir,
                                             const RunningBrain& brain,
                                             const platform::Clock& clock) {
  TRY(check(brain));
  // Has to stay in a variable: it holds clients off until both files are done.
  std::optional<platform::File> clients_wait = TRY(hold_off_clients(config_dir, clock));
  if (!clients_wait) return FirstTerminal::ClientRuns;
  SourceKind source = source_of(brain);
  // Comes before the record, which claims that its source is in the pool. If the pool refuses the
  // brain, the record stays untouched.
  TRY(add_to_pool(config_dir, {source, source_display_label(source)}));
  TRY(remember(config_dir, brain));
  return FirstTerminal::Ready;
}

}  // namespace corvel
