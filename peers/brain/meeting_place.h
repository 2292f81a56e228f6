// Where the clients of one instance find their brain. Whoever has the place is the only
// brain of that name, and it is free again as soon as the process is gone.
#pragma once
#include <string>
#include <string_view>

#include "platform/os/clock.h"
#include "platform/os/disk.h"
#include "platform/os/socket.h"

namespace brain {

class MeetingPlace {
 public:
  /// Replaces what a killed brain left behind. Fails while another one lives: with "exists" where
  /// clients reach it.
  static base::Result<MeetingPlace> take(std::string_view instance,
                                         const platform::Clock& clock = platform::system_clock());

  const platform::Listener& listener() const { return listener_; }
  const std::string& socket() const { return socket_; }
  /// No new client finds the way from now on.
  void close();

 private:
  MeetingPlace(platform::File lock, platform::Listener listener, std::string socket)
      : lock_(std::move(lock)), listener_(std::move(listener)), socket_(std::move(socket)) {}

  platform::File lock_;
  platform::Listener listener_;
  std::string socket_;
};

}  // namespace brain
