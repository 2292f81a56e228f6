// Shows the card that tells of a drop in a picture:
//
//   drop_picture drop.png [--light] [--contrast] [--scale 1.5] [TITLE DETAIL]
#include "corvel/controls/material.h"
#include "corvel/file_drop/view/drop_card.h"
#include "vantor/elements/div.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

struct Card {
  DropHint hint;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Card>&) {
    CellMetrics metrics = cell_metrics(window, 14, 12, 36, {});
    return vantor::div()
        .size_full()
        .relative()
        .bg(Material::of_window(window).surface())
        .child(drop_card(hint, metrics, window));
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  return vantor::picture_program(
      count, arguments, {.size = {700, 120}},
      [](const std::vector<std::string>& texts, vantor::App& app) {
        corvel::DropHint hint{"Файлов: 2  ·  Локально  ·  Space: Проект", "/home/me/проект"};
        if (texts.size() == 2) hint = {texts[0], texts[1]};
        return vantor::AnyView(app.create_entity<corvel::Card>(std::move(hint)));
      });
}
