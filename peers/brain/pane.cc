#include "peers/brain/pane.h"

#include <fmt/format.h>
#include <poll.h>

#include <algorithm>
#include <array>
#include <tuple>
#include <utility>

#include "base/utf8.h"
#include "peers/brain/attachment.h"

namespace brain {

using base::Instant;

/// How long after output the pane's folder and title are looked at. A terminal that
/// nobody has open is looked at again as often.
static constexpr std::chrono::milliseconds look_delay{100};
/// How long the loop stays awake after a key for what the program answers.
static constexpr std::chrono::microseconds usual_echo{200};

/// Enter or Ctrl+C, also for programs that ask for keys by their numbers. Windows also tell of
/// their focus and the wheel, and a look is no answer, nor are the lines of a paste.
static bool is_answer(std::string_view typed) {
  if (typed.starts_with("\033[200~")) return false;
  return typed.find_first_of("\r\n\x03") != std::string_view::npos || typed.contains("\033[13u") ||
         typed.contains("\033[99;5u");
}

Pane::Pane(std::unique_ptr<Program> program, platform::TerminalSize size, headless::PaneInfo info)
    : program_(std::move(program)), info_(std::move(info)), screen_(size) {}

// ---- For clients ----

void Pane::detach(Attachment* attachment) {
  std::erase(attachments_, attachment);
  input_.forget(attachment);
}

void Pane::type(Input input, uint64_t typist, Instant now) {
  if (end_text_) return input.from->input_dropped(input.seq, 0, *end_text_);
  const bool answers = !input.fenced && is_answer(input.bytes);
  const bool is_new = input_.add(std::move(input), typist);
  if (answers && is_new) {
    const bool has_left = program_->activity().reporter_has_left;
    answered_ = std::max(answered_, has_left ? Answered::Shell : Answered::Reporter);
    if (!next_look_) next_look_ = now + look_delay;
  }
  write_input(now);
  echo_until_ = now + usual_echo;
}

bool Pane::resize(platform::TerminalSize size, CellSize cell) {
  if (end_text_ || !screen_.resize(size, cell)) return false;
  program_->resize(size);
  for (Attachment* attachment : attachments_) attachment->resized();
  return true;
}

// ---- For the loop ----

Pane::Wanted Pane::wanted(Instant now) const {
  Wanted wanted;
  if (end_text_) return wanted;
  auto look_again = [&](std::optional<Instant> time) {
    if (time) wanted.time = std::min(*time, wanted.time.value_or(*time));
  };
  Instant held_until;
  for (const Attachment* attachment : attachments_) {
    held_until = std::max(held_until, attachment->waits_until());
    look_again(attachment->due());
  }
  if (held_until <= now) {
    wanted.events = POLLIN;
  } else {
    look_again(held_until);
  }
  if (!input_.empty()) wanted.events |= POLLOUT;
  if (now < quiet_until_) {
    look_again(quiet_until_);
  } else {
    if (wanted.events & POLLIN) wanted.output = program_->output().number();
    if (wanted.events & POLLOUT) wanted.terminal = program_->terminal().number();
  }
  wanted.end = program_->end().number();
  if (wanted.output >= 0) wanted.echo_until = echo_until_;
  look_again(next_look_);
  return wanted;
}

void Pane::serve(short terminal_events, bool has_ended, Instant now) {
  if (end_text_) return;
  if (terminal_events & POLLOUT) write_input(now);
  if (terminal_events & ~POLLOUT) read_output(now);
  if (next_look_ && now >= *next_look_) look_around();
  if (has_ended) {
    // What the program wrote last. Others may hold on to its terminal for ever.
    constexpr int most_reads = 64;
    for (int i = 0; i < most_reads && read_output(now); ++i) {
    }
    if (program_->was_killed()) return fall_asleep();
    int code = program_->exit_code().value_or(0);
    end(code == 0 ? "the shell has ended" : fmt::format("the shell has ended with code {}", code));
  }
}

/// False when there was nothing.
bool Pane::read_output(Instant now) {
  std::array<char, longest_read> buffer;
  auto count = program_->read(buffer);
  if (!count) return false;
  if (*count == 0) {
    quiet_until_ = now + look_delay;
    return false;
  }
  echo_until_ = {};
  std::string_view output(buffer.data(), *count);
  if (screen_.feed(output)) {
    program_->note_report();
    // Whoever was answered and says the same again calls anew.
    if (std::exchange(answered_, Answered::Nobody) != Answered::Nobody)
      info_.program_status.reset();
  }
  output_.append(output);
  if (!next_look_) next_look_ = now + look_delay;
  if (std::string answers = screen_.take_answers(); !answers.empty()) {
    input_.add_answer(std::move(answers));
    write_input(now);
  }
  return true;
}

void Pane::write_input(Instant now) {
  input_.write_to(*program_, screen_.takes_bracketed_paste(), now);
}

void Pane::look_around() {
  next_look_.reset();
  const auto before = std::tuple(info_.cwd, info_.foreground_cwd, info_.at_prompt,
                                 info_.host_remote, info_.terminal_title);
  const std::optional<headless::ProgramStatus> status_before = info_.program_status;
  Program::Activity activity = program_->activity();
  // Names of folders can be any bytes, and clients are told of them in UTF-8.
  auto known = [](std::string_view text) {
    return text.empty() ? std::optional<std::string>() : base::repair_utf8(text);
  };
  info_.cwd = known(activity.folder);
  info_.foreground_cwd = known(activity.foreground_folder);
  info_.at_prompt = activity.at_prompt;
  info_.host_remote = activity.is_remote;
  info_.terminal_title = info_.terminal_title_stripped = known(screen_.window_title());
  info_.program_status = screen_.status();
  if (is_over(activity)) info_.program_status.reset();
  has_new_status_ |= info_.program_status != status_before;
  changed_ |=
      has_new_status_ || before != std::tie(info_.cwd, info_.foreground_cwd, info_.at_prompt,
                                            info_.host_remote, info_.terminal_title);
}

bool Pane::is_over(const Program::Activity& activity) const {
  using enum headless::ProgramState;
  if (!info_.program_status) return false;
  const headless::ProgramState state = info_.program_status->state;
  // Whoever was killed neither works nor waits. How a program has ended, people want to know.
  if (activity.reporter_has_left)
    return state == Working || state == Blocked || answered_ != Answered::Nobody;
  // Who called has been heard. People also type ahead to programs that work.
  const bool calls = state == Done || state == Blocked || state == Error;
  return answered_ == Answered::Reporter && (calls || activity.shell_reported);
}

bool Pane::take_change(uint64_t revision) {
  // By that a client knows, after a restart, too, whether its user has seen this one.
  if (std::exchange(has_new_status_, false)) info_.attention_rev = revision;
  return std::exchange(changed_, false);
}

void Pane::fall_asleep() {
  end("the shell was killed");
  info_.dormant = true;
  info_.at_prompt = info_.host_remote = false;
  info_.program_status.reset();
  next_look_.reset();
  changed_ = true;
}

std::unique_ptr<Program> Pane::end(std::string reason) {
  info_.dormant = false;
  end_text_ = std::move(reason);
  input_.refuse_all(*end_text_);
  return std::move(program_);
}

}  // namespace brain
