// How the window tells the threads of a dictation that the speaker has finished, or that nobody
// wants the phrase any more. Any thread may use it.
#pragma once
#include <atomic>
#include <expected>
#include <memory>
#include <string_view>
#include <utility>

namespace corvel {

/// An error is a text for the user. It lasts as long as the program.
template <class T = void>
using SpeechResult = std::expected<T, std::string_view>;

/// Both flags are set once, and stay so.
class TurnControl {
 public:
  void finish() { is_finishing_ = true; }
  bool is_finishing() const { return is_finishing_; }

  /// True for the first who does it.
  bool cancel() { return !is_cancelled_.exchange(true); }
  bool is_cancelled() const { return is_cancelled_; }

 private:
  std::atomic<bool> is_finishing_ = false;
  std::atomic<bool> is_cancelled_ = false;
};

/// Cancels the turn when it goes.
class TurnHandle {
 public:
  explicit TurnHandle(std::shared_ptr<TurnControl> control) : control_(std::move(control)) {}
  TurnHandle(TurnHandle&&) noexcept = default;
  TurnHandle& operator=(TurnHandle&& other) noexcept {
    std::swap(control_, other.control_);
    return *this;
  }
  ~TurnHandle() {
    if (control_) control_->cancel();
  }

  /// Nothing more is said: the recording stops, and the phrase is awaited.
  void finish() const { control_->finish(); }

 private:
  std::shared_ptr<TurnControl> control_;
};

}  // namespace corvel
