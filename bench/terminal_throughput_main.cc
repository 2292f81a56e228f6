// How fast output reaches the screen: terminal_throughput FILE...
//
// Feeds each file, in the chunks that the client reads, to the shadow reader and
// to a terminal of 80 by 24 with 1,000 lines of history, and prints the file's
// name and the speed in MB/s. terminal_streams makes files to measure with.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <string>
#include <string_view>

#include "brindle_terminal/term.h"
#include "ondrel_vt/shadow.h"
#include "parvex/processor.h"

namespace {

void feed(std::string_view output) {
  constexpr size_t chunk_size = 16 << 10;
  brindle_terminal::TermListener listener;
  brindle_terminal::Term term(80, 24, {.history = 1000}, listener);
  parvex::Processor processor;
  ondrel_vt::Shadow shadow(ondrel_vt::client_interest);
  while (!output.empty()) {
    std::string_view chunk = output.substr(0, chunk_size);
    feed_shadow_bytes(shadow, chunk);
    shadow.output.events.clear();
    processor.feed(term, chunk);
    output.remove_prefix(chunk.size());
  }
}

/// Empty where the file can't be read.
std::string read_file(const char* path) {
  std::error_code error;
  auto size = std::filesystem::file_size(path, error);
  if (error) return {};
  std::string content(size, '\0');
  std::ifstream file(path, std::ios::binary);
  if (!file.read(content.data(), static_cast<std::streamsize>(size))) return {};
  return content;
}

/// The best of some runs: what the code can do when nothing else disturbs it.
double megabytes_per_second(std::string_view output) {
  using Clock = std::chrono::steady_clock;
  double best = 0;
  for (int run = 0; run < 7; ++run) {
    Clock::time_point start = Clock::now();
    feed(output);
    std::chrono::duration<double> seconds = Clock::now() - start;
    best = std::max(best, static_cast<double>(output.size()) / 1e6 / seconds.count());
  }
  return best;
}

}  // namespace

int main(int argc, char** argv) {
  if (argc < 2) {
    fmt::print(stderr, "usage: terminal_throughput FILE...\n");
    return 2;
  }
  for (int i = 1; i < argc; ++i) {
    std::string output = read_file(argv[i]);
    if (output.empty()) {
      fmt::print(stderr, "terminal_throughput: can't read {}, or it is empty\n", argv[i]);
      return 1;
    }
    fmt::print("{} {:.1f}\n", argv[i], megabytes_per_second(output));
    std::fflush(stdout);
  }
}
