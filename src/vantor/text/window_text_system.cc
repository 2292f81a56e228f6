/*
 * Turns the runs that callers describe into the two lists that lines need: font runs, which
 * shaping depends on, and decoration runs for painting. Each request starts with `start_runs`,
 * feeds its runs through `add_run`, looks the line up in the frame cache by the font runs, and
 * attaches the decorations. Both lists are members that are filled anew for each line, so one line
 * has to be finished before the next begins.
 */
#include "vantor/text/window_text_system.h"

#include <algorithm>

namespace vantor {
namespace {

/// Colours are the same bit for bit, so that a NaN doesn't split every run.
bool same_color(const std::optional<Hsla>& a, const std::optional<Hsla>& b) {
  // Two unset colours are the same; a set one and an unset one are not.
  return a && b ? hsla_total_eq(*a, *b) : !a && !b;
}
template <class Style>
bool same_line(const std::optional<Style>& a, const std::optional<Style>& b) {
  if (!a || !b) return !a && !b;
  // Only underlines can be wavy; strikethroughs skip this check.
  if constexpr (requires { a->wavy; }) {
    if (a->wavy != b->wavy) return false;
  }
  return a->thickness == b->thickness && same_color(a->color, b->color);
}

/// Glyphs take their colour and lines from one run alone, backgrounds span them.
template <class Run>
bool same_glyph_style(const Run& a, const TextRun& b) {
  return same_color(a.color, b.color) && same_line(a.underline, b.underline) &&
         same_line(a.strikethrough, b.strikethrough);
}

}  // namespace

// ---- Runs ----

void WindowTextSystem::start_runs() {
  font_runs_.clear();
  decoration_runs_.clear();
  // It points into the caller's runs, which may be gone by the next request, so it must not
  // outlast this one.
  last_run_ = nullptr;
}

void WindowTextSystem::add_run(const TextRun& run, size_t len) {
  bool same_font = last_run_ && (last_run_ == &run || last_run_->font == run.font);
  if (same_font && same_glyph_style(*last_run_, run)) {
    font_runs_.back().len += len;
  } else {
    // Where only the style changed, the font found for the last run is used again without a
    // look-up.
    FontId font = same_font ? font_runs_.back().font_id : text_system->resolve_font(run.font);
    font_runs_.push_back({len, font});
  }
  last_run_ = &run;

  // Also compares the background, which font runs ignore: a highlighted word gets its own
  // decoration run but is shaped with its neighbours.
  if (!decoration_runs_.empty() && same_glyph_style(decoration_runs_.back(), run) &&
      same_color(decoration_runs_.back().background_color, run.background_color)) {
    decoration_runs_.back().len += static_cast<uint32_t>(len);
  } else {
    decoration_runs_.push_back({static_cast<uint32_t>(len), run.color, run.background_color,
                                run.underline, run.strikethrough});
  }
}

const DecorationRuns& WindowTextSystem::share_decorations(DecorationRuns& last) const {
  // A new list is made only when something changed. A line painted as before hands out the list
  // that it already has and allocates nothing.
  if (!std::ranges::equal(last, decoration_runs_)) last = DecorationRuns(decoration_runs_);
  return last;
}

// ---- Lines ----

std::shared_ptr<const LineLayout> WindowTextSystem::layout_line(std::string_view text,
                                                                float font_size,
                                                                std::span<const TextRun> runs,
                                                                std::optional<float> force_width) {
  start_runs();
  for (const TextRun& run : runs) add_run(run, run.len);
  return cache_.layout_line(text, font_size, font_runs_, force_width).layout;
}

ShapedLine WindowTextSystem::shape_line(std::string_view text, float font_size,
                                        std::span<const TextRun> runs,
                                        std::optional<float> force_width) {
  start_runs();
  for (const TextRun& run : runs) add_run(run, run.len);
  auto& line = cache_.layout_line(text, font_size, font_runs_, force_width);
  // Everything is taken from the line at once, as the reference holds only until the next call to
  // the cache.
  return {line.text, line.layout, share_decorations(line.decoration_runs)};
}

void WindowTextSystem::shape_text(std::string_view text, float font_size,
                                  std::span<const TextRun> runs, std::optional<float> wrap_width,
                                  std::optional<size_t> line_clamp,
                                  std::vector<WrappedLine>& lines) {
  constexpr size_t no_limit = SIZE_MAX;
  // A clamp of 3 lines allows 2 wraps; 0 or no clamp sets no limit.
  size_t wraps_left = line_clamp.value_or(0) > 0 ? *line_clamp - 1 : no_limit;
  auto run = runs.begin();
  size_t run_used = 0;  // bytes of the run that earlier text took
  // Gives up to `len` bytes of the runs to `use`.
  auto take_runs = [&](size_t len, auto use) {
    while (len > 0 && run != runs.end()) {
      // Runs may cross paragraphs. With runs of 3 and 4 bytes, a paragraph of 5 takes 3 and 2, and
      // the other 2 bytes wait in `run_used`. Empty runs are stepped over.
      size_t share = std::min(len, run->len - run_used);
      if (share > 0) use(*run, share);
      len -= share;
      run_used += share;
      if (run_used < run->len) continue;
      ++run;
      run_used = 0;
    }
  };

  lines.clear();
  // With `<=` an empty text still gives one line, and a text that ends in a line feed gives an
  // empty last one.
  for (size_t start = 0; start <= text.size();) {
    std::string_view paragraph = text.substr(start, text.find('\n', start) - start);
    start_runs();
    take_runs(paragraph.size(), [&](const TextRun& run, size_t len) { add_run(run, len); });
    auto& line =
        cache_.layout_wrapped_line(paragraph, font_size, font_runs_, wrap_width, wraps_left);
    // The paragraphs share one allowance. The value for no limit is left alone, since subtracting
    // would turn it into a real limit.
    if (wraps_left != no_limit) wraps_left -= line.layout->wrap_boundaries.size();
    lines.push_back({line.text, line.layout, share_decorations(line.decoration_runs)});
    // The line feed isn't shaped, but it is counted in the runs. Without this step all later
    // styles would sit a byte too early for each paragraph.
    take_runs(1, [](const TextRun&, size_t) {});  // the line feed
    start += paragraph.size() + 1;
  }
}

}  // namespace vantor
