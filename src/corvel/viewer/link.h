// Where a link in a document leads: to the web, to another file of the same machine, or to a place
// in the document itself.
#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <variant>

#include "corvel/viewer/location.h"

namespace corvel {

struct WebLink {
  std::string url;
};
struct FileLink {
  /// Empty: the document itself.
  std::string path;
  /// What follows the "#".
  std::optional<std::string> fragment;
};
/// Nothing for a link that may not be followed.
using LinkTarget = std::variant<std::monostate, WebLink, FileLink>;

LinkTarget read_link(std::string_view text);

/// None where the text isn't encoded well, or has control characters.
std::optional<std::string> percent_decode_link(std::string_view text);

/// The file that a link in the one at `from` names.
ViewerLocation linked_file(const ViewerLocation& from, std::string_view path);

/// "L12"
std::optional<uint64_t> line_of_fragment(std::string_view fragment);

}  // namespace corvel
