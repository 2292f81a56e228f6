// Lets a foreground task wait for a channel that other threads fill:
//
//   while (auto event = co_await next(events)) handle(*event);
#pragma once
#include <optional>
#include <utility>

#include "base/channel.h"
#include "vantor/platform/future.h"

namespace vantor {

template <class T>
class NextValue final : public Wait {
 public:
  explicit NextValue(const base::Receiver<T>& receiver) : receiver_(receiver) {}

  bool poll() override {
    if (!received_) {
      auto received = receiver_.try_recv();
      if (!received && received.error() == base::ChannelStatus::TimedOut) return false;
      received_ = std::move(received);
    }
    return true;
  }
  void listen(Waker waker) override { receiver_.set_waker(std::move(waker)); }

  std::optional<T> await_resume() {
    if (!*received_) return std::nullopt;
    return std::move(**received_);
  }

 private:
  const base::Receiver<T>& receiver_;
  std::optional<typename base::Receiver<T>::Received> received_;
};

/// The next value; none once the channel is closed and empty.
template <class T>
NextValue<T> next(const base::Receiver<T>& receiver) {
  return NextValue<T>(receiver);
}

}  // namespace vantor
