#include "corvel/launch/start_state.h"

#include <utility>

#include "corvel/connect/restore_worker.h"
#include "corvel/profile/config_dir.h"
#include "corvel/profile/profile_file.h"
#include "corvel/profile/warn.h"
#include "headless/records/last_active.h"

namespace corvel {

namespace {

template <class T>
std::optional<T> load(const StateStore& store) {
  base::Result<std::optional<VersionedDoc<T>>> doc = store.load<T>();
  if (!doc) warn(doc.error().text);
  if (!doc || !*doc) return std::nullopt;
  return std::move((*doc)->value);
}

std::optional<RememberedTerminal> open_remembered(const std::string& config_dir,
                                                  ProfileState& profile) {
  if (!profile.auto_entry.exchange(false)) return std::nullopt;
  auto last_active = load<headless::LastActive>(profile.last_active);
  auto* terminal = last_active ? std::get_if<headless::ExactTerminal>(&*last_active) : nullptr;
  if (!terminal) return std::nullopt;
  return RememberedTerminal{*terminal, spawn_restore_worker(config_dir, *terminal)};
}

}  // namespace

StartState read_start_state() {
  StartState state{.config_dir = resolve_config_dir()};
  if (!state.config_dir) return state;
  (void)create_profile_folder(*state.config_dir);  // whoever needs it says so
  state.profile = take_start_locks(*state.config_dir);
  if (!state.profile) return state;
  state.remembered = open_remembered(*state.config_dir, *state.profile);
  state.geometry = load<placement::Snapshot>(state.profile->geometry);
  if (state.geometry && !state.geometry->is_valid()) state.geometry.reset();
  return state;
}

}  // namespace corvel
