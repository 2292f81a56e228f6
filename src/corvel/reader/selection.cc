/*
 * Turns the press, drag and release of the button into a range of items. `press` sets the anchor
 * and the kind of the press, `drag` spans the range from the anchor to the pointer, and `release`
 * drags once more before it tells a click from a selection. In a hex view the range is made of
 * whole items under the pointer, elsewhere of places between characters.
 */
#include "corvel/reader/selection.h"

#include <algorithm>

#include "base/unicode/letters.h"
#include "base/utf8.h"

namespace corvel {

namespace {

bool is_word_char(char32_t code) {
  return code == '_' || base::is_letter_or_digit(code);
}

// Grows in both directions from the place. At the blank in "ab cd", place 2, it gives "ab", as the
// way back still meets a word. Between two blanks the range is empty, which `select` turns into no
// selection.
Range word_at(std::string_view text, size_t place) {
  Range word{place, place};
  while (word.start > 0) {
    size_t before = word.start - 1;
    while (before > 0 && (text[before] & 0xC0) == 0x80) --before;
    if (!is_word_char(base::decode_char(text.substr(before)).code)) break;
    word.start = before;
  }
  while (word.end < text.size()) {
    base::DecodedChar next = base::decode_char(text.substr(word.end));
    if (!is_word_char(next.code)) break;
    word.end += next.length;
  }
  return word;
}

Range line_at(std::string_view text, size_t place) {
  // The search starts one before the place, so a place on a line feed belongs to the line that it
  // ends. At 0 the subtraction would wrap round and search the whole text.
  size_t feed = place == 0 ? text.npos : text.rfind('\n', place - 1);
  Range line{feed == text.npos ? 0 : feed + 1, std::min(text.find('\n', place), text.size())};
  // CR is left out only before a line feed; at the end of the text it stays in the line.
  if (line.end > line.start && line.end < text.size() && text[line.end - 1] == '\r') --line.end;
  return line;
}

std::optional<Item> item_under(const Document& document, const std::optional<Hit>& hit) {
  return hit && hit->character ? document.item_at(*hit->character) : std::nullopt;
}

}  // namespace

void ReaderSelection::press(const Document& document, const std::optional<Hit>& hit, size_t clicks,
                            bool extends) {
  using enum Press::Kind;
  press_ = {};
  if (document.mode == ViewMode::Hex) {
    std::optional<Item> item = item_under(document, hit);
    if (!item) return clear();
    // A press that extends keeps the old anchor and side.
    if (!extends || !anchor_) {
      anchor_ = item->index;
      side_ = item->side;
    }
    press_.kind = Bytes;
    // The item under the pointer and the anchor are both included: anchor 5 and item 3 give {3,
    // 6}.
    return select({std::min(item->index, *anchor_), std::max(item->index, *anchor_) + 1});
  }
  side_ = Side::Text;
  if (!hit) return clear();
  if (clicks >= 2) {
    std::string buffer;
    std::string_view text = document.text({0, document.item_count()}, buffer);
    size_t place = hit->character.value_or(hit->caret);
    Range range =
        clicks == 2 ? word_at(text, place) : document.cell_at(place).value_or(line_at(text, place));
    anchor_ = range.start;
    press_.kind = Fixed;
    return select(range);
  }
  // On a link such a press is treated as a plain one, so that it can still end as a click.
  if (extends && !(hit->character && document.link_at(*hit->character))) {
    // `select_all` sets no anchor; without an earlier one, the selection is extended from its
    // start.
    if (!anchor_) anchor_ = items_ ? items_->start : hit->caret;
    press_.kind = Text;
    return select_to(hit->caret);
  }
  anchor_ = hit->caret;
  press_ = {hit->character ? Character : Text, hit->character};
  items_.reset();
}

// `anchor_` must be set, as it is after a press of the kinds `Character` and `Text`.
void ReaderSelection::select_to(size_t place) {
  select({std::min(place, *anchor_), std::max(place, *anchor_)});
}

bool ReaderSelection::drag(const Document& document, const std::optional<Hit>& hit) {
  using enum Press::Kind;
  const std::optional<Range> before = items_;
  if (press_.kind == Bytes) {
    if (auto item = item_under(document, hit))
      select({std::min(item->index, *anchor_), std::max(item->index, *anchor_) + 1});
  } else if (press_.kind == Character || press_.kind == Text) {
    size_t place = hit ? hit->caret : document.item_count();
    // Once the pointer has left the caret or the character, the kind stays `Text`: coming back to
    // where it began doesn't make it a click again.
    if (place != *anchor_ || !hit || hit->character != press_.character) press_.kind = Text;
    select_to(place);
  }
  return items_ != before;
}

ReaderSelection::Released ReaderSelection::release(const Document& document,
                                                   const std::optional<Hit>& hit) {
  if (press_.kind == Press::Kind::None) return Released::Nothing;
  drag(document, hit);
  // Read after the last `drag`, which may have turned `Character` into `Text`.
  const bool is_click = press_.kind == Press::Kind::Character;
  press_ = {};
  return is_click ? Released::Click : Released::Selection;
}

}  // namespace corvel
