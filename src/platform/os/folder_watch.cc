/*
 * Turns inotify's single stream of notices into separate handles to wait for. The watches share
 * one inotify descriptor and one list, both under one lock. Whichever watch is asked for its state
 * reads from the stream and sets the event of each watch that a notice concerns, its own or
 * another's. A waiter sleeps on an epoll descriptor that wakes for the shared stream or for the
 * watch's own event, and is_signalled() then tells whether this watch was meant.
 */
#include "platform/os/folder_watch.h"

#include <sys/epoll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <memory>
#include <mutex>
#include <vector>

#include "base/fatal.h"
#include "platform/os/path.h"

namespace platform {
namespace {

constexpr uint32_t name_changes = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO;
constexpr uint32_t content_changes = IN_MODIFY | IN_ATTRIB;
constexpr uint32_t folder_gone = IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT | IN_IGNORED;

uint32_t events_for(DWORD filter) {
  // With IN_ONLYDIR a path to a plain file fails with ENOTDIR, which the caller hears as "path not
  // found". IN_UNMOUNT and IN_IGNORED come without being asked for.
  uint32_t events = IN_ONLYDIR | IN_DELETE_SELF | IN_MOVE_SELF;
  if (filter & (FILE_NOTIFY_CHANGE_FILE_NAME | FILE_NOTIFY_CHANGE_DIR_NAME)) events |= name_changes;
  if (filter & FILE_NOTIFY_CHANGE_LAST_WRITE) events |= content_changes;
  return events;
}

class FolderWatch;

/// A user has few inotify instances, usually 128, so all watches of the process share one.
struct Shared {
  std::mutex lock;
  Descriptor notices;
  std::vector<FolderWatch*> watches;
};
Shared& shared() {
  static Shared& one = *new Shared;  // never destroyed: threads may still watch at exit
  return one;
}

/// Readable when one of them is.
Descriptor either(const Descriptor& a, const Descriptor& b) {
  Descriptor both(epoll_create1(EPOLL_CLOEXEC));
  epoll_event readable{.events = EPOLLIN, .data = {}};
  for (const Descriptor* one : {&a, &b}) {
    if (epoll_ctl(both.number(), EPOLL_CTL_ADD, one->number(), &readable) < 0) return Descriptor();
  }
  return both;
}

/// Whoever waits for one reads the notices for all.
class FolderWatch : public Waitable {
 public:
  /// Watches of the same folder have the same `number`.
  FolderWatch(int number, DWORD filter, std::unique_ptr<Waitable> changed, Descriptor news)
      : number_(number), filter_(filter), changed_(std::move(changed)), news_(std::move(news)) {}

  ~FolderWatch() override {
    auto& [lock, notices, watches] = shared();
    std::lock_guard held(lock);
    std::erase(watches, this);
    // inotify gives one number per folder, however often it is added. Removing it while another
    // watch still counts on it would silence that one, so only the last watch removes it.
    if (std::ranges::count(watches, number_, &FolderWatch::number_) == 0)
      inotify_rm_watch(notices.number(), number_);
  }

  const Descriptor& descriptor() const override { return news_; }

  bool is_signalled() override {
    auto& [lock, notices, watches] = shared();
    // Held until every event is set, so that no watch in the list can be destroyed meanwhile.
    std::lock_guard held(lock);
    alignas(inotify_event) char buffer[4096];
    // Doesn't block: with nothing to read the size is -1 and the loop is skipped. What doesn't fit
    // into the buffer stays in the stream and keeps the descriptor readable.
    ssize_t size = read(notices.number(), buffer, sizeof buffer);
    for (ssize_t at = 0; at < size;) {
      const auto* event = reinterpret_cast<const inotify_event*>(buffer + at);
      for (FolderWatch* watch : watches) {
        if (watch->is_wanted(*event)) SetEvent(watch->changed_.get());
      }
      // The length counts the name with its padding, so the next notice begins aligned.
      at += static_cast<ssize_t>(sizeof *event + event->len);
    }
    return changed_->is_signalled();
  }

 private:
  bool is_wanted(const inotify_event& event) const {
    if (event.mask & IN_Q_OVERFLOW) return true;  // anything may have changed
    if (event.wd != number_) return false;
    if (event.mask & folder_gone) return true;
    if (event.len == 0) return false;  // the folder's own rights or times
    if (event.mask & content_changes) return filter_ & FILE_NOTIFY_CHANGE_LAST_WRITE;
    return filter_ &
           (event.mask & IN_ISDIR ? FILE_NOTIFY_CHANGE_DIR_NAME : FILE_NOTIFY_CHANGE_FILE_NAME);
  }

  const int number_;
  const DWORD filter_;
  const std::unique_ptr<Waitable> changed_;
  const Descriptor news_;
};

HANDLE no_watch(DWORD error) {
  SetLastError(error);
  return INVALID_HANDLE_VALUE;
}

}  // namespace

HANDLE FindFirstChangeNotificationW(const char* folder, BOOL subtree, DWORD filter) {
  if (subtree) base::fatal("nothing watches a whole tree");
  if (!names_local_file(folder)) return no_watch(ERROR_PATH_NOT_FOUND);
  // A manual-reset event, which stays signalled after the first change.
  std::unique_ptr<Waitable> changed(CreateEventW(nullptr, true, false, nullptr));
  if (!changed) return no_watch(ERROR_NO_SYSTEM_RESOURCES);
  auto& [lock, notices, watches] = shared();
  std::lock_guard held(lock);
  if (!notices) notices = Descriptor(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  Descriptor news = either(notices, changed->descriptor());
  if (!news) return no_watch(ERROR_NO_SYSTEM_RESOURCES);
  // Without IN_MASK_ADD a second watch of the same folder would replace the events of the first.
  // As both now receive the union, is_wanted() has to sort by each watch's own filter.
  int number = inotify_add_watch(notices.number(), folder, events_for(filter) | IN_MASK_ADD);
  if (number >= 0) {
    // The list holds a bare pointer, which the destructor takes out again.
    return watches.emplace_back(
        new FolderWatch(number, filter, std::move(changed), std::move(news)));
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
