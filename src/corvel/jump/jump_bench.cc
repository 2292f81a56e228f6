// A letter that is typed into the list of many panes. Compare it with the frame that shows them.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "corvel/jump/jump_model.h"

namespace corvel {
namespace {

// Five panes share a tab and fifty a space: pane 57 is in tab 11 and space 1. Each id is
// different, so none is dropped as a duplicate, and each title contains "module", so all of them
// match the query.
std::vector<JumpEntry> panes(int count) {
  std::vector<JumpEntry> entries;
  for (int i = 0; i < count; ++i) {
    entries.push_back({.server_label = "Локально",
                       .row = {.instance_uuid = "brain",
                               .pane_id = fmt::format("pane-{}", i),
                               .space_id = fmt::format("space-{}", i / 50),
                               .tab_id = fmt::format("tab-{}", i / 5),
                               .space_label = fmt::format("Проект {}", i / 50),
                               .tab_label = fmt::format("Вкладка {}", i / 5),
                               .title = fmt::format("make -C module{}", i),
                               .directory = fmt::format("/home/me/work/module{}", i)},
                       .connection = SlotId{1}});
  }
  return entries;
}

void type_a_letter(benchmark::State& state) {
  JumpModel jump({}, SlotId{1}, "brain", {});
  jump.set_entries(panes(static_cast<int>(state.range(0))), SlotId{1});
  for (auto _ : state) {
    // Takes the last round's "modu" back to "mod". The query differs each time, so neither call
    // returns early, and the measured time covers two rebuilds of the rows.
    jump.apply_query("mod");
    jump.append_text("u");
  }
}
BENCHMARK(type_a_letter)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
