// The styles of one row, out of those of a whole text.
#pragma once
#include "corvel/reader/row_table.h"
#include "corvel/reader/token_style.h"

namespace corvel {

/// Adds those that a row shows, with offsets from its start.
void add_runs_of_row(const StyleRuns& text, Range row, StyleRuns& runs);

}  // namespace corvel
