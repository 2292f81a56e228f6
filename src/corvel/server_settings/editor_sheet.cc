/*
 * Collects the parts of one editor page and pairs its actions with handlers. Actions that stay in
 * the editor pass through `number`, which stores the handler and gives a number that `run_action`
 * later turns back into its place in the list. Links that leave the editor carry their own request
 * and take no number. The sheet only refers to the editor, which must outlive it.
 */
#include "corvel/server_settings/editor_sheet.h"

namespace corvel {

EditorSheet::EditorSheet(const ManagementEditor& editor) : editor_(editor) {
  const owner::SnapshotV3& snapshot = editor.snapshot;
  const std::string& name = snapshot.prefs.display_name;
  // Without a display name the instance stands in for it.
  page_.extras.caption =
      (name.empty() ? snapshot.server.instance : name) + " · " + snapshot.server.address;
  page_.extras.status = editor.notice;
}

AdminRequest EditorSheet::number(EditorHandler handler) {
  // Read before the push, so the offset equals the handler's index: with `first_action` 4294967296
  // and two handlers stored, the next gets 4294967298, and subtracting gives 2 again.
  const uint64_t number = editor_.first_action + handlers_.size();
  handlers_.push_back(std::move(handler));
  return {AdminRequest::EditorSubmit{number}};
}

void EditorSheet::fixed_width(std::vector<std::string> lines) {
  for (std::string& line : lines) page_.lines.push_back({std::move(line), LineStyle::FixedWidth});
}

void EditorSheet::action(std::string label, EditorHandler handler, ActionLook look, bool is_on) {
  page_.actions.push_back({std::move(label), number(std::move(handler)), look, is_on});
}

void EditorSheet::confirmed(std::string label, std::vector<std::string> lines,
                            owner::OwnerAction action, ActionLook look, bool is_on) {
  // The label is copied here because it also names the button below. Pressing that button only
  // opens the question; the action is returned once its own button is chosen.
  ConfirmPage question{label, std::move(lines), std::move(action), look == ActionLook::Destructive};
  this->action(std::move(label), opens(std::move(question)), look, is_on);
}

void EditorSheet::tabs(EditorSection selected) {
  const owner::SnapshotV3& snapshot = editor_.snapshot;
  // Zero gives no badge. The parameters tab doesn't use this and shows its count even when it is
  // 0.
  auto count = [](size_t number) { return number == 0 ? "" : std::to_string(number); };
  auto add = [&](EditorSection section, std::string label, std::string badge, EditorPage page) {
    page_.extras.row_actions.push_back({std::move(label), std::move(badge),
                                        number(opens_section(std::move(page))),
                                        section == selected});
  };
  add(EditorSection::Overview, "Обзор", "", OverviewPage());
  add(EditorSection::Machines, "Машины", count(snapshot.machines.size()), MachinesPage());
  add(EditorSection::Captions, "AI", snapshot.policy.enabled ? "вкл." : "", CaptionsPage());
  // Counts the requests that wait for an answer, not the devices that have access.
  add(EditorSection::Access, "Доступ", count(snapshot.server.asks.size()), AccessPage());
  // Leads out of the editor, so it has no handler and is never the selected tab.
  page_.extras.row_actions.push_back(
      {"Служба", "", {AdminRequest::ServicePage{editor_.profile}}, false});
  add(EditorSection::Parameters, "Параметры", std::to_string(snapshot.settings.size()),
      ParametersPage());
}

void EditorSheet::details(std::string label, std::vector<std::string> lines, bool is_open,
                          EditorHandler handler) {
  // There is one such block on a page; a second call replaces the first, though the earlier
  // handler keeps its number.
  page_.extras.featured = {std::move(label), std::move(lines), number(std::move(handler)), is_open};
}

void EditorSheet::cancel() {
  // On the overview `go_back` returns false and nothing is closed.
  action("Отмена", changes([](ManagementEditor& editor) { go_back(editor); }),
         ActionLook::Secondary);
}

void EditorSheet::refresh() {
  // `begin_request` closes the pages for this action, so drafts of open pages are lost and the
  // owner lands on the overview.
  action("Обновить состояние", asks(owner::ReadSnapshot()), ActionLook::Secondary);
}

void EditorSheet::service_link() {
  link("Открыть службу и обновления", {AdminRequest::ServicePage{editor_.profile}},
       ActionLook::Primary);
}

void EditorSheet::outdated(std::string text) {
  notice(std::move(text));
  service_link();
}

}  // namespace corvel
