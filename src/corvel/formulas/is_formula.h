// Tells formulas from the text, code and commands that have the same delimiters around them:
// "\(x + y\)" from "\( -name a \)" and "between \( and \)". In doubt it's none: a formula can be
// read as it was typed, but a command without its signs is another one.
#pragma once
#include <string_view>

namespace corvel {

/// `source` is what stands between the delimiters.
bool is_formula(std::string_view source);
/// It has a command like "\frac", or "=", which is rare in text.
bool has_mathematics(std::string_view source);
/// One of its lines begins or ends with ";", and it has no command: it's a part of a program.
bool has_statement(std::string_view source);

}  // namespace corvel
