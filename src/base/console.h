// Where a program tells whoever started it what it lives with.
#pragma once
#include <string_view>

namespace base {

/// Writes to standard error, which may be a terminal that was closed long ago, or stopped with
/// Ctrl+S. The text is lost there, where fmt::print() would throw or wait.
void write_to_console(std::string_view text);

}  // namespace base
