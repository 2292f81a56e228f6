/*
 * Runs https_get against a TLS server on this machine, and read_https_origin on texts alone. get()
 * folds whatever happens into one string, so that a single table can hold good content, content
 * that breaks off and refusals alike. The second test puts a network of its own in force to watch
 * how the time is shared among the addresses.
 */
#include "platform/web/https_get.h"

#include <gtest/gtest.h>

#include <array>

#include "platform/os/network.h"
#include "platform/os/testing/stand_in.h"
#include "platform/web/testing/answering_server.h"
#include "platform/web/testing/connected_pair.h"

namespace platform {
namespace {

/// The whole content, or the error's number and kind.
std::string get(const AnsweringServer& server, std::string_view path) {
  auto reply =
      https_get({"localhost", server.port(), server.roots()}, path, "test/1", test_patience());
  if (!reply) return "status " + std::to_string(reply.error().number);
  std::string content;
  // A chunk of eight bytes then takes two reads, of at most 7 and 1, so the count of what is left
  // must survive from one call to the next.
  std::array<char, 7> buffer;  // shorter than a chunk
  while (true) {
    auto count = reply->read(buffer, test_patience());
    // What had arrived before the error is kept, so a case can tell that it was handed out first.
    if (!count) return content + " / " + std::to_string(static_cast<int>(count.error().kind));
    if (*count == 0) return content;
    content.append(buffer.data(), *count);
  }
}

TEST(HttpsGet, ReadsEachFormOfContentAndFollowsNobody) {
  const std::string cut = " / " + std::to_string(static_cast<int>(base::ErrorKind::UnexpectedEnd));
  const std::string broken = " / " + std::to_string(static_cast<int>(base::ErrorKind::InvalidData));
  struct Case {
    const char* answer;
    std::string content;
  };
  // In the case with size 2, "ab" is read and then "cdefgh" stands where an empty line is due,
  // which is damage and no hang-up. Two lengths give "status 0" because that error carries no HTTP
  // status. The 302 must come back as an error instead of being followed.
  const Case cases[] = {
      {"200 OK\r\nContent-Length: 10\r\n\r\n0123456789", "0123456789"},
      {"200 OK\r\nContent-Length: 10\r\n\r\n0123456789 and more", "0123456789"},
      {"200 OK\r\nContent-Length: 10\r\n\r\n012345678", "012345678" + cut},
      {"200 OK\r\n\r\nuntil the end", "until the end"},
      {"204 No Content\r\nContent-Length: 0\r\n\r\n", ""},
      {"200 OK\r\nTransfer-Encoding: "
       "chunked\r\n\r\n8\r\nabcdefgh\r\nA;x=1\r\n0123456789\r\n0\r\n\r\n",
       "abcdefgh0123456789"},
      {"200 OK\r\nTransfer-Encoding: chunked\r\n\r\n8\r\nabcdefgh\r\n", "abcdefgh" + cut},
      {"200 OK\r\nTransfer-Encoding: chunked\r\n\r\n2\r\nabcdefgh\r\n", "ab" + broken},
      {"200 OK\r\nContent-Length: 1\r\nContent-Length: 2\r\n\r\nab", "status 0"},
      {"302 Found\r\nLocation: https://localhost/\r\n\r\n", "status 302"},
      {"404 Not Found\r\n\r\nno", "status 404"},
  };
  // The path is the case's index: "/3" gives cases[3]. The server's thread reads the table by
  // reference, so the table is declared before the server and outlives it.
  const AnsweringServer server([&](std::string_view path) {
    return std::string("HTTP/1.1 ") + cases[std::stoul(std::string(path.substr(1)))].answer;
  });
  for (size_t i = 0; i < std::size(cases); ++i)
    EXPECT_EQ(get(server, "/" + std::to_string(i)), cases[i].content) << cases[i].answer;
}

TEST(HttpsGet, ASilentAddressLeavesTimeForTheNext) {
  const AnsweringServer server([](std::string_view) { return "HTTP/1.1 200 OK\r\n\r\nhello"; });
  // The first address is put in twice. The first attempt fails without waiting, and the second
  // goes to the same address for real, so that the reply can still arrive.
  struct FirstIsSilent : Network {
    base::Result<std::vector<SocketAddress>> resolve(const std::string& host,
                                                     uint16_t port) override {
      auto addresses = TRY(Network::resolve(host, port));
      addresses.insert(addresses.begin(), addresses.front());
      return addresses;
    }
    base::Result<Socket> connect(const SocketAddress& address, base::Instant deadline) override {
      deadlines.push_back(deadline);
      if (deadlines.size() > 1) return Network::connect(address, deadline);
      return base::fail(base::ErrorKind::TimedOut, "silent");
    }
    std::vector<base::Instant> deadlines;
  } network;
  const StandIn<Network> in_force(network);
  EXPECT_EQ(get(server, "/"), "hello");
  // The first attempt may use at most half of the time, as at least two addresses share it. It
  // ends at once, so the last one's deadline lies later.
  EXPECT_LT(network.deadlines.front(), network.deadlines.back());
}

TEST(HttpsGet, AnOriginIsASchemeAHostAndMaybeAPort) {
  auto read = [](std::string_view text) {
    auto server = read_https_origin(text);
    return server ? server->host + " " + std::to_string(server->port) : "none";
  };
  EXPECT_EQ(read("https://example.org"), "example.org 443");
  EXPECT_EQ(read("https://example.org:8443"), "example.org 8443");
  // In turn: no scheme, the wrong one, no host, a path, port 0 and a user's name.
  for (auto text :
       {"", "http://example.org", "https://", "https://a/b", "https://a:0", "https://u@a"})
    EXPECT_EQ(read(text), "none") << text;
}

}  // namespace
}  // namespace platform
