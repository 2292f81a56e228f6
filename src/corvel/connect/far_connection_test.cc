// Stories of a worker whose connections break. The test is the window, the brains and the time; the
// way to the brains follows a script.
#include "corvel/connect/far_connection.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>
#include <list>
#include <thread>

#include "base/thread.h"
#include "corvel/backend/session_text.h"
#include "corvel/backend/testing/scripted_session.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using headless::GatewayLinkError;
using headless::LinkResult;
using headless::ScriptedBrain;

// A deadline in real time, even where the story's clock is moved by hand, so a worker that hangs
// fails the test instead of blocking it.
base::Instant soon() {
  return std::chrono::steady_clock::now() + 10s;
}

/// Notes each pause, which takes no time.
struct PauseClock : platform::ManualClock {
  // Moves the clock on by the whole pause and returns at once, without a look at the wake. The
  // duration goes to the test, which can then check the back-off as plain numbers.
  void sleep_unless(const platform::Wake&, std::chrono::nanoseconds duration) const override {
    advance(duration);
    pauses.send(std::chrono::duration_cast<std::chrono::milliseconds>(duration));
  }
  base::Sender<std::chrono::milliseconds> pauses;
};

// Runs the worker on its own thread and plays everything around it. run() moves `start` into the
// worker, so a test changes it before that. `state` stays shared between the two threads.
struct Story {
  Story() : Story(clock) {}
  explicit Story(const platform::Clock& used) : start{.clock = used} {
    std::tie(clock.pauses, pauses) = base::channel<std::chrono::milliseconds>(base::unbounded);
    std::tie(dialed, to_dial) = base::channel<LinkResult<FarLink>>(base::unbounded);
    start.route = {.label = "box", .name = "wss:id", .id = "id"};
    // Waits 1 ms at a time for a scripted result and, in between, checks whether the dial was
    // cancelled. The deadline of that second wait has long passed, so it only polls. Without it a
    // revoked worker would sit here until a result came, and the destructor would hang in join().
    start.route.dial = [this](const platform::Wake& cancel) -> LinkResult<FarLink> {
      while (true) {
        if (auto next = to_dial.recv_until(std::chrono::steady_clock::now() + 1ms))
          return *std::move(next);
        if (platform::wait_for(cancel.descriptor(), platform::Want::Read, base::Instant{}) ==
            platform::Waited::Ready)
          return std::unexpected(GatewayLinkError{"called off"});
      }
    };
  }
  ~Story() {
    // Revoked first, as the worker may still dial, pause or serve a session and would keep join()
    // waiting. The join comes before the members go, since the thread uses them through `this`.
    state.guard.revoke();
    worker.join();
  }

  /// The worker begins.
  void run() {
    auto [sender, receiver] = base::channel<WorkerEvent>(base::unbounded);
    events = std::move(receiver);
    // The sender moves into the thread, so the channel closes once the worker is gone, after its
    // failure if there is one. next() then says "the end".
    worker = base::Thread::start("worker", [this, events = std::move(sender)] {
               if (auto failure = run_far_connection(state, events, std::move(start)))
                 events.send({*std::move(failure)});
             }).value();
  }

  /// The same, up to the first session.
  void begin() {
    run();
    EXPECT_EQ(next(), "Подключение к box…");
    connect();
    EXPECT_EQ(next(), "attached box wss:id");
  }

  // ---- The way ----

  void fail_dial(std::string text, bool retryable = true) {
    dialed.send(std::unexpected(GatewayLinkError{std::move(text), retryable}));
  }
  /// The next dial leads to a new brain, with a pane p1.
  void connect(mux_proto::ServerHello hello = ScriptedBrain::usual_hello()) {
    ScriptedBrain& brain = brains.emplace_back();
    brain.say_hello(hello);
    dialed.send(FarLink{brain.transport(), FileAccess::Allowed});
    json::Value state = session_state(1, "w[t:p1,]");
    state.set("instance_uuid", hello.instance_uuid);
    answer(brain, "session.subscribe", std::move(state));
  }
  ScriptedBrain& brain() { return brains.back(); }

  // ---- The window ----

  /// "TEXT", "failed: TEXT", "attached LABEL NAME" or "the end".
  std::string next() {
    auto event = events.recv_until(soon());
    // A closed channel is a worker that has finished; "silence" is one that let ten seconds pass.
    if (!event) return event.error() == base::ChannelStatus::Closed ? "the end" : "silence";
    if (auto* status = std::get_if<WorkerEvent::Status>(&event->what)) {
      too_late = std::move(status->commands);
      return status->text;
    }
    if (auto* failed = std::get_if<WorkerEvent::Failed>(&event->what)) {
      too_late = std::move(failed->commands);
      return "failed: " + failed->text;
    }
    // This replaces the old session's channels, so a test that still needs them moves `window` out
    // first.
    window = std::get<WorkerEvent::Attached>(std::move(event->what));
    return fmt::format("attached {} {}", window.label, window.name);
  }
  template <class E>
  E next_of_session() {
    // Events of other kinds are dropped on the way, so a test asks for events in the order in
    // which they come. Each one gets a new ten seconds.
    while (auto event = window.events.recv_until(soon())) {
      if (E* wanted = std::get_if<E>(&event->what)) return std::move(*wanted);
    }
    ADD_FAILURE() << "the event never came";
    return {};
  }
  /// The pane that the worker opens now shows its first screen.
  SessionEvent::TerminalOpened see_pane() {
    // await() fills in the stream of the Open, and the snapshot has to go back on that same one.
    // After a reconnect this is called alone, as the worker opens the pane itself.
    uint32_t stream = 0;
    brain().await<mux_proto::Open>(&stream);
    brain().send(stream, mux_proto::Snapshot{.cols = 80, .rows = 24, .bytes = "$ "});
    return next_of_session<SessionEvent::TerminalOpened>();
  }
  SessionEvent::TerminalOpened open_pane() {
    window.commands.send({FarCommand::SelectByName{"p1"}});
    return see_pane();
  }

  PauseClock clock;
  base::Receiver<std::chrono::milliseconds> pauses;
  base::Sender<LinkResult<FarLink>> dialed;
  base::Receiver<LinkResult<FarLink>> to_dial;
  FarStart start;
  // A list keeps earlier brains in place, and references to them good, when another is added.
  std::list<ScriptedBrain> brains;

  WorkerState state;
  base::Thread worker;
  base::Receiver<WorkerEvent> events;
  WorkerEvent::Attached window;
  base::Receiver<FarCommand> too_late;
};

TEST(FarConnection, ALostTerminalComesBackWithWhatWasTypedTooLate) {
  Story story;
  story.begin();
  EXPECT_EQ(story.window.key, "far:id");
  auto before = story.open_pane();
  story.window.commands.send({FarCommand::Input{before.key(), "ls\r"}});
  EXPECT_EQ(story.brain().await<mux_proto::Input>().bytes, "ls\r");

  story.brain().hang_up();
  ASSERT_TRUE(before.brain->connection->wait_lost(10s));
  // Set aside to type into the old session after its connection is gone. That input is not sent;
  // it comes back through the receiver that the status brought.
  auto lost = std::move(story.window);
  EXPECT_EQ(story.next(), "box · Связь потеряна. Повтор №1");
  lost.commands.send({FarCommand::Input{before.key(), "pwd\r"}});
  auto late = story.too_late.recv_until(soon());
  ASSERT_TRUE(late);
  EXPECT_EQ(std::get<FarCommand::Input>(late->what).bytes, "pwd\r");

  story.connect();
  EXPECT_EQ(story.next(), "attached box wss:id");
  auto after = story.see_pane();
  // Nobody asked for the pane this time, so its opening answers no request. It is the same pane
  // under a later epoch, and both connections share one `resend`.
  EXPECT_FALSE(after.request);
  EXPECT_EQ(after.key().pane, before.key().pane);
  EXPECT_GT(after.epoch, before.epoch);
  EXPECT_EQ(after.brain->resend, before.brain->resend);
}

TEST(FarConnection, ThePausesGrowUntilAConnectionWasSteady) {
  Story story;
  story.begin();
  story.brain().hang_up();
  for (int attempt = 1; attempt <= 6; ++attempt) {
    EXPECT_EQ(story.next(), fmt::format("box · Связь потеряна. Повтор №{}", attempt));
    // The pause doubles from 500 ms: 500, 1000, 2000, 4000 and 8000 for attempts 1 to 5. Attempt 6
    // would get 16000 and is held at 8000, as is the seventh below.
    EXPECT_EQ(story.pauses.recv().value(), std::min(500ms * (1 << (attempt - 1)), 8000ms));
    story.fail_dial("nobody there");
  }
  EXPECT_EQ(story.next(), "box · Связь потеряна. Повтор №7");
  EXPECT_EQ(story.pauses.recv().value(), 8000ms);

  story.connect();
  story.next();
  // Nine seconds are too short to count as steady, so the numbering goes on from 7 to 8 although
  // the connection had worked. After ten seconds it starts again at 1.
  story.clock.advance(9s);
  story.brain().hang_up();
  EXPECT_EQ(story.next(), "box · Связь потеряна. Повтор №8");
  story.connect();
  story.next();
  story.clock.advance(10s);
  story.brain().hang_up();
  EXPECT_EQ(story.next(), "box · Связь потеряна. Повтор №1");
}

TEST(FarConnection, SomeFailuresEndIt) {
  {
    Story story;
    story.run();
    story.next();
    // Retryable by default, yet it ends the worker, for no session has been attached before.
    story.fail_dial("nobody there");
    EXPECT_EQ(story.next(), "failed: nobody there") << "the first time, the user may be wrong";
    EXPECT_EQ(story.next(), "the end");
  }
  {
    Story story;
    story.start.route.instance = "work";
    story.run();
    story.next();
    // No subscription is answered, so the worker has only the hello to refuse by.
    story.brains.emplace_back().say_hello();
    story.dialed.send(FarLink{story.brain().transport()});
    EXPECT_EQ(story.next(), "failed: Подключён другой экземпляр Headless");
  }
  Story story;
  story.begin();
  story.brain().hang_up();
  story.next();
  story.fail_dial("key refused", false);
  EXPECT_EQ(story.next(), "failed: key refused");
}

TEST(FarConnection, NothingTypedForOneBrainReachesAnother) {
  Story story;
  story.begin();
  auto before = story.open_pane();
  story.window.commands.send({FarCommand::Input{before.key(), "rm -r build\r"}});
  story.brain().await<mux_proto::Input>();
  // As if the brain made way for a newer one, which would get the input again.
  before.brain->resend->mark_upgrade("p1", std::chrono::steady_clock::now());
  story.brain().hang_up();
  story.next();

  mux_proto::ServerHello other = ScriptedBrain::usual_hello();
  other.instance_uuid = "another";
  story.connect(other);
  story.next();
  EXPECT_EQ(story.next_of_session<SessionEvent::SessionsListed>().note,
            session_text::other_instance);
  auto after = story.open_pane();
  story.window.commands.send({FarCommand::Input{after.key(), "ls\r"}});
  // A resent `rm -r build` would arrive ahead of `ls` and be found here in its place.
  EXPECT_EQ(story.brain().await<mux_proto::Input>().bytes, "ls\r");
}

TEST(FarConnection, WhoeverStopsItNeedNotWait) {
  const char cancelled[] = "failed: Подключение отменено или сервер забыт";
  {
    Story story;
    story.run();
    story.next();
    story.state.guard.revoke();
    EXPECT_EQ(story.next(), cancelled) << "while it dials";
  }
  {
    Story story;
    story.run();
    story.next();
    story.brains.emplace_back();  // and keeps silent
    story.dialed.send(FarLink{story.brain().transport()});
    // Shows that the dial is over and the worker has sent its own hello. Revoked earlier, this
    // would test the dial again.
    story.brain().await<mux_proto::Hello>();
    story.state.guard.revoke();
    EXPECT_EQ(story.next(), cancelled) << "while it waits for the hello";
  }
  {
    Story story;
    story.begin();
    story.state.guard.revoke();
    EXPECT_EQ(story.next(), cancelled) << "while a session runs";
    EXPECT_TRUE(story.window.brain->connection->wait_lost(10s));
  }
  // Stretches the pause to an hour, so only the wake can end it within the ten seconds that next()
  // waits. Declared before the story, whose worker uses it until it is joined.
  struct SlowClock : platform::Clock {
    void sleep_unless(const platform::Wake& woken, std::chrono::nanoseconds) const override {
      Clock::sleep_unless(woken, 1h);
    }
  } slow;
  Story story(slow);
  story.begin();
  story.brain().hang_up();
  story.next();
  story.state.guard.revoke();
  EXPECT_EQ(story.next(), cancelled) << "while it pauses";
}

ResumeBinding remembered() {
  return {.source = headless::FarWss{"id"},
          .binding = base::Sha256{},
          .instance = "main",
          .uuid = ScriptedBrain::usual_hello().instance_uuid,
          .boot = ScriptedBrain::usual_hello().boot_id,
          .pane = "p1"};
}

TEST(FarConnection, ARememberedTerminalIsOnlyBelievedOnceTheWindowSaysSo) {
  for (bool is_confirmed : {false, true}) {
    Story story;
    story.start.binding = remembered();
    story.start.tells_first_try = false;
    bool is_ready = false;
    story.start.ready = [&] { is_ready = true; };
    story.run();
    story.connect();
    EXPECT_EQ(story.next(), "attached box wss:id") << "a status would end the return";
    EXPECT_EQ(story.see_pane().row.pane_id, "p1");
    EXPECT_TRUE(is_ready);
    // Stands for the window's word. Without it the same hang-up ends the worker instead of
    // starting attempt 1.
    if (is_confirmed) story.state.keep_reconnecting = true;
    story.brain().hang_up();
    EXPECT_EQ(story.next(), is_confirmed ? "box · Связь потеряна. Повтор №1"
                                         : "failed: Подключение отменено или сервер забыт");
  }
  Story story;
  story.start.binding = remembered();
  // The brain has only p1. The worker ends without an Attached, so the window is never shown a
  // session that lacks its terminal.
  story.start.binding->pane = "gone";
  story.start.tells_first_try = false;
  story.run();
  story.connect();
  EXPECT_EQ(story.next(), "failed: Подключение отменено или сервер забыт");
}

}  // namespace
}  // namespace corvel
