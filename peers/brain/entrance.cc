#include "peers/brain/entrance.h"

#include <chrono>

#include "base/log.h"

namespace brain {

using base::Result;
using platform::Waited;

/// How often to look whether somebody has deleted the socket.
static constexpr std::chrono::seconds between_looks{2};

static void let_in(MeetingPlace& place, const base::Sender<platform::Socket>& callers,
                   const platform::Wake& closing) {
  bool is_reachable = true;
  while (true) {
    const auto pause_end = base::Instant::clock::now() + between_looks;
    auto waited = platform::wait_for(place.listener().descriptor(), platform::Want::Read, pause_end,
                                     &closing);
    if (waited == Waited::Woken) return;
    if (waited == Waited::Ready) {
      if (auto caller = place.listener().accept_if_there_is_room(closing))
        callers.send(*std::move(caller));
      continue;
    }
    auto renewed = place.renew();
    if (!renewed && is_reachable)
      base::log(base::LogLevel::Warn, "brain", "new clients don't get here: {}",
                renewed.error().text);
    is_reachable = renewed.has_value();
  }
}

Result<Entrance> Entrance::open(MeetingPlace place, std::function<void()> arrived) {
  Entrance entrance(place.socket(), TRY(platform::Wake::create()));
  auto [callers, came] = base::channel<platform::Socket>(base::unbounded);
  came.set_waker(std::move(arrived));
  entrance.callers_ = std::move(came);
  entrance.thread_ = TRY(
      base::Thread::start("brain-entrance", [place = std::move(place), callers = std::move(callers),
                                             &closing = *entrance.closing_] mutable {
        let_in(place, callers, closing);
        place.close();
      }));
  return entrance;
}

void Entrance::close() {
  closing_->set();
  const auto give_up = base::Instant::clock::now() + std::chrono::seconds(1);
  while (callers_.recv_until(give_up)) continue;  // until the thread has ended
}

std::optional<platform::Socket> Entrance::take_caller() {
  auto caller = callers_.try_recv();
  if (!caller) return {};
  return *std::move(caller);
}

}  // namespace brain
