// xvfb-run -a -s "-screen 0 1280x800x24 -noreset" dictation
//
// Dictation in the real client, as somebody at the screen sees it: how long a word takes there, how
// long the phrase, what it costs everything else, and what is left of a hundred phrases. The speech
// service is on this machine, and the microphone plays a file.
#include <fmt/format.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/client/fast_keys.h"
#include "bench/client/inside.h"
#include "bench/client/own_home.h"
#include "bench/measuring.h"
#include "bench/terminal_streams.h"
#include "corvel/dictation/key_store.h"
#include "corvel/speech/voice_turn.h"
#include "peers/speech/microphone/played_microphones.h"
#include "peers/speech/service.h"
#include "platform/desktop/robot/clipboard_owner.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/os/process_setup.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using bench::median;
using bench::resources;
using bench::time_since;
using corvel::TurnEvent;
using platform::robot::ScreenPoint;
using platform::robot::ScreenWatch;

/// Texts of the card, and nothing above it.
constexpr uint32_t text_color = 0x17242B;

/// Switched on, with a key of one's own.
void write_settings(const std::string& config_dir) {
  auto profile = corvel::open_safe_profile_dir(config_dir, corvel::IfNoProfile::Create).value();
  std::ofstream(config_dir + "/voice.json")
      << R"({"enabled":true,"shifted":false,"source":"own","language":"russian"})";
  chmod((config_dir + "/voice.json").c_str(), 0600);
  auto written = corvel::system_key_store()->write_own_key(
      corvel::key_entry_name(*profile, "voice.json"), platform::Secret(std::string_view("key")));
  if (!written) base::fatal(written.error());
}

// Acts on the client through synthetic keys and takes its times from the colour of single pixels.
// The corner lies in the block that `run_inside` paints at the upper left of the terminal, so an
// 'x' that reaches the terminal changes it and ends a measurement. The service is held by
// reference and has to outlive the story.
class Story {
 public:
  Story(speech::Service& service, ScreenPoint corner) : service_(service), corner_(corner) {}

  /// Until that place looks different.
  double change_after(const std::function<void()>& action, ScreenPoint place) {
    // Read before the action: a change that comes at once would otherwise be taken for the old
    // colour, and the loop would wait for a second one.
    const uint32_t before = screen.color_at(place);
    const auto begin = Clock::now();
    action();
    while (screen.color_at(place) == before) {
      if (Clock::now() - begin > 20s) base::fatal("nothing changes");
      std::this_thread::sleep_for(200us);
    }
    return time_since(begin);
  }
  double change_after(const std::function<void()>& action) { return change_after(action, corner_); }

  void begin_phrase() {
    keys.press_with_control(' ');
    if (!screen.wait_for(text_color, 5s)) base::fatal("there is no card");
    std::this_thread::sleep_for(150ms);
  }
  // Waits for every answer before the next press, so no two keys overlap. Sixty presses are an
  // even number, which leaves the corner in the colour it had before.
  double press_keys() {
    std::vector<double> times;
    for (int i = 0; i < 60; ++i) {
      times.push_back(change_after([&] { keys.press('x'); }));
      std::this_thread::sleep_for(10ms);
    }
    return median(times);
  }
  double print_output() {
    std::vector<double> times;
    for (int i = 0; i < 5; ++i) {
      const auto begin = Clock::now();
      keys.press('p');
      while (screen.color_at(corner_) != bench::done_color) std::this_thread::sleep_for(200us);
      times.push_back(time_since(begin));
      // Takes the corner out of `done_color` again, since otherwise the next round would find it
      // there at once and measure nothing. The 'x' paints `ready_color`, because the program goes
      // on from `answer_color` after a file.
      change_after([&] { keys.press('x'); });
    }
    return median(times);
  }
  /// From the service's message to the card.
  void measure_words() {
    auto say = [&](std::string_view text) {
      // Doubled braces are fmt's way to write one. The text goes into the JSON as it is, so it has
      // to do without quotes and backslashes.
      service_.say(fmt::format(
          R"({{"serverContent":{{"interimInputTranscription":{{"text":"{}"}}}}}})", text));
    };
    say("██████");
    std::this_thread::sleep_for(300ms);
    auto word = screen.wait_for(text_color, 5s);
    if (!word) base::fatal("no word is seen");
    word->x += 4;
    word->y += 4;
    std::vector<double> times;
    for (int i = 0; i < 30; ++i) {
      // The word is on the screen already, so round 0 sends the nearly blank text and round 1 the
      // word again. Two equal texts in a row would change no pixel, and `change_after` would give
      // up after 20 s.
      times.push_back(change_after([&] { say(i % 2 == 0 ? "      ." : "██████"); }, *word));
      std::this_thread::sleep_for(37ms);
    }
    fmt::print("a word is on the screen after {:.1f} ms, at most {:.1f} ms; three frames are 50\n",
               median(times), std::ranges::max(times));
  }

  ScreenWatch screen;
  bench::FastKeys keys;

 private:
  speech::Service& service_;
  ScreenPoint corner_;
};

/// From the end of the recording to the phrase, without a client.
double measure_service(const corvel::SpeechService& service) {
  std::vector<double> times;
  for (int i = 0; i < 9; ++i) {
    auto turn = corvel::start_voice_turn(platform::Secret(std::string_view("key")), {}, service);
    if (!turn) base::fatal(turn.error());
    std::this_thread::sleep_for(300ms);
    // The clock starts before `finish`, as it starts before Enter in the client, and stops at the
    // `Final` event; events before that are passed over.
    const auto begin = Clock::now();
    turn->handle.finish();
    while (auto event = turn->events.recv_until(Clock::now() + 20s)) {
      if (std::holds_alternative<TurnEvent::Final>(event->what)) break;
    }
    times.push_back(time_since(begin));
    std::this_thread::sleep_for(200ms);  // the microphone closes
  }
  return median(times);
}

}  // namespace

int main(int count, char** arguments) {
  platform::set_up_process();
  // The script from `write_inside` calls this same program as the shell of the terminal. That has
  // to branch off before `OwnHome`, or each terminal would make a home and begin the whole
  // measurement again.
  if (count == 3 && std::string_view(arguments[1]) == "--inside")
    return bench::run_inside(arguments[2]);
  const bench::OwnHome home("dictation");
  const std::string& folder = home.path();
  const std::string config_dir = home.config_dir();
  std::filesystem::create_directories(config_dir);
  std::ofstream(folder + "/p") << bench::make_terminal_stream(bench::TerminalStream::Plain,
                                                              8 << 20);
  std::filesystem::permissions(config_dir, std::filesystem::perms::owner_all);
  write_settings(config_dir);

  // The phrase is the one letter at which the terminal's program changes its colour, so dictated
  // text shows at the corner just as a typed key does.
  auto service = speech::Service::start({.text = "x"}).value();
  std::ofstream(folder + "/root.pem") << service->root();
  std::ofstream(folder + "/speech.raw") << std::string(32'000, 'x');
  speech::PlayedMicrophones microphones(folder, {{.name = "file", .file = folder + "/speech.raw"}});
  // `start_brain` comes back only when `first_terminal` has succeeded, so the client finds a brain
  // that answers.
  platform::Child brain = home.start_brain(home.write_inside());
  platform::Child client =
      home.start("speech-client", {.arguments = {folder, std::to_string(service->port())},
                                   .error = platform::Stream::Inherited});
  auto corner = ScreenWatch().wait_for(bench::ready_color, 20s);
  if (!corner) base::fatal("there is no terminal");
  Story story(*service, {corner->x + 4, corner->y + 4});
  story.keys.click(corner->x + 200, corner->y + 200);
  std::this_thread::sleep_for(1s);

  fmt::print("switched on and unused: {}\n", resources(client.id()));
  const double keys = story.press_keys();
  const double output = story.print_output();
  story.begin_phrase();
  const double keys_meanwhile = story.press_keys();
  const double output_meanwhile = story.print_output();
  story.measure_words();
  // Enter ends the phrase, and its text changes the corner. Waiting for that keeps the late text
  // out of the next measurement.
  story.change_after([&] { story.keys.press_return(); });
  fmt::print("a key: {:.1f} ms, meanwhile {:.1f} ms; 8 MB of output: {:.0f} ms, meanwhile {:.0f}\n",
             keys, keys_meanwhile, output, output_meanwhile);

  // Holds the same letter as the phrase, so that paste and dictation end in the same change and
  // can be compared.
  const platform::robot::ClipboardOwner clipboard({{"UTF8_STRING", "x"}});
  std::vector<double> pasted, dictated;
  for (int i = 0; i < 9; ++i) {
    std::this_thread::sleep_for(200ms);
    pasted.push_back(story.change_after([&] { story.keys.press_with_control('v'); }));
    story.begin_phrase();
    std::this_thread::sleep_for(150ms);
    // This time contains the service's own work, which is why `measure_service` takes that apart
    // below.
    dictated.push_back(story.change_after([&] { story.keys.press_return(); }));
  }
  const double alone =
      measure_service({.host = "localhost", .port = service->port(), .roots = service->root()});
  fmt::print("from Enter to the typed text: {:.1f} ms; the service alone {:.1f}, a paste {:.1f}\n",
             median(dictated), alone, median(pasted));

  fmt::print("before 100 dictations: {}\n", resources(client.id()));
  // Each phrase's text is awaited, so none is still open when the resources are read again.
  for (int i = 0; i < 100; ++i) {
    story.begin_phrase();
    story.change_after([&] { story.keys.press_return(); });
    std::this_thread::sleep_for(50ms);
  }
  fmt::print("after them: {}\n", resources(client.id()));
  client.kill();
  brain.kill();
}
