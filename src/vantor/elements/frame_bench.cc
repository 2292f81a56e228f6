// A frame like that of a real window: 1,500 elements, 120 lines of styled text, and a
// list of 300 rows of which 40 are on screen. Drawn anew, and drawn after one row has
// changed while the rest stands in cached views. `allocations` counts those of a steady
// frame: it must be 0.
#include <benchmark/benchmark.h>

#include "testing/allocations.h"
#include "vantor/elements/div.h"
#include "vantor/elements/fake/shown_view.h"
#include "vantor/elements/uniform_list.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/window/cached_view.h"
#include "vantor/window/open_window.h"

namespace vantor {
namespace {

const Hsla page = color_from_rgb_hex(0x1E1E22);
const Hsla lit = color_from_rgb_hex(0x2A2A30);
const Hsla ink = color_from_rgb_hex(0xE0E0E6);
const Hsla accent = color_from_rgb_hex(0x4C8DFF);

/// A row of the list: an icon, a name, a state, and two buttons that come with the pointer.
struct Row {
  size_t number;
  SharedText name;
  int changes = 0;

  AnyElement render(Window&, EntityContext<Row>& cx) {
    // One listener serves the row and both of its buttons. `changes` isn't drawn, so a click
    // leaves the row's content as it was but still asks for this view to be drawn again.
    auto press = cx.listener([](Row& self, const ClickEvent&, Window&, auto& cx) {
      ++self.changes;
      cx.notify();
    });
    return div()
        .id(number)
        .row()
        .size_full()
        .gap(6)
        .px(8)
        .align_items(AlignItems::Center)
        .hover(style().bg(lit))
        .on_click(press)
        .child(div().size(12).rounded(3).bg(accent))
        .child(div().flex_1().truncate().child(name))
        .child(div().text_color(accent).child("running"))
        .child(div()
                   .row()
                   .gap(4)
                   .child(div().id("stop").size(14).on_click(press))
                   .child(div().id("more").size(14).on_click(press)));
  }
};

/// Lines of code, each of several colours.
struct Code {
  std::vector<SharedText> lines;

  AnyElement render(Window&, EntityContext<Code>&) {
    Div& column = div().column().size_full().p(8).text_size(13).line_height(16);
    for (const SharedText& line : lines) {
      // The shortest line has 48 characters, so the last range, up to 30, lies within each of
      // them. The first two cover `static` and `const`.
      column.child(div().nowrap().child(text(line)
                                            .highlight(0, 6, {.color = accent})
                                            .highlight(7, 12, {.font_weight = FontWeight::bold})
                                            .highlight(20, 30, {.color = ink})));
    }
    return column;
  }
};

/// Labelled fields and buttons.
struct Panel {
  int rows;

  AnyElement render(Window&, EntityContext<Panel>& cx) {
    Div& column = div().column().gap(4).p(10);
    for (int i = 0; i < rows; ++i) {
      // Four divs a row make 441 with the column for the 110 rows that `Root` asks for. The `go`
      // id repeats in each row, whose own id is its number.
      column.child(
          div()
              .id(i)
              .row()
              .gap(8)
              .align_items(AlignItems::Center)
              .child(div().w(90).text_color(accent).child("Server"))
              .child(div().flex_1().border().border_color(lit).rounded(4).px(6).child("127.0.0.1"))
              .child(div().id("go").px(8).bg(accent).rounded(4).child("Connect").on_click(
                  cx.listener([](Panel&, const ClickEvent&, Window&, auto&) {}))));
    }
    return column;
  }
};

// Holds the entities between frames, so a frame only builds elements from them. Both styles are
// made once and shared, which keeps a frame from allocating them again.
struct Root {
  bool is_cached;
  std::vector<Entity<Row>> rows;
  Entity<Code> code;
  Entity<Panel> panel;
  // A row's height of 20 matches the line height of the list, and a window height of 800 divided
  // by 20 gives the 40 rows on screen.
  std::shared_ptr<const StyleRefinement> line =
      std::make_shared<const StyleRefinement>(style().w(part(1)).h(20));
  std::shared_ptr<const StyleRefinement> share =
      std::make_shared<const StyleRefinement>(style().flex_1());

  Root(EntityContext<Root>& cx, bool is_cached)
      : is_cached(is_cached),
        code(cx.app().create_entity<Code>()),
        panel(cx.app().create_entity<Panel>(110)) {
    for (size_t i = 0; i < 300; ++i)
      rows.push_back(cx.app().create_entity<Row>(i, SharedText(fmt::format("session {}", i))));
    // `Code` is created empty, so its lines are filled in here, once, before the first frame.
    code.update(cx, [](Code& self) {
      for (int i = 0; i < 120; ++i)
        self.lines.push_back(
            fmt::format("static const int value_{} = compute(argument, {});", i, i));
    });
  }

  // Without the cache the style goes unused, and the view is laid out by what its own `render`
  // says.
  AnyView view(const AnyView& view, const std::shared_ptr<const StyleRefinement>& style) const {
    return is_cached ? cached(view, style) : view;
  }

  AnyElement render(Window&, EntityContext<Root>& cx) {
    // The list calls back with the rows it wants, and only these become views.
    return div()
        .row()
        .size_full()
        .bg(page)
        .text_color(ink)
        .child(uniform_list("sessions", rows.size(),
                            cx.listener([](Root& self, const ListRows& rows, Window&, auto&) {
                              for (size_t row : rows)
                                rows.add(self.view(self.rows[row], self.line));
                            }))
                   .w(260)
                   .line_height(20))
        .child(view(code, share))
        .child(view(panel, share));
  }
};

// Like `ShownView`, but with a larger window and a typed handle, through which `one_row_changed`
// reaches into `Root`.
struct Shown {
  std::shared_ptr<FakePlatform> platform = std::make_shared<FakePlatform>();
  std::shared_ptr<App> app = App::create(platform);
  WindowHandle<Root> window;

  explicit Shown(bool is_cached) {
    WindowOptions options{.bounds = WindowBounds{.bounds = {{0, 0}, {1400, 800}}}};
    window = open_window(*app, options, [&](Window&, App& app) {
               return app.create_entity<Root>(is_cached);
             }).value();
  }
  void draw() { platform->windows.back()->request_frame({.must_present = true}); }
};

// `change` must leave something to draw, or the loop would time frames without work. The four
// rounds before the count let whatever grows in the first frames settle, so that steady frames are
// counted.
void measure(benchmark::State& state, Shown& shown, auto&& change) {
  for (int i = 0; i < 4; ++i) {
    change();
    shown.draw();
  }
  size_t before = testing::allocations();
  for (auto _ : state) {
    change();
    shown.draw();
  }
  // An average over the iterations: 5 allocations in 1,000 frames show as 0.005, so even a rare
  // one keeps it from being 0. Those made by `change` are included.
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) /
                                  static_cast<double>(state.iterations());
}

void everything_changed(benchmark::State& state) {
  Shown shown(false);
  // Nothing is wrapped in a cached view here, and `refresh` is asked of the window as a whole, not
  // of one view.
  measure(state, shown, [&] {
    (void)shown.app->update_window(shown.window.id, [](Window& window, App&) { window.refresh(); });
  });
}
BENCHMARK(everything_changed)->Unit(benchmark::kMicrosecond);

void one_row_changed(benchmark::State& state) {
  Shown shown(true);
  // Row 5 is among the 40 at the top and so on screen. Its handle is fetched before measuring, and
  // only this entity is notified.
  Entity<Row> row =
      shown.window.update(*shown.app, [](Root& self, Window&, auto&) { return self.rows[5]; })
          .value();
  measure(state, shown,
          [&] { row.update(*shown.app, [](Row&, EntityContext<Row>& cx) { cx.notify(); }); });
}
BENCHMARK(one_row_changed)->Unit(benchmark::kMicrosecond);

/// A single paragraph, of which a few lines are on screen. Twice as long, it may cost twice as
/// much, but not four times.
struct Paragraph {
  SharedText words;
  explicit Paragraph(size_t length) {
    // Grows by eleven characters at a time, so 20,000 becomes 20,009. It is built once, outside
    // the timed frames.
    std::string text;
    while (text.size() < length) text += "some words ";
    words = SharedText(text);
  }
  AnyElement render(Window&, EntityContext<Paragraph>&) {
    return div().size_full().text_align(TextAlign::Right).child(words);
  }
};

void long_paragraph(benchmark::State& state) {
  ShownView<Paragraph> shown(static_cast<size_t>(state.range(0)));
  for (auto _ : state) {
    shown.with_window([](Window& window, App&) { window.refresh(); });
    shown.draw();
  }
}
// Ten times the length: if the cost grows in step, the second time is about ten times the first;
// if it grows by the square, a hundred times.
BENCHMARK(long_paragraph)->Arg(20'000)->Arg(200'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace vantor
