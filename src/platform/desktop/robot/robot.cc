/*
 * Drives a test's display from outside, partly with command line programs and partly with X events
 * sent over short-lived connections. `run` is for programs that end and whose output matters,
 * `Running` for those that stay in the background. `WindowManager` builds on both: it keeps
 * openbox running and asks xprop whether it has taken over. What can't be started ends the test
 * through `base::fatal`.
 */
#include "platform/desktop/robot/robot.h"

#include <X11/Xlib.h>
#include <fcntl.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <thread>

#include "base/fatal.h"
#include "platform/os/child.h"
#include "platform/os/path.h"
#include "platform/os/program.h"
#include "platform/os/start_process.h"

namespace platform::robot {
namespace {

using namespace std::chrono_literals;

Child start(std::string_view program, std::vector<std::string> arguments, Stream input,
            Stream output) {
  // Errors go where those of the test go, so that a program's complaints show up in its output.
  base::Result<Child> child = start_child({.program = join_path(system_programs, program),
                                           .arguments = std::move(arguments),
                                           .input = input,
                                           .output = output,
                                           .error = Stream::Inherited});
  if (!child) base::fatal("{}: {}", program, child.error().text);
  return std::move(*child);
}

/// `states` are those that the window shall get.
void ask_window_manager(unsigned long window, const char* request,
                        std::initializer_list<const char*> states = {}) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) base::fatal("no display");
  XEvent event{};
  event.xclient.type = ClientMessage;
  event.xclient.window = window;
  event.xclient.message_type = XInternAtom(display, request, False);
  event.xclient.format = 32;
  // For a change of state the first value is the action, 1 for "add", and the atoms follow:
  // maximising fills `l[0]` to `l[2]`. Without states, as for closing, it is 0. There are five
  // values, so at most four states fit.
  long* data = event.xclient.data.l;
  *data = states.size() > 0;
  for (const char* state : states) *++data = static_cast<long>(XInternAtom(display, state, False));
  // Requests to the window manager go to the root window with these masks, because it is the
  // client that listens there for them.
  XSendEvent(display, DefaultRootWindow(display), False,
             SubstructureRedirectMask | SubstructureNotifyMask, &event);
  XCloseDisplay(display);
}

}  // namespace

std::string run(std::string_view program, std::vector<std::string> arguments,
                std::string_view input) {
  // What goes on in the background, as xclip does, would keep its output open.
  bool reads = !input.empty();
  Child child = start(program, std::move(arguments), reads ? Stream::Pipe : Stream::Null,
                      reads ? Stream::Null : Stream::Pipe);
  if (reads) {
    (void)child.input->write_all(input);
    // Closes the pipe, so that the program sees the end of its input.
    child.input.reset();
  }
  auto deadline = std::chrono::steady_clock::now() + 10s;
  // The read below blocks for as long as the program keeps its output open, so another thread has
  // to watch the time. Killing the program closes its end of the pipe, and the read returns.
  std::jthread watch([&](std::stop_token stop) {
    while (!stop.stop_requested() && std::chrono::steady_clock::now() < deadline)
      std::this_thread::sleep_for(5ms);
    if (!stop.stop_requested()) ::kill(child.id(), SIGKILL);
  });
  std::string output;
  char buffer[4096];
  // With `input` there is no output pipe, so the loop is skipped and the result is empty.
  while (child.output) {
    base::Result<size_t> count = child.output->read(buffer);
    if (!count || *count == 0) break;
    output.append(buffer, *count);
  }
  (void)child.wait();
  // Comes after the wait, so that a program which closed its output but doesn't end is still
  // killed in time.
  watch.request_stop();
  return output;
}

void close_window(unsigned long window) {
  ask_window_manager(window, "_NET_CLOSE_WINDOW");
}

void maximize_window(unsigned long window) {
  ask_window_manager(window, "_NET_WM_STATE",
                     {"_NET_WM_STATE_MAXIMIZED_VERT", "_NET_WM_STATE_MAXIMIZED_HORZ"});
}

// Sends a press without a release, and with no modifiers held, since `state` stays 0.
void tell_key(unsigned long window, unsigned key, base::Instant pressed_at) {
  Display* display = XOpenDisplay(nullptr);
  if (!display) base::fatal("no display");
  // The server counts milliseconds, too, in 32 bits.
  auto time = std::chrono::duration_cast<std::chrono::milliseconds>(pressed_at.time_since_epoch());
  // The cast keeps the low 32 bits of the time, so 4294967301 ms is told as 5.
  XEvent event{};
  event.xkey = {.type = KeyPress,
                .window = window,
                .root = DefaultRootWindow(display),
                .time = static_cast<uint32_t>(time.count()),
                .keycode = key,
                .same_screen = True};
  XSendEvent(display, window, False, KeyPressMask, &event);
  XCloseDisplay(display);
}

Running::Running(std::string_view program, std::vector<std::string> arguments,
                 std::vector<std::string> environment) {
  // A session of its own, so that what the program starts ends with it.
  ProcessStart start{.program = join_path(system_programs, program),
                     .arguments = std::move(arguments),
                     .environment = std::move(environment),
                     .session = ProcessStart::Session::Own};
  // The given entries stand before the inherited ones, and glibc's getenv finds the first of two
  // with the same name.
  for (char** entry = environ; *entry; ++entry) start.environment.emplace_back(*entry);
  Descriptor null(open("/dev/null", O_RDWR | O_CLOEXEC));
  start.streams = {null.number(), null.number(), null.number()};
  base::Result<pid_t> id = start_process(start);
  if (!id) base::fatal("{}: {}", program, id.error().text);
  process_.emplace(*id);
}

// The session makes the program the leader of a process group with its own id. The negative number
// addresses that whole group, here and in the two methods below.
Running::~Running() {
  ::kill(-process_->id(), SIGKILL);
}

void Running::pause() {
  ::kill(-process_->id(), SIGSTOP);
}

void Running::go_on() {
  ::kill(-process_->id(), SIGCONT);
}

WindowManager::WindowManager() : program_("openbox", {"--sm-disable"}) {
  auto deadline = std::chrono::steady_clock::now() + 20s;
  // xprop prints "window id" once the property is set. One call may itself take up to ten seconds,
  // so the limit of 20 is only looked at between calls.
  while (!run("xprop", {"-root", "_NET_SUPPORTING_WM_CHECK"}).contains("window id")) {
    if (std::chrono::steady_clock::now() > deadline) base::fatal("openbox didn't start");
    std::this_thread::sleep_for(20ms);
  }
}

// This runs before `program_` goes. That ends openbox with SIGKILL, which leaves it no chance to
// remove the property itself.
WindowManager::~WindowManager() {
  // What it leaves behind would be taken for the next one.
  run("xprop", {"-root", "-remove", "_NET_SUPPORTING_WM_CHECK"});
}

}  // namespace platform::robot
