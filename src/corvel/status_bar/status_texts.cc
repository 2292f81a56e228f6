/*
 * Words the right side of the status bar and makes chips of it. from_facts fills in only what has
 * something to say, shed_one then gives up one thing per call, so that a caller can measure in
 * between, and status_chips takes what is left. The directory and the choice of icons pass through
 * here too, but get no chip in this code.
 */
#include "corvel/status_bar/status_texts.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/russian_count.h"

namespace corvel {

using headless::Tone;

static constexpr float usual_font_size = 14;
static constexpr std::string_view no_glass = "Без стекла";

// With 3 panes waiting and 1 of them new: "NEEDS YOU 3 · 1 новый", or "! 3 · +1" when compact.
std::string needs_you_text(const StatusFacts& facts, bool compact) {
  uint64_t fresh = facts.new_needs_you;
  if (compact)
    return fresh == 0 ? fmt::format("! {}", facts.needs_you)
                      : fmt::format("! {} · +{}", facts.needs_you, fresh);
  if (fresh == 0) return fmt::format("NEEDS YOU {}", facts.needs_you);
  return fmt::format("NEEDS YOU {} · {} {}", facts.needs_you, fresh,
                     base::counted_form(fresh, {"новый", "новых", "новых"}));
}

static int zoom_percent(float font_size) {
  // 15 points of the usual 14 are 107.14, shown as 107. A size that is not a number gives 0, and
  // the limits keep even an infinite one within what an int can hold.
  float percent = std::round(font_size / usual_font_size * 100);
  if (std::isnan(percent)) return 0;
  constexpr float most = 1'000'000;
  return static_cast<int>(std::clamp(percent, -most, most));
}

StatusTexts StatusTexts::from_facts(const StatusFacts& facts) {
  StatusTexts texts;
  // Comes before the return below, so that the reason is told without a session too.
  if (facts.glass_reason) texts.glass = std::string(*facts.glass_reason);
  if (!facts.shows_session()) return texts;
  if (facts.needs_you != 0) texts.needs_you = needs_you_text(facts, false);
  if (facts.paused_tabs != 0) texts.resume = fmt::format("Возобновить · {}", facts.paused_tabs);
  if (facts.font_size != usual_font_size)
    texts.zoom = fmt::format("Масштаб {} %", zoom_percent(facts.font_size));
  if (facts.grid_cols != 0 && facts.grid_rows != 0)
    texts.grid = fmt::format("{}×{}", facts.grid_cols, facts.grid_rows);
  if (facts.scrollback != 0)
    texts.scrollback =
        fmt::format("↑ {} {}", facts.scrollback,
                    base::counted_form(facts.scrollback, {"строка", "строки", "строк"}));
  // This is a view into the facts, not a copy: they have to outlive these texts and stay as they
  // are.
  if (!facts.directory.empty()) texts.directory = facts.directory;
  return texts;
}

// The order of the branches is the order in which things are given up, the grid first. A glass
// text that is already short is passed over, so repeated calls do end.
bool StatusTexts::shed_one() {
  if (grid) {
    grid.reset();
  } else if (zoom) {
    zoom.reset();
  } else if (directory) {
    directory.reset();
  } else if (long_path) {
    long_path = false;
  } else if (glass && *glass != no_glass) {
    glass = no_glass;
  } else if (!compact) {
    // Only the flag changes here. needs_you keeps its long wording, as the counts are not at hand.
    compact = true;
  } else {
    return false;
  }
  return true;
}

// ---- Chips ----

static std::string_view theme_text(Tone tone, bool compact) {
  constexpr std::string_view prefix = "Тема: ";
  std::string_view text = tone == Tone::Black   ? "Тема: Чёрное"
                          : tone == Tone::White ? "Тема: Белое"
                                                : "Тема: Авто";
  // Cuts by bytes, which works because all three texts begin with the prefix. A new one has to do
  // so too.
  return compact ? text.substr(prefix.size()) : text;
}

std::vector<StatusChip> status_chips(const StatusTexts& texts, const StatusFacts& facts) {
  struct Row {
    // Refers to the texts without copying them; the table lives no longer than this call. Its
    // order is the order of the chips, and the theme, which is there in any case, comes last.
    const std::optional<std::string>& text;
    StatusChipAction action;
    StatusChipKind kind;
  };
  const Row rows[] = {
      {texts.needs_you, StatusChipAction::NeedsYou, StatusChipKind::NeedsYou},
      {texts.resume, StatusChipAction::ResumeAll, StatusChipKind::Resume},
      {texts.scrollback, StatusChipAction::ScrollToBottom, StatusChipKind::Scrollback},
      {texts.zoom, StatusChipAction::ResetFontSize, StatusChipKind::Zoom},
      {texts.grid, StatusChipAction::None, StatusChipKind::Grid},
      {texts.glass, StatusChipAction::None, StatusChipKind::Glass},
  };
  std::vector<StatusChip> chips;
  for (const Row& row : rows)
    if (row.text) chips.push_back({*row.text, {}, row.action, row.kind});
  chips.push_back({std::string(theme_text(facts.tone, texts.compact)),
                   {},
                   StatusChipAction::NextTheme,
                   StatusChipKind::Theme});
  return chips;
}

}  // namespace corvel
