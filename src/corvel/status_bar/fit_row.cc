/*
 * Fits the status bar's chips and the agent's text into the window's width. The texts made from
 * the facts are turned into chips and measured; while the row is too wide, one text is shortened
 * or left out and the row is built again. Once that is used up, the parts of the path are cut, and
 * at the very end a lone "…" takes the path's place. A notice or the agent's text then gets the
 * room that the finished row leaves. Widths are worked out in several places here, and these must
 * count the same paddings, icons and gaps as chip_width.
 */
#include "corvel/status_bar/fit_row.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>
#include <string>
#include <utility>
#include <vector>

#include "base/control_chars.h"
#include "base/unicode/graphemes.h"
#include "base/utf8.h"
#include "corvel/status_bar/status_path.h"
#include "corvel/status_bar/status_texts.h"

namespace corvel {

namespace {

// In logical pixels.
constexpr float side_insets = 24;
constexpr float chip_padding = 12;
constexpr float gap = 4;
constexpr float group_gap = 9;
constexpr float source_icon = 24;

float icon_width(StatusChipKind kind) {
  switch (kind) {
    // In the path's chip the icons belong to its spans and are counted there, in chip_width.
    case StatusChipKind::Notice:
    case StatusChipKind::Glass: return 0;
    case StatusChipKind::Scrollback: return 3;  // the icon takes the place of "↑ "
    default: return 15;
  }
}

// ---- The path ----

/// How much room the path takes besides its texts.
float caption_extras_width(const StatusPath& path, bool icons, const MeasureText& measure) {
  // Must add up to what chip_width adds for the spans of the same path. The padding and gap of the
  // chip as a whole aren't in it; fit_chips takes those off the room itself.
  float width = 0;
  for (size_t i = 0; i < path.segments.size(); ++i) {
    const PathSegment& segment = path.segments[i];
    if (!segment.separator.empty()) width += measure(segment.separator);
    if (segment.kind != StatusSpanStyle::Plain) width += chip_padding;
    if (!icons) continue;
    if (i == 0) {
      width += source_icon;
    } else if (segment.kind == StatusSpanStyle::Space) {
      width += 15;
    }
  }
  return width;
}

/// Each segment gets at least its first character; those that want little are satisfied first.
std::optional<std::vector<float>> share_room(const StatusPath& path, float room,
                                             const MeasureText& measure) {
  struct Share {
    float full;
    float floor;
  };
  std::vector<Share> shares;
  for (const PathSegment& segment : path.segments) {
    float full = measure(segment.text);
    size_t first = base::next_grapheme(segment.text, 0);
    // A text of one character has nothing to cut. For a longer one, the first character with "…"
    // may be wider than the whole text, so the smaller of the two counts.
    float floor = first == segment.text.size()
                      ? full
                      : std::min(full, measure(segment.text.substr(0, first) + "…"));
    shares.push_back({full, floor});
  }
  // The floors are paid first. If they alone are too much, there is no way to share, and the
  // caller has to make room elsewhere.
  for (const Share& share : shares) room -= share.floor;
  if (room < 0) return {};

  std::vector<size_t> order(shares.size());
  std::iota(order.begin(), order.end(), size_t{0});
  // Sorted by how much each still wants beyond its floor, so that what a modest segment leaves
  // over goes to those after it. With 100 to share and wants of 10, 50 and 80, the first takes 10
  // of its 33, and the others get 45 each.
  std::ranges::stable_sort(order, {}, [&](size_t i) { return shares[i].full - shares[i].floor; });
  std::vector<float> widths(shares.size());
  size_t left = order.size();
  for (size_t i : order) {
    float grow = std::min(shares[i].full - shares[i].floor, room / static_cast<float>(left--));
    widths[i] = shares[i].floor + grow;
    room -= grow;
  }
  return widths;
}

// ---- The row ----

StatusChip plain_chip(std::string text, StatusChipKind kind) {
  return {.text = std::move(text), .spans = {}, .action = StatusChipAction::None, .kind = kind};
}

/// The last ways to make room on the right, each taken once.
struct Shorter {
  bool scrollback;
  bool resume;
  bool needs_you;

  // Makes one change for each call and returns false once there is none left. std::exchange clears
  // the flag while reading it, so no step is taken twice.
  bool take(StatusTexts& texts, const StatusFacts& facts) {
    if (std::exchange(scrollback, false)) {
      texts.scrollback = fmt::format("↑ {}", facts.scrollback);
    } else if (std::exchange(resume, false)) {
      texts.resume = fmt::format("‖ {}", facts.paused_tabs);
    } else if (std::exchange(needs_you, false)) {
      texts.needs_you = needs_you_text(facts, true);
    } else {
      return false;
    }
    return true;
  }
};

/// Makes room where there is none even for the path's first characters.
bool drop_one(StatusTexts& texts) {
  // Called after Shorter has used up its steps, so a text dropped here isn't set again by them.
  // The comparison with "↑" matters: without it this would report a change each time, and the loop
  // in fit_chips would not end.
  if (texts.glass) {
    texts.glass.reset();
  } else if (texts.resume) {
    texts.resume.reset();
  } else if (texts.scrollback && *texts.scrollback != "↑") {
    texts.scrollback = "↑";
  } else {
    return false;
  }
  return true;
}

float row_width(const std::vector<StatusChip>& chips, bool icons, const MeasureText& measure) {
  float width = icons && chips_have_both_groups(chips) ? group_gap : 0;
  for (const StatusChip& chip : chips) width += chip_width(chip, icons, measure);
  return width;
}

/// Programs name folders of any length. What is kept is the end.
std::string directory_text(std::string_view directory) {
  constexpr size_t longest = 4096;
  // Cut before the repair, because the cut counts bytes and may split a character at the front.
  if (directory.size() > longest) directory.remove_prefix(directory.size() - longest);
  return base::sanitize_control_chars(base::repair_utf8(directory));
}

StatusChipRows fit_chips(const StatusFacts& facts, const MeasureText& measure) {
  StatusTexts texts = StatusTexts::from_facts(facts);
  const StatusPath path = status_path_segments(facts);
  // The scrollback count is shortened at this stage only if the path has a given name or something
  // needs the user. Otherwise it stays long until drop_one leaves just the arrow.
  Shorter shorter{.scrollback = texts.scrollback && (path.named || texts.needs_you),
                  .resume = texts.resume.has_value(),
                  .needs_you = texts.needs_you.has_value()};
  std::vector<StatusChip> paused;
  if (facts.tab_paused && facts.shows_session())
    paused.push_back(plain_chip("ПАУЗА", StatusChipKind::Paused));

  // The path is the same in each round, so its texts are measured once. Its extras depend on the
  // icons and are measured anew.
  float text_width = 0;
  for (const PathSegment& segment : path.segments) text_width += measure(segment.text);

  for (;;) {
    const bool icons = texts.long_path;
    StatusChipRows rows{.lead = paused,
                        .directory_chip = {},
                        .agent_chip = {},
                        .chips = status_chips(texts, facts),
                        .icons = icons};
    const float extras = caption_extras_width(path, icons, measure);
    // Room for the path's own texts and extras, and for the directory: the padding and gap of the
    // path's chip are already off. It can be negative in a narrow window.
    const float room = facts.width - side_insets - chip_padding - gap -
                       row_width(rows.chips, icons, measure) - row_width(paused, icons, measure);
    const float directory_extras = chip_padding + (icons ? 15 : 0);
    // The directory asks for the width of at least eight digits. With less than that the row
    // counts as too wide, and something is shed instead.
    const float reserve = texts.directory ? directory_extras + measure("00000000") : 0;
    if (room >= reserve + extras + text_width) {
      rows.lead.push_back(status_caption_with_fitted_name(path, {}, measure));
      if (texts.directory) {
        rows.directory_chip =
            plain_chip(fit_text_to_width(directory_text(*texts.directory),
                                         room - extras - text_width - directory_extras,
                                         CutMode::Tail, measure),
                       StatusChipKind::Directory);
      }
      return rows;
    }
    // Stops at the first change that succeeds, so a round makes just one and the next round
    // measures whether it was enough.
    if (texts.shed_one() || shorter.take(texts, facts)) continue;
    // Nothing is left to shorten, so the path is cut. Rows from here on have no directory chip.
    if (auto widths = share_room(path, room - extras, measure)) {
      rows.lead.push_back(status_caption_with_fitted_name(path, *widths, measure));
      return rows;
    }
    if (drop_one(texts)) continue;
    // The last resort is returned without another check of the width.
    rows.lead.push_back({"…", {}, StatusChipAction::OpenSettings, StatusChipKind::Notice});
    return rows;
  }
}

// ---- The agent ----

struct Age {
  std::string text;
  /// After so many seconds the text is another one.
  uint64_t unit;
};
// The unit is the time between two changes of the text: at 3,700 seconds it says 1 hour and
// changes at multiples of 3,600.
Age age_after(uint64_t seconds) {
  if (seconds < 60) return {"ИИ · сейчас: ", 60};
  if (seconds < 3600) return {fmt::format("ИИ · {} мин: ", seconds / 60), 60};
  if (seconds < 86400) return {fmt::format("ИИ · {} ч: ", seconds / 3600), 3600};
  return {fmt::format("ИИ · {} дн: ", seconds / 86400), 86400};
}

/// The text, moved on by a character for each second.
std::string rotated(std::string text, uint64_t seconds) {
  // The blanks part the end from the beginning as the text goes round. They also make sure that
  // there is a character to divide by when the text is empty.
  text += "   ";
  std::vector<size_t> edges = base::grapheme_edges(text);
  // There is one edge more than characters. "abcd" with its blanks has 7, so after 9 seconds it
  // starts at character 2: "cd   ab". Rotating at an edge keeps characters whole.
  size_t start = edges[seconds % (edges.size() - 1)];
  std::ranges::rotate(text, text.begin() + static_cast<std::ptrdiff_t>(start));
  return text;
}

void add_agent(StatusRow& row, const StatusFacts& facts, uint64_t now, const MeasureText& measure) {
  StatusChipRows& chips = row.chips;
  // An update later than `now` counts as just made; the unsigned difference would wrap around to a
  // huge age.
  const uint64_t seconds = now > facts.agent->updated ? now - facts.agent->updated : 0;
  const Age age = age_after(seconds);
  float room = facts.width - side_insets - row_width(chips.lead, chips.icons, measure) -
               row_width(chips.chips, chips.icons, measure) - chip_padding -
               (chips.icons ? 15 : 0) - 8 - measure(age.text);
  if (chips.directory_chip) room -= chip_width(*chips.directory_chip, chips.icons, measure);
  // With less room than for these five characters there is no agent chip, and changes_after stays
  // empty.
  if (room < measure("тест…")) return;

  std::string text = base::sanitize_control_chars(base::cut_utf8(facts.agent->text, 4096));
  bool moves = facts.agent->scrolls && measure(text) > room;
  if (moves) text = rotated(std::move(text), seconds);
  // A moving text changes each second, a still one when its age does: after 130 seconds that is in
  // 60 - 10 = 50.
  row.changes_after = std::chrono::seconds(moves ? 1 : age.unit - seconds % age.unit);
  chips.agent_chip = plain_chip(age.text + fit_text_to_width(text, room, CutMode::Head, measure),
                                StatusChipKind::Agent);
}

}  // namespace

float chip_width(const StatusChip& chip, bool icons, const MeasureText& measure) {
  float spans = 0;
  size_t start = 0;
  for (const StatusSpan& span : chip.spans) {
    bool is_first = start == 0;
    spans += measure(std::string_view(chip.text).substr(start, span.end - start));
    if (span.style != StatusSpanStyle::Plain) spans += chip_padding;
    if (icons && is_first) {
      spans += source_icon;
    } else if (icons && span.style == StatusSpanStyle::Space) {
      spans += 15;
    }
    start = span.end;
  }
  float icon = icons ? icon_width(chip.kind) : 0;
  // A chip without spans has a sum of 0, so the width of its whole text counts. The gap is added
  // for the last chip of a row too.
  return std::max(spans, measure(chip.text)) + chip_padding + icon + gap;
}

StatusRow fit_status_row(const StatusFacts& facts, uint64_t now, const MeasureText& measure) {
  StatusRow row{.chips = fit_chips(facts, measure)};
  if (facts.notice && !facts.palette_open) {
    // An empty notice first clears the row, so that the padding and gap of the notice's chip are
    // already in the widths below and `room` is for its text alone.
    row.chips.show_notice("");
    float room = facts.width - side_insets - row_width(row.chips.lead, row.chips.icons, measure) -
                 row_width(row.chips.chips, row.chips.icons, measure);
    // Only the notice is cut at first, so that its ending stays readable. If the ending alone is
    // too wide, this is 0 and the second cut below shortens both together.
    const float before_end = std::max(room - measure(facts.notice_end), 0.0f);
    const std::string text =
        fit_text_to_width(*facts.notice, before_end, CutMode::Head, measure) + facts.notice_end;
    row.chips.show_notice(fit_text_to_width(text, room, CutMode::Head, measure));
  } else if (facts.agent && facts.shows_session()) {
    add_agent(row, facts, now, measure);
  }
  return row;
}

}  // namespace corvel
