/*
 * Finds or builds a delimiter of a wanted height, centred on the axis of its level. Single
 * characters are tried from small to large, and where none is high enough, a column is piled up
 * from end parts, a middle part and a repeated one. Either way the result is a box measured from
 * the base line, ready to be appended to a row.
 */
#include "math/delimiters.h"

#include <cmath>
#include <iterator>

#include "math/layout.h"

namespace math {
namespace {

/// What a delimiter is put together from that is higher than any that a font has. U+0000 where
/// there is no such part.
struct TallParts {
  char32_t character;
  char32_t top;
  char32_t middle;
  char32_t bottom;
  /// Stands between the others as often as needed.
  char32_t repeated;
  Font font = Font::Size4;
};
// `Font::Size1` also tells the functions below that a character is a line, which is piled up
// without trying the fonts of larger sizes. Where a bracket has no hook at one end, the repeated
// part stands in for that end.
constexpr TallParts tall_parts[] = {
    {U'(', U'⎛', 0, U'⎝', U'⎜'},
    {U')', U'⎞', 0, U'⎠', U'⎟'},
    {U'[', U'⎡', 0, U'⎣', U'⎢'},
    {U']', U'⎤', 0, U'⎦', U'⎥'},
    {U'⌈', U'⎡', 0, U'⎢', U'⎢'},
    {U'⌉', U'⎤', 0, U'⎥', U'⎥'},
    {U'⌊', U'⎢', 0, U'⎣', U'⎢'},
    {U'⌋', U'⎥', 0, U'⎦', U'⎥'},
    {U'{', U'⎧', U'⎨', U'⎩', U'⎪'},
    {U'}', U'⎫', U'⎬', U'⎭', U'⎪'},
    {U'√', 0xE001, 0, U'⎷', 0xE000},
    {U'∣', U'∣', 0, U'∣', U'∣', Font::Size1},
    {U'∥', U'∥', 0, U'∥', U'∥', Font::Size1},
};

const TallParts* parts_of(char32_t character) {
  for (const TallParts& parts : tall_parts) {
    if (parts.character == character) return &parts;
  }
  return nullptr;
}

Box character_box(Fonts& fonts, Font font, char32_t character, float size) {
  const CharSize measured = fonts.measure(font, character);
  return {.width = measured.width * size,
          .height = measured.height * size,
          .depth = measured.depth * size,
          .pieces = {{.shape = Glyph{font, character, size}}}};
}

/// Delimiters are drawn around the axis of the level that they are made for.
Box around_axis(Box box, Level made_for, float axis) {
  box.raise(axis - math_constants(made_for).axis);
  return box;
}

/// Puts the parts below each other.
Box pile_up(Fonts& fonts, const TallParts& parts, float height, float axis) {
  auto height_of = [&](char32_t part) {
    if (part == 0) return 0.0f;
    const CharSize size = fonts.measure(parts.font, part);
    return size.height + size.depth;
  };
  const float ends = height_of(parts.top) + height_of(parts.middle) + height_of(parts.bottom);
  const float step = height_of(parts.repeated);
  // Above the middle part and below it.
  const float places = parts.middle ? 2 : 1;
  // Whole steps, rounded up, and as many above a middle part as below it. With height 5, ends 3
  // and step 0.6, a brace gets ceil(2 / 1.2) = 2 steps on each side, so the total is 3 + 2 * 1.2 =
  // 5.4.
  const float room = step * std::max(0.0f, std::ceil((height - ends) / (step * places)));
  const float total = ends + room * places;

  Box box{.height = axis + total / 2, .depth = total / 2 - axis};
  auto add = [&](char32_t part, float bottom) {
    if (part == 0) return;
    Box piece = character_box(fonts, parts.font, part, 1);
    box.width = std::max(box.width, piece.width);
    const float base_line = bottom + piece.depth;
    box.add(std::move(piece), 0, base_line);
  };
  // They reach a little into what is above and below them, so that there are no seams.
  auto fill = [&](float bottom) {
    constexpr float overlap = 0.1f;
    if (room == 0) return;
    // Two copies at least, because the spacing is divided by count - 1. With room 1.2 and step 0.6
    // there are ceil(1.2 / 0.5) = 3 copies, 0.35 apart, which reach from 0.05 below the gap to
    // 0.05 above it.
    const int count = std::max(2, static_cast<int>(std::ceil(room / (step - overlap))));
    const float spacing = (room + overlap - step) / static_cast<float>(count - 1);
    for (int i = 0; i < count; ++i)
      add(parts.repeated, bottom - overlap / 2 + static_cast<float>(i) * spacing);
  };
  float bottom = -box.depth;
  add(parts.bottom, bottom);
  fill(bottom += height_of(parts.bottom));
  add(parts.middle, bottom += room);
  if (parts.middle) fill(bottom += height_of(parts.middle));
  add(parts.top, box.height - height_of(parts.top));
  return box;
}

}  // namespace

// `size` must be from 1 to 4, since it is the index into both arrays. The level moves the
// delimiter to its axis but doesn't scale it.
Box sized_delimiter(Fonts& fonts, char32_t character, int size, Level level) {
  constexpr float heights[] = {1.2f, 1.8f, 2.4f, 3};
  const float axis = math_constants(level).axis;
  // Lines have no sizes of their own.
  const TallParts* parts = parts_of(character);
  if (parts && parts->font == Font::Size1) return pile_up(fonts, *parts, heights[size - 1], axis);
  constexpr Font sizes[] = {Font::Size1, Font::Size2, Font::Size3, Font::Size4};
  return around_axis(character_box(fonts, sizes[size - 1], character, 1), Level::Text, axis);
}

Box tall_delimiter(Fonts& fonts, char32_t character, float height, Level level) {
  if (character == 0) return {.width = 0.12f * size_of(level)};
  const float axis = math_constants(level).axis;
  auto is_enough = [&](const Box& box) { return box.height + box.depth > height; };
  for (Level small : {Level::ScriptScript, Level::Script, Level::Text}) {
    // Starts at the level's own size: a script tries 0.7 and then 1, a text only 1.
    if (size_of(small) < size_of(level)) continue;
    Box box = character_box(fonts, Font::Main, character, size_of(small));
    if (is_enough(box)) return around_axis(std::move(box), small, axis);
  }
  const TallParts* parts = parts_of(character);
  if (parts && parts->font == Font::Size1) return pile_up(fonts, *parts, height, axis);
  for (int size = 1; size <= 4; ++size) {
    Box box = sized_delimiter(fonts, character, size, level);
    // Without parts the largest size is returned even if it is too low, so `parts` isn't null once
    // the loop is left.
    if (is_enough(box) || (size == 4 && !parts)) return box;
  }
  return pile_up(fonts, *parts, height, axis);
}

}  // namespace math
