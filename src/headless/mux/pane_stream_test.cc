// Panes over a scripted brain: opening, typing, pastes, and what an upgrade of
// the brain does to typed input.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "headless/mux/open_pane.h"
#include "headless/mux/testing/scripted_brain.h"

namespace headless {
namespace {

using namespace mux_proto;
using std::chrono::seconds;

/// Writes down what reaches a pane's mirror.
class Mirror : public PaneMirror {
 public:
  // The mirror does not keep the weak pointer that it is given, so that a test about the life of a
  // connection isn't disturbed by it.
  void set_stream(std::weak_ptr<MuxConnection>, uint32_t stream) override {
    note("stream {}", stream);
  }
  void apply_output(const Message& message) override {
    // Each kind gets its own word, and tests compare whole notes, such as "ack 4". A kind that
    // isn't named here leaves no note, so a test can't tell that it arrived.
    if (const auto* output = std::get_if<Output>(&message)) note("output {}", output->bytes);
    if (const auto* ack = std::get_if<InputAck>(&message)) note("ack {}", ack->input_seq);
    if (const auto* dropped = std::get_if<InputDropped>(&message))
      note("dropped {}", dropped->text);
    if (const auto* end = std::get_if<StreamEnd>(&message)) note("end {}", end->text);
    if (std::holds_alternative<Snapshot>(message)) note("snapshot");
  }
  void set_end(const std::string& reason) override { note("over {}", reason); }
  void set_input_paused(bool paused) override { note("paused {}", paused); }

  /// The next thing that happened.
  std::string next() {
    // A test waits at most ten seconds for an event. One that stays out thus fails the test
    // instead of hanging it.
    return happened.recv_until(base::Instant::clock::now() + seconds(10)).value();
  }

 private:
  template <class... Args>
  void note(fmt::format_string<Args...> format, Args&&... args) {
    notes.send(fmt::format(format, std::forward<Args>(args)...));
  }

  // Both ends come from one channel call, so they are declared first and tied in the constructor.
  // The channel is unbounded, so whoever reports to the mirror needn't wait until the test reads.
  base::Sender<std::string> notes;
  base::Receiver<std::string> happened;

 public:
  Mirror() { std::tie(notes, happened) = base::channel<std::string>(base::unbounded); }
};

/// A brain with a client that is connected to it.
struct Session {
  // The features are what this brain promises in its hello. A test that passes an empty list gets
  // a brain that doesn't promise to fence pastes.
  explicit Session(std::vector<std::string> features = {"paste-fence"}) {
    ServerHello hello = ScriptedBrain::usual_hello();
    hello.features = std::move(features);
    brain.say_hello(hello);
    // Each session starts with a resend store of its own. Tests of a replaced brain put the
    // earlier session's store in its place before they open the pane.
    host = {brain.connect({.clock = clock}), std::make_shared<PaneRegistry>(),
            std::make_shared<ResendStore>()};
  }

  OpenedPane open(const PaneSize& size = {}, OpenSize how = OpenSize::Remember) {
    return open_pane(host, mirror, "p1", size, 1, how).value();
  }

  /// Everything that the client typed, once the brain has seen a refresh that
  /// follows it: "text" for input, in the order of its numbers.
  std::string typed() {
    // Frames of one connection arrive in the order they were written, so this refresh marks the
    // end: input written earlier has reached the brain once the refresh is read.
    EXPECT_TRUE(host.connection->write_frames(encode_frame(Refresh{}, 99)));
    std::string text;
    while (auto received = brain.next()) {
      if (std::holds_alternative<Refresh>(received->message)) break;
      const auto* input = std::get_if<Input>(&received->message);
      if (!input) continue;
      // The last number is kept in the session, not in this call, so input that is typed twice is
      // also noticed when the two copies fall into different calls.
      EXPECT_GT(input->input_seq, last_seq);
      last_seq = input->input_seq;
      text += input->bytes;
    }
    return text;
  }

  platform::ManualClock clock;
  ScriptedBrain brain;
  PaneHost host;
  std::shared_ptr<Mirror> mirror = std::make_shared<Mirror>();
  uint64_t last_seq = 0;
};

TEST(OpenPane, TheBrainLearnsThePaneAndItsSize) {
  Session session;
  // The numbers are chosen for the pixel size: 2000 columns of 40 are 80,000 pixels, more than 16
  // bits hold, and 50 rows of 20 are 1000. The brain is therefore told 65,535 by 1000.
  PaneSize size{.cell_width = 40, .cell_height = 20, .cols = 2000, .rows = 50};
  uint32_t stream = 0;

  OpenedPane claimed = session.open(size, OpenSize::Claim);
  EXPECT_EQ(session.brain.await<Open>(&stream).json,
            R"({"pane":"p1","history":1000,"mode":"live"})");
  EXPECT_EQ(stream, 2);
  EXPECT_EQ(session.mirror->next(), "stream 2");
  Resize resize = session.brain.await<Resize>();
  EXPECT_TRUE(resize.gen == 1 && resize.cols == 2000 && resize.rows == 50 && resize.claim == 1);
  EXPECT_TRUE(resize.px_w == 65'535 && resize.px_h == 1000);

  // Opening the same pane again gives it a new stream, 3 after 2. Report tells the size but leaves
  // the claim at 0.
  session.open(size, OpenSize::Report);
  EXPECT_EQ(session.brain.await<Resize>(&stream).claim, 0);
  EXPECT_EQ(stream, 3);

  // Here the size goes out through send_pending_resize(), again without a claim.
  OpenedPane remembered = session.open(size, OpenSize::Remember);
  EXPECT_TRUE(remembered.link->send_pending_resize());
  EXPECT_EQ(session.brain.await<Resize>().claim, 0);

  // There is no size to send yet, so the first call succeeds without a Resize and the claim stays
  // pending. It goes out with the size that is remembered next and is then used up. The last
  // Resize has gen 2, which shows that the call without a size did not count.
  OpenedPane later = session.open({}, OpenSize::ClaimNext);
  EXPECT_TRUE(later.link->send_pending_resize());
  later.link->remember_size(size);
  EXPECT_TRUE(later.link->send_pending_resize());
  EXPECT_EQ(session.brain.await<Resize>().claim, 1);
  EXPECT_TRUE(later.link->send_pending_resize());
  resize = session.brain.await<Resize>();
  EXPECT_TRUE(resize.gen == 2 && resize.claim == 0);
}

TEST(OpenPane, ALostConnectionOpensNothing) {
  Session session;
  // The reason given here must come back in the error of the opening, and the failed opening must
  // leave no live pane in the registry.
  session.host.connection->mark_lost("gone");
  EXPECT_EQ(open_pane(session.host, session.mirror, "p1", {}, 1, OpenSize::Claim).error().text,
            "pane p1 could not be opened: gone");
  EXPECT_FALSE(session.host.panes->find_live("p1"));
}

TEST(PaneLink, LongInputGoesInPieces) {
  Session session;
  OpenedPane pane = session.open();
  EXPECT_TRUE(pane.link->send_input(std::string(40'000, 'x')));
  uint64_t first = 0;
  // 40,000 bytes are cut into two pieces of 16,384 and a rest of 7,232.
  for (size_t size : {16'384, 16'384, 7'232}) {
    Input input = session.brain.await<Input>();
    EXPECT_EQ(input.bytes.size(), size);
    // The first piece sets the starting number, and each later one must have the next number,
    // without a gap.
    if (first == 0) first = input.input_seq;
    EXPECT_EQ(input.input_seq, first++);
  }
  EXPECT_EQ(session.host.connection->last_input().stream, 2);
}

TEST(PaneStream, AHandleNamesOneStreamAsItIs) {
  Session session;
  OpenedPane pane = session.open();
  PaneHandle handle = session.host.panes->find_live("p1").value();
  EXPECT_TRUE(handle.is_live());
  EXPECT_EQ(handle.stream(), 2);
  EXPECT_FALSE(session.host.panes->find_live("p2"));
  EXPECT_FALSE(PaneHandle().is_live());

  // A handle belongs to one generation of its stream. Renewing the generation makes older handles
  // stale although the stream is still open, so a new handle is fetched before the next step.
  pane.stream->renew_generation();
  EXPECT_FALSE(handle.is_live());
  handle = pane.stream->handle();
  // The flow ack leaves the stream paused. The value then lifts the pause, reaches the brain as
  // the offset of a Resume, and also makes the handle stale.
  EXPECT_TRUE(pane.link->send_flow_ack());
  EXPECT_TRUE(pane.stream->lock_state()->paused);
  EXPECT_TRUE(pane.link->send_value(5));
  EXPECT_FALSE(pane.stream->lock_state()->paused);
  EXPECT_FALSE(handle.is_live());
  EXPECT_EQ(session.brain.await<Resume>().have_offset, 5);

  handle = pane.stream->handle();
  // The handle is fresh again here, so it is the closing alone that ends it. Input after that
  // fails with an error that names the pane.
  pane.stream->close();
  session.brain.await<Close>();
  EXPECT_FALSE(handle.is_live());
  EXPECT_EQ(pane.link->send_input("x").error().text, "writing to pane p1: pane p1 is closed");
}

TEST(PaneStream, ItDoesNotKeepTheConnectionAlive) {
  Session session;
  // Only the stream is kept from the opened pane, so nothing else of the pane can hold the
  // connection.
  std::shared_ptr<PaneStream> stream = session.open().stream;
  session.host.connection->mark_lost("gone");
  EXPECT_EQ(stream->request("pane.info", {}).error().text(), "pane.info could not be asked: gone");
  std::weak_ptr<MuxConnection> connection = session.host.connection;
  // This lets go of the session's own reference. If the stream held one too, the loop below would
  // not end.
  session.host = {};
  // The connection's own threads may hold it for another moment.
  while (!connection.expired()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
  // The text differs from the one above: a lost connection that still exists gives its own reason,
  // while one that was destroyed can't be asked for it.
  EXPECT_EQ(stream->request("pane.info", {}).error().text(),
            "pane.info could not be asked: the connection is gone");
  EXPECT_EQ(stream->write_frames("").error().text, "the connection is gone");
}

TEST(PaneStream, APastesWriterHearsTheVerdict) {
  Session session;
  OpenedPane pane = session.open();
  // Takes the note about the stream's number, so that the checks at the end begin with what the
  // brain sent.
  session.mirror->next();
  auto paste = [&](uint64_t seq) {
    // One place is enough, as a paste gets a single verdict.
    auto [sender, receiver] = base::channel<PasteVerdict>(1);
    PaneStream::InputLock input = pane.stream->lock_input();
    // The verdict is awaited before the frame is written, since the answer could otherwise arrive
    // with nobody registered for it. The input lock is held across both steps, and the state lock
    // only for this statement.
    pane.stream->lock_state()->await_verdict(seq, std::move(sender));
    append_frame(input.batch, 2, Text{seq, Text::fenced, "a\nb"});
    EXPECT_TRUE(pane.stream->write_frames(input, input.batch));
    // A structured binding isn't moved implicitly on return, so the move must be spelled out.
    return std::move(receiver);
  };
  auto typed_before = paste(3);
  auto typed = paste(5);
  auto refused = paste(6);
  auto unanswered = paste(7);
  // Number 5 settles the pastes 3 and 5, the drop settles 6, and the end of the stream closes the
  // channel of 7 without a verdict.
  session.brain.send(2, InputAck{.input_seq = 5});
  session.brain.send(2, InputDropped{.input_seq = 6, .limit = 3, .text = "no"});
  session.brain.send(2, InputAck{.input_seq = 4});
  session.brain.send(2, StreamEnd{0, "exit"});
  EXPECT_TRUE(typed_before.recv()->typed) << "what comes later confirms it, too";
  EXPECT_TRUE(typed.recv()->typed);
  PasteVerdict verdict = *refused.recv();
  EXPECT_TRUE(!verdict.typed && verdict.text == "no" && verdict.limit == 3);
  EXPECT_EQ(unanswered.recv().error(), base::ChannelStatus::Closed);
  // The ack for 5 and the drop of 6 went to the pastes' writers and not to the mirror. Number 4
  // belongs to no waiting paste, so its ack is the first note.
  EXPECT_EQ(session.mirror->next(), "ack 4");
  EXPECT_EQ(session.mirror->next(), "end exit");
}

TEST(PaneStream, APasteThatTheBrainWouldNotFenceIsLeftOut) {
  Session session({});
  OpenedPane pane = session.open();
  session.mirror->next();
  // Both texts go out in one write, so this checks that a single frame is cut out of a batch. The
  // write still succeeds, and the mirror is told about the part that was left out.
  EXPECT_TRUE(pane.stream->write_frames(encode_frame(Text{1, Text::fenced, "rm\n"}, 2) +
                                        encode_frame(Text{2, 0, "ls"}, 2)));
  EXPECT_EQ(session.brain.await<Text>().text, "ls");
  EXPECT_EQ(session.mirror->next(),
            "dropped a paste that may not be typed without bracketed paste was not sent: this "
            "mux's brain does not promise to fence it");
}

// ---- Upgrades ----

/// A brain that announces its end for a newer one, and the client's next connection.
struct Upgrade {
  // The end is announced both for the connection and for stream 2, so the pane under test must be
  // the first one that the earlier session opened.
  explicit Upgrade(Session& before) : before(before) {
    before.brain.send(connection_stream, StreamEnd{2, "upgrade"});
    before.brain.send(2, StreamEnd{2, "upgrade"});
  }

  /// What the newer brain is given to type.
  std::string reopen() {
    // The old connection must be lost before the new session takes over its store, and the store
    // must be in place before the pane is opened, because the opening takes the unconfirmed input
    // from it.
    before.brain.hang_up();
    EXPECT_TRUE(before.host.connection->wait_lost(seconds(10)));
    after.host.resend = before.host.resend;
    pane = after.open();
    return after.typed();
  }

  Session& before;
  Session after;
  OpenedPane pane;
};

TEST(Upgrade, InputThatWasNotConfirmedIsTypedOnceAndWhole) {
  Session session;
  OpenedPane pane = session.open();
  ASSERT_TRUE(pane.link->send_input("echo "));
  ASSERT_TRUE(pane.link->send_input("hello"));
  Input echo = session.brain.await<Input>();
  session.brain.send(2, InputAck{echo.input_seq});
  EXPECT_EQ(session.mirror->next(), "stream 2");
  // Waiting for this note makes sure that the client has handled the ack. Otherwise "echo " could
  // still count as unconfirmed when the upgrade begins, and be typed again.
  EXPECT_EQ(session.mirror->next(), fmt::format("ack {}", echo.input_seq));

  Upgrade upgrade(session);
  EXPECT_EQ(session.mirror->next(), "paused true");
  // These pieces are accepted at two different moments, one after the upgrade was announced and
  // one around the hang-up. With the unconfirmed "hello" they make up the line that the new brain
  // gets.
  EXPECT_TRUE(pane.link->send_input(" wor"));
  session.brain.hang_up();
  EXPECT_TRUE(pane.link->send_input("ld\n"));
  EXPECT_EQ(upgrade.reopen(), "hello world\n");

  // The pane is back: it types as ever, and nothing comes twice.
  upgrade.after.brain.send(2, Snapshot{.cols = 80, .rows = 24});
  EXPECT_EQ(upgrade.after.mirror->next(), "stream 2");
  EXPECT_EQ(upgrade.after.mirror->next(), "snapshot");
  ASSERT_TRUE(upgrade.pane.link->send_input("ls\n"));
  EXPECT_EQ(upgrade.after.typed(), "ls\n");
  // The old link must refuse input now: its pane has been opened again elsewhere, so nobody would
  // type this later.
  EXPECT_FALSE(pane.link->send_input("lost"));
}

TEST(Upgrade, InputThatCannotBeTypedWholeIsReported) {
  for (bool too_late : {false, true}) {
    Session session;
    OpenedPane pane = session.open();
    // Either an earlier piece is missing, or all is there but the pane returns too late. In both
    // cases the command must not be typed, not even in part.
    if (!too_late) {
      // Written past the store, and never confirmed.
      pane.stream->lock_state()->await_verdict(next_input_seq(), {});
    }
    ASSERT_TRUE(pane.link->send_input("rm -r build\n"));
    Upgrade upgrade(session);
    EXPECT_EQ(session.mirror->next(), "stream 2");
    EXPECT_EQ(session.mirror->next(), "paused true");
    // Ten seconds is the lifetime of the store, and input of exactly that age is already too old.
    if (too_late) upgrade.after.clock.advance(seconds(10));
    EXPECT_EQ(upgrade.reopen(), "");
    EXPECT_EQ(upgrade.after.host.resend->take_loss("p1"), ResendStore::Loss::Typing);
  }
}

TEST(Upgrade, AConnectionThatJustBreaksTypesNothingLater) {
  Session session;
  OpenedPane pane = session.open();
  ASSERT_TRUE(pane.link->send_input("rm -r build"));
  // The brain hangs up without announcing an upgrade. Nobody knows then whether the command was
  // typed, so it must not be sent again, and the loss is reported instead.
  session.brain.hang_up();
  ASSERT_TRUE(session.host.connection->wait_lost(seconds(10)));
  EXPECT_EQ(session.mirror->next(), "stream 2");
  EXPECT_EQ(session.mirror->next(), "over the brain closed the connection");
  EXPECT_EQ(pane.link->send_input("\n").error().text,
            "writing to pane p1: the brain closed the connection");

  Session next;
  next.host.resend = session.host.resend;
  next.open();
  EXPECT_EQ(next.typed(), "");
  EXPECT_EQ(next.host.resend->take_loss("p1"), ResendStore::Loss::Typing);
}

TEST(Upgrade, AWriteThatFailsBeforeTheWordOfTheUpgradeIsKept) {
  Session session;
  OpenedPane pane = session.open();
  // The brain is gone, but its last words were not read yet.
  session.brain.limit_unread(0);
  // The write has its own thread, because it may not return before the brain hangs up, which this
  // thread does below.
  auto typing = std::async(std::launch::async, [&] { return pane.link->send_input("ls\n"); });
  Upgrade upgrade(session);
  session.brain.hang_up();
  // The write must have ended before the pane is reopened, or its input might come too late to be
  // taken. It counts as a success, since the newer brain will type it.
  EXPECT_TRUE(typing.get());
  EXPECT_EQ(upgrade.reopen(), "ls\n");
}

}  // namespace
}  // namespace headless
