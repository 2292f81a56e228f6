/*
 * Serves filler bytes on a loopback port, to one client after another, and fetches such a stream
 * through the plain pipes of an `ssh` that is told to connect to that port.
 */
#include "corvel/ssh/testing/plain_road.h"

#include <algorithm>
#include <chrono>
#include <string>

namespace corvel {

PlainSource::PlainSource(size_t size)
    : listener_(platform::network().listen({.ip = {127, 0, 0, 1}}).value()),
      thread_([this, size](const std::stop_token& stop) { serve(stop, size); }) {}

void PlainSource::serve(const std::stop_token& stop, size_t size) const {
  const std::string piece(std::min<size_t>(size, 1 << 16), 'x');
  // The wait lasts 10 ms at most, so a stop is noticed soon even if nobody connects.
  while (!stop.stop_requested()) {
    (void)platform::wait_for(listener_.descriptor(), platform::Want::Read,
                             base::Instant::clock::now() + std::chrono::milliseconds(10));
    auto client = listener_.accept();
    // Whole pieces are sent: a size of 100,000 becomes two of 65,536.
    for (size_t sent = 0; client && sent < size; sent += piece.size())
      (void)client->write_all(piece);
  }
}

void read_over_plain_ssh(const SshServer& server, const platform::SocketAddress& source,
                         size_t size) {
  SshCommand command =
      build_key_only_command(locate_openssh_client().value(), server.target, server.key, source)
          .value();
  command.command.input = command.command.output = platform::Stream::Pipe;
  platform::Child ssh = platform::start_child(command.command).value();
  read_all(*ssh.output, size);
}

}  // namespace corvel
