// Who may connect: the devices, and those that ask to be admitted.
#include <fmt/format.h>

#include <algorithm>

#include "corvel/server_pages/device_names.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/time_text.h"
#include "corvel/server_settings/device_access.h"
#include "corvel/server_settings/invite_host.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

// Adds one line for the state, where "used" comes before "run out", and then the actions. With an
// empty generation there is only the notice, and no way to invite from here.
static void add_invitation_state(EditorSheet& sheet, const ManagementEditor& editor) {
  const owner::PairState& pairing = editor.snapshot.pairing;
  if (pairing.generation.empty())
    return sheet.notice("Состояние общего приглашения недоступно. Обновите данные.");
  const uint64_t left = invitation_seconds_left(editor);
  if (pairing.spent) {
    sheet.line("Общее приглашение использовано.");
  } else if (left == 0) {
    sheet.line("Активного общего приглашения нет.");
  } else {
    sheet.line("Общее приглашение активно · осталось " + duration_text(left));
  }
  sheet.action("Пригласить устройство", opens(InviteHostPage()), ActionLook::Primary);
  // Asks the snapshot's own seconds_left and not `left`, which the line above is based on.
  if (!pairing.spent && pairing.seconds_left != 0) add_close_invitation(sheet, editor);
}

// Lists requests and devices from the snapshot, each opening a page of its own. The overload for
// AskPage falls back to this one when its request is no longer there.
void fill(EditorSheet& sheet, const ManagementEditor& editor, const AccessPage&) {
  const owner::SnapshotV3& snapshot = editor.snapshot;
  const bool is_basic = editor.protocol == OwnerProtocol::V1;
  sheet.tabs(EditorSection::Access);
  sheet.title("Доступ и устройства");
  sheet.line(fmt::format("Запросов на вход: {} · устройств: {} · действующих Corvel full: {}",
                         snapshot.server.asks.size(), snapshot.devices.size(),
                         count_full_corvels(editor)));
  sheet.link("Подключить эту Corvel по SSH", {AdminRequest::Pairing{editor.profile}},
             ActionLook::Secondary);
  // Over owner/1 the page explains what is lacking in place of the invitation's state; requests
  // and devices are listed either way.
  if (is_basic) {
    sheet.outdated(
        "Сервер работает по owner/1: доступны запросы на вход, список устройств, файлы и отзыв "
        "доступа. Общие QR-приглашения появятся после обновления Headless во вкладке «Служба».");
  } else {
    add_invitation_state(sheet, editor);
  }
  // The page opened here carries the request as it is now, and is later compared with newer
  // snapshots.
  for (const owner::Ask& ask : snapshot.server.asks) {
    sheet.action(
        fmt::format("Запрос #{} · {} · {}", ask.key, short_name(ask.name), client_kind(ask.corvel)),
        opens(AskPage{ask}));
  }
  DeviceNames names;
  // All devices are added in a pass of their own, so names.of never works from a partial list.
  for (const owner::DeviceInfo& info : snapshot.devices) names.add(info.device);
  for (const owner::DeviceInfo& info : snapshot.devices) {
    const owner::Device& device = info.device;
    std::string label =
        fmt::format("{} · {} · {}", names.of(device), client_kind(device.corvel), device.rights);
    if (!is_basic) label += info.connected ? " · в сети" : " · оффлайн";
    sheet.action(std::move(label), opens(DevicePage{device}));
  }
  // The same condition as for inviting, since both lead to InviteHostPage.
  if (!snapshot.pairing.generation.empty()) {
    sheet.action("Сбросить доступ всех устройств", opens(InviteHostPage{.resets_all = true}),
                 ActionLook::Destructive);
  }
  sheet.refresh();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const AskPage& page) {
  const owner::Ask& ask = page.ask;
  // The snapshot may have been renewed while the page was open. The search is for an equal
  // request, not just the same key, so one that no longer matches leads back to the list and can't
  // be decided.
  if (std::ranges::find(editor.snapshot.server.asks, ask) == editor.snapshot.server.asks.end())
    return fill(sheet, editor, AccessPage());
  // Shown on the page and again as the first line of each confirmation, so the user confirms the
  // request that was read.
  const std::string summary = fmt::format("#{} · {} · {} · ID {}", ask.key, short_name(ask.name),
                                          client_kind(ask.corvel), ask.id);
  sheet.title(fmt::format("Запрос на вход #{}", ask.key));
  sheet.fixed_width({summary});
  // Without a guard no decision is offered, not even a refusal; only a refresh is.
  if (ask.guard.empty()) {
    sheet.notice("Сверьте запрос заново.");
    return sheet.refresh();
  }
  const bool can_only_refuse = editor.protocol == OwnerProtocol::V1 && !ask.corvel;
  if (can_only_refuse) {
    sheet.notice(
        "Одобрение не-Corvel устройств требует обновления Headless во вкладке «Служба» "
        "(owner/2+).");
  }

  struct Decision {
    const char* label;
    ActionLook look;
    bool allow, full, read;
  };
  static constexpr Decision decisions[] = {
      {"Отклонить запрос", ActionLook::Destructive, false, false, false},
      {"Разрешить просмотр без файлов", ActionLook::Secondary, true, false, false},
      {"Разрешить просмотр и чтение файлов", ActionLook::Secondary, true, false, true},
      {"Полный доступ без файлов", ActionLook::Primary, true, true, false},
      {"Полный доступ и чтение файлов", ActionLook::Primary, true, true, true},
  };
  // A Corvel gets the refusal and the two decisions with full access. Any other client gets all
  // five, or over owner/1 the refusal alone.
  for (const Decision& decision : decisions) {
    // Without terminals a Corvel has nothing to do there.
    if (decision.allow && (can_only_refuse || (ask.corvel && !decision.full))) continue;
    // A refusal is confirmed with the summary only; the warnings depend on who asks and on whether
    // access is full.
    std::vector<std::string> lines = {summary};
    if (decision.allow) append_access_warnings(editor, lines, ask.corvel, decision.full);
    sheet.confirmed(
        decision.label, std::move(lines),
        owner::Access{owner::access::Decide{ask, decision.allow, decision.full, decision.read}},
        decision.look);
  }
}

}  // namespace corvel
