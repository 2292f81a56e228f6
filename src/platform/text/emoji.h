#pragma once

namespace platform::text {

/// Shown in colour unless the text asks for something else.
bool is_emoji(char32_t character);

}  // namespace platform::text
