// What is selected in a document, from the press of the button to its release.
#pragma once
#include <optional>

#include "corvel/reader/document.h"

namespace corvel {

/// What lies under the pointer.
struct Hit {
  /// The nearest place between two characters.
  size_t caret = 0;
  /// The character itself, if there is one.
  std::optional<size_t> character;
};

class ReaderSelection {
 public:
  /// Call `clear` when another document is shown, which may not have them.
  const std::optional<Range>& items() const { return items_; }
  Side side() const { return side_; }

  // Without a hit the pointer is below the text.

  void press(const Document& document, const std::optional<Hit>& hit, size_t clicks, bool extends);
  /// The button is held. True when something else is selected now.
  bool drag(const Document& document, const std::optional<Hit>& hit);
  enum class Released {
    Nothing,
    /// The user has selected, and expects a copy.
    Selection,
    /// A click on the character.
    Click,
  };
  Released release(const Document& document, const std::optional<Hit>& hit);
  void end_press() { press_ = {}; }

  void select_all(const Document& document) { select({0, document.item_count()}); }
  void clear() { *this = {}; }

 private:
  struct Press {
    enum class Kind {
      None,
      /// On a character, and nothing was selected since.
      Character,
      Text,
      Bytes,
      /// A word or a line: it stays as it is.
      Fixed,
    };
    Kind kind = Kind::None;
    std::optional<size_t> character;
  };

  void select(Range items) { items_ = items.is_empty() ? std::nullopt : std::optional(items); }
  void select_to(size_t place);

  std::optional<Range> items_;
  Side side_ = Side::Text;
  /// Where it began; kept for a press that extends it.
  std::optional<size_t> anchor_;
  Press press_;
};

}  // namespace corvel
