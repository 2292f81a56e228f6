// How long a typed key takes to come back onto the client's terminal: mux_echo
//
// First in one pane, beside the same road without any terminal on it (a peer that sends
// back what it gets, and a client that counts it) and beside the system's pseudo-terminal
// alone. Then in 49 panes of one connection, while the fiftieth writes as fast as it can.
#include <fmt/format.h>
#include <sys/socket.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/mux/stand.h"
#include "headless/mux/frame_reader.h"
#include "headless/mux/local_mux.h"

namespace {

using namespace mux_proto;
using Clock = std::chrono::steady_clock;
using Microseconds = std::chrono::duration<double, std::micro>;

using std::chrono::milliseconds;

// The pause comes before the clock starts, so it spaces the keys out without being part of the
// result.
template <class Press>
Microseconds time(milliseconds pause, Press press) {
  std::this_thread::sleep_for(pause);
  Clock::time_point start = Clock::now();
  press();
  return Clock::now() - start;
}

// Sorts the caller's values in place and rounds the position down: for 3000 values, 50 percent is
// 1499.5 and gives the one at 1499. There must be at least one value, or size() - 1 wraps around.
double percentile(std::vector<Microseconds>& times, double percent) {
  std::ranges::sort(times);
  return times[static_cast<size_t>(percent / 100 * static_cast<double>(times.size() - 1))].count();
}

// ---- The road without terminals ----

void send_back(headless::MuxTransport& peer, headless::FrameReader reader) {
  // The peer's side of the greeting goes out first, without waiting for the client's.
  std::string answer(first_line);
  append_frame(answer, connection_stream, Hello{ServerHello{.proto = our_version}.to_json()});
  (void)peer.write_all(answer);
  // The end of the connection and a failed read both become an empty frame here, and either ends
  // the loop.
  while (auto frame = reader.next().value_or(std::nullopt)) {
    Decoded message = decode_frame(frame->kind, frame->body);
    auto* input = std::get_if<Input>(&**message);
    // Whatever else the client sends, its greeting included, is passed over without an answer.
    if (!input) continue;
    answer.clear();
    append_frame(answer, frame->stream, Output{.bytes = input->bytes});
    // Echo and acknowledgement leave in one write, with the number of the input that they answer.
    append_frame(answer, frame->stream, InputAck{input->input_seq});
    (void)peer.write_all(answer);
  }
}

// Stands where a terminal would be and only counts outputs, so that drawing costs nothing on this
// road.
class Counter : public headless::PaneMirror {
 public:
  void set_stream(std::weak_ptr<headless::MuxConnection>, uint32_t) override {}
  void apply_output(const Message& message) override {
    if (!std::holds_alternative<Output>(message)) return;
    ++count;
    // Wakes press_key(), which sleeps on this very number.
    count.notify_all();
  }
  void set_end(const std::string&) override {}
  void set_input_paused(bool) override {}

  std::atomic<unsigned> count = 0;
};

class BareRoad {
 public:
  BareRoad() {
    std::array<int, 2> ends{};
    // Closed on exec, so that programs started later, such as cat, don't inherit an end and keep
    // the connection open.
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends.data()) != 0) {
      base::fatal("there is no pair of sockets");
    }
    auto theirs = headless::socket_transport(platform::Socket(platform::Descriptor(ends[1])));
    // The peer runs under a process id of its own, which the destructor needs to stop it. It
    // reports ready at once, as the socket pair is already connected and holds what is sent early.
    peer_ = bench::start_peer([&](const std::function<void()>& ready) {
      ready();
      send_back(*theirs, headless::FrameReader(theirs));
    });
    auto connection = headless::MuxConnection::connect(
        headless::socket_transport(platform::Socket(platform::Descriptor(ends[0]))),
        ClientHello::create("main"), {});
    headless::PaneHost host{*connection, std::make_shared<headless::PaneRegistry>(),
                            std::make_shared<headless::ResendStore>()};
    link_ = open_pane(host, counter_, "p", {}, 1, headless::OpenSize::Remember).value().link;
  }
  ~BareRoad() { bench::stop_peer(peer_); }

  void press_key() {
    // Read before sending. If the echo came in between, a number read afterwards would already
    // include it and the wait would have nothing to end it.
    unsigned before = counter_->count;
    (void)link_->send_input("a");
    counter_->count.wait(before);
  }

 private:
  std::shared_ptr<Counter> counter_ = std::make_shared<Counter>();
  std::shared_ptr<headless::PaneLink> link_;
  pid_t peer_ = 0;
};

// ---- The road with all of them ----

/// Now the terminal itself gives back what is typed.
void run_cat(const bench::Stand::Pane& pane) {
  // With exec, cat replaces the shell. The measured keys come without Enter, so cat is handed no
  // line, and what comes back is the terminal's own echo. The sleep lets the change take place.
  pane.type("exec cat\n");
  std::this_thread::sleep_for(std::chrono::milliseconds(300));
}

void press_key(const bench::Stand::Pane& pane) {
  uint64_t before = pane.output();
  pane.type("a");
  pane.await_output(before + 1);
}

/// The part that the system has in it.
class BareTerminal {
 public:
  // Takes the echo out again after each key, so that it can't pass for the answer to the next one.
  void press_key() {
    std::array<char, 16> echo;
    (void)cat_.write_all("a");
    (void)cat_.read(echo);
  }

 private:
  platform::PseudoTerminal cat_ =
      platform::PseudoTerminal::start({.program = "/bin/cat"}, {}).value();
};

void compare_roads(bench::Stand& stand, BareRoad& bare) {
  constexpr int keys = 3000;
  constexpr milliseconds pause{1};
  BareTerminal terminal;
  bench::Stand::Pane pane = stand.open_pane();
  run_cat(pane);
  std::vector<Microseconds> through;
  std::vector<Microseconds> without;
  std::vector<Microseconds> alone;
  // Each round presses one key on every road, so that a change in the machine's load falls on all
  // three alike.
  for (int i = 0; i < keys; ++i) {
    through.push_back(time(pause, [&] { press_key(pane); }));
    without.push_back(time(pause, [&] { bare.press_key(); }));
    alone.push_back(time(pause, [&] { terminal.press_key(); }));
  }
  fmt::print(
      "one pane, median: {:.0f} µs; without terminals: {:.0f}; a pseudo-terminal alone: {:.0f}\n",
      percentile(through, 50), percentile(without, 50), percentile(alone, 50));
}

void type_beside_flood(bench::Stand& stand) {
  constexpr int quiet_panes = 49;
  constexpr int rounds = 5;
  // The client lets other panes wait while somebody types without a pause.
  constexpr milliseconds pause{400};
  bench::Stand::Pane flooding = stand.open_pane();
  std::vector<bench::Stand::Pane> panes;
  // All the panes start cat without waiting. The pause in run_cat() after the loop, and the second
  // after the flood starts, then serve all 49.
  for (int i = 0; i < quiet_panes; ++i) {
    panes.push_back(stand.open_pane());
    panes.back().type("exec cat\n");
  }
  run_cat(panes.back());
  flooding.type("exec yes 'the quick brown fox jumps over the lazy dog'\n");
  std::this_thread::sleep_for(std::chrono::seconds(1));

  // The count and the clock start together, once the flood has had a second to get going, so that
  // their quotient is its speed during the keys.
  uint64_t before = flooding.output();
  Clock::time_point start = Clock::now();
  BareTerminal terminal;
  std::vector<Microseconds> times;
  std::vector<Microseconds> alone;
  for (int round = 0; round < rounds; ++round) {
    // 5 rounds over 49 panes give 245 keys. At 400 ms before each, this takes somewhat more than
    // 98 seconds.
    for (const bench::Stand::Pane& pane : panes) {
      times.push_back(time(pause, [&] { press_key(pane); }));
      // No pause here: the bare terminal is measured right after the pane, under the same load.
      alone.push_back(time({}, [&] { terminal.press_key(); }));
    }
  }
  std::chrono::duration<double, std::micro> passed = Clock::now() - start;
  // Bytes per microsecond are megabytes per second: 500,000,000 bytes in 5,000,000 µs are 100
  // MB/s.
  fmt::print("{} panes beside one that writes {:.0f} MB/s\n", quiet_panes,
             static_cast<double>(flooding.output() - before) / passed.count());
  fmt::print("  median: {:.0f} µs; 99% under {:.0f}; a pseudo-terminal alone: {:.0f}, {:.0f}\n",
             percentile(times, 50), percentile(times, 99), percentile(alone, 50),
             percentile(alone, 99));
}

}  // namespace

int main() {
  BareRoad bare;
  bench::Stand stand;
  compare_roads(stand, bare);
  type_beside_flood(stand);
}
