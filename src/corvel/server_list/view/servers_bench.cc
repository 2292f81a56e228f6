// A frame of the list. With a thousand servers it must cost no more than twice one with twenty.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_list/view/servers_view.h"
#include "testing/temp_folder.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

void move_through_the_list(benchmark::State& state) {
  testing::TempFolder folder;
  std::vector<Server> servers;
  for (int i = 0; i < state.range(0); ++i)
    servers.push_back(
        {fmt::format("{:032x}", i), fmt::format("host{}.example:7000", i), std::string(64, 'f')});
  (void)write_server_list(lock_server_list(folder.path()).value(), std::move(servers));
  vantor::ShownView<ServersView> shown(
      ServersView::Start{.config_dir = folder.path(), .jobs = {}, .connect = {}});
  shown.app->update([&](vantor::App& app) { install_appearance_and_keys(app, folder.path()); });
  shown.system->resize({940, 600});
  shown.draw();
  int frame = 0;
  for (auto _ : state) shown.type(frame++ % 20 < 10 ? "down" : "up");
}
BENCHMARK(move_through_the_list)->Arg(20)->Arg(1'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
