// What the client runs on servers: programs for Python, each with the shell's words that start it.
// They are put together from the files in server/ when Corvel is built.
#pragma once
#include <string_view>

namespace corvel {

/// Hands a request of the owner to the gateway that runs there, and brings its answer.
std::string_view owner_relay();

/// Looks at an account and at what is installed there.
std::string_view admin_program();

/// Looks at a managed service and changes it.
std::string_view transaction_program();

/// Looks at an installation before each start of its service. It is sent along with the first
/// release, without the shell's words.
std::string_view recovery_program();

}  // namespace corvel
