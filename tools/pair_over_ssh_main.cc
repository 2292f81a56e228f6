// pair_over_ssh LOGIN@HOST:PORT KEY_FILE < INVITATION
//
// Adds a server to those that the client manages over SSH, trusting the key that it shows, and
// pairs the client with the gateway there. The invitation is one that the gateway's owner has
// issued; whoever tries this also has to let the device in at the gateway. Prints the id of the new
// route.
#include <fmt/format.h>

#include <chrono>
#include <iostream>
#include <iterator>

#include "base/decimal.h"
#include "corvel/connect/ssh_pairing.h"
#include "corvel/profile/config_dir.h"
#include "corvel/servers/ssh_route.h"
#include "corvel/ssh/probe.h"
#include "corvel/ssh/resolve.h"
#include "corvel/ssh/run.h"
#include "headless/records/invitation.h"
#include "platform/os/process_setup.h"
#include "platform/os/random.h"

using namespace corvel;
using base::Result;

namespace {

// Logs in with the key file and the host key already in the route, so route.key must be set
// before. The 20 seconds are counted from the start of this function, and a failed login fails the
// whole pairing.
Result<uint32_t> ask_uid(const OpenSshClient& client, const profile::Address& route) {
  SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(20)};
  SshCommand command = TRY(build_key_only_command(client, route.target, route.key, "id -u"));
  std::string reply = TRY(run_ssh_command(std::move(command), "", deadline));
  return base::decimal<uint32_t>(reply).value_or(0);
}

Result<SshRoute> make_route(std::string_view server, const char* key_file,
                            const headless::PairingInvitation& invitation) {
  OpenSshClient client = TRY(locate_openssh_client());
  SshEntry entry = TRY(parse_ssh_entry(server));
  // Without a port in the entry 22 is taken, and without a user the login stays empty.
  profile::Address route{.id = TRY(platform::random_hex(16)),
                         .target = {.host = entry.host,
                                    .port = entry.port.value_or(22),
                                    .login = entry.user.value_or(""),
                                    .identity = key_file},
                         .instance = "main"};
  // The order matters: ask_uid() builds its command with the key that is stored here.
  route.key = TRY(probe_host_keys(client, route.target, nullptr));
  route.uid = TRY(ask_uid(client, route));
  profile::Pair gateway{.id = TRY(platform::random_hex(16)), .fingerprint = invitation.fingerprint};
  // An address that can't be parsed is no error: the endpoint then keeps its default, and the
  // route's port below is taken from that.
  if (auto address = platform::SocketAddress::parse(invitation.dial)) gateway.endpoint = *address;
  route.port = gateway.endpoint.port;
  return SshRoute{{.route = std::move(route)}, std::move(gateway)};
}

Result<> add(const std::string& config_dir, const profile::Entry& entry) {
  // The lock is held from before the reading until after the writing, so that no other holder's
  // change to the list gets lost in between.
  ServerListLock lock = TRY(lock_server_list(config_dir));
  profile::Catalogue catalogue = TRY(read_management_profiles(config_dir));
  catalogue.entries.push_back(entry);
  return write_ssh_profiles_file(lock, catalogue);
}

Result<> pair(std::string_view server, const char* key_file) {
  std::string config_dir = TRY(resolve_config_dir());
  // Reads up to the end of the input. A bad invitation is thus refused before any connection is
  // made or anything is stored.
  std::string text(std::istreambuf_iterator<char>(std::cin), {});
  auto invitation = headless::parse_pairing_text(text);
  if (!invitation) return base::fail(base::ErrorKind::InvalidData, std::string(invitation.error()));
  SshRoute route = TRY(make_route(server, key_file, *invitation));
  // The entry is stored before the session opens, and nothing here takes it out again if the
  // pairing then fails.
  TRY(add(config_dir, route.entry));
  // Agrees at once whatever it is asked, because the decision is made at the gateway.
  auto answered_at_the_gateway = [](const std::string&) { return Result<>(); };
  TRY(open_headless_ssh_session({{route, config_dir}, invitation->token, answered_at_the_gateway},
                                {}));
  // The id is all that goes to standard output, so a script can take it as it is; errors go to
  // standard error.
  fmt::print("{}\n", route.entry.route.id);
  return {};
}

}  // namespace

int main(int count, char** arguments) {
  platform::set_up_process();
  // The program's name counts as well, so this asks for exactly two arguments. Wrong usage exits
  // with 2, a failed pairing with 1.
  if (count != 3) {
    fmt::print(stderr, "usage: pair_over_ssh LOGIN@HOST:PORT KEY_FILE < INVITATION\n");
    return 2;
  }
  Result<> paired = pair(arguments[1], arguments[2]);
  if (paired) return 0;
  fmt::print(stderr, "pair_over_ssh: {}\n", paired.error().text);
  return 1;
}
