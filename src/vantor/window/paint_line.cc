// Painting shaped lines: glyphs one after the other, and in step with them the
// stretches that are underlined, struck through or have a background.
#include <array>
#include <span>

#include "vantor/window/window.h"

namespace vantor {
namespace {

/// What a stretch of text can have besides its glyphs.
enum class Mark : uint8_t { Background, Underline, Strikethrough };

/// The style of a mark in the run, none where it has no such mark. A background is only a colour.
std::optional<UnderlineStyle> mark_of(const DecorationRun& run, Mark mark) {
  switch (mark) {
    case Mark::Background:
      // Wrapped in an `UnderlineStyle` so that `change_run` can compare all three marks in the
      // same way.
      if (run.background_color) return UnderlineStyle{.color = run.background_color};
      break;
    case Mark::Underline: return run.underline;
    case Mark::Strikethrough:
      if (run.strikethrough)
        return UnderlineStyle{run.strikethrough->color, run.strikethrough->thickness};
      break;
  }
  return std::nullopt;
}

/// A paragraph with all that says where it stands.
class LinePainter {
 public:
  // A single line has no boundaries. Aligning it to its own width leaves no room to share out, so
  // it begins at the origin.
  LinePainter(Window& window, const ShapedLine& line, Point origin, float line_height)
      : window_(window),
        text_(line.text),
        layout_(*line.layout),
        decorations_(line.decoration_runs),
        origin_(origin),
        place_{.line_height = line_height, .align_width = layout_.width} {}
  // Works on the unwrapped layout and breaks it at the boundaries while walking.
  LinePainter(Window& window, const WrappedLine& line, Point origin, const LinePlace& place)
      : window_(window),
        text_(line.text),
        layout_(*line.layout->unwrapped_layout),
        boundaries_(line.layout->wrap_boundaries),
        decorations_(line.decoration_runs),
        origin_(origin),
        place_(place) {
    // An explicit width wins, then the width it was wrapped at, then the line's own.
    if (!place_.align_width) place_.align_width = line.layout->wrap_width.value_or(layout_.width);
  }

  base::Result<> paint(std::span<const Mark> marks, bool paints_glyphs) {
    window_.scene().push_layer();
    // The result is kept until the layer is popped, so a failure doesn't leave the layer open.
    base::Result<> painted = walk(marks, paints_glyphs);
    window_.scene().pop_layer();
    return painted;
  }

 private:
  /// A mark that goes on to the glyph at hand.
  struct Stretch {
    Point start;
    UnderlineStyle style;
  };

  const ShapedGlyph& glyph_at(WrapBoundary boundary) const {
    return layout_.runs[boundary.run_ix].glyphs[boundary.glyph_ix];
  }
  // Steps back over runs, empty ones too, and gives nothing before the first glyph. From {2, 0},
  // with 3 glyphs in run 1, it goes by {1, 3} to {1, 2}.
  std::optional<WrapBoundary> before(WrapBoundary glyph) const {
    while (glyph.glyph_ix == 0) {
      if (glyph.run_ix == 0) return std::nullopt;
      glyph = {glyph.run_ix - 1, layout_.runs[glyph.run_ix - 1].glyphs.size()};
    }
    return WrapBoundary{glyph.run_ix, glyph.glyph_ix - 1};
  }
  // The part of the unwrapped line that the n-th line shows.
  float start_of(size_t line) const {
    // A boundary is the first glyph of the line after it, so line n begins at boundary n - 1.
    return line == 0 ? 0 : glyph_at(boundaries_[line - 1]).position.x;
  }
  float end_of(size_t line) const {
    if (line >= boundaries_.size()) return layout_.width;
    // The spaces before the next line stand out.
    WrapBoundary end = boundaries_[line];
    // For "ab cd" broken before the "c", the index goes from 3 back to 2. The loop below then
    // moves `end` to the space, whose x is where the visible text ends.
    size_t index = glyph_at(end).index;
    while (index > 0 && text_[index - 1] == ' ') --index;
    for (auto glyph = before(end); glyph && glyph_at(*glyph).index >= index; glyph = before(end))
      end = *glyph;
    return glyph_at(end).position.x;
  }
  float aligned_start(size_t line) const {
    // With a width of 100 and a line of 60, the room is 40: centred text moves by 20,
    // right-aligned text by 40.
    float room = *place_.align_width - (end_of(line) - start_of(line));
    float share = place_.align == TextAlign::Left     ? 0
                  : place_.align == TextAlign::Center ? 0.5f
                                                      : 1;
    return origin_.x + room * share;
  }

  base::Result<> walk(std::span<const Mark> marks, bool paints_glyphs);
  base::Result<> paint_glyph(FontId font, const ShapedGlyph& glyph, Point line_origin);
  void change_run(std::span<const Mark> marks, const DecorationRun* run, Point line_origin);
  /// Paints what has come of a mark so far.
  void paint_stretch(Mark mark, float end_x);

  // The order of these members matters: `place_` is initialised from `layout_`, and `baseline_`
  // from both.
  Window& window_;
  const std::string_view text_;
  const LineLayout& layout_;
  const std::span<const WrapBoundary> boundaries_;
  const DecorationRuns& decorations_;
  const Point origin_;
  LinePlace place_;

  // Centres ascent and descent in the line height. With 20, 12 and 4 the baseline lies 2 + 12 = 14
  // below the top.
  const float baseline_ =
      (place_.line_height - layout_.ascent - layout_.descent) / 2 + layout_.ascent;
  std::array<std::optional<Stretch>, 3> stretches_;  // by mark
  Size largest_glyph_;
  Hsla color_ = black;
};

void LinePainter::paint_stretch(Mark mark, float end_x) {
  // The stretch is only read here; the caller ends it or moves it to the next line.
  const std::optional<Stretch>& stretch = stretches_[static_cast<size_t>(mark)];
  if (!stretch) return;
  Point start = stretch->start;
  if (start.x == end_x) start.x -= largest_glyph_.width / 2;  // or nothing would be seen
  float width = end_x - start.x;
  if (mark == Mark::Background) {
    window_.insert_quad(fill({start, {width, place_.line_height}}, *stretch->style.color));
  } else {
    window_.paint_underline(start, width, stretch->style);
  }
}

void LinePainter::change_run(std::span<const Mark> marks, const DecorationRun* run,
                             Point line_origin) {
  // Without a run the text goes on in the last colour, while all marks end.
  if (run) color_ = run->color;
  // Indexed by `Mark`, so the order has to be that of the enum. With ascent 12, descent 4 and
  // baseline 14, an underline lies at about 16.5 and a strikethrough at 10.
  const float offsets[] = {0, baseline_ + layout_.descent * 0.618f,
                           (layout_.ascent * 0.5f + baseline_) * 0.5f};
  for (Mark mark : marks) {
    std::optional<Stretch>& stretch = stretches_[static_cast<size_t>(mark)];
    std::optional<UnderlineStyle> wanted = run ? mark_of(*run, mark) : std::nullopt;
    // A style with a colour of its own goes on across runs that share it. One without is compared
    // before the text's colour is filled in, so it begins anew with each run and takes that run's
    // colour.
    if (stretch && wanted != stretch->style) {
      paint_stretch(mark, line_origin.x);
      stretch.reset();
    }
    if (stretch || !wanted) continue;
    if (!wanted->color) wanted->color = color_;
    stretch = {line_origin + Point{0, offsets[static_cast<size_t>(mark)]}, *wanted};
  }
}

base::Result<> LinePainter::paint_glyph(FontId font, const ShapedGlyph& glyph, Point line_origin) {
  // Nothing of the font reaches further than its largest glyph. Fonts made of pictures
  // may not tell how large that is.
  bool is_known = largest_glyph_ != Size();
  // `line_origin` is the top of the line at this glyph's x, so glyphs outside the mask are skipped
  // before they are looked up or rasterized.
  if (is_known && Bounds{line_origin, largest_glyph_}.intersect(window_.content_mask()).is_empty())
    return {};
  // Only y is added: `walk` has already put the glyph's x into the origin.
  Point place = line_origin + Point{0, baseline_ + glyph.position.y};
  return glyph.is_emoji ? window_.paint_emoji(place, font, glyph.id, layout_.font_size)
                        : window_.paint_glyph(place, font, glyph.id, layout_.font_size, color_);
}

base::Result<> LinePainter::walk(std::span<const Mark> marks, bool paints_glyphs) {
  size_t line = 0;
  Point place{aligned_start(0), origin_.y};  // of the glyph, at the top of its line
  float last_x = 0;
  const DecorationRun* run = decorations_.begin();
  size_t run_end = 0;
  for (size_t run_ix = 0; run_ix < layout_.runs.size(); ++run_ix) {
    const ShapedRun& shaped = layout_.runs[run_ix];
    largest_glyph_ = window_.text_system.bounding_box(shaped.font_id, layout_.font_size).size;
    for (size_t glyph_ix = 0; glyph_ix < shaped.glyphs.size(); ++glyph_ix) {
      const ShapedGlyph& glyph = shaped.glyphs[glyph_ix];
      // Glyph positions count along the unwrapped line, so only the step from the last glyph is
      // added. That stays right after a break, where `place.x` starts over but `last_x` goes on.
      place.x += glyph.position.x - last_x;
      last_x = glyph.position.x;
      // Comes before the change of run, so that marks going on are painted to the end of the old
      // line before a new run can end them.
      if (line < boundaries_.size() && boundaries_[line] == WrapBoundary{run_ix, glyph_ix}) {
        for (Mark mark : marks) {
          paint_stretch(mark, place.x);
          if (auto& stretch = stretches_[static_cast<size_t>(mark)])
            stretch->start = {origin_.x, stretch->start.y + place_.line_height};
        }
        place = {aligned_start(++line), place.y + place_.line_height};
      }
      if (glyph.index >= run_end) {
        // A run that ends inside of a glyph is passed over.
        while (run != decorations_.end() && run_end + run->len <= glyph.index)
          run_end += run++->len;
        // `run` is the next run to take and `run_end` where the last one ended. With `run_end` 2,
        // runs of 1 and 4 to come and a glyph at 3, the first is skipped, the second taken, and
        // `run_end` becomes 7.
        bool found = run != decorations_.end();
        change_run(marks, found ? run : nullptr, place);
        // Once the runs are used up, the end of the text keeps this block from being entered for
        // the glyphs left.
        run_end = found ? run_end + run++->len : layout_.len;
      }
      if (paints_glyphs) {
        if (base::Result<> painted = paint_glyph(shaped.font_id, glyph, place); !painted)
          return painted;
      }
    }
  }
  // Marks still open end where the last line does. A line without glyphs has opened none, so
  // nothing is painted.
  for (Mark mark : marks) paint_stretch(mark, aligned_start(line) + end_of(line) - start_of(line));
  return {};
}

// Backgrounds have a pass of their own. For them to lie behind the text, the caller has to paint
// them before the line.
constexpr Mark behind[] = {Mark::Background};
constexpr Mark in_front[] = {Mark::Underline, Mark::Strikethrough};

}  // namespace

base::Result<> Window::paint_line(const ShapedLine& line, Point origin, float line_height) {
  return LinePainter(*this, line, origin, line_height).paint(in_front, true);
}
base::Result<> Window::paint_line(const WrappedLine& line, Point origin, const LinePlace& place) {
  return LinePainter(*this, line, origin, place).paint(in_front, true);
}

// Only painting a glyph can make `walk` fail, and this pass paints none, so the result can be
// dropped.
void Window::paint_line_background(const ShapedLine& line, Point origin, float line_height) {
  (void)LinePainter(*this, line, origin, line_height).paint(behind, false);
}
void Window::paint_line_background(const WrappedLine& line, Point origin, const LinePlace& place) {
  (void)LinePainter(*this, line, origin, place).paint(behind, false);
}

}  // namespace vantor
