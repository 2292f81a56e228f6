/*
 * Walks along a line and hands out the words whose form fits a file path. next_word cuts out a
 * word and strips the punctuation around it; next drops those that is_path turns down or that
 * reach past the end of the settled text. The cursor holds a view, so the line has to outlive it.
 * At the end of the line it returns none, and keeps doing so when called again.
 */
#include "corvel/screen/path_word.h"

#include <algorithm>
#include <array>

#include "base/ascii.h"
#include "base/trim.h"
#include "corvel/files/remote_path.h"

namespace corvel {

namespace {

constexpr std::string_view word_ends = " \t";

/// "mailto" of "mailto:x"; empty where nothing of that form begins the text.
std::string_view scheme_like_prefix(std::string_view text) {
  size_t colon = text.find(':');
  if (colon == text.npos || colon == 0 || !base::is_ascii_letter(text[0])) return {};
  std::string_view prefix = text.substr(0, colon);
  bool fits = std::ranges::all_of(prefix, [](char c) {
    return base::is_ascii_letter_or_digit(c) || c == '+' || c == '-' || c == '.';
  });
  return fits ? prefix : std::string_view();
}

bool is_known_scheme(std::string_view name) {
  constexpr auto schemes = std::to_array<std::string_view>(
      {"ws", "ssh", "ftp", "tel", "sms", "wss", "http", "data", "file", "sftp", "blob", "https",
       "about", "mailto", "vbscript", "javascript"});
  return std::ranges::any_of(schemes, [&](std::string_view scheme) {
    // Capitals are lowered in the word alone, so entries of the list have to be in lower case.
    return std::ranges::equal(scheme, name, {}, {}, base::ascii_lower);
  });
}

/// "host:file" and "tel:110" are no files; "main.rs:12" and "C:\x" are.
bool could_be_address(std::string_view word, const PathLocation& location) {
  word = trim_link_start(base::trim(word));
  std::string_view prefix = scheme_like_prefix(word);
  if (prefix.empty() || (prefix.size() == 1 && is_drive_path(word))) return false;
  // In "main.rs:12" the prefix is the whole path and a line follows, so it passes. "tel:110" has
  // the same form and is caught by the list, and "host:file" has no line, so its path is longer
  // than the prefix.
  return prefix != location.path || !location.line || is_known_scheme(prefix);
}

bool is_path(std::string_view word, const PathLocation& location) {
  std::string_view path = location.path;
  if (base::trim(path).empty() || has_invisible_char(word)) return false;
  if (path.starts_with("//") || path.starts_with("\\\\")) return false;
  size_t after_drive = is_drive_path(path) ? 2 : 0;
  return !path.substr(after_drive).contains(':') && !could_be_address(word, location) &&
         is_openable_path_token(path);
}

}  // namespace

PathWordCursor::PathWordCursor(std::string_view line, bool is_cut)
    : line_(line), end_(line.size()) {
  if (!is_cut) return;
  size_t last_blank = line.find_last_of(word_ends);
  // In "a.txt b.txt" this is 5, where a.txt ends, so b.txt at 11 is left out. Without a blank it
  // is 0, and no word ends that early.
  end_ = last_blank == line.npos ? 0 : last_blank;
}

std::optional<PathWord> PathWordCursor::next_word() {
  for (;;) {
    next_ = line_.find_first_not_of(word_ends, next_);
    // This may stop at a blank, as in "( [". The token is then empty, and the next round skips the
    // blank, so the loop still moves on.
    if (next_ != line_.npos) next_ = line_.find_first_not_of("([{,<;", next_);
    if (next_ == line_.npos) return std::nullopt;
    const size_t start = next_;
    std::string_view token = line_.substr(start, link_token_end(line_.substr(start)));
    // Steps over the whole token before its tail is cut, so that the punctuation isn't read again
    // as a word. A token of nothing but punctuation becomes empty, since npos + 1 is 0.
    next_ += token.size();
    token = token.substr(0, token.find_last_not_of(")]},.:;>") + 1);
    if (auto location = path_location_in_token(token))
      return PathWord{{start, start + token.size()}, *location};
  }
}

std::optional<PathWord> PathWordCursor::next() {
  while (auto word = next_word()) {
    std::string_view text = line_.substr(word->range.start, word->range.end - word->range.start);
    if (word->range.end <= end_ && is_path(text, word->location)) return word;
  }
  return std::nullopt;
}

}  // namespace corvel
