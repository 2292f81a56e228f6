/*
 * Edits one line of UTF-8 text and translates between its byte offsets, UTF-16 units and places in
 * what is shown. Changes to the text go through replace_range, which cleans the new text, brings
 * caret and anchor together and drops the composition. Moves go through move_cursor, which keeps
 * the caret between whole characters. ShownEntry splices the composition in at the caret, and
 * offset_in_entry undoes that for a place in the shown text.
 */
#include "vantor/elements/text_entry.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "base/control_chars.h"
#include "base/fatal.h"
#include "base/unicode/graphemes.h"
#include "base/utf8.h"
#include "vantor/platform/keyboard.h"
#include "vantor/text/wrapped_line.h"

namespace vantor {
namespace {

/// The byte at which so many UTF-16 units have passed.
size_t byte_at(std::string_view text, size_t units) {
  size_t byte = 0;
  while (units > 0 && byte < text.size()) {
    base::DecodedChar character = base::decode_char(text.substr(byte));
    // The min keeps the count from wrapping below zero when it ends inside a surrogate pair: one
    // unit of "🙂" takes all its 4 bytes. A count past the end gives the size of the text.
    units -= std::min<size_t>(units, character.code > 0xFFFF ? 2 : 1);
    byte += character.length;
  }
  return byte;
}

size_t utf16_length(std::string_view text) {
  size_t length = 0;
  while (!text.empty()) {
    base::DecodedChar character = base::decode_char(text);
    length += character.code > 0xFFFF ? 2 : 1;
    text.remove_prefix(character.length);
  }
  return length;
}

constexpr std::string_view dot = "•";

/// A part of the text as it is shown: a secret has a dot for each code point.
std::string shown_part(const TextEntry& entry, std::string_view part) {
  if (!entry.is_secret) return std::string(part);
  std::string dots;
  for (char byte : part) {
    // Bytes of the form 10xxxxxx continue a code point, so the two bytes of "é" make one dot.
    bool begins_character = (byte & 0xC0) != 0x80;
    if (begins_character) dots += dot;
  }
  return dots;
}

}  // namespace

// ---- The text ----

void TextEntry::set_text(std::string_view text) {
  replace_range({0, text_.size()}, text);
}

TextEntry::Range TextEntry::selection() const {
  return {std::min(cursor_, anchor_), std::max(cursor_, anchor_)};
}

std::string_view TextEntry::selected_text() const {
  Range range = selection();
  return std::string_view(text_).substr(range.start, range.end - range.start);
}

size_t TextEntry::next_boundary(size_t offset) const {
  return base::next_grapheme(text_, offset);
}

size_t TextEntry::previous_boundary(size_t offset) const {
  return base::previous_grapheme(text_, offset);
}

void TextEntry::move_cursor(size_t offset, bool selects) {
  // Forward and back again lands on the boundary at or before `offset`: in "a🙂b", 3 goes to 5 and
  // then to 1. The end is handled apart, because from there the step back would lose a character.
  cursor_ = offset >= text_.size() ? text_.size() : previous_boundary(next_boundary(offset));
  if (!selects) anchor_ = cursor_;
}

void TextEntry::select(Range range) {
  // The first move brings the anchor along and the second leaves it there, so the caret ends up at
  // the end of the range.
  move_cursor(range.start);
  move_cursor(range.end, true);
}

void TextEntry::select_word(size_t offset) {
  auto is_in_word = [&](size_t at) {
    return is_word_char(base::decode_char(std::string_view(text_).substr(at)).code);
  };
  // Grows both ways, so an offset just behind a word still finds it: 2 in "ab cd" selects "ab".
  // With no word character on either side the selection is empty.
  Range word{offset, offset};
  while (word.start > 0 && is_in_word(previous_boundary(word.start)))
    word.start = previous_boundary(word.start);
  while (word.end < text_.size() && is_in_word(word.end)) word.end = next_boundary(word.end);
  select(word);
}

void TextEntry::replace_range(Range range, std::string_view text) {
  if (range.start > range.end || range.end > text_.size())
    base::fatal("a text entry was told to replace what it doesn't have");
  // Cleaning can change the length, so the caret is placed by `line`, not by `text`. It is also a
  // copy, made before text_ changes.
  std::string line = base::sanitize_control_chars(base::repair_utf8(text));
  text_.replace(range.start, range.end - range.start, line);
  cursor_ = anchor_ = range.start + line.size();
  marked_.clear();
}

// ---- Keys ----

bool is_control_letter(const Keystroke& keystroke, char letter) {
  // The modifiers must match exactly: Ctrl+Shift+A isn't Ctrl+A.
  if (keystroke.modifiers != Modifiers{.control = true}) return false;
  // The key's own code is the same on every layout.
  PlatformKey key = last_platform_key();
  if (key.kind == PlatformKey::Kind::VirtualKey) return key.code == static_cast<uint32_t>(letter);
  // Without a virtual key, the character decides. The Cyrillic "с" looks like the Latin "c" but is
  // a different one, so both are listed.
  static constexpr std::tuple<char, std::string_view, std::string_view> letters[] = {
      {'A', "a", "ф"}, {'C', "c", "с"}, {'V', "v", "м"}, {'X', "x", "ч"}};
  return std::ranges::any_of(letters, [&](const auto& each) {
    auto [name, latin, russian] = each;
    return name == letter && (keystroke.key == latin || keystroke.key == russian);
  });
}

bool TextEntry::press_key(const KeyPress& press) {
  if (is_control_letter(press.keystroke, 'A')) return select_all(), true;
  Modifiers others = press.keystroke.modifiers;
  bool selects = std::exchange(others.shift, false);
  if (others.any()) return false;

  const std::string& key = press.keystroke.key;
  Range selected = selection();
  // An arrow without Shift goes to a side of the selection instead of a step from the caret: in
  // "a[bc|d", left goes to 1 and right to 3.
  bool collapses = !selects && !selected.is_empty();
  if (key == "home") {
    move_cursor(0, selects);
  } else if (key == "end") {
    move_cursor(text_.size(), selects);
  } else if (key == "left") {
    move_cursor(collapses ? selected.start : previous_boundary(cursor_), selects);
  } else if (key == "right") {
    move_cursor(collapses ? selected.end : next_boundary(cursor_), selects);
  } else if (key == "backspace") {
    // At the start of the text the range stays empty and nothing is deleted, but the key still
    // counts as taken.
    if (selected.is_empty()) selected.start = previous_boundary(cursor_);
    replace_range(selected, "");
  } else if (key == "delete") {
    if (selected.is_empty()) selected.end = next_boundary(cursor_);
    replace_range(selected, "");
  } else {
    return false;
  }
  return true;
}

// ---- The input method ----

Utf16Selection TextEntry::utf16_selection() const {
  Range range = selection();
  return {{to_utf16(range.start), to_utf16(range.end)}, cursor_ < anchor_};
}

std::optional<Utf16Range> TextEntry::utf16_composition() const {
  if (marked_.empty()) return std::nullopt;
  size_t start = to_utf16(cursor_);
  return Utf16Range{start, start + utf16_length(marked_)};
}

size_t TextEntry::to_utf16(size_t offset) const {
  return utf16_length(std::string_view(text_).substr(0, offset));
}

TextEntry::Range TextEntry::range_from_utf16(Utf16Range range) const {
  size_t start = byte_at(text_, range.start);
  // An end before the start gives an empty range at the start.
  return {start, std::max(start, byte_at(text_, range.end))};
}

std::optional<std::string> TextEntry::text_for_range(Utf16Range range) const {
  if (is_secret) return std::nullopt;
  Range bytes = range_from_utf16(range);
  return text_.substr(bytes.start, bytes.end - bytes.start);
}

void TextEntry::insert_text(std::optional<Utf16Range> range, std::string_view text) {
  // The range of a composition doesn't count: its text isn't a part of this one.
  replace_range(range && marked_.empty() ? range_from_utf16(*range) : selection(), text);
}

// ---- What is to be seen ----

ShownEntry::ShownEntry(const TextEntry& entry) {
  std::string_view whole = entry.text();
  auto length = [&](size_t start, size_t end) {
    return shown_part(entry, whole.substr(start, end - start)).size();
  };
  text = shown_part(entry, whole.substr(0, entry.cursor()));
  marked.start = text.size();
  text += shown_part(entry, entry.marked());
  caret = marked.end = text.size();
  text += shown_part(entry, whole.substr(entry.cursor()));
  // The composition stands at the caret, so a selection before the caret ends where it starts, and
  // one after begins where it ends. With the caret at 5, the anchor at 6 and 3 composed bytes, the
  // selection is 8 to 9.
  if (entry.anchor() < entry.cursor()) {
    selection = {length(0, entry.anchor()), marked.start};
  } else {
    selection = {caret, caret + length(entry.cursor(), entry.anchor())};
  }
}

size_t offset_in_entry(const TextEntry& entry, size_t shown) {
  ShownEntry now(entry);
  shown = std::min(shown, now.text.size());
  // The composition isn't in the entry's text.
  if (shown > now.marked.start)
    shown = std::max(now.marked.start, shown - std::min(shown, now.marked.end - now.marked.start));
  if (!entry.is_secret) return shown;
  // Each dot stands for one code point. In "пароль", the shown place 9 is behind 3 dots and so 6
  // bytes into the text.
  size_t offset = 0;
  for (size_t dots = shown / dot.size(); dots > 0; --dots)
    offset += base::decode_char(std::string_view(entry.text()).substr(offset)).length;
  return offset;
}

}  // namespace vantor
