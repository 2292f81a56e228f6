#include "platform/desktop/session.h"

namespace platform {

constinit UserSession the_session;
std::atomic<UserSession*> UserSession::in_force = &the_session;

}  // namespace platform
