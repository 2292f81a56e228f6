// Percent-encoding: a byte that has no place of its own in a URL is written as "%" and two
// hexadecimal digits. Which bytes those are depends on the part of the URL.
#pragma once
#include <string>
#include <string_view>

namespace base {

/// What must be encoded, from few characters to many. Control characters and everything
/// outside ASCII always are; a "%" never is, except by Component.
enum class PercentSet { Control, Fragment, Query, SpecialQuery, Path, UserInfo, Component };

std::string percent_encode(std::string_view text, PercentSet set);

/// The bytes, which need not be UTF-8. A "%" without two digits stays as it is.
std::string percent_decode(std::string_view text);

}  // namespace base
