// What the user has before their eyes, and whether they can have read it. Who types doesn't look up
// at once when something comes by itself: a notice, a message, a list. They can have read it once
// it was in view for a moment in which no key was pressed. From then on every key counts.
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
    Nothing,  // another window is active
    Terminal,
    Front,  // what lies in front of it
  };
  void see(At what, vantor::Instant now) {
    if (std::exchange(at_, what) != what) begin_anew(now);
  }
  /// There is something new, which the next frame shows.
  void renew() { at_ = At::Nothing; }
  /// What is in view has to be read once more.
  void begin_anew(vantor::Instant now) {
    is_read_ = false;
    quiet_since_ = now;
  }
  /// A part of it is another one. A pause before that doesn't count.
  void change(vantor::Instant now) { quiet_since_ = now; }

  /// A key that repeats says nothing of the one who holds it.
  void press(vantor::Instant when, bool is_held) {
    follows_pause_ = !is_held && at_ != At::Nothing && when - quiet_since_ >= reading_time;
    is_read_ |= follows_pause_;
    quiet_since_ = std::max(quiet_since_, when);
  }
  /// Could somebody who leaves now, without a key, know what is in view?
  bool can_have_read(vantor::Instant now) const {
    return at_ != At::Nothing && (is_read_ || now - quiet_since_ >= reading_time);
  }
  /// Was there a pause before the last key? One before what is in view now doesn't count.
  bool follows_pause() const { return follows_pause_; }
  /// Could whoever pressed the last key know what is in view?
  bool has_read() const { return at_ != At::Nothing && is_read_; }
  bool has_read_terminal() const { return at_ == At::Terminal && is_read_; }

 private:
  At at_ = At::Nothing;
  bool is_read_ = false;
  bool follows_pause_ = true;
  /// The last key, if that came later than what is in view.
  vantor::Instant quiet_since_;
};

}  // namespace corvel
