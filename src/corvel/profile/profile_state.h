// What a running client holds of the configuration folder: the state files that
// clients share, and the lock that tells the others it runs.
#pragma once
#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "corvel/profile/state_store.h"
#include "corvel/profile/state_writer.h"
#include "platform/os/disk.h"

namespace corvel {

/// Where the state files lie in the configuration folder.
std::string geometry_path(std::string_view config_dir);
std::string last_active_path(std::string_view config_dir);

/// One per process. It belongs to the main window and goes with it, so that the next client comes
/// back to the terminal although this one still shows a file.
struct ProfileState {
  ProfileState(std::string_view config_dir, platform::File windows_lock, bool auto_entry)
      : geometry(geometry_path(config_dir)),
        last_active(last_active_path(config_dir)),
        windows_lock(std::move(windows_lock)),
        auto_entry(auto_entry) {}

  /// Where the main window is.
  StateStore geometry;
  /// The terminal that the next start opens.
  StateStore last_active;
  /// Shared with every other running client.
  platform::File windows_lock;
  /// No other client ran at the launch, so the remembered terminal may be opened.
  /// Whoever does it takes the flag: `auto_entry.exchange(false)`.
  std::atomic<bool> auto_entry;
  /// Writes what needs no answer at once. It is destroyed first, because its work uses the stores.
  StateWriter writer;
};

/// Makes the folder and joins the running clients. Where that fails, it prints why
/// and gives null: the client then runs without saved state.
std::shared_ptr<ProfileState> take_start_locks(
    const std::string& config_dir, const platform::Clock& clock = platform::system_clock());

/// For programs that prepare state before a client starts: while the returned
/// lock is held, none can. None is returned when a client runs already.
base::Result<std::optional<platform::File>> hold_off_clients(
    const std::string& config_dir, const platform::Clock& clock = platform::system_clock());

}  // namespace corvel
