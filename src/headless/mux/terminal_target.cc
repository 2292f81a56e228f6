/*
 * Turns a terminal target into its text key and back, and a backend into the name people see.
 * Writing goes through std::visit to one overload per variant alternative, so a new alternative
 * doesn't compile until it has its own key_of or name_of. Reading tries the near forms first, then
 * takes a far key apart and reads its last step with the same near parser.
 */
#include "headless/mux/terminal_target.h"

#include <fmt/format.h>

namespace headless {
namespace {

using Wsl = TerminalTarget::Wsl;
using Ssh = TerminalTarget::Ssh;
using Local = TerminalTarget::Local;
using Far = TerminalTarget::Far;

std::string key_of(const Local&) {
  return "local";
}
std::string key_of(const Wsl& wsl) {
  return "wsl:" + wsl.distro;
}
std::string key_of(const Ssh& ssh) {
  return "ssh:" + ssh.host;
}
// The reader splits at the first slash, so a route must not contain one. Without a further step
// the key ends after the route.
std::string key_of(const Far& far) {
  std::string key = "far:" + far.route;
  if (const Wsl* wsl = std::get_if<Wsl>(&far.via)) key += "/" + key_of(*wsl);
  if (const Ssh* ssh = std::get_if<Ssh>(&far.via)) key += "/" + key_of(*ssh);
  return key;
}

/// What follows a prefix; none without the prefix or without anything behind it.
std::optional<std::string> text_after(std::string_view prefix, std::string_view text) {
  // The size check refuses a bare "wsl:", so no parsed target has an empty distro, host or route
  // text.
  if (!text.starts_with(prefix) || text.size() == prefix.size()) return {};
  return std::string(text.substr(prefix.size()));
}

/// "wsl:..." or "ssh:...", which a target and the last step of a far one share.
template <class Place>
bool parse_near(std::string_view key, Place& place) {
  // A template because a target's place and a far one's via are different variants that both hold
  // Wsl and Ssh. On false the place is untouched, so the caller can still try another form.
  if (auto distro = text_after("wsl:", key)) {
    place = Wsl{*distro};
  } else if (auto host = text_after("ssh:", key)) {
    place = Ssh{*host};
  } else {
    return false;
  }
  return true;
}

std::string name_of(const TerminalBackend::PellamLocal&, std::optional<std::string_view>) {
  return "Local Pellam";
}
std::string name_of(const TerminalBackend::PellamWsl& wsl, std::optional<std::string_view>) {
  return "WSL Pellam / " + wsl.distro;
}
std::string name_of(const TerminalBackend::PellamSsh& ssh, std::optional<std::string_view> label) {
  return fmt::format("SSH Pellam / {}", label.value_or(ssh.host));
}
std::string name_of(const TerminalBackend::LlmChat& chat, std::optional<std::string_view>) {
  return "LLM chat / " + chat.name;
}
std::string name_of(const Local&, std::optional<std::string_view>) {
  return "Local Mux";
}
std::string name_of(const Wsl& wsl, std::optional<std::string_view>) {
  return "WSL Mux · " + wsl.distro;
}
std::string name_of(const Ssh& ssh, std::optional<std::string_view> label) {
  return fmt::format("SSH Mux · {}", label.value_or(ssh.host));
}
std::string name_of(const Far& far, std::optional<std::string_view> label) {
  std::string name = fmt::format("Far Mux · {}", label.value_or(far.route));
  if (const Wsl* wsl = std::get_if<Wsl>(&far.via)) name += " · WSL " + wsl->distro;
  if (const Ssh* ssh = std::get_if<Ssh>(&far.via)) name += " · SSH " + ssh->host;
  return name;
}
// A backend that holds a target needs this second visit, one level down.
std::string name_of(const TerminalTarget& target, std::optional<std::string_view> label) {
  return std::visit([&](const auto& place) { return name_of(place, label); }, target.place);
}

}  // namespace

std::string target_key(const TerminalTarget& target) {
  return std::visit([](const auto& place) { return key_of(place); }, target.place);
}

std::optional<TerminalTarget> parse_target_key(std::string_view key) {
  TerminalTarget target;
  // "local" needs no assignment, because a new target starts out as Local.
  if (key == "local" || parse_near(key, target.place)) return target;
  std::optional<std::string> route = text_after("far:", key);
  if (!route) return {};
  Far far;
  size_t slash = route->find('/');
  // "office/wsl:a/b" splits at 6, and the rest "wsl:a/b" gives the distro "a/b". After "r/" the
  // rest is empty and is refused, as is "local".
  if (slash != route->npos && !parse_near(std::string_view(*route).substr(slash + 1), far.via)) {
    return {};
  }
  // Without a slash the length is npos, which takes the whole text. "far:/wsl:x" gets this far
  // with an empty route.
  far.route = route->substr(0, slash);
  if (far.route.empty()) return {};
  target.place = std::move(far);
  return target;
}

std::string display_name(const TerminalBackend& backend, std::optional<std::string_view> label) {
  return std::visit([&](const auto& kind) { return name_of(kind, label); }, backend.kind);
}

}  // namespace headless
