// A frame of a terminal with 200 columns and 60 rows, from the change of the terminal to
// the finished scene: everything but the GPU's part.
//
// `allocations` counts those of a frame: it must be 0.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "corvel/formulas/view/testing/terminal_page.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "testing/allocations.h"
#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/window/open_window.h"

namespace corvel {
namespace {

constexpr int columns = 200;
constexpr int rows = 60;

class Shown {
 public:
  explicit Shown(TerminalFace face) {
    app_->text_system = std::make_shared<vantor::TextSystem>(
        std::make_shared<vantor::DirectWriteTextSystem>(), vantor::fallback_fonts());
    auto fonts = platform::text::embedded_fonts();
    (void)app_->text_system->add_fonts({fonts.begin(), fonts.end()});
    vantor::WindowOptions options{.bounds = vantor::WindowBounds{.bounds = {{}, {1800, 1250}}}};
    window_ = open_window(*app_, options, [&](vantor::Window&, vantor::App& app) {
                return app.create_entity<TerminalPage>(
                    TerminalPage::Options{.columns = columns, .rows = rows, .face = face});
              }).value();
  }

  /// The program prints, and the window shows it.
  void frame(std::string_view output) {
    (void)window_.update(*app_, [&](TerminalPage& page, vantor::Window&, auto& cx) {
      page.feed(output);
      cx.notify();
    });
    platform_->windows.back()->request_frame({.must_present = true});
  }
  /// Back into the history for more than 0.
  void scroll(int lines) {
    (void)window_.update(*app_, [&](TerminalPage& page, vantor::Window&, auto& cx) {
      page.terminal->lock()->term().scroll_display(lines);
      cx.notify();
    });
    platform_->windows.back()->request_frame({.must_present = true});
  }
  /// The program prints, and the window asks whether that is to be drawn.
  void look_after(std::string_view output) {
    (void)window_.update(*app_, [&](TerminalPage& page, vantor::Window&, auto&) {
      const headless::Terminal::Lock terminal = page.terminal->lock();
      terminal->feed_bytes(output, {});
      const bool changed = page.view->sync(*terminal);
      benchmark::DoNotOptimize(page.formulas->read(*terminal, changed));
    });
  }
  void finish_background_work() { platform_->fake_dispatcher->run(); }

  /// Calls `work` with the view and the window, as code does that paints it.
  template <class F>
  void with_view(F work) {
    (void)window_.update(*app_, [&](TerminalPage& page, vantor::Window& window, auto&) {
      work(*page.view, window);
    });
  }

 private:
  std::shared_ptr<vantor::FakePlatform> platform_ = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app_ = vantor::App::create(platform_);
  vantor::WindowHandle<TerminalPage> window_;
};

/// Shows the outputs in turn.
void measure(benchmark::State& state, const std::string& start, const std::string& first,
             const std::string& second, TerminalFace face = {.face = Face::Hack}) {
  Shown shown(face);
  shown.frame(start);
  for (int i = 0; i < 40; ++i) {
    shown.frame(i % 2 ? second : first);
    shown.finish_background_work();
  }
  size_t before = testing::allocations();
  for (int i = 0; auto _ : state) shown.frame(i++ % 2 ? second : first);
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) /
                                  static_cast<double>(state.iterations());
}

/// A screen full of text: words of 7 characters, each in a colour of its own.
std::string page(int number, std::string_view letters) {
  std::string text = "\x1b[H";
  for (int row = 0; row < rows; ++row) {
    if (row > 0) text += "\r\n";
    for (int word = 0; word < columns / 8; ++word) {
      text += fmt::format("\x1b[{}m", 31 + (row + word + number) % 6);
      for (int i = 0; i < 7; ++i)
        text += letters[(row * 7 + word * 3 + i + number) % letters.size()];
      text += ' ';
    }
  }
  return text + "\x1b[m";
}

constexpr std::string_view ascii = "abcdefghijklmnopqrstuvwxyz0123456789_-=>!&|:/";

void cursor_moved(benchmark::State& state) {
  measure(state, page(0, ascii), "\x1b[5;10H", "\x1b[7;20H");
}
BENCHMARK(cursor_moved)->Unit(benchmark::kMicrosecond);

void one_row_changed(benchmark::State& state) {
  measure(state, page(0, ascii), "\x1b[5;10Hmake: nothing to be done",
          "\x1b[5;10Hmake: building all that");
}
BENCHMARK(one_row_changed)->Unit(benchmark::kMicrosecond);

void all_rows_changed(benchmark::State& state) {
  measure(state, "", page(0, ascii), page(1, ascii));
}
BENCHMARK(all_rows_changed)->Unit(benchmark::kMicrosecond);

void all_rows_changed_with_ligatures(benchmark::State& state) {
  measure(state, "", page(0, ascii), page(1, ascii), {.face = Face::FiraCode, .ligatures = true});
}
BENCHMARK(all_rows_changed_with_ligatures)->Unit(benchmark::kMicrosecond);

// ---- Formulas ----

/// A program that prints nothing else.
std::string page_of_formulas(int number) {
  std::string text = "\x1b[?25l\x1b[H";
  for (int row = 0; row < rows; ++row)
    text += fmt::format("{}\\(x_{{{}}}^2\\) is one and \\(\\sqrt{{{}}}\\) another",
                        row > 0 ? "\r\n" : "", row + number, row);
  return text;
}

void all_formulas_changed(benchmark::State& state) {
  measure(state, "", page_of_formulas(0), page_of_formulas(1));
}
BENCHMARK(all_formulas_changed)->Unit(benchmark::kMicrosecond);

/// At a prompt with a dollar sign, below what other commands have printed.
void typed_at_a_prompt(benchmark::State& state) {
  std::string lines;
  for (int i = 0; i < 200; ++i) {
    if (i % 12 == 0) lines += "me@host:~$ ls -l\r\n";
    lines += fmt::format("-rw-r--r-- 1 me me {:6} Jan  2 01:19 \x1b[34msome_file_{}.txt\x1b[m\r\n",
                         i, i);
  }
  measure(state, lines + "me@host:~$ ", "a", "\b");
}
BENCHMARK(typed_at_a_prompt)->Unit(benchmark::kMicrosecond);

/// The terminal's history is as long as it gets.
void formulas_scroll_by(benchmark::State& state) {
  measure(state, std::string(headless::Terminal::glass_history + rows, '\n'),
          "with \\(x\\) and \\(y\\)\r\n", "then \\(x\\)\r\n");
}
BENCHMARK(formulas_scroll_by)->Unit(benchmark::kMicrosecond);

/// Somebody reads back, a line further with each notch.
void wheel_turned(benchmark::State& state) {
  Shown shown({.face = Face::Hack});
  std::string lines;
  for (int i = 0; i < headless::Terminal::glass_history; ++i)
    lines += fmt::format("line {} with \\(x_{{{}}}\\) and \\(y\\)\r\n", i, i % 100);
  shown.frame(lines);
  auto turn = [&](int i) { shown.scroll(i / 200 % 2 ? -1 : 1); };
  for (int i = 0; i < 400; ++i) {
    turn(i);
    shown.finish_background_work();
  }
  size_t before = testing::allocations();
  for (int i = 0; auto _ : state) turn(i++);
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) /
                                  static_cast<double>(state.iterations());
}
BENCHMARK(wheel_turned)->Unit(benchmark::kMicrosecond);

/// Somebody reads so many lines back while a program prints below. Each time it's only found out
/// whether there is anything to draw.
void printed_below_the_view(benchmark::State& state) {
  Shown shown({.face = Face::Hack});
  const std::string line = "with \\(x\\) and \\(y\\)\r\n";
  std::string lines;
  for (int i = 0; i < 500; ++i) lines += line;
  shown.frame(lines);
  shown.scroll(static_cast<int>(state.range(0)));
  shown.finish_background_work();
  for (auto _ : state) shown.look_after(state.range(1) ? line : "\rword");
}
BENCHMARK(printed_below_the_view)
    ->ArgNames({"back", "scrolls"})
    ->Args({10, 0})
    ->Args({200, 0})
    ->Args({200, 1})
    ->Unit(benchmark::kMicrosecond);

// ---- Links ----

/// What no screen has more of than this one: links without end.
std::string page_of_addresses() {
  std::string text = "\x1b[H";
  for (int row = 0; row < rows; ++row) {
    if (row > 0) text += "\r\n";
    std::string line;
    for (int i = 0; line.size() < columns; ++i)
      line += fmt::format("https://www.example.org/{}/issues?page={} ", row, i);
    text += line.substr(0, columns - 1);
  }
  return text;
}

void find_links(benchmark::State& state, const std::string& screen) {
  Shown shown({.face = Face::Hack});
  shown.frame(screen);
  shown.with_view([&](ScreenViewState& view, vantor::Window&) {
    for (auto _ : state) {
      view.links.apply_damage({}, rows);
      benchmark::DoNotOptimize(view.links.underlined(view.content).data());
    }
    state.counters["ranges"] = static_cast<double>(view.links.underlined(view.content).size());
  });
}
BENCHMARK_CAPTURE(find_links, text, page(0, ascii))->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(find_links, addresses, page_of_addresses())->Unit(benchmark::kMicrosecond);

/// The yardstick for the links: they take at most as long.
void shape_rows(benchmark::State& state, const std::string& screen) {
  Shown shown({.face = Face::Hack});
  shown.frame(screen);
  shown.with_view([&](ScreenViewState& view, vantor::Window& window) {
    for (auto _ : state) {
      view.rows.apply_damage({}, rows);
      for (size_t row = 0; row < rows; ++row)
        view.rows.built(row, view.content.rows[row], window.text_system);
    }
  });
}
BENCHMARK_CAPTURE(shape_rows, addresses, page_of_addresses())->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
