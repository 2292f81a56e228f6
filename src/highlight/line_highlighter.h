// What a program and the module with the languages say to each other.
#pragma once
#include <cstdint>
#include <functional>
#include <string_view>

#include "highlight/token_style.h"

namespace highlight {

/// Colours one line after the other, and remembers what they leave open. Adds runs with offsets in
/// the text, where the line begins at `start`. False for a line that stays plain. May be called on
/// any thread, but not on two at once. Copies go on where the first one is.
using LineHighlighter = std::function<bool(std::string_view line, uint32_t start, StyleRuns& runs)>;

/// The module's only function. Its name ends with another number whenever anything in this header
/// or in token_style.h changes: an update may put a new module beside a program that still runs.
using ChooseGrammar = void(std::string_view name, std::string_view text, LineHighlighter& chosen);
inline constexpr char choose_grammar_name[] = "corvel_choose_grammar_1";

}  // namespace highlight
