// The clipboard's formats and what programs on X11 call them.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

/// 0 for what has no place on the clipboard.
UINT format_of_type(std::string_view type);
/// The names to offer a format under, the best one to ask for first.
std::vector<std::string> types_of_format(UINT format);

// Between the memory of a format and the bytes that other programs exchange.
std::string to_exchanged(UINT format, std::string_view memory);
std::string from_exchanged(UINT format, std::string_view type, std::string bytes);

}  // namespace platform
