// Messages over an encrypted connection, as client and as server.
//
//   auto [socket, answer] = TRY(open_websocket(std::move(tls), {.host = "example.org"}, patience));
//   TRY(socket.send(WebSocket::Text, R"({"t":"hello"})", patience));
//   WebSocket::Message reply = TRY(socket.receive(patience));
//
// Whoever serves several things at once uses read(), write() and flush(), which never wait.
// One thread at a time uses a WebSocket; any thread may shut its socket down.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/web/http_head.h"
#include "platform/web/tls.h"

namespace platform {

class WebSocket {
 public:
  enum Kind { Text, Binary };
  struct Message {
    Kind kind = Text;
    std::string bytes;
  };
  enum class Side { Client, Server };

  /// Both sides have agreed to speak so on this stream. `early` is what came behind the agreement.
  WebSocket(TlsStream stream, Side side, std::string early = {});
  WebSocket(WebSocket&&) noexcept;
  WebSocket& operator=(WebSocket&&) noexcept;
  ~WebSocket();

  /// A longer message from the other side is an error. 1 MiB unless somebody sets another.
  void limit_messages(size_t bytes);

  // ---- Without waiting ----

  /// The next message, none while it isn't there. Pings are answered by themselves. Errors:
  /// "not connected" when the other side has closed, "unexpected end" when it went without
  /// that, "too large" when it said too much at once, "invalid data" when it broke the rules, and
  /// those of the connection.
  base::Result<std::optional<Message>> read();
  /// Takes the whole message; flush() sends it.
  base::Result<> write(Kind kind, std::string_view bytes);
  /// The same for a sign of life that nobody answers. An SSH server on the way holds back the
  /// second of two short messages until the first is acknowledged, which a silent system does some
  /// 40 ms later; with this it is done at once.
  base::Result<> write_sign();
  /// Sends as much as the socket takes.
  base::Result<> flush();
  /// How many bytes wait for the next flush().
  size_t unsent() const;

  // ---- The same with waiting ----

  base::Result<Message> receive(const Patience& patience);
  base::Result<> send(Kind kind, std::string_view bytes, const Patience& patience);
  /// Returns once read() or flush() may get on.
  base::Result<> await_change(const Patience& patience) const;

  // ---- The end ----

  /// Why one hangs up, as the other side is told.
  enum Reason : uint16_t { Done = 1000, WrongContent = 1007 };
  /// Tells the other side that this was all, as far as that goes without waiting, and shuts the
  /// socket down.
  void close(Reason reason = Done);
  /// The same once the other side has got everything. What it still says is dropped.
  void finish(const Patience& patience);
  const Socket& socket() const;

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// ---- The agreement ----

struct UpgradeRequest {
  /// The host as the address names it, with its port unless that is 443.
  std::string host;
  std::string path = "/";
  /// Fields besides those that every request has.
  HttpFields fields;
};
struct OpenedWebSocket {
  WebSocket socket;
  /// The server's answer.
  HttpFields fields;
};
/// Where the server answers with a refusal, the error is "invalid data" and its number is the HTTP
/// status; 0 where it doesn't speak HTTP or WebSocket.
base::Result<OpenedWebSocket> open_websocket(TlsStream stream, const UpgradeRequest& request,
                                             const Patience& patience);

/// A client that asks for a WebSocket.
struct UpgradeOffer {
  TlsStream stream;
  std::string path;
  HttpFields fields;

  /// Agrees, with these fields in the answer besides the usual ones.
  base::Result<WebSocket> accept(const HttpFields& answer, const Patience& patience) &&;
  /// Answers with an HTTP status such as "403 Forbidden" and hangs up.
  void refuse(std::string_view status, const Patience& patience) &&;
};
/// Whoever asks for anything else is refused.
base::Result<UpgradeOffer> receive_upgrade(TlsStream stream, const Patience& patience);

}  // namespace platform
