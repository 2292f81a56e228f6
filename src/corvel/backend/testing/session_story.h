// A window, a worker's session and a scripted brain. The test speaks for the window and for the
// brain:
//
//   SessionStory story({{"p1"}, {"p2"}});
//   story.next<SessionEvent::SessionsListed>();
//   auto shown = story.open("p1");
//   story.delta(2, R"({"op":"pane_removed","pane_id":"p1"})");
#pragma once
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "base/json/parse.h"
#include "base/thread.h"
#include "corvel/backend/attach_session.h"
#include "corvel/backend/open_session.h"
#include "corvel/backend/testing/scripted_session.h"

namespace corvel {

/// A pane in a tab of its own, with more members where they are given.
struct PaneText {
  std::string id;
  std::string more = "{}";
};
inline json::Value panes(uint64_t revision, std::initializer_list<PaneText> list) {
  std::string text = "w[";
  std::map<std::string, std::string> more;
  for (const PaneText& pane : list) {
    text += fmt::format("tab-{}:{},", pane.id, pane.id);
    more[pane.id] = pane.more;
  }
  return session_state(revision, text + "]", more);
}

struct SessionStory {
  /// A worker's session, up to the moment when the window has heard of it.
  explicit SessionStory(std::initializer_list<PaneText> list,
                        std::optional<ResumeBinding> remembered = {}, std::string config_dir = {})
      : binding(std::move(remembered)) {
    auto [sender, receiver] = base::channel<WorkerEvent>(base::unbounded);
    worker_events = std::move(receiver);
    brain.say_hello();
    worker = base::Thread::start("worker", [this, events = std::move(sender),
                                            config_dir = std::move(config_dir)] {
               auto greeted = greet_brain(brain.transport(), "main");
               auto session = open_local_session(*std::move(greeted),
                                                 {.instance = "main", .config_dir = config_dir});
               ASSERT_TRUE(session) << session.error().text;
               failed =
                   attach_local_session(state, events, {*std::move(session), "Локально", "name"},
                                        binding ? &binding : nullptr);
             }).value();
    answer(brain, "session.subscribe", panes(1, list));
    if (auto event =
            worker_events.recv_until(std::chrono::steady_clock::now() + std::chrono::seconds(10)))
      window.emplace(std::get<WorkerEvent::Attached>(std::move(event->what)));
  }
  ~SessionStory() {
    state.guard.revoke();
    worker.join();
  }

  // ---- The brain ----

  void delta(uint64_t revision, std::string_view ops) {
    json::Value data =
        json::parse(fmt::format(R"({{"rev":{},"ops":[{}]}})", revision, ops)).value();
    send_control(brain, mux_proto::Event{.kind = "session.delta", .data = std::move(data)});
  }

  /// A new pane, which the session must show too.
  void created(const mux_proto::Request& asked, std::string_view pane) {
    json::Value record = json::Object{{"pane_id", pane}, {"workspace_id", "w"}, {"tab_id", "tab"}};
    send_control(
        brain, mux_proto::Response{.id = asked.id, .result = json::Object{{"root_pane", record}}});
  }

  /// The stream of a pane that the client opens now.
  uint32_t opened(std::string_view pane) {
    uint32_t stream = 0;
    auto record =
        json::from_text<mux_proto::OpenRecord>(brain.await<mux_proto::Open>(&stream).json);
    EXPECT_EQ(record->pane, pane);
    return stream;
  }
  void first_screen(uint32_t stream, std::string_view text = "$ ") {
    brain.send(stream, mux_proto::Snapshot{.cols = 80, .rows = 24, .bytes = text});
  }

  /// Says what became of a paste: an InputAck or an InputDropped, which gets its number here.
  void judge(const mux_proto::Text& paste, mux_proto::Message verdict) {
    if (auto* ack = std::get_if<mux_proto::InputAck>(&verdict)) ack->input_seq = paste.input_seq;
    if (auto* drop = std::get_if<mux_proto::InputDropped>(&verdict))
      drop->input_seq = paste.input_seq;
    brain.send(stream, verdict);
  }

  // ---- The window ----

  void command(auto what) { window->commands.send({std::move(what)}); }

  /// The next event, which must be of this kind. A window looks at a pane that has changed.
  template <class E>
  E next() {
    while (auto event = window->events.recv_until(std::chrono::steady_clock::now() +
                                                  std::chrono::seconds(10))) {
      bool is_looking = std::holds_alternative<SessionEvent::TerminalChanged>(event->what) &&
                        !std::is_same_v<E, SessionEvent::TerminalChanged>;
      if (is_looking) continue;
      if (E* wanted = std::get_if<E>(&event->what)) return std::move(*wanted);
      ADD_FAILURE() << "an event of kind " << event->what.index() << " came first";
    }
    ADD_FAILURE() << "the event never came";
    return {};
  }
  /// The next event is the answer to a question that is asked now.
  void expect_no_news() {
    command(FarCommand::ListSessions{99, {}});
    EXPECT_EQ(next<SessionEvent::JumpListChanged>().request, 99u);
  }
  /// Whether a session that has ended has told nothing more, but for changes on the screen.
  bool hears_nothing() const {
    while (auto event = window->events.try_recv())
      if (!std::holds_alternative<SessionEvent::TerminalChanged>(event->what)) return false;
    return true;
  }
  /// Opens a pane from the list.
  SessionEvent::TerminalOpened open(const std::string& pane) {
    command(FarCommand::SelectByName{pane});
    stream = opened(pane);
    first_screen(stream);
    return next<SessionEvent::TerminalOpened>();
  }

  /// What the session ended with.
  std::optional<std::string> ending() {
    worker.join();
    return failed ? std::optional(failed->text) : std::nullopt;
  }

  headless::ScriptedBrain brain;
  uint32_t stream = 0;  // of the pane that was opened last
  WorkerState state;
  std::optional<ResumeBinding> binding;
  base::Receiver<WorkerEvent> worker_events;
  std::optional<WorkerEvent::Attached> window;
  std::optional<WorkerEvent::Failed> failed;
  base::Thread worker;
};

}  // namespace corvel
