// What the client makes of the answers of its programs on a server.
#include <gtest/gtest.h>

#include "corvel/provision/gateway_endpoint.h"
#include "corvel/provision/provision_target.h"
#include "corvel/provision/server_programs.h"

namespace corvel {
namespace {

using base::Result;

// Opens with a line break, so that it can be joined straight to the text of a failed change, as in
// "gone" below.
constexpr std::string_view unconfirmed =
    "\nРезультат не подтверждён. Проверьте состояние сервера перед повтором.";
constexpr std::string_view invalid = "Invalid Headless receipt; inspect the server before retrying";

// Folds success and failure into one string, so that a table can hold either outcome as its
// expected text.
std::string text_of(const auto& result) {
  return result ? "fine" : result.error().text;
}

// Stands in for the server. A test sets answer before it asks, and afterwards finds in request and
// patience what the client has sent. The lambda holds this, so it reads the members as they are at
// the time of the call.
struct Provision : testing::Test {
  RunOnServer run = [this](const RemoteCall& call) -> Result<std::string> {
    EXPECT_EQ(call.program, admin_program());
    request = call.request;
    // Joins the parts in their order behind the request, as one stream: "bo" and "dy" show up as
    // "body" right after the request's line.
    for (std::string_view part : call.body) request += part;
    patience = call.patience;
    return answer;
  };
  // Wraps the result in a receipt for "probe", so that a test spells out the inner object alone.
  std::string probe(std::string result) {
    answer = R"({"version":1,"op":"probe","result":)" + result + "}\n";
    return text_of(run_probe_op(run, target, {}));
  }
  std::string change(std::string_view op) {
    const std::string_view body[] = {"bo", "dy"};
    return text_of(run_helper_op(run, target, build_provision_request(target, op), body, {}));
  }

  // Has no uid yet, which the request shows as null. A test that makes changes must set it first.
  ProvisionTarget target{
      .target = {.host = "far", .port = 22, .login = "deck"}, .instance = "main", .port = 7000};
  Result<std::string> answer;
  std::string request;
  std::chrono::seconds patience{};
};

// An account with nothing installed whose fields agree with each other. The cases below spoil one
// piece of it at a time.
constexpr char empty_account[] =
    R"({"uid":1000,"arch":"x86_64","installed":false,"managed":false,"running":false,)"
    R"("linger":true,"summary":"none","gateway":""})";

// Replaces the first match in a copy. The piece must occur in the text: otherwise find() gives
// npos and replace() throws.
std::string changed(std::string text, std::string_view from, std::string_view to) {
  return text.replace(text.find(from), from.size(), to);
}

TEST_F(Provision, AProbeIsTakenOnlyWhenItMakesSense) {
  EXPECT_EQ(probe(empty_account), "fine");
  EXPECT_EQ(request, R"({"version":1,"op":"probe","instance":"main","port":7000,"login":"deck",)"
                     R"("uid":null})"
                     "\n");
  const std::string inconsistent = "Inconsistent Headless diagnostic response";
  struct Case {
    std::string_view from, to, text;
  };
  // The first four are well-formed but contradict themselves or hold a bad value, such as a
  // running service where nothing is installed, or a tab in the summary. The last two break the
  // record's shape with an unknown field and a missing one, and so get the other text.
  const Case cases[] = {
      {"x86_64", "riscv64", inconsistent},
      {R"("running":false)", R"("running":true)", inconsistent},
      {R"("gateway":"")", R"("gateway":"/usr/bin/g")", inconsistent},
      {"none", "no\\tne", inconsistent},
      {R"("uid":1000,)", R"("uid":1000,"note":1,)", invalid},
      {R"("linger":true,)", "", invalid},
  };
  for (const Case& c : cases)
    EXPECT_EQ(probe(changed(empty_account, c.from, c.to)), c.text) << c.to;

  // With an installation a gateway path is expected to pass, but it has to be absolute:
  // "/usr/bin/g" does, "usr/bin/g" doesn't.
  std::string installed = changed(empty_account, R"("installed":false)", R"("installed":true)");
  EXPECT_EQ(probe(changed(installed, R"("gateway":"")", R"("gateway":"/usr/bin/g")")), "fine");
  EXPECT_EQ(probe(changed(installed, R"("gateway":"")", R"("gateway":"usr/bin/g")")), inconsistent);
  // Once the owner's uid is known, an answer from another one is refused, though it was fine while
  // the uid was null.
  target.uid = 1001;
  EXPECT_EQ(probe(empty_account), inconsistent);
}

TEST_F(Provision, AReceiptSaysYesOrNoAndNothingElse) {
  target.uid = 1000;
  struct Case {
    std::string answer, text;
  };
  // Left without its closing brace; each case adds the rest of the object.
  const std::string start = R"({"version":1,"op":"restart")";
  // A null error counts as none, and space after the object does no harm. An empty error, one
  // outside ASCII, both fields at once, neither of them, or another operation's name make the
  // receipt invalid.
  const Case cases[] = {
      {start + R"(,"result":true,"error":null} )", "fine"},
      {start + R"(,"result":false})", "No positive receipt; inspect the server before retrying"},
      {start + R"(,"error":"Not a managed installation"})", "Not a managed installation"},
      {start + R"(,"error":"Missing Linux loader for Gateway"})",
       "Установленный Headless: не найден загрузчик Linux для Gateway."},
      {start + R"(,"error":""})", std::string(invalid)},
      {start + R"(,"error":"é"})", std::string(invalid)},
      {start + R"(,"result":true,"error":"no"})", std::string(invalid)},
      {start + "}", std::string(invalid)},
      {R"({"version":1,"op":"start","result":true})", std::string(invalid)},
      {"python?", std::string(invalid)},
  };
  for (const Case& c : cases) {
    answer = c.answer;
    EXPECT_EQ(change("restart"), c.text) << c.answer;
  }
  // Left over from the last call of the loop: a restart may take 150 seconds.
  EXPECT_EQ(patience.count(), 150);
  EXPECT_TRUE(request.ends_with("\"uid\":1000}\nbody"));

  // Here the call itself fails. The server may have made the change by then, so the warning
  // follows; a probe changes nothing and gives the bare error.
  answer = base::fail(base::ErrorKind::Other, "gone");
  EXPECT_EQ(change("restart"), "gone" + std::string(unconfirmed));
  EXPECT_EQ(text_of(run_probe_op(run, target, {})), "gone");
}

TEST_F(Provision, NothingIsAskedOfTheWrongAccount) {
  // Ends the whole test process when it is called, so each refusal below has to come before any
  // contact.
  run = [](const RemoteCall&) -> Result<std::string> { std::abort(); };
  EXPECT_EQ(change("install"), "Verify the service owner first");
  target.uid = 1000;
  target.target.login = "root";
  EXPECT_EQ(change("install"), "Reconnect as the unprivileged service owner");
  std::stop_source stopped;
  stopped.request_stop();
  EXPECT_EQ(text_of(run_probe_op(run, target, stopped.get_token())),
            "Cancelled before contacting the server");
}

TEST(GatewayEndpoint, IsWhereAClientOnTheServerWouldConnect) {
  const std::string elsewhere = "Этот шлюз не слушает loopback. Привязка службы не изменена.";
  const std::string unreadable = "Недопустимый ответ службы Headless";
  struct Case {
    std::string address, endpoint;
  };
  // A loopback address is kept as it is, and a wildcard becomes the loopback address of its own
  // family. Other addresses can't be reached that way. A name, an empty string or an address with
  // a port isn't an IP address at all.
  const Case cases[] = {
      {"127.8.9.10", "127.8.9.10:7000"},
      {"0.0.0.0", "127.0.0.1:7000"},
      {"::1", "[::1]:7000"},
      {"::", "[::1]:7000"},
      {"10.0.0.1", elsewhere},
      {"fe80::1", elsewhere},
      {"localhost", unreadable},
      {"", unreadable},
      {"127.0.0.1:80", unreadable},
  };
  for (const Case& c : cases) {
    auto endpoint = loopback_bind_addr({.address = c.address, .port = 7000});
    EXPECT_EQ(endpoint ? endpoint->text() : endpoint.error().text, c.endpoint) << c.address;
  }

  headless::profile::Pair pair{"", *platform::SocketAddress::parse("127.0.0.1:7000"), "ab"};
  EXPECT_TRUE(
      endpoint_matches_host(pair, {.address = "0.0.0.0", .port = 7000, .fingerprint = "AB"}));
  EXPECT_FALSE(
      endpoint_matches_host(pair, {.address = "0.0.0.0", .port = 7001, .fingerprint = "ab"}));
  EXPECT_FALSE(
      endpoint_matches_host(pair, {.address = "0.0.0.0", .port = 7000, .fingerprint = "cd"}));
}

}  // namespace
}  // namespace corvel
