/*
 * Turns a server's records of machines into lines for the user. The address is put together in one
 * function, which both the list of a machine's lines and the name of a place use, so a machine
 * reads the same in both.
 */
#include "corvel/server_pages/machine_text.h"

#include <fmt/format.h>

#include <algorithm>

#include "corvel/server_pages/display_text.h"

namespace corvel {

namespace owner = headless::owner;

std::string machine_ssh_target_text(const owner::Target& target) {
  // A colon in the host means an IPv6 address, which needs brackets to keep it apart from the
  // port: "::1" with port 22 becomes "[::1]:22".
  const bool is_ipv6 = target.host.contains(':');
  return fmt::format("{} · {}@{}:{} · mux {}", short_name(target.name), target.user,
                     is_ipv6 ? fmt::format("[{}]", target.host) : target.host, target.port,
                     target.instance);
}

// "local" is tested before the search, so it names the server itself even if a machine had that
// id. A place without a machine keeps its id in the text, so the user can still tell which one is
// missing.
std::string machine_display_name(std::span<const owner::Machine> machines, std::string_view place) {
  if (place == "local") return "Этот Headless";
  auto machine = std::ranges::find(machines, place, &owner::Machine::id);
  return machine == machines.end() ? fmt::format("Недоступно · {}", place)
                                   : machine_ssh_target_text(machine->target);
}

std::string machine_identity_line(const owner::Target& target) {
  return target.identity.empty() ? "SSH-агент Headless" : "Ключ на Headless: " + target.identity;
}

std::vector<std::string> machine_lines(const owner::Machine& machine) {
  return {machine_ssh_target_text(machine.target), machine_identity_line(machine.target),
          "Ключ машины: " + machine.key.fingerprint,
          fmt::format("ID {} · ревизия {} · {}", machine.id, machine.revision,
                      on_off_text(machine.enabled))};
}

std::vector<std::string> inspection_lines(const owner::Inspection& inspection) {
  return {fmt::format("UID {} · архитектура {}", inspection.uid, inspection.arch),
          "Путь: " + inspection.path, "mux: " + inspection.version.value_or("не найден")};
}

std::string_view on_off_text(bool is_on) {
  return is_on ? "вкл." : "выкл.";
}

}  // namespace corvel
