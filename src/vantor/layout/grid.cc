// Grid: items in the cells of rows and columns.
#include <algorithm>
#include <limits>
#include <tuple>

#include "vantor/layout/absolute.h"
#include "vantor/layout/alignment.h"
#include "vantor/layout/engine.h"
#include "vantor/layout/grid_tracks.h"
#include "vantor/layout/sizes.h"

namespace vantor::layout {
namespace {

/// One run over one container: first the columns, then the rows, whose items
/// know their widths by then.
class GridLayout {
 public:
  // Items and tracks are taken from scratch memory right here, so the caller must have a scope
  // open before it builds this object and until it is done with it.
  GridLayout(Engine& engine, Node& node, const Given& given)
      : engine_(engine),
        node_(node),
        style_(node.style),
        given_(given),
        rim_(rim_of(style_, given.room_width)),
        room_{inside(given.width, rim_.across()), inside(given.whole_height, rim_.down())},
        height_(inside(given.height, rim_.down())) {
    items_ = take_items<GridItem>(engine, node);
    const GridShape shape = place_items(style_, items_, engine.scratch);
    columns_ = GridTracks(shape.columns, known_or(in_pixels(style_.column_gap, room_.width), 0),
                          style_.justify_content, engine.scratch);
    rows_ = GridTracks(shape.rows, known_or(in_pixels(style_.row_gap, room_.height), 0),
                       style_.align_content, engine.scratch);
  }

  /// Answers how wide the columns are together.
  float size_columns(Available room) {
    // The demands are only needed by fit(), so their memory is given back on return.
    Scratch::Scope scope(engine_.scratch);
    const std::span<TrackDemand> demands = engine_.scratch.take<TrackDemand>(items_.size());
    // If all columns share a settled room, the items' contents have no say, and the costly
    // measuring is skipped.
    const bool items_count = room.kind == Available::Kind::MaxContent || !columns_.all_share();
    for (size_t i = 0; i < items_.size(); ++i) {
      demands[i].tracks = items_[i].columns;
      if (!items_count) continue;
      demands[i].least = least_outer_width(*items_[i].node);
      demands[i].most = outer_width(engine_, *items_[i].node, Available::max_content());
    }
    columns_.fit(demands, room);
    return columns_.length();
  }

  Outcome run() {
    // Each step needs the one before: items take their widths from the columns, their heights from
    // these widths, the shifts for the text from the heights, and the rows from heights and
    // shifts.
    size_columns(Available::exactly(room_.width));
    columns_.spread(room_.width);
    for (GridItem& item : items_) size_item(item);
    line_up_text();
    size_rows();
    // The height is taken before the rows are spread over the container, so it tells what the rows
    // themselves need.
    const Outcome outcome = {.height = rows_.length() + rim_.down()};
    if (!known(height_)) height_ = rows_.length();
    rows_.spread(height_);
    for (GridItem& item : items_) put(item);
    find_text_child();
    if (node_.has_absolute_child) place_absolute_children(known_or(given_.height, outcome.height));
    return outcome;
  }

 private:
  /// What an item asks of its columns at the least: its own width, or else its
  /// limit or its content.
  float least_outer_width(Node& child) {
    const ResolvedBox box = resolve(child.style, {});
    if (!known(box.width) && !keeps_content(child.style, child.style.min_width)) {
      // Limiting a width of 0 gives the smallest one that the item's limits allow, without
      // measuring its content.
      return box.limit_width(0) + box.margin_across();
    }
    return outer_width(engine_, child, Available::min_content());
  }

  /// The item's width in its columns, and the height that its content asks for.
  void size_item(GridItem& item) {
    Node& child = *item.node;
    // The rows have no heights yet, so what refers to the height of the area stays open until
    // put() resolves the box again.
    const Room area = {columns_.length(item.columns), unknown};
    item.box = resolve(child.style, area);
    const ResolvedBox& box = item.box;
    // With fixed margins and no ratio the item is sized like a block. Automatic margins or a ratio
    // let it take a width of its own within the columns.
    if (known(box.margin.left) && known(box.margin.right) && !known(box.ratio)) {
      item.width = block_width(engine_, child, box, area);
    } else {
      const Available room = Available::exactly(area.width - box.margin_across());
      item.width = free_width(engine_, child, box, room);
    }
    // This height is what the item asks of its rows. put() may settle on another one.
    const Height height = find_height(engine_, child, box, item.width, area);
    item.height = height.value;
    item.whole_height = height.whole;
  }

  /// Items of a row that line up their text stand as low as the lowest of it.
  void line_up_text() {
    Scratch::Scope scope(engine_.scratch);
    const std::span<float> lowest = engine_.scratch.take<float>(rows_.count());
    // The lowest number lets text that stands above the row's edge, through a negative margin,
    // count too.
    std::ranges::fill(lowest, std::numeric_limits<float>::lowest());
    for (GridItem& item : items_) {
      item.text_at = text_at(item);
      float& row = lowest[item.rows.first];
      // An unknown position fails the comparison and so leaves the row as it is.
      if (item.text_at > row) row = item.text_at;
    }
    for (GridItem& item : items_) {
      // With texts at 12 and 20 the first item moves down by 8 and the second by 0. Items that
      // don't line up have no known position and get 0.
      item.text_shift = known_or(lowest[item.rows.first] - item.text_at, 0);
    }
  }

  float text_at(const GridItem& item) {
    Node& child = *item.node;
    const Edges& margin = item.box.margin;
    const bool lines_up = alignment(node_, child) == AlignItems::Baseline;
    if (!lines_up || !known(margin.top) || !known(margin.bottom)) return unknown;
    // baseline() needs the child's `given`. This one is provisional, and put() replaces it.
    child.given = {item.width, item.height, columns_.length(item.columns), item.whole_height};
    const float found = baseline(engine_, child);
    // Without text its lower edge counts, but not while that is a part of the row.
    if (!known(found) && takes_part_of_height(child.style)) return unknown;
    return margin.top + known_or(found, item.height);
  }

  void size_rows() {
    // If percentages have a height to refer to, one fitting to the container's height is enough.
    if (known(room_.height)) return fit_rows(Available::exactly(height_));
    fit_rows(Available::max_content());
    if (!known(height_)) return;
    // A limit decided the height. Rows don't get smaller than their items for it.
    if (rows_.length() < height_ || rows_.any_share()) fit_rows(Available::exactly(height_));
  }

  void fit_rows(Available room) {
    Scratch::Scope scope(engine_.scratch);
    const std::span<TrackDemand> demands = engine_.scratch.take<TrackDemand>(items_.size());
    for (size_t i = 0; i < items_.size(); ++i) {
      const GridItem& item = items_[i];
      const Style& style = item.node->style;
      // The shift counts as a margin, so that the row has room for an item that was moved down to
      // line up its text.
      const float margins = item.box.margin_down() + item.text_shift;
      demands[i] = {item.rows, item.height + margins, item.height + margins};
      // An item that needn't keep its content lets its rows shrink to the least height that its
      // own limits allow, though it still asks for its full height at the most.
      if (!known(item.box.height) && !keeps_content(style, style.min_height)) {
        demands[i].least = item.box.limit_height(0) + margins;
      }
    }
    rows_.fit(demands, room);
  }

  void put(GridItem& item) {
    Node& child = *item.node;
    const Room area = {columns_.length(item.columns), rows_.length(item.rows)};
    // Now that the rows have their heights, the box is resolved again, so that lengths which refer
    // to the area's height count.
    const ResolvedBox box = resolve(child.style, area);
    const AlignItems align = alignment(node_, child);
    const bool has_margins = known(box.margin.top) && known(box.margin.bottom);

    // With an aspect ratio only those stretch that are told to.
    const bool stretches = has_margins && align == AlignItems::Stretch &&
                           child.style.height.kind == Length::Kind::Auto &&
                           (!known(box.ratio) || child.style.align_self || style_.align_items);
    Height height;
    if (stretches) {
      // In a row of 100 with margins of 10 above and below, the item becomes 80 high, and its
      // children take percentages of that.
      height.value = height.whole = box.limit_height(area.height - box.margin_down());
    } else {
      height = find_height(engine_, child, box, item.width, area);
    }

    const float free = area.height - height.value - box.margin_down();
    float y = known_or(box.margin.top, 0);
    if (has_margins) {
      // The free room may be negative here: a centred item that is too high then sticks out
      // equally above and below.
      y += align == AlignItems::Baseline ? item.text_shift : free * part_before(align, false);
    } else if (!known(box.margin.top) && free > 0) {
      y += known(box.margin.bottom) ? free : free / 2;
    }
    child.box = {rim_.left + columns_.start(item.columns) + block_x(box, item.width, area),
                 rim_.top + rows_.start(item.rows) + y, item.width, height.value};
    child.given = {item.width, height.value, area.width, height.whole};
    shift_by_inset(child, area);
  }

  /// The first item of the first row, or one that lines up by its text there.
  void find_text_child() {
    // Smaller comes first: the earliest row, in it the items that line up by their text, as false
    // sorts before true, and then the leftmost column.
    const auto place = [](const GridItem& item) {
      return std::tuple(item.rows.first, !known(item.text_at), item.columns.first);
    };
    const auto first = std::ranges::min_element(items_, {}, place);
    node_.text_child = first == items_.end() ? Node::none : engine_.index(*first->node);
  }

  void place_absolute_children(float height) {
    const Box whole = absolute_area(node_, given_.width, height);
    for (Node& child : Children(engine_, node_)) {
      if (!is_absolute(child)) continue;
      const GridLocation& lines = child.style.grid_location;
      // Each child starts from the whole area, which the lines it names then narrow. This needs
      // the final tracks, so it comes after both have been spread.
      Box area = whole;
      columns_.narrow(area.x, area.width, lines.column_start, lines.column_end, rim_.left);
      rows_.narrow(area.y, area.height, lines.row_start, lines.row_end, rim_.top);
      place_absolute(engine_, node_, child,
                     {.area = area,
                      .whole = whole,
                      .flow = area,
                      .free_before_y = part_before(alignment(node_, child), false)});
    }
  }

  Engine& engine_;
  Node& node_;
  const Style& style_;
  const Given given_;
  const Edges rim_;
  const Room room_;
  float height_;  // of the content; unknown until the rows decide it
  std::span<GridItem> items_;
  GridTracks columns_, rows_;
};

}  // namespace

Outcome lay_out_grid(Engine& engine, Node& node, const Given& given) {
  // The scope must open before the layout is built, whose constructor already takes its items from
  // the scratch memory.
  Scratch::Scope scope(engine.scratch);
  return GridLayout(engine, node, given).run();
}

float grid_content_width(Engine& engine, Node& node, Available room) {
  Scratch::Scope scope(engine.scratch);
  // Only the columns are sized. The width is what is being asked for, so a column gap in percent
  // counts as 0.
  return GridLayout(engine, node, {.width = unknown}).size_columns(room);
}

}  // namespace vantor::layout
