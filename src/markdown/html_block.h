// Lines of HTML that stand for themselves within a text.
#pragma once
#include <optional>
#include <string_view>

namespace markdown {

/// What ends the block that a line begins; empty where a blank line does. Nothing where the line
/// begins none.
std::optional<std::string_view> html_block_end(std::string_view line, bool is_in_paragraph);
/// Whether a line is the last one of a block with such an end.
bool ends_html_block(std::string_view line, std::string_view end);

}  // namespace markdown
