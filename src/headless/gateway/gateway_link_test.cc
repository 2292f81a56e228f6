#include "headless/gateway/gateway_link.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <future>
#include <thread>

#include "headless/gateway/testing/scripted_gateway.h"
#include "platform/os/network.h"
#include "platform/os/testing/stand_in.h"

namespace headless {
namespace {

using platform::test_patience;
using platform::Wake;
using platform::WebSocket;

constexpr char ready[] = R"({"t":"mux_ready"})";
constexpr char deck[] = R"({"t":"deck","rights":"full","files":"read"})";
const std::string key(64, 'b');

template <class T>
std::string text_of(const LinkResult<T>& result) {
  if (result) return "";
  return result.error().text + (result.error().retryable ? " (r)" : "");
}

// ---- The three conversations ----

TEST(GatewayLink, ADeviceWithItsKeyGetsThrough) {
  ScriptedGateway gateway({.talk = [](WebSocket& socket) {
    say({deck, ready})(socket);
    EXPECT_EQ(socket.receive(test_patience())->bytes, "from the deck");
    say({"from the brain"})(socket);
  }});
  auto link = open_gateway_link(gateway.address(), gateway.access(), {}, nullptr);
  ASSERT_TRUE(link) << link.error().text;
  EXPECT_TRUE(link->allows_files);
  EXPECT_FALSE(link->image_grant);
  ASSERT_TRUE(link->transport->write_all("from the deck"));
  std::array<char, 64> buffer;
  EXPECT_EQ(std::string(buffer.data(), link->transport->read(buffer).value()), "from the brain");
  link->transport->close();
  EXPECT_EQ(gateway.heard().at(0),
            R"({"t":"hello","token":"token","proto":2,)"
            R"("device":{"id":"id","name":"name","platform":"windows"},"mux":true})");
  EXPECT_EQ(gateway.asked().only("sec-websocket-protocol"), "ondrel.corvel.headless.v1");
  EXPECT_EQ(gateway.asked().only("x-ondrel-corvel-image"), "1");
  EXPECT_EQ(gateway.asked().only("host"), gateway.address());
}

TEST(GatewayLink, EveryAnswerHasItsOutcome) {
  const std::string refused = "Corvel gateway refused access";
  const std::string nonsense = "invalid Corvel gateway handshake";
  struct Case {
    std::vector<std::string> answers;
    std::string error;
  };
  const Case cases[] = {
      {{R"({"t":"deck","rights":"full","files":"none"})", ready}, ""},
      {{R"({"t":"deck","rights":"read","files":"none"})"}, "Corvel requires full terminal access"},
      {{R"({"t":"deck","rights":"full","files":"write"})"}, nonsense},
      {{R"({"t":"deck","rights":"full","files":"read","token":"new"})"}, nonsense},
      {{R"({"t":"refused"})"}, refused},
      {{R"({"t":"error","code":"mux_unavailable"})"}, refused},
      {{deck, R"({"t":"error","code":"mux_unavailable"})"}, "the gateway's mux is unavailable (r)"},
      {{deck, R"({"t":"error"})"}, "the gateway's mux is unavailable (r)"},
      {{deck, R"({"t":"error","code":"busy"})"}, refused},
      {{deck, deck}, nonsense},
      {{ready}, nonsense},
      {{"binary"}, nonsense},
      {{R"({"t":"deck")"}, nonsense},
      {{"{" + std::string(70'000, ' ')}, nonsense},
  };
  for (const Case& c : cases) {
    ScriptedGateway gateway({.talk = say(c.answers)});
    auto link = open_gateway_link(gateway.address(), gateway.access(), {}, nullptr);
    EXPECT_EQ(text_of(link), c.error) << c.answers.back();
  }
}

TEST(GatewayLink, ANewDeviceWaitsToBeLetInAndKeepsItsKey) {
  const std::string granted = R"({"t":"deck","rights":"full","files":"read","token":"KEY"})";
  const std::string nonsense = "invalid Corvel gateway handshake";
  struct Case {
    std::vector<std::string> answers;
    std::string error;
    std::string steps;
    bool is_owner = false;
  };
  const Case cases[] = {
      {{R"({"t":"pending"})", granted, ready}, "", "pending KEY "},
      {{granted, ready}, "", "KEY "},
      {{R"({"t":"pending"})", R"({"t":"refused"})"}, "Corvel gateway refused access", "pending "},
      {{R"({"t":"pending"})", R"({"t":"pending"})"}, nonsense, "pending "},
      {{deck}, nonsense, ""},
      {{R"({"t":"deck","rights":"full","files":"read","token":" token "})"}, nonsense, ""},
      {{R"({"t":"deck","rights":"full","files":"read","token":"bad"})"},
       "could not save the personal Corvel key",
       "bad "},
      {{R"({"t":"owner_pending","nonce":"N"})", granted, ready}, "", "owner N KEY ", true},
      {{R"({"t":"owner_pending","nonce":""})"}, nonsense, "", true},
      {{R"({"t":"pending"})"}, nonsense, "", true},
      {{R"({"t":"owner_pending","nonce":"bad"})"},
       "Headless не подтвердил допуск этого окна. Обновите список устройств.",
       "owner bad ",
       true},
  };
  for (const Case& c : cases) {
    std::string steps;
    auto keep = [&](const std::string& what) -> base::Result<> {
      steps += what + " ";
      if (what.ends_with("bad")) return base::fail(base::ErrorKind::Other, "secret");
      return {};
    };
    GatewayAdmission admission{.pending = [&] { (void)keep("pending"); }, .save_key = keep};
    if (c.is_owner) {
      admission.confirm_owner = [&](const std::string& nonce) { return keep("owner " + nonce); };
    }
    ScriptedGateway gateway({.talk = say(c.answers)});
    auto link = open_gateway_link(gateway.address(), gateway.access(), admission, nullptr);
    EXPECT_EQ(text_of(link), c.error) << c.answers.back();
    EXPECT_EQ(steps, c.steps);
  }
}

TEST(GatewayLink, AnotherMachineIsOpenedAsItWasListed) {
  const std::string opened =
      R"({"t":"mux_ready","route":{"id":"office","revision":3},"rights":"full","files":"none"})";
  const Route office{"office", 3};
  struct Case {
    Route place;
    std::string answer;
    std::string error;
  };
  const Case cases[] = {
      {office, opened, ""},
      {{"office", 4}, opened, "invalid Corvel gateway handshake"},
      {office, R"({"t":"complete"})", "invalid Corvel gateway handshake"},
      {office, R"({"t":"refused"})", "Corvel gateway refused access"},
      {office, R"({"t":"stale"})", "Corvel place changed; refresh the catalog"},
      {office, R"({"t":"unavailable"})", "the selected mux is unavailable (r)"},
      {office, R"({"t":"confine"})", "the selected mux did not prove Corvel file confinement"},
  };
  for (const Case& c : cases) {
    ScriptedGateway gateway({.talk = say({c.answer})});
    auto link = open_gateway_place(gateway.address(), gateway.access(), c.place, nullptr);
    EXPECT_EQ(text_of(link), c.error) << c.answer;
    if (link) link->transport->close();
    EXPECT_EQ(gateway.heard().at(0),
              fmt::format(R"({{"t":"open","token":"token","device":{{"id":"id","name":"name",)"
                          R"("platform":"windows"}},"route":{{"id":"office","revision":{}}}}})",
                          c.place.revision));
  }
  for (const char* id : {"local", " "}) {
    EXPECT_EQ(text_of(open_gateway_place("127.0.0.1:1", {}, {id, 0}, nullptr)),
              "expected a remote Corvel place");
  }
}

TEST(GatewayCatalog, ArrivesInPiecesAndIsChecked) {
  const std::string nonsense = "invalid Corvel gateway handshake";
  const std::string places = R"({"places":[{"route":{"id":"a","revision":1},"name":"A"}],)";
  const std::string rest = R"("captions":[],"tree":true,"status":true,"scroll":false})";
  const std::string complete = R"({"t":"complete"})";
  auto announce = [](uint64_t size) {
    return fmt::format(R"({{"t":"catalog","bytes":{}}})", size);
  };
  const uint64_t size = places.size() + rest.size();
  // A piece that begins with "{" would be sent as text.
  const std::string begin = " " + places;
  struct Case {
    std::vector<std::string> answers;
    std::string error;
  };
  const Case cases[] = {
      {{announce(size + 1), begin, rest, complete}, ""},
      {{announce(size), begin, rest, complete}, nonsense},
      {{announce(size + 1), begin, rest, rest}, nonsense},
      {{announce(size + 1), begin, ""}, nonsense},
      {{announce(size + 1), begin, complete}, nonsense},
      {{announce(begin.size()), begin, complete}, nonsense},
      {{announce(uint64_t{1} << 63)}, nonsense},
      {{R"({"t":"refused"})"}, "Corvel gateway refused access"},
  };
  for (const Case& c : cases) {
    ScriptedGateway gateway({.talk = say(c.answers)});
    auto catalog = fetch_gateway_catalog(gateway.address(), gateway.access(), nullptr);
    EXPECT_EQ(text_of(catalog), c.error) << c.answers.front();
    if (catalog) EXPECT_EQ(catalog->places.at(0).name, "A");
  }
}

// ---- Before the greeting ----

TEST(GatewayDial, NothingIsSaidToAStranger) {
  ScriptedGateway gateway({});
  GatewayAccess access = gateway.access();
  access.pin = std::string(64, '0');
  EXPECT_EQ(text_of(open_gateway_link(gateway.address(), access, {}, nullptr)),
            "Corvel gateway certificate not trusted; pair again");
  EXPECT_TRUE(gateway.asked().empty());

  for (const char* pin : {"", "g000000000000000000000000000000000000000000000000000000000000000"}) {
    access.pin = pin;
    EXPECT_EQ(text_of(open_gateway_link("127.0.0.1:1", access, {}, nullptr)),
              "invalid Corvel credentials");
  }
  access = gateway.access();
  access.token = " \n";
  EXPECT_EQ(text_of(open_gateway_link("127.0.0.1:1", access, {}, nullptr)),
            "invalid Corvel credentials");
}

TEST(GatewayDial, TheProtocolMustBeTheOfferedOne) {
  const std::string grant(32, 'a');
  const std::string protocol = "Sec-WebSocket-Protocol";
  const std::string outdated = "Corvel requires an updated standalone ondrel-gateway";
  struct Case {
    platform::HttpFields answer;
    std::string error;
    std::optional<std::string> grant;
  };
  const Case cases[] = {
      {{{protocol, "ondrel.corvel.headless.v1"}, {"x-ondrel-corvel-image", grant}}, "", grant},
      {{{protocol, "ondrel.corvel.headless.v1"}, {"x-ondrel-corvel-image", grant + "a"}}, "", {}},
      {{{protocol, "ondrel.corvel.headless.v2"}}, outdated, {}},
      {{{protocol, "ondrel.corvel.headless.v1"}, {protocol, "ondrel.corvel.headless.v1"}},
       outdated,
       {}},
      {{{"Server", "old"}}, outdated, {}},
  };
  for (const Case& c : cases) {
    ScriptedGateway gateway({.answer = c.answer, .talk = say({deck, ready})});
    auto link = open_gateway_link(gateway.address(), gateway.access(), {}, nullptr);
    EXPECT_EQ(text_of(link), c.error);
    if (link) EXPECT_EQ(link->image_grant, c.grant);
  }
}

/// Listens and never says a word.
struct SilentGateway {
  platform::Listener listener = platform::network().listen({.ip = {127, 0, 0, 1}}).value();
  std::string address() const { return listener.address()->text(); }
};

TEST(GatewayDial, WaitingIsCalledOffAtOnce) {
  SilentGateway silent;
  Wake cancel = Wake::create().value();
  auto opening = std::async(std::launch::async, [&] {
    return open_gateway_link(silent.address(), {std::string(64, '0'), key, {}}, {}, &cancel);
  });
  // Until it has connected and waits for the gateway's side of the handshake.
  (void)await(silent.listener.descriptor(), platform::Want::Read, test_patience());
  cancel.set();
  EXPECT_EQ(text_of(opening.get()), "far mux dial cancelled");
}

TEST(GatewayDial, ASocketThatIsGivenHasTheCallersDeadline) {
  SilentGateway silent;
  auto socket =
      platform::network().connect(*silent.listener.address(), *test_patience().deadline).value();
  ConnectedRoad road{std::move(socket), base::Instant::clock::now() + std::chrono::milliseconds(1)};
  EXPECT_TRUE(text_of(open_gateway_link(std::move(road), {std::string(64, '0'), key, {}}, {}, {}))
                  .ends_with(" (r)"));
}

/// Answers with the addresses of a test, or not before it is let go.
class TestNetwork : public platform::Network {
 public:
  base::Result<std::vector<platform::SocketAddress>> resolve(const std::string& host,
                                                             uint16_t port) override {
    if (host == "slow") released.wait(false);
    return std::vector<platform::SocketAddress>{{.is_ipv6 = true, .port = port},
                                                {.ip = {127, 0, 0, 1}, .port = port},
                                                {.ip = {127, 0, 0, 2}, .port = port}};
  }
  base::Result<platform::Socket> connect(const platform::SocketAddress& address,
                                         base::Instant) override {
    std::lock_guard held(lock);
    tried += address.text() + " ";
    return base::fail(base::ErrorKind::Other, "refused");
  }
  auto count_tried() {
    std::lock_guard held(lock);
    return std::ranges::count(tried, ' ');
  }

  std::mutex lock;
  std::string tried;
  std::atomic<bool> released = false;
};

TEST(GatewayDial, AResolverThatHangsIsLeftBehindButNotWithoutEnd) {
  TestNetwork network;
  platform::StandIn<platform::Network> in_force(network);
  const GatewayAccess access{std::string(64, '0'), key, {}};
  EXPECT_EQ(text_of(open_gateway_link("fast:7", access, {}, nullptr)),
            "could not reach the Corvel gateway (r)");
  EXPECT_EQ(network.tried, "127.0.0.1:7 ");

  Wake cancel = Wake::create().value();
  cancel.set();
  for (int i = 0; i < 8; ++i) {
    EXPECT_EQ(text_of(open_gateway_link("slow:7", access, {}, &cancel)), "far mux dial cancelled");
  }
  EXPECT_EQ(text_of(open_gateway_link("fast:7", access, {}, nullptr)),
            "could not reach the Corvel gateway (r)");
  EXPECT_EQ(network.tried, "127.0.0.1:7 ") << "a ninth thread was started";

  network.released = true;
  network.released.notify_all();
  while (network.count_tried() < 9) std::this_thread::yield();
}

}  // namespace
}  // namespace headless
