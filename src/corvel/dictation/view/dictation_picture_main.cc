// Shows the card of a dictation in a picture:
//
//   dictation_picture card.png [--light] [--contrast] [--scale 1.5] [--size 360x220] [PHASE] [TEXT]
//
// Phases: connecting, listening, finishing, pasting, lines, message.
#include <algorithm>
#include <array>
#include <iterator>

#include "corvel/controls/material.h"
#include "corvel/dictation/view/dictation_view.h"
#include "vantor/elements/div.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

struct Card {
  DictationPhase phase = DictationPhase::Listening;
  std::string text = "покажи что изменилось с прошлой недели";
  DictationView view = {};

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Card>&) {
    const CellMetrics metrics = cell_metrics(window, 14, 12, 36, {});
    return vantor::div()
        .size_full()
        .relative()
        .bg(Material::of_window(window).surface())
        .child(view.render({phase, text}, metrics, std::nullopt, window));
  }
};

/// In the order of `DictationPhase`.
constexpr std::string_view phases[] = {"connecting", "listening", "finishing",
                                       "pasting",    "lines",     "message"};

Card read_card(const std::vector<std::string>& texts) {
  Card card;
  if (!texts.empty()) {
    const auto* found = std::ranges::find(phases, texts[0]);
    if (found != std::end(phases)) card.phase = static_cast<DictationPhase>(found - phases);
  }
  if (texts.size() > 1) card.text = texts[1];
  return card;
}

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  return vantor::picture_program(
      count, arguments, {.size = {700, 120}},
      [](const std::vector<std::string>& texts, vantor::App& app) {
        return vantor::AnyView(app.create_entity<corvel::Card>(corvel::read_card(texts)));
      });
}
