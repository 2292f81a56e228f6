// Pasted text as a terminal's program gets it.
#pragma once
#include <string>
#include <string_view>

namespace corvel {

/// With `bracketed` the program is told where the paste begins and ends, and leaves its lines
/// alone; without it each line break is the Enter key. Control characters but tabs and line
/// breaks are left out: a copied text must not be able to end the paste and run commands.
std::string paste_bytes(std::string_view text, bool bracketed);

}  // namespace corvel
