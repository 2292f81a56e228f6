// Changes that a scripted brain makes, or only says that it made.
#include "corvel/backend/manage.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/thread.h"
#include "corvel/backend/open_session.h"
#include "corvel/backend/testing/scripted_session.h"
#include "headless/session/session_state.h"

namespace corvel {
namespace {

struct Answer {
  std::string method;
  /// A result; or, where it begins with "!", the code of an error.
  std::string reply;
};

/// A brain that is asked exactly this, in this order.
struct Brain {
  // Starts with a view at revision 1 of the given session, without any subscribe request, so the
  // answers of a test begin with what the manager itself asks.
  explicit Brain(std::string_view session) {
    brain.say_hello();
    connection = brain.connect();
    auto described = std::make_shared<ConnectedBrain>(
        ConnectedBrain{.key = "local",
                       .epoch = 1,
                       .connection = connection,
                       .session = std::make_shared<headless::SessionMirror>()});
    view.emplace(described,
                 headless::SessionState::from_value(session_state(1, session), "", {}).value(), "");
  }

  /// What the user is told: "created p", "planned", "renamed", "closed" or "failed: TEXT".
  std::string manage(decltype(ManageRequest::what) what, std::vector<Answer> answers) {
    // The brain answers on a thread of its own because manager.manage() blocks until its replies
    // come.
    auto speaker = base::Thread::start("brain", [&] {
                     for (const Answer& answer : answers) {
                       mux_proto::Request asked = await_request(brain, answer.method);
                       mux_proto::Response response{.id = asked.id};
                       if (answer.method == "session.subscribe") {
                         // The reply to a subscription is a sketch of the session, not JSON. Each
                         // one gets a higher revision than the last: the first after the
                         // constructor is 2.
                         response.result = session_state(++revision, answer.reply);
                       } else if (answer.reply.starts_with("!")) {
                         // "!unknown_verb" becomes the code "unknown_verb" with the message "no",
                         // which the user reads as "unknown_verb: no".
                         response.error = {answer.reply.substr(1), "no"};
                       } else {
                         response.result = json::parse(answer.reply).value();
                       }
                       send_control(brain, response);
                     }
                   }).value();
    outcome = manager.manage(*view, {std::move(what), view->source(), 1});
    // The thread uses the answers and the brain by reference, so it must end before this function
    // returns.
    speaker.join();
    const auto* created = std::get_if<ManageOutcome::Created>(&outcome.what);
    const auto* failed = std::get_if<ManageOutcome::Failed>(&outcome.what);
    if (created) return "created " + created->pane_id;
    if (failed) return "failed: " + failed->text;
    // Follows the order of the alternatives in ManageOutcome::what. The first and last are empty
    // because Created and Failed have returned above; a new alternative needs its name at the same
    // place here.
    constexpr const char* names[] = {"", "planned", "renamed", "closed", ""};
    return names[outcome.what.index()];
  }

  headless::ScriptedBrain brain;
  std::shared_ptr<headless::MuxConnection> connection;
  std::optional<SessionView> view;
  // Lives as long as the Brain, so a plan from one manage() call is still there for the next.
  SessionManager manager;
  uint64_t revision = 1;
  // Kept whole because manage() returns only a short text, while the tests also need the plan and
  // the unavailable folder.
  ManageOutcome outcome;
};

// One space "w" that has one tab "t" with one pane "p". The sketch leaves the labels out; the
// replies below count on "W" for this space and "W2" for "w2".
constexpr char before[] = "w[t:p,]";
const std::string changed = "failed: Сессия или её родитель изменились. Выберите заново.";
const std::string unconfirmed = "failed: Результат не подтверждён. Проверьте список сессий.";

// Each case gives the brain's reply and the session that it shows next, so a reply that sounds
// right can be paired with a session that contradicts it. Cases without answers expect that
// nothing is sent.
TEST(SessionManager, BelievesInAChangeThatTheSessionShows) {
  using Request = ManageRequest;
  // Builds the reply to a create. The doubled braces are literal ones for fmt, and the label can
  // be changed to disagree with the session.
  auto created = [](std::string_view space, std::string_view tab, std::string_view pane,
                    std::string_view label = "W") {
    return fmt::format(R"({{"root_pane":{{"pane_id":"{}"}},"instead_of":"/gone",
                           "workspace":{{"workspace_id":"{}","label":"{}"}},"tab":{{"tab_id":"{}"}}}})",
                       pane, space, label, tab);
  };
  struct Case {
    const char* name;
    decltype(Request::what) request;
    std::vector<Answer> answers;
    std::string outcome;
  };
  const Case cases[] = {
      {"a new space",
       Request::CreateSpace{" New "},
       {{"space.create", created("w2", "t2", "q", "W2")},
        {"session.subscribe", "w[t:p,]w2[t2:q,]"}},
       "created q"},
      {"a space with another name than the brain says",
       Request::CreateSpace{"New"},
       {{"space.create", created("w2", "t2", "q", "New")},
        {"session.subscribe", "w[t:p,]w2[t2:q,]"}},
       unconfirmed},
      {"a blank name is not sent", Request::CreateSpace{" "}, {}, "failed: Введите непустое имя."},
      {"a new tab",
       Request::CreateTab{"w"},
       {{"tab.create", created("w", "t2", "q")}, {"session.subscribe", "w[t:p,t2:q,]"}},
       "created q"},
      {"a tab in a space that is gone", Request::CreateTab{"gone"}, {}, changed},
      {"the brain names what was there before",
       Request::CreateTab{"w"},
       {{"tab.create", created("w", "t", "p")}, {"session.subscribe", before}},
       unconfirmed},
      {"a tab that never came",
       Request::CreateTab{"w"},
       {{"tab.create", created("w", "t2", "q")}, {"session.subscribe", before}},
       unconfirmed},
      {"another name for a tab",
       Request::Rename{{"w", "t"}, "T"},
       {{"tab.rename", "{}"}, {"session.subscribe", before}},
       "renamed"},
      {"a name that didn't change",
       Request::Rename{{"w", {}}, "New"},
       {{"space.rename", "{}"}, {"session.subscribe", before}},
       unconfirmed},
      {"the brain can't",
       Request::Rename{{"w", {}}, "New"},
       {{"space.rename", "!unknown_verb"}, {"session.subscribe", before}},
       "failed: unknown_verb: no"},
      {"a pane to look at", Request::SelectPane{{"w", "t"}, "p"}, {}, "created p"},
  };
  for (const Case& c : cases) {
    // A fresh brain for each case, so no session or revision carries over from the one before.
    Brain brain(before);
    EXPECT_EQ(brain.manage(c.request, c.answers), c.outcome) << c.name;
  }
  Brain brain(before);
  brain.manage(Request::CreateTab{"w"},
               {{"tab.create", created("w", "t2", "q")}, {"session.subscribe", "w[t:p,t2:q,]"}});
  EXPECT_EQ(std::get<ManageOutcome::Created>(brain.outcome.what).unavailable_folder, "/gone");
}

/// The plan for the tab "t" with the pane "p".
std::string plan(std::string_view more = R"("removes_space":true)") {
  // Fits the session "w[t:p,]" in all that check_plan() compares. The text in "more" ends the
  // object, so a test can swap removes_space for a value that doesn't fit: the space has a single
  // tab, so closing it must remove the space.
  return fmt::format(
      R"({{"target":{{"instance_uuid":"0123456789abcdef","space":"w","tab":"t"}},"space_label":"W",
          "tabs":[{{"id":"t","label":"T","panes":[
            {{"id":"p","label":"shell","status":"idle","dormant":false}}]}}],
          "digest":"{}",{}}})",
      std::string(64, 'a'), more);
}

// Goes through the two steps of a close: a plan is confirmed once, confirmed after being altered,
// confirmed while the pane stays, and refused at the preview.
TEST(SessionManager, ClosesOnlyWhatTheUserHasSeen) {
  const ManageRequest::PreviewClose preview{{"w", "t"}};
  const std::string closed =
      R"({"target":{"instance_uuid":"0123456789abcdef","space":"w","tab":"t"},"panes":["p"]})";
  // Takes the plan out of the last outcome, as a user interface would hand back what it has shown.
  auto planned = [](Brain& brain) {
    return ManageRequest::ConfirmClose{std::get<ManageOutcome::Planned>(brain.outcome.what).plan};
  };
  {
    Brain brain(before);
    ASSERT_EQ(brain.manage(preview, {{"session.close_preview", plan()}}), "planned");
    auto confirm = planned(brain);
    // The empty sketch has no spaces, so the pane "p" is nowhere to be found and the close is
    // believed.
    EXPECT_EQ(brain.manage(confirm, {{"session.close_checked", closed}, {"session.subscribe", ""}}),
              "closed");
    // The first confirmation took the plan out of the manager. The empty list of answers shows
    // that the second is refused without asking the brain.
    EXPECT_EQ(brain.manage(confirm, {}), changed) << "a plan is good for once";
  }
  {
    Brain brain(before);
    ASSERT_EQ(brain.manage(preview, {{"session.close_preview", plan()}}), "planned");
    auto confirm = planned(brain);
    // The target and digest still match, but the whole plan is compared with the one shown, so a
    // missing pane is enough to refuse it.
    confirm.plan.tabs[0].panes.clear();
    EXPECT_EQ(brain.manage(confirm, {}), changed) << "not what was shown";
  }
  {
    Brain brain(before);
    ASSERT_EQ(brain.manage(preview, {{"session.close_preview", plan()}}), "planned");
    // The brain says that "p" is closed, yet its session still lists the pane, and the session
    // decides.
    EXPECT_EQ(brain.manage(planned(brain),
                           {{"session.close_checked", closed}, {"session.subscribe", before}}),
              unconfirmed)
        << "the pane is still there";
  }
  {
    Brain brain(before);
    EXPECT_EQ(brain.manage(preview, {{"session.close_preview", plan(R"("removes_space":false)")}}),
              changed);
    const std::string update = "failed: Для безопасного закрытия нужно обновить mux на сервере.";
    // The unknown verb makes the view drop safe_close, and so the last preview below needs no
    // answer from the brain.
    EXPECT_EQ(brain.manage(preview, {{"session.close_preview", "!unknown_verb"}}), update);
    EXPECT_FALSE(brain.view->tree()->safe_close);
    EXPECT_EQ(brain.manage(preview, {}), update) << "and it isn't asked again";
  }
}

}  // namespace
}  // namespace corvel
