// Which machines have captions, and the panes that the model never sees.
#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/server_pages/display_text.h"
#include "corvel/server_pages/machine_text.h"
#include "corvel/server_pages/typed_text.h"
#include "corvel/server_settings/sections.h"

namespace corvel {

namespace {

using headless::PlacePane;
using Typed = std::vector<std::string>;

constexpr std::string_view place_advice =
    "Выбор в «Сессиях» не меняет этот список. Выключенные машины недоступны.";

/// The machines whose panes can have captions, with their names.
std::vector<std::pair<std::string, std::string>> usable_places(const ManagementEditor& editor) {
  // The place "local" comes first whether or not the snapshot lists it, so the result has at least
  // one entry. The other machines keep the snapshot's order, and disabled ones are left out.
  const std::vector<owner::Machine>& machines = editor.snapshot.machines;
  std::vector<std::pair<std::string, std::string>> places = {
      {"local", machine_display_name(machines, "local")}};
  for (const owner::Machine& machine : machines)
    if (machine.enabled) places.emplace_back(machine.id, machine_ssh_target_text(machine.target));
  return places;
}

// Removes all items equal to the given one, and appends it only if nothing was removed. With {a,
// b}, toggling a gives {b}; toggling it again gives {b, a}, so an item that comes back stands at
// the end.
template <class Item>
void toggle(std::vector<Item>& items, const Item& item) {
  if (std::erase(items, item) == 0) items.push_back(item);
}

// Refuses text with white space anywhere inside it. The loop checks what validate_text returned,
// so any change made there counts. An empty result skips the loop and is returned as it is.
base::Result<std::string> validate_identifier(std::string_view text) {
  std::string id = TRY(validate_text(text));
  for (std::string_view rest = id; !rest.empty();) {
    // Decoding whole characters, not bytes, also finds white space outside ASCII. The step forward
    // is therefore the character's length in bytes.
    const base::DecodedChar next = base::decode_char(rest);
    if (base::is_white_space(next.code))
      return refuse_input("Идентификатор не должен содержать пробелы.");
    rest.remove_prefix(next.length);
  }
  return id;
}

// Joins the non-empty names with " / ". With workspace "work", no tab, label "build", kind "bot"
// and id "%3", the text is "work / build [bot] · %3", provided short_name leaves the names alone.
std::string pane_label(const owner::PaneSummary& pane) {
  std::string label;
  // A pane without a label shows its id in that position instead.
  for (const std::string* part :
       {&pane.workspace, &pane.tab, pane.label.empty() ? &pane.pane_id : &pane.label}) {
    if (part->empty()) continue;
    if (!label.empty()) label += " / ";
    label += short_name(*part);
  }
  if (!pane.agent_kind.empty()) label += fmt::format(" [{}]", pane.agent_kind);
  // The id is added in full, without short_name, so that panes with equal names can be told apart.
  return label + " · " + pane.pane_id;
}

}  // namespace

void fill(EditorSheet& sheet, const ManagementEditor& editor, const CaptionMachinesPage&) {
  sheet.title("Машины для AI-подписей");
  sheet.line(std::string(place_advice));
  const std::vector<std::string>& chosen = editor.captions.policy.places;
  // Switches exist only for usable places. The id of a chosen machine that has since been disabled
  // stays in the policy without a switch here.
  for (auto& [place, name] : usable_places(editor)) {
    const bool is_on = std::ranges::find(chosen, place) != chosen.end();
    // The action runs after this loop has ended and the list of places is gone, so the lambda
    // keeps its own copy of the id.
    sheet.action(name,
                 changes([place](ManagementEditor& e) { toggle(e.captions.policy.places, place); }),
                 ActionLook::Switch, is_on);
  }
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ExclusionsPage&) {
  sheet.title("Исключения AI-подписей");
  sheet.line(
      "Исключённые панели не отправляются в модель. Изменения вступят в силу после сохранения "
      "политики.");
  sheet.action("Исключить панель", opens(ExclusionPlacePage()), ActionLook::Primary);
  // The list comes from the draft, not from usable_places, so a pane on a disabled machine can
  // still be returned to captions.
  for (const PlacePane& pane : editor.captions.policy.muted) {
    sheet.action(
        fmt::format("Вернуть · {} · {} · {}",
                    machine_display_name(editor.snapshot.machines, pane.place), pane.uuid,
                    pane.pane),
        changes([pane](ManagementEditor& e) { std::erase(e.captions.policy.muted, pane); }),
        ActionLook::Secondary);
  }
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const ExclusionPlacePage&) {
  sheet.title("Где находится панель?");
  sheet.line(std::string(place_advice));
  const bool can_list = editor.protocol == OwnerProtocol::V3;
  // With V3 the machine is asked for its panes; with other protocols the user goes straight to
  // typing the mux UUID, and the pane id after it.
  for (auto& [place, name] : usable_places(editor)) {
    can_list ? sheet.action(name + " · выбрать из списка панелей", asks(owner::ListPanes{place}))
             : sheet.action(name, opens(MuxUuidPage{place}));
  }
  if (can_list) sheet.line("Либо выберите машину и введите UUID mux и ID панели вручную.");
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const PaneChoicePage& page) {
  sheet.title("Выбор панелей для исключения");
  sheet.line(fmt::format(
      "Машина: {}. Нажмите на панель, чтобы исключить или вернуть в AI-подписи. Изменения "
      "применятся после сохранения политики.",
      machine_display_name(editor.snapshot.machines, page.place)));
  // The editor holds one pane list at a time, and it may belong to another machine, hence the
  // comparison of places. The test for presence must come first, because the other two read the
  // list.
  if (!editor.panes || editor.panes->place != page.place || editor.panes->panes.empty()) {
    sheet.line("Активных панелей на этой машине не найдено.");
  } else {
    const std::vector<PlacePane>& muted = editor.captions.policy.muted;
    for (const owner::PaneSummary& listed : editor.panes->panes) {
      // The place, UUID and pane id together identify an exclusion. A pane typed by hand shows as
      // switched on here only if all three are equal.
      const PlacePane pane{listed.place, listed.uuid, listed.pane_id};
      sheet.action(pane_label(listed),
                   changes([pane](ManagementEditor& e) { toggle(e.captions.policy.muted, pane); }),
                   ActionLook::Switch, std::ranges::find(muted, pane) != muted.end());
    }
  }
  sheet.action("Ввести UUID и ID вручную", opens(MuxUuidPage{page.place}));
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const MuxUuidPage& page) {
  sheet.title("UUID mux");
  sheet.line(machine_display_name(editor.snapshot.machines, page.place));
  sheet.field({.label = "UUID mux", .is_fixed_width = true});
  // The place is copied because the action runs after fill has returned. If the text is refused,
  // TRY leaves before open_page, and the user stays on this page.
  auto go_on = [place = page.place](ManagementEditor& e, const Typed& typed) -> EditorOutcome {
    open_page(e, PaneIdPage{place, TRY(validate_identifier(typed.at(0)))});
    return done();
  };
  sheet.action("Продолжить", go_on, ActionLook::Primary);
  sheet.cancel();
}

void fill(EditorSheet& sheet, const ManagementEditor& editor, const PaneIdPage& page) {
  sheet.title("ID панели");
  sheet.fixed_width({fmt::format(
      "{} · UUID {}", machine_display_name(editor.snapshot.machines, page.place), page.uuid)});
  sheet.field({.label = "ID панели", .is_fixed_width = true});
  auto exclude = [page](ManagementEditor& e, const Typed& typed) -> EditorOutcome {
    PlacePane pane{page.place, page.uuid, TRY(validate_identifier(typed.at(0)))};
    std::vector<PlacePane>& muted = e.captions.policy.muted;
    // A second entry is refused instead of toggled: somebody who types an id here wants the pane
    // excluded, and toggle would bring it back.
    if (std::ranges::find(muted, pane) != muted.end())
      return refuse_input("Эта панель уже исключена.");
    muted.push_back(std::move(pane));
    // Closes the pages of this dialogue until the exclusions are on top. From the stack
    // exclusions, place, UUID, id, that takes three pops. The size test keeps the last page open
    // if no exclusions page is below. The stack must not be empty on entry, since back() is read
    // first.
    while (!std::holds_alternative<ExclusionsPage>(e.pages.back().page) && e.pages.size() > 1)
      pop_page(e);
    return done();
  };
  sheet.action("Продолжить", exclude, ActionLook::Primary);
  sheet.cancel();
}

}  // namespace corvel
