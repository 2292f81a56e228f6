// Keys that were meant for what was in front before. Who types doesn't stop at once when something
// else takes its place, and must neither choose there nor end a line that lacks its beginning:
// those are the keys until the first pause.
//
//   ahead.begin(now);                       // something else is in front
//   if (ahead.takes_key(now)) return;       // not meant for it
#pragma once
#include <chrono>

#include "vantor/platform/dispatcher.h"

namespace corvel {

class TypedAhead {
 public:
  static constexpr std::chrono::milliseconds longest_typing_pause{600};

  void begin(vantor::Instant now) {
    is_in_line_ = is_in_line_ && now - quiet_since_ < longest_typing_pause;
    is_ahead_ = true;
    quiet_since_ = now;
  }
  /// The user has turned to it by themselves.
  void end() { is_ahead_ = is_in_line_ = false; }
  /// There is something new to read: the pause before it doesn't count.
  void restart_pause(vantor::Instant now) { quiet_since_ = now; }

  /// A key was pressed. Returns whether it is one of them. Enter is also one after the pause, if it
  /// ends what was typed before: whoever looks at the keyboard presses it then.
  bool takes_key(vantor::Instant now, bool is_enter = false) {
    follows_pause_ = now - quiet_since_ >= longest_typing_pause;
    quiet_since_ = now;
    is_ahead_ = is_ahead_ && (!follows_pause_ || (is_enter && is_in_line_));
    is_in_line_ = !is_enter;
    return is_ahead_;
  }

  /// Would a key be one of them now?
  bool goes_on(vantor::Instant now) const {
    return is_ahead_ && now - quiet_since_ < longest_typing_pause;
  }

  // Of the last key.
  bool is_ahead() const { return is_ahead_; }
  bool follows_pause() const { return follows_pause_; }

 private:
  vantor::Instant quiet_since_;
  bool is_ahead_ = false;
  bool follows_pause_ = true;
  /// The last key was not Enter.
  bool is_in_line_ = false;
};

}  // namespace corvel
