// A program that has set up a server on this machine asks the helper, before a real gateway and
// real brains. Two `cat`s are the pipes between them.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/thread.h"
#include "corvel/enroll/private_helper.h"
#include "corvel/servers/server_list_file.h"
#include "headless/mux/connection.h"
#include "headless/mux/local_mux.h"
#include "headless/records/invitation.h"
#include "peers/gateway/gateway.h"
#include "peers/gateway/testing/running_brain.h"
#include "platform/os/child.h"
#include "testing/home.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using gateway::Answer;
using gateway::Gateway;
using gateway::RunningBrain;

// What is written to its input comes out at its output, so the two ends serve as one pipe.
platform::Child start_pipe() {
  using enum platform::Stream;
  return platform::start_child({.program = "/bin/cat", .input = Pipe, .output = Pipe}).value();
}

/// A helper at work.
class Helper {
 public:
  // The input is closed after the request, because the helper reads until the end of the stream
  // and would otherwise wait for more.
  Helper(const std::string& config_dir, std::string_view request) {
    EXPECT_TRUE(to_.input->write_all(request));
    to_.input.reset();
    thread_ = base::Thread::start("helper", [this, config_dir] {
                (void)serve_private_local_request(config_dir, *to_.output, *from_.input);
                // Closes the answer's pipe once the helper is done. Without it next_line would
                // block instead of returning "".
                from_.input.reset();
              }).value();
  }

  /// The next line of the answer; "" at the end.
  std::string next_line() {
    std::string line;
    char next = 0;
    while (from_.output->read({&next, 1}).value_or(0) == 1 && next != '\n') line += next;
    return line;
  }

 private:
  platform::Child to_ = start_pipe();
  platform::Child from_ = start_pipe();
  base::Thread thread_;  // goes first
};

struct Enroll : testing::Test {
  Enroll() {
    // The 3 is the revision of the route to "two". The tests below name it in their places.
    gateway =
        Gateway::start(
            {.folder = home / "gateway", .instance = "one", .machines = {{"Second", "two", 3}}})
            .value();
  }

  std::string invite() {
    return headless::parse_pairing_text(gateway->invite(gateway::Invitation::Owner).value())->token;
  }
  // `more` goes in before the closing brace, so it has to begin with a comma.
  std::string request(const std::string& more = "", std::string id = std::string(32, 'a')) {
    return fmt::format(R"({{"id":"{}","dial":"{}","fingerprint":"{}"{}}})", id,
                       gateway->address().text(), gateway->fingerprint(), more);
  }
  /// The last line of the answer.
  std::string ask(std::string_view request) {
    // The helper lives until its answer has been read to the end. An empty line would end the loop
    // as well, but no message is empty.
    Helper helper(config, request);
    std::string last;
    for (std::string line = helper.next_line(); !line.empty(); line = helper.next_line())
      last = line;
    return last;
  }

  testing::Home home;
  std::string config = home / "config";
  std::unique_ptr<Gateway> gateway;
};

std::string error(std::string_view stage) {
  return fmt::format(R"({{"t":"error","stage":"{}"}})", stage);
}
std::string invitation(std::string_view token) {
  return fmt::format(R"(,"invitation":"{}")", token);
}
// Asks the brain itself, without the gateway, so the expected value doesn't come from the code
// under test.
std::string uuid_of(const std::string& instance) {
  auto mux = headless::connect_local_mux(instance).value();
  auto brain = headless::MuxConnection::connect(headless::socket_transport(std::move(mux.socket)),
                                                mux_proto::ClientHello::create(instance), {});
  return brain.value()->server_hello().instance_uuid;
}

// The first request enrolls with an invitation. All the later ones carry none and rely on the
// stored key.
TEST_F(Enroll, AServerOfThisMachineIsEnrolledOnceAndThenKnown) {
  RunningBrain one("one"), two("two");
  const std::string id(32, 'a');
  std::string token = invite();
  {
    Helper helper(config, request(invitation(token)));
    std::string pending = helper.next_line();
    std::string start = R"({"t":"owner_pending","id":")" + id + R"(","proof":")";
    EXPECT_TRUE(pending.starts_with(start)) << pending;
    // After the start come the 64 hex digits of a SHA-256 and the two characters that close the
    // string and the object.
    EXPECT_EQ(pending.size(), start.size() + 64 + 2);
    gateway->answer(Answer::Allow, 10s);
    EXPECT_EQ(helper.next_line(),
              R"({"t":"ready","id":")" + id + R"(","reused":false,"read":true,"places":2})");
    EXPECT_EQ(helper.next_line(), "");
  }
  EXPECT_EQ(read_server_list(config)->size(), 1);

  auto place = [&](int revision, const std::string& uuid) {
    return fmt::format(R"({{"route":{{"id":"two","revision":{}}},"instance":"two","uuid":"{}"}})",
                       revision, uuid);
  };
  std::string second = place(3, uuid_of("two"));
  const std::string ready =
      R"({"t":"ready","id":")" + id + R"(","reused":true,"read":true,"places":2})";
  // Here both brains are named with their right uuids. Each of the requests after it has one thing
  // wrong: the instance, the uuid, the revision, or a place given twice.
  EXPECT_EQ(ask(request(R"(,"instance":"one","instance_uuid":")" + uuid_of("one") +
                        R"(","places":[)" + second + "]")),
            ready);
  EXPECT_EQ(ask(request(R"(,"instance":"main")")), error("identity"));
  EXPECT_EQ(ask(request(R"(,"places":[)" + place(3, "other") + "]")), error("identity"));
  EXPECT_EQ(ask(request(R"(,"places":[)" + place(4, "") + "]")), error("catalog"));
  EXPECT_EQ(ask(request(R"(,"places":[)" + second + "," + second + "]")), error("catalog"));
}

// The refusal leaves a pending record behind, which the next requests meet.
TEST_F(Enroll, AnInvitationIsGoodForOneTry) {
  std::string refused = request(invitation(invite()));
  {
    Helper helper(config, refused);
    helper.next_line();
    gateway->answer(Answer::Refuse, 10s);
    EXPECT_EQ(helper.next_line(), error("enrollment"));
  }
  // Three ways to fail before dialing: the invitation of the pending record again, no invitation,
  // and one in capitals, which isn't lower-case hex. A fresh invitation then replaces the pending
  // record.
  EXPECT_EQ(ask(refused), error("profile"));
  EXPECT_EQ(ask(request()), error("profile"));
  EXPECT_EQ(ask(request(invitation(std::string(64, 'A')))), error("profile"));
  // The key is kept even where no brain runs yet.
  Helper helper(config, request(invitation(invite())));
  helper.next_line();
  gateway->answer(Answer::Allow, 10s);
  // No brain was started in this test, so checking the places fails after the key has been saved.
  // The list therefore has its server although the answer is an error.
  EXPECT_EQ(helper.next_line(), error("v1"));
  EXPECT_EQ(read_server_list(config)->size(), 1);
}

TEST_F(Enroll, OnlyServersOfThisMachineAreDialed) {
  EXPECT_EQ(ask("{}"), error("request"));
  EXPECT_EQ(ask(request(R"(,"token":"")")), error("request"));
  std::string longest = request();
  // Spaces after the object don't disturb the parser. At exactly 16,384 bytes the request is
  // understood and fails only later, for want of an invitation; one byte more is refused unread.
  longest.resize(16'384, ' ');
  EXPECT_EQ(ask(longest), error("profile"));
  EXPECT_EQ(ask(longest + " "), error("request"));
  // The id is checked together with the address, so capitals in it give the same stage as a bad
  // address.
  EXPECT_EQ(ask(request("", std::string(32, 'A'))), error("endpoint"));
  // A name, an octet with a leading zero, the unspecified address, a multicast address and one
  // that isn't loopback. None of the requests has an invitation, so "endpoint" also shows that the
  // address is judged before the stored keys.
  for (const char* dial :
       {"localhost:7000", "127.0.0.01:7000", "0.0.0.0:7000", "224.0.0.1:7000", "192.0.2.1:7000"}) {
    EXPECT_EQ(ask(fmt::format(R"({{"id":"{}","dial":"{}","fingerprint":"{}"}})",
                              std::string(32, 'a'), dial, gateway->fingerprint())),
              error("endpoint"))
        << dial;
  }
  // Built while the gateway still runs, since it needs its address, fingerprint and invitation.
  // Nobody listens there afterwards, and the connection fails.
  std::string unanswered = request(invitation(invite()));
  gateway.reset();
  EXPECT_EQ(ask(unanswered), error("dial"));
}

}  // namespace
}  // namespace corvel
