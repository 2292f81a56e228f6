#include "vantor/text/line_wrapper.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "base/utf8.h"

namespace vantor {

LineWrapper::LineWrapper(std::shared_ptr<PlatformTextSystem> platform, FontId font_id,
                         float font_size)
    : font_id(font_id), font_size(font_size), platform_(std::move(platform)) {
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

std::string_view LineWrapper::truncate_line(std::string_view line, float width,
                                            std::string_view suffix, std::vector<TextRun>& runs) {
  float suffix_width = 0;
  for (std::string_view rest = suffix; !rest.empty();) {
    base::DecodedChar character = base::decode_char(rest);
    suffix_width += width_for_char(character.code);
    rest.remove_prefix(character.length);
  }

  size_t cut = 0;  // the last place that leaves room for the suffix
  float width_so_far = 0;
  for (size_t index = 0; index < line.size();) {
    if (width_so_far + suffix_width < width) cut = index;
    base::DecodedChar character = base::decode_char(line.substr(index));
    width_so_far += width_for_char(character.code);
    index += character.length;
    if (std::floor(width_so_far) <= width) continue;

    size_t left = cut;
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
  return line;
}

}  // namespace vantor
