// The small boxes that the status bar consists of.
#pragma once
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace corvel {

enum class StatusChipKind : uint8_t {
  /// A message to the user, or where they are.
  Notice,
  Directory,
  Scrollback,
  Zoom,
  Grid,
  Theme,
  Glass,
  NeedsYou,
  Resume,
  Agent,
  Paused,
};

/// What a click does.
enum class StatusChipAction : uint8_t {
  OpenSettings,
  ScrollToBottom,
  ResetFontSize,
  NextTheme,
  NeedsYou,
  ResumeAll,
  None,
};

/// Text of one look.
enum class StatusSpanStyle : uint8_t { Plain, Space, Tab };
struct StatusSpan {
  StatusSpanStyle style = StatusSpanStyle::Plain;
  /// In bytes of the text; it begins where the one before ends.
  size_t end = 0;
  friend bool operator==(const StatusSpan&, const StatusSpan&) = default;
};

struct StatusChip {
  std::string text;
  /// Empty for a text of one look.
  std::vector<StatusSpan> spans;
  StatusChipAction action = StatusChipAction::None;
  StatusChipKind kind = StatusChipKind::Notice;
  friend bool operator==(const StatusChip&, const StatusChip&) = default;
};

/// What there is to see, from left to right.
struct StatusChipRows {
  std::vector<StatusChip> lead;
  std::optional<StatusChip> directory_chip;
  /// What the agent in the pane that is shown is doing.
  std::optional<StatusChip> agent_chip;
  std::vector<StatusChip> chips;
  bool icons = true;

  /// The notice takes the place of everything but the paused badge and the theme.
  void show_notice(std::string_view text);
  const StatusChip* find_kind(StatusChipKind kind) const;
};

/// Whether a chip tells of what calls for the user or stands in the terminal's way, and not of how
/// things look.
bool is_activity(StatusChipKind kind);
bool chips_have_both_groups(const std::vector<StatusChip>& chips);

}  // namespace corvel
