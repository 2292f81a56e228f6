/*
 * Shortens a shaped line to a width and puts a suffix behind what is kept. `truncate_line` adds up
 * the suffix from single character widths, has `find_cut` choose a byte offset from the line's
 * glyphs, and cuts both text and runs there. Character widths stay known once measured, while the
 * cluster list and the result string are buffers that the next cut overwrites.
 */
#include "vantor/text/line_wrapper.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "base/utf8.h"

namespace vantor {

LineWrapper::LineWrapper(std::shared_ptr<PlatformTextSystem> platform, FontId font_id,
                         float font_size)
    : font_id(font_id), font_size(font_size), platform_(std::move(platform)) {
  // Negative, since 0 is a width that a character can have.
  ascii_widths_.fill(-1);
}

float LineWrapper::width_for_char(char32_t character) {
  if (character < ascii_widths_.size()) {
    float& width = ascii_widths_[character];
    if (width < 0) width = measure(character);
    return width;
  }
  auto [known, is_new] = other_widths_.try_emplace(character);
  if (is_new) known->second = measure(character);
  return known->second;
}

float LineWrapper::measure(char32_t character) const {
  std::string text;
  base::append_char(text, character);
  FontRun run{text.size(), font_id};
  return platform_->layout_line(text, font_size, {&run, 1}).width;
}

size_t LineWrapper::find_cut(const LineLayout& layout, float width, float suffix_width) {
  clusters_.clear();
  float start = 0;
  auto end_cluster = [&](float x) {
    if (!clusters_.empty()) clusters_.back().width = x - start;
    start = x;
  };
  for (const ShapedRun& run : layout.runs) {
    for (const ShapedGlyph& glyph : run.glyphs) {
      // Neighbouring glyphs with one index form one cluster, so a cut can't part a letter from its
      // accent.
      if (!clusters_.empty() && clusters_.back().index == glyph.index) continue;
      end_cluster(glyph.position.x);
      clusters_.push_back({glyph.index});
    }
  }
  // Must come before the sort: a cluster's width is the distance to the next one on screen, not in
  // the text.
  end_cluster(layout.width);
  std::ranges::sort(clusters_, {}, &Cluster::index);  // some scripts run to the left

  size_t cut = 0;
  float width_so_far = 0;
  for (const Cluster& cluster : clusters_) {
    // Four clusters of 5, a suffix of 5 and a width of 18: the sums 5, 10 and 15 pass, 20 stops,
    // and the cut is where the third cluster starts. If the suffix alone is too wide, the cut
    // stays 0.
    if (width_so_far + suffix_width >= width) break;
    cut = cluster.index;
    width_so_far += cluster.width;
  }
  return cut;
}

std::string_view LineWrapper::truncate_line(std::string_view line, const LineLayout& layout,
                                            float width, std::string_view suffix,
                                            std::vector<TextRun>& runs) {
  // A fraction of a pixel is forgiven: a line of 100.7 still fits into 100.
  if (std::floor(layout.width) <= width) return line;
  float suffix_width = 0;
  for (std::string_view rest = suffix; !rest.empty();) {
    base::DecodedChar character = base::decode_char(rest);
    suffix_width += width_for_char(character.code);
    rest.remove_prefix(character.length);
  }

  const size_t cut = find_cut(layout, width, suffix_width);
  size_t left = cut;
  // Finds the run that holds the cut; it also styles the suffix. With runs of 3 and 4 bytes, a cut
  // at 5 and a suffix of 3, the second run becomes 2 + 3 = 5 bytes long.
  auto last = std::ranges::find_if(runs, [&](const TextRun& run) {
    if (run.len > left) return true;
    left -= run.len;
    return false;
  });
  if (last != runs.end()) {
    last->len = left + suffix.size();
    runs.erase(last + 1, runs.end());
  }
  truncated_.assign(line.substr(0, cut)).append(suffix);
  return truncated_;
}

}  // namespace vantor
