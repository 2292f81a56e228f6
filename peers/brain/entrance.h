// Lets clients in, on a thread of its own: the way to the brain lies on a disk, which may take long
// to answer, and the terminals of those who are here go on meanwhile.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "base/channel.h"
#include "base/thread.h"
#include "peers/brain/meeting_place.h"
#include "platform/os/wait.h"

namespace brain {

class Entrance {
 public:
  /// `arrived` is called on the entrance's thread whenever somebody has come.
  static base::Result<Entrance> open(MeetingPlace place, std::function<void()> arrived);
  Entrance(Entrance&&) = default;
  ~Entrance() {
    if (closing_) closing_->set();
  }

  const std::string& socket() const { return socket_; }
  /// The next one who has come, if there is one.
  std::optional<platform::Socket> take_caller();
  /// No new client finds the way from now on. Waits for the disk a moment, but not for ever.
  void close();

 private:
  Entrance(std::string socket, platform::Wake closing)
      : socket_(std::move(socket)),
        closing_(std::make_unique<platform::Wake>(std::move(closing))) {}

  std::string socket_;
  std::unique_ptr<platform::Wake> closing_;
  base::Receiver<platform::Socket> callers_;
  base::Thread thread_;
};

}  // namespace brain
