#include "peers/brain/meeting_place.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/decimal.h"
#include "platform/os/local_brain.h"
#include "platform/os/network.h"

namespace brain {

using base::ErrorKind;
using base::Result;
using platform::disk;

namespace {

/// Clients refuse a folder to which anybody else has a right.
Result<platform::File> open_private_folder(const std::string& path) {
  TRY(platform::create_folders(path));
  platform::File folder = TRY(disk().open(path, platform::Open::Folder));
  if (TRY(disk().info(folder)).owner != geteuid()) {
    return base::fail(ErrorKind::AccessDenied, "it belongs to another user");
  }
  if (fchmod(folder.number(), 0700) != 0) return platform::last_failure();
  return folder;
}

/// Whoever has its lock is the instance's brain.
Result<platform::File> open_lock_file(const platform::BrainPlace& place) {
  platform::File folder;
  for (const std::string& path : place.private_folders) folder = TRY(open_private_folder(path));
  return disk().open({folder, "brain.lock"}, platform::Open::ReadWrite);
}

std::unexpected<base::Error> refuse_second(std::string_view instance) {
  return base::fail(ErrorKind::Exists, fmt::format("a brain '{}' is running already", instance));
}

/// A brain whose socket was deleted lives on with its shells, and only its user can say whether
/// they matter.
std::unexpected<base::Error> refuse_unreachable(const platform::File& lock,
                                                const platform::BrainPlace& place,
                                                std::string_view instance) {
  const std::string text = platform::read_all(lock, 20).value_or("");
  const auto process = base::decimal<pid_t>(std::string_view(text).substr(0, text.find('\n')));
  return base::fail(
      ErrorKind::Other,
      fmt::format(
          "a brain '{}' is running that nobody can reach: {} is gone. This ends it, and the "
          "shells in it: {}",
          instance, place.socket, process ? fmt::format("kill {}", *process) : "pkill -x brain"));
}

bool answers(const platform::BrainPlace& place) {
  base::Instant soon = base::Instant::clock::now() + std::chrono::seconds(1);
  return platform::network().connect(place.socket, soon).has_value();
}

/// Waits for one that is only just beginning or ending.
Result<> take_lock(const platform::File& lock, const platform::BrainPlace& place,
                   std::string_view instance, const platform::Clock& clock) {
  const base::Instant give_up = clock.now() + std::chrono::seconds(3);
  while (!TRY(disk().lock(lock, platform::Lock::Exclusive))) {
    if (answers(place)) return refuse_second(instance);
    if (clock.now() >= give_up) return refuse_unreachable(lock, place, instance);
    clock.sleep(std::chrono::milliseconds(50));
  }
  // Another program's brain knows nothing of our lock.
  if (answers(place)) return refuse_second(instance);
  return {};
}

}  // namespace

Result<MeetingPlace> MeetingPlace::take(std::string_view instance, const platform::Clock& clock) {
  platform::BrainPlace place = platform::brain_place(instance);
  Result<platform::File> lock = open_lock_file(place);
  if (!lock) {
    // The system's words don't say where; and "exists" is what a second brain hears.
    return base::fail(ErrorKind::Other,
                      fmt::format("{}: {}", place.private_folders.back(), lock.error().text));
  }
  TRY(take_lock(*lock, place, instance, clock));
  // Whoever has to end us reads it there. A full disk is no reason not to start.
  (void)platform::write_all(*lock, fmt::format("{}\n", getpid()));

  (void)disk().remove(place.socket);  // listening fails if something is still there
  platform::Listener listener = TRY(platform::network().listen(place.socket));
  return MeetingPlace(*std::move(lock), std::move(listener), std::move(place.socket));
}

void MeetingPlace::close() {
  (void)disk().remove(socket_);  // the next brain replaces one that stays
}

}  // namespace brain
