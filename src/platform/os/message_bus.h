#pragma once

namespace platform {

/// Has the user's session a message bus (D-Bus)? Where there is none, libraries would start one.
bool has_message_bus();

}  // namespace platform
