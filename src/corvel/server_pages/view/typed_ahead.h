// Keys that were meant for a terminal which has just gone. Who types doesn't stop at once when a
// list takes its place, and must not choose from it: those are the keys until the first pause.
#pragma once
#include <chrono>
#include <optional>

#include "vantor/platform/dispatcher.h"

namespace corvel {

class TypedAhead {
 public:
  void begin(vantor::Instant now) { typed_at_ = now; }

  /// A key was pressed. Returns whether it is one of them.
  bool takes_key(vantor::Instant now) {
    static constexpr std::chrono::milliseconds longest_typing_pause{600};
    if (!typed_at_) return false;
    const bool goes_on = now - *typed_at_ < longest_typing_pause;
    typed_at_ = goes_on ? std::optional(now) : std::nullopt;
    return goes_on;
  }

 private:
  std::optional<vantor::Instant> typed_at_;
};

}  // namespace corvel
