// What this program can learn about itself and its surroundings.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace platform {

/// Where the system keeps its own programs, ssh among them.
inline constexpr std::string_view system_programs = "/usr/bin";

/// The running program's file. After an update that is the new one.
base::Result<std::string> program_path();
/// The user's language and country, as in "de-AT".
std::string user_locale();
/// Whether standard input (0), output (1) or error (2) is a terminal.
bool is_terminal(int stream);

/// Steps a second of the clock in which times of frames are told.
inline constexpr int64_t performance_frequency = 1'000'000'000;

}  // namespace platform
