// Runs a program in our terminal and prints the screen that it leaves behind:
//
//   term_dump 80 24 ls --color
//   (sleep 1; printf 'ihello\033') | term_dump --seconds 2 80 24 vim
//   term_dump --log debug 80 24 tput init
//
// What comes on standard input is typed. Questions to the terminal are answered. The log goes to
// standard error: "debug" tells what our terminal doesn't know, "trace" all that it does.
#include <fmt/format.h>
#include <unistd.h>

#include <array>
#include <charconv>
#include <chrono>
#include <cstdio>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/log.h"
#include "base/thread.h"
#include "base/utf8.h"
#include "brindle_terminal/term.h"
#include "parvex/processor.h"
#include "platform/os/process_setup.h"
#include "platform/os/pseudo_terminal.h"

namespace {

using namespace std::chrono_literals;
using brindle_terminal::Term;

struct Request {
  platform::TerminalSize size;
  std::optional<std::chrono::seconds> longest;
  base::LogLevel log_level = base::LogLevel::Warn;
  std::vector<std::string> command;
};

std::optional<int> read_number(std::string_view text) {
  int number = 0;
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return number;
}

bool read_option(std::string_view name, std::string_view value, Request& request) {
  if (name == "--seconds") {
    auto seconds = read_number(value);
    if (!seconds || *seconds < 0) return false;
    request.longest = std::chrono::seconds(*seconds);
    return true;
  }
  const bool is_trace = value == "trace";
  if (name != "--log" || (!is_trace && value != "debug")) return false;
  request.log_level = is_trace ? base::LogLevel::Trace : base::LogLevel::Debug;
  return true;
}

/// Takes the options from the front.
bool take_options(std::span<char*>& arguments, Request& request) {
  while (arguments.size() >= 2 && std::string_view(arguments[0]).starts_with("--")) {
    if (!read_option(arguments[0], arguments[1], request)) return false;
    arguments = arguments.subspan(2);
  }
  return true;
}

std::optional<Request> read_request(std::span<char*> arguments) {
  Request request;
  if (!take_options(arguments, request) || arguments.size() < 3) return std::nullopt;
  auto columns = read_number(arguments[0]);
  auto lines = read_number(arguments[1]);
  if (!columns || !lines || !Term::accepts_size(*columns, *lines)) return std::nullopt;
  request.size = {.columns = *columns, .lines = *lines};
  arguments = arguments.subspan(2);
  if (!take_options(arguments, request) || arguments.empty()) return std::nullopt;
  request.command.assign(arguments.begin(), arguments.end());
  return request;
}

/// Answers as a terminal with white text on black and cells of 8 by 16 pixels.
class Answers : public brindle_terminal::TermListener {
 public:
  Answers(base::Sender<std::string> typed, platform::TerminalSize size)
      : typed_(std::move(typed)), size_(size) {}

  void pty_write(std::string_view text) override { typed_.send(std::string(text)); }
  void color_request(int index, std::function<std::string(parvex::Rgb)> reply) override {
    bool is_background = index == static_cast<int>(parvex::NamedColor::Background);
    pty_write(reply(is_background ? parvex::Rgb{} : parvex::Rgb{255, 255, 255}));
  }
  void text_area_size_request(
      std::function<std::string(brindle_terminal::TextAreaSize)> reply) override {
    pty_write(reply({size_.columns, size_.lines, 8, 16}));
  }

 private:
  base::Sender<std::string> typed_;
  platform::TerminalSize size_;
};

/// Feeds the terminal until the program has ended or the time is over.
void draw(platform::PseudoTerminal& program, Term& term, std::optional<base::Instant> deadline) {
  constexpr auto look_at_program = 50ms;
  parvex::Processor processor;
  std::array<char, 16 << 10> buffer;
  while (!deadline || base::Instant::clock::now() < *deadline) {
    auto next_look = base::Instant::clock::now() + look_at_program;
    auto waited = wait_for(program.descriptor(), platform::Want::Read,
                           deadline ? std::min(*deadline, next_look) : next_look);
    if (waited != platform::Waited::TimedOut) {
      size_t count = program.read(buffer).value_or(0);
      if (count == 0) break;
      processor.feed(term, {buffer.data(), count});
    } else if (auto code = program.exit_code(); !code || *code) {
      break;  // others may hold on to its terminal
    }
    auto sync = processor.sync_deadline();
    if (sync && *sync < base::Instant::clock::now()) processor.stop_sync(term);
  }
  processor.stop_sync(term);
}

std::string text_of(const brindle_terminal::Row& row) {
  using enum brindle_terminal::Flags;
  std::string text;
  for (const brindle_terminal::Cell& cell : row.cells()) {
    if (any(cell.flags & WideSpacer)) continue;
    base::append_char(text, cell.character == '\t' ? ' ' : cell.character);
    for (char32_t mark : row.extra(cell).zero_width) base::append_char(text, mark);
  }
  text.resize(text.find_last_not_of(' ') + 1);
  return text;
}

base::Result<> run(const Request& request) {
  // env finds the program and puts our kind of terminal into its environment.
  platform::ProcessStart start{.program = "/usr/bin/env", .arguments = {"TERM=xterm-256color"}};
  start.arguments.insert(start.arguments.end(), request.command.begin(), request.command.end());
  for (char** entry = environ; *entry; ++entry) start.environment.emplace_back(*entry);
  auto program = std::make_shared<platform::PseudoTerminal>(
      TRY(platform::PseudoTerminal::start(std::move(start), request.size)));
  std::optional<base::Instant> deadline;
  if (request.longest) deadline = base::Instant::clock::now() + *request.longest;

  auto [typed, to_type] = base::channel<std::string>(base::unbounded);
  // Typing waits where the program doesn't read, and must not keep us from reading.
  auto type = [program, to_type = std::move(to_type)] {
    while (auto text = to_type.recv()) {
      if (!program->write_all(*text)) return;
    }
  };
  base::Thread typist = TRY(base::Thread::start("typist", std::move(type)));
  base::Thread input = TRY(base::Thread::start("standard input", [typed] {
    std::array<char, 4096> buffer;
    ssize_t count;
    while ((count = read(STDIN_FILENO, buffer.data(), buffer.size())) > 0) {
      typed.send(std::string(buffer.data(), static_cast<size_t>(count)));
    }
  }));
  // Both may wait for ever.
  typist.detach();
  input.detach();

  Answers answers(typed, request.size);
  Term term(request.size.columns, request.size.lines, {.kitty_keyboard = true}, answers);
  draw(*program, term, deadline);
  program->kill();
  TRY(program->wait());
  for (int line = 0; line < term.lines(); ++line) {
    fmt::print("{}\n", text_of(term.grid().row(line)));
  }
  return {};
}

}  // namespace

int main(int argc, char** argv) {
  platform::set_up_process();
  auto request = read_request({argv + 1, argv + argc});
  if (!request) {
    fmt::print(stderr,
               "usage: term_dump [--seconds N] [--log debug|trace] COLUMNS ROWS COMMAND...\n");
    return 2;
  }
  base::set_log_level(request->log_level);
  if (auto done = run(*request); !done) {
    fmt::print(stderr, "term_dump: {}\n", done.error().text);
    return 1;
  }
  std::fflush(stdout);
  _exit(0);  // without the threads' consent
}
