/*
 * Lays out text through a cache that carries lines from frame to frame while they are used. A
 * request is looked up by a key that only views the caller's data; on a miss the platform shapes
 * the text and the result is stored with its own copy. Each use stamps a line with the current
 * frame, and ending the frame drops what has an older stamp. The last frame's list of uses
 * remains, so that a part of it can be used again by position.
 */
#include "vantor/text/line_layout_cache.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/fatal.h"

namespace vantor {

// ---- The key ----

bool operator==(const LineLayoutKey& a, const LineLayoutKey& b) {
  return a.text == b.text && a.font_size == b.font_size && a.wrap_width == b.wrap_width &&
         a.wrap_limit == b.wrap_limit && a.force_width == b.force_width &&
         std::ranges::equal(a.runs, b.runs);
}

template <class Layout>
size_t FrameCache<Layout>::Hash::operator()(const LineLayoutKey& key) const {
  auto bits = [](float value) { return std::bit_cast<uint32_t>(value + 0.0f); };  // -0 equals 0
  uint64_t hash = hash_word(std::hash<std::string_view>()(key.text), bits(key.font_size));
  for (const FontRun& run : key.runs) hash = hash_word(hash_word(hash, run.len), run.font_id.value);
  hash = hash_word(hash, key.wrap_limit);
  if (key.wrap_width) hash = hash_word(hash, bits(*key.wrap_width));
  return hash_word(hash, key.force_width ? bits(*key.force_width) : 1);
}

// ---- Two frames ----

template <class Layout>
void FrameCache<Layout>::use(Line& line) {
  line.frame = frame_;
  // The lists hold pointers, so a line has to stay at its address while it is in the map.
  used_.push_back(&line);
}

template <class Layout>
FrameCache<Layout>::Line* FrameCache<Layout>::find(const LineLayoutKey& key) {
  auto known = lines_.find(key);
  if (known == lines_.end()) return nullptr;
  // Repeated requests in one frame list the line once.
  if (known->second.frame != frame_) use(known->second);
  return &known->second;
}

template <class Layout>
FrameCache<Layout>::Line& FrameCache<Layout>::insert(const LineLayoutKey& key,
                                                     std::shared_ptr<const Layout> layout) {
  Line line{.text = SharedText::copy_of(key.text),
            .runs = {key.runs.begin(), key.runs.end()},
            .layout = std::move(layout)};
  // The caller's text and runs may be gone by the next lookup, so the stored key views the line's
  // own copies. These views must survive the move into the map; a moved vector takes its buffer
  // along.
  LineLayoutKey stored = key;
  stored.text = line.text;
  stored.runs = line.runs;
  Line& kept = lines_.emplace(stored, std::move(line)).first->second;
  use(kept);
  return kept;
}

template <class Layout>
void FrameCache<Layout>::reuse(size_t first, size_t last) {
  // Positions refer to the list of the last frame, whose lines are all still in the map.
  if (first > last || last > used_last_.size())
    base::fatal("lines {} to {} of a frame that had {}", first, last, used_last_.size());
  // Lines that this frame has already asked for are listed once more, so that the part
  // has as many lines as it had.
  for (size_t i = first; i < last; ++i) use(*used_last_[i]);
}

template <class Layout>
void FrameCache<Layout>::truncate(size_t used) {
  // A longer count changes nothing. Lines taken off the list stay in the map.
  if (used < used_.size()) used_.resize(used);
}

template <class Layout>
void FrameCache<Layout>::finish_frame() {
  // Comes before the frame number goes up: everything in `used_` has the current stamp and
  // survives, so its pointers stay good when it becomes the last frame's list.
  std::erase_if(lines_, [&](const auto& entry) { return entry.second.frame != frame_; });
  std::swap(used_, used_last_);
  used_.clear();
  ++frame_;
}

template class FrameCache<LineLayout>;
template class FrameCache<WrappedLineLayout>;

// ---- Lines ----

namespace {

/// Moves every glyph to its character's column. Glyphs that share a character keep
/// their distance.
void apply_force_width(LineLayout& layout, std::string_view text, float width) {
  std::vector<size_t> columns;  // of each byte
  columns.reserve(text.size() + 1);
  size_t characters = 0;
  for (char byte : text) {
    // Bytes that continue a UTF-8 character don't count. Characters of one, two and one bytes give
    // the columns 0, 1, 1, 2, and the end of the text gets 3.
    if ((byte & 0xC0) != 0x80) ++characters;
    columns.push_back(characters - 1);
  }
  columns.push_back(characters);

  std::optional<size_t> last_index;
  float move = 0;
  for (ShapedRun& run : layout.runs) {
    for (ShapedGlyph& glyph : run.glyphs) {
      if (glyph.index != last_index) {
        float column = static_cast<float>(columns[std::min(glyph.index, text.size())]);
        // The first glyph of a character sets the distance for the rest. With width 10, glyphs at
        // 17 and 19 of the character in column 2 both move by 3, to 20 and 22.
        move = column * width - glyph.position.x;
        if (std::abs(move) <= 0.001f) move = 0;
        last_index = glyph.index;
      }
      glyph.position.x += move;
    }
  }
}

/// The platform answers with an empty layout where it fails.
bool is_failure(const LineLayout& layout, std::string_view text) {
  return layout.len != text.size();
}

}  // namespace

LineLayoutCache::Line& LineLayoutCache::layout_line(std::string_view text, float font_size,
                                                    std::span<const FontRun> runs,
                                                    std::optional<float> force_width) {
  LineLayoutKey key{.text = text, .font_size = font_size, .runs = runs, .force_width = force_width};
  if (Line* line = lines_.find(key)) return *line;
  LineLayout layout = platform_->layout_line(text, font_size, runs);
  // Has to be read before `layout` is moved away.
  bool failed = is_failure(layout, text);
  if (force_width) apply_force_width(layout, text, *force_width);
  auto shared = std::make_shared<const LineLayout>(std::move(layout));
  if (!failed) return lines_.insert(key, std::move(shared));
  // Not cached, so the next request asks the platform again. The returned reference holds this
  // line only until another one fails.
  failed_line_ = {.text = SharedText::copy_of(text), .layout = std::move(shared)};
  return failed_line_;
}

LineLayoutCache::WrappedLine& LineLayoutCache::layout_wrapped_line(std::string_view text,
                                                                   float font_size,
                                                                   std::span<const FontRun> runs,
                                                                   std::optional<float> wrap_width,
                                                                   size_t wrap_limit) {
  // Without a width the limit has no effect, so it is 0 in the key and requests that differ only
  // there share an entry.
  LineLayoutKey key{.text = text,
                    .font_size = font_size,
                    .runs = runs,
                    .wrap_width = wrap_width,
                    .wrap_limit = wrap_width ? wrap_limit : 0};
  if (WrappedLine* line = wrapped_lines_.find(key)) return *line;
  // Goes through the line cache, so that other widths can wrap the same line without shaping it
  // again.
  const Line& unwrapped = layout_line(text, font_size, runs);
  WrappedLineLayout layout{.unwrapped_layout = unwrapped.layout, .wrap_width = wrap_width};
  if (wrap_width)
    layout.wrap_boundaries =
        compute_wrap_boundaries(*unwrapped.layout, text, *wrap_width, wrap_limit);
  auto shared = std::make_shared<const WrappedLineLayout>(std::move(layout));
  // A failed line mustn't be cached in its wrapped form either.
  if (!is_failure(*unwrapped.layout, text)) return wrapped_lines_.insert(key, std::move(shared));
  failed_wrapped_line_ = {.text = unwrapped.text, .layout = std::move(shared)};
  return failed_wrapped_line_;
}

void LineLayoutCache::reuse_layouts(LineLayoutIndex first, LineLayoutIndex last) {
  lines_.reuse(first.lines_index, last.lines_index);
  wrapped_lines_.reuse(first.wrapped_lines_index, last.wrapped_lines_index);
}

void LineLayoutCache::truncate_layouts(LineLayoutIndex index) {
  lines_.truncate(index.lines_index);
  wrapped_lines_.truncate(index.wrapped_lines_index);
}

void LineLayoutCache::finish_frame() {
  lines_.finish_frame();
  wrapped_lines_.finish_frame();
}

}  // namespace vantor
