/*
 * Reads payloads through the public function and compares the result as one line of text, in which
 * state and kind appear as their enum numbers. kind=3 is AgentAskKind::None, so it shows up
 * wherever no known kind counted.
 */
#include "ondrel_vt/agent_status.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "ondrel_vt/testing/event_text.h"

namespace ondrel_vt {
namespace {

std::string read(const std::string& payload) {
  auto status = read_agent_status(payload);
  return status ? EventText{}(*status) : "refused";
}

}  // namespace

TEST(AgentStatus, ReadsWhatItKnowsAndRefusesWhatIsWrong) {
  // Where a line lacks a part that its payload had, that part was ignored without harm to the
  // report: 50 percent means nothing once done, and 101 is no percentage.
  const std::pair<std::string, std::string> cases[] = {
      {"state=working:progress=42:app=builder", "Agent state=1 kind=3 app=builder progress=42"},
      {"state=blocked:kind=question", "Agent state=3 kind=1"},
      {"state=blocked:kind=other", "Agent state=3 kind=3"},
      {"state=working:kind=question", "Agent state=1 kind=3"},
      {"state=done:progress=50", "Agent state=2 kind=3"},
      {"progress=101:state=working", "Agent state=1 kind=3"},
      {"progress=+5:state=working", "Agent state=1 kind=3"},
      {"progress=:state=working", "Agent state=1 kind=3"},
      {" state = idle :state=error", "Agent state=4 kind=3"},
      {"state=idle:Key=1:noise:title=a b", "Agent state=0 kind=3"},
      {"state=idle:verylongkeyname_x=1", "refused"},
      {"state=paused", "refused"},
      {"progress=1", "refused"},
      {"??", "refused"},
      {"state=idle:id=a/b/c", "Agent state=0 kind=3 id=a/b/c"},
      {"state=idle:id=a/b/c/d/e/f/g/h/i", "refused"},
      {"state=idle:id=a//b", "refused"},
      {"state=idle:id=", "refused"},
      {"state=idle:id=" + std::string(33, 'a'), "refused"},
      {"state=idle:app=" + std::string(33, 'a'), "refused"},
      {"state=idle:app=a/b", "Agent state=0 kind=3"},
      {"state=idle:app=", "Agent state=0 kind=3"},
      {"state=idle:title=" + base::encode_base64("a\u202Eb"), "Agent state=0 kind=3 title=ab"},
      {"state=idle:msg=" + base::encode_base64("\u2066"), "Agent state=0 kind=3"},
      {"state=idle:title=" + base::encode_base64("a\nb"), "refused"},
      {"state=idle:title=" + base::encode_base64("\xFF"), "refused"},
      {"state=idle:title=a", "refused"},
  };
  for (const auto& [payload, status] : cases) EXPECT_EQ(read(payload), status) << payload;
}

TEST(AgentStatus, TextsHaveLimits) {
  auto title = [](size_t size) {
    return "state=idle:title=" + base::encode_base64(std::string(size, 'x'));
  };
  EXPECT_NE(read(title(192)), "refused");
  // 192 bytes are 64 groups of three, exactly 256 characters in base64; one byte more needs at
  // least 258, over the encoded limit.
  EXPECT_EQ(read(title(193)), "refused");
  // The state item and its colon take 11 characters, so the payload is exactly 4,087 long. The
  // padding has no equals sign and is skipped as an item, which leaves the length as the only
  // thing to refuse below.
  std::string padding(4087 - 11, 'x');
  EXPECT_NE(read("state=idle:" + padding), "refused");
  EXPECT_EQ(read("state=idle:x" + padding), "refused");
}

}  // namespace ondrel_vt
