// What the client runs on servers: programs for Python, each with the shell's words that start it.
// They are put together from the files in server/ when Corvel is built.
#pragma once
#include <string_view>

namespace corvel {

/// Hands a request of the owner to the gateway that runs there, and brings its answer.
std::string_view owner_relay();

/// Looks at an account and at what is installed there; installs a first release, or delivers a
/// newer one.
std::string_view admin_program();

/// Looks at a managed service, and changes it only if it still is as the client has seen it.
std::string_view transaction_program();

/// Lets the services of the account that logs in go on without a login.
std::string_view persistence_program();

/// Makes a new account for a service, as root.
std::string_view bootstrap_program();

/// Not a command but a file: an installation keeps it, and runs it before each start of its
/// gateway. The admin program accepts exactly this text.
std::string_view recovery_program();

}  // namespace corvel
