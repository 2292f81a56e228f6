// What a person sees as one character: a letter with its marks, a flag, an emoji of several parts.
// The caret steps over it in one go.
#pragma once
#include <cstddef>
#include <string_view>
#include <vector>

namespace base {

/// The end of the character that begins at `offset`; the text's end at the end. Offsets count
/// bytes of valid UTF-8 and lie between two code points.
size_t next_grapheme(std::string_view text, size_t offset);
/// The start of the character that ends at `offset`; 0 at the start.
size_t previous_grapheme(std::string_view text, size_t offset);
/// Where each character begins, and the text's end.
std::vector<size_t> grapheme_edges(std::string_view text);

}  // namespace base
