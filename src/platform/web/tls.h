// An encrypted connection, as client and as server.
//
//   TlsStream stream = TRY(TlsStream::connect(std::move(socket), PinnedServer{fingerprint}, {}));
//   TRY(stream.send("hello\n", {}));
//   size_t count = TRY(stream.receive(buffer, {}));
//
// Whoever serves several things at once uses read(), write() and flush(), which never wait.
// One thread at a time uses a stream; any thread may shut its socket down.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "platform/os/socket.h"
#include "platform/web/certificate.h"
#include "platform/web/patience.h"

namespace platform {

/// A server that shows exactly this certificate, whoever signed it and however old it is.
struct PinnedServer {
  /// SHA-256 of the certificate in 64 hexadecimal digits.
  std::string fingerprint;
};
/// A server whose certificate is made out to this host and leads to one of these authorities.
struct NamedServer {
  std::string host;
  /// Their certificates, one PEM block after the other.
  std::string roots;
};
using ExpectedServer = std::variant<PinnedServer, NamedServer>;

class TlsStream {
 public:
  /// Fails with "access denied" where somebody else answers than was expected.
  static base::Result<TlsStream> connect(Socket socket, const ExpectedServer& server,
                                         const Patience& patience);
  static base::Result<TlsStream> accept(Socket socket, const TlsIdentity& identity,
                                        const Patience& patience);
  TlsStream(TlsStream&&) noexcept;
  TlsStream& operator=(TlsStream&&) noexcept;
  ~TlsStream();

  // ---- Without waiting ----

  /// The bytes that are there, "would block" where there are none. 0 when the other side has said
  /// that it sends no more; "unexpected end" when it went without that.
  base::Result<size_t> read(std::span<char> buffer);
  /// Takes all bytes; flush() sends them.
  base::Result<> write(std::string_view bytes);
  /// Sends as much as the socket takes.
  base::Result<> flush();
  /// How many bytes wait for the next flush().
  size_t unsent() const;

  // ---- The same with waiting ----

  base::Result<size_t> receive(std::span<char> buffer, const Patience& patience);
  base::Result<> send(std::string_view bytes, const Patience& patience);
  /// Returns once something can be read or more of what is unsent can leave.
  base::Result<> await_change(const Patience& patience) const;

  /// Tells the other side that nothing more comes, as far as that goes without waiting.
  void close();
  const Socket& socket() const;

 private:
  struct State;
  explicit TlsStream(std::unique_ptr<State> state);

  std::unique_ptr<State> state_;
};

}  // namespace platform
