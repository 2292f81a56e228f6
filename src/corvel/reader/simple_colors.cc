/*
 * Colours one row without knowing the rows before it, so a string or a comment that spans several
 * rows isn't followed. Both functions first look for what styles the whole rest of the row, then
 * move from left to right and jump behind each stretch they have styled. The runs they add are
 * therefore in order and don't overlap.
 */
#include "corvel/reader/simple_colors.h"

#include <algorithm>

#include "base/ascii.h"

namespace corvel {

namespace {

void add(StyleRuns& runs, size_t start, size_t end, TokenStyle style) {
  runs.push_back({static_cast<uint32_t>(start), static_cast<uint32_t>(end), style});
}

bool is_name_char(char c) {
  return base::is_ascii_letter_or_digit(static_cast<unsigned char>(c)) || c == '_';
}

// A find counts only with a blank on both sides: "fun" is met inside "func" and "function" and
// rejected each time. The blanks at both ends of the list keep the two neighbours within it. The
// word must not be empty or contain blanks.
bool is_keyword(std::string_view word) {
  static constexpr std::string_view keywords =
      " as fn if in def for int let mod mut new pub use var case else enum from func impl loop null"
      " None self true type async await break class const false match trait while yield export"
      " import return static struct switch continue function interface ";
  // The length of "interface". It spares longer names the search and has to grow with a longer
  // keyword.
  constexpr size_t longest = 9;
  if (word.size() > longest) return false;
  for (size_t at = keywords.find(word); at != keywords.npos; at = keywords.find(word, at + 1)) {
    if (keywords[at - 1] == ' ' && keywords[at + word.size()] == ' ') return true;
  }
  return false;
}

/// The place behind the quote that ends the string, or the end of the row.
size_t end_of_string(std::string_view row, size_t start) {
  for (size_t at = start + 1; at < row.size(); ++at) {
    // The character behind a backslash is skipped, so an escaped quote doesn't end the string:
    // "a\"b" is one string of six characters. A backslash at the end of the row leads to the
    // return below.
    if (row[at] == '\\') {
      ++at;
    } else if (row[at] == row[start]) {
      return at + 1;
    }
  }
  return row.size();
}

}  // namespace

void style_code_row(std::string_view row, StyleRuns& runs) {
  for (size_t at = 0; at < row.size();) {
    std::string_view rest = row.substr(at);
    // Checked where a token begins, so "//" within a string is no comment. The blank in "-- "
    // keeps "--i" out.
    if (rest[0] == '#' || rest.starts_with("//") || rest.starts_with("-- "))
      return add(runs, at, row.size(), TokenStyle::Comment);
    size_t end = at + 1;
    if (rest[0] == '"' || rest[0] == '\'' || rest[0] == '`') {
      end = end_of_string(row, at);
      add(runs, at, end, TokenStyle::String);
    } else if (is_name_char(rest[0])) {
      // A name is taken whole, which keeps the "in" of "print" from becoming a keyword. "0x1F" is
      // one number, while "1.5" gives two with a plain dot between them.
      end = at + static_cast<size_t>(std::ranges::find_if_not(rest, is_name_char) - rest.begin());
      if (base::is_digit(static_cast<unsigned char>(rest[0]))) {
        add(runs, at, end, TokenStyle::Number);
      } else if (is_keyword(row.substr(at, end - at))) {
        add(runs, at, end, TokenStyle::Keyword);
      }
    }
    at = end;
  }
}

void style_markdown_row(std::string_view row, StyleRuns& runs) {
  // A row of nothing but "#" has no other character to find, hence the `min`. A heading needs one
  // to six of them and a blank: "#tag" and seven in a row are ordinary text.
  size_t level = std::min(row.find_first_not_of('#'), row.size());
  if (level >= 1 && level <= 6 && row.substr(level).starts_with(' '))
    return add(runs, 0, row.size(), TokenStyle::Heading);
  if (row.starts_with('>')) return add(runs, 0, row.size(), TokenStyle::Comment);
  size_t at = 0;
  if (row.starts_with("- ") || row.starts_with("* ") || row.starts_with("+ ")) {
    add(runs, 0, 1, TokenStyle::Meta);
    at = 2;
  }
  struct Pair {
    std::string_view opens;
    std::string_view closes;
    TokenStyle style;
    // Set when no closing mark lies ahead. There can be none further right either, so the pair
    // isn't searched for again, and a row of many "[" isn't read to its end for each one.
    bool has_no_more = false;
  };
  Pair pairs[] = {{"`", "`", TokenStyle::String},
                  {"**", "**", TokenStyle::Type},
                  {"__", "__", TokenStyle::Type},
                  {"[", "]", TokenStyle::Meta}};
  while (at < row.size()) {
    size_t next = at + 1;
    for (Pair& pair : pairs) {
      if (pair.has_no_more || !row.substr(at).starts_with(pair.opens)) continue;
      size_t close = row.find(pair.closes, at + pair.opens.size());
      pair.has_no_more = close == row.npos;
      if (pair.has_no_more) continue;
      // Goes on behind the closing mark, so pairs don't nest: "**a `b`**" is a single run.
      next = close + pair.closes.size();
      add(runs, at, next, pair.style);
      break;
    }
    at = next;
  }
}

}  // namespace corvel
