// Frames of the main window with a terminal in it, from the program's output to the finished
// scene: everything but the GPU's part. The frame around it and the status bar are part of each.
//
// `allocations` counts those of a frame.
#include <benchmark/benchmark.h>

#include "corvel/servers/pool_file.h"
#include "corvel/terminal_view/testing/desk.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "testing/allocations.h"
#include "vantor/desktop/text/direct_write_text_system.h"

namespace corvel {
namespace {

/// The client's window at its first start, with the fonts that a user has.
class ClientWindow {
 public:
  explicit ClientWindow(RememberedTerminal remembered) {
    app_->text_system = std::make_shared<vantor::TextSystem>(
        std::make_shared<vantor::DirectWriteTextSystem>(), vantor::fallback_fonts());
    auto fonts = platform::text::embedded_fonts();
    (void)app_->text_system->add_fonts({fonts.begin(), fonts.end()});
    (void)add_to_pool(folder_.path(), {headless::LocalMux{}, ""});
    vantor::WindowOptions options{.bounds = vantor::WindowBounds{.bounds = {{0, 0}, {940, 600}}}};
    adjust_main_window_options(options, *app_);
    (void)open_window(*app_, options, [&](vantor::Window& window, vantor::App& app) {
      return app.create_entity<Corvel>(
          window, Corvel::Start{.config_dir = folder_.path(), .remembered = std::move(remembered)});
    });
  }
  /// Lets everything arrive, and draws.
  void frame() {
    platform_->fake_dispatcher->run();
    platform_->windows[0]->request_frame({.must_present = true});
  }
  int frames() const { return platform_->windows[0]->frames_drawn; }

 private:
  testing::TempFolder folder_;
  std::shared_ptr<vantor::FakePlatform> platform_ = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app_ = vantor::App::create(platform_);
};

void measure(benchmark::State& state, std::string_view first, std::string_view second) {
  Worker worker;
  ClientWindow window({worker.binding(), worker.start()});
  worker.attach();
  window.frame();
  Pane pane(worker, "p1", "");
  pane.open();
  for (int i = 0; i < Pane::rows; ++i)
    pane.print("drwxr-xr-x 2 user user 4096 Jan  1 12:00 src\r\n");

  auto frame = [&](std::string_view output) {
    pane.print(output);
    window.frame();
  };
  for (int i = 0; i < 40; ++i) frame(i % 2 ? second : first);
  const int frames = window.frames();
  const size_t before = testing::allocations();
  for (int i = 0; auto _ : state) frame(i++ % 2 ? second : first);
  const auto count = static_cast<double>(state.iterations());
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) / count;
  state.counters["frames"] = (window.frames() - frames) / count;
}

void a_letter_is_echoed(benchmark::State& state) {
  measure(state, "\x1b[5;10Ha", "\x1b[5;10Hb");
}
BENCHMARK(a_letter_is_echoed)->Unit(benchmark::kMicrosecond);

void a_screen_is_printed(benchmark::State& state) {
  std::string pages[2];
  for (int page = 0; page < 2; ++page) {
    pages[page] = "\x1b[H";
    for (int row = 0; row + 1 < Pane::rows; ++row)
      pages[page] +=
          std::string(Pane::columns - 1, static_cast<char>('a' + (row + page) % 26)) + "\r\n";
  }
  measure(state, pages[0], pages[1]);
}
BENCHMARK(a_screen_is_printed)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
