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
#include "bench/terminal_streams.h"
#include "corvel/dictation/key_store.h"
#include "corvel/speech/voice_turn.h"
#include "peers/speech/microphone/played_microphones.h"
#include "peers/speech/service.h"
#include "platform/desktop/robot/clipboard_owner.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/os/child.h"
#include "platform/os/process_setup.h"
#include "platform/os/program.h"
#include "platform/os/temporary.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using corvel::TurnEvent;
using platform::robot::ScreenPoint;
using platform::robot::ScreenWatch;

/// Texts of the card, and nothing above it.
constexpr uint32_t text_color = 0x17242B;

double since(Clock::time_point begin) {
  return std::chrono::duration<double, std::milli>(Clock::now() - begin).count();
}

double median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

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

/// "21 threads, 60 open files, 130000 KiB"
std::string resources(pid_t process) {
  std::this_thread::sleep_for(1s);  // threads end on their own
  const std::string folder = fmt::format("/proc/{}/", process);
  auto count = [&](const char* what) {
    return std::distance(std::filesystem::directory_iterator(folder + what),
                         std::filesystem::directory_iterator());
  };
  std::ifstream status(folder + "status");
  std::string memory;
  while (std::getline(status, memory) && !memory.starts_with("VmRSS:")) {
  }
  return fmt::format("{} threads, {} open files, {} KiB", count("task"), count("fd"),
                     std::stol(memory.substr(6)));
}

class Story {
 public:
  Story(speech::Service& service, ScreenPoint corner) : service_(service), corner_(corner) {}

  /// Until that place looks different.
  double change_after(const std::function<void()>& action, ScreenPoint place) {
    const uint32_t before = screen.color_at(place);
    const auto begin = Clock::now();
    action();
    while (screen.color_at(place) == before) {
      if (Clock::now() - begin > 20s) base::fatal("nothing changes");
      std::this_thread::sleep_for(200us);
    }
    return since(begin);
  }
  double change_after(const std::function<void()>& action) { return change_after(action, corner_); }

  void begin_phrase() {
    keys.press_with_control(' ');
    if (!screen.wait_for(text_color, 5s)) base::fatal("there is no card");
    std::this_thread::sleep_for(150ms);
  }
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
      times.push_back(since(begin));
      change_after([&] { keys.press('x'); });
    }
    return median(times);
  }
  /// From the service's message to the card.
  void measure_words() {
    auto say = [&](std::string_view text) {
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
    const auto begin = Clock::now();
    turn->handle.finish();
    while (auto event = turn->events.recv_until(Clock::now() + 20s)) {
      if (std::holds_alternative<TurnEvent::Final>(event->what)) break;
    }
    times.push_back(since(begin));
    std::this_thread::sleep_for(200ms);  // the microphone closes
  }
  return median(times);
}

}  // namespace

int main(int count, char** arguments) {
  platform::set_up_process();
  if (count == 3 && std::string_view(arguments[1]) == "--inside")
    return bench::run_inside(arguments[2]);
  auto temporary =
      platform::TemporaryFolder::create(platform::temporary_folder_path(), "dictation").value();
  const std::string& folder = temporary.path();
  const std::string own = platform::program_path().value();
  const std::string config_dir = folder + "/config/ondrel-corvel";
  std::filesystem::create_directories(config_dir);
  for (const auto& [name, value] : {std::pair("HOME", folder),
                                    {"XDG_CONFIG_HOME", folder + "/config"},
                                    {"ONDREL_CORVEL_CONFIG", config_dir},
                                    {"XDG_RUNTIME_DIR", folder},
                                    {"ONDREL_MUX_INSTANCE", "dictation"},
                                    {"SHELL", folder + "/shell"}})
    ::setenv(name, value.c_str(), 1);
  std::ofstream(folder + "/shell")
      << fmt::format("#!/bin/sh\nexec '{}' --inside '{}'\n", own, folder);
  chmod((folder + "/shell").c_str(), 0700);
  std::ofstream(folder + "/p") << bench::make_terminal_stream(bench::TerminalStream::Plain,
                                                              8 << 20);
  std::filesystem::permissions(config_dir, std::filesystem::perms::owner_all);
  write_settings(config_dir);

  auto service = speech::Service::start({.text = "x"}).value();
  std::ofstream(folder + "/root.pem") << service->root();
  std::ofstream(folder + "/speech.raw") << std::string(32'000, 'x');
  speech::PlayedMicrophones microphones(folder, {{.name = "file", .file = folder + "/speech.raw"}});
  auto start = [&](std::string_view name, std::vector<std::string> given = {}) {
    return platform::start_child({.program = own.substr(0, own.rfind('/') + 1).append(name),
                                  .arguments = std::move(given),
                                  .error = platform::Stream::Inherited})
        .value();
  };
  platform::Child brain = start("brain");
  while (start("first_terminal").wait() != 0) std::this_thread::sleep_for(20ms);
  platform::Child client = start("speech-client", {folder, std::to_string(service->port())});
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
  story.change_after([&] { story.keys.press_return(); });
  fmt::print("a key: {:.1f} ms, meanwhile {:.1f} ms; 8 MB of output: {:.0f} ms, meanwhile {:.0f}\n",
             keys, keys_meanwhile, output, output_meanwhile);

  const platform::robot::ClipboardOwner clipboard({{"UTF8_STRING", "x"}});
  std::vector<double> pasted, dictated;
  for (int i = 0; i < 9; ++i) {
    std::this_thread::sleep_for(200ms);
    pasted.push_back(story.change_after([&] { story.keys.press_with_control('v'); }));
    story.begin_phrase();
    std::this_thread::sleep_for(150ms);
    dictated.push_back(story.change_after([&] { story.keys.press_return(); }));
  }
  const double alone =
      measure_service({.host = "localhost", .port = service->port(), .roots = service->root()});
  fmt::print("from Enter to the typed text: {:.1f} ms; the service alone {:.1f}, a paste {:.1f}\n",
             median(dictated), alone, median(pasted));

  fmt::print("before 100 dictations: {}\n", resources(client.id()));
  for (int i = 0; i < 100; ++i) {
    story.begin_phrase();
    story.change_after([&] { story.keys.press_return(); });
    std::this_thread::sleep_for(50ms);
  }
  fmt::print("after them: {}\n", resources(client.id()));
  client.kill();
  brain.kill();
}
