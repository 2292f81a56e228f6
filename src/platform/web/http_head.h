// The head of an HTTP message: its first line and the fields below it.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace platform {

/// Names and values, in their order.
struct HttpFields : std::vector<std::pair<std::string, std::string>> {
  using vector::vector;
  /// The values of all fields with this name, whatever the case of its letters.
  std::vector<std::string_view> all(std::string_view name) const;
  /// The value of the only field with this name; none where there is no or more than one.
  std::optional<std::string_view> only(std::string_view name) const;
  /// Does a field with this name list the word? "Connection: keep-alive, Upgrade" does.
  bool lists(std::string_view name, std::string_view word) const;
};

struct HttpHead {
  std::string first_line;
  HttpFields fields;
};

/// The text ends with the empty line.
std::string write_http_head(const HttpHead& head);
/// Reads a head without its empty line.
std::optional<HttpHead> read_http_head(std::string_view text);

}  // namespace platform
