#include "peers/brain/login.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>
#include <string_view>

#include "platform/os/disk.h"

namespace brain {
namespace {

constexpr std::string_view variables[] = {"DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY",
                                          "SSH_AUTH_SOCK", "SSH_AGENT_PID"};

bool tells_of_login(std::string_view entry) {
  return std::ranges::count(variables, entry.substr(0, entry.find('='))) > 0;
}

}  // namespace

Login login_of(const platform::Socket& client) {
  ucred peer{};
  socklen_t size = sizeof peer;
  const int number = client.descriptor().number();
  if (getsockopt(number, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != getuid())
    return {};
  Login login;
  std::istringstream environment(
      platform::read_file(fmt::format("/proc/{}/environ", peer.pid)).value_or(std::string()));
  for (std::string entry; std::getline(environment, entry, '\0');) {
    if (tells_of_login(entry)) login.push_back(std::move(entry));
  }
  return login;
}

void move_to_login(std::vector<std::string>& environment, const Login& login) {
  if (login.empty()) return;
  std::erase_if(environment, tells_of_login);
  environment.insert(environment.end(), login.begin(), login.end());
}

}  // namespace brain
