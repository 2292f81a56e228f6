/*
 * Turns the head of an HTTP message into text and back, and looks up its fields. The reader takes
 * the first line as it is and splits each later one at its first colon; the writer joins them
 * again and adds the empty line, which the reader must not be given. The lookups all go through
 * HttpFields::all, and the views they hand out last only as long as the fields stay unchanged.
 */
#include "platform/web/http_head.h"

#include <algorithm>

#include "base/ascii.h"

namespace platform {
namespace {

bool is_same_name(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, {}, base::ascii_lower, base::ascii_lower);
}

/// The text without the spaces and tabs at its ends.
std::string_view strip(std::string_view text) {
  size_t begin = std::min(text.find_first_not_of(" \t"), text.size());
  // Blank text works by wrapping: nothing is found, so npos + 1 is 0 and the count becomes huge,
  // but begin is already at the end and the result is empty. For " a " it is substr(1, 1).
  return text.substr(begin, text.find_last_not_of(" \t") + 1 - begin);
}

}  // namespace

std::vector<std::string_view> HttpFields::all(std::string_view name) const {
  std::vector<std::string_view> values;
  for (const auto& [field, value] : *this) {
    if (is_same_name(field, name)) values.push_back(value);
  }
  return values;
}

std::optional<std::string_view> HttpFields::only(std::string_view name) const {
  std::vector<std::string_view> values = all(name);
  return values.size() == 1 ? std::optional(values.front()) : std::nullopt;
}

bool HttpFields::lists(std::string_view name, std::string_view word) const {
  for (std::string_view rest : all(name)) {
    while (!rest.empty()) {
      size_t end = std::min(rest.find(','), rest.size());
      if (is_same_name(strip(rest.substr(0, end)), word)) return true;
      // Steps over the comma, if there is one. In "a, b" the first turn drops two characters, the
      // second all that is left.
      rest.remove_prefix(std::min(end + 1, rest.size()));
    }
  }
  return false;
}

std::string write_http_head(const HttpHead& head) {
  // The 4 is the line break behind the first line and the one of the empty line; for a field it is
  // ": " and its line break.
  size_t size = head.first_line.size() + 4;
  for (const auto& [name, value] : head.fields) size += name.size() + value.size() + 4;
  std::string text;
  text.reserve(size);  // what moved would leave a password behind
  text.append(head.first_line).append("\r\n");
  for (const auto& [name, value] : head.fields)
    text.append(name).append(": ").append(value).append("\r\n");
  text.append("\r\n");
  return text;
}

std::optional<HttpHead> read_http_head(std::string_view text) {
  std::optional<HttpHead> head;
  while (!text.empty()) {
    size_t end = std::min(text.find("\r\n"), text.size());
    std::string_view line = text.substr(0, end);
    text.remove_prefix(std::min(end + 2, text.size()));
    if (!head) {
      head.emplace().first_line = line;
      continue;
    }
    size_t colon = line.find(':');
    // One line without a name spoils the whole head.
    if (colon == line.npos || colon == 0) return std::nullopt;
    head->fields.emplace_back(line.substr(0, colon), strip(line.substr(colon + 1)));
  }
  return head;
}

}  // namespace platform
