/*
 * Collects bytes from a TLS stream until the first empty line, has the text before it read as a
 * head, and hands on what came behind it, which is already the start of the content.
 */
#include "platform/web/received_head.h"

#include <array>

#include "base/decimal.h"

namespace platform {

using base::ErrorKind;
using base::Result;

Result<ReceivedHead> receive_head(TlsStream& stream, const Patience& patience) {
  constexpr size_t longest_head = 64 << 10;
  constexpr std::string_view head_end = "\r\n\r\n";
  std::string text;
  while (text.size() < longest_head) {
    std::array<char, 4096> buffer;
    size_t count = TRY(stream.receive(buffer, patience));
    if (count == 0) return base::fail(ErrorKind::UnexpectedEnd, "the other side hung up");
    text.append(buffer.data(), count);
    // Searches all the text again, since the four characters may be split between two reads.
    size_t end = text.find(head_end);
    if (end == text.npos) continue;
    auto head = read_http_head(std::string_view(text).substr(0, end));
    if (!head) break;
    return ReceivedHead{*std::move(head), text.substr(end + head_end.size())};
  }
  return base::fail(ErrorKind::InvalidData, "the other side doesn't speak HTTP");
}

long http_status(std::string_view first_line) {
  if (!first_line.starts_with("HTTP/1.1 ") && !first_line.starts_with("HTTP/1.0 ")) return 0;
  // The version and its space take nine characters: "HTTP/1.1 404 Not Found" gives 404.
  return base::decimal<uint16_t>(first_line.substr(9, 3)).value_or(0);
}

}  // namespace platform
