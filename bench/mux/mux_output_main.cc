// How fast a pane's output gets from a brain's memory onto the client's terminal, beside
// what the terminal alone takes: mux_output
//
// The brain runs in a process of its own and keeps a terminal of its own up to date; the
// client gives credit for what it has drawn. A pseudo-terminal would be slower than either.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <thread>

#include "bench/mux/stand.h"
#include "bench/terminal_streams.h"

namespace {

using Clock = std::chrono::steady_clock;
constexpr size_t stream_size = 64 << 20;

template <class Work>
double megabytes_per_second(size_t bytes, Work work) {
  Clock::time_point start = Clock::now();
  work();
  std::chrono::duration<double> seconds = Clock::now() - start;
  return static_cast<double>(bytes) / 1e6 / seconds.count();
}

void feed_terminal(headless::Terminal& terminal, std::string_view output) {
  constexpr size_t chunk_size = 16 << 10;
  base::Instant now = Clock::now();
  while (!output.empty()) {
    terminal.lock()->feed_bytes(output.substr(0, chunk_size), now);
    output.remove_prefix(std::min(chunk_size, output.size()));
  }
}

}  // namespace

int main() {
  fmt::print("{:<12}{:>15}{:>15}{:>8}\n", "MB/s", "through brain", "terminal alone", "");
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    std::string stream =
        bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), stream_size);
    bench::Stand stand(bench::start_floods(stream));
    bench::Stand::Pane pane = stand.open_pane();
    auto terminal = headless::Terminal::create(80, 24).value();
    double through = 0;
    double alone = 0;
    // Taking turns, so that both meet the same machine.
    for (int run = 0; run < 7; ++run) {
      uint64_t end = pane.output() + stream.size();
      through = std::max(through, megabytes_per_second(stream.size(), [&] {
                           pane.type("x");
                           // As a window looks now and then.
                           while (pane.output() < end)
                             std::this_thread::sleep_for(std::chrono::milliseconds(1));
                         }));
      alone = std::max(
          alone, megabytes_per_second(stream.size(), [&] { feed_terminal(*terminal, stream); }));
    }
    fmt::print("{:<12}{:>15.0f}{:>15.0f}{:>7.0f}%\n", bench::terminal_stream_names[kind], through,
               alone, 100 * through / alone);
    std::fflush(stdout);
  }
}
