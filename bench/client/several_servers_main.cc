// xvfb-run -a -s "-screen 0 1280x800x24 -noreset" several_servers
//
// What further servers cost somebody who works with one: the start, and the way to another pane.
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/client/fast_keys.h"
#include "bench/client/inside.h"
#include "corvel/connect/local_attach.h"
#include "corvel/profile/config_dir.h"
#include "corvel/servers/pool_file.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/os/child.h"
#include "platform/os/process_setup.h"
#include "platform/os/program.h"
#include "platform/os/temporary.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Milliseconds = std::chrono::duration<double, std::milli>;

template <class T>
T checked(base::Result<T> result) {
  if (!result) base::fatal("several_servers: {}", result.error().text);
  return *std::move(result);
}
void check(const base::Result<>& result) {
  if (!result) base::fatal("several_servers: {}", result.error().text);
}

double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

platform::Child start(std::string_view name, std::vector<std::string> arguments = {}) {
  std::string own = checked(platform::program_path());
  return checked(platform::start_child({.program = own.substr(0, own.rfind('/') + 1).append(name),
                                        .arguments = std::move(arguments)}));
}

/// A brain whose panes show these colours, in their order.
platform::Child start_brain(const std::string& instance, const std::string& folder,
                            const std::vector<uint32_t>& colors) {
  const std::string shell = folder + "/" + instance;
  std::ofstream script(shell);
  script << "#!/bin/sh\n";
  for (uint32_t color : colors) {
    script << fmt::format("mkdir '{}-{:x}' 2>/dev/null && printf '%s' '{}' && exec cat\n", shell,
                          color, bench::color_block(color));
  }
  script.close();
  chmod(shell.c_str(), 0755);
  setenv("SHELL", shell.c_str(), 1);
  platform::Child brain = start("brain", {"--instance", instance});
  base::Result<corvel::NamedSession> attach = base::fail(base::ErrorKind::Other, "");
  for (int tries = 0; !attach && tries < 500; ++tries) {
    std::this_thread::sleep_for(20ms);
    attach = corvel::connect_existing_mux(headless::LocalMux{instance}, {}, [] { return false; });
  }
  corvel::NamedSession brain_session = checked(std::move(attach));
  for (uint32_t color : colors) {
    checked(brain_session.session.view->create_terminal({}));
    while (!std::filesystem::exists(fmt::format("{}-{:x}", shell, color)))
      std::this_thread::sleep_for(5ms);
  }
  return brain;
}

void write_pool(const std::string& config_dir, std::initializer_list<const char*> instances) {
  std::vector<corvel::PoolEntry> pool;
  for (const char* instance : instances) pool.push_back({headless::LocalMux{instance}, ""});
  check(corvel::write_pool_file(config_dir, std::move(pool)));
}

double wait_for(uint32_t color, platform::robot::ScreenWatch& screen, Clock::time_point begin) {
  if (!screen.wait_for(color, 20s)) base::fatal("a terminal didn't come");
  return Milliseconds(Clock::now() - begin).count();
}

}  // namespace

int main() {
  platform::set_up_process();
  const platform::TemporaryFolder folder =
      checked(platform::TemporaryFolder::create(platform::temporary_folder_path(), "servers"));
  const std::string home = folder.path();
  for (const char* name : {"HOME", "XDG_RUNTIME_DIR"}) setenv(name, home.c_str(), 1);
  setenv("XDG_CONFIG_HOME", (home + "/config").c_str(), 1);
  setenv("ONDREL_MUX_INSTANCE", "one", 1);
  constexpr uint32_t first = bench::ready_color, second = bench::answer_color,
                     other = bench::done_color;

  std::vector<platform::Child> brains;
  brains.push_back(start_brain("one", home, {first, second}));
  brains.push_back(start_brain("two", home, {other}));
  brains.push_back(start_brain("three", home, {0xFFFF00}));
  const std::string config_dir = checked(corvel::resolve_config_dir());
  platform::robot::ScreenWatch screen;
  bench::FastKeys keys;

  std::vector<double> alone, with_others;
  for (int i = 0; i < 18; ++i) {
    // Prepared anew, because a client remembers what it showed.
    checked(start("first_terminal", {"one"}).wait());
    i % 2 ? write_pool(config_dir, {"one", "two", "three"}) : write_pool(config_dir, {"one"});
    auto begin = Clock::now();
    platform::Child client = start("ondrel-corvel");
    (i % 2 ? with_others : alone).push_back(wait_for(first, screen, begin));
    client.kill();
    (void)client.wait();
    while (screen.wait_for(first, 1ms)) {
    }
  }
  fmt::print("first prompt: {:.0f} ms with one server, {:.0f} ms with three\n", median(alone),
             median(with_others));

  write_pool(config_dir, {"one", "two"});
  platform::Child client = start("ondrel-corvel");
  auto corner = screen.wait_for(first, 20s);
  if (!corner) base::fatal("no terminal");
  keys.click(corner->x + 100, corner->y + 100);
  std::this_thread::sleep_for(1s);
  std::vector<double> same_server, other_server;
  for (int i = 0; i < 150; ++i) {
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
