// A web server of a test's own, on this machine, that answers as the test says:
//
//   AnsweringServer server([](std::string_view path) { return "HTTP/1.1 404 Not Found\r\n\r\n"; });
//   https_get({"localhost", server.port(), server.roots()}, "/latest", "test", patience);
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <thread>

#include "platform/os/wait.h"
#include "platform/web/certificate.h"
#include "platform/web/tls.h"

namespace platform {

class AnsweringServer {
 public:
  /// The whole answer to a request for the path, head and all.
  using Answer = std::function<std::string(std::string_view path)>;
  explicit AnsweringServer(Answer answer);
  ~AnsweringServer();

  uint16_t port() const { return port_; }
  std::string origin() const { return "https://localhost:" + std::to_string(port_); }
  const std::string& roots() const { return identity_.pem; }

 private:
  void serve(const Listener& listener) const;

  const Answer answer_;
  const TlsIdentity identity_;
  const Wake stop_;
  uint16_t port_ = 0;
  std::thread thread_;
};

}  // namespace platform
