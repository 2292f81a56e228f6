// Finds what can be opened in the text of a screen: links, hyperlinks, and words that may name
// files.
#pragma once
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "corvel/screen/cell_metrics.h"
#include "corvel/screen/logical_line.h"
#include "corvel/screen/path_word.h"
#include "corvel/screen/screen_item.h"

namespace corvel {

struct FoundItem {
  std::span<const CellSpan> spans;
  /// The path in a word that may name a file; empty for a link.
  std::string_view path;
};
enum class FindPaths { No, Yes };
/// Appends the items of a line: first links, then paths.
void find_items(const LogicalLine& line, FindPaths paths, std::vector<FoundItem>& items);

/// What a click on a cell opens.
std::optional<ScreenItem> find_screen_item(const headless::ScreenContent& content,
                                           ScreenCellPlace cell);

}  // namespace corvel
