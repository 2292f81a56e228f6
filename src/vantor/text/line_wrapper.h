// Cuts a line of text to a width. Knows how wide characters are in one font and size.
#pragma once
#include <array>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vantor/platform/text_system.h"
#include "vantor/text/text_run.h"

namespace vantor {

class TextSystem;

/// One thread at a time. `TextSystem::line_wrapper` lends them.
class LineWrapper {
 public:
  LineWrapper(std::shared_ptr<PlatformTextSystem> platform, FontId font_id, float font_size);

  const FontId font_id;
  const float font_size;

  float width_for_char(char32_t character);

  /// The line itself if it fits, by its `layout`; else as much of its start as leaves room
  /// for `suffix`, and that, good until the next call. `runs` are cut with it.
  std::string_view truncate_line(std::string_view line, const LineLayout& layout, float width,
                                 std::string_view suffix, std::vector<TextRun>& runs);

 private:
  /// What is drawn as one: a letter with its accents, or joined emoji.
  struct Cluster {
    size_t index = 0;
    float width = 0;
  };

  float measure(char32_t character) const;
  /// Where to cut a line that is then followed by something so wide.
  size_t find_cut(const LineLayout& layout, float width, float suffix_width);

  const std::shared_ptr<PlatformTextSystem> platform_;
  std::array<float, 128> ascii_widths_;  // below 0: not measured yet
  std::unordered_map<char32_t, float> other_widths_;
  std::vector<Cluster> clusters_;
  std::string truncated_;
};

struct ReturnLineWrapper {
  std::shared_ptr<TextSystem> text_system;
  void operator()(LineWrapper* wrapper) const;
};
using LineWrapperHandle = std::unique_ptr<LineWrapper, ReturnLineWrapper>;

}  // namespace vantor
