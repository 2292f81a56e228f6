// What comes of a request.
#pragma once
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <variant>

#include "corvel/owner/new_pairing.h"
#include "corvel/server_pages/manage_page.h"
#include "headless/records/source_kind.h"

namespace corvel {

/// Terminals of this server are to be opened.
struct PairedRoute {
  headless::SourceKind source;
  /// This client isn't paired with the server yet, and is to be paired first.
  std::optional<NewPairing> pairing = {};
};
/// A profile is gone, and so is its row.
struct Forgotten {};
struct Failed {
  /// What the user reads.
  std::string text;
};
using AdminOutcome = std::variant<PairedRoute, Forgotten, Failed, ManagePage>;

/// Carries a request out, on any thread. It returns soon once the result is no longer wanted.
using AdminJobs = std::function<AdminOutcome(const AdminRequest& request, std::stop_token stop)>;
/// Pairs this client with a server, in the same way. The error is a text for the user.
using PairingJob = std::function<base::Result<>(const NewPairing& pairing, std::stop_token stop)>;

}  // namespace corvel
