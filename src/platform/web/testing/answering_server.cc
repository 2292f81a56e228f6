/*
 * Answers one connection after another on a thread of its own, until the destructor stops it. The
 * constructor starts that thread last, because serve uses the answer, the identity and the wake
 * from then on.
 */
#include "platform/web/testing/answering_server.h"

#include <utility>

#include "platform/os/network.h"
#include "platform/web/received_head.h"
#include "platform/web/testing/connected_pair.h"

namespace platform {

AnsweringServer::AnsweringServer(Answer answer)
    : answer_(std::move(answer)),
      identity_(create_tls_identity("localhost").value()),
      stop_(Wake::create().value()) {
  // Port 0 lets the system pick a free one, which the listener then tells.
  Listener listener = network().listen(*SocketAddress::parse("127.0.0.1:0")).value();
  port_ = listener.address().value().port;
  thread_ = std::thread([this, listener = std::move(listener)] { serve(listener); });
}

AnsweringServer::~AnsweringServer() {
  // Without this first, joining would wait for a loop that doesn't end.
  stop_.set();
  thread_.join();
}

void AnsweringServer::serve(const Listener& listener) const {
  while (wait_for(listener.descriptor(), Want::Read, {}, &stop_) == Waited::Ready) {
    auto socket = listener.accept();
    if (!socket) continue;
    auto stream = TlsStream::accept(*std::move(socket), identity_, test_patience());
    if (!stream) continue;
    auto request = receive_head(*stream, test_patience());
    if (!request) continue;
    std::string_view path = request->head.first_line;
    // "GET /3 HTTP/1.1" loses "GET ", and the part up to the next space is "/3".
    path.remove_prefix(path.find(' ') + 1);
    (void)stream->send(answer_(path.substr(0, path.find(' '))), test_patience());
    stream->close();
  }
}

}  // namespace platform
