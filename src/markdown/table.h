// The lines that tables are written with: "| a | b |".
#pragma once
#include <optional>
#include <string_view>
#include <vector>

#include "markdown/parse.h"

namespace markdown {

/// How a line like "|:--|--:|" aligns the columns; nothing for any other line.
std::optional<std::vector<Align>> read_alignments(std::string_view line);

/// The cells of a row, without the blanks around them. "\|" is none of their borders.
std::vector<std::string_view> split_row(std::string_view line);

}  // namespace markdown
