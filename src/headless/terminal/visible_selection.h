// What a terminal's selection covers on the screen, word by word and line by line too.
#pragma once
#include <optional>

#include "brindle_terminal/term.h"

namespace headless {

/// The selection in rows of the view, cut where the view ends. None when nothing of it is shown.
std::optional<brindle_terminal::SelectionRange> visible_selection(
    const brindle_terminal::Term& term);

}  // namespace headless
