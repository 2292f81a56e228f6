/*
 * Runs whole pairing texts and single hosts through the parser and compares the results with
 * tables. payload() builds a bare invitation and response() wraps one as the answer of the
 * server's command, so that a case states only what differs from a good text. outcome() turns
 * success and failure alike into one string, which lets a single table hold both. The clocks are
 * manual ones that the tests don't move.
 */
#include "headless/records/invitation.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

namespace headless {
namespace {

const std::string fingerprint(64, 'a');
constexpr char unreadable[] = "Expected a pairing invitation or a successful pair --json response.";

// Version and port go in unquoted, just as they are given, so that a case can write what the
// fields can't hold, such as 2.0 or 65536.
std::string payload(std::string_view host, std::string_view port = "7000",
                    std::string_view token = "T", std::string_view fp = fingerprint,
                    std::string_view version = "2") {
  return fmt::format(R"({{"v":{},"host":"{}","port":{},"token":"{}","fp":"{}"}})", version, host,
                     port, token, fp);
}

// The invitation sits in the answer as a JSON string, not as an object. Unless it is empty, rest
// has to begin with a comma.
std::string response(std::string_view rest, std::string_view ok = "true") {
  return fmt::format(R"({{"ok":{},"payload":{}{}}})", ok, json::write(payload("a.b")), rest);
}

/// What the text leads to, or why to nothing.
std::string outcome(std::string_view text) {
  platform::ManualClock clock;
  auto invitation = parse_pairing_text(text, clock);
  if (!invitation) return std::string(invitation.error());
  return fmt::format("{} {} {}", invitation->dial, invitation->fingerprint.substr(0, 2),
                     invitation->token);
}

TEST(Invitation, EveryTextHasItsOutcome) {
  const platform::ManualClock clock;
  // outcome() makes a clock of its own, so the cases need two fresh manual clocks to show the same
  // time.
  const long long now =
      std::chrono::floor<std::chrono::seconds>(clock.time()).time_since_epoch().count();
  struct Case {
    std::string text;
    std::string outcome;
  };
  // Where several things are wrong, the first check decides: version, port, token, fingerprint,
  // host. That is why the cases for an early check leave later parts empty. An invitation has
  // ended at until itself: now is too late, even with 9 in life_s, and now + 1 is not. The limit
  // of 16384 bytes counts the blanks around the text.
  const Case cases[] = {
      {payload("a.b"), "a.b:7000 aa T"},
      {"\n  " + payload("a.b") + " \r\n", "a.b:7000 aa T"},
      {payload("a.b") + ".", unreadable},
      {payload("a.b").insert(1, R"("ts":null,)"), "a.b:7000 aa T"},
      {payload("a.b").insert(1, R"("id":null,)"), unreadable},
      {"[2,\"a.b\",7000,\"T\",\"" + fingerprint + "\",null]", unreadable},
      {"", unreadable},
      {payload("a.b") + std::string(16'384 - payload("a.b").size(), ' '), "a.b:7000 aa T"},
      {payload("a.b") + std::string(16'385 - payload("a.b").size(), ' '),
       "Pairing invitation is too large."},

      {response(""), "a.b:7000 aa T"},
      {response(R"(,"code":"T","until":null)"), "a.b:7000 aa T"},
      {response("", "false"), unreadable},
      {response(R"(,"code":"t")"), "Pairing code does not match the invitation."},
      {response(R"(,"life_s":0)"), "Pairing invitation has expired."},
      {response(fmt::format(R"(,"life_s":9,"until":{})", now)), "Pairing invitation has expired."},
      {response(fmt::format(R"(,"until":{})", now + 1)), "a.b:7000 aa T"},

      {payload("", "0", "", "", "3"), "Unsupported pairing version. Expected version 2."},
      {payload("a.b", "7000", "T", fingerprint, "2.0"), unreadable},
      {payload("", "0", "", ""), "Invalid pairing port."},
      {payload("a.b", "65536"), unreadable},
      {payload("", "1", "a b", ""), "Missing or invalid pairing code."},
      {payload("", "1", "", ""), "Missing or invalid pairing code."},
      {payload("", "1", "-", "SHA256:"), "Expected a SHA-256 certificate fingerprint."},
      {payload("a.b", "1", "-", std::string(64, 'A')), "a.b:1 aa -"},
      {payload("", "1"), "Invalid pairing host."},
  };
  for (const Case& c : cases) EXPECT_EQ(outcome(c.text), c.outcome) << c.text.substr(0, 300);
}

TEST(Invitation, AHostHasOneForm) {
  const std::string label(63, 'a');
  // 3 * 63 + 3 dots + 61 = 253. A final dot may come on top; a "b" in front makes the first label
  // 64 long.
  const std::string longest = fmt::format("{0}.{0}.{0}.{1}", label, label.substr(2));  // 253 bytes
  struct Case {
    std::string host;
    std::string form;
  };
  // An empty form stands for a refused host.
  const Case cases[] = {
      {"127.0.0.1", "127.0.0.1"},
      {"127.0.0.01", ""},
      {"127.1", ""},
      {"7000", ""},
      {"::1", "[::1]"},
      {"[::1]", "[::1]"},
      {"2001:DB8:0:0::0001", "[2001:db8::1]"},
      {"fe80::1%2", ""},
      {"[a.b]", ""},
      {"[", ""},
      {"Office.Example.ORG", "office.example.org"},
      {"office.", "office."},
      {"office..", ""},
      {"-a.b", ""},
      {"a-.b", ""},
      {"a_b", ""},
      {"пример.рф", ""},
      {"a.b/c", ""},
      {longest, longest},
      {longest + ".", longest + "."},
      {"b" + longest, ""},
      {label + "a", ""},
  };
  for (const Case& c : cases)
    EXPECT_EQ(normalize_pairing_host(c.host).value_or(""), c.form) << c.host;
}

}  // namespace
}  // namespace headless
