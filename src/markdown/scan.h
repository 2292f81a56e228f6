// The small pieces that links and HTML tags are written with. Each function looks at one place of
// a text, and tells where the piece ends that begins there; nothing where there is none.
#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

namespace markdown {

constexpr bool is_blank(char c) {
  return c == ' ' || c == '\t';
}
constexpr bool is_blank_or_feed(char c) {
  return is_blank(c) || c == '\n';
}
/// The first place from `at` on that holds something else.
size_t skip_blanks(std::string_view text, size_t at);
/// The same, passing over line feeds, too.
size_t skip_blanks_and_feeds(std::string_view text, size_t at);

/// "[label]". Without the brackets, it is the text between.
std::optional<size_t> scan_label(std::string_view text, size_t at);

struct Destination {
  size_t end = 0;
  /// As written.
  std::string_view text;
};
/// "<a b>" or "a(b)"; also nothing at all.
std::optional<Destination> scan_destination(std::string_view text, size_t at);
/// "\"title\"", "'title'" or "(title)".
std::optional<size_t> scan_title(std::string_view text, size_t at);

/// "<a href='b'>" or "</a>".
std::optional<size_t> scan_tag(std::string_view text, size_t at);

}  // namespace markdown
