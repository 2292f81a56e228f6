/*
 * Replaces entities and escaped signs by the characters they mean. `unescape` copies plain
 * stretches whole and stops at each backslash or ampersand; what isn't an escaped sign goes to
 * `read_entity`. That looks up names in a table built once from a text compiled in, and works out
 * numbers itself. Where it yields 0 it has added nothing, so the caller can copy the sign as it
 * stands.
 */
#include "markdown/entities.h"

#include <algorithm>
#include <optional>
#include <unordered_map>

#include "base/ascii.h"
#include "base/byte_set.h"
#include "base/utf8.h"

namespace markdown {

static constexpr std::string_view names =
#include "markdown/entities.inc"
    ;

/// The table is made when a text has the first name.
static const std::unordered_map<std::string_view, std::string_view>& characters_by_name() {
  // The views point into `names`, which lives as long as the program, so nothing is copied.
  static const auto table = [] {
    std::unordered_map<std::string_view, std::string_view> table;
    for (size_t at = 0; at < names.size();) {
      const size_t space = names.find(' ', at);
      // A name may stand for the line feed itself, so the search begins behind one character.
      const size_t end = names.find('\n', space + 2);
      table.emplace(names.substr(at, space - at), names.substr(space + 1, end - space - 1));
      // Each entry, the last too, needs its line feed: with `end` at npos, `at` would wrap to 0
      // and the loop start over.
      at = end + 1;
    }
    return table;
  }();
  return table;
}

static std::optional<char32_t> read_number(std::string_view digits) {
  const bool is_hex = digits.starts_with('x') || digits.starts_with('X');
  if (is_hex) digits.remove_prefix(1);
  // Six hex or seven decimal digits keep the number within 32 bits.
  if (digits.empty() || digits.size() > (is_hex ? 6 : 7)) return std::nullopt;
  char32_t number = 0;
  for (char c : digits) {
    auto value = base::hex_value(c);
    if (!value || (!is_hex && *value > 9)) return std::nullopt;
    number = number * (is_hex ? 16 : 10) + *value;
  }
  return number == 0 ? base::replacement_character : number;
}

size_t read_entity(std::string_view text, std::string& characters) {
  constexpr size_t longest_name = 40;
  // The limit counts "&" and ";" too, and keeps a text full of lone ampersands from being searched
  // to its end each time.
  const size_t end = text.substr(0, longest_name).find(';');
  if (!text.starts_with('&') || end == text.npos) return 0;
  std::string_view name = text.substr(1, end - 1);
  if (name.starts_with('#')) {
    std::optional<char32_t> number = read_number(name.substr(1));
    if (!number) return 0;
    base::append_char(characters, *number);
    return end + 1;
  }
  const auto& table = characters_by_name();
  auto found = table.find(name);
  if (found == table.end()) return 0;
  characters += found->second;
  return end + 1;
}

std::string unescape(std::string_view text) {
  static constexpr base::ByteSet signs("\\&");
  std::string plain;
  for (size_t at = 0; at < text.size();) {
    const size_t next = std::min(signs.find_in(text, at), text.size());
    plain += text.substr(at, next - at);
    at = next;
    if (at == text.size()) break;
    if (text[at] == '\\' && at + 1 < text.size() && is_ascii_punctuation(text[at + 1])) {
      plain += text[at + 1];
      at += 2;
    } else if (size_t length = read_entity(text.substr(at), plain)) {
      at += length;
    } else {
      plain += text[at++];
    }
  }
  return plain;
}

}  // namespace markdown
