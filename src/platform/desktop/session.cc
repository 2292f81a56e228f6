#include "platform/desktop/session.h"

#include "platform/desktop/desktop_session.h"

namespace platform {

// Never deleted: its thread may still run while the program ends.
std::atomic<UserSession*> UserSession::in_force = new DesktopSession;

}  // namespace platform
