// xvfb-run -a -s "-screen 0 1280x800x24 -noreset" several_servers
//
// What further servers cost somebody who works with one: the start, and the way to another pane.
#include <fmt/format.h>

#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/client/fast_keys.h"
#include "bench/client/inside.h"
#include "bench/client/own_home.h"
#include "bench/measuring.h"
#include "corvel/connect/local_attach.h"
#include "corvel/servers/pool_file.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/os/process_setup.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using bench::median;
using bench::must;
using bench::OwnHome;

/// A brain whose panes show these colours, in their order.
platform::Child start_brain(const std::string& instance, const OwnHome& home,
                            const std::vector<uint32_t>& colors) {
  // Every terminal of this brain runs the same script and finds its colour by trying the lines in
  // turn: `mkdir` succeeds for one process only, which then shows the block and stays as `cat`.
  // For "one", the first terminal makes one-ff00ff; the second fails there and makes one-ffff.
  std::string script;
  for (uint32_t color : colors) {
    script += fmt::format("mkdir \"$0-{:x}\" 2>/dev/null && printf '%s' '{}' && exec cat\n", color,
                          bench::color_block(color));
  }
  const std::string shell = home.write_script(instance, script);
  platform::Child brain = home.start(
      "brain", {.arguments = {"--instance", instance}, .environment = {{"SHELL", shell}}});
  // Begins as a failure so that the loop is entered. After 500 tries with 20 ms before each, at
  // least 10 s, `must` below gets the last error.
  base::Result<corvel::NamedSession> attach = base::fail(base::ErrorKind::Other, "");
  for (int tries = 0; !attach && tries < 500; ++tries) {
    std::this_thread::sleep_for(20ms);
    attach = corvel::connect_existing_mux(headless::LocalMux{instance}, {}, [] { return false; });
  }
  corvel::NamedSession brain_session = must(std::move(attach));
  // The directory shows that a terminal has taken its colour. Without waiting for it, two shells
  // starting together could take theirs in the wrong order.
  for (uint32_t color : colors) {
    must(brain_session.session.view->create_terminal({}));
    while (!std::filesystem::exists(fmt::format("{}-{:x}", shell, color)))
      std::this_thread::sleep_for(5ms);
  }
  return brain;
}

void write_pool(const std::string& config_dir, std::initializer_list<const char*> instances) {
  std::vector<corvel::PoolEntry> pool;
  for (const char* instance : instances) pool.push_back({headless::LocalMux{instance}, ""});
  must(corvel::write_pool_file(config_dir, std::move(pool)));
}

double wait_for(uint32_t color, platform::robot::ScreenWatch& screen, Clock::time_point begin) {
  if (!screen.wait_for(color, 20s)) base::fatal("a terminal didn't come");
  return bench::time_since(begin);
}

}  // namespace

int main() {
  platform::set_up_process();
  const OwnHome home("servers");
  // Replaces the "bench" that `OwnHome` has set, so it has to come after it; programs started from
  // here inherit "one".
  setenv("ONDREL_MUX_INSTANCE", "one", 1);
  constexpr uint32_t first = bench::ready_color, second = bench::answer_color,
                     other = bench::done_color;

  // The colours differ among all panes, so that a colour on the screen tells which pane is shown.
  std::vector<platform::Child> brains;
  brains.push_back(start_brain("one", home, {first, second}));
  brains.push_back(start_brain("two", home, {other}));
  brains.push_back(start_brain("three", home, {0xFFFF00}));
  const std::string config_dir = home.config_dir();
  platform::robot::ScreenWatch screen;
  bench::FastKeys keys;

  std::vector<double> alone, with_others;
  for (int i = 0; i < 18; ++i) {
    // Prepared anew, because a client remembers what it showed.
    must(home.start("first_terminal", {.arguments = {"one"}}).wait());
    // Even rounds have one server and odd rounds three, nine of each, so that a slow spell of the
    // machine falls on both.
    i % 2 ? write_pool(config_dir, {"one", "two", "three"}) : write_pool(config_dir, {"one"});
    auto begin = Clock::now();
    platform::Child client = home.start("ondrel-corvel");
    (i % 2 ? with_others : alone).push_back(wait_for(first, screen, begin));
    client.kill();
    (void)client.wait();
    // Waits for the old window to vanish; its colour would otherwise end the next round's
    // measurement at once.
    while (screen.wait_for(first, 1ms)) {
    }
  }
  fmt::print("first prompt: {:.0f} ms with one server, {:.0f} ms with three\n", median(alone),
             median(with_others));

  write_pool(config_dir, {"one", "two"});
  platform::Child client = home.start("ondrel-corvel");
  auto corner = screen.wait_for(first, 20s);
  if (!corner) base::fatal("no terminal");
  keys.click(corner->x + 100, corner->y + 100);
  std::this_thread::sleep_for(1s);
  std::vector<double> same_server, other_server;
  for (int i = 0; i < 150; ++i) {
    // Round 0 goes from `first` to `second`, both in "one"; round 1 goes on to `other` in "two",
    // and round 2 back to `first`. So only every third change stays on one server: 50 of the 150.
    constexpr uint32_t next[] = {second, other, first};
    auto begin = Clock::now();
    keys.press_control_tab();
    const double time = wait_for(next[i % 3], screen, begin);
    (i % 3 ? other_server : same_server).push_back(time);
    std::this_thread::sleep_for(50ms);
  }
  fmt::print("next pane: {:.1f} ms on the same server, {:.1f} ms on another one\n",
             median(same_server), median(other_server));
  client.kill();
  for (platform::Child& brain : brains) brain.kill();
}
