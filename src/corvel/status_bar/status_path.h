// Where the user is: the connection, the space, the tab and the pane's title.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "corvel/status_bar/status_chip.h"
#include "corvel/status_bar/status_facts.h"

namespace corvel {

struct PathSegment {
  std::string text;
  /// Stands before the text.
  std::string_view separator;
  StatusSpanStyle kind = StatusSpanStyle::Plain;
  friend bool operator==(const PathSegment&, const PathSegment&) = default;
};

struct StatusPath {
  std::vector<PathSegment> segments;
  /// The first one is the name that the user gave to the connection.
  bool named = false;
};

StatusPath status_path_segments(const StatusFacts& facts);

}  // namespace corvel
