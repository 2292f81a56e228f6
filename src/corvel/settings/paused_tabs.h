// Which tabs the user paused: the client then leaves them alone until somebody
// types there. A plain value of the main window; paused_file.h keeps it across runs.
#pragma once
#include <compare>
#include <set>
#include <span>
#include <string>
#include <string_view>

namespace corvel {

enum class Pausable { Space, Tab };

/// One paused space or tab of one brain.
template <Pausable kind>
struct PausedKey {
  /// The text key of the brain's source (servers/source.h).
  std::string source;
  std::string instance_uuid;
  std::string id;
  friend auto operator<=>(const PausedKey&, const PausedKey&) = default;
};
using PausedSpaceKey = PausedKey<Pausable::Space>;
using PausedTabKey = PausedKey<Pausable::Tab>;

/// Where a pane is in its brain's session.
struct PanePlace {
  std::string_view instance_uuid;
  std::string_view space_id;
  std::string_view tab_id;
  std::string_view pane_id;

  /// A pane without a tab stands for one itself.
  std::string_view tab() const { return tab_id.empty() ? pane_id : tab_id; }
};

/// A tab is paused by itself or with its space.
struct PausedRegistry {
  std::set<PausedSpaceKey> spaces;
  std::set<PausedTabKey> tabs;

  bool empty() const { return spaces.empty() && tabs.empty(); }
  friend bool operator==(const PausedRegistry&, const PausedRegistry&) = default;

  // ---- Looking up ----

  bool find_tab(std::string_view source, std::string_view instance, std::string_view space,
                std::string_view tab) const;
  bool find_pane_tab(std::string_view source, const PanePlace& pane) const;
  /// Paused spaces and tabs of one brain.
  size_t count_for(std::string_view source, std::string_view instance) const;
  /// Tabs among these panes that are paused, each counted once.
  size_t count_paused_tabs(std::string_view source, std::span<const PanePlace> panes) const;
  std::set<std::string> tab_ids_for(std::string_view source, std::string_view instance) const;
  std::set<std::string> space_ids_for(std::string_view source, std::string_view instance) const;

  // ---- Changing: true when anything is different then. Blank parts are never taken ----

  bool clear();
  bool pause_tab(std::string_view source, std::string_view instance, std::string_view tab);
  /// Takes the tab out of its paused space, whose other tabs, among `panes`, stay paused.
  bool resume_tab(std::string_view source, std::string_view instance, std::string_view space,
                  std::string_view tab, std::span<const PanePlace> panes);
  /// What a brain says is paused there takes the place of what we knew.
  bool replace_for(std::string_view source, std::string_view instance,
                   const std::set<std::string>& tab_ids, const std::set<std::string>& space_ids);
  /// Forgets what a brain no longer has, and all of the brain that ran there before.
  bool reconcile(std::string_view source, std::string_view instance,
                 std::span<const PanePlace> panes);
  /// Forgets a source and the fleet places behind it.
  bool forget_source(std::string_view source);
};

}  // namespace corvel
