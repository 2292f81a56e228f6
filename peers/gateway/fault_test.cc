// Somebody types into a terminal behind a gateway while things go wrong.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <sstream>
#include <thread>
#include <vector>

#include "headless/mux/open_pane.h"
#include "headless/terminal/glass_pane.h"
#include "peers/gateway/testing/gateway_process.h"
#include "peers/gateway/testing/running_brain.h"
#include "platform/os/network.h"
#include "testing/temp_folder.h"

namespace gateway {
namespace {

using base::Instant;
using headless::MuxConnection;
using std::chrono::milliseconds;
using std::chrono::seconds;

/// Types the numbers from 0 on, a line each, and connects again whenever that is needed.
class Typist {
 public:
  explicit Typist(const TestDevice& device) : device_(device) {}

  void type_up_to(int end) {
    while (next_ < end) {
      // Whether it arrived or not: a number is never typed twice.
      std::string line = fmt::format("{}\n", next_++);
      if (!pane_.link->send_input(line)) connect();
      std::this_thread::sleep_for(milliseconds(1));  // a person's pace
    }
  }
  void connect();
  void type(std::string_view text) { ASSERT_TRUE(pane_.link->send_input(text)); }
  bool is_connected() const { return !host_.connection->is_lost(); }

 private:
  bool try_to_connect();

  const TestDevice& device_;
  headless::PaneHost host_{nullptr, nullptr, std::make_shared<headless::ResendStore>()};
  headless::OpenedPane pane_;
  std::string pane_id_;
  int next_ = 0;
};

void Typist::connect() {
  for (Instant end = Instant::clock::now() + seconds(60); Instant::clock::now() < end;) {
    if (try_to_connect()) return;
    std::this_thread::sleep_for(milliseconds(20));  // as a worker does between two tries
  }
  FAIL() << "there is no way back";
}

bool Typist::try_to_connect() {
  // A gateway that is stopped takes the connection and says nothing.
  Instant deadline = Instant::clock::now() + seconds(2);
  auto address = platform::SocketAddress::parse(device_.address).value();
  auto socket = platform::network().connect(address, deadline);
  if (!socket) return false;
  auto link = open_gateway_link(headless::ConnectedRoad{*std::move(socket), deadline},
                                device_.access, {}, nullptr);
  if (!link) {
    EXPECT_TRUE(link.error().retryable) << link.error().text;
    return false;
  }
  headless::ConnectOptions options{
      .liveness = {.write_idle_ping = milliseconds(100), .stall_limit = seconds(1)}};
  auto connected =
      MuxConnection::connect(link->transport, mux_proto::ClientHello::create("main"), {}, options);
  if (!connected) return false;
  host_.connection = *connected;
  host_.panes = std::make_shared<headless::PaneRegistry>();
  if (pane_id_.empty()) {
    auto space =
        host_.connection->request("space.create", json::Object{{"label", "w"}}, seconds(9));
    pane_id_ = *space->find("root_pane")->find_string("pane_id");
  }
  auto mirror = std::make_shared<headless::GlassPane>(
      headless::PaneIdentity{.pane_id = pane_id_}, 80, 24,
      std::make_shared<headless::WakeSignal>([] { return true; }));
  auto opened = open_pane(host_, mirror, pane_id_, {}, 1, headless::OpenSize::Claim);
  if (!opened) return false;
  pane_ = *std::move(opened);
  return true;
}

struct FaultTest : testing::Test {
  FaultTest() {
    setenv("HOME", home.path().c_str(), 1);
    setenv("SHELL", "/bin/sh", 1);
    brain.emplace("one");
    gateway.emplace(home / "gateway", "one");
  }

  /// The numbers that the shell got, once the last one is there.
  std::vector<int> typed(int last) {
    std::vector<int> numbers;
    for (Instant end = Instant::clock::now() + seconds(20); Instant::clock::now() < end;) {
      std::istringstream lines(testing::read_file(home / "typed"));
      numbers.clear();
      for (std::string line; std::getline(lines, line);) {
        numbers.push_back(std::atoi(line.c_str()));
        EXPECT_EQ(line, std::to_string(numbers.back())) << "typed in part";
      }
      if (!numbers.empty() && std::ranges::find(numbers, last) != numbers.end()) return numbers;
      std::this_thread::sleep_for(milliseconds(5));
    }
    ADD_FAILURE() << last << " has not arrived";
    return numbers;
  }

  testing::TempFolder home;
  std::optional<RunningBrain> brain;
  std::optional<GatewayProcess> gateway;
};

TEST_F(FaultTest, EachKeyArrivesOnceOrNotAtAll) {
  Typist typist(gateway->device());
  typist.connect();
  typist.type("stty -echo; cat > typed\n");
  // While output runs.
  typist.type_up_to(100);

  struct Fault {
    const char* name;
    std::function<void()> happens;
    bool loses_keys = true;
  };
  const Fault faults[] = {
      {"the gateway is killed and started again", [&] { gateway->start(); }},
      {"the gateway stops for a while",
       [&] {
         gateway->pause();
         while (typist.is_connected()) std::this_thread::sleep_for(milliseconds(5));
         gateway->resume();
       }},
      {"the brain makes way for a newer one", [&] { (*brain)->upgrade(); }, false},
  };
  int last = 100;
  std::vector<int> before = typed(last - 1);
  for (const Fault& fault : faults) {
    SCOPED_TRACE(fault.name);
    std::thread harm(fault.happens);
    typist.type_up_to(last += 300);
    harm.join();
    typist.connect();
    typist.type_up_to(last += 50);
    std::vector<int> after = typed(last - 1);
    auto sorted = after;
    std::ranges::sort(sorted);
    EXPECT_EQ(std::ranges::adjacent_find(sorted), sorted.end()) << "typed twice";
    if (!fault.loses_keys) EXPECT_EQ(after.size() - before.size(), 350);
    before = std::move(after);
  }
}

}  // namespace
}  // namespace gateway
