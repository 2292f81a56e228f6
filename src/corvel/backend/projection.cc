/*
 * Turns a decoded snapshot into what windows show, in two ways that share build_projected_row.
 * project_spaces is lenient: it looks up parents by id and lists panes in the snapshot's order,
 * even those without a known space or tab. project_session is strict: it places spaces, then tabs,
 * then panes, and gives up with null at the first blank, repeated or unmatched id. Attention
 * enters only the tree, where it can decide a pane's state and its tab's count.
 */
#include "corvel/backend/projection.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>
#include <utility>

#include "base/trim.h"
#include "headless/session/snapshot.h"

namespace corvel {

using headless::AgentStatus;
using headless::DecodedSnapshot;
using headless::PaneInfo;
using headless::ProgramState;
using headless::TabInfo;
using headless::WorkspaceInfo;

namespace {

// The keys are views into the snapshot's strings, so the map must not outlive the snapshot.
template <class Info>
using ById = std::unordered_map<std::string_view, const Info*>;

template <class Info>
const Info* look_up(const ById<Info>& infos, std::string_view id) {
  auto found = infos.find(id);
  return found == infos.end() ? nullptr : found->second;
}

/// The first text that isn't blank, or empty.
std::string first_words(std::initializer_list<const std::optional<std::string>*> candidates) {
  for (const auto* text : candidates) {
    if (*text && !base::is_blank(**text)) return **text;
  }
  return {};
}

ProjectedRow build_projected_row(const PaneInfo& pane, const std::string& instance_uuid,
                                 const WorkspaceInfo* space, const TabInfo* tab) {
  static const std::optional<std::string> none;
  const std::optional<std::string>& root = space ? space->cwd : none;
  // A tab that belongs to another space than the pane lends it neither a label nor a title.
  bool tab_fits = tab && tab->workspace_id == pane.workspace_id && !base::is_blank(tab->label);
  ProjectedRow row{
      .instance_uuid = instance_uuid,
      .pane_id = pane.pane_id,
      .space_id = pane.workspace_id,
      .tab_id = pane.tab_id,
      .space_label = space && !base::is_blank(space->label) ? space->label : pane.workspace_id,
      .tab_label = tab_fits ? tab->label : std::string(),
      .title = first_words({&pane.label, &pane.title, &pane.terminal_title_stripped}),
      .directory = pane_directory(pane, space),
      .space_root = root.value_or(std::string()),
      .pane_detail = pane.remote_cwd,
      .title_sources = std::make_shared<PaneTitles>(
          PaneTitles{pane.title, pane.terminal_title_stripped, pane.terminal_title}),
  };
  // With no name of its own, a pane in a tab labelled "build" is titled "build"; if that label is
  // blank or the tab doesn't fit, a pane "p7" is titled "p7".
  if (row.title.empty()) row.title = tab_fits ? row.tab_label : row.pane_id;
  return row;
}

std::string_view state_without_attention(const PaneInfo& pane) {
  const auto& program = pane.program_status;
  if (pane.agent_status == AgentStatus::Working) return "working";
  if (program && program->state == ProgramState::Working) return "working";
  // A program status, where there is one, outweighs the agent's: an Unknown agent beside a program
  // that is neither Working nor Other gives "idle".
  bool unknown =
      program ? program->state == ProgramState::Other : pane.agent_status == AgentStatus::Unknown;
  return unknown ? "unknown" : "idle";
}

std::string_view name_of(AttentionCode code) {
  constexpr std::string_view names[] = {"blocked", "error", "done"};
  // The code's number is the index, so the names must keep the order of AttentionCode, and a new
  // code needs a name here.
  return names[static_cast<size_t>(code)];
}

PaneNode project_pane(const PaneInfo& pane, ProjectedRow row, const AttentionState& attention) {
  // Tested first, so that an attention entry of a hidden pane is ignored and doesn't count in its
  // tab.
  if (pane.dormant) return {.row = std::move(row), .hidden = true, .state = "dormant"};
  const AttentionEntry* entry = attention.find(pane.pane_id);
  if (!entry) return {.row = std::move(row), .state = std::string(state_without_attention(pane))};
  return {.row = std::move(row),
          .needs_you = entry->needs_you(),
          .open = entry->open,
          .state = std::string(name_of(entry->code))};
}

}  // namespace

std::string pane_directory(const PaneInfo& pane, const WorkspaceInfo* space) {
  // Empty paths are passed over as if missing, but one made of blanks is kept.
  for (const auto* path : {&pane.foreground_cwd, &pane.cwd, space ? &space->cwd : nullptr}) {
    if (path && *path && !(*path)->empty()) return **path;
  }
  return {};
}

std::vector<ProjectedRow> project_spaces(const DecodedSnapshot& snapshot,
                                         const std::string& instance_uuid) {
  ById<WorkspaceInfo> spaces;
  // Of two spaces with the same id the later one wins here, while project_session returns null for
  // them.
  for (const auto& space : snapshot.spaces) spaces[space->workspace_id] = space.get();
  ById<TabInfo> tabs;
  for (const auto& tab : snapshot.tabs) tabs[tab->tab_id] = tab.get();
  std::vector<ProjectedRow> rows;
  for (const auto& pane : snapshot.panes) {
    if (pane->dormant) continue;
    rows.push_back(build_projected_row(*pane, instance_uuid, look_up(spaces, pane->workspace_id),
                                       look_up(tabs, pane->tab_id)));
  }
  return rows;
}

std::shared_ptr<ProjectedSession> project_session(const DecodedSnapshot& snapshot,
                                                  const AttentionState& attention, Source source) {
  auto session = std::make_shared<ProjectedSession>();
  session->source = std::move(source);

  std::unordered_map<std::string_view, size_t> space_places;
  for (const auto& space : snapshot.spaces) {
    // size() is read before the insertion, so the ids get 0, 1, 2 and so on. As a repeated id ends
    // the function, this number is the space's index in session->spaces and in snapshot.spaces
    // alike.
    bool is_new = space_places.emplace(space->workspace_id, space_places.size()).second;
    if (base::is_blank(space->workspace_id) || !is_new) return nullptr;
    session->spaces.push_back(
        {space->workspace_id, space->label, space->cwd.value_or(std::string()), {}});
  }

  // Indexes rather than pointers to the nodes, since the tab vectors still grow while they are
  // filled and may move their elements.
  struct TabPlace {
    size_t space = 0;
    size_t tab = 0;
    const TabInfo* info = nullptr;
  };
  std::unordered_map<std::string_view, TabPlace> tab_places;
  for (const auto& tab : snapshot.tabs) {
    auto space = space_places.find(tab->workspace_id);
    if (space == space_places.end() || base::is_blank(tab->tab_id)) return nullptr;
    std::vector<TabNode>& tabs = session->spaces[space->second].tabs;
    if (!tab_places.emplace(tab->tab_id, TabPlace{space->second, tabs.size(), tab.get()}).second)
      return nullptr;
    tabs.push_back({tab->tab_id, tab->label, {}});
  }

  std::unordered_set<std::string_view> pane_ids;
  for (const auto& pane : snapshot.panes) {
    auto place = tab_places.find(pane->tab_id);
    // The pane names both its tab and its space, and the two must agree: a pane that says space
    // "s2" but sits in a tab of "s1" spoils the whole tree.
    if (place == tab_places.end() || place->second.info->workspace_id != pane->workspace_id ||
        base::is_blank(pane->pane_id) || !pane_ids.insert(pane->pane_id).second)
      return nullptr;
    const TabPlace& tab = place->second;
    ProjectedRow row = build_projected_row(*pane, session->source.instance_uuid,
                                           snapshot.spaces[tab.space].get(), tab.info);
    TabNode& node = session->spaces[tab.space].tabs[tab.tab];
    node.panes.push_back(project_pane(*pane, std::move(row), attention));
    node.waiting += node.panes.back().needs_you;
  }
  // Ctrl+Tab leads from row to row of the tree, in whatever order the brain tells its panes.
  for (const SpaceNode& space : session->spaces) {
    for (const TabNode& tab : space.tabs) {
      for (const PaneNode& pane : tab.panes) {
        // A hidden pane stays in the tree but gets no row.
        if (!pane.hidden) session->rows.push_back(pane.row);
      }
    }
  }
  return session;
}

}  // namespace corvel
