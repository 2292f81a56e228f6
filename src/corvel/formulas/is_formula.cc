#include "corvel/formulas/is_formula.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <algorithm>
#include <string>

#include "base/ascii.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {
namespace {

/// Most of it stands in regular expressions, whose groups look like formulas.
bool has_code(std::string_view source) {
  constexpr std::string_view signs[] = {"\"", "@",  "==",   "--",   "='",  "[^",
                                        ".*", "]*", "[0-9", "[a-z", "[A-Z"};
  const bool is_member = source.size() > 1 && source[0] == '.' && base::is_ascii_letter(source[1]);
  return is_member || source.starts_with(')') || source.ends_with('(') ||
         source.starts_with('\'') ||
         std::ranges::any_of(signs, [&](std::string_view sign) { return source.contains(sign); });
}

/// Two versions of a text at once: "[-old-]{+new+}", as `git diff --word-diff` has them, and lines
/// that `diff -y` has on its left side only.
bool is_compared(std::string_view source) {
  constexpr std::string_view signs[] = {"-]", " {+", "\n{+", "  <\n"};
  const size_t bracket = source.rfind("[-");  // also in intervals, which end
  return (bracket != source.npos && source.find_first_of("])", bracket) == source.npos) ||
         source.starts_with("{+") ||
         std::ranges::any_of(signs, [&](std::string_view sign) { return source.contains(sign); });
}

/// "between \( and \)", as manuals say it in other languages.
bool is_short_word(std::string_view source) {
  constexpr std::string_view words[] = {"or", "et", "en", "og", "ja", "in", "ve"};
  return std::ranges::find(words, base::trim(source)) != std::end(words);
}

/// Without groups and commands, whose letters are no words. A backslash stands for each command.
std::string bare_part(std::string_view source) {
  std::string bare;
  int depth = 0;
  for (size_t at = 0; at < source.size(); ++at) {
    const char c = source[at];
    if (c == '{') ++depth;
    if (depth == 0) bare += c;
    if (c == '}') --depth;
    if (c != '\\') continue;
    const size_t name = at + 1;
    while (at + 1 < source.size() && base::is_ascii_letter(source[at + 1])) ++at;
    if (at < name) ++at;  // one character that is no letter, like the blank of "Fixed\ Costs"
  }
  return bare;
}

bool begins_with_letter_or_digit(std::string_view text) {
  const char32_t first = base::decode_char(text).code;
  return base::is_digit(first) || u_isUAlphabetic(static_cast<UChar32>(first));
}

/// Like those in "\( -f a -o -f b \)".
bool has_options(const std::string& text) {
  for (size_t at = text.find(" -"); at != std::string::npos; at = text.find(" -", at + 1)) {
    std::string_view option = std::string_view(text).substr(at + 2);
    if (option.size() > 1 && base::is_ascii_letter(option[0]) && option[1] == ' ' &&
        begins_with_letter_or_digit(base::trim(option.substr(1))))
      return true;
  }
  return false;
}

/// Letters beside each other.
struct Word {
  size_t letters = 0;
  size_t small_letters = 0;
  /// Variables are Latin or Greek.
  bool is_foreign = false;
};

Word take_word(std::string_view& text) {
  constexpr UScriptCode scripts[] = {USCRIPT_LATIN, USCRIPT_GREEK, USCRIPT_COMMON};
  Word word;
  while (!text.empty()) {
    const base::DecodedChar next = base::decode_char(text);
    const auto letter = static_cast<UChar32>(next.code);
    if (!u_isUAlphabetic(letter)) break;
    ++word.letters;
    word.small_letters += u_islower(letter) ? 1 : 0;
    word.is_foreign |= std::ranges::none_of(
        scripts, [&](UScriptCode script) { return uscript_hasScript(letter, script); });
    text.remove_prefix(next.length);
  }
  return word;
}

}  // namespace

bool has_mathematics(std::string_view source) {
  for (size_t at = 0; at < source.size(); ++at) {
    if (source[at] == '=') return true;
    if (source[at] == '\\' && ++at < source.size() && base::is_ascii_letter(source[at]))
      return true;
  }
  return false;
}

bool has_statement(std::string_view source) {
  if (source.contains('\\')) return false;
  for (size_t start = 0; start <= source.size();) {
    const size_t end = std::min(source.find('\n', start), source.size());
    std::string_view line = base::trim(source.substr(start, end - start));
    if (line.starts_with(';') || line.ends_with(';')) return true;
    start = end + 1;
  }
  return false;
}

bool is_formula(std::string_view source) {
  constexpr size_t least_letters = 3;
  if (has_code(source) || is_compared(source) || is_short_word(source)) return false;
  const bool is_sure = has_mathematics(source);
  const std::string bare = bare_part(source);
  if (!is_sure && has_options(' ' + bare)) return false;
  bool has_content = is_sure;
  for (std::string_view rest = bare; !rest.empty();) {
    const Word word = take_word(rest);
    if (word.letters == 0) {
      const base::DecodedChar next = base::decode_char(rest);
      has_content |= base::is_digit(next.code) || next.code >= 0x80;
      rest.remove_prefix(next.length);
      continue;
    }
    has_content = true;
    // Formulas have no blanks: two words would become one.
    std::string_view next = base::trim(rest);
    const bool has_blank = next.data() != rest.data();
    if (word.letters >= least_letters && has_blank && begins_with_letter_or_digit(next))
      return false;
    const bool is_function = rest.starts_with('(');
    if (!is_sure && !is_function && (word.small_letters >= least_letters || word.is_foreign))
      return false;
  }
  return has_content;
}

}  // namespace corvel
