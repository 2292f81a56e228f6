/*
 * Fetches something over HTTPS with a single GET and hands its content out piece by piece.
 * https_get connects, sends the request, reads the head and refuses any status outside 200 to 299;
 * then it settles how the content ends: by chunks, by an announced length or when the server hangs
 * up. HttpsReply::read serves the bytes that came with the head before those of the stream. left_
 * counts what is still due, and with chunks open_chunk fills it anew each time it has run down to
 * 0.
 */
#include "platform/web/https_get.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <utility>

#include "base/decimal.h"
#include "platform/os/disk.h"
#include "platform/os/network.h"
#include "platform/web/received_head.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

std::unexpected<base::Error> broken_reply() {
  return base::fail(ErrorKind::InvalidData, "the server's answer is damaged");
}

/// Tries the host's addresses in turn. One that is silent leaves time for those behind it.
Result<Socket> reach(const HttpsServer& server, const Patience& patience) {
  auto addresses = TRY(network().resolve(server.host, server.port));
  // This stays the result when the list of addresses is empty.
  Result<Socket> socket = base::fail(ErrorKind::NotFound, "the host has no address");
  for (size_t i = 0; i < addresses.size() && !socket; ++i) {
    auto deadline = base::Instant::max();
    if (patience.deadline) {
      const auto now = base::Instant::clock::now();
      const auto left = static_cast<int>(addresses.size() - i);
      // An even share of what is left. With 30 seconds and three addresses the first gets 10; if
      // it uses them up, the second gets half of 20, and the last all that remains. An address
      // that fails at once leaves its share to the others.
      deadline = now + (*patience.deadline - now) / left;
    }
    socket = network().connect(addresses[i], deadline);
  }
  return socket;
}

}  // namespace

std::optional<HttpsServer> read_https_origin(std::string_view text) {
  constexpr std::string_view scheme = "https://";
  if (!text.starts_with(scheme)) return std::nullopt;
  text.remove_prefix(scheme.size());
  HttpsServer server;
  // The last colon counts, so in "a:b:80" the host would be "a:b", which the check below refuses
  // for its colon.
  if (size_t colon = text.rfind(':'); colon != text.npos) {
    auto port = base::decimal<uint16_t>(text.substr(colon + 1));
    if (!port || *port == 0) return std::nullopt;
    server.port = *port;
    text = text.substr(0, colon);
  }
  if (text.empty() || text.find_first_of("/:@?# \t\r\n") != text.npos) return std::nullopt;
  server.host = text;
  return server;
}

Result<std::string> system_roots() {
  return read_file("/etc/ssl/certs/ca-certificates.crt");  // as Debian keeps them
}

Result<HttpsReply> https_get(const HttpsServer& server, std::string_view path,
                             std::string_view user_agent, const Patience& patience) {
  std::string roots = server.roots ? *server.roots : TRY(system_roots());
  TlsStream stream = TRY(TlsStream::connect(TRY(reach(server, patience)),
                                            NamedServer{server.host, std::move(roots)}, patience));
  const std::string port = server.port == 443 ? "" : fmt::format(":{}", server.port);
  // Nothing here unpacks content, hence "identity". "close" makes the server hang up after its
  // answer, which is the only end that content without a length or chunks has.
  TRY(stream.send(write_http_head({fmt::format("GET {} HTTP/1.1", path),
                                   {{"Host", server.host + port},
                                    {"User-Agent", std::string(user_agent)},
                                    {"Accept-Encoding", "identity"},
                                    {"Connection", "close"}}}),
                  patience));

  auto [head, rest] = TRY(receive_head(stream, patience));
  const long status = http_status(head.first_line);
  if (status < 200 || status > 299) {
    return base::fail(ErrorKind::InvalidData,
                      fmt::format("the server answered \"{}\"", head.first_line), status);
  }
  // Chunks win: a Content-Length beside them is ignored, and length() then gives none.
  const bool in_chunks = head.fields.lists("Transfer-Encoding", "chunked");
  std::optional<uint64_t> length;
  if (!in_chunks && !head.fields.all("Content-Length").empty()) {
    // Two such fields give none here, even if they agree, and are refused just like a value that
    // is no number.
    auto text = head.fields.only("Content-Length");
    if (text) length = base::decimal<uint64_t>(*text);
    if (!length) return broken_reply();
  }
  return HttpsReply(std::move(stream), std::move(rest), length, in_chunks);
}

// ---- The content ----

Result<size_t> HttpsReply::receive(std::span<char> buffer, const Patience& patience) {
  if (early_.empty()) return stream_.receive(buffer, patience);
  const size_t count = std::min(early_.size(), buffer.size());
  std::copy_n(early_.begin(), count, buffer.begin());
  early_.erase(0, count);
  return count;
}

Result<std::string> HttpsReply::receive_line(const Patience& patience) {
  constexpr size_t longest_line = 1024;
  size_t end;
  while ((end = early_.find("\r\n")) == early_.npos) {
    // Looked at only while no line end is there: content that came along behind a line may make
    // early_ longer than this.
    if (early_.size() > longest_line) return broken_reply();
    std::array<char, 4096> buffer;
    const size_t count = TRY(stream_.receive(buffer, patience));
    if (count == 0) return base::fail(ErrorKind::UnexpectedEnd, "the server hung up");
    early_.append(buffer.data(), count);
  }
  std::string line = early_.substr(0, end);
  early_.erase(0, end + 2);
  return line;
}

Result<> HttpsReply::open_chunk(const Patience& patience) {
  // The data of a chunk is followed by a line break of its own. From the second chunk on it is
  // still unread, and has to show up as an empty line before the next size.
  if (std::exchange(has_begun_, true) && !TRY(receive_line(patience)).empty())
    return broken_reply();
  const std::string line = TRY(receive_line(patience));
  uint64_t size = 0;
  auto [end, error] = std::from_chars(line.data(), line.data() + line.size(), size, 16);
  // The size is hexadecimal and may have something behind it: "A;x=1" opens a chunk of ten bytes.
  // An empty line has no digits and is refused.
  if (error != std::errc{} || (end != line.data() + line.size() && *end != ';' && *end != ' '))
    return broken_reply();
  left_ = size;
  // left_ stays 0, so later reads return 0 without touching the stream.
  if (size == 0) is_in_chunks_ = false;  // that was the last one
  return {};
}

Result<size_t> HttpsReply::read(std::span<char> buffer, const Patience& patience) {
  if (is_in_chunks_ && left_.value_or(0) == 0) TRY(open_chunk(patience));
  const size_t wanted = std::min<uint64_t>(buffer.size(), left_.value_or(buffer.size()));
  if (wanted == 0) return 0;
  const size_t count = TRY(receive(buffer.first(wanted), patience));
  // Bytes were still due. Where left_ is none, the same 0 is the regular end.
  if (left_ && count == 0) return base::fail(ErrorKind::UnexpectedEnd, "the server hung up");
  if (left_) *left_ -= count;
  return count;
}

}  // namespace platform
