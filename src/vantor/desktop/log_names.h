// The names under which the desktop's side logs.
#pragma once
#include <string_view>

namespace vantor {

inline constexpr std::string_view clipboard_log = "vantor::platform::windows::clipboard";
inline constexpr std::string_view platform_log = "vantor::platform::windows::platform";
inline constexpr std::string_view settings_log = "vantor::platform::windows::system_settings";

}  // namespace vantor
