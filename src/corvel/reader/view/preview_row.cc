/*
 * Draws the callouts around a preview row and adapts the row's text to them. The boxes and
 * `callout_indent` use the same step, so the text moves as far as the boxes nest.
 */
#include "corvel/reader/view/preview_row.h"

#include "base/ascii.h"

namespace corvel {

/// How far each callout moves its text to the right. It makes the text narrower by more than that.
static constexpr float indent_columns = 1;

vantor::Hsla callout_color(CalloutAccent accent, const Material& material) {
  auto color = [&](uint32_t dark, uint32_t light) {
    // A solid material has one text colour in place of the shades given here.
    if (material.solid) return material.text();
    return vantor::color_from_rgb_hex(material.dark ? dark : light).to_hsla();
  };
  switch (accent) {
    case CalloutAccent::Warning: return material.amber();
    case CalloutAccent::Quote: return material.muted_text();
    case CalloutAccent::Problem: return material.error();
    case CalloutAccent::Success: return material.green();
    case CalloutAccent::Question: return color(0xE8D788, 0x695808);
    case CalloutAccent::Example: return material.violet();
    case CalloutAccent::Tip: return material.accent();
    case CalloutAccent::Note: break;
  }
  return color(0x98C4F2, 0x28588B);
}

float callout_indent(const RowForm& form) {
  return static_cast<float>(form.callouts.size()) * indent_columns;
}

// Each box starts one column further right than the one around it, and they share the right edge.
// On a solid material they have a border but no tint.
void add_callout_boxes(vantor::Div& row, const RowForm& form, const Material& material, float left,
                       float column) {
  for (CalloutAccent accent : form.callouts) {
    const vantor::Hsla color = callout_color(accent, material);
    vantor::Div& box = vantor::div().absolute().top(0).bottom(0).left(left).right(0);
    box.border_l(2).border_color(color);
    if (!material.solid) box.bg(color.scale_alpha(0.1f));
    row.child(box);
    left += indent_columns * column;
  }
}

void set_in_callout(std::string& text, const RowForm& form) {
  // The box has a line in place of the bar.
  constexpr std::string_view bar = "│", blank = "\u2002";
  // The blank replaces the bar byte for byte, three for three, so offsets into the row still fit.
  static_assert(bar.size() == blank.size());
  if (text.starts_with(bar)) text.replace(0, bar.size(), blank);
  if (!form.names_type) return;
  // "WARNING" is "Warning".
  text = base::to_ascii_lower(text);
  // In "│ WARNING" the bar takes three bytes and the blank one, so the name begins at byte 4. The
  // check for a letter keeps other bytes from being changed by the subtraction.
  constexpr size_t first = 4;
  if (text.size() > first && text[first] >= 'a' && text[first] <= 'z') text[first] -= 'a' - 'A';
}

}  // namespace corvel
