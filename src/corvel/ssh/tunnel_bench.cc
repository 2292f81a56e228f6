// What the way over SSH costs beside the same `ssh -W` with plain pipes.
#include <benchmark/benchmark.h>

#include "base/fatal.h"
#include "corvel/ssh/testing/plain_road.h"
#include "corvel/ssh/tunnel.h"

namespace corvel {
namespace {

using platform::SocketAddress;

// 268,435,456 bytes.
constexpr size_t stream_size = 256 << 20;

// Started by the first call and shared by all the benchmarks, so its start isn't repeated for
// each.
const SshServer& server() {
  static auto started = SshServer::start();
  if (!started) base::fatal("{}", started.error().text);
  return *started;
}

void read_through_tunnel(const SocketAddress& source, size_t size) {
  // Bounds the opening of the tunnel; the reading that follows has no time limit.
  SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(10)};
  SshTunnel tunnel = open_ssh_gateway_tunnel(locate_openssh_client().value(), server().target,
                                             server().key, source, deadline)
                         .value();
  read_all(tunnel.take_socket(), size);
}

void read_through_pipe(const SocketAddress& source, size_t size) {
  read_over_plain_ssh(server(), source, size);
}

// The argument is the number of bytes per pass. The source is made outside the loop and isn't
// timed, but each pass starts and logs in an `ssh` of its own.
void run(benchmark::State& state, void (*read)(const SocketAddress&, size_t)) {
  const auto size = static_cast<size_t>(state.range(0));
  PlainSource source(size);
  for (auto _ : state) read(source.address(), size);
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

// A single byte measures the setup. Real time is used because much of the work happens in other
// processes, whose CPU time wouldn't be counted here.
BENCHMARK_CAPTURE(run, first_byte_tunnel, read_through_tunnel)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, first_byte_pipe, read_through_pipe)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
// The setup is in this time too, but spread over the whole stream.
BENCHMARK_CAPTURE(run, stream_tunnel, read_through_tunnel)
    ->Arg(stream_size)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, stream_pipe, read_through_pipe)
    ->Arg(stream_size)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace corvel
