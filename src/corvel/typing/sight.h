// What the user has before their eyes, and whether they can have read it.
//
// Whoever types doesn't look up at once when something new comes in view: a notice, a message, a
// list. They can have read it once it was there for 0.6 s in which they pressed no key. With every
// key from then on they know of it.
//
//   sight.see(Sight::At::Terminal, now);       // in each frame
//   sight.press(key.pressed_at, key.is_held);
//   if (sight.has_read()) ...                  // whoever pressed it can know
#pragma once
#include <algorithm>
#include <chrono>
#include <cstdint>
#include <utility>

#include "vantor/platform/dispatcher.h"

namespace corvel {

class Sight {
 public:
  static constexpr std::chrono::milliseconds reading_time{600};

  enum class At : uint8_t {
    Nothing,  // another window is active, or what is new isn't drawn yet
    Terminal,
    Front,  // what lies in front of it
  };
  /// What wasn't in view before has to be read.
  void see(At what, vantor::Instant now) {
    if (std::exchange(at_, what) != what) mark_unread(now);
  }
  /// The next frame shows something new, which has to be read.
  void expect_new() {
    at_ = At::Nothing;
    is_read_ = false;
  }
  /// What is in view has to be read once more, from now on.
  void mark_unread(vantor::Instant now) {
    is_read_ = false;
    quiet_since_ = now;
  }
  /// A part of what is in view has changed, such as a row of a list. What was read stays read, but
  /// whoever paused before that hasn't seen the change.
  void restart_pause(vantor::Instant now) { quiet_since_ = now; }

  /// A key that repeats while it is held proves no pause.
  void press(vantor::Instant when, bool is_held) {
    follows_pause_ = !is_held && at_ != At::Nothing && when - quiet_since_ >= reading_time;
    is_read_ |= follows_pause_;
    quiet_since_ = std::max(quiet_since_, when);
  }
  /// Could whoever pressed the last key have looked up right before it?
  bool follows_pause() const { return follows_pause_; }
  /// Could whoever pressed the last key know what is in view?
  bool has_read() const { return is_read_; }
  bool has_read_terminal() const { return at_ == At::Terminal && is_read_; }
  /// The same for somebody who clicks now, or goes to another window, and presses no key before.
  bool can_have_read(vantor::Instant now) const {
    return is_read_ || (at_ != At::Nothing && now - quiet_since_ >= reading_time);
  }

 private:
  At at_ = At::Nothing;
  bool is_read_ = false;
  bool follows_pause_ = false;
  /// When the last key was pressed, or what is in view has come or changed, whichever was later.
  vantor::Instant quiet_since_;
};

}  // namespace corvel
