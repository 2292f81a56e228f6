// Plain bytes through the `ssh` that also carries terminals: what a way over SSH is measured by.
//
//   PlainSource source(64 << 20);
//   read_over_plain_ssh(server, source.address(), 64 << 20);
#pragma once
#include <cstddef>
#include <thread>

#include "base/fatal.h"
#include "corvel/ssh/testing/ssh_server.h"
#include "platform/os/network.h"

namespace corvel {

/// Sends a stream to everybody who connects.
class PlainSource {
 public:
  explicit PlainSource(size_t size);
  platform::SocketAddress address() const { return listener_.address().value(); }

 private:
  void serve(const std::stop_token& stop, size_t size) const;

  platform::Listener listener_;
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

/// Dials anew each time.
void read_over_plain_ssh(const SshServer& server, const platform::SocketAddress& source,
                         size_t size);

}  // namespace corvel
