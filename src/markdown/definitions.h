// What a text defines in one place to be named in others: targets of links, and footnotes.
#pragma once
#include <string>
#include <string_view>
#include <unordered_map>
#include <unordered_set>

namespace markdown {

/// Two labels are the same whatever their case and the blanks between their words.
std::string normalize_label(std::string_view label);

struct Definitions {
  /// By the normalised label.
  std::unordered_map<std::string, std::string> targets;
  /// By the label as written.
  std::unordered_set<std::string> footnotes;

  /// Null for one that nobody defined.
  const std::string* target(std::string_view label) const;

  /// Reads "[label]: target 'title'" from the start of a paragraph, and tells how much that takes,
  /// with the line feed behind it; 0 where there is no such line. The first target of a label
  /// counts.
  size_t read_target(std::string_view paragraph);
};

}  // namespace markdown
