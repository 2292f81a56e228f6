// Where the clients of one instance find their brain. Whoever has the place is the only
// brain of that name, and it is free again as soon as the process is gone.
#pragma once
#include <string>
#include <string_view>

#include "platform/os/clock.h"
#include "platform/os/disk.h"
#include "platform/os/local_brain.h"
#include "platform/os/socket.h"

namespace brain {

class MeetingPlace {
 public:
  /// Replaces what a killed brain left behind. Fails while another one lives: with "exists" where
  /// clients reach it.
  static base::Result<MeetingPlace> take(std::string_view instance,
                                         const platform::Clock& clock = platform::system_clock());

  const platform::Listener& listener() const { return listener_; }
  const std::string& socket() const { return place_.socket; }

  /// Makes the way here anew where somebody has deleted it. Fails while another brain has the
  /// place.
  base::Result<> renew();
  /// No new client finds the way from now on.
  void close();

 private:
  explicit MeetingPlace(std::string_view instance);

  base::Result<> listen();
  /// Is the socket there still ours?
  bool leads_here() const;
  bool has_lock(const platform::File& file) const;

  std::string instance_;
  platform::BrainPlace place_;
  platform::File lock_;
  platform::Listener listener_;
  platform::FileIdentity own_socket_;
};

}  // namespace brain
