/*
 * Finds the orientation that a camera noted in a JPEG file and rearranges decoded pixels to match
 * it. The search walks the segments up to the pixels, takes the first one with EXIF notes and
 * looks through its first list of entries. Whatever is cut short or makes no sense ends in 1,
 * which leaves the picture unchanged.
 */
#include "platform/image/upright.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <utility>

namespace platform {

/// The notes begin with a mark for the order of the bytes in their numbers.
static uint8_t orientation_in(std::string_view notes) {
  const bool has_high_first = notes.starts_with("MM");
  // Reads a number in the file's byte order: 01 12 after "MM" and 12 01 otherwise are both 0x112.
  // Outside the notes it gives 0, so a list that lies there has no entries.
  auto number = [&](size_t at, size_t size) -> size_t {
    if (at > notes.size() || notes.size() - at < size) return 0;
    size_t value = 0;
    for (size_t i = 0; i < size; ++i)
      value = value << 8 | static_cast<uint8_t>(notes[at + (has_high_first ? i : size - 1 - i)]);
    return value;
  };
  const size_t list = number(4, 4), count = number(list, 2);
  for (size_t i = 0; i < count; ++i) {
    constexpr size_t orientation = 0x112, entry_size = 12;
    const size_t entry = list + 2 + i * entry_size;
    if (number(entry, 2) != orientation) continue;
    // An entry has two bytes of tag, two of type and four of count before its value. This value is
    // a two-byte number at the start of its field, whichever the byte order.
    const size_t value = number(entry + 8, 2);
    return value >= 1 && value <= 8 ? static_cast<uint8_t>(value) : 1;
  }
  return 1;
}

uint8_t held_orientation(std::span<const uint8_t> jpeg) {
  using namespace std::string_view_literals;
  constexpr std::string_view name = "Exif\0\0"sv;
  constexpr char pixels = '\xDA', notes = '\xE1';
  std::string_view rest(reinterpret_cast<const char*>(jpeg.data()), jpeg.size());
  rest.remove_prefix(std::min<size_t>(rest.size(), 2));
  // Segments until the pixels begin: a mark of two bytes, then the length of the rest.
  while (rest.size() >= 4 && rest[0] == '\xFF' && rest[1] != pixels) {
    const size_t length =
        size_t{256} * static_cast<uint8_t>(rest[2]) + static_cast<uint8_t>(rest[3]);
    // The length counts its own two bytes but not the mark: 00 10 makes a segment of 18 bytes.
    // Taking at least 2 keeps the segment at four bytes or more, so the walk moves on even when
    // the length is 0.
    const std::string_view segment = rest.substr(0, 2 + std::max<size_t>(length, 2));
    if (rest[1] == notes && segment.substr(4).starts_with(name))
      return orientation_in(segment.substr(4 + name.size()));
    rest.remove_prefix(segment.size());
  }
  return 1;
}

Pixels make_upright(Pixels pixels, uint8_t orientation) {
  if (orientation <= 1) return pixels;
  const bool lies = orientation >= 5;
  const bool has_right_first =
      orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
  const bool has_foot_first =
      orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
  Pixels seen{pixels.width, pixels.height, std::vector<uint8_t>(pixels.rgba.size())};
  if (lies) std::swap(seen.width, seen.height);
  uint8_t* to = seen.rgba.data();
  for (uint32_t y = 0; y < seen.height; ++y) {
    for (uint32_t x = 0; x < seen.width; ++x, to += 4) {
      // Goes from each place in the result back to its source. With orientation 6 and 3 x 2
      // pixels, the result is 2 x 3, and its top left comes from column 0, row 1: the bottom left
      // of what was stored.
      uint32_t column = lies ? y : x, row = lies ? x : y;
      if (has_right_first) column = pixels.width - 1 - column;
      if (has_foot_first) row = pixels.height - 1 - row;
      std::memcpy(to, &pixels.rgba[(size_t{row} * pixels.width + column) * 4], 4);
    }
  }
  return seen;
}

}  // namespace platform
