/*
 * Works out which pieces of a row are drawn unlike plain text. `row_marks` collects the places
 * where a token, a match, the selection or the target begins or ends, and cuts the row there.
 * Within a piece nothing changes, so the look is decided once, at its start: first the colours of
 * the token, then what a preview adds, and last the layers of selection, search and target, which
 * replace the colours below them.
 */
#include "corvel/reader/view/row_marks.h"

#include <algorithm>
#include <utility>

#include "corvel/reader/view/preview_row.h"

namespace corvel {

using vantor::FontWeight;
using vantor::HighlightStyle;
using vantor::Hsla;

// The document and the matches are shared, the rest is copied, so the frame can be drawn after the
// reader has moved on to others.
ReaderFrame::ReaderFrame(const Reader& reader, const Material& material, float font_size)
    : document(reader.document()),
      selection(reader.selection.items()),
      matches(reader.search().matches),
      current_match(reader.search().current),
      target(reader.target()),
      material(material),
      font_size(font_size) {}

namespace {

HighlightStyle token_look(TokenStyle token, const Material& material, bool is_target_row) {
  HighlightStyle look;
  switch (token) {
    case TokenStyle::Keyword: look.color = material.violet(); break;
    case TokenStyle::String: look.color = material.green(); break;
    case TokenStyle::Comment: look.color = material.muted_text(); break;
    case TokenStyle::Number: look.color = material.amber(); break;
    case TokenStyle::Type: look.color = material.text(); break;
    case TokenStyle::Heading:
    case TokenStyle::Meta: look.color = material.accent(); break;
  }
  if (token == TokenStyle::Keyword || token == TokenStyle::Heading || token == TokenStyle::Type)
    look.font_weight = FontWeight::bold;
  // In high contrast the row is filled with the colour of text.
  if (is_target_row && material.solid) look.color = material.selected_text();
  return look;
}

/// Text of a preview: links are underlined, and the title of a callout has its colour.
void set_in_preview(const StyleRun& run, const RowForm& form, const Material& material,
                    bool is_target_row, HighlightStyle& look) {
  if (run.style == TokenStyle::Meta) look.underline = vantor::UnderlineStyle{.thickness = 1};
  // A title must have at least one callout, because `back()` needs an element.
  if (!form.is_title) return;
  if (!is_target_row) look.color = callout_color(form.callouts.back(), material);
  look.font_weight = FontWeight::bold;
}

/// What lies above the colours of code.
struct Layers {
  bool is_selected = false;
  bool is_match = false;
  bool is_current = false;
  bool is_target = false;

  // `is_current` is left out, as `layers_at` sets it only together with `is_match`.
  bool any() const { return is_selected || is_match || is_target; }
};

void apply(const Layers& layers, const Material& material, bool is_target_row,
           HighlightStyle& look) {
  if (!layers.any()) return;
  // The selection decides the fill before a match or target does, but the line below still tells
  // them: a selected current match gets the accent fill and a line of 2.
  const bool is_strong = layers.is_current || layers.is_target;
  Hsla fill = material.selected_fill(), ink = material.selected_text();
  if (material.solid) {
    // With `solid`, the target row is itself filled with the selected colour, so marks on it take
    // the card colour to stand out.
    if (is_target_row) fill = material.card(), ink = material.text();
  } else if (layers.is_selected || is_strong) {
    fill = layers.is_selected ? material.accent() : material.amber();
    ink = material.card();
  }
  look.background_color = fill;
  look.color = ink;
  if (layers.is_match || layers.is_target)
    look.underline = vantor::UnderlineStyle{.thickness = is_strong ? 2.0f : 1.0f};
}

/// The marks of one row, for as long as they are put together.
class Marker {
 public:
  // Frame, document and row are kept by reference and must outlive the marker. The length includes
  // a blank added for the target.
  Marker(const ReaderFrame& frame, const Row& row, size_t length)
      : frame_(frame), document_(*frame.document), row_(row), length_(length) {}

  Layers layers_at(size_t place) const {
    Layers layers;
    // Comparing the first byte is enough, because `note_target` cuts on both sides of the
    // character. Without a target this is false for every place.
    layers.is_target = target_ == place;
    std::optional<Item> item = document_.item_at(row_.text.start + place);
    if (!item) return layers;
    layers.is_selected = frame_.selection && frame_.selection->contains(item->index);
    // On this side of a dump the selection is shown, but matches are not.
    if (item->side == Side::Characters) return layers;
    const std::vector<Range>& matches = frame_.matches->ranges;
    if (frame_.current_match && matches[*frame_.current_match].contains(item->index)) {
      layers.is_match = layers.is_current = true;
    } else {
      // Finds the first match that ends behind the item, which needs matches in rising order
      // without overlap. With 2–5 and 8–10, item 5 leads to 8–10, which doesn't contain it.
      auto match = std::ranges::upper_bound(matches, item->index, {}, &Range::end);
      layers.is_match = match != matches.end() && match->contains(item->index);
    }
    return layers;
  }

  // Has to be called before `cuts`, which gives the list away. The target is a whole UTF-8
  // character, so its continuation bytes are passed over: for "ж" the cuts are one before and one
  // two bytes on.
  void note_target(size_t place, std::string_view text) {
    target_ = place;
    size_t end = place + 1;
    while (end < text.size() && (text[end] & 0xC0) == 0x80) ++end;
    cut(place);
    cut(end);
  }
  /// The places where something begins or ends.
  std::vector<size_t> cuts(const StyleRuns& runs) {
    for (const StyleRun& run : runs) {
      cut(run.start);
      cut(run.end);
    }
    const std::vector<Range>& matches = frame_.matches->ranges;
    if (document_.mode == ViewMode::Hex) {
      // What belongs together doesn't stand side by side.
      if (frame_.selection || !matches.empty()) {
        // One byte appears as digits and again as a character, so a range of items is no single
        // range of places. Each place becomes a piece of its own.
        for (size_t place = 0; place <= length_; ++place) cut(place);
      }
    } else {
      if (frame_.selection) cut(*frame_.selection);
      // Starts with the first match that ends within or behind the row, so one that began in an
      // earlier row is included.
      auto match = std::ranges::upper_bound(matches, row_.text.start, {}, &Range::end);
      for (; match != matches.end() && match->start < row_.text.end; ++match) cut(*match);
    }
    std::ranges::sort(cuts_);
    // Equal cuts would make empty pieces: 0, 3, 3, 8 becomes 0, 3, 8.
    cuts_.erase(std::ranges::unique(cuts_).begin(), cuts_.end());
    return std::move(cuts_);
  }

 private:
  void cut(size_t place) { cuts_.push_back(std::min(place, length_)); }
  void cut(const Range& items) {
    const size_t start = row_.text.start;
    // Ranges that only touch the row are left out. This also keeps the subtractions below from
    // wrapping around.
    if (items.end <= start || items.start >= start + length_) return;
    cut(std::max(items.start, start) - start);
    cut(items.end - start);
  }

  const ReaderFrame& frame_;
  const Document& document_;
  const Row& row_;
  const size_t length_;
  std::optional<size_t> target_;
  std::vector<size_t> cuts_;
};

}  // namespace

std::vector<RowMark> row_marks(const ReaderFrame& frame, size_t index, const Row& row,
                               std::string_view text, const RowForm& form) {
  const bool is_target_row = frame.target && frame.target->row == index;
  const bool is_preview = frame.document->mode == ViewMode::Preview;
  StyleRuns runs;
  // The styles are asked for without the added blank, which isn't part of the document.
  frame.document->add_styles(row, text.substr(0, row.text.size()), runs);

  Marker marker(frame, row, text.size());
  if (is_target_row && frame.target->offset)
    marker.note_target(*frame.target->offset - row.text.start, text);
  std::vector<RowMark> marks;
  std::vector<size_t> cuts = marker.cuts(runs);
  auto run = runs.begin();
  for (size_t i = 0; i + 1 < cuts.size(); ++i) {
    const size_t start = cuts[i];
    while (run != runs.end() && run->end <= start) ++run;
    const bool has_token = run != runs.end() && run->start <= start;
    const Layers layers = marker.layers_at(start);
    // A piece with neither token nor layer is plain text and needs no mark.
    if (!has_token && !layers.any()) continue;
    RowMark mark{start, cuts[i + 1], {}};
    if (has_token) {
      mark.style = token_look(run->style, frame.material, is_target_row);
      if (is_preview) set_in_preview(*run, form, frame.material, is_target_row, mark.style);
    }
    apply(layers, frame.material, is_target_row, mark.style);
    marks.push_back(std::move(mark));
  }
  return marks;
}

}  // namespace corvel
