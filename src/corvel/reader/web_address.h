// Finds web addresses in running text, without the signs that end the sentence.
#pragma once
#include <optional>
#include <string_view>

#include "corvel/reader/row_table.h"

namespace corvel {

/// The next address from a place on.
std::optional<Range> find_web_address(std::string_view text, size_t from);

}  // namespace corvel
