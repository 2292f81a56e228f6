// What the way over SSH costs beside the same `ssh -W` with plain pipes.
#include <benchmark/benchmark.h>

#include <array>
#include <thread>

#include "base/fatal.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "corvel/ssh/tunnel.h"
#include "platform/os/network.h"

namespace corvel {
namespace {

using platform::SocketAddress;

constexpr size_t stream_size = 256 << 20;

const SshServer& server() {
  static auto started = SshServer::start();
  if (!started) base::fatal("{}", started.error().text);
  return *started;
}

/// Sends a stream to everybody who connects.
class Source {
 public:
  explicit Source(size_t size)
      : thread_([this, size](const std::stop_token& stop) {
          const std::string piece(std::min<size_t>(size, 1 << 16), 'x');
          while (!stop.stop_requested()) {
            (void)platform::wait_for(listener_.descriptor(), platform::Want::Read,
                                     base::Instant::clock::now() + std::chrono::milliseconds(10));
            auto client = listener_.accept();
            for (size_t sent = 0; client && sent < size; sent += piece.size())
              (void)client->write_all(piece);
          }
        }) {}
  SocketAddress address() const { return listener_.address().value(); }

 private:
  platform::Listener listener_ = platform::network().listen({.ip = {127, 0, 0, 1}}).value();
  std::jthread thread_;
};

void read_all(const auto& pipe, size_t size) {
  static std::array<char, 1 << 16> buffer;
  for (size_t count = 0; count < size;) {
    size_t read = pipe.read(buffer).value();
    if (read == 0) base::fatal("the stream ended after {} bytes", count);
    count += read;
  }
}

void read_through_tunnel(const SocketAddress& source, size_t size) {
  SshDeadline deadline{base::Instant::clock::now() + std::chrono::seconds(10)};
  SshTunnel tunnel = open_ssh_gateway_tunnel(locate_openssh_client().value(), server().target,
                                             server().key, source, deadline)
                         .value();
  read_all(tunnel.take_socket(), size);
}

void read_through_pipe(const SocketAddress& source, size_t size) {
  SshCommand command =
      build_key_only_command(locate_openssh_client().value(), server().target, server().key, source)
          .value();
  command.command.input = command.command.output = platform::Stream::Pipe;
  platform::Child ssh = platform::start_child(command.command).value();
  read_all(*ssh.output, size);
}

void run(benchmark::State& state, void (*read)(const SocketAddress&, size_t)) {
  const auto size = static_cast<size_t>(state.range(0));
  Source source(size);
  for (auto _ : state) read(source.address(), size);
  state.SetBytesProcessed(state.iterations() * state.range(0));
}

BENCHMARK_CAPTURE(run, first_byte_tunnel, read_through_tunnel)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(run, first_byte_pipe, read_through_pipe)
    ->Arg(1)
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);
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
