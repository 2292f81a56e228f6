// How client and server agree on a WebSocket.
#include <fmt/format.h>
#include <openssl/sha.h>

#include <utility>

#include "base/base64.h"
#include "platform/os/random.h"
#include "platform/os/secrets.h"
#include "platform/web/received_head.h"
#include "platform/web/websocket.h"

namespace platform {

using base::ErrorKind;
using base::Result;

namespace {

/// What a server answers to prove that it has understood.
std::string accept_key(std::string_view key) {
  // The key goes in as the base64 text that was sent, not decoded. The suffix is the fixed one of
  // the WebSocket standard, so both sides reach the same answer.
  std::string text = std::string(key) + "258EAFA5-E914-47DA-95CA-C5AB0DC85B11";
  // SHA1() writes 20 bytes into this string, so it needs its full length beforehand; as base64
  // they become 28 characters.
  std::string digest(SHA_DIGEST_LENGTH, '\0');
  SHA1(reinterpret_cast<const unsigned char*>(text.data()), text.size(),
       reinterpret_cast<unsigned char*>(digest.data()));
  return base::encode_base64(digest);
}

void add_all(HttpFields& fields, const HttpFields& more) {
  fields.insert(fields.end(), more.begin(), more.end());
}

}  // namespace

// Takes the stream over: after an error the caller has no connection left to try again on.
Result<OpenedWebSocket> open_websocket(TlsStream stream, const UpgradeRequest& request,
                                       const Patience& patience) {
  std::string key = base::encode_base64(TRY(random_bytes(16)));
  HttpHead head{fmt::format("GET {} HTTP/1.1", request.path),
                {{"Host", request.host},
                 {"Connection", "Upgrade"},
                 {"Upgrade", "websocket"},
                 {"Sec-WebSocket-Version", "13"},
                 {"Sec-WebSocket-Key", key}}};
  add_all(head.fields, request.fields);
  std::string text = write_http_head(head);
  // The result is looked at only after the wiping, which has to happen after a failed send too.
  // The local key is a separate copy and stays readable for the check of the answer.
  Result<> sent = stream.send(text, patience);
  // The fields may hold a password or a key.
  wipe(text);
  for (auto& [name, value] : head.fields) wipe(value);
  TRY(std::move(sent));

  ReceivedHead answer = TRY(receive_head(stream, patience));
  const HttpFields& fields = answer.head.fields;
  long status = http_status(answer.head.first_line);
  // The status becomes the number of the error, so that a caller can tell 401 from 429.
  if (status != 101) {
    return base::fail(ErrorKind::InvalidData,
                      fmt::format("the server answered \"{}\"", answer.head.first_line), status);
  }
  // The head built above names no extension, and one could change how frames are read, so an
  // answer that lists one is refused.
  if (!fields.lists("Upgrade", "websocket") || !fields.lists("Connection", "Upgrade") ||
      fields.only("Sec-WebSocket-Accept") != accept_key(key) ||
      !fields.all("Sec-WebSocket-Extensions").empty()) {
    return base::fail(ErrorKind::InvalidData, "the server doesn't speak WebSocket");
  }
  // Frames may come right behind the server's head and be read along with it; they go on as rest.
  // Only rest is moved out, so fields still refers to an intact head.
  return OpenedWebSocket{
      WebSocket(std::move(stream), WebSocket::Side::Client, std::move(answer.rest)), fields};
}

Result<UpgradeOffer> receive_upgrade(TlsStream stream, const Patience& patience) {
  ReceivedHead request = TRY(receive_head(stream, patience));
  const auto& [line, fields] = request.head;
  // The stream moves in before the checks because refuse() answers through it.
  UpgradeOffer offer{std::move(stream), {}, fields};
  size_t path_end = line.rfind(" HTTP/1.1");
  // In "GET HTTP/1.1" the match is at 3, and the length taken below would wrap around. Bytes
  // behind the head are refused since accept() hands none on.
  if (!line.starts_with("GET ") || path_end == line.npos || path_end < 4 ||
      !fields.lists("Upgrade", "websocket") || fields.only("Sec-WebSocket-Version") != "13" ||
      !fields.only("Sec-WebSocket-Key") || !request.rest.empty()) {
    std::move(offer).refuse("400 Bad Request", patience);
    return base::fail(ErrorKind::InvalidData, "the client asked for no WebSocket");
  }
  // For "GET /live HTTP/1.1" path_end is 9, which leaves five characters from 4 on: "/live".
  offer.path = line.substr(4, path_end - 4);
  return offer;
}

// Relies on receive_upgrade() having found the key, which is dereferenced here without a check.
Result<WebSocket> UpgradeOffer::accept(const HttpFields& answer, const Patience& patience) && {
  HttpHead head{"HTTP/1.1 101 Switching Protocols",
                {{"Connection", "Upgrade"},
                 {"Upgrade", "websocket"},
                 {"Sec-WebSocket-Accept", accept_key(*fields.only("Sec-WebSocket-Key"))}}};
  add_all(head.fields, answer);
  TRY(stream.send(write_http_head(head), patience));
  return WebSocket(std::move(stream), WebSocket::Side::Server);
}

void UpgradeOffer::refuse(std::string_view status, const Patience& patience) && {
  HttpHead head{fmt::format("HTTP/1.1 {}", status), {{"Connection", "close"}}};
  (void)stream.send(write_http_head(head), patience);  // a client that went needs no answer
  stream.close();
}

}  // namespace platform
