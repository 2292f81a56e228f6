#include "peers/brain/meeting_place.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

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

}  // namespace

Result<MeetingPlace> MeetingPlace::take(std::string_view instance) {
  platform::BrainPlace place = platform::brain_place(instance);
  Result<platform::File> lock = open_lock_file(place);
  if (!lock) {
    // The system's words don't say where; and "exists" is what a second brain hears.
    return base::fail(ErrorKind::Other,
                      fmt::format("{}: {}", place.private_folders.back(), lock.error().text));
  }
  if (!TRY(disk().lock(*lock, platform::Lock::Exclusive))) return refuse_second(instance);
  // Another program's brain knows nothing of our lock.
  base::Instant soon = base::Instant::clock::now() + std::chrono::seconds(1);
  if (platform::network().connect(place.socket, soon)) return refuse_second(instance);

  (void)disk().remove(place.socket);  // listening fails if something is still there
  platform::Listener listener = TRY(platform::network().listen(place.socket));
  return MeetingPlace(*std::move(lock), std::move(listener), std::move(place.socket));
}

void MeetingPlace::close() {
  (void)disk().remove(socket_);  // the next brain replaces one that stays
}

}  // namespace brain
