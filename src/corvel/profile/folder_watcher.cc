/*
 * Calls a callback at once and again whenever a folder may have changed, usually on a detached
 * thread. Each pass of the loop makes fresh change handles, runs the callback and then sleeps on
 * the stop event together with those handles. While the folder is missing, the handles belong to
 * its nearest existing ancestor; with no handles at all, the sleep ends after a second. Thread and
 * owner share the stop event, so either may go first.
 */
#include "corvel/profile/folder_watcher.h"

#include <optional>

#include "base/thread.h"
#include "platform/os/disk.h"
#include "platform/os/folder_watch.h"
#include "platform/os/path.h"

namespace corvel {

using namespace platform;
using base::Result;

namespace {

constexpr DWORD retry_milliseconds = 1000;

SharedHandle shared(HANDLE handle) {
  return {handle, [](HANDLE last) { CloseHandle(last); }};
}

/// Null on failure, with the reason in GetLastError().
SharedHandle watch(const std::string& folder, DWORD changes) {
  HANDLE handle = FindFirstChangeNotificationW(folder.c_str(), false, changes);
  return handle == INVALID_HANDLE_VALUE ? nullptr : shared(handle);
}

std::optional<std::string> folder_above(std::string_view folder) {
  auto parent = parent_path(folder);
  if (!parent || parent->empty()) return std::nullopt;
  return std::string(*parent);
}

bool is_folder(const std::string& path) {
  Result<FileInfo> info = disk().info(path);
  return info && info->kind == FileKind::Folder;
}

/// Watches the nearest ancestor of a missing folder, for the folder's coming.
std::vector<SharedHandle> watch_for_creation(std::string missing) {
  // With only `/r` there and `/r/a/b` wanted, `/r/a` can't be watched, so `missing` becomes `/r/a`
  // and `/r` is watched. Once `a` appears, the next pass starts again from the full path and gets
  // a level closer.
  while (auto parent = folder_above(missing)) {
    if (SharedHandle handle = watch(*parent, FILE_NOTIFY_CHANGE_DIR_NAME)) {
      // Made before the watch began: there may be no further notice.
      if (is_folder(missing)) return {};
      return {std::move(handle)};
    }
    if (GetLastError() != ERROR_PATH_NOT_FOUND) return {};
    missing = std::move(*parent);
  }
  return {};
}

/// Waits for the stop event or a change: how the watch ended, if it did.
std::optional<WatchEnd> wait_for_change(const SharedHandle& stop,
                                        const std::vector<SharedHandle>& watched) {
  // The stop event comes first because the wait reports the lowest signalled index: a stop wins
  // over a change that arrives with it.
  std::vector<HANDLE> handles{stop.get()};
  for (const SharedHandle& handle : watched) handles.push_back(handle.get());
  DWORD patience = watched.empty() ? retry_milliseconds : INFINITE;
  DWORD signalled =
      WaitForMultipleObjects(static_cast<DWORD>(handles.size()), handles.data(), false, patience);
  if (signalled == WAIT_FAILED) {
    // One bad handle fails the whole wait, so the stop event is tried alone. If that works, the
    // second spent here keeps the loop from spinning, and the next pass makes new handles.
    signalled = WaitForSingleObject(stop.get(), retry_milliseconds);
    if (signalled == WAIT_FAILED) return WatchEnd::Failed;
  }
  if (signalled == WAIT_OBJECT_0) return WatchEnd::Stopped;
  return std::nullopt;
}

}  // namespace

Result<SharedHandle> new_shared_event() {
  HANDLE event = CreateEventW(nullptr, true, false, nullptr);
  if (!event) return std::unexpected(windows_error(GetLastError()));
  return shared(event);
}

std::vector<SharedHandle> watch_config_dir(const std::string& folder) {
  // First the parent, so that the folder can't be renamed unseen.
  SharedHandle above;
  if (auto parent = folder_above(folder)) above = watch(*parent, FILE_NOTIFY_CHANGE_DIR_NAME);
  SharedHandle itself = watch(folder, FILE_NOTIFY_CHANGE_LAST_WRITE | FILE_NOTIFY_CHANGE_FILE_NAME |
                                          FILE_NOTIFY_CHANGE_DIR_NAME);
  if (!itself) {
    // This is still the error of the watch on `folder`, because the parent's watch, whose failure
    // is tolerated, was tried before it.
    if (GetLastError() == ERROR_PATH_NOT_FOUND) return watch_for_creation(folder);
    return {};
  }
  std::vector<SharedHandle> handles{std::move(itself)};
  if (above) handles.push_back(std::move(above));
  return handles;
}

WatchEnd watch_folder(const std::string& folder, const SharedHandle& stop,
                      const std::function<bool()>& look) {
  while (true) {
    // Before the look, so that it misses no change.
    std::vector<SharedHandle> watched = watch_config_dir(folder);
    // The stop event is not asked before this, so `look` runs at least once. It also runs after a
    // mere timeout.
    if (!look()) return WatchEnd::Finished;
    if (auto end = wait_for_change(stop, watched)) return *end;
  }
}

Result<FolderWatcher> FolderWatcher::start(std::string thread_name, const std::string& folder,
                                           Body body) {
  // Made absolute now, so that a later change of the current directory doesn't move the watch.
  std::string whole_path = TRY(absolute_path(folder));
  SharedHandle stop = TRY(new_shared_event());
  // Nobody joins the thread, so `body` must own what it uses or be sure that it lives long enough.
  auto run = [folder = std::move(whole_path), stop, body = std::move(body)] { body(folder, stop); };
  TRY(base::Thread::start(std::move(thread_name), std::move(run))).detach();
  return FolderWatcher(std::move(stop));
}

FolderWatcher::~FolderWatcher() {
  if (stop_) SetEvent(stop_.get());
}

Result<FolderChanges> watch_folder_and_notify(std::string thread_name, const std::string& folder) {
  auto [sender, receiver] = base::channel<std::monostate>(base::unbounded);
  auto body = [sender = std::move(sender)](const std::string& path, const SharedHandle& stop) {
    watch_folder(path, stop, [&] { return sender.send({}) == base::ChannelStatus::Done; });
  };
  FolderWatcher watcher =
      TRY(FolderWatcher::start(std::move(thread_name), folder, std::move(body)));
  return FolderChanges{std::move(watcher), std::move(receiver)};
}

}  // namespace corvel
