// dictation_turns
//
// What a dictation adds to the time that the microphone and the speech service take, and what is
// left of it afterwards. Without a window; the microphone plays a file, and the service is on this
// machine.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "corvel/speech/voice_turn.h"
#include "peers/speech/microphone/played_microphones.h"
#include "peers/speech/service.h"
#include "platform/os/process_setup.h"
#include "platform/os/temporary.h"
#include "platform/sound/capture.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using corvel::TurnEvent;
using corvel::VoiceTurn;

// Gathers durations in milliseconds under one label. Each add() measures from the given moment to
// now, so it has to be called right after whatever is being timed.
struct Times {
  explicit Times(std::string_view what) : what(what) {}
  void add(Clock::time_point since) { values.push_back(bench::time_since(since)); }
  // Needs at least one value: median() answers 0 for none, but the maximum of an empty range is
  // undefined. main() adds 20 to each before it calls this.
  void tell() {
    fmt::print("{}: {:.1f} ms, at most {:.1f} ms\n", what, bench::median(values),
               std::ranges::max(values));
  }

  // Doesn't own its text; the labels here are string literals, which live as long as the program.
  std::string_view what;
  std::vector<double> values;
};

/// Waits for the turn's next event, which must be of this kind.
template <class Event>
Event await(const VoiceTurn& turn) {
  // Events of other kinds are dropped on the way. Each pass sets a new limit of 20 seconds, so the
  // limit is on the silence between two events and not on the whole wait.
  while (true) {
    auto event = turn.events.recv_until(Clock::now() + 20s);
    if (!event) base::fatal("the turn tells nothing");
    if (auto* wanted = std::get_if<Event>(&event->what)) return std::move(*wanted);
    if (auto* failed = std::get_if<TurnEvent::Failed>(&event->what)) base::fatal(failed->why);
  }
}

// Tries again every millisecond, without limit, until a turn starts. In the timed loop these tries
// are part of the listening time.
VoiceTurn begin(const corvel::SpeechService& service) {
  while (true) {
    auto turn = corvel::start_voice_turn(platform::Secret(std::string_view("key")), {}, service);
    if (turn) return *std::move(turn);
    std::this_thread::sleep_for(1ms);  // the last one's microphone closes
  }
}

}  // namespace

int main() {
  platform::set_up_process();
  auto folder =
      platform::TemporaryFolder::create(platform::temporary_folder_path(), "speech").value();
  // The stream is a temporary, so the file is written out and closed at the end of this statement,
  // before the microphone is given its path.
  std::ofstream(folder.path() + "/speech.raw") << std::string(32'000, 'x');
  speech::PlayedMicrophones microphones(folder.path(),
                                        {{.name = "file", .file = folder.path() + "/speech.raw"}});
  auto peer = speech::Service::start({.text = "раз"}).value();
  const corvel::SpeechService service{
      .host = "localhost", .port = peer->port(), .roots = peer->root()};

  Times device("opening the microphone alone");
  Times listening("from the key press to the recording");
  Times word("from the service's word to the window");
  Times phrase("from Enter to the phrase");
  for (int i = 0; i < 20; ++i) {
    auto start = Clock::now();
    auto capture = platform::Capture::open(platform::default_microphone);
    if (!capture || !capture->start()) base::fatal("there is no microphone");
    device.add(start);
    // Putting an error in its place destroys the open capture, which frees the microphone before
    // the turn below opens it.
    capture = std::unexpected(base::Error{});

    start = Clock::now();
    VoiceTurn turn = begin(service);
    await<TurnEvent::Listening>(turn);
    listening.add(start);
    // One partial has to be taken before the clock starts again. Left in the queue, it would end
    // the wait after say() too early.
    await<TurnEvent::Partial>(turn);
    start = Clock::now();
    peer->say(R"({"serverContent":{"interimInputTranscription":{"text":"два"}}})");
    await<TurnEvent::Partial>(turn);
    word.add(start);
    start = Clock::now();
    turn.handle.finish();
    await<TurnEvent::Final>(turn);
    phrase.add(start);
  }
  for (Times* times : {&device, &listening, &word, &phrase}) times->tell();

  // The 20 timed dictations have already run, so what is set up only once is mostly counted here,
  // and a difference afterwards points to what each dictation leaves.
  fmt::print("before 100 dictations: {}\n", bench::resources());
  for (int i = 0; i < 100; ++i) {
    VoiceTurn turn = begin(service);
    await<TurnEvent::Listening>(turn);
    std::this_thread::sleep_for(120ms);
    turn.handle.finish();
    await<TurnEvent::Final>(turn);
  }
  fmt::print("after them: {}\n", bench::resources());
}
