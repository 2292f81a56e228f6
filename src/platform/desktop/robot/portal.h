// What programs ask the desktop for: file dialogs, with a person who answers at once, and whether
// windows are to be dark.
//
//   MessageBus bus;
//   Portal portal(bus.address());
//   portal.uris = {"file:///home/me/photo.png"};
//
// A program asks them when its DBUS_SESSION_BUS_ADDRESS is that of the bus.
#pragma once
#include <atomic>
#include <cstdint>
#include <string>
#include <thread>
#include <vector>

#include "platform/desktop/robot/robot.h"
#include "platform/os/temporary.h"

namespace platform::robot {

/// The message bus of a session. It starts none of the services that are installed.
class MessageBus {
 public:
  MessageBus();
  std::string address() const { return "unix:path=" + folder_.path() + "/bus"; }

 private:
  const TemporaryFolder folder_;
  const Running daemon_;
};

class Portal {
 public:
  explicit Portal(const std::string& address);

  // The next answer: 0 with files, 1 for "Cancel", 2 for a window that was closed.
  std::atomic<uint32_t> code = 0;
  std::vector<std::string> uris;
  /// "OpenFile directory multiple", with the options that were set.
  std::string asked;

  /// 1 for dark, 2 for light, 0 for either. Programs are told of a change.
  std::atomic<uint32_t> color_scheme = 0;
  /// From now on it answers nobody.
  std::atomic<bool> hangs = false;

 private:
  std::jthread thread_;
};

}  // namespace platform::robot
