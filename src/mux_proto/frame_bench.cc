// How fast frames are taken apart and put together, in bytes of whole frames.
#include <benchmark/benchmark.h>

#include "mux_proto/frame.h"

namespace mux_proto {

/// Pane output in frames of so many bytes, about a megabyte in all.
static std::string output_frames(size_t size) {
  std::string text(size, 'x');
  std::string batch;
  while (batch.size() < 1'000'000) append_frame(batch, 2, Output{batch.size(), 0, 0, text});
  return batch;
}

static void DecodeOutput(benchmark::State& state) {
  std::string batch = output_frames(state.range(0));
  size_t frames = 0;
  for (auto _ : state) {
    std::string_view rest = batch;
    while (std::optional<Frame> frame = take_frame(rest)) {
      benchmark::DoNotOptimize(decode_frame(frame->kind, frame->body));
      ++frames;
    }
  }
  state.SetItemsProcessed(frames);
  state.SetBytesProcessed(state.iterations() * batch.size());
}
BENCHMARK(DecodeOutput)->Arg(16)->Arg(1024)->Arg(16'384);

/// One key press into a buffer that is kept.
static void EncodeKey(benchmark::State& state) {
  std::string batch;
  uint64_t seq = 0;
  for (auto _ : state) {
    batch.clear();
    append_frame(batch, 2, Input{++seq, "a"});
    benchmark::DoNotOptimize(batch.data());
  }
}
BENCHMARK(EncodeKey);

}  // namespace mux_proto
