// What goes to a headless server in its owner's name.
#include "headless/records/owner_request.h"

#include <gtest/gtest.h>

namespace headless::owner {
namespace {

// Takes the variant, so `Trust{}` or any other alternative converts on the way in and is written
// with its "action" tag.
std::string written(OwnerAction action) {
  return json::to_text(action);
}

TEST(OwnerRequest, IsWrittenWithEveryMemberInOrder) {
  // `.action = {}` makes the first alternative of OwnerAction, ReadSnapshot. Another type in first
  // place would change what this request asks for.
  OwnerRequest snapshot{.version = 3, .instance = "i", .boot = "", .revision = 0, .action = {}};
  EXPECT_EQ(
      json::to_text(snapshot),
      R"({"version":3,"instance":"i","boot":"","revision":0,"action":{"action":"snapshot"}})");

  const std::string device =
      R"({"id":"","name":"","corvel":false,"rights":"","files":"","guard":""})";
  EXPECT_EQ(written(Trust{}),
            R"({"action":"trust","target":{"name":"","host":"","user":"","port":0,"instance":"",)"
            R"("identity":""},"key":{"line":"","fingerprint":""},"replace":null})");
  // Only the expiry is set. The four other changes must still be written, as null, which leaves
  // those settings alone.
  EXPECT_EQ(written(UpdateDevice{{.expiry = 86400}}),
            R"({"action":"update_device","patch":{"device":)" + device +
                R"(,"rights":null,"files":null,"expiry":86400,"letters":null,"own":null}})");
  EXPECT_EQ(
      written(Access{access::Expiry{}}),
      R"({"action":"access","op":{"kind":"expiry","device":)" + device + R"(,"seconds":null}})");
  // The quote and the line break in the name must come out escaped.
  EXPECT_EQ(written(RenameMachine{"a", "\"\n"}), R"({"action":"rename","id":"a","name":"\"\n"})");
}

TEST(PaneSummary, MayHaveNoAgent) {
  const PaneSummary shell{.place = "local"};
  std::string text = json::to_text(shell);
  // The missing agent is written as null, not left out, and the null must read back as the same
  // pane.
  EXPECT_TRUE(text.contains(R"("agent_kind":null)"));
  EXPECT_EQ(json::from_text<PaneSummary>(text), shell);
}

}  // namespace
}  // namespace headless::owner
