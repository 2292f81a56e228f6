// What a window hears while it changes a session, and in which order.
#include <gtest/gtest.h>

#include "corvel/backend/session_text.h"
#include "corvel/backend/testing/session_story.h"

namespace corvel {
namespace {

using mux_proto::Request;
using Story = SessionStory;

/// A story whose window shows p1, with the list in front of it.
struct Palette : Story {
  // The steps build on each other: the first list is taken off the events, p1 is opened, and the
  // refresh brings the snapshot whose source each later request has to name.
  Palette() : Story({{"p1"}, {"p2"}}) {
    next<SessionEvent::SessionsListed>();
    shown = open("p1");
    command(FarCommand::Refresh{});
    source = next<SessionEvent::SessionSnapshot>().session->source;
  }

  // Stamps count up from 1, so no two requests of a story share one.
  void manage(decltype(ManageRequest::what) what) {
    command(FarCommand::Manage{{std::move(what), source, ++stamp}});
  }
  // The id ties the refusal to the request that was awaited. The code and the message reach the
  // window as one text, here "failed: no shell".
  void refuse(const Request& asked) {
    send_control(brain, mux_proto::Response{.id = asked.id, .error = {{"failed", "no shell"}}});
  }
  void reply(const Request& asked, std::string_view result) {
    send_control(brain, mux_proto::Response{.id = asked.id, .result = json::parse(result).value()});
  }

  SessionEvent::TerminalOpened shown;
  Source source;
  uint64_t stamp = 0;
};

// The worker subscribes anew before it asks for the tab, so the window gets fresh rows first and
// then the error. The old pane must still take input under its old key, and its glass must not
// have ended.
TEST(SessionManage, ATerminalThatCannotBeStartedLeavesTheOldOne) {
  Palette palette;
  palette.command(FarCommand::Attach{});
  // The new label makes the listing differ from the last one. An equal listing would not be
  // published, and the snapshot awaited below would not come.
  answer(palette.brain, "session.subscribe", panes(2, {{"p1", R"({"label":"renamed"})"}, {"p2"}}));
  palette.refuse(await_request(palette.brain, "tab.create"));
  palette.next<SessionEvent::SessionSnapshot>();
  EXPECT_EQ(palette.next<SessionEvent::ShowError>().text, "failed: no shell");
  palette.command(FarCommand::Input{palette.shown.key(), "ls"});
  EXPECT_EQ(palette.brain.await<mux_proto::Input>().bytes, "ls");
  EXPECT_FALSE(palette.shown.glass->end_text());
}

// The stream ends without any screen, so p2 never becomes usable. Its end text is shown as an
// error, and p1 keeps its key and its input.
TEST(SessionManage, APaneThatEndsBeforeItIsSeenLeavesTheOldOne) {
  Palette palette;
  palette.command(FarCommand::SelectByName{"p2"});
  palette.brain.send(palette.opened("p2"), mux_proto::StreamEnd{.text = "no such pane"});
  EXPECT_EQ(palette.next<SessionEvent::ShowError>().text, "no such pane");
  palette.command(FarCommand::Input{palette.shown.key(), "ls"});
  EXPECT_EQ(palette.brain.await<mux_proto::Input>().bytes, "ls");
}

// p1 loses both its stream and its place in the tree while p2 has no screen yet. The change of
// window must still be completed once that screen comes.
TEST(SessionManage, TheOldTerminalMayEndWhileTheNewOneIsOnItsWay) {
  Palette palette;
  // Kept from before the switch, to end the stream of p1 and not that of p2.
  const uint32_t old = palette.stream;
  palette.command(FarCommand::SelectByName{"p2"});
  const uint32_t stream = palette.opened("p2");
  palette.brain.send(old, mux_proto::StreamEnd{.text = "the shell has ended"});
  palette.delta(2, R"({"op":"pane_removed","pane_id":"p1"})");
  palette.next<SessionEvent::SessionSnapshot>();
  palette.first_screen(stream);
  EXPECT_EQ(palette.next<SessionEvent::TerminalOpened>().row.pane_id, "p2");
}

// Two halves of one order. With p2 already warm nothing delays the terminal, yet the answer to the
// request comes first. With a new tab the answer waits until the list that holds p3 has been sent.
TEST(SessionManage, TheAnswerComesAfterTheRowsAndBeforeTheTerminal) {
  Palette palette;
  palette.command(FarCommand::KeepWarm{1, {}});
  palette.first_screen(palette.opened("p2"));  // so it could be shown at once
  palette.manage(ManageRequest::SelectPane{{"w", "tab-p2"}, "p2"});
  auto done = palette.next<SessionEvent::TreeFormDone>();
  EXPECT_EQ(std::get<ManageOutcome::Created>(done.outcome.what).pane_id, "p2");
  auto opened = palette.next<SessionEvent::TerminalOpened>();
  EXPECT_EQ(opened.row.pane_id, "p2");

  palette.manage(ManageRequest::CreateTab{"w"});
  palette.reply(await_request(palette.brain, "tab.create"),
                R"({"root_pane":{"pane_id":"p3"},"workspace":{"workspace_id":"w"},
                    "tab":{"tab_id":"tab-p3"}})");
  // The reply to tab.create alone is not enough: the worker subscribes again, and the snapshot
  // with three rows comes before the answer.
  answer(palette.brain, "session.subscribe", panes(2, {{"p1"}, {"p2"}, {"p3"}}));
  EXPECT_EQ(palette.next<SessionEvent::SessionSnapshot>().panes.size(), 3u);
  palette.next<SessionEvent::TreeFormDone>();
}

// The key carries the epoch, which SessionPane::show() renews. An equal key therefore means that
// p1 was not attached anew, and keys that the window already holds still work.
TEST(SessionManage, ChoosingTheTerminalThatIsShownBringsItBackAsItIs) {
  Palette palette;
  palette.manage(ManageRequest::SelectPane{{"w", "tab-p1"}, "p1"});
  palette.next<SessionEvent::TreeFormDone>();
  auto opened = palette.next<SessionEvent::TerminalOpened>();
  EXPECT_EQ(opened.glass, palette.shown.glass);
  EXPECT_EQ(opened.key(), palette.shown.key());
  palette.command(FarCommand::Input{opened.key(), "ls"});
  EXPECT_EQ(palette.brain.await<mux_proto::Input>().bytes, "ls");
}

// Closing takes two requests: the preview yields a plan, and confirming sends that plan back. The
// shell's end is then expected, so its text must not turn up as the note of the list.
TEST(SessionManage, WhatTheUserHasClosedNeedsNoNote) {
  Palette palette;
  palette.manage(ManageRequest::PreviewClose{{"w", "tab-p1"}});
  // In the format string a doubled brace prints one brace; the two single pairs take the instance
  // and the digest.
  palette.reply(await_request(palette.brain, "session.close_preview"),
                fmt::format(R"({{"target":{{"instance_uuid":"{}","space":"w","tab":"tab-p1"}},
                                 "space_label":"W","removes_space":false,"digest":"{}",
                                 "tabs":[{{"id":"tab-p1","label":"TAB-P1","panes":[{{
                                   "id":"p1","label":"sh","status":"idle","dormant":false}}]}}]}})",
                            palette.source.instance_uuid, std::string(64, 'a')));
  auto done = palette.next<SessionEvent::TreeFormDone>();
  auto* planned = std::get_if<ManageOutcome::Planned>(&done.outcome.what);
  ASSERT_TRUE(planned) << std::get<ManageOutcome::Failed>(done.outcome.what).text;

  palette.manage(ManageRequest::ConfirmClose{planned->plan});
  Request close = await_request(palette.brain, "session.close_checked");
  // The end of the stream comes before the reply, so the worker learns that p1 is gone while its
  // own close request is still open.
  palette.brain.send(palette.stream, mux_proto::StreamEnd{.text = "the session was closed"});
  palette.reply(close, fmt::format(R"({{"target":{{"instance_uuid":"{}","space":"w",
                                       "tab":"tab-p1"}},"panes":["p1"]}})",
                                   palette.source.instance_uuid));
  answer(palette.brain, "session.subscribe", panes(2, {{"p2"}}));
  auto listed = palette.next<SessionEvent::SessionsListed>();
  EXPECT_EQ(listed.note, "");
  EXPECT_EQ(listed.panes.size(), 1u);
  palette.next<SessionEvent::SessionSnapshot>();
  done = palette.next<SessionEvent::TreeFormDone>();
  EXPECT_TRUE(std::holds_alternative<ManageOutcome::Closed>(done.outcome.what));
  // Nothing may follow the answer, such as a late error about the ended stream.
  palette.expect_no_news();
}

}  // namespace
}  // namespace corvel
