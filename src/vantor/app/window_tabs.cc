/*
 * Keeps the groups of window tabs, a global of the application, in step with what the callers
 * report. Changes run inside `update_global` and take tabs out through `take`, which erases a
 * group that becomes empty. Selecting a tab looks up the neighbour in the global first and
 * activates its window after that update has ended.
 */
#include "vantor/app/window_tabs.h"

#include <algorithm>
#include <utility>

#include "vantor/app/app.h"

namespace vantor {
namespace {

// Compares the window's id alone; title and root type don't matter. Gives the end where there is
// no such tab.
auto find_tab(auto& tabs, WindowId window) {
  return std::ranges::find(tabs, window, [](const SystemWindowTab& tab) { return tab.window.id; });
}

}  // namespace

std::optional<uint64_t> SystemWindowTabController::find_group(WindowId window) const {
  for (const auto& [key, tabs] : groups) {
    if (find_tab(tabs, window) != tabs.end()) return key;
  }
  return std::nullopt;
}

std::optional<SystemWindowTab> SystemWindowTabController::take(WindowId window) {
  std::optional<uint64_t> key = find_group(window);
  if (!key) return std::nullopt;
  std::vector<SystemWindowTab>& tabs = groups[*key];
  auto place = find_tab(tabs, window);
  // Moved out before the erasure, which invalidates `place`.
  SystemWindowTab tab = std::move(*place);
  tabs.erase(place);
  if (tabs.empty()) groups.erase(*key);
  return tab;
}

std::optional<SystemWindowTab> SystemWindowTabController::remove_tab(App& app, WindowId window) {
  return app.update_global<SystemWindowTabController>(
      [&](SystemWindowTabController& self, App&) { return self.take(window); });
}

void SystemWindowTabController::move_tab_to_new_group(App& app, WindowId window) {
  app.update_global<SystemWindowTabController>([&](SystemWindowTabController& self, App&) {
    std::optional<SystemWindowTab> tab = self.take(window);
    if (!tab) return;
    // One past the highest key, counted after the tab was taken. With groups 0 and 3, a window
    // alone in group 3 leaves just 0 behind and gets key 1.
    uint64_t key = self.groups.empty() ? 0 : self.groups.rbegin()->first + 1;
    self.groups[key].push_back(std::move(*tab));
  });
}

void SystemWindowTabController::merge_all_groups(App& app, WindowId window) {
  app.update_global<SystemWindowTabController>([&](SystemWindowTabController& self, App&) {
    std::optional<uint64_t> first = self.find_group(window);
    if (!first) return;
    // Taken out first, so that the loop adds just the other groups, by rising key. With 1: A, 2: B
    // C and 3: D, merging for B gives 0: B C A D.
    std::vector<SystemWindowTab> merged = std::move(self.groups[*first]);
    self.groups.erase(*first);
    for (auto& [key, tabs] : self.groups) std::ranges::move(tabs, std::back_inserter(merged));
    self.groups.clear();
    self.groups[0] = std::move(merged);
  });
}

void SystemWindowTabController::store_group(App& app, WindowId window,
                                            std::vector<SystemWindowTab> tabs) {
  app.update_global<SystemWindowTabController>([&](SystemWindowTabController& self, App&) {
    if (find_tab(tabs, window) == tabs.end()) return;
    // The listed windows leave the groups in which they stood.
    std::optional<uint64_t> key = self.find_group(window);
    // The key had to be read before this, since taking a group's last tab erases the group.
    // `groups[*key]` then makes it again.
    for (const SystemWindowTab& tab : tabs) self.take(tab.window.id);
    if (!key) key = self.groups.empty() ? 0 : self.groups.rbegin()->first + 1;
    std::vector<SystemWindowTab>& group = self.groups[*key];
    // Tabs of the old group that aren't listed stay, behind the new ones: A B C stored as C A
    // becomes C A B.
    group.insert(group.begin(), std::make_move_iterator(tabs.begin()),
                 std::make_move_iterator(tabs.end()));
  });
}

base::Result<> SystemWindowTabController::select(App& app, WindowId window, int step) {
  auto neighbour = app.update_global<SystemWindowTabController>(
      [&](SystemWindowTabController& self, App&) -> std::optional<WindowId> {
        std::optional<uint64_t> key = self.find_group(window);
        if (!key) return std::nullopt;
        const std::vector<SystemWindowTab>& tabs = self.groups[*key];
        size_t place = static_cast<size_t>(find_tab(tabs, window) - tabs.begin());
        // A step of -1 wraps around as an unsigned number, and adding the size first brings the
        // sum back into range: from place 0 of 3, 0 + 3 - 1 gives 2. Forward from 2 gives 6 % 3,
        // place 0.
        return tabs[(place + tabs.size() + static_cast<size_t>(step)) % tabs.size()].window.id;
      });
  // A window without a group has no neighbour; that counts as success.
  if (!neighbour) return {};
  UpdateScope scope(app);
  WindowLoan loan(app, *neighbour);
  if (!loan) return std::unexpected(detail::window_not_found());
  loan->platform_window->activate();
  return {};
}

}  // namespace vantor
