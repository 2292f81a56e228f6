// Somebody types into a terminal behind a gateway while things go wrong.
#include <gtest/gtest.h>

#include <chrono>
#include <cstdlib>
#include <functional>
#include <sstream>
#include <thread>
#include <vector>

#include "base/instant.h"
#include "peers/gateway/testing/gateway_process.h"
#include "peers/gateway/testing/running_brain.h"
#include "peers/gateway/testing/typist.h"
#include "testing/home.h"

namespace gateway {
namespace {

using base::Instant;
using std::chrono::milliseconds;
using std::chrono::seconds;

// The shell's `cat` writes the numbers that arrive to a file in `home`, and typed() reads them
// there, past the gateway.
struct FaultTest : testing::Test {
  FaultTest() {
    brain.emplace("one");
    gateway.emplace(home / "gateway", "one");
  }

  /// The numbers that the shell got, once the last one is there.
  std::vector<int> typed(int last) {
    std::vector<int> numbers;
    for (Instant end = Instant::clock::now() + seconds(20); Instant::clock::now() < end;) {
      std::istringstream lines(testing::read_file(home / "typed"));
      // Each look reads the file from its start, so the numbers of the look before have to go.
      numbers.clear();
      for (std::string line; std::getline(lines, line);) {
        numbers.push_back(std::atoi(line.c_str()));
        // Fails for a line that isn't a plain number: an empty one gives 0, and "0" is not "".
        EXPECT_EQ(line, std::to_string(numbers.back())) << "typed in part";
      }
      if (!numbers.empty() && std::ranges::find(numbers, last) != numbers.end()) return numbers;
      std::this_thread::sleep_for(milliseconds(5));
    }
    ADD_FAILURE() << last << " has not arrived";
    return numbers;
  }

  testing::Home home;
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
         // Goes on only once the client has lost the connection; a shorter stop might pass without
         // any break.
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
    // On a thread of its own, so that the fault falls among the keys typed meanwhile.
    std::thread harm(fault.happens);
    typist.type_up_to(last += 300);
    harm.join();
    // The 50 numbers after this go over a new connection, so the last of them has to arrive even
    // where the fault cost some keys.
    typist.connect();
    typist.type_up_to(last += 50);
    std::vector<int> after = typed(last - 1);
    auto sorted = after;
    // adjacent_find() sees only neighbours, and sorting makes neighbours of equal numbers.
    std::ranges::sort(sorted);
    EXPECT_EQ(std::ranges::adjacent_find(sorted), sorted.end()) << "typed twice";
    // 300 numbers during the fault and 50 after it: `last` goes from 100 to 400 to 450 in the
    // first round, and a fault that loses nothing adds exactly 350.
    if (!fault.loses_keys) EXPECT_EQ(after.size() - before.size(), 350);
    before = std::move(after);
  }
}

}  // namespace
}  // namespace gateway
