// A frame of the parameters of a server, while somebody goes through them. With 5,000 rows it must
// cost no more than twice one with 50.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/server_settings/testing/sample_server.h"
#include "corvel/server_settings/view/headless_view.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {
namespace {

void go_through_parameters(benchmark::State& state) {
  auto open = [&](const std::string&, const std::stop_token&) {
    OpenedOwner server = sample_server();
    server.reply.snapshot.settings.clear();
    for (int i = 0; i < state.range(0); ++i) {
      server.reply.snapshot.settings.push_back(
          {.id = fmt::format("parameter-{}", i), .value = "value", .note = "What it is for."});
    }
    return base::Result<OpenedOwner>(std::move(server));
  };
  vantor::ShownView<HeadlessView> shown(HeadlessView::Start{
      .config_dir = "/nowhere", .jobs = {.open = open}, .sheet = [](const vantor::Window& window) {
        return sheet_context(Shelf(), window);
      }});
  shown.app->update([&](vantor::App& app) { install_appearance_and_keys(app, "/nowhere"); });
  shown.system->resize({940, 600});
  (void)shown.app->update_root<HeadlessView>(
      shown.window, [](HeadlessView& view, vantor::Window& window, auto& cx) {
        view.open_profile("profile", window, cx);
      });
  shown.platform->fake_dispatcher->run();
  shown.draw();
  for (int i = 0; i < 6; ++i) shown.type("tab");
  shown.type("enter");  // "Параметры"
  for (int i = 0; i < 20; ++i) shown.type("tab");
  int frame = 0;
  for (auto _ : state) shown.type(frame++ % 20 < 10 ? "down" : "up");
}
BENCHMARK(go_through_parameters)->Arg(50)->Arg(5'000)->Unit(benchmark::kMicrosecond);

}  // namespace
}  // namespace corvel
