// The palette with a small and a large session. A frame, and with it opening the palette, may cost
// twice as much with a hundred times as many panes; a letter that is typed must cost less than the
// frame that shows it.
#include <benchmark/benchmark.h>

#include "corvel/palette/testing/sample_session.h"
#include "corvel/palette/view/palette_view.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

constexpr SlotId here{1};
constexpr SlotId there{2};

// The view that is measured. It has no palette until `Client::open` sets one, and is an empty box
// until then.
struct Shown {
  std::shared_ptr<Palette> palette;
  PaletteViewMemory memory;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Shown>& cx) {
    if (!palette) return vantor::div();
    return palette_view({.palette = palette,
                         .memory = memory,
                         .insets = {12, 12, 36},
                         .on_action = [](auto&&...) {}},
                        window, cx.app());
  }
};

// A window of fixed size with the view in it. `open` includes a drawn frame, `with_palette`
// doesn't, so each benchmark decides whether drawing is part of its time.
struct Client {
  Client() { shown.system->resize({940, 600}); }
  void open(const std::shared_ptr<const ProjectedSession>& session) {
    shown.update([&](Shown& self, auto& cx) {
      // A new palette and an empty memory each time, so that no opening profits from the one
      // before it.
      self.palette = std::make_shared<Palette>();
      self.palette->set_source({here});
      self.palette->show_servers({{.slot = here, .target = "local", .session = session}},
                                 {here, PaneKey{"local", "brain", "p1"}});
      self.memory = {};
      cx.notify();
    });
    shown.draw();
  }
  // Marks the view as changed, but leaves it to the caller to draw it.
  template <class F>
  void with_palette(F f) {
    shown.update([&](Shown& self, auto& cx) {
      f(*self.palette);
      cx.notify();
    });
  }

  vantor::ShownView<Shown> shown;
};

void open_the_palette(benchmark::State& state) {
  Client client;
  // Made once, outside the loop: building the session is not part of opening the palette.
  auto session = large_session(static_cast<int>(state.range(0)));
  for (auto _ : state) client.open(session);
}
// 5'000 is a hundred times 50, the factor for which the frame may cost twice as much.
BENCHMARK(open_the_palette)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

void frame_with_all_expanded(benchmark::State& state) {
  Client client;
  client.open(large_session(static_cast<int>(state.range(0))));
  // Expanding happens once, before the loop, so the time is that of frames alone. The action is
  // used unchecked: the button must have one here.
  client.with_palette([](Palette& palette) { palette.act(*palette.action_of(Button::ExpandAll)); });
  for (auto _ : state) {
    // Changes nothing, but notifies, so that the view counts as changed and the next line has a
    // frame to draw.
    client.with_palette([](Palette&) {});
    client.shown.draw();
  }
}
BENCHMARK(frame_with_all_expanded)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

void frame_with_two_servers(benchmark::State& state) {
  Client client;
  auto session = large_session(static_cast<int>(state.range(0)));
  client.open(session);
  client.with_palette([&](Palette& palette) {
    // Both servers share one session and differ in slot and label, so there are twice as many
    // panes as in the benchmark with one server.
    palette.show_servers({{.slot = here, .label = "A", .target = "local", .session = session},
                          {.slot = there, .label = "B", .target = "local", .session = session}},
                         {here, PaneKey{"local", "brain", "p1"}});
  });
  for (auto _ : state) {
    client.with_palette([](Palette&) {});
    client.shown.draw();
  }
}
BENCHMARK(frame_with_two_servers)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

/// Without its frame.
void type_a_letter(benchmark::State& state) {
  Client client;
  client.open(large_session(static_cast<int>(state.range(0))));
  // The filter is "modu" before each measured letter and "modul" after it. The letter is deleted
  // while the clock stands still, so every pass starts from the same text.
  client.with_palette([](Palette& palette) { palette.type("modu"); });
  for (auto _ : state) {
    client.with_palette([](Palette& palette) { palette.type("l"); });
    state.PauseTiming();
    client.with_palette([](Palette& palette) { palette.delete_char(); });
    state.ResumeTiming();
  }
}
BENCHMARK(type_a_letter)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

void type_the_first_letter(benchmark::State& state) {
  auto session = large_session(static_cast<int>(state.range(0)));
  for (auto _ : state) {
    // A first letter needs an empty filter, so each pass opens a palette of its own, with the
    // clock stopped for it.
    state.PauseTiming();
    Client client;
    client.open(session);
    state.ResumeTiming();
    client.with_palette([](Palette& palette) { palette.type("m"); });
  }
}
BENCHMARK(type_the_first_letter)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
