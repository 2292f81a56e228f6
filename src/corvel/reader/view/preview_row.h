// What a preview draws around the text of a row: the boxes of callouts, and cells side by side.
#pragma once
#include "corvel/controls/material.h"
#include "corvel/reader/row_form.h"
#include "vantor/elements/div.h"

namespace corvel {

vantor::Hsla callout_color(CalloutAccent accent, const Material& material);

/// Behind the text, which begins `left` from the edge, `column` wide signs at a time.
void add_callout_boxes(vantor::Div& row, const RowForm& form, const Material& material, float left,
                       float column);
/// How far the boxes move the text to the right, in columns.
float callout_indent(const RowForm& form);

/// Changes what is drawn of a row, but not its length.
void set_in_callout(std::string& text, const RowForm& form);

}  // namespace corvel
