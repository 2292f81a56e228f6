/*
 * Times parse() and write() on the same generated list of about a megabyte. Text and tree are
 * built before the loops, so that only the call itself is measured.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/json/parse.h"
#include "base/json/write.h"

namespace json {

/// A session state of about a megabyte, as a busy brain sends it.
static std::string session_state() {
  std::string text = "[";
  // The size is checked before each record, so the text ends with a whole one, just past a million
  // bytes.
  for (int i = 0; text.size() < 1'000'000; ++i) {
    text += fmt::format(
        R"({}{{"pane_id":"pane-{}","workspace_id":"w1","tab_id":"t{}","focused":false,"label":null,"revision":{},)"
        R"("cwd":"/home/user/projects/сервер","telemetry":{{"age_ms":{},"readings":[1,2.5,-3]}},"tokens":{{"a":"b"}}}})",
        i ? "," : "", i, i / 4, i * 1000, i * 7);
  }
  return text + "]";
}

static void ParseMegabyte(benchmark::State& state) {
  std::string text = session_state();
  for (auto _ : state) benchmark::DoNotOptimize(parse(text));
  // Bytes over all rounds, from which the library reports a throughput.
  state.SetBytesProcessed(state.iterations() * text.size());
}
BENCHMARK(ParseMegabyte)->Unit(benchmark::kMillisecond);

static void WriteMegabyte(benchmark::State& state) {
  Value value = parse(session_state()).value();
  for (auto _ : state) benchmark::DoNotOptimize(write(value));
}
BENCHMARK(WriteMegabyte)->Unit(benchmark::kMillisecond);

}  // namespace json
