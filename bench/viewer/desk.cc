/*
 * Drives the viewer in a window of a fake platform, against the brain of a Stand reached through
 * `line`. Keys, text and frames are run through timed(), which keeps the longest single pause of
 * the main thread. step() moves everything on: it empties the queue of tasks, lets background work
 * advance and requests a frame. seen() describes the scene after such a step, and await() repeats
 * that until a text shows up.
 */
#include "bench/viewer/desk.h"

#include <algorithm>
#include <fstream>
#include <thread>
#include <utility>

#include "base/fatal.h"
#include "bench/measuring.h"
#include "corvel/viewer/viewer.h"
#include "headless/mux/local_mux.h"
#include "highlight/highlight.h"
#include "vantor/elements/fake/scene_text.h"

namespace bench {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

Desk::Desk() {
  corvel::register_access_guard(guard_, "bench");
  auto socket = must(headless::connect_local_mux(Stand::instance)).socket;
  auto connected = std::make_shared<corvel::ConnectedBrain>();
  connected->connection =
      Stand::connect(line.over(headless::socket_transport(std::move(socket)))).connection;
  guard_->attach_connection(connected->connection, corvel::FileAccess::Allowed);
  brain = std::move(connected);
}
Desk::~Desk() = default;

void Desk::write(const std::string& name, std::string_view text) const {
  // The temporary stream closes with the statement, so the file is complete when this returns.
  std::ofstream(path_of(name), std::ios::binary) << text;
}

// ---- The window ----

/// What the main thread does in one go.
template <class F>
auto Desk::timed(F work) {
  // The watch notes the time in its destructor, after the work has returned, so results of any
  // type, or none, pass straight through.
  struct Watch {
    double& longest;
    Clock::time_point start = Clock::now();
    ~Watch() { longest = std::max(longest, time_since(start)); }
  } watch{longest_pause_};
  return work();
}

void Desk::open(const std::string& name) {
  app->update([&](vantor::App& app) {
    corvel::open_viewer({.host = {.choose_highlighter = highlight::choose_grammar},
                         .brain = brain,
                         .location = {.cwd = stand.home(), .path = name}},
                        app);
  });
}

void Desk::press(std::string_view keystroke) {
  const vantor::KeyPress press{.keystroke = vantor::Keystroke::parse(keystroke).value()};
  timed([&] { window().input(press); });
}

void Desk::type(std::string_view text) {
  // Lets waiting tasks and a frame go first, so that the handler is looked up in an up-to-date
  // window.
  step();
  if (!window().input_handler) base::fatal("no field takes what is typed");
  timed([&] { window().input_handler->insert_text(std::nullopt, text); });
}

void Desk::close() {
  timed([&] { window().close(); });
  // Runs what closing has left in the queue, outside the timing.
  platform->fake_dispatcher->run();
}

void Desk::step() {
  // Each task is timed by itself: tasks of 3, 5 and 2 ms count as a pause of 5, not of 10.
  while (timed([&] { return platform->fake_dispatcher->run_one(); })) {
  }
  // What runs in the background is nobody's pause.
  platform->fake_dispatcher->advance(10ms);
  timed([&] { window().request_frame({.must_present = true}); });
}

std::string Desk::seen() {
  step();
  return window().last_scene ? describe(*window().last_scene, *window().atlas) : "";
}

double Desk::await(std::initializer_list<std::string_view> texts) {
  const Clock::time_point start = Clock::now();
  while (true) {
    const std::string scene = seen();
    // One of the texts is enough, so a caller can wait for either of two outcomes. The failure
    // message names only the first.
    if (std::ranges::any_of(texts, [&](std::string_view text) { return scene.contains(text); }))
      return time_since(start);
    if (time_since(start) > 60'000) base::fatal("no '{}' in\n{}", *texts.begin(), scene);
    // Real time has to pass here for the brain's process to answer; step() only advances the fake
    // dispatcher.
    std::this_thread::sleep_for(1ms);
  }
}

}  // namespace bench
