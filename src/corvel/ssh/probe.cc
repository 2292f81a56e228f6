/*
 * Asks a server for its public key by running ssh-keyscan and reduces the report to the best key
 * type in it. The report is read strictly: one line about another host, of another type or with a
 * damaged key makes the whole reading fail. If the program failed only because it lacks a key
 * exchange method, ask_host_key takes over within the same deadline.
 */
#include "corvel/ssh/probe.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <optional>
#include <ranges>
#include <vector>

#include "base/ascii.h"
#include "base/result.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/ssh/key_exchange.h"
#include "corvel/ssh/run.h"

namespace corvel {

using base::refuse;
using base::Result;

namespace {

/// Is a key exchange that it doesn't know all that the program complains of?
bool lacks_key_exchange(std::string_view errors) {
  constexpr std::string_view complaint =
      "choose_kex: unsupported KEX method sntrup761x25519-sha512@openssh.com";
  constexpr size_t longest = 4096;
  if (errors.size() > longest) return false;
  bool is_there = false;
  for (auto part : std::views::split(errors, '\n')) {
    std::string_view line(part);
    if (line.ends_with('\r')) line.remove_suffix(1);
    if (line == complaint) {
      is_there = true;
    } else if (!line.empty() && !line.starts_with("# ")) {
      // Any other complaint may be the real cause, so the fallback isn't tried.
      return false;
    }
  }
  return is_there;
}

/// The best one first.
constexpr std::array<std::string_view, 5> key_types = {
    "ssh-ed25519", "ecdsa-sha2-nistp256", "ecdsa-sha2-nistp384", "ecdsa-sha2-nistp521", "ssh-rsa"};

std::vector<std::string_view> words(std::string_view line) {
  std::vector<std::string_view> found;
  for (size_t at = 0; (at = line.find_first_not_of(" \t\f\r", at)) != line.npos;) {
    // The last word has no blank after it; min turns npos into the line's end.
    size_t end = std::min(line.find_first_of(" \t\f\r", at), line.size());
    found.push_back(line.substr(at, end - at));
    at = end;
  }
  return found;
}

bool names_target(std::string_view host, const SshTarget& target) {
  auto is = [&](std::string_view text) {
    return std::ranges::equal(host, text, {}, base::ascii_lower, base::ascii_lower);
  };
  // Port 22 may be written either way. With port 2222, a bare "lab" is taken for another server.
  return is(fmt::format("[{}]:{}", target.host, target.port)) ||
         (target.port == 22 && is(target.host));
}

}  // namespace

Result<HostKey> read_keyscan_report(std::string_view report, const SshTarget& target) {
  constexpr const char* unreadable = "Повреждён или не поддерживается открытый ключ SSH";
  if (!base::is_valid_utf8(report)) return refuse(unreadable);
  std::array<std::optional<HostKey>, key_types.size()> found;
  for (auto part : std::views::split(report, '\n')) {
    std::string_view line(part);
    if (base::is_blank(line) || line.starts_with('#')) continue;
    std::vector<std::string_view> fields = words(line);
    if (fields.size() != 3) return refuse(unreadable);
    if (!names_target(fields[0], target))
      return refuse("ssh-keyscan вернул ключ другого узла или порта");
    const auto* type = std::ranges::find(key_types, fields[1]);
    if (type == key_types.end()) return refuse(unreadable);
    HostKey key = TRY(normalize_host_key(*type, fields[2]));
    // Slots follow the order of key_types, so the first one filled is the best, whatever order the
    // report has.
    std::optional<HostKey>& slot = found[type - key_types.begin()];
    // A repeated line does no harm if it has the same key; two keys of one type leave no way to
    // choose.
    if (slot && slot != key)
      return refuse("Для одного алгоритма SSH получены разные ключи сервера");
    slot = std::move(key);
  }
  auto best = std::ranges::find_if(found, [](const auto& slot) { return slot.has_value(); });
  if (best == found.end()) return refuse("Сервер не предложил поддерживаемый ключ SSH");
  return **best;
}

Result<HostKey> probe_host_keys(const OpenSshClient& client, const SshTarget& target,
                                const platform::Wake* cancel) {
  // Started before anything else, so the fallback gets only what the program left of the 15 s.
  SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(15), cancel};
  TRY(deadline.check());
  TRY(validate_ssh_target(target));
  SshCommand command = TRY(prepare_isolated_ssh_command(client.keyscan));
  // "--" ends the options, so a host that begins with '-' can't be read as one.
  command.command.arguments = {
      "-T", "8", "-p", std::to_string(target.port), "-t", "ed25519,ecdsa,rsa", "--", target.host};
  SshExit exit = TRY(run_ssh_program(std::move(command), "", deadline));
  if (exit.code == 0) return read_keyscan_report(exit.output, target);
  // A report is read only after exit code 0; code 1 with some output goes to explain_exit instead.
  if (exit.code == 1 && exit.output.empty()) {
    if (lacks_key_exchange(exit.errors)) return ask_host_key(target, deadline);
    return refuse("SSH: не удалось подключиться для проверки ключа");
  }
  return std::unexpected(explain_exit(exit));
}

}  // namespace corvel
