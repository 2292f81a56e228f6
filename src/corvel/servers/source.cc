/*
 * Checks, labels and names the sources of connections. Each kind of source has its own overload of
 * `validate`, `label` and `key`, and the public functions pick one with `std::visit`, so a new
 * kind doesn't compile until it has all three. A fleet place refers to a parent source, and its
 * check and its key go back through the public functions for that parent. Labels are for people
 * and may coincide, while keys identify a source in records.
 */
#include "corvel/servers/source.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/ascii.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/servers/connection_names.h"
#include "headless/mux/local_mux.h"

namespace corvel {

using base::ErrorKind;
using base::Result;
using headless::FarSsh;
using headless::FarWss;
using headless::FleetPlace;
using headless::LocalMux;
using headless::WslMux;

namespace {

std::unexpected<base::Error> invalid_source() {
  return std::unexpected(invalid_pool_record());
}

Result<> check(bool good) {
  if (!good) return invalid_source();
  return {};
}

/// Empty for the default instance.
bool is_instance(std::string_view name) {
  // The limit counts bytes. Taking them as unsigned keeps those of non-ASCII letters from turning
  // negative, and they are refused.
  return name.size() <= 64 && std::ranges::all_of(name, [](unsigned char c) {
           return base::is_ascii_letter_or_digit(c) || c == '-' || c == '_';
         });
}

Result<> validate(const FarWss& far) {
  return check(!base::is_blank(far.server_id));
}
Result<> validate(const FarSsh& far) {
  return check(!base::is_blank(far.route_id));
}
Result<> validate(const FleetPlace& place) {
  // The null check stands before the parent is dereferenced below. A blank route and the word
  // "local" are refused as well.
  if (base::is_blank(place.route_id) || place.route_id == "local" || !place.parent)
    return invalid_source();
  // Only a far server can be a parent, so a fleet place within a fleet place is refused and the
  // recursion ends after one step.
  bool is_far = std::holds_alternative<FarWss>(*place.parent) ||
                std::holds_alternative<FarSsh>(*place.parent);
  return is_far ? validate_source(*place.parent) : invalid_source();
}
Result<> validate(const LocalMux& local) {
  return check(is_instance(local.instance));
}
Result<> validate(const WslMux& wsl) {
  // The distribution goes first, so when both parts are bad the user sees the text about the WSL
  // name.
  TRY(validate_wsl_distro(wsl.distro));
  return check(is_instance(wsl.instance));
}

std::string label(const FarWss& far) {
  return far.server_id;
}
std::string label(const FarSsh& far) {
  return far.route_id;
}
std::string label(const FleetPlace& place) {
  return place.route_id;
}
std::string label(const LocalMux& local) {
  return local.instance.empty() ? "Локально" : fmt::format("Локально ({})", local.instance);
}
std::string label(const WslMux& wsl) {
  // The instance isn't shown, so two instances in one distribution have the same label; their keys
  // differ.
  return "WSL " + wsl.distro;
}

/// The prefix, and the instance where it isn't the default one.
std::string key_of_instance(std::string prefix, const std::string& instance) {
  // "local" with no instance stays "local", and with "work" it becomes "local:work". Stored
  // records refer to these texts, so changing the form would cut them off from their sources.
  return instance.empty() ? prefix : prefix + ":" + instance;
}

std::string key(const FarWss& far) {
  return "far_wss:" + far.server_id;
}
std::string key(const FarSsh& far) {
  return "far_ssh:" + far.route_id;
}
std::string key(const FleetPlace& place) {
  // Dereferences the parent, so the place must have passed `validate_source` before. A parent
  // "far_ssh:route" and the place "p1" give "fleet:far_ssh:route/p1".
  return fmt::format("fleet:{}/{}", source_key(*place.parent), place.route_id);
}
std::string key(const LocalMux& local) {
  return key_of_instance("local", local.instance);
}
std::string key(const WslMux& wsl) {
  return key_of_instance("wsl:" + wsl.distro, wsl.instance);
}

}  // namespace

bool is_local(const SourceKind& source) {
  return std::holds_alternative<LocalMux>(source) || std::holds_alternative<WslMux>(source);
}

bool leads_to_same(const SourceKind& one, const SourceKind& other) {
  if (one == other) return true;
  // With the instance name set to "work", a local source without a name and one named "work" are
  // both the usual one, while one named "test" isn't. If no name is set, only the empty one
  // counts. WSL sources are never usual and have to be equal.
  auto is_usual = [](const SourceKind& source) {
    const auto* local = std::get_if<LocalMux>(&source);
    return local && (local->instance.empty() ||
                     local->instance == headless::mux_instance_name().value_or(""));
  };
  return is_usual(one) && is_usual(other);
}

base::Error invalid_pool_record() {
  return {ErrorKind::InvalidData, 0, "Invalid Corvel server pool record."};
}

Result<> validate_source(const SourceKind& source) {
  return std::visit([](const auto& kind) { return validate(kind); }, source);
}

Result<> validate_wsl_distro(std::string_view name) {
  auto may_stand = [](char32_t c) {
    constexpr std::string_view punctuation = " -._";
    // Below U+00A0 only ASCII letters, digits and the four punctuation characters pass, which also
    // refuses control characters such as U+0085. `find` gives 0 to 3 for a match and a huge `npos`
    // otherwise. From U+00A0 on, anything but white space passes, so names in other scripts work.
    if (c < 0xA0)
      return base::is_ascii_letter_or_digit(c) || punctuation.find(static_cast<char>(c)) < 4;
    return !base::is_white_space(c);
  };
  constexpr std::string_view not_first = " -.", not_last = " .";
  // The emptiness test must come first, since `front` and `back` need a character. A leading dash
  // or a dash after a blank could be read as an option, as in "Debian -- sh", and ".." belongs to
  // paths.
  bool good = !name.empty() && not_first.find(name.front()) == name.npos &&
              not_last.find(name.back()) == name.npos && name.find("..") == name.npos &&
              name.find(" -") == name.npos;
  // Goes by whole UTF-8 characters, not bytes, and stops at the first that is malformed or not
  // allowed.
  for (std::string_view rest = name; good && !rest.empty();) {
    base::DecodedChar next = base::decode_char(rest);
    good = next.valid && may_stand(next.code);
    rest.remove_prefix(next.length);
  }
  if (good) return {};
  return base::fail(ErrorKind::InvalidData,
                    "Недопустимое имя WSL: укажите имя дистрибутива, не путь, опции или команду.");
}

std::string source_display_label(const SourceKind& source) {
  return std::visit([](const auto& kind) { return label(kind); }, source);
}

std::string pool_entry_label(const SourceKind& source, std::string_view stored_label,
                             const std::map<std::string, std::string>& names) {
  // Only SSH and WSS servers get a key here; for other kinds it stays empty. The two prefixes keep
  // a route and a server with the same id apart.
  std::string key;
  if (const auto* ssh = std::get_if<headless::FarSsh>(&source)) key = ssh_name_key(ssh->route_id);
  if (const auto* wss = std::get_if<headless::FarWss>(&source)) key = wss_name_key(wss->server_id);
  if (auto name = names.find(key); name != names.end()) return name->second;
  return stored_label.empty() ? source_display_label(source) : std::string(stored_label);
}

std::string source_key(const SourceKind& source) {
  return std::visit([](const auto& kind) { return key(kind); }, source);
}

headless::PoolEntry local_headless_source() {
  return {LocalMux{}, "Headless"};
}

}  // namespace corvel
