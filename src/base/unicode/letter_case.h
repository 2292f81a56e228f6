// Upper and lower case as Unicode has them: "ß" becomes "SS", and Cyrillic is folded, too.
#pragma once
#include <string>
#include <string_view>

namespace base {

std::string to_upper(std::string_view text);
std::string to_lower(std::string_view text);

}  // namespace base
