// What the status bar is told about its window. Whoever fills it before each frame reuses one, so
// that texts which stay cost nothing.
#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "headless/records/appearance.h"

namespace corvel {

/// What an agent in the pane that is shown last said of its work.
struct AgentActivity {
  std::string text;
  /// When the agent said so, in seconds since 1970.
  uint64_t updated = 0;
  /// A text that is too long may move.
  bool scrolls = false;
  friend bool operator==(const AgentActivity&, const AgentActivity&) = default;
};

struct StatusFacts {
  /// Panes that wait for the user, in all live connections, and those that nobody has looked at.
  uint64_t needs_you = 0;
  uint64_t new_needs_you = 0;
  /// What the connection of the active pane is called; "local" for this machine.
  std::string source_caption;
  /// The name that the user gave to it.
  std::optional<std::string> given_name;
  /// The space of the active pane; none without a pane.
  std::optional<std::string> session;
  /// The label of the pane's tab, and the pane's own title.
  std::string title;
  std::string subtitle;
  std::string directory;
  /// It is a brain of this machine.
  bool is_local = true;
  uint64_t paused_tabs = 0;
  /// Lines between the screen and its live end.
  uint64_t scrollback = 0;
  std::optional<std::string> glass_reason;
  float font_size = 14;
  uint16_t grid_cols = 0;
  uint16_t grid_rows = 0;
  /// How wide the window is.
  float width = 0;
  /// Something else than the terminal is in front.
  bool palette_open = false;
  bool tab_paused = false;
  headless::Tone tone = headless::Tone::System;

  /// Something to tell, in place of nearly everything else.
  std::optional<std::string> notice;
  /// Stands behind the notice, which is cut off before this is.
  std::string notice_end = {};
  /// The user has overlooked the notice.
  bool notice_stands_out = false;
  std::optional<AgentActivity> agent;

  bool shows_session() const { return session && !palette_open; }
  friend bool operator==(const StatusFacts&, const StatusFacts&) = default;
};

}  // namespace corvel
