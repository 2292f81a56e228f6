#include "corvel/file_drop/view/drop_card.h"

#include <algorithm>

#include "base/control_chars.h"
#include "corvel/controls/material.h"
#include "vantor/elements/div.h"

namespace corvel {

using vantor::div;

CardPlace card_over_terminal(const CellMetrics& metrics) {
  constexpr float widest = 540, margin = 8;
  const float window_width = static_cast<float>(metrics.width) / metrics.scale;
  const float side = std::min(static_cast<float>(metrics.base_inset) / metrics.scale, window_width);
  const float room = std::max(window_width - 2 * side, 0.0f);
  const float width = std::clamp(room - 2 * margin, 1.0f, widest);
  const float top = static_cast<float>(std::min(metrics.top_inset, metrics.height)) / metrics.scale;
  return {side + (room - width) / 2, top + margin, width};
}

vantor::AnyElement drop_card(const DropHint& hint, const CellMetrics& metrics,
                             vantor::Window& window) {
  const Material material = Material::of_window(window);
  const CardPlace place = card_over_terminal(metrics);
  static const vantor::BoxShadows shadow = {
      {.color = {0, 0, 0, 0.1f}, .offset = {0, 4}, .blur_radius = 6, .spread_radius = -1},
      {.color = {0, 0, 0, 0.1f}, .offset = {0, 2}, .blur_radius = 4, .spread_radius = -2}};
  return div()
      .absolute()
      .left(place.left)
      .top(place.top)
      .w(place.width)
      .column()
      .px(11)
      .py(8)
      .gap(4)
      .rounded(9)
      .shadow(shadow)
      .border()
      .border_color(material.accent())
      .bg(material.card())
      .text_color(material.text())
      .font_family(".SystemUIFont")
      .text_size(13)
      .line_height(17)
      .child(div()
                 .font_weight(vantor::FontWeight::semibold)
                 .text_color(material.accent())
                 .child(base::sanitize_control_chars(hint.title)))
      .child(div().child(hint.detail));
}

}  // namespace corvel
