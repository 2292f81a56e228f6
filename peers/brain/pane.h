// One program with its terminal, and everybody who watches it.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/channel.h"  // base::Instant
#include "headless/session/pane_info.h"
#include "peers/brain/input_queue.h"
#include "peers/brain/output_log.h"
#include "peers/brain/program.h"
#include "peers/brain/screen.h"

namespace brain {

class Pane {
 public:
  static constexpr size_t longest_read = 64 << 10;

  Pane(std::unique_ptr<Program> program, platform::TerminalSize size, headless::PaneInfo info);

  /// What the session state tells of the pane.
  const headless::PaneInfo& info() const { return info_; }
  const Screen& screen() const { return screen_; }
  const OutputLog& output() const { return output_; }
  /// Why its program is no more; none while it runs.
  const std::optional<std::string>& end_text() const { return end_text_; }
  /// Nothing is left of it. A pane whose program was killed sleeps instead: it is listed until
  /// somebody closes it.
  bool is_over() const { return end_text_ && !info_.dormant; }

  // ---- For the clients that watch it ----

  void attach(Attachment* attachment) { attachments_.push_back(attachment); }
  void detach(Attachment* attachment);
  void type(Input input, uint64_t typist, base::Instant now);
  /// Returns false for a size that no terminal has.
  bool resize(platform::TerminalSize size, CellSize cell);

  // ---- For the loop ----

  /// What to wait for, as poll() takes it; -1 for what nobody wants now.
  struct Wanted {
    short events = 0;
    int output = -1;    // for POLLIN
    int terminal = -1;  // for POLLOUT
    int end = -1;
    /// Look again then, whatever happens.
    std::optional<base::Instant> time;
    /// What was typed is answered before that, if it is answered at once.
    base::Instant echo_until;
  };
  Wanted wanted(base::Instant now) const;
  void serve(short terminal_events, bool has_ended, base::Instant now);

  /// Ends the pane for a reason and gives away its program, which may still run; null where it
  /// sleeps.
  std::unique_ptr<Program> end(std::string reason);

  /// Has `info` changed since the last call? `revision` is the session's that tells of it.
  bool take_change(uint64_t revision);

 private:
  bool read_output(base::Instant now);
  void write_input(base::Instant now);
  void look_around();
  /// Is the state over that was reported last?
  bool is_over(const Program::Activity& activity) const;
  void fall_asleep();

  std::unique_ptr<Program> program_;
  headless::PaneInfo info_;
  Screen screen_;
  OutputLog output_;
  InputQueue input_;
  std::vector<Attachment*> attachments_;
  std::optional<std::string> end_text_;
  base::Instant quiet_until_;  // nobody has the terminal's other end open
  base::Instant echo_until_;
  /// Since a program reported its state. The shell has the answer where that program has left.
  enum class Answered : uint8_t { Nobody, Shell, Reporter } answered_ = Answered::Nobody;
  bool changed_ = false;
  bool has_new_status_ = false;
  std::optional<base::Instant> next_look_;
};

}  // namespace brain
