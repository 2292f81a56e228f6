/*
 * Takes a printed file name apart into path, line and column. link_token_end measures the first
 * word of a text, path_location_in_token turns away words that can't be paths and peels off
 * quotes, and parse_path_location reads the numbers from the end. The paths handed out are views
 * into the caller's text, which has to outlive them.
 */
#include "corvel/screen/path_location.h"

#include <algorithm>
#include <charconv>

#include "base/ascii.h"
#include "base/control_chars.h"

namespace corvel {

namespace {

constexpr std::string_view blanks = " \t";
constexpr std::string_view quotes = "\"'`";

bool is_number(std::string_view text) {
  return !text.empty() && std::ranges::all_of(text, base::is_digit);
}

/// Counts from 1, and so does whoever says 0. None where the number is too large.
std::optional<uint64_t> place_number(std::string_view digits) {
  uint64_t value = 0;
  auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), value);
  if (error != std::errc{} || end != digits.data() + digits.size()) return std::nullopt;
  return std::max<uint64_t>(value, 1);
}

}  // namespace

size_t link_token_end(std::string_view text) {
  // npos is the largest size_t, so the smaller of the two is the end of the text where no blank is
  // found.
  const size_t end = std::min(text.find_first_of(blanks), text.size());
  const size_t quote = text.substr(0, end).find_first_of(quotes);
  if (quote == text.npos) return end;
  // name:"a file", but not don't.
  if (quote > 0 && !text.substr(0, quote).contains(':')) return end;
  const size_t closing = text.find(text[quote], quote + 1);
  if (closing == text.npos) return end;
  // What follows the closing quote still belongs to the word: 'a b',c d ends at the blank before
  // d, after 7 bytes.
  return std::min(text.find_first_of(blanks, closing), text.size());
}

std::optional<PathLocation> parse_path_location(std::string_view text) {
  if (size_t mark = text.rfind("#L"); mark != text.npos) {
    std::string_view digits = text.substr(mark + 2);
    // A bare sign is refused, while "#L+7" means the same as "#L7". Other text behind the mark, as
    // in "notes.txt#Lab", stays part of the path.
    if (digits == "+" || digits == "-") return std::nullopt;
    if (digits.starts_with('+')) digits.remove_prefix(1);
    if (is_number(digits)) {
      std::optional<uint64_t> line = place_number(digits);
      if (!line) return std::nullopt;
      return PathLocation{text.substr(0, mark), line, {}};
    }
  }
  const size_t last = text.rfind(':');
  if (last == text.npos || !is_number(text.substr(last + 1))) return PathLocation{text, {}, {}};
  std::optional<uint64_t> number = place_number(text.substr(last + 1));
  if (!number) return std::nullopt;
  std::string_view before = text.substr(0, last);
  const size_t first = before.rfind(':');
  // The last number is the line until another one is found before it. In "src/main.rs:12:5" the 5
  // thus becomes the column, but in "C:\dir\file.txt:9" the 9 stays the line.
  if (first == before.npos || !is_number(before.substr(first + 1)))
    return PathLocation{before, number, {}};
  std::optional<uint64_t> line = place_number(before.substr(first + 1));
  if (!line) return std::nullopt;
  return PathLocation{before.substr(0, first), line, number};
}

std::optional<PathLocation> path_location_in_token(std::string_view token) {
  if (token.contains("://") || base::has_control(token)) return std::nullopt;
  std::optional<PathLocation> location = parse_path_location(token);
  if (!location || location->path.empty()) return std::nullopt;
  std::string_view path = location->path;
  if (!quotes.contains(path[0])) return location;

  // A lone quote would match itself as its own closing quote, hence the check of the size.
  if (path.size() < 2 || path.back() != path[0]) return std::nullopt;
  path = path.substr(1, path.size() - 2);
  // With a line behind the quotes, as in "a.txt":3, the quoted text is taken as it is. Otherwise
  // the numbers may stand inside, as in 'my notes.txt:3'.
  if (location->line) {
    location->path = path;
  } else {
    location = parse_path_location(path);
  }
  return location && !location->path.empty() ? location : std::nullopt;
}

}  // namespace corvel
