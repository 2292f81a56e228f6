// Keeps small secrets on the disk so that only this user can read them: sealed
// with a random key from a file that is private to the user.
//
//   std::string sealed = TRY(protect(key, "server list"));
//   std::string key = TRY(unprotect(sealed, "server list"));
#pragma once
#include <string>
#include <string_view>

#include "base/result.h"

namespace platform {

/// `entropy` binds the result to its use: unprotect() needs the same text.
base::Result<std::string> protect(std::string_view secret, std::string_view entropy);
/// Fails for another user, other entropy or bytes that were changed.
base::Result<std::string> unprotect(std::string_view sealed, std::string_view entropy);

/// Overwrites the text, with whatever its buffer still holds beyond it, and empties it.
void wipe(std::string& secret);

/// Where this user's own key and the sealed credentials lie.
std::string secrets_folder();

}  // namespace platform
