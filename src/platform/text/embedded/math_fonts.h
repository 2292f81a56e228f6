// Font files for formulas. They are no fonts for text, so a text system never gets them.
#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace platform::text {

/// One of the 20 KaTeX fonts, by the name of its file: "KaTeX_Main-Regular.ttf".
std::optional<std::span<const uint8_t>> katex_font_file(std::string_view name);

}  // namespace platform::text
