/*
 * Turns the pane in use into a place for files, in two forms: one that a window shows and compares
 * while files are dragged, and one that names the target to the brain. Both go through
 * find_place(), so they share its rules about which panes will do. Each call reads the session's
 * snapshot anew, which is how a change between the drag and the drop comes to light.
 */
#include "corvel/file_drop/drop_target.h"

#include <algorithm>

#include "base/trim.h"
#include "base/utf8.h"
#include "headless/session/snapshot.h"

namespace corvel {

using headless::PaneInfo;
using headless::TabInfo;
using headless::WorkspaceInfo;

const char drop_target_changed[] = "Панель или Space изменились. Вставка отменена";

namespace {

/// A pane with its tab and its Space, as the brain last told of them.
struct Place {
  std::shared_ptr<const PaneInfo> pane;
  std::shared_ptr<const TabInfo> tab;
  std::shared_ptr<const WorkspaceInfo> space;
};

// The member pointer lets one search serve panes, tabs and Spaces. An id that isn't in the list
// gives null.
template <class Info>
std::shared_ptr<const Info> find(const std::vector<std::shared_ptr<const Info>>& list,
                                 std::string Info::* id, const std::string& wanted) {
  auto found = std::ranges::find(list, wanted, [&](const auto& info) { return (*info).*id; });
  return found == list.end() ? nullptr : *found;
}

/// None where files can't be put beside the pane's programs.
std::optional<Place> find_place(const PaneInUse& in_use) {
  const auto session = in_use.brain->session->snapshot();
  if (!session) return {};
  // The pane comes first, since it names the tab and the Space that are looked up next.
  Place place{.pane = find(session->panes, &PaneInfo::pane_id, in_use.key.pane.pane_id)};
  if (!place.pane || place.pane->host_remote) return {};
  place.tab = find(session->tabs, &TabInfo::tab_id, place.pane->tab_id);
  place.space = find(session->spaces, &WorkspaceInfo::workspace_id, place.pane->workspace_id);
  if (!place.tab || !place.space) return {};
  // Both callers dereference the folder without asking again, so a Place must not leave here
  // without one. It also goes into JSON and into typed paths, hence the check for UTF-8.
  const auto& folder = place.space->cwd;
  if (!folder || folder->empty() || !base::is_valid_utf8(*folder)) return {};
  return place;
}

}  // namespace

std::optional<SpaceDropTarget> find_drop_target(const PaneInUse& pane, std::string_view server) {
  auto place = find_place(pane);
  if (!place) return {};
  const WorkspaceInfo& space = *place->space;
  // A Space with a blank label is shown by its id, so that the user has something to read.
  return SpaceDropTarget{
      .pane = pane,
      .tab = place->tab->tab_id,
      .space = space.workspace_id,
      .space_name = base::is_blank(space.label) ? space.workspace_id : space.label,
      .folder = *space.cwd,
      .server = std::string(server)};
}

std::string DropDestination::path_of(std::string_view name) const {
  const char separator = system == DropSystem::Windows ? '\\' : '/';
  std::string path = folder;
  // The separator is added just where it lacks: "/" and "a" give "/a", "/home/me" and "a" give
  // "/home/me/a".
  if (!path.ends_with(separator)) path += separator;
  return path.append(name);
}

std::expected<DropDestination, std::string> drop_target(const PaneInUse& pane) {
  auto place = find_place(pane);
  // The brain is told which stream the drop belongs to, so a pane without an attached one is
  // refused with the same text as a pane that is gone.
  const auto stream = pane.glass->attached_stream();
  if (!place || !stream) return std::unexpected(drop_target_changed);
  const mux_proto::ServerHello& hello = pane.brain->connection->server_hello();
  DropDestination destination{.target = json::Object{{"uuid", hello.instance_uuid},
                                                     {"boot", hello.boot_id},
                                                     {"stream", *stream},
                                                     {"pane", place->pane->pane_id},
                                                     {"tab", place->tab->tab_id},
                                                     {"space", place->space->workspace_id},
                                                     {"root", *place->space->cwd}},
                              .folder = *place->space->cwd,
                              .has_agent = place->pane->agent.has_value()};
  // On Linux the defaults stay, with or without an agent. On Windows an agent gets the paths as
  // they are, and any other pane gets them quoted for PowerShell. Another system is refused, as
  // neither separator nor quoting is known for it.
  if (hello.machine.os == "windows") {
    destination.system = DropSystem::Windows;
    destination.reader = destination.has_agent ? PathReader::Agent : PathReader::PowerShell;
  } else if (hello.machine.os != "linux") {
    return std::unexpected("Неизвестная система назначения");
  }
  return destination;
}

}  // namespace corvel
