// A headless server with something on each page of its settings, for tests and pictures.
#pragma once
#include "corvel/owner/owner_session.h"

namespace corvel {

OpenedOwner sample_server();

}  // namespace corvel
