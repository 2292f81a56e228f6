/*
 * Keeps spaces, tabs and panes in three flat lists that refer to each other by id. Opening starts
 * the program first and only then adds to the lists. Closing goes in steps: end_tab() ends panes
 * and hangs up their programs, remove_ended() clears the lists, and reap() lets go of the programs
 * once they exit or their time is up. take_delta() compares a new snapshot with the last published
 * one and numbers the difference.
 */
#include "peers/brain/session.h"

#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <utility>

#include "peers/brain/delta.h"
#include "peers/server/version.h"
#include "platform/os/disk.h"
#include "platform/os/environment.h"

namespace brain {

using base::Instant;
using headless::PaneInfo;
using headless::TabInfo;
using headless::WorkspaceInfo;

namespace {

/// How long a closed program may take to end by itself.
constexpr std::chrono::seconds grace{2};
// How long reap() asks its caller to wait before the next look at programs that are still leaving.
constexpr std::chrono::milliseconds grace_step{20};

std::string host_name() {
  std::array<char, 256> name{};
  // The last byte stays zero, because a name that is cut short may come without its terminator.
  gethostname(name.data(), name.size() - 1);
  return name.data();
}

// The pointer leads into the vector, so it holds only until elements are added or removed.
template <class Info>
Info* find(std::vector<Info>& list, std::string Info::* id, std::string_view wanted) {
  auto found = std::ranges::find(list, wanted, id);
  return found == list.end() ? nullptr : &*found;
}

}  // namespace

// snapshot() reads the three lists, which works because published_ is declared after them.
// Revision 1 is thus the empty session.
Session::Session(std::string instance_uuid, StartProgram start)
    : instance_uuid_(std::move(instance_uuid)), start_(std::move(start)), published_(snapshot()) {}

std::shared_ptr<Pane> Session::find_pane(std::string_view id) const {
  auto found = std::ranges::find(panes_, id, [](const auto& pane) { return pane->info().pane_id; });
  return found == panes_.end() ? nullptr : *found;
}
WorkspaceInfo* Session::find_space(std::string_view id) {
  return find(spaces_, &WorkspaceInfo::workspace_id, id);
}
TabInfo* Session::find_tab(std::string_view id) {
  return find(tabs_, &TabInfo::tab_id, id);
}

// ---- Opening ----

base::Result<Session::Created> Session::create_space(const Placement& placement) {
  // One more than the last space's number: after 1 and 3 comes 4, but once 3 is closed it is given
  // again. Ids are not reused.
  uint32_t number = spaces_.empty() ? 1 : spaces_.back().number + 1;
  WorkspaceInfo space{
      .workspace_id = fmt::format("s{}", ++last_id_),
      .label = placement.label.empty() ? fmt::format("Space {}", number) : placement.label,
      .number = number,
      .agent_status = headless::AgentStatus::None};
  // Files are dropped there.
  space.cwd = placement.folder.empty() ? platform::home_folder() : placement.folder;
  // The space joins the list only when its shell has started, so a failure leaves no empty space
  // behind. The label stays with the space; the tab gets its number.
  Created created = TRY(create_tab(space, {.folder = placement.folder}));
  spaces_.push_back(std::move(space));
  return created;
}

base::Result<Session::Created> Session::create_tab(WorkspaceInfo& space,
                                                   const Placement& placement) {
  constexpr platform::TerminalSize size{80, 24};
  // Only the space's own folder is checked below. One that the caller names goes to start_ as it
  // is.
  std::string folder = placement.folder.empty() ? space.cwd.value_or("") : placement.folder;
  std::optional<std::string> instead_of;
  // The space's own may have been removed since.
  if (placement.folder.empty() && !folder.empty() &&
      !platform::disk().info(folder, platform::Links::Follow))
    instead_of = std::exchange(folder, {});
  std::unique_ptr<Program> program = TRY(start_(folder, size, login));

  uint32_t number = 1;
  for (const TabInfo& tab : tabs_) {
    if (tab.workspace_id == space.workspace_id) number = std::max(number, tab.number + 1);
  }
  TabInfo tab{.tab_id = fmt::format("t{}", ++last_id_),
              .workspace_id = space.workspace_id,
              .label = placement.label.empty() ? fmt::to_string(number) : placement.label,
              .number = number,
              .pane_count = 1,
              .agent_status = headless::AgentStatus::None};
  // Spaces, tabs and panes share one counter: the first space is s1, its tab t2 and its pane p3.
  std::string pane_id = fmt::format("p{}", ++last_id_);
  PaneInfo pane{.pane_id = pane_id,
                .terminal_id = pane_id,
                .workspace_id = space.workspace_id,
                .tab_id = tab.tab_id,
                .agent_status = headless::AgentStatus::None,
                .host = host_name()};
  Created created{space.workspace_id, tab.tab_id, pane_id, std::move(instead_of)};
  ++space.tab_count;
  ++space.pane_count;
  space.active_tab_id = tab.tab_id;
  tabs_.push_back(std::move(tab));
  panes_.push_back(std::make_shared<Pane>(std::move(program), size, std::move(pane)));
  changed_ = true;
  return created;
}

// ---- Closing ----

void Session::end_tab(std::string_view id, const std::string& reason) {
  for (const auto& pane : panes_) {
    if (pane->info().tab_id != id || pane->is_over()) continue;
    if (std::unique_ptr<Program> program = pane->end(reason)) let_go(std::move(program));
  }
}

void Session::end_all(const std::string& reason) {
  for (const TabInfo& tab : tabs_) end_tab(tab.tab_id, reason);
}

// The program moves to leaving_, which owns it until reap() erases the entry.
void Session::let_go(std::unique_ptr<Program> program) {
  program->hang_up();
  leaving_.push_back({std::move(program), Instant::clock::now() + grace});
}

void Session::remove_ended() {
  if (std::erase_if(panes_, [](const auto& pane) { return pane->is_over(); }) == 0) {
    return;
  }
  changed_ = true;
  auto count = [](const auto& list, auto belongs) {
    return static_cast<uint64_t>(std::ranges::count_if(list, belongs));
  };
  // Tabs go after panes and spaces after tabs, since each step counts what the one before has
  // left.
  std::erase_if(tabs_, [&](const TabInfo& tab) {
    return !count(panes_, [&](const auto& pane) { return pane->info().tab_id == tab.tab_id; });
  });
  // One count serves for both, as a tab is created with a single pane.
  for (WorkspaceInfo& space : spaces_) {
    space.tab_count = space.pane_count =
        count(tabs_, [&](const TabInfo& tab) { return tab.workspace_id == space.workspace_id; });
    // If the active tab is gone, the first one left takes its place. The check for tabs keeps the
    // search from finding nothing.
    if (!find_tab(space.active_tab_id) && space.tab_count > 0) {
      space.active_tab_id =
          std::ranges::find(tabs_, space.workspace_id, &TabInfo::workspace_id)->tab_id;
    }
  }
  std::erase_if(spaces_, [](const WorkspaceInfo& space) { return space.tab_count == 0; });
}

std::optional<Instant> Session::reap(Instant now) {
  std::erase_if(leaving_, [&](const Leaving& leaving) {
    return leaving.program->exit_code() || now >= leaving.deadline;
  });
  if (leaving_.empty()) return {};
  return now + grace_step;
}

// ---- Telling ----

json::Value Session::snapshot() const {
  json::Array panes;
  for (const auto& pane : panes_) panes.push_back(json::to_value(pane->info()));
  return json::Object{{"version", server::version()},
                      {"workspaces", json::to_value(spaces_)},
                      {"tabs", json::to_value(tabs_)},
                      {"panes", std::move(panes)}};
}

// Gives the published snapshot and not a fresh one, so that it matches the revision. Changes since
// then follow in the next delta.
json::Value Session::state() const {
  return json::Object{
      {"instance_uuid", instance_uuid_}, {"rev", revision_}, {"snapshot", published_}};
}

std::optional<json::Value> Session::take_delta() {
  // `|=` asks every pane, even after one has changed; `||` would skip the rest.
  for (const auto& pane : panes_) changed_ |= pane->take_change(revision_ + 1);
  if (!std::exchange(changed_, false)) return {};
  json::Value now = snapshot();
  json::Array ops = session_ops(published_, now);
  // A rename to the same name, for example, sets the flag but changes nothing, and uses up no
  // revision.
  if (ops.empty()) return {};
  published_ = std::move(now);
  return json::Object{{"rev", ++revision_}, {"ops", std::move(ops)}};
}

}  // namespace brain
