/*
 * Puts a hint's title, semibold and in the accent colour, and then its detail into a terminal
 * card. The material is read from the window at each call, so the card follows its current look.
 */
#include "corvel/file_drop/view/drop_card.h"

#include "base/control_chars.h"
#include "corvel/terminal_card/terminal_card.h"

namespace corvel {

using vantor::div;

vantor::AnyElement drop_card(const DropHint& hint, const CellMetrics& metrics,
                             vantor::Window& window) {
  const Material material = Material::of_window(window);
  return terminal_card(metrics, material)
      .child(div()
                 .font_weight(vantor::FontWeight::semibold)
                 .text_color(material.accent())
                 .child(base::sanitize_control_chars(hint.title)))
      .child(div().child(hint.detail));
}

}  // namespace corvel
