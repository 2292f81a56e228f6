// A message bus (D-Bus) for a thread that does nothing but listen to it.
#pragma once
#include <gio/gio.h>

#include <functional>
#include <memory>
#include <stop_token>

namespace platform {

/// Lives as long as the thread listens. The calls that it makes fail when the thread is to stop.
using BusListener = std::shared_ptr<void>;
using MakeBusListener = std::function<BusListener(GDBusConnection* bus)>;

/// Calls what the listener has opened, on this thread, until it is to stop or the bus is gone.
/// Returns at once where there is none.
void listen_to_bus(GBusType type, const std::stop_token& stop, const MakeBusListener& make);

}  // namespace platform
