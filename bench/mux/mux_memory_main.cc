// Whether brain or client grow while a pane writes and writes: mux_memory [MINUTES]
#include <fmt/format.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "bench/measuring.h"
#include "bench/mux/stand.h"
#include "bench/terminal_streams.h"

int main(int argc, char** argv) {
  using Clock = std::chrono::steady_clock;
  // Text that isn't a number gives 0, which prints the row for minute 0 and ends.
  int minutes = argc > 1 ? std::atoi(argv[1]) : 10;
  std::string everything;
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    everything += bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), 4 << 20);
  }
  // Has to be taken before the string is moved into the stand in the next statement.
  const uint64_t size = everything.size();
  bench::Stand stand(bench::start_floods(std::move(everything)));
  bench::Stand::Pane pane = stand.open_pane();

  fmt::print("{:>7}{:>12}{:>12}{:>12}\n", "minute", "written GB", "brain MB", "client MB");
  Clock::time_point start = Clock::now();
  for (int minute = 0; minute <= minutes; ++minute) {
    // Minute 0 doesn't enter this loop, so the first row shows both processes before any flood. A
    // flood that has begun is always awaited, so a row can come a little late.
    while (Clock::now() < start + std::chrono::minutes(minute)) {
      // One key brings the whole stream once, so the end is known before it is typed.
      uint64_t end = pane.output() + size;
      pane.type("x");
      pane.await_output(end);
      // Leaves the machine to others for half of the time.
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    fmt::print("{:>7}{:>12.1f}{:>12.1f}{:>12.1f}\n", minute,
               static_cast<double>(pane.output()) / 1e9, bench::resident_megabytes(stand.brain()),
               bench::resident_megabytes());
    // Shows each row at once, even when the output goes to a file or a pipe.
    std::fflush(stdout);
  }
}
