/*
 * Checks the hellos as exact JSON text, and the negotiation by its result or error message. The
 * client's hello is built, written and read back; the brain's is read from complete, sparse and
 * malformed input. Errors of the parser are looked for as part of the message, so its other
 * wording may change, while the texts of HelloVersionError have to match in full.
 */
#include "mux_proto/hello.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

namespace mux_proto {
namespace {

TEST(Hello, TheClientSaysWhoItIs) {
  ClientHello hello = ClientHello::create("main");
  // The doubled braces are fmt's way to write a single one. The closing brace of the object is
  // missing on purpose, so that the resume part can be appended below.
  std::string start = fmt::format(
      R"({{"proto":[1,0],"features":["paste-fence","notes-choose-via","notes-choose-revision",)"
      R"("space-subs","subs-default","session-close-checked-v1"],"client_kind":"deck",)"
      R"("client_id":"ondrel-corvel-{}","instance":"main")",
      getpid());
  EXPECT_EQ(hello.to_json(), start + "}");

  // The panes are given with p2 first but expected with p1 first, since the map keeps its keys
  // sorted.
  hello.resume = HelloResume{"boot", 12, {{"p2", 4096}, {"p1", 0}}};
  std::string resumed =
      start + R"(,"resume":{"boot_id":"boot","event_seq":12,"pane_offsets":{"p1":0,"p2":4096}}})";
  EXPECT_EQ(hello.to_json(), resumed);
  EXPECT_EQ(parse_client_hello(resumed)->to_json(), resumed);
}

TEST(Hello, TheBrainsHelloIsReadWithWhateverItLeavesOut) {
  // Also covers what a reader has to tolerate: leading space, the unknown keys "uptime" and "new",
  // and an array in place of the machine object, whose one element goes to the first field, os.
  ServerHello full =
      parse_server_hello(
          R"( {"proto":[1,2],"features":["a"],"instance":"main","instance_uuid":"u","boot_id":"b",)"
          R"("uptime":{"a":1},"git_dirty":true,"keeper":{"kp":3,"new":0},"machine":["linux"]})")
          .value();
  EXPECT_EQ(full.proto, (Proto{1, 2}));
  EXPECT_TRUE(full.has_feature("a") && !full.has_feature("A"));
  EXPECT_EQ(full.keeper.kp, 3);
  EXPECT_EQ(full.machine.os, "linux");
  EXPECT_TRUE(full.git_dirty);
  // Compares texts because ServerHello has no operator==.
  EXPECT_EQ(parse_server_hello(full.to_json())->to_json(), full.to_json());

  // A missing proto and a null one read the same, as no version. Only the negotiation turns that
  // into an error.
  EXPECT_EQ(parse_server_hello("{}")->proto, std::nullopt);
  EXPECT_EQ(parse_server_hello(R"({"proto":null})")->proto, std::nullopt);
  EXPECT_EQ(parse_server_hello(R"([[1,0],["paste-fence"]])")->features.size(), 1);
}

TEST(Hello, AHelloThatDoesNotFitIsRefused) {
  struct Case {
    const char* text;
    const char* error;
  };
  // Some rows sit just past a limit: 65536 is one more than a uint16_t holds, and the last row has
  // 14 elements for 13 fields. A null is refused for a string, although proto accepts it.
  const Case cases[] = {
      {"", "EOF while parsing a value"},
      {"{} x", "trailing characters"},
      {"5", "expected struct ServerHello"},
      {R"({"proto":[1,0],"proto":[1,0]})", "duplicate field `proto`"},
      {R"({"keeper":{"kp":1,"kp":1}})", "duplicate field `kp`"},
      {R"({"keeper":1})", "expected struct KeeperInfo"},
      {R"({"machine":1})", "expected struct MachineInfo"},
      {R"({"keeper":{"kp":65536}})", "expected u16"},
      {R"({"proto":"1.0"})", "expected tuple struct Proto"},
      {R"({"proto":[1]})", "invalid length 1, expected tuple struct Proto with 2 elements"},
      {R"({"proto":[1,0,0]})", "invalid length 3, expected tuple struct Proto with 2 elements"},
      {R"({"proto":[1,70000]})", "expected u16"},
      {R"({"proto":[-1,0]})", "expected u16"},
      {R"({"git_dirty":"yes"})", "expected a boolean"},
      {R"({"instance":null})", "expected a string"},
      {R"({"features":"paste-fence"})", "expected a sequence"},
      {"[null,[],\"\",\"\",\"\",\"\",\"\",\"\",false,\"\",\"\",{},{},1]",
       "expected struct ServerHello with 13 elements"},
  };
  for (const Case& c : cases) {
    base::Result<ServerHello> hello = parse_server_hello(c.text);
    // An ASSERT, since the next line asks for the error, which exists only if parsing failed.
    ASSERT_FALSE(hello) << c.text;
    EXPECT_NE(hello.error().text.find(c.error), std::string::npos) << hello.error().text;
  }
}

TEST(Hello, BothSidesAgreeOnTheOlderVersion) {
  struct Case {
    std::optional<Proto> theirs;
    const char* outcome;
  };
  const Case cases[] = {
      {Proto{1, 0}, "1.0"},
      {Proto{1, 4}, "1.0"},
      {Proto{2, 5}, "1.0"},
      {{}, "the other side's hello says no protocol version"},
      {Proto{0, 7}, "the other side's hello claims version 0.7"},
      {Proto{3, 0},
       "this side speaks 1.0 and the one before it, the other side speaks 3.0; the older of the "
       "two has to be updated"},
  };
  for (const Case& c : cases) {
    // Success and failure are both turned into text, so one table can cover them.
    auto agreement = negotiate_hello(our_version, {}, c.theirs, {});
    EXPECT_EQ(agreement ? agreement->proto.text() : agreement.error().text(), c.outcome);
  }
  // The older major version wins even with the higher minor one: 2.9, not 2.1 or 3.1.
  EXPECT_EQ(negotiate_hello({3, 1}, {}, Proto{2, 9}, {})->proto, (Proto{2, 9}));

  // The other side lists the two common features in the opposite order and once with capitals. The
  // result keeps our order, and "Paste-Fence" matches nothing.
  std::vector<std::string> ours = ClientHello::create("main").features;
  std::vector<std::string> theirs = {"session-close-checked-v1", "Paste-Fence", "paste-fence"};
  EXPECT_EQ(negotiate_hello(our_version, ours, our_version, theirs)->features,
            (std::vector<std::string>{"paste-fence", "session-close-checked-v1"}));
}

}  // namespace
}  // namespace mux_proto
