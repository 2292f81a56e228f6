// Where links in a Markdown text lead, and the names by which its headings are found.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "markdown/parse.h"

namespace corvel {

/// "[[page#place]]" leads to "page.md#place".
std::string normalize_link_target(markdown::LinkType type, std::string_view destination);

/// "Two  words!" is "two-words".
std::string heading_slug(std::string_view text);

/// Places by their slugs. Of several with the same one, the second gets "-1", the next "-2".
class AnchorMap {
 public:
  void insert_unique(std::string_view text, size_t offset);
  std::optional<size_t> find(std::string_view text) const;

 private:
  struct Anchor {
    uint32_t offset = 0;
    /// The next one of this name gets this number.
    uint32_t uses = 1;
  };
  std::unordered_map<std::string, Anchor> anchors_;
};

}  // namespace corvel
