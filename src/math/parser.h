// Reads the source of a formula: what LaTeX has between its delimiters, as far as people and
// programs use it for mathematics. There are no environments, tables, colours or macros.
#pragma once
#include <optional>
#include <string_view>

#include "math/formula_tree.h"

namespace math {

/// Whether the text looks like a formula at all: much that stands between dollar signs in a
/// terminal is code. Also keeps out whatever would take long.
bool is_formula_source(std::string_view source);

/// None where the source breaks the rules: an argument or a delimiter is missing.
std::optional<Row> parse_formula(std::string_view source);

}  // namespace math
