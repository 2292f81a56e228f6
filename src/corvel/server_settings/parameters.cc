// What a server runs with, for reading, and where each of it is changed.
#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/trim.h"
#include "base/unicode/letter_case.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

// Each kind must return from the switch. A new one without a case would run into
// `std::unreachable`, which is undefined behavior and not an error that shows.
std::string_view mode_name(owner::SettingKind kind) {
  switch (kind) {
    using enum owner::SettingKind;
    case Read: return "Чтение";
    case Next: return "Запуск";
    case Form: return "В Corvel";
    case Once: return "Действие";
    case Transaction: return "По SSH";
    case Protected: return "Защищено";
    case Format: return "CLI";
  }
  std::unreachable();
}

// `fill` turns the index of a name into a `ParameterGroup`, so the names must follow the order of
// that enum.
constexpr std::array<std::string_view, 6> group_names = {"Все",    "В Corvel", "Обзор",
                                                         "Запуск", "Служба",   "Хост / CLI"};

// The groups overlap. A setting of the section Host with the kind Next is in Startup and in
// HostAndCli, and with a route it is in InCorvel too.
bool is_in_group(const owner::SettingV3& setting, ParameterGroup group) {
  using enum owner::SettingSection;
  switch (group) {
    case ParameterGroup::All: return true;
    // This group goes by the route alone, whatever the section or the kind: a setting with a route
    // has a place that `link_to_place` can point to.
    case ParameterGroup::InCorvel: return setting.route.has_value();
    case ParameterGroup::Overview: return setting.section == Overview;
    case ParameterGroup::Startup:
      return setting.section == Host && setting.kind == owner::SettingKind::Next;
    case ParameterGroup::Service: return setting.section == Service;
    case ParameterGroup::HostAndCli:
      return setting.section == Host || setting.section == MuxOwner || setting.section == Cli;
  }
  std::unreachable();
}

/// `wanted` is in lower case.
bool matches(const owner::SettingV3& setting, std::string_view wanted) {
  // The four texts are joined with spaces and searched as one, so a search may run across their
  // borders: "port 80" finds an id that ends in "port" with the value 8080. An empty search takes
  // every setting.
  return wanted.empty() || base::to_lower(fmt::format("{} {} {} {}", setting.id, setting.value,
                                                      setting.source, setting.note))
                               .contains(wanted);
}

// Most places are pages of this editor and open by a handler. PairHere and Service leave it
// through an `AdminRequest`, which needs the profile to know the server, and Sessions gets a line
// of text with nothing to press.
void link_to_place(EditorSheet& sheet, const std::string& profile, owner::SettingRoute route) {
  auto go = [&](std::string label, EditorHandler handler) {
    sheet.action(std::move(label), std::move(handler), ActionLook::Primary);
  };
  switch (route) {
    using enum owner::SettingRoute;
    case Overview: return go("Перейти к «Обзор»", opens_section(OverviewPage()));
    // The page of these settings draws no tabs of its own, so it opens as a plain page, where the
    // others here open as sections.
    case ServerPrefs: return go("Перейти к «Настройки сервера»", opens(ServerPrefsPage()));
    case Machines: return go("Перейти к «SSH-машины»", opens_section(MachinesPage()));
    case Ai: return go("Перейти к «AI-подписи»", opens_section(CaptionsPage()));
    case Access: return go("Перейти к «Доступ и устройства»", opens_section(AccessPage()));
    case PairHere:
      return sheet.link("Перейти к «Подключить эту Corvel»", {AdminRequest::Pairing{profile}},
                        ActionLook::Primary);
    case Service:
      return sheet.link("Перейти в «Служба и обновления»", {AdminRequest::ServicePage{profile}},
                        ActionLook::Primary);
    case Sessions: return sheet.line("Этот параметр управляется во вкладке «Сессии» слева.");
  }
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ParametersPage&) {
  sheet.tabs(EditorSection::Parameters);
  sheet.title("Параметры сервера");
  // The list needs at least owner/2. The return comes before the search field and the groups, as
  // there would be nothing to filter.
  if (editor.protocol == OwnerProtocol::V1) {
    return sheet.outdated(
        "Сервер работает по owner/1. Обновите Headless во вкладке «Служба», чтобы просматривать и "
        "настраивать параметры сервера.");
  }
  sheet.searchable();
  sheet.field({.label = "Поиск по параметрам",
               .value = editor.filter,
               .placeholder = "Имя, значение или описание…"});
  for (size_t i = 0; i < group_names.size(); ++i) {
    const auto group = static_cast<ParameterGroup>(i);
    // The group is copied into the handler, because `i` and `group` are gone when it runs. It
    // changes what is shown, not the server.
    sheet.option(std::string(group_names[i]), group == editor.group,
                 changes([group](ManagementEditor& e) { e.group = group; }));
  }

  // Prepared once for all settings, as `matches` lowers only its own side. A search of spaces
  // alone becomes empty and hides nothing.
  const std::string wanted = base::to_lower(base::trim(editor.filter));
  const std::vector<owner::SettingV3>& settings = editor.snapshot.settings;
  size_t shown = 0;
  for (const owner::SettingV3& setting : settings) {
    // A setting must pass both the group and the search. `shown` counts those that do, for the
    // lines below.
    if (!is_in_group(setting, editor.group) || !matches(setting, wanted)) continue;
    ++shown;
    sheet.action(fmt::format("{} · {} [{}]", setting.id, setting.value, mode_name(setting.kind)),
                 opens(ParameterPage{setting.id}));
  }
  // An empty list from the server and a filter that hides everything get different texts, so that
  // the owner knows whether changing the filter can help.
  if (settings.empty()) {
    sheet.line("Сервер не передал параметры.");
  } else if (shown == 0) {
    sheet.line("По этому фильтру параметров не найдено.");
  } else {
    sheet.line(fmt::format(
        "Показано {} из {}. Выберите параметр, чтобы увидеть источник и способ изменения.", shown,
        settings.size()));
  }
  sheet.refresh();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ParameterPage& page) {
  const std::vector<owner::SettingV3>& settings = editor.snapshot.settings;
  auto setting = std::ranges::find(settings, page.id, &owner::SettingV3::id);
  // The id may be missing from a newer snapshot. Then the list is drawn in place of the setting,
  // as for a machine that is gone.
  if (setting == settings.end()) return fill(sheet, editor, ParametersPage());
  sheet.title(setting->id);
  sheet.badge(std::string(mode_name(setting->kind)),
              setting->route ? PageTone::Accent : PageTone::Neutral);
  sheet.fixed_width({"Значение: " + setting->value});
  sheet.line("Источник: " + setting->source);
  sheet.line(setting->note);
  // Without a route the page only informs: value, source and note, with no button. The badge above
  // is accented on the same condition.
  if (setting->route) link_to_place(sheet, editor.profile, *setting->route);
}

}  // namespace corvel
