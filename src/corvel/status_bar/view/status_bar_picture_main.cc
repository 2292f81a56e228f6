// Shows the status bar in a picture, in several widths and states:
//
//   status_bar_picture status_bar.png [--light] [--contrast] [--scale 1.5]
#include <fmt/format.h>

#include <vector>

#include "corvel/controls/controls.h"
#include "corvel/status_bar/view/status_bar_view.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

// States for the picture. Nearly all are copies of an earlier one with a few changes, so the order
// counts: what is set in `busy` before `narrow` is copied shows in both, while `nothing` starts
// from the defaults.
std::vector<StatusFacts> states() {
  StatusFacts plain{.source_caption = "local",
                    .session = "Проект",
                    .title = "Сборка",
                    .subtitle = "vim main.cc",
                    .directory = "/home/me/project/src",
                    .width = 1000};
  StatusFacts busy = plain;
  busy.needs_you = 3;
  busy.new_needs_you = 1;
  busy.paused_tabs = 2;
  busy.scrollback = 6;
  // Anything but 14 brings up the zoom chip; 15 reads as 107 %.
  busy.font_size = 15;
  busy.grid_cols = 120;
  busy.grid_rows = 40;
  busy.tone = headless::Tone::Black;
  StatusFacts narrow = busy;
  narrow.width = 360;
  StatusFacts paused = plain;
  paused.tab_paused = true;
  paused.is_local = false;
  paused.source_caption = "build.example.org";
  paused.tone = headless::Tone::White;
  paused.agent = AgentActivity{.text = "Запускает тесты и чинит то, что не прошло"};
  StatusFacts told = plain;
  told.notice = "Вкладка на паузе";
  // Without a session from_facts stops behind the glass reason, so this state shows that text with
  // hardly anything beside it.
  StatusFacts nothing{
      .source_caption = "local", .glass_reason = "Без стекла: высокая контрастность", .width = 700};
  return {plain, busy, narrow, paused, told, nothing};
}

// Makes one bar for each state and stacks them. The facts are handed over once, here in the
// constructor, since nothing changes them later.
struct Bars {
  std::vector<std::pair<float, vantor::Entity<StatusBar>>> bars;

  explicit Bars(vantor::App& app) {
    for (const StatusFacts& facts : states()) {
      auto bar = app.create_entity<StatusBar>([](auto, auto&, auto&) {});
      // show() keeps a copy, so the facts may go when the loop ends.
      bar.update(app, [&](StatusBar& bar, auto&) { bar.show(facts); });
      bars.emplace_back(facts.width, bar);
    }
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Bars>&) {
    auto& column = page(Material::of_window(window));
    for (auto& [width, bar] : bars)
      column.child(vantor::div().w(width - 24).h(36).flex_none().child(bar));
    return column;
  }
};

}  // namespace
}  // namespace corvel

int main(int count, char** arguments) {
  // Six bars of 36 take 216 of the height of 280.
  return vantor::picture_program(count, arguments, {.size = {1020, 280}},
                                 [](const std::vector<std::string>&, vantor::App& app) {
                                   return vantor::AnyView(app.create_entity<corvel::Bars>(app));
                                 });
}
