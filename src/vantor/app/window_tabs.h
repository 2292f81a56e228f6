// Top-level windows that the system shows as tabs of one window, in groups.
#pragma once
#include <chrono>
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "vantor/app/window_base.h"

namespace vantor {

struct SystemWindowTab {
  AnyWindowHandle window;
  std::string title;
  /// When the window was last the active one.
  std::chrono::steady_clock::time_point last_active = {};
};

/// A global of every application. Windows are in one group at most.
class SystemWindowTabController {
 public:
  std::map<uint64_t, std::vector<SystemWindowTab>> groups;
  std::optional<bool> tab_bar_visible;

  /// The key of the window's group.
  std::optional<uint64_t> find_group(WindowId window) const;

  // Each tells the observers of the global, whether or not something changed.
  static std::optional<SystemWindowTab> remove_tab(App& app, WindowId window);
  static void move_tab_to_new_group(App& app, WindowId window);
  /// The window's own tabs come first.
  static void merge_all_groups(App& app, WindowId window);
  /// Makes `tabs` one group. Nothing happens unless the window is among them.
  static void store_group(App& app, WindowId window, std::vector<SystemWindowTab> tabs);
  /// Activates the next or the previous window of the group, around its ends. "window
  /// not found" when that one is gone.
  static base::Result<> select_next_tab(App& app, WindowId window) {
    return select(app, window, 1);
  }
  static base::Result<> select_previous_tab(App& app, WindowId window) {
    return select(app, window, -1);
  }

 private:
  static base::Result<> select(App& app, WindowId window, int step);
  std::optional<SystemWindowTab> take(WindowId window);
};

}  // namespace vantor
