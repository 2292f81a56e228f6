/*
 * Runs encrypted streams and WebSockets against each other over connected pairs, with both ends in
 * one process. The stream tests cover who is accepted as server, how a connection ends and how
 * waiting ends. The message tests send either through two WebSockets or from a bare TlsStream,
 * which can write bytes that no WebSocket would. The agreement tests put the two halves of the
 * handshake on two threads, because each waits for the other.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <future>
#include <string>
#include <utility>

#include "platform/web/testing/connected_pair.h"

namespace platform {
namespace {

using base::ErrorKind;
using base::Result;

TEST(Tls, OnlyTheExpectedServerIsSpokenTo) {
  // The test certificate signs itself, so it can serve as its own root.
  const std::string roots = test_identity().pem;
  // Made out to the same host, so that only the missing signature can give it away.
  const std::string strangers = create_tls_identity("gateway.test").value().pem;
  std::string loud = test_fingerprint();
  for (char& c : loud) c = static_cast<char>(std::toupper(c));
  std::string other = test_fingerprint();
  // Changes one digit and keeps it hexadecimal: a 0 becomes 1, anything else 0.
  other[0] = other[0] == '0' ? '1' : '0';

  struct Case {
    const char* name;
    ExpectedServer expected;
    // Empty where the handshake must succeed, otherwise a part of the error's text.
    std::string error;
  };
  const Case cases[] = {
      {"its certificate is pinned", PinnedServer{test_fingerprint()}, ""},
      {"pinned in capital letters", PinnedServer{loud}, ""},
      {"another is pinned", PinnedServer{other}, "certificate rejected"},
      {"a root vouches for it", NamedServer{"gateway.test", roots}, ""},
      {"it is somebody else's", NamedServer{"other.test", roots}, "hostname mismatch"},
      {"it has no such address", NamedServer{"127.0.0.1", roots}, "IP address mismatch"},
      {"the root is another one", NamedServer{"gateway.test", strangers},
       "self-signed certificate"},
  };
  for (const Case& c : cases) {
    SCOPED_TRACE(c.name);
    auto [client, server] = shake_hands(c.expected);
    if (c.error.empty()) {
      EXPECT_TRUE(client) << client.error().text;
      continue;
    }
    ASSERT_FALSE(client);
    EXPECT_EQ(client.error().kind, ErrorKind::AccessDenied);
    EXPECT_TRUE(client.error().text.contains(c.error)) << client.error().text;
  }
}

TEST(Tls, AnEndIsToldFromACut) {
  auto [client, server] = tls_pair();
  std::array<char, 8> buffer;
  ASSERT_TRUE(server.send("bye", test_patience()));
  server.close();
  EXPECT_EQ(client.receive(buffer, test_patience()), 3);
  EXPECT_EQ(client.receive(buffer, test_patience()), 0);

  auto [second, cut] = tls_pair();
  // Shuts the socket down without the goodbye that close() sends, so the reader must not take it
  // for a proper end.
  cut.socket().shut_down();
  EXPECT_EQ(second.receive(buffer, test_patience()).error().kind, ErrorKind::UnexpectedEnd);
}

TEST(Tls, WaitingEndsWithTheDeadlineAndWhenItIsCalledOff) {
  std::array<char, 8> buffer;
  auto [stream, silent] = tls_pair();
  // The deadline has passed already and the other side says nothing, so this returns without a
  // real wait.
  EXPECT_EQ(stream.receive(buffer, {.deadline = base::Instant::clock::now()}).error().kind,
            ErrorKind::TimedOut);

  Wake cancel = Wake::create().value();
  auto waiting = std::async(std::launch::async, [&, &stream = stream] {
    return stream.receive(buffer, {.cancel = &cancel});
  });
  // This may come before or after the other thread starts to wait; both must end as interrupted.
  cancel.set();
  EXPECT_EQ(waiting.get().error().kind, ErrorKind::Interrupted);
}

TEST(WebSocketMessages, ArriveWholeInBothDirections) {
  auto [client, server] = websocket_pair();
  // Frames write lengths up to 125 in one byte, up to 65,535 in two more and larger ones in eight
  // more, so both sides of each border are tried. The last size is exactly the usual limit, which
  // still passes.
  for (size_t size : {0, 1, 125, 126, 65'535, 65'536, 1 << 20}) {
    std::string bytes(size, '\xFF');
    for (auto [from, to] : {std::pair(&client, &server), std::pair(&server, &client)}) {
      // A large message may not fit into the socket's buffers, so the sender needs somebody
      // reading at the same time.
      auto sent = std::async(std::launch::async, [&, from = from] {
        return from->send(WebSocket::Binary, bytes, test_patience());
      });
      auto message = to->receive(test_patience());
      ASSERT_TRUE(message) << message.error().text;
      EXPECT_EQ(message->kind, WebSocket::Binary);
      EXPECT_TRUE(message->bytes == bytes) << size;
      EXPECT_TRUE(sent.get());
    }
  }
  // write() only queues; the send() after it carries both messages out, in this order.
  ASSERT_TRUE(client.write(WebSocket::Text, "first"));
  ASSERT_TRUE(client.send(WebSocket::Text, "второе", test_patience()));
  EXPECT_EQ(server.receive(test_patience())->bytes, "first");
  EXPECT_EQ(server.receive(test_patience())->bytes, "второе");
  EXPECT_FALSE(server.read().value());
}

/// What a client says when the server has written these bytes, frames or not.
std::string outcome(std::string_view bytes, size_t limit) {
  // The server's end stays a bare stream, so the bytes reach the client unframed and unchecked.
  auto [client, server] = tls_pair();
  WebSocket socket(std::move(client), WebSocket::Side::Client);
  socket.limit_messages(limit);
  if (!server.send(bytes, test_patience())) return "not sent";
  // Makes sure that the loop below ends: once the bytes are used up, receive() fails.
  server.close();
  std::string heard;
  while (true) {
    auto message = socket.receive(test_patience());
    if (!message) return heard + "! " + message.error().text;
    heard += message->bytes + " ";
  }
}

TEST(WebSocketMessages, FramesThatBreakTheRulesEndTheConnection) {
  using std::string_literals::operator""s;
  const std::string closed = "! the other side closed the connection";
  const std::string invalid = "! the other side sent no valid frame";
  // 0x81 is a whole text frame and 0x02 its length, which just meets the limit.
  EXPECT_EQ(outcome("\x81\x02hi", 2), "hi " + closed);
  // 0x01 opens a text, 0x89 is a ping in between and 0x80 the last part. The ping's "p" must not
  // get into the message.
  EXPECT_EQ(outcome("\x01\x01h\x89\x01p\x80\x01i", 2), "hi " + closed) << "in parts, with a ping";
  // Without the s suffix the literal would end at its zero byte.
  EXPECT_EQ(outcome("\x81\x02hi\x88\x00"s, 2), "hi " + closed) << "a proper end";
  EXPECT_EQ(outcome("\x81\x02hi\x82\x05hal", 9), "hi " + closed) << "half a frame";
  EXPECT_EQ(outcome("\x81\x03hey", 2), "! the other side sent too long a message");
  // The limit holds for the sum: after "he" 2 - 2 = 0 bytes are left, and one more is announced.
  EXPECT_EQ(outcome("\x01\x02he\x80\x01y", 2), "! the other side sent too long a message");
  // The length is far above the limit of 99, yet the expected text is not that of begin_frame():
  // the library turns the frame away first.
  EXPECT_EQ(outcome("\x82\x7F\x7F\xFF\xFF\xFF\xFF\xFF\xFF\xFF..", 99), invalid);
  // The byte 0xFF occurs nowhere in UTF-8, which a text message has to be.
  EXPECT_EQ(outcome("\x81\x01\xFF", 9), invalid) << "no text";
  EXPECT_EQ(outcome("HTTP/1.1 200 OK\r\n\r\n", 9), invalid);
}

TEST(WebSocketMessages, PingsWithoutEndKeepNobodyBusy) {
  auto [client, server] = tls_pair();
  std::string pings;
  for (int i = 0; i < 5000; ++i) pings += std::string_view("\x89\0", 2);
  // Handed over as early bytes, all pings are there for a single parse(), which counts from zero
  // each time. The 4097th goes over the limit.
  WebSocket flooded(std::move(client), WebSocket::Side::Client, pings);
  auto message = flooded.read();
  ASSERT_FALSE(message);
  EXPECT_EQ(message.error().kind, ErrorKind::InvalidData);
}

TEST(WebSocketMessages, WhoeverReadsNoAnswersCannotFillOurMemory) {
  auto [client, server] = tls_pair();
  WebSocket socket(std::move(client), WebSocket::Side::Client);
  std::string pings;
  // 0x7D is 125, the longest payload a ping may have. Each one must be answered with the same
  // bytes.
  for (int i = 0; i < 100; ++i) pings += "\x89\x7D" + std::string(125, 'p');

  // A paste on a slow link may fill as much, and output goes on meanwhile.
  constexpr size_t paste = 4 << 20;
  // The server never reads in this test, so most of this stays unsent and must not be counted as
  // answers.
  ASSERT_TRUE(socket.write(WebSocket::Binary, std::string(paste, 'x')));
  ASSERT_TRUE(server.send(pings + "\x81\x02hi", test_patience()));
  auto message = socket.receive(test_patience());
  ASSERT_TRUE(message) << message.error().text;
  EXPECT_EQ(message->bytes, "hi");

  // Starts as a success without a message, so that the loop is entered.
  Result<std::optional<WebSocket::Message>> heard = std::nullopt;
  // The bound only keeps a failing test from running on. A round asks for over 12,500 bytes of
  // answers, so about 80 rounds reach the limit of 1 MiB, plus whatever the socket still takes.
  for (int i = 0; i < 1000 && heard; ++i) {
    ASSERT_TRUE(server.send(pings, test_patience()));
    heard = socket.read();
    ASSERT_TRUE(socket.flush());
  }
  ASSERT_FALSE(heard);
  EXPECT_EQ(heard.error().kind, ErrorKind::InvalidData);
  // Leaves room above the 1 MiB of answers for the batch that crosses the limit.
  EXPECT_LT(socket.unsent(), paste + (2 << 20));
}

TEST(WebSocketAgreement, FieldsOfBothSidesReachTheOther) {
  auto [client, server] = tls_pair();
  auto serving = std::async(std::launch::async, [&server = server]() -> Result<std::string> {
    UpgradeOffer offer = TRY(receive_upgrade(std::move(server), test_patience()));
    // The names are asked for in small letters although "Host" and "X-Key" were sent: case doesn't
    // matter.
    std::string asked = fmt::format("{} {} {}", offer.path, *offer.fields.only("host"),
                                    *offer.fields.only("x-key"));
    WebSocket socket = TRY(std::move(offer).accept({{"x-answer", "yes"}}, test_patience()));
    // Sent right behind the head, so it may reach the client together with it and must not get
    // lost.
    TRY(socket.send(WebSocket::Text, "early", test_patience()));
    return asked;
  });
  auto opened =
      open_websocket(std::move(client),
                     {.host = "a:1", .path = "/live", .fields = {{"X-Key", "k"}}}, test_patience());
  ASSERT_TRUE(opened) << opened.error().text;
  EXPECT_EQ(opened->fields.only("X-ANSWER"), "yes");
  EXPECT_EQ(opened->socket.receive(test_patience())->bytes, "early");
  EXPECT_EQ(serving.get(), "/live a:1 k");
}

TEST(WebSocketAgreement, ARefusalTellsItsStatus) {
  struct Case {
    std::string answer;
    // What the error's number must be; 0 where the answer has no status or is a 101 that lacks
    // required fields.
    long status;
  };
  const Case cases[] = {
      {"HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\n\r\n", 401},
      {"HTTP/1.1 429 Too Many Requests\r\n\r\n", 429},
      {"HTTP/1.1 101 Switching Protocols\r\nUpgrade: websocket\r\n\r\n", 0},
      {"SSH-2.0-OpenSSH_9.2\r\n\r\n", 0},
      {std::string(70'000, 'x'), 0},
  };
  for (const Case& c : cases) {
    auto [client, server] = tls_pair();
    // The result goes unchecked, as the client may leave before it has read everything. The future
    // waits for the thread when it is destroyed, which happens before server goes.
    auto answered = std::async(std::launch::async, [&, &server = server] {
      return server.send(c.answer, test_patience());
    });
    auto opened = open_websocket(std::move(client), {.host = "a"}, test_patience());
    ASSERT_FALSE(opened);
    EXPECT_EQ(opened.error().kind, ErrorKind::InvalidData) << opened.error().text;
    EXPECT_EQ(opened.error().number, c.status) << opened.error().text;
  }
}

}  // namespace
}  // namespace platform
