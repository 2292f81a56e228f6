/*
 * Fills a ManagePage with the state of a server and with the actions that its asks and devices
 * allow. add_pairing_section writes the status lines first, then the pairing of this client, then
 * the asks, then the devices, and that is the order the user sees. Nearly all actions go through
 * PairingSection::add, which wraps an owner action in a confirmation task. A failure there is
 * handed up at once by TRY and leaves the page partly filled.
 */
#include "corvel/server_pages/pairing_section.h"

#include <fmt/format.h>

#include "corvel/server_pages/device_names.h"
#include "corvel/server_pages/display_text.h"

namespace corvel {

using base::Result;
namespace owner = headless::owner;

void add_server_status_lines(ManagePage& page, const owner::AdminSnapshot& server) {
  // Strings that came from the server pass through this before they are joined into a line, so a
  // line break in one can't split it.
  auto shown = sanitize_display_text;
  const std::string mux =
      server.mux_ready ? "mux " + shown(server.mux_version) : "mux ещё не готов";
  page.lines.push_back(
      fmt::format("Gateway {} · {} · подключений: {}", shown(server.version), mux, server.clients));
  page.lines.push_back(fmt::format("Слушает {}:{} · TLS SHA-256 {}", shown(server.address),
                                   server.port, shown(server.fingerprint)));
  if (!server.update.empty()) page.lines.push_back("Обновление: " + shown(server.update));
}

namespace {

/// Each action asks for consent first.
struct PairingSection {
  // Borrowed: the section is a local of add_pairing_section and must not outlive these.
  ManagePage& page;
  const headless::profile::Entry& profile;
  const owner::AdminSnapshot& server;

  // Binds the action to the boot value of the snapshot that the page shows. Fails if
  // push_task_action can't store the task, for instance when the profile has a path that is not
  // UTF-8.
  Result<> add(std::string label, owner::Action op) const {
    return page.push_task_action(std::move(label), profile,
                                 headless::admin::ConfirmAction{server.boot, std::move(op)});
  }

  Result<> add_ask(const owner::Ask& ask) const {
    struct Choice {
      std::string_view label;
      bool allow;
      bool read;
    };
    static constexpr Choice choices[] = {
        {"Допустить", true, false}, {"С чтением", true, true}, {"Отклонить", false, false}};
    // The key goes into the title, and so into the labels, to tell apart two asks of one name.
    const std::string title = fmt::format("#{} {}", ask.key, short_name(ask.name));
    page.lines.push_back(fmt::format("{} · {} · {}", title,
                                     ask.corvel ? "Corvel" : "не Corvel · допуск через CLI шлюза",
                                     sanitize_display_text(ask.id)));
    for (const Choice& choice : choices) {
      // An ask without the corvel flag can't be admitted from here; only the last choice, the
      // refusal, is left.
      if (choice.allow && !ask.corvel) continue;
      TRY(add(fmt::format("{} · {}", choice.label, title),
              owner::Decide{ask, choice.allow, choice.read}));
    }
    return {};
  }

  // The line shows the plain name, as the id stands beside it. The labels use the name from
  // DeviceNames, which adds a piece of the id where names repeat.
  Result<> add_device(const owner::Device& device, const std::string& name) const {
    page.lines.push_back(fmt::format(
        "{} · {} · {} · файлы: {}", short_name(device.name), sanitize_display_text(device.id),
        sanitize_display_text(device.rights), sanitize_display_text(device.files)));
    if (device.corvel) {
      // Whatever is not "none" counts as open and gets the action to close.
      const bool opens = device.files == "none";
      TRY(add(fmt::format("{} · {}", opens ? "Разрешить чтение" : "Закрыть файлы", name),
              owner::SetFiles{device, opens}));
    } else {
      page.lines.push_back("Не Corvel: ограничение файлов не распространяется на полный mux.");
    }
    return add("Отозвать · " + name, owner::Revoke{device});
  }
};

}  // namespace

Result<> add_pairing_section(ManagePage& page, const headless::profile::Entry& profile,
                             const owner::AdminSnapshot& server, bool is_its_pair) {
  const PairingSection section{page, profile, server};
  add_server_status_lines(page, server);
  if (profile.pair && is_its_pair) {
    // Pushed directly, without a task and so without a confirmation.
    page.actions.push_back({"Открыть сессии", {AdminRequest::OpenSessions{profile.route.id}}});
  } else if (profile.pair) {
    page.lines.push_back("Сменились адрес или сертификат. Проверьте их перед новым сопряжением.");
  }
  // The label alone depends on the pair; the action is the same for a first pairing and a new one.
  TRY(section.add(profile.pair ? "Сопрячь заново" : "Подключить эту Corvel",
                  owner::ReadSnapshot()));
  page.lines.push_back(
      fmt::format("Заявки: {} · устройства: {}", server.asks.size(), server.devices.size()));
  for (const owner::Ask& ask : server.asks) TRY(section.add_ask(ask));
  DeviceNames names;
  // All names must be known before the first label is made: otherwise the first of two equal names
  // would be shown without its id.
  for (const owner::Device& device : server.devices) names.add(device);
  for (const owner::Device& device : server.devices)
    TRY(section.add_device(device, names.of(device)));
  return {};
}

}  // namespace corvel
