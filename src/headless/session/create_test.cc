/*
 * Checks what the calls for a new tab or space send, and what they make of the reply. Each case
 * runs against a scripted brain of its own: the call waits in another thread while the test takes
 * the request and answers it. What was asked and what came out are then compared as text.
 */
#include "headless/session/create.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <functional>
#include <future>

#include "base/json/parse.h"
#include "headless/mux/testing/scripted_brain.h"

namespace headless {
namespace {

using Created = std::expected<PaneInfo, RequestError>;

/// What a brain is asked, and what becomes of its answer: the pane's id or the error.
struct Exchange {
  std::string asked;
  std::string result;
};

// The answer is a piece of JSON, a `result` or an `error` member, which is put behind the
// request's id.
Exchange ask(const std::function<Created(MuxConnection&)>& create, std::string_view answer) {
  ScriptedBrain brain;
  brain.say_hello();
  std::shared_ptr<MuxConnection> connection = brain.connect();
  // The call blocks until its answer is there, so it can't share a thread with the brain's part
  // below.
  auto created = std::async(std::launch::async, [&] { return create(*connection); });

  uint32_t stream = 0;
  auto message = mux_proto::decode_control(brain.await<mux_proto::Control>(&stream).json).value();
  auto request = std::get<mux_proto::Request>(message);
  std::string reply = fmt::format(R"({{"id":{},{}}})", request.id, answer);
  // The reply goes out on the stream the request came in on and carries its id.
  brain.send(stream, mux_proto::Control{reply});

  Created pane = created.get();
  return {request.method + " " + json::write(request.params),
          pane ? pane->pane_id : pane.error().text()};
}

TEST(Create, AsksForATabOrASpaceAndReadsItsFirstPane) {
  constexpr std::string_view pane = R"({"pane_id":"p","workspace_id":"w","tab_id":"t"})";
  auto tab = [](std::optional<Placement> placement) {
    // Captures by copy, because the function is called long after `placement` is gone.
    return [=](MuxConnection& connection) { return create_tab(connection, "w", placement); };
  };
  auto space = [](std::optional<Placement> placement) {
    return [=](MuxConnection& connection) { return create_space(connection, placement); };
  };
  struct Case {
    std::function<Created(MuxConnection&)> create;
    std::string answer;
    std::string asked;
    std::string result;
  };
  // `{}` is no placement at all and sends no `cwd`, while `Placement{}` is an empty one and sends
  // null. The three replies with a whole pane hold it in `root_pane`, in `pane`, and as the result
  // itself.
  const Case cases[] = {
      {tab({}), fmt::format(R"("result":{{"root_pane":{},"tab":{{}}}})", pane),
       R"(tab.create {"space":"w"})", "p"},
      {tab(Placement{"/home", "l"}), fmt::format(R"("result":{{"pane":{}}})", pane),
       R"(tab.create {"space":"w","cwd":"/home","label":"l"})", "p"},
      {space({}), fmt::format(R"("result":{})", pane), "space.create {}", "p"},
      {space(Placement{}), R"("result":{"root_pane":{"pane_id":"p"}})",
       R"(space.create {"cwd":null})",
       "space.create named no readable pane: missing field `workspace_id`"},
      {space({}), R"("error":{"code":"full","message":"no room"})", "space.create {}",
       "full: no room"},
  };
  for (const Case& c : cases) {
    Exchange seen = ask(c.create, c.answer);
    EXPECT_EQ(seen.asked, c.asked);
    EXPECT_EQ(seen.result, c.result) << c.asked;
  }
}

}  // namespace
}  // namespace headless
