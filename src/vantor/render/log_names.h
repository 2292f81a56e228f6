// The names under which the renderer logs.
#pragma once
#include <string_view>

namespace vantor {

inline constexpr std::string_view devices_log = "vantor::platform::windows::directx_devices";
inline constexpr std::string_view renderer_log = "vantor::platform::windows::directx_renderer";
inline constexpr std::string_view window_log = "vantor::platform::windows::window::renderer";

}  // namespace vantor
