// Frames on their way to a client. They wait here while its socket is full.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "mux_proto/frame.h"
#include "platform/os/socket.h"

namespace brain {

class Outbox {
 public:
  void add(uint32_t stream, const mux_proto::Message& message) {
    append_frame(bytes_, stream, message);
  }
  void add_bytes(std::string_view bytes) { bytes_ += bytes; }

  /// Writes what the socket takes now. Fails when the client is gone.
  base::Result<> write_to(const platform::Socket& socket);
  /// What waits.
  std::string_view bytes() const { return std::string_view(bytes_).substr(written_); }
  size_t size() const { return bytes_.size() - written_; }
  bool empty() const { return size() == 0; }

 private:
  std::string bytes_;
  size_t written_ = 0;
};

}  // namespace brain
