// The shared invitation, and the reset after which everybody needs a new one.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "corvel/server_pages/time_text.h"
#include "corvel/server_pages/typed_text.h"
#include "corvel/server_settings/invite_host.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

// Counts down from what the server reported, by the time passed since the snapshot arrived. With
// 600 s reported and 90.5 s passed, 90 whole seconds are taken off and 510 are left. A spent
// invitation has 0 left.
uint64_t invitation_seconds_left(const ManagementEditor& editor) {
  const owner::PairState& pairing = editor.snapshot.pairing;
  const auto passed =
      std::chrono::floor<std::chrono::seconds>(editor.clock().now - editor.received_at).count();
  // A clock behind the arrival time gives a negative count. Without the clamp, the cast would make
  // it huge and the invitation would look expired.
  const auto seconds = static_cast<uint64_t>(std::max<int64_t>(passed, 0));
  // The comparison comes first because the subtraction is unsigned and would wrap around below
  // zero.
  return pairing.spent || seconds >= pairing.seconds_left ? 0 : pairing.seconds_left - seconds;
}

// Null unless the invitation is the page on top, no request is pending and time is left. The
// pointer leads into that page, so it must not be kept once the editor's pages change. There must
// be at least one page.
const std::string* live_invitation(const ManagementEditor& editor) {
  auto* page = std::get_if<InvitationPage>(&editor.pages.back().page);
  return page && !editor.pending && invitation_seconds_left(editor) > 0 ? &page->text : nullptr;
}

// Shared by the pages that offer to close the invitation. The request carries the generation of
// the snapshot in view when the sheet was filled.
void add_close_invitation(EditorSheet& sheet, const ManagementEditor& editor) {
  sheet.confirmed(
      "Закрыть приглашение",
      {"Будет отозвано только это общее приглашение. Уже сопряжённые устройства останутся."},
      owner::Access{owner::access::Close{editor.snapshot.pairing.generation}},
      ActionLook::Secondary);
}

namespace {

// The lines common to a new invitation and a reset. They show the address, port and certificate
// fingerprint, so the user can check these before confirming.
std::vector<std::string> invitation_lines(const ManagementEditor& editor, const std::string& host) {
  const owner::SnapshotV3& snapshot = editor.snapshot;
  std::vector<std::string> lines = {
      fmt::format("Одноразовый QR: {} · порт WSS {}", host, snapshot.server.port),
      "TLS SHA-256 " + snapshot.server.fingerprint};
  if (!snapshot.pairing.spent && snapshot.pairing.seconds_left != 0)
    lines.push_back("Текущее общее приглашение будет заменено.");
  return lines;
}

// Typed and ready-made lifetimes both end here. Nothing is sent yet: the request waits in the
// confirmation page. 600 is shown both as "10 мин" and as 600 s.
void confirm_invitation(ManagementEditor& editor, const std::string& host, uint64_t seconds) {
  std::vector<std::string> lines = invitation_lines(editor, host);
  lines.push_back(fmt::format("Срок действия: {} ({} с). Не передавайте QR или текст посторонним.",
                              duration_text(seconds), seconds));
  open_page(editor, ConfirmPage{"Создать приглашение", std::move(lines),
                                owner::Access{owner::access::Public{
                                    editor.snapshot.pairing.generation, seconds, host}}});
}

// Takes a host because the reset also produces a new QR, which needs an address just as an
// invitation does.
void confirm_reset(ManagementEditor& editor, const std::string& host) {
  std::vector<std::string> lines = invitation_lines(editor, host);
  lines.push_back(
      "Все устройства, включая эту Corvel, будут отключены. Все выданные ключи и пары будут "
      "удалены. Для повторного сопряжения появится новый QR.");
  open_page(editor, ConfirmPage{"Сбросить доступ всех устройств", std::move(lines),
                                owner::Access{owner::access::ChangeLock{
                                    editor.snapshot.pairing.generation, host}},
                                true});
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const InviteHostPage& page) {
  const owner::AdminSnapshot& server = editor.snapshot.server;
  const std::string title =
      page.resets_all ? "Сбросить доступ всех устройств: адрес QR" : "Адрес для приглашения";
  sheet.title(title);
  sheet.fixed_width({fmt::format("Headless слушает {}:{}.", server.address, server.port)});
  sheet.line(
      "Укажите достижимое устройством имя или IP без схемы и порта. Если сервер слушает loopback, "
      "нужен уже настроенный туннель — порт не откроется автоматически.");
  const std::string& usual = editor.snapshot.prefs.invite_host;
  sheet.field({.label = title,
               .value = usual.empty() ? validate_invite_host(server.address).value_or("") : usual,
               .is_fixed_width = true});
  // The flag is copied into the action, which runs after this function has returned.
  auto go_on = [resets_all = page.resets_all](
                   ManagementEditor& e, const std::vector<std::string>& typed) -> EditorOutcome {
    // A refused host returns its error here, before any page is opened.
    const std::string host = TRY(validate_invite_host(typed.at(0)));
    // A reset goes straight to its confirmation; an invitation still needs a lifetime.
    resets_all ? confirm_reset(e, host) : open_page(e, InviteLifetimePage{host});
    return done();
  };
  sheet.action("Продолжить", go_on, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const InviteLifetimePage& page) {
  const uint64_t usual = editor.snapshot.prefs.default_invite_ttl;
  sheet.title("Срок приглашения");
  sheet.fixed_width(
      {fmt::format("Для устройства: {} · порт WSS {}", page.host, editor.snapshot.server.port)});
  sheet.line("Введите число секунд или выберите готовый срок ниже.");
  sheet.field(
      {.label = "Срок приглашения", .value = std::to_string(usual), .is_fixed_width = true});
  auto go_on = [host = page.host](ManagementEditor& e,
                                  const std::vector<std::string>& typed) -> EditorOutcome {
    confirm_invitation(e, host, TRY(parse_lifetime_seconds(typed.at(0), e.clock().unix_seconds)));
    return done();
  };
  sheet.action("Продолжить", go_on, ActionLook::Primary);
  sheet.cancel();
  // These choices ignore the field and go on at once with their own seconds. The one equal to the
  // preferred lifetime is marked, such as "1 час" for 3600; with a preference of 7200 none is.
  for (const LifetimeChoice& choice : invitation_lifetimes) {
    sheet.option(std::string(choice.label), choice.seconds == usual,
                 changes([host = page.host, seconds = choice.seconds](ManagementEditor& e) {
                   confirm_invitation(e, host, seconds);
                 }));
  }
}

// The page's text isn't put on the sheet; live_invitation() gives it out while it is valid. The
// time left is computed anew at each call.
void fill(EditorSheet& sheet, const ManagementEditor& editor, const InvitationPage&) {
  sheet.title("Одноразовое приглашение");
  sheet.line(fmt::format(
      "Осталось {}. Приглашение могло быть использовано: обновите состояние для проверки.",
      duration_text(invitation_seconds_left(editor))));
  sheet.notice(
      "QR и текст — секреты. Esc только скроет их. Для отзыва закройте приглашение на сервере.");
  // Going back merely removes the page. The invitation stays valid on the server until it is
  // closed, used or expired.
  sheet.action("Скрыть QR", changes([](ManagementEditor& e) { go_back(e); }),
               ActionLook::Secondary);
  add_close_invitation(sheet, editor);
  sheet.refresh();
}

}  // namespace corvel
