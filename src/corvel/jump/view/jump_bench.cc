// A letter that is typed into the list of many panes must cost less than the frame that shows it:
// a picture with the real fonts and the real renderer.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "corvel/jump/view/jump_panel.h"
#include "vantor/paper/paper_view.h"

namespace corvel {
namespace {

// Five panes share a tab and fifty a space. Each title and directory contains "module", so no pane
// drops out while that word is typed.
std::vector<JumpEntry> panes(int count) {
  std::vector<JumpEntry> entries;
  for (int i = 0; i < count; ++i) {
    entries.push_back({.server_label = "Локально",
                       .row = {.instance_uuid = "brain",
                               .pane_id = fmt::format("pane-{}", i),
                               .space_id = fmt::format("space-{}", i / 50),
                               .tab_id = fmt::format("tab-{}", i / 5),
                               .space_label = fmt::format("Проект {}", i / 50),
                               .tab_label = fmt::format("Вкладка {}", i / 5),
                               .title = fmt::format("make -C module{}", i),
                               .directory = fmt::format("/home/me/work/module{}", i)},
                       .connection = SlotId{1}});
  }
  return entries;
}

std::shared_ptr<JumpModel> list_of(int64_t count) {
  auto model =
      std::make_shared<JumpModel>(ActivePaneKey(), SlotId{1}, "brain", std::set<std::string>());
  model->set_entries(panes(static_cast<int>(count)), SlotId{1});
  return model;
}

// Measures the step from "mod" to "modu", which all panes match both before and after, so the list
// stays at its full length.
void type_a_letter(benchmark::State& state) {
  std::shared_ptr<JumpModel> list = list_of(state.range(0));
  for (auto _ : state) {
    // Puts the query back outside the measured time. Otherwise it would grow with each round to
    // "moduu" and further, and soon match nothing.
    state.PauseTiming();
    list->apply_query("mod");
    state.ResumeTiming();
    list->append_text("u");
  }
}
BENCHMARK(type_a_letter)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

/// Draws its list again whenever the pointer moves.
struct Finder {
  std::shared_ptr<JumpModel> model;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Finder>& cx) {
    auto moved = [](Finder&, const vantor::PointerMove&, vantor::Window&, auto& cx) {
      cx.notify();
    };
    return vantor::div()
        .size_full()
        .relative()
        .on_mouse_move(cx.listener(moved))
        .child(jump_panel({.model = model}, window));
  }
};

// Measures one pointer move over the panel, which `Finder` answers with `notify`. The list is
// built once, before the loop, and its query stays empty.
void draw_the_frame(benchmark::State& state) {
  auto paper = vantor::PaperView::create({}, [&](vantor::Window&, vantor::App& app) {
    return app.create_entity<Finder>(list_of(state.range(0)));
  });
  // x goes 1, 0, 1 and so on, so each move leads to another position than the one before.
  for (float x = 0; auto _ : state)
    (*paper)->input(vantor::PointerMove{.position = {x = 1 - x, 5}});
}
BENCHMARK(draw_the_frame)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
