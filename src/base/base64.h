// Base64 with the standard alphabet.
#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace base {

enum class Base64Padding { Required, Optional };

/// The text has its padding and no line breaks.
std::string encode_base64(std::string_view bytes);
/// The bytes, or none where the text isn't exactly what an encoder would have
/// written: no white space, no stray bits in the last character.
std::optional<std::string> decode_base64(std::string_view text,
                                         Base64Padding padding = Base64Padding::Required);

}  // namespace base
