// What a preview draws around the text of a row: the boxes of callouts, and cells side by side.
#pragma once
#include "corvel/controls/material.h"
#include "corvel/reader/row_form.h"
#include "vantor/elements/div.h"

namespace corvel {

vantor::Hsla callout_color(CalloutAccent accent, const Material& material);

/// Draws a box behind the text for each callout around it, the outermost one from `left` on.
/// `column` is how wide a character is.
void add_callout_boxes(vantor::Div& row, const RowForm& form, const Material& material, float left,
                       float column);
/// How far the boxes move the text to the right, in columns.
float callout_indent(const RowForm& form);

/// Sets a row as callouts have it, without the bar of a quote, and with "Warning" for "WARNING". It
/// keeps its length.
void set_in_callout(std::string& text, const RowForm& form);

}  // namespace corvel
