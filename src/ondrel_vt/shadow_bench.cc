// What the shadow reader costs on each kind of output:
// build/release/bin/ondrel_vt_bench
#include <benchmark/benchmark.h>

#include <algorithm>

#include "bench/terminal_streams.h"
#include "ondrel_vt/shadow.h"

namespace ondrel_vt {
namespace {

void shadow(benchmark::State& state) {
  constexpr size_t chunk_size = 16 << 10;
  auto kind = static_cast<bench::TerminalStream>(state.range(0));
  std::string stream = bench::make_terminal_stream(kind, 4 << 20);
  state.SetLabel(std::string(bench::terminal_stream_names[state.range(0)]));
  Shadow shadow(client_interest);
  for (auto _ : state) {
    // Reads the stream in pieces of 16 KiB, so the sequences and characters that a border cuts are
    // part of the cost.
    for (std::string_view rest = stream; !rest.empty();) {
      feed_shadow_bytes(shadow, rest.substr(0, chunk_size));
      // substr shortens the last piece by itself, but remove_prefix must not go beyond the end,
      // hence the min.
      rest.remove_prefix(std::min(chunk_size, rest.size()));
    }
    benchmark::ClobberMemory();
  }
  state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * stream.size()));
}
// DenseRange takes in both ends, so the last kind is the size minus 1.
BENCHMARK(shadow)->DenseRange(0, bench::terminal_stream_names.size() - 1);

}  // namespace
}  // namespace ondrel_vt
