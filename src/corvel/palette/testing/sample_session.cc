/*
 * Builds a session from a compact text, reading it once from left to right. Characters gather in a
 * name until a separator decides what the name becomes: a bracket makes it a space, a colon a tab,
 * and a blank, bar or closing bracket a pane. Tabs go into the last space and panes into its last
 * tab, so a text must open a space before a tab and a tab before a pane.
 */
#include "corvel/palette/testing/sample_session.h"

#include <fmt/format.h>

#include <string>
#include <utility>

namespace corvel {

// Expects a name that isn't empty, which the parser checks before the call. "vim!" becomes the
// title "vim", blocked and open, and adds one to the tab's waiting count.
static void add_pane(ProjectedSession& session, std::string name, int number) {
  SpaceNode& space = session.spaces.back();
  TabNode& tab = space.tabs.back();
  char mark = name.back();
  if (mark == '!' || mark == '~') name.pop_back();
  ProjectedRow row{.instance_uuid = session.source.instance_uuid,
                   .pane_id = fmt::format("p{}", number),
                   .space_id = space.id,
                   .tab_id = tab.id,
                   .space_label = space.label,
                   .tab_label = tab.label,
                   .title = std::move(name),
                   .directory = "/home/me"};
  const bool sleeps = mark == '~';
  // A sleeping pane stands only in its tab, not among the session's rows. The copy has to be taken
  // here, before the row is moved into the tab.
  if (!sleeps) session.rows.push_back(row);
  tab.waiting += mark == '!';
  tab.panes.push_back({.row = std::move(row),
                       .hidden = sleeps,
                       .needs_you = mark == '!',
                       .open = mark == '!',
                       .state = sleeps        ? "dormant"
                                : mark == '!' ? "blocked"
                                              : "idle"});
}

std::shared_ptr<ProjectedSession> sample_session(std::string_view text, uint64_t revision) {
  auto session = std::make_shared<ProjectedSession>(
      ProjectedSession{.source = {"local", "brain", 1}, .revision = revision, .safe_close = true});
  int tabs = 0;
  int panes = 0;
  std::string name;
  // The name may be empty: "[: bash]" gives a tab without a label.
  auto add_tab = [&] {
    session->spaces.back().tabs.push_back(
        {fmt::format("t{}", ++tabs), std::exchange(name, {}), {}});
  };
  for (char c : text) {
    if (c == '[') {
      session->spaces.push_back({fmt::format("s{}", session->spaces.size() + 1),
                                 std::exchange(name, {}),
                                 "/home/me/work",
                                 {}});
    } else if (c == ':') {
      add_tab();
    } else if (c != ' ' && c != '|' && c != ']') {
      // The separators are ASCII, so the bytes of a Cyrillic name pass through whole.
      name += c;
    } else if (!name.empty()) {
      // Two separators in a row make no pane. The last pane needs a separator behind it too, since
      // a name is only taken up when one follows.
      add_pane(*session, std::exchange(name, {}), ++panes);
    }
  }
  return session;
}

std::shared_ptr<ProjectedSession> large_session(int panes) {
  constexpr int spaces = 25;
  constexpr int most_in_tab = 5;
  std::string text;
  for (int space = 0, pane = 0; space < spaces; ++space) {
    text += fmt::format("Проект-{}[", space);
    // The division rounds down: 60 panes give 2 in each of the 25 spaces, 50 in all. With 12 in a
    // space, its tabs hold 5, 5 and 2.
    for (int i = 0; i < panes / spaces; ++i, ++pane) {
      if (i % most_in_tab == 0) text += fmt::format("Вкладка-{}: ", pane);
      text += fmt::format("make-module{} ", pane);
    }
    text += "] ";
  }
  return sample_session(text);
}

PaneKey sample_pane(std::string id) {
  return {"local", "brain", std::move(id)};
}

}  // namespace corvel
