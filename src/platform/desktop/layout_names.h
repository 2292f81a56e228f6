// How keyboard layouts are named: by eight hexadecimal digits, under which the
// registry has their name for people.
#pragma once
#include <string>
#include <string_view>

namespace platform {

/// The X server's word for the layout ("de"), from the rules that it publishes.
std::string layout_code(std::string_view rules, unsigned layout);

/// The digits for that word. Enters `name` ("German") into the registry.
std::string enter_layout(const std::string& code, const std::string& name);

}  // namespace platform
