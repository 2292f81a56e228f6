// What distance costs: the same brain over its own socket, through a gateway, and through that over
// SSH, taking turns so that all meet the same machine: mux_roads [output|keys|dialing|idle]
//
// Beside them goes the same `ssh` with nothing but bytes.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/mux/stand.h"
#include "bench/terminal_streams.h"
#include "corvel/ssh/testing/plain_road.h"
#include "corvel/ssh/tunnel.h"
#include "peers/gateway/testing/gateway_process.h"

namespace {

using Clock = std::chrono::steady_clock;
using bench::Stand;
using corvel::PlainSource;
using corvel::SshServer;
using corvel::SshTunnel;

// ---- The ways ----

/// The brain's machine, with a gateway and an SSH server.
struct Machine {
  explicit Machine(brain::StartProgram programs = {}) : stand(std::move(programs)) {}

  // Comes first because the gateway is built from its home folder. Members are destroyed in
  // reverse, so the stand also outlives the gateway and the SSH server.
  Stand stand;
  gateway::GatewayProcess gateway{stand.home() + "/gateway", Stand::instance};
  SshServer ssh = start_ssh();

 private:
  static SshServer start_ssh() {
    auto server = SshServer::start();
    if (!server) base::fatal("{}", server.error().text);
    return *std::move(server);
  }
};

/// A connection, with what it goes through.
struct Line {
  // Declared before the host, so that it is destroyed after it: the connection goes first, then
  // the tunnel that carries it. Empty for a line that needs no tunnel.
  std::optional<SshTunnel> tunnel;
  headless::PaneHost host;
};

Line dial_gateway(const Machine& machine) {
  auto link = machine.gateway.device().link();
  if (!link) base::fatal("no link: {}", link.error().text);
  return {.host = Stand::connect(link->transport)};
}

Line dial_ssh(const Machine& machine) {
  const gateway::TestDevice& device = machine.gateway.device();
  // One deadline for both steps: the link gets what the tunnel has left of the ten seconds.
  const base::Instant deadline = Clock::now() + std::chrono::seconds(10);
  auto tunnel = corvel::open_ssh_gateway_tunnel(
      corvel::locate_openssh_client().value(), machine.ssh.target, machine.ssh.key,
      platform::SocketAddress::parse(device.address).value(), {deadline});
  if (!tunnel) base::fatal("no tunnel: {}", tunnel.error().text);
  headless::ConnectedRoad road{tunnel->take_socket(), deadline};
  auto link = open_gateway_link(std::move(road), device.access, {}, nullptr);
  if (!link) base::fatal("no link over SSH: {}", link.error().text);
  // The tunnel moves into the line, since it has to stay open as long as the connection over it is
  // used.
  return {*std::move(tunnel), Stand::connect(link->transport)};
}

// ---- Taking turns ----

struct Turn {
  std::string name;
  std::function<double()> once;
  std::vector<double> measured = {};

  // With an even number of values this is the upper of the two in the middle: for 3000, the one at
  // 1500.
  double median() const { return measured[measured.size() / 2]; }  // once they are sorted
};

// Goes through all the turns in every round instead of finishing one after another. It leaves the
// measurements sorted, and only after that may callers ask a turn for its median().
void take_turns(const std::string& what, int rounds, std::vector<Turn>& turns) {
  for (int round = 0; round < rounds; ++round) {
    for (Turn& turn : turns) turn.measured.push_back(turn.once());
  }
  for (Turn& turn : turns) {
    std::ranges::sort(turn.measured);
    fmt::print("{} {:<12} median {:.0f}, best {:.0f}, worst {:.0f}\n", what, turn.name,
               turn.median(), turn.measured.front(), turn.measured.back());
  }
  std::fflush(stdout);
}

// The unit is a ratio such as std::milli, and the result is a count of it.
template <class Unit>
double time(const std::function<void()>& run) {
  Clock::time_point start = Clock::now();
  run();
  return std::chrono::duration<double, Unit>(Clock::now() - start).count();
}

// ---- What is measured ----

constexpr size_t stream_size = 64 << 20;

/// Milliseconds until a program's output is on the client's terminal.
double flood(const Stand::Pane& pane) {
  return time<std::milli>([&] {
    // Where the output will stand after one more stream, read before the key that sets it off.
    // Looking once a millisecond can add about that much to the result.
    uint64_t end = pane.output() + stream_size;
    pane.type("x");
    // As a window looks now and then.
    while (pane.output() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  });
}

/// Microseconds until a typed key is on the client's terminal.
double press_key(const Stand::Pane& pane) {
  // Outside the timed part, so that it only keeps the keys apart.
  std::this_thread::sleep_for(std::chrono::milliseconds(1));
  return time<std::micro>([&] {
    uint64_t before = pane.output();
    pane.type("a");
    pane.await_output(before + 1);
  });
}

void measure_output() {
  for (size_t kind = 0; kind < bench::terminal_stream_names.size(); ++kind) {
    // A machine for each kind of stream, because the programs that write it are handed over when
    // the stand is made.
    Machine machine(bench::start_floods(
        bench::make_terminal_stream(static_cast<bench::TerminalStream>(kind), stream_size)));
    PlainSource source(stream_size);
    // The lines are declared before the panes and so outlive them; each pane needs the connection
    // it was opened on.
    const Line near = dial_gateway(machine), far = dial_ssh(machine);
    const Stand::Pane panes[] = {machine.stand.open_pane(), Stand::open_pane(near.host),
                                 Stand::open_pane(far.host)};
    // The summary below picks the turns by their place: 0 is the socket, 1 the gateway, 2 SSH and
    // 3 plain SSH. Keep the two in step.
    std::vector<Turn> turns = {
        {"socket", [&] { return flood(panes[0]); }},
        {"gateway", [&] { return flood(panes[1]); }},
        {"ssh", [&] { return flood(panes[2]); }},
        {"plain ssh", [&] {
           return time<std::milli>(
               [&] { corvel::read_over_plain_ssh(machine.ssh, source.address(), stream_size); });
         }}};
    const std::string what = fmt::format("{:<12} 64 MiB, ms:", bench::terminal_stream_names[kind]);
    take_turns(what, 7, turns);
    // Speeds are the inverse of times, so the slower road is the divisor: 200 ms over the socket
    // and 250 ms through the gateway give 80%.
    fmt::print("{} the gateway has {:.0f}% of the socket's speed, ssh {:.0f}% of plain bytes'\n",
               what, 100 * turns[0].median() / turns[1].median(),
               100 * turns[3].median() / turns[2].median());
  }
}

void measure_keys(Machine& machine) {
  const Line near = dial_gateway(machine), far = dial_ssh(machine);
  const Stand::Pane panes[] = {machine.stand.open_pane(), Stand::open_pane(near.host),
                               Stand::open_pane(far.host)};
  std::vector<Turn> turns = {{"socket", [&] { return press_key(panes[0]); }},
                             {"gateway", [&] { return press_key(panes[1]); }},
                             {"ssh", [&] { return press_key(panes[2]); }}};
  // The medians in the next statement depend on the sorting done in this call.
  take_turns("key, µs:", 3000, turns);
  fmt::print("key, µs: through the gateway {:.0f} longer, over SSH {:.0f}\n",
             turns[1].median() - turns[0].median(), turns[2].median() - turns[0].median());
}

void measure_dialing(Machine& machine) {
  const Stand::Pane pane = machine.stand.open_pane();
  // A single byte is enough here, as the comparison is with the time to the first one.
  PlainSource source(1);
  // Dials anew each time and opens the pane that is already there, by its id, so no new shell has
  // to start. The line is destroyed inside the timed part, so closing it counts too.
  auto show = [&](Line (*dial)(const Machine&)) {
    return time<std::milli>([&] {
      const Line line = dial(machine);
      Stand::open_pane(line.host, pane.mirror->identity().pane_id);
    });
  };
  std::vector<Turn> turns = {{"gateway", [&] { return show(dial_gateway); }},
                             {"ssh", [&] { return show(dial_ssh); }},
                             {"plain ssh", [&] {
                                return time<std::milli>([&] {
                                  corvel::read_over_plain_ssh(machine.ssh, source.address(), 1);
                                });
                              }}};
  take_turns("first screen, ms:", 21, turns);
  fmt::print("first screen, ms: over SSH {:.2f} times as long as plain ssh to its first byte\n",
             turns[1].median() / turns[2].median());
}

/// How often the threads of this process have waited for something.
long count_waits() {
  long waits = 0;
  for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
    std::ifstream status(thread.path() / "status");
    for (std::string word; status >> word;) {
      long count = 0;
      // Compares the whole word, so the line for involuntary switches, whose name ends the same
      // way, doesn't match.
      if (word == "voluntary_ctxt_switches:" && status >> count) waits += count;
    }
  }
  return waits;
}

/// Wakes a second while nothing happens.
double idle() {
  constexpr int seconds = 10;
  std::this_thread::sleep_for(std::chrono::seconds(1));  // what was begun comes to its end
  const long before = count_waits();
  std::this_thread::sleep_for(std::chrono::seconds(seconds));
  // The difference over the ten seconds: 25 more waits are 2.5 a second. This thread's own long
  // sleep is in it too.
  return static_cast<double>(count_waits() - before) / seconds;
}

void measure_idleness(Machine& machine) {
  // Stays open throughout, so each later figure is for this pane and one more line.
  const Stand::Pane pane = machine.stand.open_pane();
  fmt::print("idle, wakes a second: {:.1f} with a socket", idle());
  for (auto* dial : {dial_gateway, dial_ssh}) {
    // Belongs to one pass of the loop, so the gateway's line is closed before SSH is dialed and
    // the two aren't measured together.
    const Line line = dial(machine);
    const Stand::Pane far = Stand::open_pane(line.host);
    fmt::print(", {:.1f} with {} beside it", idle(), dial == dial_ssh ? "ssh" : "the gateway");
  }
  fmt::print("\n");
}

}  // namespace

int main(int argc, char** argv) {
  const std::string_view only = argc > 1 ? argv[1] : "";
  if (only.empty() || only == "output") measure_output();
  // Output brings machines of its own with programs that flood; the shared one below is only
  // started when something else may need it.
  if (only == "output") return 0;
  Machine machine;
  if (only.empty() || only == "keys") measure_keys(machine);
  if (only.empty() || only == "dialing") measure_dialing(machine);
  if (only.empty() || only == "idle") measure_idleness(machine);
}
