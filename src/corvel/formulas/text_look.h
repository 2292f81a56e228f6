// How a text looked in its cells, kept beside it: so that what stands between formulas is drawn as
// on any other screen, wherever it moves.
#pragma once
#include <cstddef>
#include <span>
#include <string_view>

#include "headless/terminal/screen_content.h"

namespace corvel {

/// How a part of a text looks: its bytes up to `end`, from where the part before it ends.
struct TextLook {
  size_t end = 0;
  /// A blank cell that looks like those of the text.
  headless::ScreenCell cell;
  friend bool operator==(const TextLook&, const TextLook&) = default;
};

/// The cell without its character.
headless::ScreenCell look_of(const headless::ScreenCell& cell);

/// How many cells a text takes.
int width_of(std::string_view text);

/// The cells that show the bytes of the text from `start` to `end`. `looks` are those of all of it.
headless::ScreenRow cells_of(std::string_view text, size_t start, size_t end,
                             std::span<const TextLook> looks);

}  // namespace corvel
