#pragma once
#include <string_view>
#include <vector>

namespace corvel {

/// What stands between white space. Only that of ASCII counts.
std::vector<std::string_view> split_words(std::string_view text);

}  // namespace corvel
