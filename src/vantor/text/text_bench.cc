// What a frame pays for text that the last one showed, too: a look-up a line.
// `allocations` must be 0.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "testing/allocations.h"
#include "vantor/platform/fake/fake_text_system.h"
#include "vantor/text/window_text_system.h"

namespace vantor {
namespace {

// There are no fallbacks here, so a font that the fake system doesn't find ends the benchmark.
WindowTextSystem new_text_system() {
  return WindowTextSystem(
      std::make_shared<TextSystem>(std::make_shared<FakeTextSystem>(), std::vector<Font>{}));
}

// `frame` has to ask for the same lines each time, or the count includes the shaping of new ones.
template <class Frame>
void measure(benchmark::State& state, WindowTextSystem& text_system, int lines, Frame frame) {
  auto next = [&] {
    frame();
    text_system.finish_frame();
  };
  // The first frames shape the lines and let the buffers grow; they run before the count starts.
  for (int i = 0; i < 3; ++i) next();
  size_t before = testing::allocations();
  for (auto _ : state) next();
  // Divided by the iterations, which makes it the allocations of one frame.
  state.counters["allocations"] = benchmark::Counter(
      static_cast<double>(testing::allocations() - before), benchmark::Counter::kAvgIterations);
  // Counts lines instead of frames, so that the speeds of both benchmarks can be compared.
  state.SetItemsProcessed(state.iterations() * lines);
}

/// Rows of a terminal: 120 columns in ten colours.
void terminal_rows(benchmark::State& state) {
  constexpr int rows = 50;
  WindowTextSystem text_system = new_text_system();
  std::vector<std::string> texts;
  // Each row repeats a letter of its own; equal rows would share a single cached line.
  for (int row = 0; row < rows; ++row) texts.emplace_back(120, static_cast<char>('A' + row));
  std::vector<TextRun> runs;
  // Ten runs of 12 bytes cover the 120 columns. Their hues differ, so none are joined, but the
  // font is the same and is looked up once a row.
  for (int i = 0; i < 10; ++i)
    runs.push_back(
        {.len = 12, .font = {.family = "Fake Mono"}, .color = Hsla(0.1f * i, 1, 0.5f, 1)});
  measure(state, text_system, rows, [&] {
    for (const std::string& text : texts)
      benchmark::DoNotOptimize(text_system.shape_line(text, 13, runs, 7.8f));
  });
}
BENCHMARK(terminal_rows);

/// Texts of an interface, wrapped.
void wrapped_texts(benchmark::State& state) {
  constexpr int count = 120;
  WindowTextSystem text_system = new_text_system();
  std::vector<std::string> texts;
  for (int i = 0; i < count; ++i)
    texts.push_back(fmt::format("{} servers answered, and the others will be asked again", i));
  // Lives outside the frame, so its memory is used again.
  std::vector<WrappedLine> lines;
  measure(state, text_system, count, [&] {
    for (const std::string& text : texts) {
      TextRun run{.len = text.size()};
      text_system.shape_text(text, 13, {&run, 1}, 200, {}, lines);
      benchmark::DoNotOptimize(lines);
    }
  });
}
BENCHMARK(wrapped_texts);

}  // namespace
}  // namespace vantor
