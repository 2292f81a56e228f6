/*
 * Checks a pane from both ends: a scripted program stands on one side, and clients that read their
 * frames back as text stand on the other. A test puts output into the script, lets the pane serve
 * it, and compares what a client was sent or what the program was typed. No thread, poll() or real
 * terminal takes part. Time is the fixture's `now`, which a test moves by hand, so looks and
 * timeouts that hang on it come due only when the test says so and then calls the pane again.
 */
#include "peers/brain/pane.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <poll.h>

#include <chrono>
#include <limits>

#include "corvel/settings/appearance_file.h"
#include "peers/brain/attachment.h"
#include "peers/brain/outbox.h"
#include "testing/temp_folder.h"

namespace brain {
namespace {

using base::Instant;
using std::chrono::seconds;

/// Writes what the test says, and takes as many keys as the test allows.
struct Script : Program {
  // An empty descriptor will do, since the tests look at the events in `wanted()` and call
  // `serve()` themselves instead of polling.
  const platform::Descriptor& terminal() const override { return nothing; }
  const platform::Descriptor& end() const override { return nothing; }
  // Empty output is "would block", not 0: a 0 would make the pane leave the terminal alone for its
  // look delay.
  base::Result<size_t> read(std::span<char> buffer) override {
    if (output.empty()) return std::unexpected(base::system_error(EAGAIN));
    size_t count = output.copy(buffer.data(), buffer.size());
    output.erase(0, count);
    return count;
  }
  // Takes the front of the bytes and uses up `room`, so a test can stop the program in the middle
  // of its input: with room for 3, "one" fits and the next write would block.
  base::Result<size_t> write(std::string_view bytes) override {
    if (room == 0) return std::unexpected(base::system_error(EAGAIN));
    bytes = bytes.substr(0, room);
    room -= bytes.size();
    typed += bytes;
    return bytes.size();
  }

  // The other fields stay false, so whoever reported a state is still there and is not the shell.
  // Enter then counts as an answer to that reporter.
  Activity activity() override { return {.folder = folder}; }

  std::string output;
  std::string typed;
  std::string folder;
  size_t room = std::numeric_limits<size_t>::max();
  platform::Descriptor nothing;
};

constexpr std::string_view answer = "\033[0n";
std::string questions(int count) {
  std::string text;
  while (count-- > 0) text += "\033[5n";
  return text;
}

struct PaneTest : testing::Test {
  // Keeps the settings of whoever runs the tests from deciding the colours. The members, the pane
  // among them, are made before this body runs.
  PaneTest() { setenv("ONDREL_CORVEL_CONFIG", settings.path().c_str(), 1); }

  /// The program writes, and the pane reads it as long as it would.
  void write(std::string_view output) {
    // Added to what is left, not put in its place: after a client has held the pane back,
    // `write("")` tries to go on with the rest.
    program->output += output;
    // One turn reads at most `longest_read`, hence the loop. It also stops while a client holds
    // output back, and then `program->output` keeps the remainder.
    while (!program->output.empty() && pane->wanted(now).events & POLLIN) {
      pane->serve(POLLIN, false, now);
    }
  }

  testing::TempFolder settings;
  Instant now = Instant::clock::now();
  // The pane owns it through the pointer below. `pane->end()` hands that pointer back, and a test
  // that drops the result destroys the script, so `program` must not be used afterwards.
  Script* program = new Script;
  std::shared_ptr<Pane> pane = std::make_shared<Pane>(
      std::unique_ptr<Program>(program), platform::TerminalSize{}, headless::PaneInfo{});
};

/// A client that has opened the pane, and tells what it gets.
struct Watcher {
  Watcher(PaneTest& test, uint64_t client)
      : test(test), attachment(test.pane, outbox, 2, client, 100, test.now) {}

  void take(const auto& message) { attachment.take(message, test.now); }

  // Sends until nothing more goes out, then tells only the frames added since the last call. An
  // empty string therefore means that the client got nothing new.
  std::string received() {
    while (attachment.send_some(test.now)) {
    }
    std::string told;
    std::string_view frames = outbox.bytes().substr(seen);
    seen = outbox.size();
    while (auto frame = mux_proto::take_frame(frames)) {
      mux_proto::Decoded message = mux_proto::decode_frame(frame->kind, frame->body);
      told += std::visit([](const auto& known) { return tell(known); }, **message) + "; ";
    }
    return told;
  }

  static std::string tell(const mux_proto::Snapshot& screen) {
    return fmt::format("screen at {}", screen.offset);
  }
  static std::string tell(const mux_proto::Output& output) {
    // Long output is told by its size, so 64 KiB from place 0 reads "0: ...65536".
    return output.bytes.size() < 20 ? fmt::format("{}: {}", output.offset, output.bytes)
                                    : fmt::format("{}: ...{}", output.offset, output.bytes.size());
  }
  static std::string tell(const mux_proto::Resized& size) {
    return fmt::format("{} by {} at {}, gen {}", size.cols, size.rows, size.at_offset, size.gen);
  }
  static std::string tell(const mux_proto::InputAck& ack) {
    return fmt::format("typed {}", ack.input_seq);
  }
  static std::string tell(const mux_proto::InputDropped& dropped) {
    return fmt::format("dropped {}, {}", dropped.input_seq, dropped.text);
  }
  static std::string tell(const mux_proto::StreamEnd& end) { return "end: " + end.text; }
  static std::string tell(const auto&) { return "something else"; }

  PaneTest& test;
  Outbox outbox;
  Attachment attachment;
  size_t seen = 0;
};

TEST_F(PaneTest, AClientGetsTheScreenAndThenEverythingInItsOrder) {
  write("before");
  Watcher watcher(*this, 1);
  EXPECT_EQ(watcher.received(), "screen at 6; ");
  write("one");
  watcher.take(mux_proto::Resize{.gen = 7, .cols = 100, .rows = 30});
  write("two");
  EXPECT_EQ(watcher.received(), "6: one; 100 by 30 at 9, gen 7; 9: two; ");

  // The pane refuses the size, yet the client hears the size that still holds under its new
  // number, so it isn't left waiting for gen 8.
  watcher.take(mux_proto::Resize{.gen = 8, .cols = 65535, .rows = 65535});
  EXPECT_EQ(watcher.received(), "100 by 30 at 12, gen 8; ");  // no terminal has that size

  write("last");
  pane->end("it is over");
  EXPECT_EQ(watcher.received(), "12: last; end: it is over; ");
  EXPECT_TRUE(watcher.attachment.is_over());
}

TEST_F(PaneTest, WithoutCreditOutputWaitsButNotForEver) {
  Watcher watcher(*this, 1);
  watcher.received();
  const std::string much(5 << 20, 'x');
  write(much);
  std::string got = watcher.received();
  // 16 pieces of 64 KiB make 1 MiB, which is as far as this client gets without new credit.
  EXPECT_EQ(std::ranges::count(got, ';'), 16) << got;  // of 64 KiB each
  write("");
  EXPECT_FALSE(program->output.empty());
  EXPECT_EQ(watcher.received(), "");

  now += seconds(3);  // the client may have been stopped
  write("");
  EXPECT_TRUE(program->output.empty());
  EXPECT_EQ(watcher.received(), "");
  // The client stands at 1 MiB, but of the 5 MiB written the log has only what follows the first
  // 3. The gap can't be filled, so a new screen takes its place.
  watcher.take(mux_proto::Credit{100});
  EXPECT_EQ(watcher.received(), fmt::format("screen at {}; ", much.size()));
}

TEST_F(PaneTest, APausedClientGoesOnWhereItWas) {
  Watcher watcher(*this, 1);
  watcher.received();
  write("one");
  watcher.received();
  watcher.take(mux_proto::Pause{});
  write("two");
  EXPECT_EQ(watcher.received(), "");
  watcher.take(mux_proto::Resume{3});
  EXPECT_EQ(watcher.received(), "3: two; ");

  watcher.take(mux_proto::Pause{});
  // The log never holds more than 2 MiB here, so place 6 is gone by the time the client resumes.
  write(std::string(3 << 20, 'x'));  // nobody waits for a pause to end
  watcher.take(mux_proto::Resume{6});
  EXPECT_EQ(watcher.received(), fmt::format("screen at {}; ", 6 + (3 << 20)));
  // A place beyond the end is no place to go on from either, and also gets a screen.
  watcher.take(mux_proto::Resume{~uint64_t{0}});
  EXPECT_EQ(watcher.received(), fmt::format("screen at {}; ", 6 + (3 << 20)));
}

TEST_F(PaneTest, InputIsTypedOnceAndWhole) {
  Watcher watcher(*this, 1);
  Watcher other(*this, 2);
  watcher.received();
  other.received();
  program->room = 3;
  watcher.take(mux_proto::Input{10, "one"});
  watcher.take(mux_proto::Input{11, "two"});
  write("echo");
  EXPECT_EQ(watcher.received(), "0: echo; typed 10; ");
  program->room = 100;
  pane->serve(POLLOUT, false, now);

  // After an upgrade a client sends again what it heard nothing of.
  watcher.take(mux_proto::Input{11, "two"});
  // The same number from another client is another input: numbers count for each typist by itself.
  other.take(mux_proto::Input{11, "2"});
  now += seconds(1);
  EXPECT_EQ(watcher.received(), "typed 11; typed 11; ");
  EXPECT_EQ(other.received(), "typed 11; 0: echo; ");
  EXPECT_EQ(program->typed, "onetwo2");

  // What was typed is checked before this, because the script is destroyed here.
  pane->end("it is over");
  watcher.take(mux_proto::Input{12, "three"});
  EXPECT_EQ(watcher.received(), "dropped 12, it is over; end: it is over; ");
}

TEST_F(PaneTest, AProgramThatReadsNothingIsNotGivenThePartsOfAText) {
  Watcher watcher(*this, 1);
  watcher.received();
  program->room = 0;
  // Two such texts fill the queue, so even the single byte of input 3 is refused.
  const std::string much(InputQueue::most_bytes / 2, 'x');
  watcher.take(mux_proto::Input{1, much});
  watcher.take(mux_proto::Input{2, much});
  watcher.take(mux_proto::Input{3, "y"});
  EXPECT_EQ(watcher.received(), "dropped 3, ; ");
  program->room = much.size();
  pane->serve(POLLOUT, false, now);
  watcher.take(mux_proto::Input{4, "z"});  // there is room, but not for an end alone
  now += seconds(1);
  EXPECT_EQ(watcher.received(), "dropped 4, ; typed 1; ");

  // Lets the second text out and one byte more. With the queue empty again input 5 is taken, and
  // the total shows that neither "y" nor "z" slipped in.
  program->room = much.size() + 1;
  pane->serve(POLLOUT, false, now);
  watcher.take(mux_proto::Input{5, "a"});
  EXPECT_EQ(program->typed.size(), 2 * much.size() + 1);
  EXPECT_EQ(program->typed.back(), 'a');
}

TEST_F(PaneTest, APasteThatNeedsMarksIsTypedBetweenThemOrNotAtAll) {
  Watcher watcher(*this, 1);
  watcher.received();
  const mux_proto::Text paste{.input_seq = 5, .reader = mux_proto::Text::fenced, .text = "a\nb"};
  watcher.take(paste);
  EXPECT_EQ(watcher.received(), "dropped 5, the pane's program takes no bracketed paste now; ");
  EXPECT_EQ(program->typed, "");

  write("\033[?2004h");
  // Taking out the inner end mark joins the pieces around it into another one. Removing marks only
  // once would let the paste end early and "b" be typed as keys.
  watcher.take(mux_proto::Text{
      .input_seq = 6, .reader = mux_proto::Text::fenced, .text = "a\033[201\033[201~~\nb"});
  watcher.take(mux_proto::Text{.input_seq = 7, .text = "c"});
  EXPECT_EQ(program->typed, "\033[200~a\nb\033[201~c");
}

TEST_F(PaneTest, ProgramsAreAnsweredByTheBrain) {
  // Nobody watches this pane, and the last question is answered although the program has just
  // asked for its drawing to be held back.
  write("\033[6n\033[c\033]11;?\a\033[?2026h\033[5n");
  EXPECT_EQ(program->typed, "\033[1;1R\033[?6c\033]11;rgb:fafa/fafa/f8f8\a\033[0n");
}

TEST_F(PaneTest, AFolderMayHaveAnyName) {
  program->folder = "/home/\xcf\xf0";
  write("$ ");
  // Output asks for a look 100 ms later. The clock has to pass that before `serve()`, even without
  // events, reads the folder.
  now += seconds(1);
  pane->serve(0, false, now);
  EXPECT_EQ(pane->info().cwd, "/home/\uFFFD\uFFFD");
}

TEST_F(PaneTest, ACallEndsWithTheAnswer) {
  Watcher watcher(*this, 1);
  uint64_t typed_inputs = 0;
  // Reports a state, lets a look take it in, types, and looks again. Each input needs a fresh
  // number, since a repeated one is not new and would answer nothing.
  auto goes_on_after = [&](std::string_view state, std::string_view typed) {
    write(fmt::format("\033]7501;state={}\a", state));
    now += seconds(1);
    pane->serve(0, false, now);
    watcher.take(mux_proto::Input{++typed_inputs, typed});
    now += seconds(1);
    pane->serve(0, false, now);
    return pane->info().program_status.has_value();
  };
  for (const char* answer : {"\r", "yes\r", "\x03", "\033[13u", "\033[99;5u"})
    EXPECT_FALSE(goes_on_after("blocked", answer)) << answer;
  for (const char* look :
       {"\033[I", "\033[<65;7;5M", "half an answer", "\033[200~two\rlines\033[201~"})
    EXPECT_TRUE(goes_on_after("blocked", look)) << look;
  // Work is no call, so Enter leaves its state alone.
  EXPECT_TRUE(goes_on_after("working", "typed ahead\r"));
}

TEST_F(PaneTest, WhatIsSentAgainOrPastedAnswersNoCall) {
  Watcher watcher(*this, 1);
  watcher.take(mux_proto::Input{1, "yes\r"});
  // The report makes the pane forget the Enter typed before it, and the mode lets the fenced paste
  // below through instead of being dropped.
  write("\033[?2004h\033]7501;state=blocked\a");
  watcher.take(mux_proto::Input{1, "yes\r"});
  watcher.take(
      mux_proto::Text{.input_seq = 2, .reader = mux_proto::Text::fenced, .text = "two\nlines"});
  now += seconds(1);
  pane->serve(0, false, now);
  EXPECT_TRUE(pane->info().program_status);
}

TEST_F(PaneTest, AProgramThatDrawsItsQuestionAgainCallsOnce) {
  Watcher watcher(*this, 1);
  uint64_t typed_inputs = 0;
  auto last_call = [&](std::string_view typed) {
    watcher.take(mux_proto::Input{++typed_inputs, typed});
    write("\033]7501;state=blocked\a");
    now += seconds(1);
    pane->serve(0, false, now);
    pane->take_change(typed_inputs);
    return pane->info().attention_rev;
  };
  EXPECT_EQ(last_call("n"), 1u);
  EXPECT_EQ(last_call("o"), 1u);
  // Enter answered the second call, so the same state counts as new and takes revision 3. After
  // "o" it was only a repetition and kept 1.
  EXPECT_EQ(last_call("\r"), 3u) << "the next question";
}

TEST_F(PaneTest, AProgramThatAsksWithoutEndCanBeInterrupted) {
  Watcher watcher(*this, 1);
  program->room = 0;
  for (int i = 0; i < 100; ++i) write(questions(1000));
  watcher.take(mux_proto::Input{1, "\x03"});
  // Just enough for the most answers that may wait and the one key behind them. Were more of the
  // 100,000 answers kept, Ctrl+C would not get out.
  program->room = InputQueue::most_answers + 1;
  pane->serve(POLLOUT, false, now);
  EXPECT_TRUE(program->typed.ends_with('\x03'));
}

TEST_F(PaneTest, AProgramThatReadsSlowlyGetsAllAnswers) {
  constexpr size_t rounds = InputQueue::most_answers / 1000;  // in all more than wait at once
  auto read_round = [&] {
    // Set, not added to: each round takes exactly 1000 answers, 4000 bytes. At most two rounds
    // wait at once, so none is lost to the limit.
    program->room = 1000 * answer.size();
    pane->serve(POLLOUT, false, now);
  };
  program->room = 0;
  write(questions(1000));
  for (size_t i = 1; i < rounds; ++i) {
    write(questions(1000));
    read_round();
  }
  read_round();
  EXPECT_EQ(program->typed.size(), rounds * 1000 * answer.size());
}

TEST_F(PaneTest, ProgramsLearnTheColoursThatTheWindowHasNow) {
  auto answer = [&](std::string_view question) {
    program->typed.clear();
    write(question);
    return program->typed;
  };
  EXPECT_EQ(answer("\033]4;1;?\a\033]10;?\a"),
            "\033]4;1;rgb:a8a8/2c2c/3232\a\033]10;rgb:1c1c/2020/2424\a");
  // On a dark desktop
  ASSERT_TRUE(corvel::tell_window_is_dark(settings.path(), true));
  EXPECT_EQ(answer("\033]11;?\a"), "\033]11;rgb:1111/1313/1515\a");
  // The chosen mode wins over the dark desktop told of above; the steps of this test build on each
  // other.
  testing::write_file(settings / "appearance.json", R"({"version": 1, "mode": "white"})");
  EXPECT_EQ(answer("\033]11;?\a"), "\033]11;rgb:fafa/fafa/f8f8\a");
  testing::write_file(settings / "appearance.json", R"({"version": 1, "mode": "black"})");
  EXPECT_EQ(answer("\033]11;?\a"), "\033]11;rgb:1111/1313/1515\a");
  EXPECT_EQ(answer("\033]4;1;?\a"), "\033]4;1;rgb:e0e0/6c6c/7575\a");
  // A background set by the program itself is told from then on, as f0f0 for #fff, and colour 1
  // changes with it.
  EXPECT_EQ(answer("\033]11;#fff\a\033]11;?\a"), "\033]11;rgb:f0f0/f0f0/f0f0\a");
  EXPECT_EQ(answer("\033]4;1;?\a"), "\033]4;1;rgb:d9d9/7878/7878\a");
}

}  // namespace
}  // namespace brain
