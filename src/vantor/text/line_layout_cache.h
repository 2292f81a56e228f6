// Remembers shaped lines for as long as every frame shows them.
// A frame that is drawn like the last one shapes nothing and allocates nothing.
//
// Parts of the window that aren't drawn again keep their lines with `reuse_layouts`.
#pragma once
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "vantor/platform/text_system.h"
#include "vantor/text/wrapped_line.h"

namespace vantor {

/// A place in the order in which a frame asked for its lines.
struct LineLayoutIndex {
  size_t lines_index = 0;
  size_t wrapped_lines_index = 0;
};

/// What a layout depends on.
struct LineLayoutKey {
  std::string_view text;
  float font_size = 0;
  std::span<const FontRun> runs;
  std::optional<float> wrap_width;
  /// How often the line may be wrapped.
  size_t wrap_limit = 0;
  /// The width that each character gets, where it doesn't keep its own.
  std::optional<float> force_width;

  friend bool operator==(const LineLayoutKey& a, const LineLayoutKey& b);
};

/// The layouts of this frame and of the last one.
template <class Layout>
class FrameCache {
 public:
  struct Line {
    SharedText text;
    std::vector<FontRun> runs;
    std::shared_ptr<const Layout> layout;
    /// The decorations that the line was last painted with.
    DecorationRuns decoration_runs;
    /// The last frame that used it.
    size_t frame = 0;
  };

  /// Null where the key isn't known.
  Line* find(const LineLayoutKey& key);
  Line& insert(const LineLayoutKey& key, std::shared_ptr<const Layout> layout);

  /// How many lines this frame has asked for.
  size_t used() const { return used_.size(); }
  void reuse(size_t first, size_t last);
  void truncate(size_t used);
  void finish_frame();

 private:
  // Not noexcept: the map then keeps the hashes instead of working them out again.
  struct Hash {
    size_t operator()(const LineLayoutKey& key) const;
  };

  void use(Line& line);

  std::unordered_map<LineLayoutKey, Line, Hash> lines_;  // the keys refer into the lines
  std::vector<Line*> used_;
  std::vector<Line*> used_last_;
  size_t frame_ = 1;
};

/// One window's lines, for the thread that draws it.
class LineLayoutCache {
 public:
  using Line = FrameCache<LineLayout>::Line;
  using WrappedLine = FrameCache<WrappedLineLayout>::Line;

  explicit LineLayoutCache(std::shared_ptr<PlatformTextSystem> platform)
      : platform_(std::move(platform)) {}

  // The answers hold until the next call.

  /// With a forced width every character stands at its multiple.
  Line& layout_line(std::string_view text, float font_size, std::span<const FontRun> runs,
                    std::optional<float> force_width = {});
  WrappedLine& layout_wrapped_line(std::string_view text, float font_size,
                                   std::span<const FontRun> runs, std::optional<float> wrap_width,
                                   size_t wrap_limit);

  LineLayoutIndex layout_index() const { return {lines_.used(), wrapped_lines_.used()}; }
  /// Keeps what the last frame asked for between two places.
  void reuse_layouts(LineLayoutIndex first, LineLayoutIndex last);
  /// Forgets that this frame asked for anything behind a place.
  void truncate_layouts(LineLayoutIndex index);
  void finish_frame();

 private:
  const std::shared_ptr<PlatformTextSystem> platform_;
  FrameCache<LineLayout> lines_;
  FrameCache<WrappedLineLayout> wrapped_lines_;
  // What couldn't be shaped is tried again the next time.
  Line failed_line_;
  WrappedLine failed_wrapped_line_;
};

}  // namespace vantor
