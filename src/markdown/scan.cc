/*
 * Walks forward over labels, destinations, titles and tags, and keeps nothing between calls, so
 * that a caller can try a piece and go on from the same place if there is none. In the first
 * three, is_escape() lets a backslash hide a sign that would end the piece. Tags know no such
 * escapes; scan_tag() takes one attribute after another, with scan_value() for what follows each
 * name. A Destination views the text that was passed in, which must outlive it.
 */
#include "markdown/scan.h"

#include "base/ascii.h"
#include "base/byte_set.h"
#include "markdown/entities.h"

namespace markdown {

size_t skip_blanks(std::string_view text, size_t at) {
  while (at < text.size() && is_blank(text[at])) ++at;
  return at;
}

size_t skip_blanks_and_feeds(std::string_view text, size_t at) {
  while (at < text.size() && is_blank_or_feed(text[at])) ++at;
  return at;
}

// The place must lie within the text. Callers skip one more sign when this holds, which can't lead
// past the end, as there is a next one.
static bool is_escape(std::string_view text, size_t at) {
  return text[at] == '\\' && at + 1 < text.size() && is_ascii_punctuation(text[at + 1]);
}

std::optional<size_t> scan_label(std::string_view text, size_t at) {
  constexpr size_t longest = 999;
  if (at >= text.size() || text[at] != '[') return std::nullopt;
  // Room for the bracket, 999 bytes and the closing bracket, so a label that never closes costs no
  // more than that.
  const std::string_view near = text.substr(0, at + 1 + longest + 1);
  bool has_text = false;
  for (size_t place = at + 1; place < near.size(); ++place) {
    const char c = near[place];
    if (c == '[') return std::nullopt;
    if (c == ']') return has_text ? std::optional(place + 1) : std::nullopt;
    has_text |= !is_blank_or_feed(c);
    if (is_escape(near, place)) ++place;
  }
  return std::nullopt;
}

std::optional<Destination> scan_destination(std::string_view text, size_t at) {
  if (at < text.size() && text[at] == '<') {
    for (size_t place = at + 1; place < text.size(); ++place) {
      const char c = text[place];
      if (c == '\n' || c == '<') return std::nullopt;
      // The end lies behind the bracket, but the text is what stands between: "<c d>" at 0 ends at
      // 5 and gives "c d".
      if (c == '>') return Destination{place + 1, text.substr(at + 1, place - at - 1)};
      if (is_escape(text, place)) ++place;
    }
    return std::nullopt;
  }
  constexpr size_t deepest = 32;
  size_t depth = 0, place = at;
  // A closing parenthesis that none opened ends the target, as it belongs to the link around it:
  // "b(c)d)" gives "b(c)d", and the end is 5.
  for (; place < text.size(); ++place) {
    const char c = text[place];
    // Without the cast, bytes of UTF-8 from 0x80 on would be negative where char is signed, and
    // would end the target.
    if (static_cast<unsigned char>(c) <= ' ' || c == 0x7F) break;
    if (is_escape(text, place)) {
      ++place;
    } else if (c == '(') {
      if (++depth > deepest) return std::nullopt;
    } else if (c == ')') {
      if (depth == 0) break;
      --depth;
    }
  }
  if (depth > 0) return std::nullopt;
  return Destination{place, text.substr(at, place - at)};
}

std::optional<size_t> scan_title(std::string_view text, size_t at) {
  if (at >= text.size()) return std::nullopt;
  const char open = text[at];
  if (open != '"' && open != '\'' && open != '(') return std::nullopt;
  const char close = open == '(' ? ')' : open;
  for (size_t place = at + 1; place < text.size(); ++place) {
    if (text[place] == close) return place + 1;
    if (text[place] == '(' && open == '(') return std::nullopt;
    if (is_escape(text, place)) ++place;
  }
  return std::nullopt;
}

/// What follows the name of an attribute: "= 'value'". The same place where nothing does.
static std::optional<size_t> scan_value(std::string_view text, size_t at) {
  const size_t sign = skip_blanks_and_feeds(text, at);
  // Gives back the place before the blanks, not behind them: in "<a b c>", scan_tag() must still
  // see the blank before "c" to take it as an attribute.
  if (sign >= text.size() || text[sign] != '=') return at;
  const size_t start = skip_blanks_and_feeds(text, sign + 1);
  if (start >= text.size()) return std::nullopt;
  if (text[start] == '"' || text[start] == '\'') {
    const size_t end = text.find(text[start], start + 1);
    return end == text.npos ? std::nullopt : std::optional(end + 1);
  }
  static constexpr base::ByteSet ends(" \t\n\"'=<>`");
  const size_t end = std::min(ends.find_in(text, start), text.size());
  return end == start ? std::nullopt : std::optional(end);
}

std::optional<size_t> scan_tag(std::string_view text, size_t at) {
  auto has = [&](size_t place, char c) { return place < text.size() && text[place] == c; };
  if (!has(at, '<')) return std::nullopt;
  const bool closes = has(++at, '/');
  if (closes) ++at;
  if (at >= text.size() || !base::is_ascii_letter(text[at])) return std::nullopt;
  while (at < text.size() && (base::is_ascii_letter_or_digit(text[at]) || text[at] == '-')) ++at;
  while (!closes) {
    // At least one blank or line feed has to stand before a name, so "<a b='c'd>" is no tag.
    const size_t name = skip_blanks_and_feeds(text, at);
    const bool is_attribute =
        name > at && name < text.size() &&
        (base::is_ascii_letter(text[name]) || text[name] == '_' || text[name] == ':');
    if (!is_attribute) break;
    at = name + 1;
    while (at < text.size() && (base::is_ascii_letter_or_digit(text[at]) || text[at] == '_' ||
                                text[at] == ':' || text[at] == '.' || text[at] == '-'))
      ++at;
    std::optional<size_t> value = scan_value(text, at);
    if (!value) return std::nullopt;
    at = *value;
  }
  at = skip_blanks_and_feeds(text, at);
  // Only a ">" may follow the slash: "<a />" is a tag, "<a / >" isn't, nor is "</a/>".
  if (!closes && has(at, '/')) ++at;
  return has(at, '>') ? std::optional(at + 1) : std::nullopt;
}

}  // namespace markdown
