/*
 * Runs real connections against a scripted brain at the other end of the transport, and checks
 * what the owner, the sinks and the waiting requests get to know. The usual course is that the
 * brain says hello, connect() gives the connection, the brain sends frames or hangs up, and
 * end_of() reads the reason from the owner's notices. The connection reads, delivers and answers
 * on threads of its own, so a test first waits for something it can see, such as a frame or a
 * notice, and then checks. Tests with a ManualClock move the time themselves and call
 * check_liveness() by hand, so that long limits pass at once.
 */
#include "headless/mux/connection.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "headless/mux/testing/scripted_brain.h"

namespace headless {
namespace {

using mux_proto::Control;
using mux_proto::Output;
using std::chrono::milliseconds;
using std::chrono::seconds;

/// Waits for another thread to bring something about.
bool eventually(const std::function<bool()>& holds) {
  // 5,000 looks with 2 ms between them: it gives up after ten seconds or somewhat more, and a
  // condition that holds already costs no wait.
  for (int i = 0; i < 5000; ++i) {
    if (holds()) return true;
    std::this_thread::sleep_for(milliseconds(2));
  }
  return false;
}

/// The reason with which a connection told its owner that it ended.
std::string end_of(ScriptedBrain& brain) {
  // Events that came before the end are skipped. The loop ends by itself, since the connection
  // lets go of its sender when it ends or is destroyed; if no end was told by then, the result is
  // "no reason".
  while (auto notice = brain.notices.recv()) {
    if (auto* ended = std::get_if<ConnectionEnded>(&*notice)) return ended->reason;
  }
  return "no reason";
}

/// Remembers what it was given, and may be slow or fail.
class Recorder : public StreamSink {
 public:
  void frame(const mux_proto::Message& message) override {
    // The hook runs before the text is added, so a frame whose hook throws leaves no trace, and
    // one whose hook blocks shows up later. Frames other than output aren't recorded.
    if (on_frame) on_frame();
    if (const auto* output = std::get_if<Output>(&message)) add(output->bytes);
  }
  void closed(const std::string& reason) override {
    if (on_closed) on_closed();
    // The brackets set the reason apart from output: "before," and then an end give
    // "before,[reason]".
    add("[" + reason + "]");
  }

  std::string seen() {
    std::lock_guard lock(lock_);
    return seen_;
  }
  std::function<void()> on_frame;
  std::function<void()> on_closed;

 private:
  void add(std::string_view text) {
    std::lock_guard lock(lock_);
    seen_ += text;
  }

  // Frames arrive on the connection's delivery threads while the test reads from its own.
  std::mutex lock_;
  std::string seen_;
};

// ---- The hello ----

TEST(MuxConnection, AnythingButAHelloEndsTheAttempt) {
  std::string line(mux_proto::first_line);
  auto frame = [](const mux_proto::Message& message) {
    return mux_proto::encode_frame(message, mux_proto::connection_stream);
  };
  struct Case {
    std::string says;
    const char* error;
  };
  // The cases go through the opening step by step: no first line, something else in its place, no
  // hello behind it, a frame cut after one byte, a refusal, a kind that can't be skipped, broken
  // JSON and a version too far off.
  const Case cases[] = {
      {"", "the brain did not open the mux wire: the multiplexer ended before its first line"},
      {std::string(70'000, 'x'),
       "the brain did not open the mux wire: the multiplexer printed something else instead of "
       "its first line"},
      {line, "the brain's hello did not arrive: the brain closed the pipe before saying hello"},
      {line + "\x01", "the brain's hello did not arrive: the multiplexer ended mid-frame"},
      {line + frame(mux_proto::Goodbye{"too many decks"}), "the brain refused: too many decks"},
      {line + mux_proto::encode_raw_frame(0, 7, ""),
       "the brain's first frame: a record of kind 0x07, which this side does not know and cannot "
       "read past"},
      {line + frame(mux_proto::Hello{"[]]"}),
       "the brain's hello is unreadable: trailing characters at line 1 column 3"},
      {line + frame(mux_proto::Hello{R"({"proto":[3,0]})"}),
       "the brain and this deck do not talk: this side speaks 1.0 and the one before it, the other "
       "side speaks 3.0; the older of the two has to be updated"},
  };
  for (const Case& c : cases) {
    ScriptedBrain brain;
    // The bytes and the hang-up are both in place before connect() begins, so the outcome doesn't
    // depend on timing.
    brain.send_bytes(c.says);
    brain.hang_up();
    auto connection =
        MuxConnection::connect(brain.transport(), mux_proto::ClientHello::create("main"), {});
    ASSERT_FALSE(connection);
    EXPECT_EQ(hello_failure_text(connection.error()), c.error);
  }
}

TEST(MuxConnection, ASilentBrainIsGivenUp) {
  auto failure_after = [](std::string_view words) {
    ScriptedBrain brain;
    // The brain stays on the line without another word, so the timeout alone can end the attempt.
    // A connection that came about after all would give an empty text and fail the comparison.
    brain.send_bytes(words);
    auto connection =
        MuxConnection::connect(brain.transport(), mux_proto::ClientHello::create("main"), {},
                               {.hello_timeout = milliseconds(200)});
    return connection ? "" : hello_failure_text(connection.error());
  };
  // Without the first line the wait is still for the wire to open. With it, as in the next check,
  // the wait is for the hello, and the text names that instead.
  EXPECT_EQ(failure_after("Welcome"),
            "the brain did not open the mux wire: it took longer than 200 ms");
  EXPECT_EQ(failure_after(mux_proto::first_line),
            "the brain's hello did not arrive: it took longer than 200 ms");
}

TEST(MuxConnection, WhatABrainSaysAroundItsHelloDoesNotDisturb) {
  ScriptedBrain brain;
  brain.send_bytes("Welcome to the server\r\n");
  brain.send_bytes(mux_proto::first_line);
  // Kind 200 may be skipped, unlike kind 7 in the cases above, which ends the attempt. The output
  // after it belongs to a stream that nobody has subscribed to.
  brain.send_bytes(mux_proto::encode_raw_frame(0, 200, "of a newer kind"));
  brain.send(5, Output{.bytes = "early"});
  mux_proto::ServerHello hello = ScriptedBrain::usual_hello();
  // Just one of the two features is promised, so that a mix-up of the two questions below would
  // show.
  hello.features = {"session-close-checked-v1"};
  brain.send(mux_proto::connection_stream, mux_proto::Hello{hello.to_json()});
  // This event may be read together with the hello. It must still reach the owner and not get lost
  // when the reader thread takes over.
  brain.send(mux_proto::control_stream, Control{R"({"seq":1,"kind":"session.state"})"});

  auto connection = brain.connect();
  EXPECT_EQ(connection->server_hello().instance_uuid, "0123456789abcdef");
  EXPECT_TRUE(connection->promises_close_checked());
  EXPECT_FALSE(connection->promises_paste_fence());
  EXPECT_EQ(std::get<mux_proto::Event>(*brain.notices.recv()).kind, "session.state");
}

// ---- Requests ----

TEST(MuxConnection, ARequestGetsItsOwnReply) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  auto first =
      connection->start_request("fs.stat", json::Object{{"path", "~"}}, milliseconds(1500));
  auto second = connection->start_request("fs.read", {}, seconds(10));
  uint32_t stream = 0;
  // The number counts from 1 in the order of asking, and the timeout travels along as the
  // deadline, here 1,500 ms.
  EXPECT_EQ(brain.await<Control>(&stream).json,
            R"({"id":1,"method":"fs.stat","params":{"path":"~"},"deadline_ms":1500})");
  EXPECT_EQ(stream, mux_proto::control_stream);
  // The replies come in the reverse order, so they can be matched by their number alone.
  brain.send(1, Control{R"({"id":2,"result":"two"})"});
  brain.send(1, Control{R"({"id":1,"error":{"code":"gone","message":"no such file"}})"});
  EXPECT_EQ(second->reply.recv()->result, json::Value("two"));
  EXPECT_EQ(first->reply.recv()->error->text(), "gone: no such file");
}

TEST(MuxConnection, AFolderMayHaveAnyName) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  auto asked = connection->start_request("session.subscribe", {}, seconds(10));
  brain.await<Control>();
  // Neither 0xCF nor 0xF0 is followed by the byte it would need in UTF-8, so each becomes one
  // U+FFFD. Without that repair in handle_control() the message would be dropped and the request
  // left without a reply.
  brain.send(1, Control{"{\"id\":1,\"result\":\"/home/\xcf\xf0\"}"});
  EXPECT_EQ(asked->reply.recv()->result, json::Value("/home/\uFFFD\uFFFD"));
}

TEST(MuxConnection, ARequestWithoutAReplySaysWhy) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  EXPECT_EQ(connection->request_text_error("fs.stat", {}, milliseconds(20)).error(),
            "the brain did not answer fs.stat within 20 ms");
  // The late reply, and noise, are dropped.
  brain.send(1, Control{R"({"id":1,"result":1})"});
  // Neither of these ends the connection: the first can't be decoded and is just logged, the
  // second is a request, and the reader acts on responses and events alone.
  brain.send(1, Control{"no JSON"});
  brain.send(1, Control{R"({"id":1,"method":"from the brain"})"});

  auto waiting = std::async(std::launch::async, [&] {
    return connection->request_text_error("fs.read", {}, seconds(60)).error();
  });
  // The first message is the fs.stat that timed out, the second is fs.read. Hanging up only after
  // both makes sure that fs.read was on its way, hence "was not answered" here and "could not be
  // asked" below.
  brain.await<Control>();
  brain.await<Control>();
  brain.hang_up();
  EXPECT_EQ(waiting.get(), "fs.read was not answered: the brain closed the connection");
  EXPECT_EQ(connection->request_text_error("fs.read", {}, seconds(60)).error(),
            "fs.read could not be asked: the brain closed the connection");
}

TEST(MuxConnection, AnOwnerThatTakesNoEventsNeverHoldsUpTheReader) {
  ScriptedBrain brain;
  brain.say_hello();
  // Room for two events and nobody who takes them: the third finds the channel full, and
  // try_send() gives up at once.
  auto [sender, notices] = base::channel<ConnectionNotice>(2);
  auto connection = MuxConnection::connect(
      brain.transport(), mux_proto::ClientHello::create("main"), std::move(sender));
  for (int i = 0; i < 3; ++i) brain.send(1, Control{R"({"seq":1,"kind":"session.delta"})"});
  EXPECT_TRUE((*connection)->wait_lost(seconds(10)));
  // The notice of the end finds no room either, so the reason is taken from the connection and not
  // from the channel.
  EXPECT_EQ((*connection)->failure_text(), "this deck did not keep up with the brain's events");
}

// ---- The end ----

TEST(MuxConnection, EveryEndHasItsReason) {
  auto frame = [](uint32_t stream, const mux_proto::Message& message) {
    return mux_proto::encode_frame(message, stream);
  };
  // Bytes 5 to 8 of the header hold the length, lowest byte first. Setting them to 1, 0, 0, 2
  // gives 2 * 16,777,216 + 1 = 33,554,433, and the frame is refused for its length although no
  // body follows.
  std::string over = mux_proto::encode_raw_frame(2, 16, "");
  over[8] = 2;
  over[5] = 1;
  struct Case {
    std::string says;
    const char* reason;
  };
  const Case cases[] = {
      {"", "the brain closed the connection"},
      {frame(2, Output{.bytes = "output"}).substr(0, 20),
       "the connection to the brain failed: the multiplexer ended mid-frame"},
      {over,
       "the connection to the brain failed: a multiplexer frame of 33554433 bytes is over the "
       "limit"},
      {mux_proto::encode_raw_frame(2, 9, ""),
       "the brain sent an unreadable frame: a record of kind 0x09, which this side does not know "
       "and cannot read past"},
      {mux_proto::encode_raw_frame(2, 16, "short"),
       "the brain sent an unreadable frame: a record of kind 0x10 ended before its offset"},
      {frame(0, mux_proto::Goodbye{"restarting"}), "the brain ended the connection: restarting"},
  };
  for (const Case& c : cases) {
    ScriptedBrain brain;
    brain.say_hello();
    auto connection = brain.connect();
    auto sink = std::make_shared<Recorder>();
    connection->subscribe(2, sink);
    // Output that came before the end must still be delivered, and before the reason: end() puts
    // the closing behind the frames that already wait.
    brain.send(2, Output{.bytes = "before,"});
    brain.send_bytes(c.says);
    brain.hang_up();
    // The owner is told after the sinks have been given up to a second to finish, so the sink can
    // be checked below without waiting.
    EXPECT_EQ(end_of(brain), c.reason);
    EXPECT_TRUE(connection->is_lost());
    EXPECT_EQ(connection->failure_text(), c.reason);
    EXPECT_EQ(sink->seen(), fmt::format("before,[{}]", c.reason));

    // Whoever subscribes after the end isn't entered in the table. Its sink is closed inside
    // subscribe(), on the caller's thread.
    auto late = std::make_shared<Recorder>();
    connection->subscribe(3, late);
    EXPECT_EQ(late->seen(), fmt::format("[{}]", c.reason));
  }
}

TEST(MuxConnection, TheFirstReasonStays) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  // The brain doesn't hang up, so this call is what brings the reader to its end. The reader then
  // offers a reason of its own, and mark_lost() hands it the first one to pass on.
  EXPECT_EQ(connection->mark_lost("the first"), "the first");
  EXPECT_EQ(connection->mark_lost("the second"), "the first");
  EXPECT_EQ(end_of(brain), "the first");
}

TEST(MuxConnection, ClosingItNeedsNoReason) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  connection->shut_down();
  EXPECT_FALSE(connection->is_open());
  // shut_down() leaves no reason, but the reader sees that this side is closing and supplies the
  // text.
  EXPECT_EQ(end_of(brain), "this deck closed the connection");
}

TEST(MuxConnection, LettingGoClosesIt) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  connection.reset();
  EXPECT_FALSE(brain.next());
  // The reader holds the connection weakly. Once the last handle is gone it returns without
  // calling end(), so the owner's channel closes with no notice in it.
  EXPECT_EQ(end_of(brain), "no reason");
}

/// Has no memory for a brain that wants too much of it.
class PoorTransport : public MuxTransport {
 public:
  explicit PoorTransport(std::shared_ptr<MuxTransport> rich) : rich_(std::move(rich)) {}
  base::Result<size_t> read(std::span<char> buffer) override {
    auto count = rich_->read(buffer);
    // Checked after the read, because the reader is usually waiting inside it when the test sets
    // the flag. The bytes that wake it then bring the failure.
    if (can_not_read) throw std::bad_alloc();
    return count;
  }
  base::Result<> write_all(std::string_view bytes) override {
    if (can_not_write) throw std::bad_alloc();
    return rich_->write_all(bytes);
  }
  void close() override { rich_->close(); }

  std::atomic<bool> can_not_read = false;
  std::atomic<bool> can_not_write = false;

 private:
  std::shared_ptr<MuxTransport> rich_;
};

TEST(MuxConnection, WantOfMemoryEndsNoMoreThanTheConnection) {
  // One round for the reader and one for the control writer. Both flags are off at first, so that
  // the hello gets through.
  for (bool reads : {true, false}) {
    ScriptedBrain brain;
    brain.say_hello();
    auto transport = std::make_shared<PoorTransport>(brain.transport());
    auto [notices, told] = base::channel<ConnectionNotice>(base::unbounded);
    // end_of() reads from the brain's notices, and this connection is made without
    // brain.connect(), so its channel is put there by hand.
    brain.notices = std::move(told);
    auto connection = MuxConnection::connect(transport, mux_proto::ClientHello::create("main"),
                                             std::move(notices));
    ASSERT_TRUE(connection);
    (reads ? transport->can_not_read : transport->can_not_write) = true;
    // One ping serves both rounds: reading it fails in the first, writing the pong that answers it
    // fails in the second.
    brain.send(0, mux_proto::Ping{"answer me"});
    EXPECT_EQ(end_of(brain),
              reads ? "the mux reader stopped: std::bad_alloc" : "the mux control writer stopped");
    EXPECT_TRUE((*connection)->is_lost());
  }
}

// ---- Streams ----

TEST(MuxConnection, EachStreamsFramesArriveInOrder) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  std::vector<std::shared_ptr<Recorder>> sinks;
  // Ten streams share four delivery threads, so some of them share a thread. The order has to hold
  // within a stream, not between streams.
  for (int stream = 2; stream < 12; ++stream) {
    connection->subscribe(stream, sinks.emplace_back(std::make_shared<Recorder>()));
  }
  std::string expected;
  for (int i = 0; i < 500; ++i) {
    std::string text = fmt::format("{} ", i);
    expected += text;
    for (int stream = 2; stream < 12; ++stream) brain.send(stream, Output{.bytes = text});
  }
  for (const auto& sink : sinks) {
    // Waits for the length alone. Text that is doubled or out of place shows in the comparison
    // after it.
    EXPECT_TRUE(eventually([&] { return sink->seen().size() >= expected.size(); }));
    EXPECT_EQ(sink->seen(), expected);
  }

  // The stream is out of the table when this returns, so the frame sent next finds no sink.
  connection->unsubscribe(2);
  brain.send(2, Output{.bytes = "dropped"});
  // The end of a stream removes its entry as soon as it is routed. The output behind it is
  // dropped, and this sink isn't told when the connection ends.
  brain.send(3, mux_proto::StreamEnd{0, "exit"});
  brain.send(3, Output{.bytes = "dropped"});
  brain.send(4, Output{.bytes = "last"});
  brain.hang_up();
  EXPECT_EQ(end_of(brain), "the brain closed the connection");
  // The index is the stream less two: these are streams 2, 3 and 4. Of the three, only the last
  // was still subscribed at the hang-up and hears the reason.
  EXPECT_EQ(sinks[0]->seen(), expected);
  EXPECT_EQ(sinks[1]->seen(), expected);
  EXPECT_EQ(sinks[2]->seen(), expected + "last[the brain closed the connection]");
}

TEST(MuxConnection, ASinkThatFailsEndsNoMoreThanTheConnection) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  auto sink = std::make_shared<Recorder>();
  // Thrown on a delivery thread, where an exception that nobody caught would end the whole
  // program.
  sink->on_frame = [] { throw std::bad_alloc(); };
  connection->subscribe(2, sink);
  auto other = std::make_shared<Recorder>();
  // This one fails while the connection is already ending. The owner must hear the reason all the
  // same.
  other->on_closed = [] { throw std::bad_alloc(); };
  connection->subscribe(3, other);
  brain.send(2, Output{.bytes = "much"});
  EXPECT_EQ(end_of(brain), "the mux reader stopped: std::bad_alloc");
}

TEST(MuxConnection, ABrainThatIgnoresItsCreditFillsNoMemory) {
  platform::ManualClock clock;
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect({.clock = clock});
  std::promise<void> go_on;
  auto sink = std::make_shared<Recorder>();
  std::atomic<int> frames = 0;
  // The future is shared because the hook waits on it for each frame. Once the promise is kept,
  // later frames pass without a stop.
  sink->on_frame = [&, gate = go_on.get_future().share()] {
    gate.wait();
    ++frames;
  };
  connection->subscribe(2, sink);
  std::string megabyte(1 << 20, 'x');
  for (int i = 0; i < 100; ++i) brain.send(2, mux_proto::Snapshot{.bytes = megabyte});
  brain.send(1, Control{R"({"seq":1,"kind":"after the flood"})"});
  // The event lies behind 100 MiB of snapshots. That it doesn't come shows that the reader waits
  // for the slow sink instead of storing the flood. The deadline is in real time, as the manual
  // clock stands still.
  EXPECT_EQ(brain.notices.recv_until(base::Instant::clock::now() + milliseconds(300)).error(),
            base::ChannelStatus::TimedOut);

  // It is the sink that is slow: nobody calls the brain dead for it.
  clock.advance(seconds(60));
  connection->check_liveness();
  EXPECT_TRUE(connection->is_open());
  go_on.set_value();
  EXPECT_TRUE(brain.notices.recv());
  // The event goes straight to the owner and may overtake snapshots that still wait for their
  // sink, so their number has to be awaited.
  EXPECT_TRUE(eventually([&] { return frames == 100; }));
}

// ---- Writing ----

TEST(MuxConnection, OnlyWholeFramesAreWritten) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  std::string frame = mux_proto::encode_frame(mux_proto::Input{1, "ls"}, 2);
  // One stray byte and the whole batch is refused, with its good frame. Had that frame gone out,
  // the second Input below would be another "ls" and not the 200,000 bytes.
  EXPECT_EQ(connection->write_frames(frame + "\x02").error().text,
            "the mux write is not a batch of complete, bounded frames");
  EXPECT_TRUE(connection->write_frames(""));
  std::string large = mux_proto::encode_frame(mux_proto::Input{2, std::string(200'000, 'x')}, 2);
  EXPECT_TRUE(connection->write_frames(frame + large + frame));
  EXPECT_EQ(brain.await<mux_proto::Input>().bytes, "ls");
  EXPECT_EQ(brain.await<mux_proto::Input>().bytes.size(), 200'000);
  EXPECT_EQ(brain.await<mux_proto::Input>().bytes, "ls");
}

TEST(MuxConnection, PingsAreAnsweredAndCreditIsReturned) {
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect();
  brain.send(0, mux_proto::Ping{"payload"});
  EXPECT_EQ(brain.await<mux_proto::Pong>().payload, "payload");
  // A credit of nothing must not become a frame: the first one that the brain gets is for 65,536.
  connection->queue_credit(7, 0);
  connection->queue_credit(7, 65'536);
  uint32_t stream = 0;
  EXPECT_EQ(brain.await<mux_proto::Credit>(&stream).bytes, 65'536);
  EXPECT_EQ(stream, 7);
}

// ---- Liveness ----

TEST(MuxConnection, ASilentBrainIsAskedAndThenGivenUp) {
  platform::ManualClock clock;
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect({.clock = clock});
  // 4 s of silence is below the 5 s of `read_idle_ping`, so the first look asks nothing. The
  // second comes at 8 s and sends the ping.
  clock.advance(seconds(4));
  connection->check_liveness();
  clock.advance(seconds(4));
  connection->check_liveness();
  std::string ping(brain.await<mux_proto::Ping>().payload);
  brain.send(0, mux_proto::Pong{ping});
  // The reader takes frames in order, so once this event has arrived the pong before it has been
  // dealt with.
  brain.send(1, Control{R"({"seq":1,"kind":"after the answer"})"});
  ASSERT_TRUE(brain.notices.recv());

  // After a write the next question comes sooner.
  std::string frame = mux_proto::encode_frame(mux_proto::Refresh{}, 2);
  ASSERT_TRUE(connection->write_frames(frame));
  // 600 ms is more than the 500 ms allowed after a write, and far less than the 5 s of a link
  // where nothing was written.
  clock.advance(milliseconds(600));
  connection->check_liveness();
  brain.await<mux_proto::Ping>();
  ASSERT_TRUE(connection->write_frames(frame));  // waits until the ping's writer is done
  // Even counted from the write before the ping, this makes 9.6 s, still under the limit of 10 s.
  // The 2 s that follow go past it.
  clock.advance(seconds(9));
  connection->check_liveness();
  EXPECT_TRUE(connection->is_open());
  clock.advance(seconds(2));
  connection->check_liveness();
  EXPECT_EQ(end_of(brain),
            "Headless did not answer for 10 s: its link is down, and the deck dials it again");
}

TEST(MuxConnection, QuietBrainsAreAskedTogetherAndHaveTheWholeLimitForTheirAnswers) {
  platform::ManualClock clock;
  ScriptedBrain brains[2];
  std::shared_ptr<MuxConnection> connections[2];
  for (int i : {0, 1}) {
    // The two connections begin 700 ms apart. Their next looks must still fall on the same moment,
    // so that one waking serves both.
    clock.advance(milliseconds(700));
    brains[i].say_hello();
    connections[i] = brains[i].connect({.clock = clock});
  }
  const base::Instant::duration rest = connections[0]->check_liveness();
  EXPECT_EQ(connections[1]->check_liveness(), rest);
  EXPECT_LE(rest, milliseconds(7'500));
  clock.advance(rest);
  for (int i : {0, 1}) {
    connections[i]->check_liveness();
    brains[i].await<mux_proto::Ping>();
    // Waits until the ping's writer is done.
    ASSERT_TRUE(connections[i]->write_frames(mux_proto::encode_frame(mux_proto::Refresh{}, 2)));
  }
  auto count_given_up = [&](milliseconds after) {
    clock.advance(after);
    int count = 0;
    for (const auto& connection : connections) {
      connection->check_liveness();
      count += connection->failure_text().starts_with("Headless did not answer for 10 s");
    }
    return count;
  };
  EXPECT_EQ(count_given_up(milliseconds(9'900)), 0);
  // 10.1 s after the ping both are over the limit, while at 9.9 s neither was. The quiet time
  // before the ping doesn't count against the brain.
  EXPECT_EQ(count_given_up(milliseconds(200)), 2);
}

TEST(MuxConnection, WhoeverAsksAQuietBrainIsHeardSoon) {
  ScriptedBrain brain;
  brain.say_hello();
  // With an hour allowed for plain silence, a ping within this test can only come from the write.
  // This one runs on the real clock.
  auto connection = brain.connect({.liveness = {.write_idle_ping = milliseconds(1),
                                                .read_idle_ping = std::chrono::hours(1),
                                                .stall_limit = std::chrono::hours(2)}});
  // In between nobody looks after the connection.
  for (int i = 0; i < 2; ++i) {
    ASSERT_TRUE(connection->write_frames(mux_proto::encode_frame(mux_proto::Refresh{}, 2)));
    std::string ping(brain.await<mux_proto::Ping>().payload);
    brain.send(0, mux_proto::Pong{ping});
    brain.send(1, Control{R"({"seq":1,"kind":"after the answer"})"});
    // Makes sure that the pong was handled before the second round writes, which then starts with
    // no question open.
    ASSERT_TRUE(brain.notices.recv());
  }
}

TEST(MuxConnection, ASlowLongFrameIsNoSilence) {
  platform::ManualClock clock;
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect({.clock = clock});
  auto request = connection->start_request("fs.read", {}, seconds(60));
  std::string reply = mux_proto::encode_frame(Control{R"({"id":1,"result":"a long file"})"}, 1);
  // Rounded down; the last piece, sent after the loop, takes what is left over.
  const size_t part = reply.size() / 4;
  for (int i = 0; i < 3; ++i) {
    brain.send_bytes(reply.substr(i * part, part));
    // The part has to be read before the clock moves, or its sign of life would bear the later
    // time.
    brain.await_reader();
    // 9 s is enough for a ping to be due and not enough to give up. If parts didn't count as life,
    // the first ping would be 18 s old at the third look, and the connection would end.
    clock.advance(seconds(9));
    connection->check_liveness();
    brain.await<mux_proto::Ping>();
    // Waits until the ping's writer is done.
    ASSERT_TRUE(connection->write_frames(mux_proto::encode_frame(mux_proto::Refresh{}, 2)));
  }
  brain.send_bytes(reply.substr(3 * part));
  EXPECT_TRUE(request->reply.recv());
}

TEST(MuxConnection, AWriteThatNeverEndsIsNoticed) {
  platform::ManualClock clock;
  ScriptedBrain brain;
  brain.say_hello();
  auto connection = brain.connect({.clock = clock});
  // The brain accepts no unread bytes, so the write below blocks, and needs a thread of its own.
  brain.limit_unread(0);
  auto writing = std::async(std::launch::async, [&] {
    return connection->write_frames(mux_proto::encode_frame(mux_proto::Refresh{}, 2));
  });
  // The clock moves a second with each look, because the write may not have begun at the first
  // ones and its time counts from when it did.
  EXPECT_TRUE(eventually([&] {
    clock.advance(seconds(1));
    connection->check_liveness();
    return !connection->is_open();
  }));
  // Giving up must also release the blocked writer, with an error. Otherwise this line would hang.
  EXPECT_FALSE(writing.get());
  // Which of the two it is called depends on whether a ping or the write came first.
  EXPECT_THAT(end_of(brain), testing::EndsWith("its link is down, and the deck dials it again"));
}

}  // namespace
}  // namespace headless
