// Shows the list to find a pane in a picture:
//
//   jump_picture jump.png [--light] [--contrast] [--scale 1.5] [QUERY]
#include <fmt/format.h>

#include "corvel/jump/view/jump_panel.h"
#include "vantor/paper/picture_program.h"

namespace corvel {
namespace {

// A view with ten made-up panes, so that the panel can be drawn without any server.
struct Finder {
  // The active pane is p2, with the same slot and instance that the entries below are given.
  std::shared_ptr<JumpModel> model = std::make_shared<JumpModel>(
      ActivePaneKey{1, {"local", "brain", "p2"}}, SlotId{1}, "brain", std::set<std::string>{"p5"});

  explicit Finder(const std::string& query) {
    std::vector<JumpEntry> entries;
    const char* titles[] = {"vim main.cc",
                            "make test",
                            "htop",
                            "bash",
                            "journalctl -f",
                            "psql",
                            "ssh build.test",
                            "less README.md",
                            "очень длинное название панели, которое никуда не помещается целиком",
                            "python3"};
    // The bound has to match the number of titles. Two neighbours share a tab label, so p4 and p5
    // are both in "Вкладка 2" though their spaces differ.
    for (int i = 0; i < 10; ++i) {
      entries.push_back({"Локально",
                         {.instance_uuid = "brain",
                          .pane_id = fmt::format("p{}", i),
                          .space_label = i < 5 ? "Проект" : "Сервер",
                          .tab_label = fmt::format("Вкладка {}", i / 2),
                          .title = titles[i],
                          .directory = fmt::format("/home/me/work/module{}", i)},
                         SlotId{1}});
    }
    model->set_entries(std::move(entries), SlotId{1});
    model->append_text(query);
  }
  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Finder>&) {
    // The panel is placed absolutely, so it needs this full-size parent to cover. Clicks have no
    // callbacks here; p3 is drawn as paused, and the footer ends with "2 сервера недоступны".
    return vantor::div().size_full().relative().child(
        jump_panel({.model = model,
                    .unavailable_servers = 2,
                    .is_paused = [](const JumpEntry& entry) { return entry.row.pane_id == "p3"; }},
                   window));
  }
};

}  // namespace
}  // namespace corvel

// At 700 by 500 the panel has its full width of 600 and room for 8 rows, fewer than the ten panes.
int main(int count, char** arguments) {
  return vantor::picture_program(
      count, arguments, {.size = {700, 500}},
      [](const std::vector<std::string>& texts, vantor::App& app) {
        // Takes the first text as the query and ignores further ones; without one the query is
        // empty.
        return vantor::AnyView(app.create_entity<corvel::Finder>(texts.empty() ? "" : texts[0]));
      });
}
