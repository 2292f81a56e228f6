// Where somebody wants terminals.
#pragma once
#include <variant>

#include "headless/records/invitation.h"
#include "headless/records/pool.h"

namespace corvel {

/// A known server with its address, or one that the user was invited to.
using ServerChoice = std::variant<headless::PoolEntry, headless::PairingInvitation>;

}  // namespace corvel
