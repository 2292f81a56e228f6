#include "corvel/status_bar/status_texts.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <limits>

namespace corvel {

using headless::Tone;

static constexpr float usual_font_size = 14;
static constexpr std::string_view no_glass = "Без стекла";

// ---- Russian plurals: 1, 21 and 101 строка; 2, 23 строки; 5, 11, 12 строк ----

static bool counts_as_one(uint64_t count) {
  return count % 10 == 1 && count % 100 != 11;
}

static std::string_view lines_word(uint64_t count) {
  if (counts_as_one(count)) return "строка";
  bool is_few = count % 10 >= 2 && count % 10 <= 4 && (count % 100 < 12 || count % 100 > 14);
  return is_few ? "строки" : "строк";
}

// ---- Texts ----

std::string needs_you_text(const StatusFacts& facts, bool compact) {
  uint64_t fresh = facts.new_needs_you;
  if (compact)
    return fresh == 0 ? fmt::format("! {}", facts.needs_you)
                      : fmt::format("! {} · +{}", facts.needs_you, fresh);
  if (fresh == 0) return fmt::format("NEEDS YOU {}", facts.needs_you);
  return fmt::format("NEEDS YOU {} · {} {}", facts.needs_you, fresh,
                     counts_as_one(fresh) ? "новый" : "новых");
}

static int zoom_percent(float font_size) {
  float percent = std::round(font_size / usual_font_size * 100);
  if (std::isnan(percent)) return 0;
  constexpr float most = 1'000'000;
  return static_cast<int>(std::clamp(percent, -most, most));
}

StatusTexts StatusTexts::from_facts(const StatusFacts& facts) {
  StatusTexts texts;
  if (facts.glass_reason) texts.glass = std::string(*facts.glass_reason);
  if (!facts.shows_session()) return texts;
  if (facts.needs_you != 0) texts.needs_you = needs_you_text(facts, false);
  if (facts.paused_tabs != 0) texts.resume = fmt::format("Возобновить · {}", facts.paused_tabs);
  if (facts.font_size != usual_font_size)
    texts.zoom = fmt::format("Масштаб {} %", zoom_percent(facts.font_size));
  if (facts.grid_cols != 0 && facts.grid_rows != 0)
    texts.grid = fmt::format("{}×{}", facts.grid_cols, facts.grid_rows);
  if (facts.scrollback != 0)
    texts.scrollback = fmt::format("↑ {} {}", facts.scrollback, lines_word(facts.scrollback));
  if (!facts.directory.empty()) texts.directory = facts.directory;
  return texts;
}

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
  return compact ? text.substr(prefix.size()) : text;
}

std::vector<StatusChip> status_chips(const StatusTexts& texts, const StatusFacts& facts) {
  struct Row {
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
