/*
 * Derives section, kind and route codes from the Russian wording of a setting. The note is
 * searched for known phrases, first for the section and then for the kind, and the route follows
 * from both together with the id. The phrases must match the servers' texts byte for byte; a note
 * without any of them falls back to the id or to a default.
 */
#include "headless/records/setting_group.h"

#include <algorithm>
#include <optional>
#include <string_view>
#include <utility>

namespace headless::owner {
namespace {

/// The first phrase that a note contains decides.
template <class Meaning>
struct Phrase {
  std::string_view text;
  Meaning meaning;
};

// The order of this table decides, not the order within the note: "локальный CLI, Headless →
// SSH-машины" gives Machines, because that phrase is listed before the CLI one.
constexpr Phrase<SettingSection> section_phrases[] = {
    {"Headless → SSH-машины", SettingSection::Machines},
    {"Headless → AI-подписи", SettingSection::Ai},
    {"Headless → Сопряжение и устройства", SettingSection::Access},
    {"профиль SSH владельца → подключить эту Corvel", SettingSection::PairHere},
    {"профиль SSH владельца → Служба, доставка и обновления", SettingSection::Service},
    {"Сессии → выбранная машина", SettingSection::Sessions},
    {"на стороне владельца конкретного mux", SettingSection::MuxOwner},
    {"локальный CLI", SettingSection::Cli},
    {"за запуск отвечает владелец установки", SettingSection::Host},
};

// These are compared with the whole id, so even a trailing space prevents a match.
constexpr std::string_view host_settings[] = {
    "Бинарник локального mux",
    "Закрытая идентичность TLS",
    "Обычное самообновление",
    "Канал обычного обновления",
};

constexpr Phrase<SettingKind> kind_phrases[] = {
    {"Параметр запуска, не живая запись", SettingKind::Next},
    {"Применение в указанной форме без перезапуска", SettingKind::Form},
    {"Разовое действие:", SettingKind::Once},
    {"Только проверенная операция по SSH", SettingKind::Transaction},
    {"Защищено: редактора или записи из Corvel нет", SettingKind::Protected},
    {"Вывод или поведение CLI", SettingKind::Format},
};

// Taking the array by reference lets the compiler deduce its size, which gives the search its end.
template <class Meaning, size_t N>
std::optional<Meaning> find_phrase(const Phrase<Meaning> (&phrases)[N], std::string_view note) {
  const auto* found =
      std::ranges::find_if(phrases, [&](const auto& phrase) { return note.contains(phrase.text); });
  return found == std::end(phrases) ? std::nullopt : std::optional(found->meaning);
}

// The note goes first. The id counts only when no phrase is found: one that starts with "--" or is
// listed above belongs to the host.
SettingSection section_of(const Setting& setting) {
  if (auto section = find_phrase(section_phrases, setting.note)) return *section;
  bool is_host = setting.id.starts_with("--") || std::ranges::count(host_settings, setting.id) > 0;
  return is_host ? SettingSection::Host : SettingSection::Overview;
}

/// The page that changes it; none where Corvel can't.
std::optional<SettingRoute> route_of(const Setting& setting, SettingSection section,
                                     SettingKind kind) {
  // This comes before the check of the ids, so a protected "Имя в приглашении" gets no route.
  if (kind == SettingKind::Next || kind == SettingKind::Protected || kind == SettingKind::Format)
    return std::nullopt;
  // These two have their own page, whichever section their note gave.
  if (setting.id == "Адрес приглашения" || setting.id == "Имя в приглашении")
    return SettingRoute::ServerPrefs;
  switch (section) {
    case SettingSection::Overview:
      // Overview is also the fallback section, so only one-time actions lead to its page.
      return kind == SettingKind::Once ? std::optional(SettingRoute::Overview) : std::nullopt;
    case SettingSection::PairHere: return SettingRoute::PairHere;
    case SettingSection::Access: return SettingRoute::Access;
    case SettingSection::Machines: return SettingRoute::Machines;
    case SettingSection::Ai: return SettingRoute::Ai;
    case SettingSection::Service: return SettingRoute::Service;
    case SettingSection::Sessions: return SettingRoute::Sessions;
    case SettingSection::Host:
    case SettingSection::MuxOwner:
    case SettingSection::Cli: return std::nullopt;
  }
  // Each section returns above. A new one needs its own case, as reaching this point is undefined
  // behaviour.
  std::unreachable();
}

}  // namespace

// The codes must be worked out before the return below moves the id and the note away.
SettingV3 upgrade_setting(Setting setting) {
  SettingSection section = section_of(setting);
  SettingKind kind = find_phrase(kind_phrases, setting.note).value_or(SettingKind::Read);
  std::optional<SettingRoute> route = route_of(setting, section, kind);
  return {.id = std::move(setting.id),
          .value = std::move(setting.value),
          .source = std::move(setting.source),
          .note = std::move(setting.note),
          .section = section,
          .kind = kind,
          .route = route};
}

}  // namespace headless::owner
