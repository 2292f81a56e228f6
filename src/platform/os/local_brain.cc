/*
 * Turns the name of a pipe into the path of a Unix socket and connects to it. The instance is cut
 * out of the name, brain_place() picks the folders for it, and these are checked before the
 * connect. The user at the other end can be asked only afterwards, so the socket is handed out
 * last.
 */
#include "platform/os/local_brain.h"

#include <fmt/format.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>

#include "platform/os/disk.h"
#include "platform/os/environment.h"
#include "platform/os/network.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

constexpr std::string_view pipe_prefix = "ondrel-mux.";
/// A longer folder leaves no room for the names of its sockets.
constexpr size_t longest_folder = 84;

Result<> check_private(const std::string& folder) {
  FileInfo info = TRY(disk().info(folder));
  // The mask covers all rights of group and others: 0700 passes, 0750 doesn't.
  if (info.kind == FileKind::Folder && info.owner == geteuid() && (info.mode & 077) == 0) return {};
  return base::fail(ErrorKind::AccessDenied,
                    fmt::format("{} is not a private folder of this user", folder));
}

/// "main" of "ondrel-mux.main.S-1-5-..."; empty for a name that is no pipe of this user.
std::string_view instance_of(std::string_view pipe) {
  std::string suffix = "." + user_sid();
  if (!pipe.starts_with(pipe_prefix) || !pipe.ends_with(suffix)) return {};
  pipe.remove_prefix(pipe_prefix.size());
  // Prefix and suffix may share a dot: "ondrel-mux.S-1-5-21-0-0-0-1000" passes both tests for user
  // 1000, yet the rest is one character shorter than the suffix, and cutting that off would run
  // past the beginning.
  if (pipe.size() <= suffix.size()) return {};
  pipe.remove_suffix(suffix.size());
  // The instance becomes the name of a folder, so it must stay a single name.
  bool leaves_its_folder = pipe.find('/') != pipe.npos || pipe == "." || pipe == "..";
  return leaves_its_folder ? std::string_view() : pipe;
}

}  // namespace

BrainPlace brain_place(std::string_view instance) {
  BrainPlace place;
  std::string folder = join_path(join_path(home_folder(), ".local/state/ondrel/mux"), instance);
  if (folder.size() > longest_folder) {
    std::string shared = fmt::format("/tmp/ondrel-{}", geteuid());
    folder = join_path(shared, instance);
    // Anyone may create folders in /tmp, so the one for this user has to be checked as well as the
    // instance's.
    place.private_folders.push_back(std::move(shared));
  }
  place.socket = join_path(folder, "brain.sock");
  place.private_folders.push_back(std::move(folder));
  return place;
}

std::string user_sid() {
  return fmt::format("S-1-5-21-0-0-0-{}", geteuid());
}

Result<Socket> connect_named_pipe(std::string_view name) {
  std::string_view instance = instance_of(name);
  if (instance.empty()) return std::unexpected(base::system_error(ENOENT));
  BrainPlace place = brain_place(instance);
  // Outermost first: once a folder is known to be private, no other ordinary user can exchange
  // what lies inside.
  for (const std::string& folder : place.private_folders) TRY(check_private(folder));
  Socket socket =
      TRY(network().connect(place.socket, base::Instant::clock::now() + std::chrono::seconds(3)));
  if (TRY(socket.peer_user()) != geteuid()) {
    return base::fail(ErrorKind::AccessDenied,
                      fmt::format("{} belongs to another user", place.socket));
  }
  return socket;
}

}  // namespace platform
