/*
 * Edits the name typed into a form and puts into words what has changed in a session since a close
 * was planned. The editing methods act only on a form whose body is a name entry, and each edit
 * clears the error that a refused name left behind. The comparison keeps no state: it goes from
 * the space to its tabs and their panes, and the first difference found becomes the message. No
 * message means that nothing relevant was found to differ.
 */
#include "corvel/palette/palette_form.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <utility>

#include "base/control_chars.h"
#include "base/trim.h"
#include "base/unicode/graphemes.h"
#include "corvel/palette/session_rows.h"

namespace corvel {

uint64_t next_stamp() {
  // One counter serves both forms and requests, so a stamp is not shared between them within a
  // process. Counting starts from 1.
  static std::atomic<uint64_t> next = 1;
  return next++;
}

// ---- Names ----

void PaletteForm::type(std::string_view text) {
  auto* name = std::get_if<NameEntry>(&body);
  if (!name) return;
  // The flag lasts for one edit. With it set, typing "w" over "api" gives "w", and without it
  // "apiw".
  if (std::exchange(name->replace_on_type, false)) name->text.clear();
  name->text += text;
  error.clear();
}

void PaletteForm::delete_char() {
  auto* name = std::get_if<NameEntry>(&body);
  if (!name) return;
  // With the flag set, one deletion empties the whole name. Otherwise the last grapheme goes, so a
  // character made of several code points is not cut apart.
  size_t rest = std::exchange(name->replace_on_type, false)
                    ? 0
                    : base::previous_grapheme(name->text, name->text.size());
  name->text.resize(rest);
  error.clear();
}

std::optional<std::string> PaletteForm::take_name() {
  const auto* name = as<NameEntry>();
  if (!name) return std::nullopt;
  std::string_view trimmed = base::trim(name->text);
  // Control characters are looked for in the whole text, not the trimmed one, so those at the ends
  // are refused and not quietly cut off.
  if (!trimmed.empty() && !base::has_control(name->text)) return std::string(trimmed);
  error = "Введите имя без перевода строки и управляющих символов.";
  return std::nullopt;
}

// ---- What has changed ----

namespace {

using Change = std::optional<std::string>;

Change change_of(const PaneNode& before, const PaneNode& now) {
  const std::string& id = now.row.pane_id;
  if (before.state != now.state) {
    return fmt::format("Панель {}: {} → {}.", id, session_state_word(before.state),
                       session_state_word(now.state));
  }
  // Programs change their titles all the time. Where those are the same, somebody has renamed it.
  if (before.row.title != now.row.title && before.row.title_sources == now.row.title_sources)
    return fmt::format("У панели {} изменилось имя.", id);
  return std::nullopt;
}

Change change_of(const TabNode& before, const TabNode& now) {
  if (before.label != now.label)
    return fmt::format("Вкладка {} переименована: {}.", now.id, now.label);
  for (const PaneNode& pane : now.panes) {
    const PaneNode* old = find_by_id(before.panes, pane.row.pane_id);
    if (!old) return fmt::format("Во вкладке {} появилась панель {}.", now.id, pane.row.pane_id);
    if (Change change = change_of(*old, pane)) return change;
  }
  // Of several missing panes the one with the smallest id is named, so the message does not depend
  // on their order. Ids are compared as strings: "10" comes before "9".
  const std::string* gone = nullptr;
  for (const PaneNode& pane : before.panes) {
    const std::string& id = pane.row.pane_id;
    if (!find_by_id(now.panes, id) && (!gone || id < *gone)) gone = &id;
  }
  if (gone) return fmt::format("Панели {} больше нет во вкладке {}.", *gone, now.id);
  return std::nullopt;
}

}  // namespace

Change changed_since(const ClosePlan& plan, const ProjectedSession& before,
                     const ProjectedSession& now) {
  const CloseTarget& target = plan.target;
  if (!now.safe_close) return "Для безопасного закрытия нужно обновить mux на сервере.";
  const SpaceNode* space = find_by_id(now.spaces, target.space);
  if (!space) return fmt::format("Space {} больше недоступен.", target.space);
  if (space->label != plan.space_label)
    return fmt::format("Space {} переименован: {}.", space->id, space->label);
  const SpaceNode* old_space = find_by_id(before.spaces, target.space);
  // Without an earlier state of the space there is nothing to compare with, so no change is
  // reported.
  if (!old_space) return std::nullopt;

  // A plan without a tab means the whole space, and then each of its tabs is compared.
  auto is_meant = [&](const TabNode& tab) { return !target.tab || tab.id == *target.tab; };
  for (const TabNode& tab : space->tabs) {
    if (!is_meant(tab)) continue;
    const TabNode* old = find_by_id(old_space->tabs, tab.id);
    if (!old) return fmt::format("В Space {} добавлена вкладка {}.", space->id, tab.id);
    if (Change change = change_of(*old, tab)) return change;
  }
  for (const TabNode& tab : old_space->tabs) {
    if (is_meant(tab) && !find_by_id(space->tabs, tab.id))
      return fmt::format("Вкладки {} больше нет в Space {}.", tab.id, space->id);
  }
  const bool is_last = space->tabs.size() == 1;
  // Closing the only tab removes its space, so the plan must still agree on that. If it was made
  // with two tabs and one is left, is_last is true and removes_space false, and the user is told.
  if (!target.tab || is_last == plan.removes_space) return std::nullopt;
  return is_last ? "Осталась последняя вкладка. Её закрытие удалит Space."
                 : "В Space появилась ещё одна вкладка.";
}

}  // namespace corvel
