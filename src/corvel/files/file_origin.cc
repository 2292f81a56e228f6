/*
 * Decides whether a file named on a pane's screen may be looked up, and from which folder. It
 * compares what the window shows with the session's current snapshot and refuses if the pane is
 * gone, runs a shell elsewhere or has changed its folder.
 */
#include "corvel/files/file_origin.h"

#include <algorithm>

#include "corvel/backend/projection.h"
#include "corvel/servers/access_guard.h"
#include "headless/session/snapshot.h"

namespace corvel {

static constexpr char pane_is_gone[] =
    "The originating session is no longer attached. No file was opened.";
static constexpr char folder_changed[] =
    "The originating session changed directory. No file was opened.";

std::expected<FileOrigin, std::string> file_origin(const std::optional<PaneForFiles>& shown) {
  if (!shown) return std::unexpected("No attached session");
  if (!shown->is_attached) return std::unexpected("Исходная сессия недоступна.");
  if (!connection_has_access(*shown->brain->connection))
    return std::unexpected("На сервере не разрешено чтение файлов.");

  auto snapshot = shown->brain->session->snapshot();
  if (!snapshot) return std::unexpected(pane_is_gone);
  auto pane = std::ranges::find_if(
      snapshot->panes, [&](const auto& info) { return info->pane_id == shown->pane_id; });
  if (pane == snapshot->panes.end() || (*pane)->dormant) return std::unexpected(pane_is_gone);
  // The brain would look the path up on its own machine, where it may name another file or none.
  if ((*pane)->host_remote) {
    return std::unexpected(
        "This shell is on another machine. Connect to its mux in Sessions to preview the file.");
  }
  auto space = std::ranges::find_if(snapshot->spaces, [&](const auto& info) {
    return info->workspace_id == (*pane)->workspace_id;
  });
  std::string reported =
      pane_directory(**pane, space == snapshot->spaces.end() ? nullptr : space->get());
  // With no folder reported, only the loss of one confirmed before is a change; a mere guess is
  // kept and passed on as unconfirmed. A reported folder must equal the shown one, so "/srv"
  // against an empty one also counts as changed.
  bool has_changed =
      reported.empty() ? !shown->cwd.empty() && shown->had_confirmed_cwd : reported != shown->cwd;
  if (has_changed) return std::unexpected(folder_changed);
  return FileOrigin{shown->brain, shown->cwd, !reported.empty()};
}

}  // namespace corvel
