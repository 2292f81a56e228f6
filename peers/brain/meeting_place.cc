#include "peers/brain/meeting_place.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/decimal.h"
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

/// Waits for one that is only just beginning or ending, or makes its deleted socket anew.
Result<> take_lock(const platform::File& lock, const platform::BrainPlace& place,
                   std::string_view instance, const platform::Clock& clock) {
  const base::Instant give_up = clock.now() + std::chrono::seconds(5);
  while (!TRY(disk().lock(lock, platform::Lock::Exclusive))) {
    if (answers(place)) return refuse_second(instance);
    if (clock.now() >= give_up) return refuse_unreachable(lock, place, instance);
    clock.sleep(std::chrono::milliseconds(50));
  }
  return {};
}

/// Whoever has to end us reads it there. A full disk is no reason not to start.
void sign(const platform::File& lock) {
  (void)platform::write_all(lock, fmt::format("{}\n", getpid()));
}

}  // namespace

MeetingPlace::MeetingPlace(std::string_view instance)
    : instance_(instance),
      place_(platform::brain_place(instance)),
      listener_(platform::Descriptor()) {}

Result<MeetingPlace> MeetingPlace::take(std::string_view instance, const platform::Clock& clock) {
  MeetingPlace taken(instance);
  Result<platform::File> lock = open_lock_file(taken.place_);
  if (!lock) {
    // The system's words don't say where; and "exists" is what a second brain hears.
    return base::fail(ErrorKind::Other, fmt::format("{}: {}", taken.place_.private_folders.back(),
                                                    lock.error().text));
  }
  TRY(take_lock(*lock, taken.place_, instance, clock));
  sign(*lock);
  taken.lock_ = *std::move(lock);
  TRY(taken.listen());
  return taken;
}

Result<> MeetingPlace::renew() {
  if (leads_here()) return {};
  // Never without a lock: a brain that begins now would take the place.
  platform::File lock = TRY(open_lock_file(place_));
  if (!has_lock(lock)) {
    if (!TRY(disk().lock(lock, platform::Lock::Exclusive))) return refuse_second(instance_);
    sign(lock);
    lock_ = std::move(lock);
  }
  return listen();
}

bool MeetingPlace::leads_here() const {
  auto found = disk().info(place_.socket);
  return found && found->identity == own_socket_;
}

bool MeetingPlace::has_lock(const platform::File& file) const {
  auto ours = disk().info(lock_);
  auto other = disk().info(file);
  return ours && other && ours->identity == other->identity;
}

Result<> MeetingPlace::listen() {
  // Another program's brain knows nothing of our lock.
  if (answers(place_)) return refuse_second(instance_);
  (void)disk().remove(place_.socket);  // listening fails if something is still there
  listener_ = TRY(platform::network().listen(place_.socket));
  own_socket_ = TRY(disk().info(place_.socket)).identity;
  return {};
}

void MeetingPlace::close() {
  if (leads_here()) (void)disk().remove(place_.socket);  // the next brain replaces one that stays
}

}  // namespace brain
