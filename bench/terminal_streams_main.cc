// Writes the five streams that terminal_throughput measures with.
// terminal_streams FOLDER [MEGABYTES]
#include <fmt/format.h>

#include <cerrno>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>

#include "bench/terminal_streams.h"

int main(int argc, char** argv) {
  size_t megabytes = 32;
  // Text that doesn't begin with a number leaves the 32 in place.
  if (argc == 3) std::from_chars(argv[2], argv[2] + std::strlen(argv[2]), megabytes);
  if (argc < 2 || argc > 3 || megabytes < 1 || megabytes > 4096) {
    fmt::print(stderr, "usage: terminal_streams FOLDER [MEGABYTES]\n");
    return 2;
  }
  std::error_code error;
  // The error is not looked at here: without a folder, writing the first file fails and is
  // reported below.
  std::filesystem::create_directories(argv[1], error);
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    auto path = std::filesystem::path(argv[1]) / bench::terminal_stream_names[kind];
    std::ofstream file(path, std::ios::binary);
    // The index serves as name and as kind, so both lists must keep the same order. The shift
    // turns 32 into 33,554,432 bytes.
    file << bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), megabytes << 20);
    // Flushing brings out write errors while they can still be reported; the destructor would
    // swallow them.
    if (!file.flush()) {
      fmt::print(stderr, "terminal_streams: can't write {}: {}\n", path.string(),
                 std::strerror(errno));
      return 1;
    }
  }
}
