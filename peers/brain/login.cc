#include "peers/brain/login.h"

#include <fmt/format.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <sstream>

#include "platform/os/disk.h"

namespace brain {
namespace {

constexpr std::string_view variables[] = {"DISPLAY", "WAYLAND_DISPLAY", "XAUTHORITY",
                                          "SSH_AUTH_SOCK", "SSH_AGENT_PID"};

/// What the desktop's settings choose for each login.
constexpr std::string_view languages[] = {
    "LANG",     "LANGUAGE",    "LC_ADDRESS", "LC_ALL",       "LC_COLLATE",
    "LC_CTYPE", "LC_MESSAGES", "LC_NAME",    "LC_NUMERIC",   "LC_IDENTIFICATION",
    "LC_PAPER", "LC_MONETARY", "LC_TIME",    "LC_TELEPHONE", "LC_MEASUREMENT"};

bool tells_of_place(std::string_view entry) {
  return is_one_of(variables, entry);
}
bool tells_of_language(std::string_view entry) {
  return is_one_of(languages, entry);
}

}  // namespace

bool is_one_of(std::span<const std::string_view> names, std::string_view entry) {
  return std::ranges::count(names, entry.substr(0, entry.find('='))) > 0;
}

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
    if (tells_of_place(entry) || tells_of_language(entry)) login.push_back(std::move(entry));
  }
  if (std::ranges::none_of(login, tells_of_place)) login.clear();
  return login;
}

void move_to_login(std::vector<std::string>& environment, const Login& login) {
  if (login.empty()) return;
  std::erase_if(environment, tells_of_place);
  if (std::ranges::any_of(login, tells_of_language)) std::erase_if(environment, tells_of_language);
  environment.insert(environment.end(), login.begin(), login.end());
}

}  // namespace brain
