// Bytes to grid through a pane, alone and while a view copies the screen 60 times a
// second; and what such a copy costs. Nothing may be allocated on the way:
// build/release/bin/headless_terminal_bench
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <thread>

#include "bench/terminal_streams.h"
#include "headless/terminal/export_screen.h"
#include "headless/terminal/glass_pane.h"
#include "testing/allocations.h"

namespace headless {
namespace {

using std::chrono::steady_clock;

// One pass over 16 MiB is 256 frames of 64 KiB.
constexpr size_t stream_size = 16 << 20;
constexpr size_t frame_size = 64 << 10;

std::shared_ptr<GlassPane> make_pane() {
  // The waker claims to have woken somebody, so WakeSignal::fire doesn't note the view as having
  // looked.
  auto wake = std::make_shared<WakeSignal>([] { return true; });
  auto pane = std::make_shared<GlassPane>(PaneIdentity{.pane_id = "p1"}, 80, 24, wake);
  pane->start_publishing();
  return pane;
}

// The benchmark's argument is both an index into the names and the value of the enum, so the two
// must keep the same order.
std::string stream_of(benchmark::State& state) {
  state.SetLabel(std::string(bench::terminal_stream_names[state.range(0)]));
  return bench::make_terminal_stream(static_cast<bench::TerminalStream>(state.range(0)),
                                     stream_size);
}

template <class Feed>
void feed_all(benchmark::State& state, std::string_view stream, size_t chunk, Feed feed) {
  // The last chunk may be shorter: substr cuts it by itself, but remove_prefix must not be given
  // more than is left, hence the min.
  auto feed_once = [&] {
    for (std::string_view rest = stream; !rest.empty();) {
      feed(rest.substr(0, chunk));
      rest.remove_prefix(std::min(chunk, rest.size()));
    }
  };
  feed_once();  // fills the history
  // Counted only after the first pass, so that what the warm-up allocates stays out. The counter
  // then shows allocations per pass over the whole stream, not per chunk.
  const size_t before = testing::allocations();
  for (auto _ : state) feed_once();
  state.counters["allocations"] = static_cast<double>(testing::allocations() - before) /
                                  static_cast<double>(state.iterations());
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * stream.size()));
}

/// Feeds a pane as the sink threads of a connection do.
void feed_pane(benchmark::State& state, std::string_view stream, GlassPane& pane) {
  // The offset runs on through the warm-up and all passes. The same bytes come again and again,
  // but to the pane they are one continuous output.
  uint64_t offset = 0;
  feed_all(state, stream, frame_size, [&](std::string_view bytes) {
    pane.apply_output(mux_proto::Output{.offset = offset, .bytes = bytes});
    offset += bytes.size();
  });
}

/// The measure: the shadow reader, the parser and the grid, and nothing around them.
void core_alone(benchmark::State& state) {
  const std::string stream = stream_of(state);
  TerminalEvents events;
  TerminalCore core(80, 24, Terminal::glass_history, events);
  // One moment serves for all chunks, so that reading the clock isn't measured.
  const base::Instant now = steady_clock::now();
  feed_all(state, stream, 16 << 10, [&](std::string_view bytes) { core.feed(bytes, now); });
}

void pane(benchmark::State& state) {
  const std::string stream = stream_of(state);
  // The temporary pointer lives until the end of this statement, and so keeps the pane alive for
  // the whole run.
  feed_pane(state, stream, *make_pane());
}

/// The longest wait for the terminal and the whole time of a copy are in microseconds.
void pane_with_view(benchmark::State& state) {
  const std::string stream = stream_of(state);
  auto pane = make_pane();
  // Only this flag is shared while both threads run. The durations and the count are written by
  // the view alone and read after the join, so they need no lock.
  std::atomic<bool> done = false;
  steady_clock::duration longest_wait{};
  steady_clock::duration copying{};
  int copies = 0;
  std::thread view([&] {
    ScreenContent content;
    auto next = steady_clock::now();
    while (!done) {
      // The wake-up times are a fixed 16,667 microseconds apart, a 60th of a second. A slow copy
      // shortens the next sleep instead of shifting all later frames.
      std::this_thread::sleep_until(next += std::chrono::microseconds(16'667));
      pane->note_seen();
      auto start = steady_clock::now();
      {
        // Has a scope of its own, so that the terminal is released before the copy's time is
        // taken. That time therefore includes the wait, the export and the unlocking.
        Terminal::Lock terminal = pane->terminal().lock();
        longest_wait = std::max(longest_wait, steady_clock::now() - start);
        export_screen(*terminal, content);
      }
      copying += steady_clock::now() - start;
      ++copies;
    }
  });
  feed_pane(state, stream, *pane);
  // The flag must be set before the join, or the view would never end. If it is asleep it still
  // makes one more copy, which counts too.
  done = true;
  view.join();
  auto microseconds = [](auto duration) {
    return std::chrono::duration<double, std::micro>(duration).count();
  };
  state.counters["longest_wait"] = microseconds(longest_wait);
  // A run may end before the first copy; the max then avoids a division by zero.
  state.counters["copy"] = microseconds(copying) / std::max(copies, 1);
}

// DenseRange includes its upper end, hence the size minus one.
BENCHMARK(core_alone)->DenseRange(0, bench::terminal_stream_names.size() - 1)->UseRealTime();
BENCHMARK(pane)->DenseRange(0, bench::terminal_stream_names.size() - 1)->UseRealTime();
BENCHMARK(pane_with_view)->DenseRange(0, bench::terminal_stream_names.size() - 1)->UseRealTime();

/// A screen of 200 by 60 whose every cell has changed, or none.
void export_changed_screen(benchmark::State& state) {
  const bool colored = state.range(0) != 0;
  auto terminal = Terminal::create(200, 60).value();
  std::string screens[2];
  // The two screens are shifted by one against each other, so each cell differs: cell 0 is 'a' in
  // one and 'b' in the other, cell 25 is 'z' and 'a'. Each begins by moving the cursor home, to
  // overwrite the other screen.
  for (int i = 0; i < 2; ++i) {
    screens[i] = "\x1b[H";
    for (int cell = 0; cell < 200 * 60; ++cell) {
      if (colored) screens[i] += fmt::format("\x1b[38;5;{}m", (cell + i) % 256);
      screens[i] += static_cast<char>('a' + (cell + i) % 26);
    }
  }
  ScreenContent content;
  int round = 0;
  for (auto _ : state) {
    state.PauseTiming();
    // The index alternates 1, 0, 1, so a screen never follows itself. Feeding happens while the
    // clock is paused; only the export is measured.
    terminal->lock()->feed_bytes(screens[++round % 2], {});
    state.ResumeTiming();
    benchmark::DoNotOptimize(export_screen(*terminal->lock(), content));
  }
}
BENCHMARK(export_changed_screen)->ArgName("colored")->Arg(0)->Arg(1);

// Nothing is fed between the rounds, so from the second on the content already shows the screen.
// This is the price of finding that out.
void export_unchanged_screen(benchmark::State& state) {
  auto terminal = Terminal::create(200, 60).value();
  ScreenContent content;
  for (auto _ : state) benchmark::DoNotOptimize(export_screen(*terminal->lock(), content));
}
BENCHMARK(export_unchanged_screen);

}  // namespace
}  // namespace headless
