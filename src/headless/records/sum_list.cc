/*
 * Reads SHA-256 sums out of a view that shrinks with each line taken, and judges their names
 * separately. A caller loops over parse_sum_line until it gives nothing, then asks
 * sum_list_has_bad_name, because the reader accepts names of any characters.
 */
#include "headless/records/sum_list.h"

#include <algorithm>
#include <unordered_set>

#include "base/ascii.h"

namespace headless {
namespace {

constexpr size_t digest_length = 64;

// The first space must stand at index 64, and 66 characters would leave an empty name, so a sum
// has at least 67.
std::optional<FileSum> read_line(std::string_view line) {
  // The digest, a space, a space or an asterisk, the name.
  if (line.size() <= digest_length + 2 || line.find(' ') != digest_length) return std::nullopt;
  char mark = line[digest_length + 1];
  if (mark != ' ' && mark != '*') return std::nullopt;
  std::string digest(line.substr(0, digest_length));
  for (char& c : digest) {
    if (c >= 'A' && c <= 'F') c = static_cast<char>(c - 'A' + 'a');
    if (!base::is_digit(c) && (c < 'a' || c > 'f')) return std::nullopt;
  }
  return FileSum{std::move(digest), std::string(line.substr(digest_length + 2))};
}

bool is_good_name(std::string_view name) {
  auto is_allowed = [](char c) {
    return base::is_ascii_letter_or_digit(c) || std::string_view("+-._").contains(c);
  };
  return name != "." && name != ".." && std::ranges::all_of(name, is_allowed);
}

}  // namespace

std::optional<FileSum> parse_sum_line(std::string_view& text) {
  while (!text.empty()) {
    size_t end = std::min(text.find('\n'), text.size());
    std::string_view line = text.substr(0, end);
    bool ended = end < text.size();
    text.remove_prefix(ended ? end + 1 : end);
    // A last line without a line feed keeps its '\r', which then counts as part of the name.
    if (ended && line.ends_with('\r')) line.remove_suffix(1);
    if (auto sum = read_line(line)) return sum;
  }
  return std::nullopt;
}

bool sum_list_has_bad_name(std::span<const FileSum> sums) {
  std::unordered_set<std::string_view> seen;
  return std::ranges::any_of(sums, [&](const FileSum& sum) {
    return !is_good_name(sum.name) || !seen.insert(sum.name).second;
  });
}

}  // namespace headless
