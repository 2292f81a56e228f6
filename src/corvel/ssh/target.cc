/*
 * Checks the parts of an SSH target before they reach a command line, and brings hosts to one
 * spelling. A host is tried as an IP address first and as a name after that. Names and users are
 * checked byte by byte, ASCII alone, and can't begin with '-', which keeps them from being read as
 * options. validate_ssh_target applies the checks to a whole target and demands a host that is
 * already in its normalized form.
 */
#include "corvel/ssh/target.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/decimal.h"
#include "corvel/ssh/local_file.h"
#include "platform/os/socket.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

bool is_label(std::string_view label) {
  return !label.empty() && label.size() <= 63 && base::is_ascii_letter_or_digit(label.front()) &&
         label.back() != '-' && std::ranges::all_of(label, [](unsigned char c) {
           return base::is_ascii_letter_or_digit(c) || c == '-' || c == '_';
         });
}

bool is_host_name(std::string_view name) {
  // One final dot is allowed and doesn't count toward the 253. The name "." becomes empty here and
  // fails as a label.
  if (name.ends_with('.')) name.remove_suffix(1);
  if (name.size() > 253) return false;
  for (size_t dot = name.find('.'); dot != name.npos; dot = name.find('.')) {
    if (!is_label(name.substr(0, dot))) return false;
    // In "a..b" this leaves ".b" after the first pass, whose label before the dot is empty and
    // refused.
    name.remove_prefix(dot + 1);
  }
  return is_label(name);
}

}  // namespace

std::optional<std::string> normalize_ip_address(std::string_view text) {
  bool is_ipv6 = text.contains(':');
  auto address = platform::SocketAddress::parse(is_ipv6 ? fmt::format("[{}]:0", text)
                                                        : fmt::format("{}:0", text));
  if (!address || text.contains('%')) return std::nullopt;  // "%" names an interface of one machine
  std::string whole = address->text();
  return is_ipv6 ? whole.substr(1, whole.size() - 4) : whole.substr(0, whole.size() - 2);
}

Result<std::string> validate_ssh_host(std::string_view text) {
  if (auto address = normalize_ip_address(text)) return *std::move(address);
  if (!is_host_name(text)) return refuse("Invalid SSH hostname or alias");
  return base::to_ascii_lower(text);
}

Result<uint16_t> parse_ssh_port(std::string_view text) {
  bool is_number = std::ranges::all_of(text, [](unsigned char c) { return base::is_digit(c); });
  // An empty text passes all_of and is refused here, as is 65536, which doesn't fit 16 bits.
  auto port = is_number ? base::decimal<uint16_t>(text) : std::nullopt;
  if (!port || *port == 0) return refuse("SSH port must be a decimal number from 1 to 65535");
  return *port;
}

Result<> validate_ssh_user(std::string_view text) {
  // One leading underscore is set aside, and a letter or digit must follow: "_a" passes, "_" and
  // "__a" don't.
  std::string_view rest = text.starts_with('_') ? text.substr(1) : text;
  bool good = !rest.empty() && base::is_ascii_letter_or_digit(rest.front()) &&
              std::ranges::all_of(rest, [](unsigned char c) {
                return base::is_ascii_letter_or_digit(c) || c == '.' || c == '_' || c == '-';
              });
  if (good) return {};
  return refuse("Invalid SSH username");
}

Result<> validate_ssh_target(const SshTarget& target) {
  constexpr const char* invalid = "Недопустимый адрес SSH";
  // TRY hands on the host's own error, so "-h" is explained as a bad name, while "H" is valid but
  // differs from "h" and gets the general text.
  if (target.port == 0 || TRY(validate_ssh_host(target.host)) != target.host)
    return refuse(invalid);
  if (target.login.size() > 255) return refuse(invalid);
  TRY(validate_ssh_user(target.login));
  if (target.identity) TRY(check_ssh_option_path(*target.identity));
  if (target.agent) TRY(check_ssh_option_path(*target.agent, AgentPipes::Allowed));
  return {};
}

}  // namespace corvel
