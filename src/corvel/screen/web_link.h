// Web addresses in the text of a terminal. What a program prints is outside input: only what is
// certainly an address, and leads where it seems to lead, may be opened by a click.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "base/unicode/url.h"

namespace corvel {

/// Bytes of a text, from `start` up to but without `end`.
struct TextRange {
  size_t start = 0;
  size_t end = 0;
  bool contains(size_t offset) const { return offset >= start && offset < end; }
  friend bool operator==(const TextRange&, const TextRange&) = default;
};

/// Characters that nobody sees, or that reorder what is seen.
bool is_invisible_link_char(char32_t code);
bool has_invisible_char(std::string_view text);

/// Does it begin with "http://" or "https://", in capitals or not?
bool is_web_link_start(std::string_view text);
/// The text without the quotes and brackets that it begins with.
std::string_view trim_link_start(std::string_view text);

/// The piece of a line that may be a link at this place: a word, or a part of one that holds
/// several links.
TextRange link_bounds_at(std::string_view line, size_t offset);

/// The link within such a piece, without the brackets and punctuation of the sentence around it.
/// None where the piece doesn't begin with one.
std::optional<TextRange> trim_link_candidate(std::string_view line, TextRange piece);

struct WordLink {
  TextRange link;
  size_t piece_end = 0;
};
/// Gives the links of a line in turn.
class LinkCursor {
 public:
  explicit LinkCursor(std::string_view line) : line_(line) {}
  std::optional<WordLink> next_word_link();

 private:
  std::string_view line_;
  size_t next_ = 0;  // what comes before was looked at
  /// The word that is being cut into links; empty between words.
  TextRange word_;
  bool is_cut_ = false;
};

/// None for all that a browser, or the user, could take for another address than it is.
std::optional<base::Url> read_web_link(std::string_view text);
/// The same as the text that is opened and shown.
std::optional<std::string> parse_web_link(std::string_view text);

}  // namespace corvel
