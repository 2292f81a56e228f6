/*
 * A text field of one line that draws its text and answers the system's input method. The text is
 * UTF-8, while the input method counts in UTF-16 units, so ranges are converted on the way in and
 * out. At paint the field registers itself as the input target; the calls that follow change text_
 * and composed_from_, the byte where unfinished text begins, or npos. That text is taken to run to
 * the end, where the caret stays.
 */
#include "vantor/gallery/text_input.h"

#include <algorithm>

#include "base/utf8.h"
#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/gallery/colors.h"

namespace vantor::gallery {
namespace {

size_t utf16_units(char32_t character) {
  return character > 0xFFFF ? 2 : 1;
}

size_t utf16_length(std::string_view text) {
  size_t length = 0;
  while (!text.empty()) {
    base::DecodedChar character = base::decode_char(text);
    length += utf16_units(character.code);
    text.remove_prefix(character.length);
  }
  return length;
}

/// The byte at which so many UTF-16 units have passed.
size_t byte_at(std::string_view text, size_t units) {
  size_t byte = 0;
  // A count that ends inside a character passes all of it, so the byte never splits one: 1 unit
  // into "👋" gives byte 4. A count beyond the end gives the size.
  while (units > 0 && byte < text.size()) {
    base::DecodedChar character = base::decode_char(text.substr(byte));
    units -= std::min(units, utf16_units(character.code));
    byte += character.length;
  }
  return byte;
}

}  // namespace

AnyElement TextInput::render(Window& window, Context& cx) {
  // An empty text is drawn as a blank, so the line has something to lay out.
  TextElement& line = text(text_.empty() ? SharedText(" ") : SharedText(text_));
  if (composed_from_ != std::string::npos)
    line.highlight(composed_from_, text_.size(), {.underline = UnderlineStyle{.thickness = 1}});
  // The callback runs after render has returned, so it holds copies. It asks the line's layout for
  // the caret's place; if there is none, no caret is drawn.
  auto& caret = canvas([self = cx.entity(), focus = focus_, layout = layout_, end = text_.size()](
                           const Bounds& bounds, Window& window, App&) {
    window.handle_input(focus, TextTarget(self, bounds));
    std::optional<Point> place = layout.position_for_index(end);
    if (place && window.is_focused(focus))
      window.insert_quad(fill({*place, {1, layout.line_height()}}, accent));
  });
  return div()
      .track_focus(focus_)
      .relative()
      .row()
      .justify_content(AlignContent::End)
      .w(320)
      .px(8)
      .py(5)
      .rounded(4)
      .bg(raised)
      .border()
      .border_color(window.is_focused(focus_) ? accent : lit)
      .cursor(CursorStyle::IBeam)
      .nowrap()
      .overflow_hidden()
      .key_context({{"TextInput"}})
      .on_key_down(cx.listener([](TextInput& self, const KeyPress& press, Window&, Context& cx) {
        if (press.keystroke.key != "backspace" || self.text_.empty()) return;
        // Takes a whole character: in "né" the cut one byte before the end falls inside the "é",
        // so "n" is left.
        self.text_.resize(base::cut_utf8(self.text_, self.text_.size() - 1).size());
        cx.notify();
      }))
      .child(div().flex_none().child(line.track_layout(layout_)))
      .child(div().flex_1())  // a short text stands at the left, of a long one the end is seen
      .child(caret.absolute().inset(0));
}

std::optional<Utf16Selection> TextInput::selection(Window&, Context&) {
  size_t end = utf16_length(text_);
  return Utf16Selection{{end, end}};
}

std::optional<Utf16Range> TextInput::composition(Window&, Context&) {
  if (composed_from_ == std::string::npos) return std::nullopt;
  // With "a" before a composed "né", bytes 1 to 4 become units 1 to 3.
  return Utf16Range{utf16_length(std::string_view(text_).substr(0, composed_from_)),
                    utf16_length(text_)};
}

std::optional<std::string> TextInput::text_for_range(Utf16Range range, Window&, Context&) {
  size_t start = byte_at(text_, range.start);
  return text_.substr(start, std::max(start, byte_at(text_, range.end)) - start);
}

size_t TextInput::replace(std::optional<Utf16Range> range, std::string_view text) {
  // Without a range the composed text is replaced; if there is none, npos becomes the size and the
  // text is appended. The min also covers a start that backspace has left beyond the end.
  size_t start = std::min(composed_from_, text_.size());
  size_t end = text_.size();
  if (range) {
    start = byte_at(text_, range->start);
    end = std::max(start, byte_at(text_, range->end));
  }
  text_.replace(start, end - start, text);
  return start;
}

void TextInput::insert_text(std::optional<Utf16Range> range, std::string_view text, Window&,
                            Context& cx) {
  replace(range, text);
  // Comes after replace, which still needs the old start to find the composed text.
  composed_from_ = std::string::npos;
  cx.notify();
}

void TextInput::set_composition(std::optional<Utf16Range> range, std::string_view text,
                                std::optional<Utf16Range>, Window&, Context& cx) {
  size_t start = replace(range, text);
  composed_from_ = text.empty() ? std::string::npos : start;
  cx.notify();
}

void TextInput::clear_composition(Window&, Context& cx) {
  composed_from_ = std::string::npos;
  cx.notify();
}

std::optional<Bounds> TextInput::composition_bounds(Utf16Range range, const Bounds&, Window&,
                                                    Context&) {
  std::optional<Point> place = layout_.position_for_index(byte_at(text_, range.start));
  return place ? std::optional(Bounds{*place, {1, layout_.line_height()}}) : std::nullopt;
}

std::optional<size_t> TextInput::index_for_point(Point point, Window&, Context&) {
  auto index = layout_.index_for_position(point);
  // A point off the text gives an error that holds an index as well, so both cases lead to a place
  // in the text.
  return utf16_length(std::string_view(text_).substr(0, index ? *index : index.error()));
}

}  // namespace vantor::gallery
