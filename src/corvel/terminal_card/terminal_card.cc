/*
 * Builds a card that lies over the window at an absolute place. The metrics are divided by their
 * scale, which gives the logical pixels of the layout. Width and place both come from the same
 * room between the sides, so they agree with each other.
 */
#include "corvel/terminal_card/terminal_card.h"

#include <algorithm>

namespace corvel {

namespace {

constexpr float margin = 8;

/// The room between the sides of the window, which stay free.
struct Room {
  float side = 0;
  float width = 0;
};

// At width 1600, base_inset 20 and scale 2 the side is 10 and the room 780. A window narrower than
// two sides gets a room of 0, never a negative one.
Room room_of(const CellMetrics& metrics) {
  const float window = static_cast<float>(metrics.width) / metrics.scale;
  const float side = std::min(static_cast<float>(metrics.base_inset) / metrics.scale, window);
  return {side, std::max(window - 2 * side, 0.0f)};
}

}  // namespace

float terminal_card_width(const CellMetrics& metrics) {
  constexpr float widest = 540;
  // A room of 780 leaves 764, cut to 540; a tiny one still gives 1.
  return std::clamp(room_of(metrics).width - 2 * margin, 1.0f, widest);
}

vantor::Div& terminal_card(const CellMetrics& metrics, const Material& material, CardEdge edge) {
  static const vantor::BoxShadows shadow = {
      {.color = {0, 0, 0, 0.1f}, .offset = {0, 4}, .blur_radius = 6, .spread_radius = -1},
      {.color = {0, 0, 0, 0.1f}, .offset = {0, 2}, .blur_radius = 4, .spread_radius = -2}};
  const Room room = room_of(metrics);
  const float width = terminal_card_width(metrics);
  // Capped first, so that the subtraction below cannot wrap around.
  const uint32_t top = std::min(metrics.top_inset, metrics.height);
  // A window may be lower than what it keeps free.
  const uint32_t below = std::min(metrics.bottom_inset, metrics.height - top);
  vantor::Div& card = vantor::div()
                          .absolute()
                          .left(room.side + (room.width - width) / 2)
                          .w(width)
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
                          .line_height(17);
  // Only one edge is set, which leaves the height to the content.
  return edge == CardEdge::Top ? card.top(static_cast<float>(top) / metrics.scale + margin)
                               : card.bottom(static_cast<float>(below) / metrics.scale + margin);
}

}  // namespace corvel
