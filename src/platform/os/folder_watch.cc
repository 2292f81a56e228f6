#include "platform/os/folder_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include <cerrno>

#include "base/fatal.h"
#include "platform/os/path.h"

namespace platform {
namespace {

constexpr uint32_t name_changes = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO;
constexpr uint32_t content_changes = IN_MODIFY | IN_ATTRIB;
constexpr uint32_t folder_gone = IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT | IN_IGNORED;

uint32_t events_for(DWORD filter) {
  uint32_t events = IN_ONLYDIR | IN_DELETE_SELF | IN_MOVE_SELF;
  if (filter & (FILE_NOTIFY_CHANGE_FILE_NAME | FILE_NOTIFY_CHANGE_DIR_NAME)) events |= name_changes;
  if (filter & FILE_NOTIFY_CHANGE_LAST_WRITE) events |= content_changes;
  return events;
}

class FolderWatch : public Waitable {
 public:
  FolderWatch(Descriptor notices, DWORD filter) : notices_(std::move(notices)), filter_(filter) {}

  const Descriptor& descriptor() const override { return notices_; }

  bool is_signalled() override {
    alignas(inotify_event) char buffer[4096];
    while (!changed_) {
      ssize_t size = read(notices_.number(), buffer, sizeof buffer);
      if (size <= 0) break;
      for (ssize_t at = 0; at < size && !changed_;) {
        const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
        changed_ = is_wanted(*event);
        at += static_cast<ssize_t>(sizeof *event + event->len);
      }
    }
    return changed_;
  }

 private:
  bool is_wanted(const inotify_event& event) const {
    // After an overflow anything may have changed.
    if (event.mask & (folder_gone | IN_Q_OVERFLOW)) return true;
    if (event.len == 0) return false;  // the folder's own rights or times
    if (event.mask & content_changes) return true;
    return filter_ &
           (event.mask & IN_ISDIR ? FILE_NOTIFY_CHANGE_DIR_NAME : FILE_NOTIFY_CHANGE_FILE_NAME);
  }

  Descriptor notices_;
  DWORD filter_;
  bool changed_ = false;
};

HANDLE no_watch(DWORD error) {
  SetLastError(error);
  return INVALID_HANDLE_VALUE;
}

}  // namespace

HANDLE FindFirstChangeNotificationW(const char* folder, BOOL subtree, DWORD filter) {
  if (subtree) base::fatal("nothing watches a whole tree");
  if (!names_local_file(folder)) return no_watch(ERROR_PATH_NOT_FOUND);
  Descriptor notices(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  if (!notices) return no_watch(ERROR_NO_SYSTEM_RESOURCES);
  if (inotify_add_watch(notices.number(), folder, events_for(filter)) >= 0) {
    return new FolderWatch(std::move(notices), filter);
  }
  switch (errno) {
    case ENOENT:
    case ENOTDIR: return no_watch(ERROR_PATH_NOT_FOUND);
    case EACCES: return no_watch(ERROR_ACCESS_DENIED);
    default: return no_watch(ERROR_NO_SYSTEM_RESOURCES);
  }
}

BOOL FindCloseChangeNotification(HANDLE handle) {
  return CloseHandle(handle);
}

}  // namespace platform
