// What a gateway costs: the same brain over its own socket and through a gateway, taking turns so
// that both meet the same machine: mux_roads
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/mux/stand.h"
#include "bench/terminal_streams.h"
#include "peers/gateway/testing/gateway_process.h"

namespace {

using Clock = std::chrono::steady_clock;
using bench::Stand;

/// One way to the brain, with what was measured on it.
struct Road {
  std::string name;
  headless::PaneHost host;
  Stand::Pane pane;
  std::vector<double> measured;
};

headless::PaneHost connect_gateway(const gateway::GatewayProcess& gateway) {
  auto link = gateway.device().link();
  if (!link) base::fatal("no link: {}", link.error().text);
  return Stand::connect(link->transport);
}

double median(const Road& road) {
  return road.measured[road.measured.size() / 2];  // once they are sorted
}

void measure(const char* what, Stand& stand, int rounds, double (*once)(const Stand::Pane&)) {
  gateway::GatewayProcess gateway(stand.home() + "/gateway", Stand::instance);
  std::vector<Road> roads;
  roads.push_back({.name = "socket", .pane = stand.open_pane()});
  roads.push_back({.name = "gateway", .host = connect_gateway(gateway)});
  roads.back().pane = Stand::open_pane(roads.back().host);
  for (int round = 0; round < rounds; ++round) {
    for (Road& road : roads) road.measured.push_back(once(road.pane));
  }
  for (Road& road : roads) {
    std::ranges::sort(road.measured);
    fmt::print("{} {:<8} median {:.0f}, best {:.0f}, worst {:.0f}\n", what, road.name, median(road),
               road.measured.front(), road.measured.back());
  }
  fmt::print("{} the gateway has {:.0f}% of the socket's speed and takes {:.0f} longer\n", what,
             100 * median(roads[0]) / median(roads[1]), median(roads[1]) - median(roads[0]));
  std::fflush(stdout);
}

constexpr size_t stream_size = 64 << 20;

/// Milliseconds until a program's output is on the client's terminal.
double flood(const Stand::Pane& pane) {
  uint64_t end = pane.output() + stream_size;
  Clock::time_point start = Clock::now();
  pane.type("x");
  // As a window looks now and then.
  while (pane.output() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

/// Microseconds until a typed key is on the client's terminal.
double press_key(const Stand::Pane& pane) {
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  uint64_t before = pane.output();
  Clock::time_point start = Clock::now();
  pane.type("a");
  pane.await_output(before + 1);
  return std::chrono::duration<double, std::micro>(Clock::now() - start).count();
}

}  // namespace

int main() {
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    Stand stand(bench::start_floods(
        bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), stream_size)));
    measure(fmt::format("{:<12} 64 MiB, ms:", bench::terminal_stream_names[kind]).c_str(), stand, 7,
            flood);
  }
  Stand stand;
  measure("key, µs:", stand, 3000, press_key);
}
