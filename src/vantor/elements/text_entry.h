// One line of text while somebody types it: the caret, what is selected, and what an input
// method is composing. A plain value that a view keeps for each of its fields; text_field.h
// shows it, and hands it keys and text.
//
//   TextEntry name("Anna");
//   name.press_key(press);  // moves, selects or deletes
//   name.text();
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "vantor/platform/text_input.h"
#include "vantor/values/input_event.h"

namespace vantor {

/// Places in the text are byte offsets. The caret steps over characters as people see them.
class TextEntry {
 public:
  struct Range {
    size_t start = 0;
    size_t end = 0;
    bool is_empty() const { return start == end; }
    friend constexpr bool operator==(Range, Range) = default;
  };

  TextEntry() = default;
  /// The caret stands at the end.
  explicit TextEntry(std::string_view text) { set_text(text); }

  /// Shown as dots. Nobody else gets to see it: neither an input method nor the clipboard.
  bool is_secret = false;

  const std::string& text() const { return text_; }
  void set_text(std::string_view text);
  /// What an input method is composing. It stands at the caret and isn't a part of the text yet.
  const std::string& marked() const { return marked_; }
  void set_marked(std::string_view text) { marked_ = text; }

  /// The end of the selection that moves: the caret.
  size_t cursor() const { return cursor_; }
  /// The other end.
  size_t anchor() const { return anchor_; }
  Range selection() const;
  std::string_view selected_text() const;
  /// Moves the caret to `offset`, or to the nearest place before it. The anchor comes along, unless
  /// this `selects`.
  void move_cursor(size_t offset, bool selects = false);
  void select(Range range);
  void select_all() { select({0, text_.size()}); }
  /// The word around `offset`.
  void select_word(size_t offset);

  /// Puts text in the place of the selection. It becomes one line.
  void insert(std::string_view text) { replace_range(selection(), text); }
  /// The same for a part of the text. The caret is then behind what is new.
  void replace_range(Range range, std::string_view text);

  /// Home, End, the arrows, Backspace, Delete and Ctrl+A. False for a key that does nothing here.
  bool press_key(const KeyPress& press);

  // What an input method asks and does, in UTF-16 units (platform/text_input.h).

  Utf16Selection utf16_selection() const;
  std::optional<Utf16Range> utf16_composition() const;
  std::optional<std::string> text_for_range(Utf16Range range) const;
  void insert_text(std::optional<Utf16Range> range, std::string_view text);
  Range range_from_utf16(Utf16Range range) const;
  size_t to_utf16(size_t offset) const;

  friend bool operator==(const TextEntry&, const TextEntry&) = default;

 private:
  size_t next_boundary(size_t offset) const;
  size_t previous_boundary(size_t offset) const;

  std::string text_;
  std::string marked_;
  size_t cursor_ = 0;
  size_t anchor_ = 0;
};

/// What is to be seen of an entry: its text with the composition in it, or dots.
struct ShownEntry {
  std::string text;
  // Places in this text.
  TextEntry::Range marked;
  TextEntry::Range selection;
  size_t caret = 0;

  explicit ShownEntry(const TextEntry& entry);
};
/// The place in the entry's own text that `shown` stands for.
size_t offset_in_entry(const TextEntry& entry, size_t shown);

/// Whether Ctrl and a letter were pressed, on a Latin or a Russian layout: 'A', 'C', 'V' or 'X'.
bool is_control_letter(const Keystroke& keystroke, char letter);

}  // namespace vantor
