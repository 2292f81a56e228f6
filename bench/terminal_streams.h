// Terminal output made for measuring and testing: five kinds, from a log file to
// a full-screen program. The same kind, size and seed always give the same bytes.
#pragma once
#include <array>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace bench {

enum class TerminalStream : uint8_t {
  /// Lines of words.
  Plain,
  /// A colour change for every word.
  Colour,
  /// True colour, text and background, for every cell.
  Truecolour,
  /// Cyrillic, CJK, combining marks and emoji.
  Unicode,
  /// Cursor motion, erasing, inserting, deleting and scroll regions on 80 by 24 cells.
  Fullscreen,
};

inline constexpr std::array<std::string_view, 5> terminal_stream_names = {
    "plain", "colour", "truecolour", "unicode", "fullscreen"};

/// At least `size` bytes, ending where no sequence is under way.
std::string make_terminal_stream(TerminalStream kind, size_t size, uint32_t seed = 1);

}  // namespace bench
