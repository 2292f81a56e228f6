/*
 * Binds a socket to a loopback port of the system's choice and never listens on it, so the number
 * stays taken as long as the object lives.
 */
#include "peers/gateway/testing/own_port.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <sys/socket.h>

#include "base/fatal.h"

namespace gateway {

OwnPort::OwnPort() : socket_(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
  const int on = 1;
  setsockopt(socket_.number(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  // The port stays zero, so bind picks a free one; getsockname then writes the picked one in here.
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  auto* place = reinterpret_cast<sockaddr*>(&address);
  socklen_t length = sizeof address;
  if (bind(socket_.number(), place, length) != 0 ||
      getsockname(socket_.number(), place, &length) != 0)
    base::fatal("there is no free port");
  number_ = ntohs(address.sin_port);
}

}  // namespace gateway
