// What a question to a server's owner costs beside the same `ssh` command run by hand, taking turns
// so that both meet the same machine: owner_requests
#include <fmt/format.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <vector>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "corvel/owner/ask_owner.h"
#include "corvel/owner/owner_session.h"
#include "corvel/provision/server_programs.h"
#include "corvel/provision/testing/owned_server.h"
#include "corvel/servers/profile_changes.h"
#include "platform/os/disk.h"
#include "platform/os/temporary.h"

using namespace corvel;
namespace owner = headless::owner;

namespace {

constexpr int rounds = 30;

double measure(const std::function<void()>& once) {
  auto begin = std::chrono::steady_clock::now();
  once();
  return bench::time_since(begin);
}

// CreateNew means that each name can be written once in a folder.
void write(const std::string& path, std::string_view text) {
  auto file = platform::disk().open(path, platform::Open::CreateNew).value();
  platform::write_all(file, text).value();
}

/// The shell's line for it. All files that it needs lie in the folder.
std::string command_by_hand(const std::string& folder, const headless::profile::Address& route,
                            const owner::OwnerRequest& request) {
  // The request becomes the standard input of `ssh`, the relay program its remote command, and the
  // server's key the one known host. The brackets are how OpenSSH writes a host with a port of its
  // own.
  write(folder + "/request", encode_owner_request(route, json::to_value(request)).value());
  write(folder + "/program", owner_relay());
  write(folder + "/known_hosts",
        fmt::format("[127.0.0.1]:{} {}\n", route.target.port, route.key.line));
  // `-F none` keeps the user's own configuration out of the comparison. The local shell expands
  // `$(cat program)`, so the whole program text goes over as the remote command. Each run
  // overwrites `reply`.
  return fmt::format(
      "cd {} && ssh -F none -p {} -i {} -o UserKnownHostsFile=known_hosts deck@127.0.0.1 "
      "\"$(cat program)\" <request >reply",
      folder, route.target.port, *route.target.identity);
}

}  // namespace

int main() {
  auto server = bench::must(OwnedServer::start());
  auto folder =
      platform::TemporaryFolder::create(platform::temporary_folder_path(), "owner-bench-").value();
  auto profile = add_management_profile(folder.path(), server.route(), {}).value();
  // Opened once and outside the timing, so the rounds measure requests over a session that exists
  // already, while each command by hand starts `ssh` anew.
  OwnerSession session = open_owner_session(folder.path(), profile.route.id, {})->session;
  const owner::OwnerRequest look{.instance = profile.route.instance};
  // The files are written here, once, so the timed command only reads them.
  std::string command = command_by_hand(folder.path(), profile.route, look);

  std::vector<double> ours, by_hand;
  for (int round = 0; round < rounds; ++round) {
    ours.push_back(
        measure([&] { bench::must(run_owner_request(session, folder.path(), look, {})); }));
    by_hand.push_back(measure([&] {
      if (std::system(command.c_str()) != 0) base::fatal("ssh failed");
    }));
  }
  // The median keeps a few slow rounds from moving the result. A request of 60 ms beside a command
  // of 50 ms prints as 1.20 times as long.
  const double request = bench::median(ours), command_time = bench::median(by_hand);
  fmt::print("request {:.0f} ms, ssh by hand {:.0f} ms: {:.2f} times as long\n", request,
             command_time, request / command_time);
}
