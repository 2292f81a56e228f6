/*
 * Brings link labels to one form and finds their targets by it. `read_target` takes a definition
 * from the front of a paragraph and files the target under the normalised label; `target`
 * normalises the label it is asked for in the same way, so both sides meet. A failed read yields 0
 * and leaves `targets` as it was.
 */
#include "markdown/definitions.h"

#include <algorithm>

#include "base/unicode/letter_case.h"
#include "markdown/entities.h"
#include "markdown/scan.h"

namespace markdown {

std::string normalize_label(std::string_view label) {
  std::string plain;
  bool is_ascii = true;
  // A run of blanks within becomes one space, and one at either end vanishes: " foo  Bar " gives
  // "FOO BAR".
  for (size_t at = skip_blanks_and_feeds(label, 0); at < label.size(); ++at) {
    char c = label[at];
    if (is_blank_or_feed(c)) {
      at = skip_blanks_and_feeds(label, at);
      if (at == label.size()) break;
      plain += ' ';
      c = label[at];
    }
    is_ascii &= static_cast<unsigned char>(c) < 0x80;
    plain += c >= 'a' && c <= 'z' ? static_cast<char>(c & ~0x20) : c;
  }
  // Some letters have an equal only in the other case.
  return is_ascii ? plain : base::to_upper(base::to_lower(plain));
}

const std::string* Definitions::target(std::string_view label) const {
  if (targets.empty()) return nullptr;
  auto found = targets.find(normalize_label(label));
  return found == targets.end() ? nullptr : &found->second;
}

/// The place behind the next line feed, if only blanks stand before it.
static std::optional<size_t> scan_line_end(std::string_view text, size_t at) {
  at = skip_blanks(text, at);
  if (at == text.size()) return at;
  return text[at] == '\n' ? std::optional(at + 1) : std::nullopt;
}

size_t Definitions::read_target(std::string_view text) {
  std::optional<size_t> label = scan_label(text, 0);
  if (!label || *label >= text.size() || text[*label] != ':') return 0;
  const size_t start = skip_blanks_and_feeds(text, *label + 1);
  std::optional<Destination> target = scan_destination(text, start);
  if (!target || target->end == start) return 0;

  std::optional<size_t> end = scan_line_end(text, target->end);
  const size_t next = skip_blanks_and_feeds(text, target->end);
  // Blanks must part a title from its target. If text follows a title on the next line, `end`
  // stays behind the target's own line, and the title is left to the paragraph.
  if (next > target->end) {
    // What looks like a title on the next line may be text.
    if (std::optional<size_t> title = scan_title(text, next)) {
      if (std::optional<size_t> title_end = scan_line_end(text, *title)) end = title_end;
    }
  }
  if (!end) return 0;
  // `*label` is behind the closing bracket: for "[ab]:" it is 4, so the label is two characters
  // from 1 on.
  targets.try_emplace(normalize_label(text.substr(1, *label - 2)), unescape(target->text));
  return *end;
}

}  // namespace markdown
