// A file from a web server:
//
//   HttpsReply reply = TRY(https_get({.host = "example.org"}, "/latest", "app/1.0", patience));
//   while (size_t count = TRY(reply.read(buffer, patience))) ...
//
// Only success counts: where a server wants to send the client elsewhere, that is an error.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/web/tls.h"

namespace platform {

struct HttpsServer {
  std::string host;
  uint16_t port = 443;
  /// The authorities that may vouch for the host, as PEM blocks. None: those of the system.
  std::optional<std::string> roots = {};
};
/// Reads "https://example.org" or "https://example.org:8443"; none for any other text.
std::optional<HttpsServer> read_https_origin(std::string_view text);

class HttpsReply {
 public:
  HttpsReply(TlsStream stream, std::string early, std::optional<uint64_t> length, bool in_chunks)
      : stream_(std::move(stream)),
        early_(std::move(early)),
        length_(length),
        left_(length),
        is_in_chunks_(in_chunks) {}

  /// How many bytes the server has announced; none where it hasn't.
  std::optional<uint64_t> length() const { return length_; }
  /// Some of the bytes; 0 at the end. "Unexpected end" when the server hung up before it.
  base::Result<size_t> read(std::span<char> buffer, const Patience& patience);

 private:
  base::Result<size_t> receive(std::span<char> buffer, const Patience& patience);
  /// A line that tells of the next chunk, or ends one.
  base::Result<std::string> receive_line(const Patience& patience);
  base::Result<> open_chunk(const Patience& patience);

  TlsStream stream_;
  /// Bytes that came with the head.
  std::string early_;
  const std::optional<uint64_t> length_;
  /// How many bytes the reply or its open chunk still has. None: all until the server hangs up.
  std::optional<uint64_t> left_;
  bool is_in_chunks_;
  bool has_begun_ = false;
};

/// Where the server refuses, the error is "invalid data" and its number is the HTTP status.
/// Resolving the host's name may take longer than the patience, and can't be called off.
base::Result<HttpsReply> https_get(const HttpsServer& server, std::string_view path,
                                   std::string_view user_agent, const Patience& patience);

/// The authorities that this system trusts, as PEM blocks.
base::Result<std::string> system_roots();

}  // namespace platform
