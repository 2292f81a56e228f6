/*
 * Reads version texts into numbers and compares them. The dev suffix is cut off first, then three
 * numbers are taken from the front, and any misfit gives no version.
 */
#include "headless/release/version.h"

#include <algorithm>
#include <charconv>

#include "base/ascii.h"

namespace headless {

/// Digits alone, without zeros in front.
static std::optional<uint64_t> read_number(std::string_view text) {
  // A lone "0" passes but "01" doesn't, so a number has only one spelling.
  if (text.empty() || (text.size() > 1 && text.front() == '0')) return std::nullopt;
  if (!std::ranges::all_of(text, base::is_digit)) return std::nullopt;
  uint64_t number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  // With digits alone only overflow is left to fail, as 18446744073709551616 does.
  if (error != std::errc{}) return std::nullopt;
  return number;
}

std::optional<HeadlessVersion> parse_headless_version(std::string_view text) {
  constexpr size_t longest = 64;
  constexpr std::string_view dev_mark = "-dev.";
  if (text.size() > longest) return std::nullopt;

  HeadlessVersion version;
  if (size_t mark = text.find(dev_mark); mark != text.npos) {
    auto dev = read_number(text.substr(mark + dev_mark.size()));
    if (!dev) return std::nullopt;
    version.release = false;
    version.dev = *dev;
    text = text.substr(0, mark);
  }
  for (uint64_t* part : {&version.major, &version.minor, &version.patch}) {
    const size_t dot = text.find('.');
    if ((dot == text.npos) != (part == &version.patch)) return std::nullopt;
    auto number = read_number(text.substr(0, dot));
    if (!number) return std::nullopt;
    *part = *number;
    text.remove_prefix(dot == text.npos ? text.size() : dot + 1);
  }
  return version;
}

bool compare_headless_versions(std::string_view first, std::string_view second) {
  auto a = parse_headless_version(first);
  auto b = parse_headless_version(second);
  // Members compare in the order they are declared, and false sorts before true: 0.5.57 is newer
  // than 0.5.57-dev.3.
  return a && b && *a > *b;
}

}  // namespace headless
