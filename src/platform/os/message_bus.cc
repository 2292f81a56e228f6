/*
 * Judges by the environment and by whether "bus" exists in the runtime folder, without connecting
 * to anything.
 */
#include "platform/os/message_bus.h"

#include "platform/os/disk.h"
#include "platform/os/environment.h"

namespace platform {

bool has_message_bus() {
  if (environment_variable("DBUS_SESSION_BUS_ADDRESS")) return true;
  auto runtime = environment_variable("XDG_RUNTIME_DIR");
  return runtime && disk().info(join_path(*runtime, "bus"));
}

}  // namespace platform
