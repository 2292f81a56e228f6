/*
 * Finds http and https links in a line and decides which of them may be opened. LinkCursor walks
 * the line and link_bounds_at() starts from one offset, but both take a word between blanks, let
 * read_word() widen it to a closing quote and cut it with next_cut(). trim_link_candidate() then
 * takes the surrounding punctuation off such a piece. A link found this way is still only a range
 * of text. read_web_link() checks the written form first and the parsed URL after it, and gives
 * nothing unless both pass.
 */
#include "corvel/screen/web_link.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstdint>
#include <span>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/percent.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {

namespace {

using namespace std::string_view_literals;

constexpr base::ByteSet blank_bytes(" \t");
/// Separate links that stand together without a blank.
constexpr base::ByteSet splitters(",;<");

constexpr std::array leading = {"("sv, "<"sv, "["sv, "{"sv, "\""sv, "'"sv,
                                "`"sv, "«"sv, "“"sv, "‘"sv, ","sv,  ";"sv};
// Closing brackets are missing here, as trim_link_candidate() counts them before it removes one.
constexpr std::array trailing = {"."sv, ","sv, ";"sv, "!"sv, "?"sv, "\""sv,
                                 "'"sv, "`"sv, ">"sv, "»"sv, "”"sv, "’"sv};

struct Quotes {
  std::string_view opening;
  std::string_view closing;
};
constexpr std::array<Quotes, 6> quote_pairs{
    {{"\"", "\""}, {"'", "'"}, {"`", "`"}, {"«", "»"}, {"‘", "’"}, {"“", "”"}}};

/// How long the character is that the text begins with, if it's one of these.
size_t starts_with_any(std::string_view text, std::span<const std::string_view> characters) {
  if (text.empty() || base::is_ascii_letter_or_digit(text.front())) return 0;
  auto found = std::ranges::find_if(characters, [&](auto one) { return text.starts_with(one); });
  return found == characters.end() ? 0 : found->size();
}
size_t ends_with_any(std::string_view text, std::span<const std::string_view> characters) {
  if (text.empty() || base::is_ascii_letter_or_digit(text.back())) return 0;
  auto found = std::ranges::find_if(characters, [&](auto one) { return text.ends_with(one); });
  return found == characters.end() ? 0 : found->size();
}

// ---- Where links are ----

/// A link that is quoted ends with the quote, even behind blanks. Returns where that is, or 0.
size_t quoted_end(std::string_view line, size_t word_start, size_t link_start, size_t word_end) {
  std::string_view prefix = line.substr(word_start, link_start - word_start);
  while (!prefix.empty()) {
    // Goes from the link outwards; the first quote met decides, even when it has no closing one.
    for (const Quotes& pair : quote_pairs) {
      if (!prefix.ends_with(pair.opening)) continue;
      size_t closing = line.find(pair.closing, link_start);
      return closing != line.npos && closing >= word_end ? closing + pair.closing.size() : 0;
    }
    prefix.remove_suffix(ends_with_any(prefix, leading));
  }
  return 0;
}

struct Word {
  TextRange range;
  /// It may hold several links.
  bool is_splittable = false;
};

/// The word between blanks, as far as links are concerned.
Word read_word(std::string_view line, TextRange range) {
  std::string_view text = line.substr(range.start, range.end - range.start);
  std::string_view trimmed = trim_link_start(text);
  if (!is_web_link_start(trimmed)) return {range};
  size_t link_start = range.end - trimmed.size();
  // A quoted link that reaches past the blank isn't splittable: a comma in it belongs to it.
  if (size_t end = quoted_end(line, range.start, link_start, range.end))
    return {{range.start, end}};
  return {range, true};
}

/// The next place from `from` on where another link begins behind a splitter; the word's end
/// where there is none.
size_t next_cut(std::string_view line, const Word& word, size_t from) {
  if (!word.is_splittable) return word.range.end;
  std::string_view text = line.substr(0, word.range.end);
  for (size_t at = splitters.find_in(text, from); at != text.npos;
       at = splitters.find_in(text, at + 1)) {
    // A splitter at the very start would leave an empty piece before it.
    if (at != word.range.start && is_web_link_start(text.substr(at + 1))) return at;
  }
  return word.range.end;
}

TextRange word_around(std::string_view line, size_t offset) {
  // On a blank this gives the word that ends there, perhaps an empty one.
  size_t start = offset;
  while (start > 0 && !blank_bytes.contains(line[start - 1])) --start;
  return {start, std::min(blank_bytes.find_in(line, offset), line.size())};
}

}  // namespace

bool is_web_link_start(std::string_view text) {
  auto starts = [&](std::string_view scheme) {
    return text.size() >= scheme.size() &&
           std::ranges::equal(text.substr(0, scheme.size()), scheme, {}, base::ascii_lower);
  };
  return starts("http://") || starts("https://");
}

std::string_view trim_link_start(std::string_view text) {
  while (size_t length = starts_with_any(text, leading)) text.remove_prefix(length);
  return text;
}

TextRange link_bounds_at(std::string_view line, size_t offset) {
  Word word = read_word(line, word_around(line, offset));
  TextRange piece = word.range;
  for (;;) {
    size_t cut = next_cut(line, word, piece.start);
    if (cut >= offset || cut == word.range.end) return {piece.start, cut};
    piece.start = cut + 1;
  }
}

std::optional<TextRange> trim_link_candidate(std::string_view line, TextRange piece) {
  std::string_view text = trim_link_start(line.substr(piece.start, piece.end - piece.start));
  if (!is_web_link_start(text)) return std::nullopt;
  const size_t start = piece.end - text.size();
  // A bracket at the end belongs to the link where it closes one of the link's own.
  constexpr std::string_view opening = "([{", closing = ")]}";
  // Counted once, at the first closing bracket, and then lowered per bracket; the punctuation
  // removed in between contains none, so the counts stay right.
  std::optional<std::array<std::ptrdiff_t, 3>> unopened;
  while (!text.empty()) {
    size_t bracket = closing.find(text.back());
    if (bracket != closing.npos && !unopened) {
      unopened.emplace();
      for (size_t i = 0; i < closing.size(); ++i)
        (*unopened)[i] =
            std::ranges::count(text, closing[i]) - std::ranges::count(text, opening[i]);
    }
    if (bracket != closing.npos && --(*unopened)[bracket] < 0) break;
    size_t length = bracket != closing.npos ? 1 : ends_with_any(text, trailing);
    // Also ends at the slashes of the scheme, so the link can't be trimmed away to nothing.
    if (length == 0) break;
    text.remove_suffix(length);
  }
  return TextRange{start, start + text.size()};
}

std::optional<WordLink> LinkCursor::next_word_link() {
  for (;;) {
    // Words without "://" are passed over. The one found ends after the old next_, so the search
    // moves on each time.
    if (word_.start >= word_.end) {
      size_t mark = line_.find("://", next_);
      if (mark == line_.npos) return std::nullopt;
      TextRange between_blanks = word_around(line_, mark);
      next_ = between_blanks.end;
      Word word = read_word(line_, between_blanks);
      word_ = word.range;
      is_cut_ = word.is_splittable;
    }
    size_t end = next_cut(line_, {word_, is_cut_}, word_.start);
    TextRange piece{word_.start, end};
    // Moved before the test, so that a piece without a link isn't read again; after the last piece
    // start exceeds end, which counts as empty.
    word_.start = end + 1;
    if (auto link = trim_link_candidate(line_, piece)) return WordLink{*link, end};
  }
}

// ---- What may be opened ----

bool is_invisible_link_char(char32_t code) {
  constexpr struct {
    char32_t first, last;
  } ranges[] = {{0x0, 0x1F},      {0x7F, 0x9F},     {0xAD, 0xAD},     {0x34F, 0x34F},
                {0x61C, 0x61C},   {0x180B, 0x180F}, {0x200B, 0x200F}, {0x202A, 0x202E},
                {0x2060, 0x206F}, {0xFEFF, 0xFEFF}, {0xFFFD, 0xFFFD}};
  return std::ranges::any_of(ranges,
                             [&](auto range) { return code >= range.first && code <= range.last; });
}

/// Is any character such a one? Those of ASCII that can be seen never are.
template <class Test>
static bool any_unusual(std::string_view text, Test test) {
  while (!text.empty()) {
    if (text[0] > ' ' && text[0] < 0x7F) {
      text.remove_prefix(1);
      continue;
    }
    base::DecodedChar next = base::decode_char(text);
    if (test(next.code)) return true;
    text.remove_prefix(next.length);
  }
  return false;
}

bool has_invisible_char(std::string_view text) {
  return any_unusual(text, is_invisible_link_char);
}

namespace {

bool has_forbidden_char(std::string_view text) {
  // White space is refused here, so a quoted link with a blank in it can be found but not opened.
  constexpr base::ByteSet forbidden("<>^\"\\`|");
  return forbidden.is_in(text) || any_unusual(text, [](char32_t code) {
           return is_invisible_link_char(code) || base::is_white_space(code);
         });
}

/// Each "%" stands for a byte, and none of these hides a character that nobody sees.
bool has_clean_escapes(std::string_view text) {
  if (!text.contains('%')) return true;
  for (size_t at = text.find('%'); at != text.npos; at = text.find('%', at + 1)) {
    if (at + 2 >= text.size() || !base::hex_value(text[at + 1]) || !base::hex_value(text[at + 2]))
      return false;
  }
  // Decoded as a whole, because one character may take several escapes: %E2%80%8B is U+200B.
  return !has_invisible_char(base::repair_utf8(base::percent_decode(text)));
}

/// The host without its port; none where it holds what looks like a dot or hides a part.
std::optional<std::string_view> check_link_host(std::string_view text) {
  bool is_deceptive = text.find_first_of("%@") != text.npos || any_unusual(text, [](char32_t code) {
                        return code == 0x3002 || code == 0xFF0E || code == 0xFF61 ||
                               (code >= 0xFE00 && code <= 0xFE0F);
                      });
  if (is_deceptive) return std::nullopt;
  size_t colon = text.rfind(':');
  // In "[::1]" the last colon is part of the address; in "[::1]:80" it begins the port.
  if (colon == text.npos || text.ends_with(']')) return text;
  std::string_view digits = text.substr(colon + 1);
  uint16_t port = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), port);
  // The 16 bits refuse 70000, and an empty port is an error too; the end must be checked because
  // from_chars stops quietly at the first other character.
  if (error != std::errc{} || end != digits.data() + digits.size() || port == 0)
    return std::nullopt;
  return text.substr(0, colon);
}

/// Could DNS know it?
bool is_domain_name(std::string_view name) {
  // A final dot counts towards the 253.
  if (name.size() > 253) return false;
  if (name.ends_with('.')) name.remove_suffix(1);
  for (;;) {
    std::string_view label = name.substr(0, name.find('.'));
    bool fits = !label.empty() && label.size() <= 63 && !label.starts_with('-') &&
                !label.ends_with('-') && std::ranges::all_of(label, [](char c) {
                  return base::is_ascii_letter_or_digit(c) || c == '-';
                });
    if (!fits) return false;
    if (label.size() == name.size()) return true;
    name.remove_prefix(label.size() + 1);
  }
}

}  // namespace

std::optional<base::Url> read_web_link(std::string_view text) {
  if (!is_web_link_start(text) || has_forbidden_char(text) || !has_clean_escapes(text))
    return std::nullopt;
  std::string_view rest = text.substr(text.find("://") + 3);
  constexpr base::ByteSet after_host("#/?");
  // Cut at the first of these, so that "@" or "%" in a path doesn't count against the host.
  auto written = check_link_host(rest.substr(0, after_host.find_in(rest)));
  if (!written) return std::nullopt;
  std::optional<base::Url> url = base::read_url(text);
  if (!url) return std::nullopt;
  const base::UrlHost& host = url->host;
  bool is_plain = host.kind == base::HostKind::Domain ? is_domain_name(host.text)
                  : host.kind == base::HostKind::IPv4 ? host.text == *written
                                                      : written->starts_with('[');
  return is_plain ? url : std::nullopt;
}

std::optional<std::string> parse_web_link(std::string_view text) {
  std::optional<base::Url> url = read_web_link(text);
  return url ? std::optional(url->text()) : std::nullopt;
}

}  // namespace corvel
