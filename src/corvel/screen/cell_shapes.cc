/*
 * Draws characters that have to join from cell to cell, and underlines, as a coverage from 0 to
 * 255 for each pixel. draw_cell_shape looks up the character's range, and the function named there
 * draws into a Mask, by filling rectangles or by testing points against a formula. Straight lines
 * are placed through part() and lane(), so that shapes meet at the same pixels. The line's
 * thickness has to be at least 1, as dotted underlines divide by it.
 */
#include "corvel/screen/cell_shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace corvel {
namespace {

using Size = CellShapeSize;

/// The pixels from `first` up to but without `end`, along one side of the cell.
struct Span {
  int first = 0;
  int end = 0;
};

// Holds a byte for each pixel, row by row, all 0 at first. Drawing can only raise a pixel to a
// larger value, so shapes may overlap in any order without adding up.
class Mask {
 public:
  explicit Mask(const Size& size)
      : size(size), pixels_(static_cast<std::size_t>(size.width) * size.height) {}

  const Size size;

  // Cuts off what lies outside of the cell, so callers may pass spans that reach beyond it.
  void fill(Span x, Span y, uint8_t coverage = 255) {
    for (int row = std::max(y.first, 0); row < std::min(y.end, size.height); ++row) {
      for (int column = std::max(x.first, 0); column < std::min(x.end, size.width); ++column)
        cover(column, row, coverage);
    }
  }

  /// Fills what is_inside(x, y) says, with smooth edges.
  template <class F>
  void fill_where(F is_inside) {
    // 64 points are tested for each pixel, at the centers of an 8 by 8 grid. 32 hits give 32 * 255
    // / 64 = 127, and all of them 255.
    constexpr int steps = 8;
    for (int row = 0; row < size.height; ++row) {
      for (int column = 0; column < size.width; ++column) {
        int hits = 0;
        for (int i = 0; i < steps * steps; ++i) {
          float x = (static_cast<float>(i % steps) + 0.5f) / steps;
          float y = (static_cast<float>(i / steps) + 0.5f) / steps;
          hits += is_inside(static_cast<float>(column) + x, static_cast<float>(row) + y);
        }
        cover(column, row, static_cast<uint8_t>(hits * 255 / (steps * steps)));
      }
    }
  }

  std::vector<uint8_t> take() { return std::move(pixels_); }

 private:
  void cover(int column, int row, uint8_t coverage) {
    uint8_t& pixel = pixels_[static_cast<std::size_t>(row) * size.width + column];
    pixel = std::max(pixel, coverage);
  }

  std::vector<uint8_t> pixels_;
};

/// The part of a length from `first` to `end`, in `parts`.
Span part(int length, int first, int end, int parts) {
  // Rounded to the nearest pixel. Neighbouring parts share an edge, so nothing stays open between
  // them: 10 pixels in 8 parts have edges at 0, 1, 3, 4, 5, 6, 8, 9 and 10.
  auto edge = [&](int count) { return (length * count + parts / 2) / parts; };
  return {edge(first), edge(end)};
}
Span whole(int length) {
  return {0, length};
}
/// A line through the middle, moved aside.
Span lane(int length, int thickness, int moved = 0) {
  // Where it can't be centered, the odd pixel is left on the far side: 2 of 9 are 3 up to 5.
  int first = (length - thickness) / 2 + moved;
  return {first, first + thickness};
}
float middle(Span span) {
  return static_cast<float>(span.first + span.end) / 2;
}

// ---- Boxes ----

enum Stroke : uint8_t { None, Light, Heavy, Double };

/// U+2500 to U+257F: the strokes that lead left, right, up and down from the middle, a digit
/// each. 0 for dashes and curves.
constexpr std::array<uint16_t, 128> boxes = {
    0x1100, 0x2200, 0x0011, 0x0022, 0,      0,      0,      0,       // ─━│┃
    0,      0,      0,      0,      0x0101, 0x0201, 0x0102, 0x0202,  // ┌┍┎┏
    0x1001, 0x2001, 0x1002, 0x2002, 0x0110, 0x0210, 0x0120, 0x0220,  // ┐┑┒┓└┕┖┗
    0x1010, 0x2010, 0x1020, 0x2020, 0x0111, 0x0211, 0x0121, 0x0112,  // ┘┙┚┛├┝┞┟
    0x0122, 0x0221, 0x0212, 0x0222, 0x1011, 0x2011, 0x1021, 0x1012,  // ┠┡┢┣┤┥┦┧
    0x1022, 0x2021, 0x2012, 0x2022, 0x1101, 0x2101, 0x1201, 0x2201,  // ┨┩┪┫┬┭┮┯
    0x1102, 0x2102, 0x1202, 0x2202, 0x1110, 0x2110, 0x1210, 0x2210,  // ┰┱┲┳┴┵┶┷
    0x1120, 0x2120, 0x1220, 0x2220, 0x1111, 0x2111, 0x1211, 0x2211,  // ┸┹┺┻┼┽┾┿
    0x1121, 0x1112, 0x1122, 0x2121, 0x1221, 0x2112, 0x1212, 0x2221,  // ╀╁╂╃╄╅╆╇
    0x2212, 0x2122, 0x1222, 0x2222, 0,      0,      0,      0,       // ╈╉╊╋
    0x3300, 0x0033, 0x0301, 0x0103, 0x0303, 0x3001, 0x1003, 0x3003,  // ═║╒╓╔╕╖╗
    0x0310, 0x0130, 0x0330, 0x3010, 0x1030, 0x3030, 0x0311, 0x0133,  // ╘╙╚╛╜╝╞╟
    0x0333, 0x3011, 0x1033, 0x3033, 0x3301, 0x1103, 0x3303, 0x3310,  // ╠╡╢╣╤╥╦╧
    0x1130, 0x3330, 0x3311, 0x1133, 0x3333, 0,      0,      0,       // ╨╩╪╫╬
    0,      0,      0,      0,      0x1000, 0x0010, 0x0100, 0x0001,  // ╴╵╶╷
    0x2000, 0x0020, 0x0200, 0x0002, 0x1200, 0x0012, 0x2100, 0x0021,  // ╸╹╺╻╼╽╾╿
};

/// One of the four strokes, seen along its own way out of the cell.
struct Arm {
  Stroke stroke;
  Stroke opposite;
  // Those that lead to its sides: towards smaller coordinates, and towards larger ones.
  Stroke before;
  Stroke after;
  /// It leads to the right or down.
  bool leads_on;
};

/// Calls line(along, across) with the pixels of each line of an arm.
template <class F>
void trace_arm(const Arm& arm, int length, int breadth, int light, F line) {
  if (arm.stroke == None) return;
  const int heavy = 2 * light;
  // A double stroke consists of two light lines, so this is the thickness of one of them.
  auto thickness = [&](Stroke stroke) {
    return stroke == None ? 0 : stroke == Heavy ? heavy : light;
  };
  // 0 if nothing crosses; the two halves of a plain line then meet in the middle.
  const int crossing = std::max(thickness(arm.before), thickness(arm.after));

  // `begin` is where a line starts: 1 at the nearer line of a double one that crosses it, 0 in
  // the middle, -1 at the farther line.
  auto trace = [&](int begin, Span across) {
    // The arm also covers what crosses it, which fills the corner: if a line of 2 crosses 10
    // pixels at 4 up to 6, a right arm begins at 4 and a left one ends at 6.
    Span start = lane(length, crossing, arm.leads_on ? begin * light : -begin * light);
    line(arm.leads_on ? Span{start.first, length} : Span{0, start.end}, across);
  };
  if (arm.stroke != Double) {
    int doubles = (arm.before == Double) + (arm.after == Double);
    // A line that goes on opposite starts in the middle. One that ends between two double arms
    // stops at their nearer line, as in ╟; with only one double arm it runs on to the farther line
    // and closes the corner, as in ╓.
    int begin = arm.opposite != None || doubles == 0 ? 0 : doubles == 2 ? 1 : -1;
    trace(begin, lane(breadth, thickness(arm.stroke)));
    return;
  }
  // Each line of a double arm starts by what lies on its own side. In ╔ the upper line of the
  // right arm has nothing above it and reaches round to the farther line, at -1; the lower one
  // stops at the nearer line, at 1.
  auto begin_beside = [&](Stroke own_side, Stroke other_side) {
    if (own_side != None) return own_side == Double ? 1 : 0;
    return arm.opposite == None && other_side == Double ? -1 : 0;
  };
  // Moved by one thickness each, the two lines leave a gap of one thickness between them.
  trace(begin_beside(arm.before, arm.after), lane(breadth, light, -light));
  trace(begin_beside(arm.after, arm.before), lane(breadth, light, light));
}

void draw_box(Mask& mask, uint16_t strokes) {
  // Digit 0 is the last one written: 0x0103 has a light stroke to the right and a double one down.
  auto stroke = [&](int digit) { return static_cast<Stroke>(strokes >> 4 * digit & 0xF); };
  const Stroke left = stroke(3), right = stroke(2), up = stroke(1), down = stroke(0);
  const auto [width, height, light, underline] = mask.size;
  auto across = [&](Span x, Span y) { mask.fill(x, y); };
  // Upright arms are traced as if they lay flat, so along and across change places here.
  auto upright = [&](Span y, Span x) { mask.fill(x, y); };
  trace_arm({left, right, up, down, false}, width, height, light, across);
  trace_arm({right, left, up, down, true}, width, height, light, across);
  trace_arm({up, down, left, right, false}, height, width, light, upright);
  trace_arm({down, up, left, right, true}, height, width, light, upright);
}

void draw_dashes(Mask& mask, int count, bool is_upright, bool is_heavy) {
  const Size& size = mask.size;
  const int length = is_upright ? size.height : size.width;
  const Span across = lane(is_upright ? size.width : size.height, size.line * (is_heavy ? 2 : 1));
  for (int i = 0; i < count; ++i) {
    Span dash = part(length, i, i + 1, count);
    // The gap is cut from the end of each dash, so the pattern goes on in the next cell. 12 pixels
    // in 3 dashes make 3 drawn and 1 free, three times.
    dash.end -= std::max(1, (dash.end - dash.first) / 3);
    is_upright ? mask.fill(across, dash) : mask.fill(dash, across);
  }
}

/// A quarter of a circle that leads from a side of the cell to its top or bottom.
void draw_curve(Mask& mask, bool leads_right, bool leads_down) {
  const Size& size = mask.size;
  // The middle of the same lane that light straight lines use, so the curve meets them without a
  // step.
  const float x = middle(lane(size.width, size.line));
  const float y = middle(lane(size.height, size.line));
  const float half_line = static_cast<float>(size.line) / 2;
  const float radius = static_cast<float>(std::min(size.width, size.height)) / 2;
  mask.fill_where([&](float px, float py) {
    // As if it led right and down.
    float right = leads_right ? px - x : x - px;
    float down = leads_down ? py - y : y - py;
    if (right >= radius) return std::abs(down) <= half_line;
    if (down >= radius) return std::abs(right) <= half_line;
    // The arc's center lies one radius right and down from where the lanes cross; a point is on
    // the line if its distance from there is the radius, give or take half a thickness.
    return std::abs(std::hypot(radius - right, radius - down) - radius) <= half_line;
  });
}

/// From corner to corner.
void draw_diagonal(Mask& mask, bool rises) {
  const auto width = static_cast<float>(mask.size.width);
  const auto height = static_cast<float>(mask.size.height);
  // The difference tested below is the distance from the diagonal times the diagonal's length, so
  // the limit is multiplied by that length too.
  const float reach = static_cast<float>(mask.size.line) / 2 * std::hypot(width, height);
  mask.fill_where([&](float x, float y) {
    return std::abs((rises ? width - x : x) * height - y * width) <= reach;
  });
}

void draw_line_character(Mask& mask, unsigned index) {
  if (boxes[index]) return draw_box(mask, boxes[index]);
  // The dashes come in fours: light, heavy, light upright, heavy upright. The two lowest bits tell
  // them apart.
  const bool is_heavy = index & 1;
  const bool is_upright = index & 2;
  if (index < 0x08) return draw_dashes(mask, 3, is_upright, is_heavy);
  if (index < 0x0C) return draw_dashes(mask, 4, is_upright, is_heavy);
  if (index < 0x50) return draw_dashes(mask, 2, is_upright, is_heavy);
  switch (index) {
    case 0x6D: return draw_curve(mask, true, true);
    case 0x6E: return draw_curve(mask, false, true);
    case 0x6F: return draw_curve(mask, false, false);
    case 0x70: return draw_curve(mask, true, false);
  }
  // 0x71 rises, 0x72 falls, and 0x73 passes both tests and becomes a cross.
  if (index != 0x72) draw_diagonal(mask, true);
  if (index != 0x71) draw_diagonal(mask, false);
}

// ---- Blocks ----

/// Fills the fields of a grid whose bits are set, row by row.
void draw_fields(Mask& mask, unsigned bits, int columns, int rows) {
  for (int i = 0; i < columns * rows; ++i) {
    // Bit 0 is the upper left field; with two columns, bit 1 lies beside it and bit 2 below it.
    if (bits >> i & 1) {
      mask.fill(part(mask.size.width, i % columns, i % columns + 1, columns),
                part(mask.size.height, i / columns, i / columns + 1, rows));
    }
  }
}

void draw_block(Mask& mask, int index) {
  const auto [width, height, line, underline] = mask.size;
  const Span all_x = whole(width), all_y = whole(height);
  if (index == 0x00) return mask.fill(all_x, part(height, 0, 4, 8));
  // Grows from the bottom in eighths: 1 fills the lowest, 8 the whole cell.
  if (index <= 0x08) return mask.fill(all_x, part(height, 8 - index, 8, 8));
  if (index <= 0x0F) return mask.fill(part(width, 0, 0x10 - index, 8), all_y);
  if (index == 0x10) return mask.fill(part(width, 4, 8, 8), all_y);
  if (index <= 0x13) return mask.fill(all_x, all_y, static_cast<uint8_t>(64 * (index - 0x10)));
  if (index == 0x14) return mask.fill(all_x, part(height, 0, 1, 8));
  if (index == 0x15) return mask.fill(part(width, 7, 8, 8), all_y);
  constexpr uint8_t quadrants[] = {0b0100, 0b1000, 0b0001, 0b1101, 0b1001,
                                   0b0111, 0b1011, 0b0010, 0b0110, 0b1110};
  draw_fields(mask, quadrants[index - 0x16], 2, 2);
}

/// U+1FB00 to U+1FB8B without the wedges.
void draw_legacy_block(Mask& mask, int index) {
  const auto [width, height, line, underline] = mask.size;
  const Span all_x = whole(width), all_y = whole(height);
  if (index < 0x3C) {
    // Every pattern of two by three, but for those that are blocks already.
    int bits = index + 1;
    // Counting starts at 1 to leave out the empty pattern, and the full left and right columns are
    // skipped. The last index, 0x3B, gives 60, then 61 and 62, so the full cell isn't reached
    // either.
    if (bits >= 0b010101) ++bits;
    if (bits >= 0b101010) ++bits;
    return draw_fields(mask, bits, 2, 3);
  }
  // One eighth and the half are missing, as draw_block has them for the upper and the right side.
  constexpr int shares[] = {2, 3, 5, 6, 7};
  if (index < 0x76) return mask.fill(part(width, index - 0x6F, index - 0x6E, 8), all_y);
  if (index < 0x7C) return mask.fill(all_x, part(height, index - 0x75, index - 0x74, 8));
  // Relies on the ranges below: an index from 0x7C to 0x81 would reach before the start of
  // `shares`.
  if (index < 0x87) return mask.fill(all_x, part(height, 0, shares[index - 0x82], 8));
  mask.fill(part(width, 8 - shares[index - 0x87], 8, 8), all_y);
}

void draw_braille(Mask& mask, unsigned dots) {
  // The dots in the order of their bits, as places in a grid of two by four.
  constexpr uint8_t places[] = {0, 2, 4, 1, 3, 5, 6, 7};
  const Size& size = mask.size;
  // Five eighths of a field's smaller side: in 10 by 20 pixels a field is 5 by 5 and the dot 3.
  const int dot = std::max(1, std::min(size.width / 2, size.height / 4) * 5 / 8);
  for (int bit = 0; bit < 8; ++bit) {
    if (!(dots >> bit & 1)) continue;
    auto centered = [&](int length, int place, int count) {
      Span field = part(length, place, place + 1, count);
      int first = field.first + (field.end - field.first - dot) / 2;
      return Span{first, first + dot};
    };
    Span x = centered(size.width, places[bit] % 2, 2);
    Span y = centered(size.height, places[bit] / 2, 4);
    if (dot < 4) {
      mask.fill(x, y);
    } else {
      mask.fill_where([&](float px, float py) {
        return std::hypot(px - middle(x), py - middle(y)) <= static_cast<float>(dot) / 2;
      });
    }
  }
}

// ---- Wedges of status lines ----

/// U+E0B0 to U+E0BF: filled ones are even, outlines odd.
void draw_wedge(Mask& mask, int index) {
  const auto width = static_cast<float>(mask.size.width);
  const auto height = static_cast<float>(mask.size.height);
  const auto line = static_cast<float>(mask.size.line);
  const bool is_filled = index % 2 == 0;
  if (index >= 8) {
    // The corner that is filled: lower left, lower right, upper left, upper right.
    const int corner = (index - 8) / 2;
    const bool is_right = corner % 2, is_upper = corner / 2;
    // The outline is just the slanted edge, which rises if the corner is lower right or upper
    // left.
    if (!is_filled) return draw_diagonal(mask, is_right != is_upper);
    return mask.fill_where([&](float x, float y) {
      float from_side = (is_right ? width - x : x) / width;
      float from_edge = (is_upper ? y : height - y) / height;
      return from_side + from_edge <= 1;
    });
  }
  const bool points_right = index % 4 < 2;
  const bool is_round = index >= 4;
  // Inside of a shape that is smaller than the cell by `margin`?
  auto is_inside = [&](float x, float y, float margin) {
    float out = (points_right ? x : width - x) / (width - margin);
    float aside = std::abs(y - height / 2) / (height / 2 - margin);
    return is_round ? out * out + aside * aside <= 1 : out + aside <= 1;
  };
  // The margin is taken along the axes, but the thickness counts across the slanted edge. In 10 by
  // 20 pixels that edge lies at 45 degrees, so a line of 2 needs a margin of 2.83.
  const float thickness = is_round ? line : line * std::hypot(1.0f, 2 * width / height);
  mask.fill_where([&](float x, float y) {
    return is_inside(x, y, 0) && (is_filled || !is_inside(x, y, thickness));
  });
}

// ---- Underlines ----

void draw_curly(Mask& mask) {
  const auto line = static_cast<float>(mask.size.line);
  const auto width = static_cast<float>(mask.size.width);
  const float room = static_cast<float>(mask.size.height - mask.size.underline);
  // Twice the rise and the line should fit into the room. With 4 pixels and a line of 1 that would
  // allow 1.5, which the upper limit cuts to 1.25.
  const float rise = std::clamp((room - line) / 2, 0.5f, 1.25f * line);
  const float center = static_cast<float>(mask.size.underline) + rise + line / 2;
  // One whole wave for each cell, so that the next one goes on at the same height and slope.
  const float turn = 2 * std::numbers::pi_v<float> / width;
  mask.fill_where([&](float x, float y) {
    float slope = rise * turn * std::cos(x * turn);
    // The distance is measured straight up, so the limit grows with the slope to keep the line
    // evenly thick.
    return std::abs(y - center + rise * std::sin(x * turn)) <= line / 2 * std::hypot(1.0f, slope);
  });
}

void draw_pattern(Mask& mask, int count) {
  const Span y{mask.size.underline, mask.size.underline + mask.size.line};
  for (int i = 0; i < count; ++i) {
    Span dash = part(mask.size.width, 2 * i, 2 * i + 1, 2 * count);
    mask.fill(dash, y);
  }
}

// ---- All of them ----

struct Range {
  char32_t first;
  char32_t last;
  void (*draw)(Mask& mask, int index);
  /// What `index` counts from.
  char32_t base = first;
};
// The first entry has to keep the smallest character, since has_cell_shape compares with it before
// searching. The limits also keep each index inside its table: 0x257F is the last of the 128
// boxes.
constexpr Range ranges[] = {
    {0x2500, 0x257F, [](Mask& mask, int index) { draw_line_character(mask, index); }},
    {0x2580, 0x259F, draw_block},
    {0x2800, 0x28FF, [](Mask& mask, int index) { draw_braille(mask, index); }},
    {0xE0B0, 0xE0BF, draw_wedge},
    {0x1FB00, 0x1FB3B, draw_legacy_block},
    {0x1FB70, 0x1FB7B, draw_legacy_block, 0x1FB00},
    {0x1FB82, 0x1FB8B, draw_legacy_block, 0x1FB00},
    {curly_underline, curly_underline, [](Mask& mask, int) { draw_curly(mask); }},
    {dotted_underline, dotted_underline,
     [](Mask& mask, int) {
       // Each dot and each gap is about as wide as the line is thick: 10 pixels and a line of 1
       // make 5 dots. A cell too narrow for a pair still gets one.
       draw_pattern(mask, std::max(1, mask.size.width / (2 * mask.size.line)));
     }},
    {dashed_underline, dashed_underline, [](Mask& mask, int) { draw_pattern(mask, 1); }},
};

const Range* find_range(char32_t character) {
  auto range = std::ranges::find_if(ranges, [&](const Range& range) {
    return character >= range.first && character <= range.last;
  });
  return range == std::end(ranges) ? nullptr : &*range;
}

}  // namespace

bool has_cell_shape(char32_t character) {
  return character >= ranges[0].first && find_range(character);
}

std::vector<uint8_t> draw_cell_shape(char32_t character, const Size& size) {
  const Range* range = find_range(character);
  // A character without a shape gives an empty result; otherwise there are width times height
  // bytes.
  if (!range) return {};
  Mask mask(size);
  range->draw(mask, static_cast<int>(character - range->base));
  return mask.take();
}

}  // namespace corvel
