// One device: what it may do, and how long its key is valid.
#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_pages/time_text.h"
#include "corvel/server_pages/typed_text.h"
#include "corvel/server_settings/device_access.h"
#include "corvel/server_settings/sections.h"
#include "corvel/servers/ssh_profiles.h"

namespace corvel {

namespace {

namespace op = owner::access;

/// Null once the server has it no longer, or tells something else of it.
const owner::DeviceInfo* find_device(const ManagementEditor& editor, const owner::Device& device) {
  const std::vector<owner::DeviceInfo>& devices = editor.snapshot.devices;
  // The whole device value is compared, not just its id. A page or draft made from an older
  // description therefore finds nothing once the server reports a different one.
  auto info = std::ranges::find(devices, device, &owner::DeviceInfo::device);
  // The pointer leads into the snapshot's vector, so it must not be kept beyond the snapshot it
  // came from.
  return info == devices.end() ? nullptr : &*info;
}

// The text names what will be done, not the present state, so callers pass the wanted value: a
// device with full access gets the label for false.
std::string_view rights_label(bool full) {
  return full ? "Дать полный доступ" : "Оставить только просмотр";
}

/// What applying the draft would change. "вкл." and "выкл." end a sentence as they are.
std::vector<std::string> change_lines(const ManagementEditor& editor,
                                      const owner::DeviceInfo& info) {
  // The caller must have made sure that a draft exists. An empty result means there is nothing to
  // apply; add_draft uses that to leave out its button, and apply_draft to refuse.
  const DeviceDraft& draft = *editor.device;
  const owner::Device& device = info.device;
  std::vector<std::string> lines;
  if (draft.full != has_full_access(device)) {
    lines.push_back(fmt::format("{}.", rights_label(draft.full)));
    append_access_warnings(editor, lines, device.corvel, draft.full);
  }
  if (draft.files != reads_files(device)) {
    lines.push_back(fmt::format("Чтение файлов: {} Туннели Corvel потребуют переподключения.",
                                on_off_text(draft.files)));
  }
  // Two levels of optional: an absent lifetime means no choice, while a lifetime without seconds
  // means no limit. Any chosen lifetime counts as a change, even one equal to the previous, since
  // the term is counted anew from the moment of applying.
  if (draft.lifetime) {
    const std::optional<uint64_t> seconds = draft.lifetime->seconds;
    std::string length = seconds ? duration_text(*seconds) : "";
    if (!length.ends_with('.')) length += '.';  // "7 дн." has its full stop
    lines.push_back(seconds ? "Новый срок ключа: " + length : "Ключ станет бессрочным.");
  }
  // Letters and the own mark are compared for desktop clients only. changes_more and apply_draft
  // make the same exception, so the three must stay in step.
  if (!is_desktop_client(info)) return lines;
  if (draft.letters != info.letters)
    lines.push_back(fmt::format("Письма peers: {}", on_off_text(draft.letters)));
  if (draft.own != info.own)
    lines.push_back(fmt::format("Свой компьютер: {}", on_off_text(draft.own)));
  return lines;
}

/// Whether more than the key's lifetime is to change.
bool changes_more(const DeviceDraft& draft, const owner::DeviceInfo& info) {
  // The same comparisons as in change_lines, without the lifetime. A setting added to the draft
  // belongs in both, or a change to it could be lost when the lifetime is confirmed alone.
  return draft.full != has_full_access(info.device) || draft.files != reads_files(info.device) ||
         (is_desktop_client(info) && (draft.letters != info.letters || draft.own != info.own));
}

/// The value where it differs from what the device has.
std::optional<bool> change(bool now, bool wanted) {
  // An empty result means "leave it", which is different from false: from true to false gives
  // false, from false to false gives nothing.
  return now == wanted ? std::nullopt : std::optional(wanted);
}

EditorOutcome apply_draft(ManagementEditor& editor, const std::vector<std::string>&) {
  // Looks the device up only if there is a draft. Both a missing draft and a device that no longer
  // matches end in the same answer below.
  const owner::DeviceInfo* info =
      editor.device ? find_device(editor, editor.device->device) : nullptr;
  if (!info) return ssh_profile_changed();
  std::vector<std::string> lines = change_lines(editor, *info);
  if (lines.empty()) return refuse_input("Изменений нет.");

  const DeviceDraft& draft = *editor.device;
  const bool is_desktop = is_desktop_client(*info);
  // Holds only the differences, and has its own copy of the device, because the confirmation
  // outlives this call. An absent expiry covers two cases, no choice and no limit; is_unlimited
  // tells them apart.
  owner::DevicePatch patch{
      .device = info->device,
      .rights = change(has_full_access(info->device), draft.full),
      .files = change(reads_files(info->device), draft.files),
      .expiry = draft.lifetime ? draft.lifetime->seconds : std::nullopt,
      .letters = is_desktop ? change(info->letters, draft.letters) : std::nullopt,
      .own = is_desktop ? change(info->own, draft.own) : std::nullopt};
  // A patch can't say "no limit".
  const bool is_unlimited = draft.lifetime && !draft.lifetime->seconds;
  ConfirmPage question{.title = "Применить изменения устройства", .lines = std::move(lines)};
  // If removing the limit is the only change, one expiry request is enough. With new rights as
  // well, the patch carries the rights without an expiry, and then_unlimited names the device
  // whose limit is to go afterwards.
  if (is_unlimited && !changes_more(draft, *info)) {
    question.action = owner::Access{op::Expiry{info->device, {}}};
  } else {
    question.action = owner::UpdateDevice{std::move(patch)};
    if (is_unlimited) question.then_unlimited = info->device.id;
  }
  open_page(editor, std::move(question));
  return done();
}

// Either puts the lifetime into the open draft or asks for consent to change it alone. If the
// device is no longer in the snapshot, it does nothing.
void confirm_key_lifetime(ManagementEditor& editor, const owner::Device& device,
                          KeyLifetime lifetime) {
  const owner::DeviceInfo* info = find_device(editor, device);
  if (!info) return;
  // A request closes the page of the device, and its other changes would be lost.
  if (editor.device && editor.device->device == device && changes_more(*editor.device, *info)) {
    editor.device->lifetime = lifetime;
    go_back(editor);
    const std::string length = lifetime.seconds ? duration_text(*lifetime.seconds) : "бессрочно";
    // The notice tells the user that the new term is only in the draft and still has to be applied
    // there.
    editor.notice = {fmt::format("Новый срок ключа ({}) вступит в силу, когда вы примените "
                                 "изменения устройства.",
                                 length),
                     PageTone::Accent};
    return;
  }
  auto summary = device_summary_lines(*info, editor.protocol);
  std::vector<std::string> lines(summary.begin(), summary.end());
  lines.push_back(lifetime.seconds
                      ? fmt::format("Новый срок: {} ({} с) с момента применения.",
                                    duration_text(*lifetime.seconds), *lifetime.seconds)
                      : "Ключ станет бессрочным.");
  // A new term also prolongs full access, so its warnings are shown again although the rights
  // don't change.
  if (has_full_access(device)) append_access_warnings(editor, lines, device.corvel, true);
  open_page(editor, ConfirmPage{"Изменить срок ключа", std::move(lines),
                                owner::Access{op::Expiry{device, lifetime.seconds}}});
}

/// The page of one device while it is filled.
struct DeviceSheet {
  EditorSheet& sheet;
  const ManagementEditor& editor;
  const owner::DeviceInfo& info;
  // Initialized from info, so it has to be declared after it. The braces in fill give values for
  // the first three members only.
  const owner::Device& device = info.device;

  // Puts the device's summary before the given lines, so that each confirmation built with it
  // begins by saying which device it concerns.
  std::vector<std::string> summary(std::vector<std::string> more = {}) const {
    auto lines = device_summary_lines(info, editor.protocol);
    more.insert(more.begin(), lines.begin(), lines.end());
    return more;
  }

  void add_history() const {
    const uint64_t now = editor.clock().unix_seconds;
    sheet.line(fmt::format("Адрес: {} · подключений: {} · пригласил: {}", info.address, info.count,
                           info.inviter.empty() ? "—" : short_name(info.inviter)));
    sheet.line(fmt::format("Первое подключение: {} · последнее: {}",
                           relative_time_text(info.first, now),
                           relative_time_text(info.last, now)));
    if (!info.expires) {
      sheet.line("Ключ бессрочный");
    } else if (*info.expires > now) {
      sheet.line(fmt::format("До истечения ключа: {} (до {})", duration_text(*info.expires - now),
                             utc_time_text(*info.expires)));
    } else {
      sheet.line(fmt::format("Ключ истёк ({})", utc_time_text(*info.expires)));
    }
  }

  // ---- Changed at once, after consent ----

  void add_file_switch() const {
    const bool reads = reads_files(device);
    // The request fixes the target value while the page is filled, so consent applies what the
    // question said, not the opposite of some later state.
    sheet.confirmed(reads ? "Закрыть доступ к файлам" : "Разрешить чтение файлов",
                    summary({"Изменится файловый API, но не права команд оболочки. Туннели Corvel "
                             "потребуют переподключения."}),
                    owner::Access{op::Files{device, !reads}}, ActionLook::Switch, reads);
  }

  // Used when there is no draft to edit. Each switch has a request and a confirmation of its own,
  // unlike add_draft, which collects changes into one.
  void add_switches() const {
    const bool full = has_full_access(device);
    std::vector<std::string> lines = summary();
    // The warnings are for the state after the switch, hence the negation; the label and the
    // request use the same target.
    append_access_warnings(editor, lines, device.corvel, !full);
    sheet.confirmed(std::string(rights_label(!full)), std::move(lines),
                    owner::Access{op::Rights{device, !full}}, ActionLook::Switch, full);
    add_file_switch();
    sheet.action("Задать срок ключа", opens(KeyLifetimePage{device}));
    if (info.expires) {
      // The device is copied into the lambda because naming the member directly would capture this
      // object, which is gone by the time of the press. A default KeyLifetime has no seconds and
      // so means no limit.
      sheet.action("Снять ограничение срока", changes([device = device](ManagementEditor& e) {
                     confirm_key_lifetime(e, device, KeyLifetime());
                   }),
                   ActionLook::Secondary);
    }
    if (!is_desktop_client(info)) return;
    sheet.line(fmt::format("Письма: {} · свой компьютер: {}", on_off_text(info.letters),
                           on_off_text(info.own)));
    sheet.confirmed(info.letters ? "Запретить письма" : "Разрешить письма", summary(),
                    owner::Access{op::Letters{device, !info.letters}}, ActionLook::Switch,
                    info.letters);
    sheet.confirmed(info.own ? "Отметить как чужой" : "Отметить как свой", summary(),
                    owner::Access{op::Own{device, !info.own}}, ActionLook::Switch, info.own);
  }

  // ---- Changed together ----

  void flip(std::string label, bool DeviceDraft::*member) const {
    // The draft may be gone when the button is pressed, so the action checks for it. The state at
    // the end is read without a check, because fill calls add_draft only when a draft exists.
    sheet.action(std::move(label), changes([member](ManagementEditor& e) {
                   if (e.device) (*e.device).*member = !((*e.device).*member);
                 }),
                 ActionLook::Switch, (*editor.device).*member);
  }

  void add_lifetimes() const {
    struct Choice {
      const char* label;
      KeyLifetime lifetime;
    };
    static constexpr std::array<Choice, 4> choices = {{{"Срок: 1 ч", {3'600}},
                                                       {"Срок: 24 ч", {86'400}},
                                                       {"Срок: 7 дн.", {604'800}},
                                                       {"Бессрочно", {}}}};
    for (const Choice& choice : choices) {
      // An absent choice equals none of the four, not even the unlimited one, so nothing is marked
      // at first. A typed term such as 7200 marks nothing either.
      const bool is_chosen = editor.device->lifetime == choice.lifetime;
      sheet.option(choice.label, is_chosen,
                   changes([is_chosen, lifetime = choice.lifetime](ManagementEditor& e) {
                     if (!e.device) return;
                     // Pressing the marked option again takes the choice back, and the key's term
                     // then stays as it is.
                     e.device->lifetime = is_chosen ? std::nullopt : std::optional(lifetime);
                   }));
    }
  }

  void add_draft() const {
    // For a Corvel client the draft page has no switch for terminal rights.
    if (!device.corvel) flip("Полный доступ к терминалу", &DeviceDraft::full);
    flip("Чтение файлов", &DeviceDraft::files);
    if (is_desktop_client(info)) {
      flip("Письма peers", &DeviceDraft::letters);
      flip("Свой компьютер", &DeviceDraft::own);
    }
    add_lifetimes();
    sheet.action("Другой срок ключа…", opens(KeyLifetimePage{device}));
    // The button appears once the draft differs from the device. Flipping a switch twice brings
    // the draft back to the start, and the button goes away.
    if (!change_lines(editor, info).empty())
      sheet.action("Применить изменения устройства", apply_draft, ActionLook::Primary);
  }

  // ---- The end ----

  void add_removal() const {
    const std::string warning = "Устройство отключится. Для возврата потребуется новое сопряжение.";
    // Only the platform's letters are lowered, so the literal must stay in lower case. "Before"
    // matches, while a longer text such as "before2" doesn't, because the lengths differ.
    const bool is_before =
        std::ranges::equal(info.platform, std::string_view("before"), {}, base::ascii_lower);
    // Resetting the key needs a protocol newer than V1, a device id and a platform other than that
    // one. Revoking, below, has no such conditions.
    if (editor.protocol != OwnerProtocol::V1 && !device.id.empty() && !is_before) {
      sheet.confirmed("Сбросить личный ключ",
                      summary({warning,
                               "Запись устройства останется. Личный ключ, допуск к файлам "
                               "и срок действия будут сброшены."}),
                      owner::Access{op::Rekey{device}}, ActionLook::Destructive);
    }
    sheet.confirmed("Отозвать доступ и забыть устройство", summary({warning}),
                    owner::Access{op::Revoke{device}}, ActionLook::Destructive);
  }
};

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const DevicePage& page) {
  const owner::DeviceInfo* info = find_device(editor, page.device);
  // The device may have vanished or changed while its page was open; the list of devices is then
  // shown in its place.
  if (!info) return fill(sheet, editor, AccessPage());
  const DeviceSheet device{sheet, editor, *info};
  const bool is_basic = editor.protocol == OwnerProtocol::V1;
  sheet.title(short_name(info->device.name));
  if (!is_basic) {
    info->connected ? sheet.badge("В сети", PageTone::Good)
                    : sheet.badge("Оффлайн", PageTone::Neutral);
  }
  sheet.badge(std::string(client_kind(info->device.corvel)), PageTone::Accent);
  sheet.fixed_width(device.summary());
  if (!is_basic) device.add_history();
  // Without a guard the page ends with a refresh, before anything that could change or remove the
  // device.
  if (info->device.guard.empty()) {
    sheet.notice("Сверьте устройство заново.");
    return sheet.refresh();
  }
  // Three ways to edit: V1 has at most the file switch, V3 with a draft for this very device edits
  // the draft, and all the rest get separate switches. A draft for another device must not be used
  // here, since its values would be shown as this one's.
  if (is_basic) {
    if (info->device.corvel) device.add_file_switch();
    sheet.notice(
        "Права, срок ключа и сброс личного ключа требуют обновления Headless во вкладке «Служба».");
  } else if (editor.protocol == OwnerProtocol::V3 && editor.device &&
             editor.device->device == info->device) {
    device.add_draft();
  } else {
    device.add_switches();
  }
  // Reached from all three branches, so removal is offered even with V1.
  device.add_removal();
}

// ---- The key's lifetime ----

void fill(EditorSheet& sheet, const ManagementEditor& editor, const KeyLifetimePage& page) {
  const owner::DeviceInfo* info = find_device(editor, page.device);
  if (!info) return fill(sheet, editor, AccessPage());
  sheet.title("Срок ключа устройства");
  sheet.line("Отсчёт с момента применения. По истечении срока доступ закроется.");
  auto summary = device_summary_lines(*info, editor.protocol);
  sheet.fixed_width({summary.begin(), summary.end()});
  sheet.field({.label = "Срок ключа устройства", .value = "3600", .is_fixed_width = true});
  auto go_on = [device = page.device](ManagementEditor& e,
                                      const std::vector<std::string>& typed) -> EditorOutcome {
    // The clock is read when the button is pressed, not when the page was filled, so time spent on
    // the page doesn't matter. A refusal leaves the page open with nothing changed.
    const uint64_t seconds = TRY(parse_lifetime_seconds(typed.at(0), e.clock().unix_seconds));
    // The typed term takes the same path as the ready choices below: into the draft if other
    // changes wait there, otherwise to a confirmation.
    confirm_key_lifetime(e, device, {seconds});
    return done();
  };
  sheet.action("Продолжить", go_on, ActionLook::Primary);
  sheet.cancel();

  struct Choice {
    const char* label;
    KeyLifetime lifetime;
  };
  // Seconds for each term: 30 days are 30 × 86,400 = 2,592,000. The empty lifetime stands for no
  // limit.
  static constexpr std::array<Choice, 5> choices = {{{"1 час", {3'600}},
                                                     {"24 часа", {86'400}},
                                                     {"7 дней", {604'800}},
                                                     {"30 дней", {2'592'000}},
                                                     {"Бессрочно", {}}}};
  for (const Choice& choice : choices) {
    // No option is marked, because each one acts at once instead of showing a stored choice. The
    // device and the lifetime are copied for the later press.
    sheet.option(choice.label, false,
                 changes([device = page.device, lifetime = choice.lifetime](ManagementEditor& e) {
                   confirm_key_lifetime(e, device, lifetime);
                 }));
  }
}

}  // namespace corvel
