// How fast output gets through a tunnel, in messages as a gateway sends them.
#include <benchmark/benchmark.h>

#include <array>
#include <string>
#include <thread>

#include "headless/gateway/tunnel.h"
#include "platform/web/testing/connected_pair.h"

namespace headless {
namespace {

void receive_output(benchmark::State& state) {
  const std::string message(static_cast<size_t>(state.range(0)), 'x');
  auto [near, far] = platform::websocket_pair();
  auto transport = start_far_tunnel(std::move(near));
  std::thread gateway([&, &far = far] {
    while (far.send(platform::WebSocket::Binary, message, {})) continue;
  });
  std::array<char, 64 << 10> buffer;
  size_t received = 0;
  for (auto _ : state) {
    // An iteration ends once at least one more message's worth has come. A read may bring up to 64
    // KiB, so with 1 KiB messages it can cover many, and the bytes counted tell more than the
    // number of iterations.
    for (size_t end = received + message.size(); received < end;)
      received += transport->read(buffer).value();
  }
  state.SetBytesProcessed(static_cast<int64_t>(received));
  // The gateway thread sends until a send fails, so the join would not return without this.
  transport->close();
  gateway.join();
}
BENCHMARK(receive_output)->Arg(1 << 10)->Arg(16 << 10)->Arg(256 << 10)->UseRealTime();

}  // namespace
}  // namespace headless
