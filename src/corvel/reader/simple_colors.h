// Colours for code whose language nobody knows: strings, numbers, comments and the words that most
// languages share, found in one row by itself.
#pragma once
#include <string_view>

#include "corvel/reader/token_style.h"

namespace corvel {

/// Adds what was found, with offsets from the start of the row.
void style_code_row(std::string_view row, StyleRuns& runs);
/// The same for the source of a Markdown text.
void style_markdown_row(std::string_view row, StyleRuns& runs);

}  // namespace corvel
