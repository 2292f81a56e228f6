// Bytes to grid: how fast several kinds of output reach a terminal of 80 by 24 with 1,000 lines
// of history, in the chunks that the client reads. bench/terminal_throughput measures the same
// with the shadow reader beside it.
#include <benchmark/benchmark.h>

#include <string>
#include <string_view>

#include "bench/terminal_streams.h"
#include "brindle_terminal/term.h"
#include "parvex/processor.h"

namespace brindle_terminal {
namespace {

void feed(benchmark::State& state) {
  constexpr size_t chunk_size = 16 << 10;
  auto kind = static_cast<bench::TerminalStream>(state.range(0));
  state.SetLabel(std::string(bench::terminal_stream_names[state.range(0)]));
  const std::string stream = bench::make_terminal_stream(kind, 4 << 20);
  TermListener listener;
  Term term(80, 24, Config{.history = 1000}, listener);
  parvex::Processor processor;
  for (auto _ : state) {
    for (std::string_view rest = stream; !rest.empty();) {
      std::string_view chunk = rest.substr(0, chunk_size);
      processor.feed(term, chunk);
      rest.remove_prefix(chunk.size());
    }
  }
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(stream.size()));
}

BENCHMARK(feed)->DenseRange(0, bench::terminal_stream_names.size() - 1);

}  // namespace
}  // namespace brindle_terminal
