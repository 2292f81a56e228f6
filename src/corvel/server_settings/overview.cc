// The server at a glance, and its name with what new invitations begin with.
#include <fmt/format.h>

#include <array>
#include <utility>

#include "base/decimal.h"
#include "base/trim.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_pages/time_text.h"
#include "corvel/server_settings/invite_host.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

// Unlike the pages for machines and parameters, this one doesn't stop at owner/1. It adds a notice
// and goes on with what the snapshot holds.
void fill(EditorSheet& sheet, const ManagementEditor& editor, const OverviewPage&) {
  const owner::SnapshotV3& snapshot = editor.snapshot;
  const owner::AdminSnapshot& server = snapshot.server;
  sheet.tabs(EditorSection::Overview);
  server.mux_ready ? sheet.badge("Работает", PageTone::Good)
                   : sheet.badge("Mux не готов", PageTone::Warning);
  switch (editor.protocol) {
    case OwnerProtocol::V3: sheet.badge("owner/3", PageTone::Accent); break;
    case OwnerProtocol::V2: sheet.badge("owner/2", PageTone::Neutral); break;
    case OwnerProtocol::V1:
      sheet.badge("owner/1", PageTone::Warning);
      sheet.notice(
          "Сервер работает по owner/1 (базовый режим). Доступны обзор, доступ устройств и служба; "
          "обновите Headless во вкладке «Служба» для SSH-машин, AI-подписей и параметров.");
  }
  sheet.line(fmt::format("Gateway {} · mux {} · клиентов: {}", server.version,
                         server.mux_ready ? server.mux_version : "не готов", server.clients));
  if (!server.update.empty()) sheet.line("Обновление: " + server.update);

  // A copy, since the lines of the server are added behind those of the SSH session.
  // `follow_session` sets the originals, and they must not grow each time the page is drawn.
  std::vector<std::string> details = editor.ssh_lines;
  details.push_back(fmt::format("Экземпляр: {} · профиль {}", server.instance, editor.profile));
  details.push_back(
      fmt::format("WSS: {}:{} · ревизия {}", server.address, server.port, snapshot.revision));
  details.push_back("TLS SHA-256: " + server.fingerprint);
  // Whether the details are open is kept in the editor, because the sheet is filled anew from it.
  // The handler just flips that flag and asks nothing of the server.
  sheet.details("Детали подключения", std::move(details), editor.shows_details,
                changes([](ManagementEditor& e) { e.shows_details = !e.shows_details; }));

  sheet.action("Настройки сервера и приглашений", opens(ServerPrefsPage()));
  sheet.action("Параметры сервера", opens(ParametersPage()));
  sheet.action(fmt::format("SSH-машины · {}", snapshot.machines.size()), opens(MachinesPage()));
  sheet.action(fmt::format("AI-подписи · {}", on_off_text(snapshot.policy.enabled)),
               opens(CaptionsPage()));
  sheet.action(fmt::format("Сопряжение и устройства · запросов: {}", server.asks.size()),
               opens(AccessPage()));
  sheet.link("Служба, доставка и обновления", {AdminRequest::ServicePage{editor.profile}},
             ActionLook::Row);
  sheet.refresh();
}

// ---- Name and invitations ----

namespace {

// Both limits are in seconds and belong to the range themselves: one minute and 24 hours.
constexpr uint64_t shortest_invitation = 60;
constexpr uint64_t longest_invitation = 86'400;
/// The number of the field with the lifetime, behind those with the name and the address.
constexpr size_t lifetime_field = 2;

// Checks name, address and lifetime in this order and stops at the first that is refused, with its
// message. Neither the server nor `editor.prefs` changes here; the checked values go into the
// request of a `ConfirmPage`.
EditorOutcome save_prefs(ManagementEditor& editor, const std::vector<std::string>& typed) {
  // The handler reads texts 0 to 2, so with fewer it does nothing.
  if (typed.size() < 3) return done();
  owner::ServerPrefs prefs{.display_name = std::string(base::trim(typed[0]))};
  // The limit counts bytes, not letters: a Cyrillic letter takes two in UTF-8, so 32 of them fill
  // it. A name that cleaning would alter is refused, so the owner never gets another name than the
  // one typed.
  if (prefs.display_name.size() > 64 ||
      sanitize_display_text(prefs.display_name) != prefs.display_name)
    return refuse_input("Имя сервера: до 64 байт, без управляющих символов.");
  // A blank address skips the check and stays empty, which means that there is no default.
  // Otherwise the text that the check returns is kept.
  if (!base::is_blank(typed[1])) prefs.invite_host = TRY(validate_invite_host(typed[1]));
  auto seconds = base::decimal<uint64_t>(typed[lifetime_field]);
  // A text that isn't a number gives no value and gets the same message as one out of range. 59 is
  // refused, 60 and 86400 are taken, 86401 is refused.
  if (!seconds || *seconds < shortest_invitation || *seconds > longest_invitation) {
    return refuse_input(fmt::format("Срок приглашения: от {} до {} секунд.", shortest_invitation,
                                    longest_invitation));
  }
  prefs.default_invite_ttl = *seconds;

  auto or_else = [](const std::string& text, const char* none) {
    return text.empty() ? std::string(none) : text;
  };
  open_page(editor,
            ConfirmPage{.title = "Сохранить настройки сервера",
                        .lines = {"Имя сервера: " + or_else(prefs.display_name, "имя хоста"),
                                  "Адрес приглашений по умолчанию: " +
                                      or_else(prefs.invite_host, "не задан"),
                                  fmt::format("Срок приглашения по умолчанию: {} ({} с)",
                                              duration_text(*seconds), *seconds)},
                        .action = owner::SetServerPrefs{prefs}});
  // The outcome carries no request. The one in the page is sent only once the owner confirms it.
  return done();
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ServerPrefsPage&) {
  sheet.title("Настройки сервера и приглашений");
  // These settings need owner/3. With that ruled out, anything but V1 is V2, so two names are
  // enough for the message.
  if (editor.protocol != OwnerProtocol::V3) {
    return sheet.outdated(fmt::format(
        "Сервер работает по {}. Обновите Headless во вкладке «Служба», чтобы менять имя сервера и "
        "параметры приглашений по умолчанию.",
        editor.protocol == OwnerProtocol::V1 ? "owner/1" : "owner/2"));
  }
  sheet.line(
      "Имя отображается в приглашениях и обзоре. Адрес и срок используются по умолчанию при "
      "выпуске QR и не меняют --bind или порт службы.");
  // The three fields must stay in this order: `save_prefs` reads the name as text 0, the address
  // as 1 and the lifetime as 2, the last by `lifetime_field`.
  const owner::ServerPrefs& prefs = editor.prefs;
  sheet.field({.label = "Имя сервера (в приглашениях)",
               .value = prefs.display_name,
               .placeholder = "Системное имя хоста",
               .hint = "До 64 байт; пустое поле — имя хоста"});
  sheet.field({.label = "Адрес приглашений по умолчанию",
               .value = prefs.invite_host,
               .placeholder = "headless.example.com или внешний IP",
               .hint = "Не loopback и не меняет --bind/порт",
               .is_fixed_width = true});
  sheet.field({.label = "Срок приглашения по умолчанию (сек)",
               .value = std::to_string(prefs.default_invite_ttl),
               .placeholder = "600",
               .hint = fmt::format("От {} до {} с (сейчас: {})", shortest_invitation,
                                   longest_invitation, duration_text(prefs.default_invite_ttl)),
               .is_fixed_width = true});
  sheet.action("Проверить и сохранить", save_prefs, ActionLook::Primary);
  sheet.cancel();
  // Ready choices for the third field. The one that equals the present value is marked; a lifetime
  // typed by hand, such as 61, may match none of them.
  for (const LifetimeChoice& choice : invitation_lifetimes) {
    sheet.option(std::string(choice.label), choice.seconds == prefs.default_invite_ttl,
                 changes([seconds = choice.seconds](ManagementEditor& e) {
                   // Changes the value in the editor only. It reaches the server through
                   // `save_prefs` and the question, like a typed one.
                   e.prefs.default_invite_ttl = seconds;
                   // A text typed earlier would otherwise stand in the field in place of the
                   // choice just made.
                   forget_typed(e, lifetime_field);
                 }));
  }
}

}  // namespace corvel
