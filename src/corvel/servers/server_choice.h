// Where somebody wants terminals.
#pragma once
#include <variant>

#include "headless/records/invitation.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// A known server, or one that the user was invited to.
using ServerChoice = std::variant<headless::SourceKind, headless::PairingInvitation>;

}  // namespace corvel
