/*
 * Lays out the grid of a terminal window and translates between cells and points. cell_metrics
 * measures an "M" and gathers what the window offers, and fit_cells turns that into a CellMetrics
 * by plain arithmetic. The other functions read that value alone, so a place is right only for the
 * metrics it was worked out with.
 */
#include "corvel/screen/cell_metrics.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "vantor/window/window.h"

namespace corvel {
namespace {

constexpr uint32_t max_u32 = std::numeric_limits<uint32_t>::max();
constexpr uint32_t max_u16 = std::numeric_limits<uint16_t>::max();
constexpr float smallest_inset = 12;
constexpr float rim_around_cells = 6;
constexpr float rim_below_title_bar = 2;

/// The nearest whole number; 0 for one below it and for none.
uint32_t whole(double value) {
  double rounded = std::round(value);
  // Written as a negation so that NaN, for which the comparison fails, gives 0 too.
  if (!(rounded > 0)) return 0;
  // Larger values are caught before the cast, which is undefined for them.
  return rounded >= max_u32 ? max_u32 : static_cast<uint32_t>(rounded);
}

uint32_t sum(uint32_t a, uint32_t b) {
  return a > max_u32 - b ? max_u32 : a + b;
}
uint32_t difference(uint32_t a, uint32_t b) {
  return a > b ? a - b : 0;
}

float positive_or(float value, float otherwise) {
  return std::isfinite(value) && value > 0 ? value : otherwise;
}

uint32_t inset(float wanted, float scale) {
  float larger = std::isfinite(wanted) && wanted > smallest_inset ? wanted : smallest_inset;
  return whole(larger * scale);
}

/// The last of `count` edges that isn't behind `value`.
template <class Edge>
int last_edge(int count, float value, Edge edge) {
  // The answer stays among the `count` edges from `first` on. Edges have to ascend, and a value
  // before the first one still gives 0. With 5 edges and the answer 3, `first` goes 0, 2, 3 while
  // `count` goes 5, 3, 2, 1.
  int first = 0;
  while (count > 1) {
    int half = count / 2;
    if (!vantor::total_less(value, edge(first + half))) first += half;
    count -= half;
  }
  return first;
}

}  // namespace

// Each row is rounded on its own, so errors don't add up: a pitch of 26.25 puts rows at 0, 26, 53
// and 79 below the origin.
uint32_t CellMetrics::row_top(int row) const {
  return sum(origin_y, whole(row * row_pitch));
}

CellMetrics fit_cells(const WindowSpace& space, float font_size, float top_inset,
                      float bottom_inset, TerminalFace face, const vantor::LineLayout& probe) {
  const float scale = positive_or(space.scale, 1);
  CellMetrics metrics{.face = face,
                      .font_size = positive_or(font_size, default_font_size),
                      .scale = scale,
                      .advance = probe.width};
  auto run = std::ranges::find_if(probe.runs, [](const auto& run) { return !run.glyphs.empty(); });
  if (run != probe.runs.end()) metrics.font_id = run->font_id;

  metrics.width = whole(space.viewport.width * scale);
  metrics.height = whole(space.viewport.height * scale);
  metrics.base_inset = whole(smallest_inset * scale);
  metrics.top_inset = inset(top_inset, scale);
  metrics.bottom_inset = inset(bottom_inset, scale);

  const uint32_t rim = whole(rim_around_cells * scale);
  const uint32_t side = sum(metrics.base_inset, rim);
  // 940 pixels at scale 1 leave 904 between sides of 18, enough for 129 cells of 7.
  const uint32_t room_x = difference(metrics.width, sum(side, side));
  const uint32_t room_y =
      difference(metrics.height, sum(sum(metrics.bottom_inset, rim), sum(rim, metrics.top_inset)));

  // At least 1, as it is divided by below.
  metrics.cell_width = std::max(1u, whole(probe.width * scale));
  const float usual = std::max(std::round(1.42f * metrics.font_size), 14.0f);
  const float natural = probe.ascent + probe.descent;
  const bool is_tall = std::isfinite(natural) && natural > usual;
  const double pitch = static_cast<double>(is_tall ? natural : usual) * scale;
  // A tall font gets whole pixels, 21.3 * 1.5 = 31.95 becoming 32, while the usual height keeps
  // its fraction, as in 21 * 1.25 = 26.25.
  metrics.row_pitch = std::max(is_tall ? std::ceil(pitch) : pitch, 1.0);

  uint32_t cols = std::min(room_x / metrics.cell_width, max_u16);
  auto rows = static_cast<uint32_t>(std::min<double>(room_y / metrics.row_pitch, max_u16));
  // is_empty() looks at the rows alone, so a grid without columns must lose its rows as well.
  if (cols == 0 || rows == 0) cols = rows = 0;
  metrics.cols = static_cast<uint16_t>(cols);
  metrics.rows = static_cast<uint16_t>(rows);

  // What is left over lies around the grid in equal parts.
  metrics.origin_x = sum(side, (room_x - cols * metrics.cell_width) / 2);
  // An odd pixel stays below the grid, as the half is rounded down.
  metrics.origin_y =
      sum(sum(rim, metrics.top_inset), difference(room_y, whole(rows * metrics.row_pitch)) / 2);
  // The rows are already counted, so this moves the grid without making it smaller.
  if (space.has_rim) metrics.origin_y = sum(metrics.origin_y, whole(rim_below_title_bar * scale));
  return metrics;
}

CellMetrics cell_metrics(vantor::Window& window, float font_size, float top_inset,
                         float bottom_inset, TerminalFace face) {
  // Done before the font is made and the face stored, so that both agree.
  if (face.face != Face::FiraCode) face.ligatures = false;
  // fit_cells checks the size again, but the probe must be measured with the same one.
  font_size = positive_or(font_size, default_font_size);
  vantor::TextRun run{.len = 1, .font = terminal_font(face)};
  auto probe = window.text_system.layout_line("M", font_size, {&run, 1});

  // If the user has chosen high contrast, the system draws the title bar.
  const vantor::CaptionState* caption = window.caption_state.get();
  WindowSpace space{.viewport = window.viewport_size(),
                    .scale = window.scale_factor(),
                    .has_rim = caption && !caption->high_contrast.on && !window.is_fullscreen()};
  return fit_cells(space, font_size, top_inset, bottom_inset, face, *probe);
}

vantor::Bounds cell_bounds(const CellMetrics& metrics, ScreenCellPlace cell) {
  auto [row, column] = cell;
  if (row < 0 || column < 0 || row >= metrics.rows || column >= metrics.cols) return {};
  // The far corner is the near one of the next cell, so neighbours share an edge even where rows
  // differ by a pixel.
  auto corner = [&](int row, int column) {
    return vantor::Point{static_cast<float>(metrics.column_left(column)) / metrics.scale,
                         static_cast<float>(metrics.row_top(row)) / metrics.scale};
  };
  return vantor::Bounds::from_corners(corner(row, column), corner(row + 1, column + 1));
}

std::optional<ScreenCellPlace> pixel_to_cell(const CellMetrics& metrics, vantor::Point point) {
  auto top = [&](int row) { return static_cast<float>(metrics.row_top(row)) / metrics.scale; };
  auto left = [&](int column) {
    return static_cast<float>(metrics.column_left(column)) / metrics.scale;
  };
  auto is_between = [](float value, float first, float end) {
    return !vantor::total_less(value, first) && vantor::total_less(value, end);
  };
  // The far edges don't belong to the grid. An empty grid has equal edges and contains nothing, so
  // last_edge gets at least one edge below.
  if (!is_between(point.x, left(0), left(metrics.cols)) ||
      !is_between(point.y, top(0), top(metrics.rows)))
    return std::nullopt;
  return ScreenCellPlace{last_edge(metrics.rows, point.y, top),
                         last_edge(metrics.cols, point.x, left)};
}

std::optional<vantor::Bounds> terminal_grid_area(const CellMetrics& metrics,
                                                 const vantor::Bounds& bounds) {
  auto logical = [&](uint32_t pixels) { return static_cast<float>(pixels) / metrics.scale; };
  auto area =
      vantor::Bounds::from_corners({logical(metrics.base_inset), logical(metrics.top_inset)},
                                   {logical(difference(metrics.width, metrics.base_inset)),
                                    logical(difference(metrics.height, metrics.bottom_inset))});
  area = area.intersect(bounds);
  if (area.is_empty()) return std::nullopt;
  return area;
}

}  // namespace corvel
