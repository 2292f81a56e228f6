// Flexbox: items on lines that grow and shrink to fill the room.
#include <algorithm>
#include <cmath>
#include <limits>

#include "vantor/layout/absolute.h"
#include "vantor/layout/alignment.h"
#include "vantor/layout/engine.h"
#include "vantor/layout/flex_line.h"
#include "vantor/layout/sizes.h"

namespace vantor::layout {
namespace {

/// One run over one container.
class FlexLayout {
 public:
  // Members are set in the order they are declared, so style_ must stand before row_ and rim_
  // before room_. room_ takes whole_height, which percentages refer to, while the lines have to
  // fill given.height. One of the two may be known without the other.
  FlexLayout(Engine& engine, Node& node, const Given& given)
      : engine_(engine),
        node_(node),
        style_(node.style),
        row_(!is_column(style_.flex_direction)),
        main_reversed_(is_reversed(style_.flex_direction)),
        cross_reversed_(style_.flex_wrap == FlexWrap::WrapReverse),
        one_line_(style_.flex_wrap == FlexWrap::NoWrap),
        given_(given),
        rim_(rim_of(style_, given.room_width)),
        room_{inside(given.width, rim_.across()), inside(given.whole_height, rim_.down())} {
    const float height = inside(given.height, rim_.down());
    // A gap that can't be turned into pixels yet, such as a percentage of an undecided height,
    // counts as 0.
    const float row_gap = known_or(in_pixels(style_.row_gap, room_.height), 0);
    const float column_gap = known_or(in_pixels(style_.column_gap, room_.width), 0);
    main_room_ = row_ ? room_.width : height;
    cross_room_ = row_ ? height : room_.width;
    main_gap_ = row_ ? column_gap : row_gap;
    cross_gap_ = row_ ? row_gap : column_gap;
  }

  Outcome run() {
    // items_ and lines_ are spans of scratch memory, so they may only be used while this scope is
    // open.
    Scratch::Scope scope(engine_.scratch);
    collect_items();
    break_lines();
    // A column whose height is still open becomes as long as its longest line. The items of
    // shorter lines can then grow to that length, and fill() needs a known room to do so.
    if (!known(main_room_)) main_room_ = longest_line();
    // Lengths come before cross sizes, because the height of an item in a row follows from its
    // final width. The line comes last, as it is measured by its items.
    for (FlexLine& line : lines_) {
      fill(line);
      for (FlexItem& item : line.items) find_cross(item);
      find_cross(line);
    }
    // The height is taken before place_across() stretches the lines, so it tells what the content
    // needs and not what the container was given.
    const Outcome outcome = {.height = (row_ ? lines_cross() : longest_line()) + rim_.down()};
    if (!known(cross_room_)) cross_room_ = lines_cross();
    for (const FlexLine& line : lines_) place_along(line);
    place_across();
    for (FlexItem& item : items_) put(item);
    find_text_child();
    // Both heights include padding and border, so either can stand for the whole container.
    if (node_.has_absolute_child) place_absolute_children(known_or(given_.height, outcome.height));
    return outcome;
  }

  /// The width that the lines of a column take side by side.
  float columns_width() {
    Scratch::Scope scope(engine_.scratch);
    collect_items();
    break_lines();
    // Growing and shrinking are left out: the widths were found in collect_items(), from the
    // items' own sizes or their widest content, as cross_room_ is unknown here.
    for (FlexLine& line : lines_) find_cross(line);
    return lines_cross();
  }

 private:
  void collect_items() {
    items_ = take_items<FlexItem>(engine_, node_);
    for (FlexItem& item : items_) begin(item);
  }

  // The order matters. Margins come first, since a stretched cross size subtracts them. The width
  // of a column's item must stand before find_base(), which may ask how high the content is at
  // that width. frame and min must stand too, because find_base() raises the base to the one and
  // find_min() raises the other.
  void begin(FlexItem& item) {
    item.box = resolve(item.node->style, room_);
    item.align = alignment(node_, *item.node);
    const Edges& margin = item.box.margin;
    item.before = row_ ? margin.left : margin.top;
    item.after = row_ ? margin.right : margin.bottom;
    item.cross_before = row_ ? margin.top : margin.left;
    item.cross_after = row_ ? margin.bottom : margin.right;
    // From here on "before" means earlier in the direction of flow, so in a reversed row it is the
    // right margin. put() turns the positions back.
    if (main_reversed_) std::swap(item.before, item.after);
    if (cross_reversed_) std::swap(item.cross_before, item.cross_after);
    if (!row_) item.cross = column_item_width(item, cross_room_);
    item.frame = row_ ? item.box.frame.across() : item.box.frame.down();
    item.max = row_ ? item.box.max_width : item.box.max_height;
    // An item can't get smaller than its padding and border, even with a smaller limit or none.
    item.min = std::max(item.frame, known_or(row_ ? item.box.min_width : item.box.min_height, 0));
    find_base(item);
    // break_lines() reckons with this limited length, before anything grows or shrinks.
    item.main = item.limit(item.base);
  }

  bool stretches(const FlexItem& item) const {
    const Style& style = item.node->style;
    // Automatic margins take the free room themselves, so such an item isn't stretched. The style
    // is asked rather than the box: a size that is set but can't be worked out yet is not
    // automatic.
    return item.align == AlignItems::Stretch && item.has_cross_margins() &&
           (row_ ? style.height : style.width).kind == Length::Kind::Auto;
  }

  /// The item's cross size where it doesn't depend on its length.
  float settled_cross(const FlexItem& item) const {
    float size = row_ ? item.box.height : item.box.width;
    // Only a single line is known to be as large as the container. In a room of 100 with margins
    // of 10 on both sides the item gets 80. With several lines this has to wait for
    // place_in_line(), and if cross_room_ is unknown, so is the result.
    if (!known(size) && one_line_ && stretches(item)) size = cross_room_ - item.cross_margins();
    if (!known(size)) return unknown;
    return row_ ? item.box.limit_height(size) : item.box.limit_width(size);
  }

  // begin() calls this with the container's room, find_cross() later with that of a wrapped line.
  // A settled width ignores the room, so it comes out the same both times.
  float column_item_width(const FlexItem& item, float room) {
    const float settled = settled_cross(item);
    if (known(settled)) return settled;
    const Available available =
        known(room) ? Available::exactly(room - item.cross_margins()) : Available::max_content();
    return free_width(engine_, *item.node, item.box, available);
  }

  /// The length that the item's basis names, or its size; unknown when its content decides.
  float basis(const FlexItem& item) const {
    const Length& basis = item.node->style.flex_basis;
    if (basis.kind != Length::Kind::Auto)
      return in_pixels(basis, row_ ? room_.width : room_.height);
    return row_ ? item.box.width : item.box.height;
  }

  // There are three sources, in this order: the length that the style names, the cross size
  // together with the aspect ratio, and the content.
  void find_base(FlexItem& item) {
    const ResolvedBox& box = item.box;
    item.base = basis(item);
    if (known(item.base)) {
      // A basis of 0 with padding of 5 on both sides gives a base of 10.
      item.base = std::max(item.base, item.frame);
      // A named basis may be smaller than the content, so the minimum is needed at once to limit
      // the length for line breaking. When the item's own size is the base, fill() asks for the
      // minimum if the item has to shrink.
      if (item.node->style.flex_basis.kind != Length::Kind::Auto) find_min(item);
      return;
    }
    const float cross = settled_cross(item);
    // The product is known only if both the cross size and the ratio are. The ratio is width by
    // height: with a ratio of 2, a height of 50 makes a width of 100, and a width of 100 a height
    // of 50.
    if (known(cross * box.ratio)) {
      item.base = row_ ? cross * box.ratio : cross / box.ratio;
      find_min(item);
    } else if (row_) {
      // The content's width comes without padding and border, so they are added.
      item.base = content_width(engine_, *item.node, Available::max_content()) + box.rim.across();
    } else {
      item.base = natural_height(engine_, *item.node, box, item.cross, {room_.width});
    }
  }

  /// Without a limit of its own an item keeps room for its content. Measuring is
  /// dear, so this is only worked out for items that may get smaller.
  void find_min(FlexItem& item) {
    const Style& style = item.node->style;
    // The minimum stays as begin() set it if the style doesn't ask to keep the content.
    if (!keeps_content(style, row_ ? style.min_width : style.min_height)) return;
    const float cross = settled_cross(item);
    const float least =
        row_ ? least_width(engine_, *item.node, item.box, cross)
             : least_height(engine_, *item.node, item.box, item.cross, cross, {room_.width});
    // The minimum is only ever raised, so a second call from fill() does no harm.
    item.min = std::max(item.min, least);
  }

  void break_lines() {
    // A column of open height still breaks at its greatest height. If that is unknown as well, the
    // comparison below doesn't hold and the items stay on one line.
    const float room = known_or(main_room_, inside(given_.most_height, rim_.down()));
    lines_ = engine_.scratch.take<FlexLine>(std::max<size_t>(1, one_line_ ? 1 : items_.size()));
    size_t count = 0, first = 0;
    // The loop runs once even without items, so there is at least one line. lines_cross(),
    // place_across() and find_text_child() rely on that.
    do {
      size_t last = one_line_ ? items_.size() : first;
      for (float length = 0; last < items_.size(); ++last) {
        length += items_[last].outer();
        // The first item of a line is taken however long it is, or the loop would never get ahead.
        // In a room of 100 with a gap of 10, items of 40, 40 and 30 reach 40, 90 and 130, so the
        // third starts a new line.
        if (last > first && length > room + rounding_error) break;
        length += main_gap_;
      }
      lines_[count++].items = items_.subspan(first, last - first);
      first = last;
    } while (first < items_.size());
    lines_ = lines_.first(count);
  }

  float longest_line() const {
    float longest = 0;
    for (const FlexLine& line : lines_) longest = std::max(longest, line.length(main_gap_));
    return longest;
  }

  void fill(FlexLine& line) {
    const float free = main_room_ - line.length(main_gap_);
    if (line.items.empty() || std::abs(free) < rounding_error) return;
    // Some items may have to shrink, so the minimum that was put off is worked out now.
    // share_length() limits the lengths anew with it.
    if (free < 0) {
      for (FlexItem& item : line.items) {
        if (item.node->style.flex_shrink > 0) find_min(item);
      }
    }
    // Sharing counts only items and their margins, so the gaps are taken off first: three items
    // with gaps of 10 share 300 of 320.
    share_length(line.items, main_room_ - main_gap_ * static_cast<float>(line.items.size() - 1));
  }

  void find_cross(FlexItem& item) {
    Node& child = *item.node;
    if (row_) {
      item.cross = item.whole_height = settled_cross(item);
      if (known(item.cross)) return;
      // Only here is the final width known, which decides how the content breaks and so how high
      // it gets.
      const Height height = find_height(engine_, child, item.box, item.main, room_);
      item.cross = height.value;
      item.whole_height = height.whole;
    } else if (known(item.box.ratio) && !known(item.box.width) && !stretches(item)) {
      // The length may have changed since begin(), so the width follows it by the ratio. Other
      // items of a column keep the width they have.
      item.cross = width_from_height(engine_, child, item.box, item.main);
    }
  }

  void find_cross(FlexLine& line) {
    constexpr float nothing = std::numeric_limits<float>::lowest();
    float above = nothing, below = nothing;  // where items line up by their text
    for (FlexItem& item : line.items) {
      item.text_at = text_at(item);
      if (known(item.text_at)) {
        above = std::max(above, item.text_at);
        // The parts above and below the text are kept apart, as they may come from different
        // items. With text at 20 in an item of 30 and at 8 in one of 40, the line needs 20 + 32 =
        // 52.
        below = std::max(below, item.outer_cross() - item.text_at);
      } else {
        line.cross = std::max(line.cross, item.outer_cross());
      }
    }
    line.text_at = above;
    if (above > nothing) line.cross = std::max(line.cross, above + below);
    // The container's size wins over the items here, even if they are larger.
    if (one_line_ && known(cross_room_)) line.cross = cross_room_;
    if (one_line_ || row_) return;
    // The widest item of a column makes room for the others.
    for (FlexItem& item : line.items) {
      if (!known(item.box.ratio)) item.cross = column_item_width(item, line.cross);
    }
  }

  float text_at(const FlexItem& item) {
    if (item.align != AlignItems::Baseline || !item.has_cross_margins()) return unknown;
    float from_edge = 0;
    if (row_) {
      // baseline() needs the child's `given`, so it is set for now. put() writes the final one.
      item.node->given = {item.main, item.cross, room_.width, item.whole_height};
      // An item without text stands with its lower edge on the line.
      from_edge = known_or(baseline(engine_, *item.node), item.cross);
    }
    // In a reversed container cross positions count from the far edge, so the text's distance is
    // turned round as well.
    return item.cross_before + (cross_reversed_ ? item.cross - from_edge : from_edge);
  }

  float lines_cross() const {
    // Starting one gap below zero leaves one gap fewer than lines: two lines of 30 with a gap of
    // 10 take 70.
    float cross = -cross_gap_;
    for (const FlexLine& line : lines_) cross += line.cross + cross_gap_;
    return cross;
  }

  void place_along(const FlexLine& line) const {
    const float free = main_room_ - line.length(main_gap_);
    int automatic = 0;
    for (const FlexItem& item : line.items) automatic += !known(item.before) + !known(item.after);
    Distribution spread;
    float margin = 0;
    // Automatic margins take the free room before justify_content gets any: 60 among three of them
    // makes 20 each. Without free room they count as 0.
    if (automatic > 0 && free > 0) {
      margin = free / static_cast<float>(automatic);
    } else {
      spread = distribute(style_.justify_content.value_or(AlignContent::FlexStart), free,
                          static_cast<int>(line.items.size()), main_reversed_);
    }
    float at = spread.before;
    for (FlexItem& item : line.items) {
      item.main_at = at + known_or(item.before, margin);
      at = item.main_at + item.main + known_or(item.after, margin) + main_gap_ + spread.between;
    }
  }

  void place_across() {
    Distribution spread;
    const AlignContent align = style_.align_content.value_or(AlignContent::Stretch);
    const float free = cross_room_ - lines_cross();
    const float lines = static_cast<float>(lines_.size());
    if (!one_line_ && align == AlignContent::Stretch && free > 0) {
      // Lines have to grow before items are placed, since stretched items take their size from the
      // line. Three lines with 30 to spare get 10 each.
      for (FlexLine& line : lines_) line.cross += free / lines;
    } else if (!one_line_) {
      spread = distribute(align, free, static_cast<int>(lines_.size()), cross_reversed_);
    }
    float at = spread.before;
    for (const FlexLine& line : lines_) {
      for (FlexItem& item : line.items) item.cross_at = at + place_in_line(item, line);
      at += line.cross + cross_gap_ + spread.between;
    }
  }

  // This also sets the final size of a stretched item, so it must run before put().
  float place_in_line(FlexItem& item, const FlexLine& line) const {
    if (stretches(item)) {
      const float cross = line.cross - item.cross_margins();
      item.cross = row_ ? item.box.limit_height(cross) : item.box.limit_width(cross);
      item.whole_height = item.cross;
    }
    const float free = line.cross - item.outer_cross();
    // The item's text_at includes its margin. With a margin of 3, text at 8 and the line's text at
    // 20, the item starts at 15, and its text, 5 further in, stands at 20.
    if (known(item.text_at)) return item.cross_before + line.text_at - item.text_at;
    if (!known(item.cross_before)) {
      // If both margins are automatic the item is centred; if only this one is, it goes to the far
      // end. An item larger than the line starts at 0.
      return std::max(0.f, known(item.cross_after) ? free : free / 2);
    }
    if (!known(item.cross_after)) return item.cross_before;
    return item.cross_before + free * part_before(item.align, cross_reversed_);
  }

  /// Hands the child what was found for it.
  void put(const FlexItem& item) {
    // Positions were counted in the direction of flow. Reversed, an item of 100 at 0 in a room of
    // 300 ends up at 200.
    const float main_at = main_reversed_ ? main_room_ - item.main_at - item.main : item.main_at;
    const float cross_at =
        cross_reversed_ ? cross_room_ - item.cross_at - item.cross : item.cross_at;
    Node& child = *item.node;
    if (row_) {
      child.box = {rim_.left + main_at, rim_.top + cross_at, item.main, item.cross};
      child.given = {item.main, item.cross, room_.width, item.whole_height};
    } else {
      child.box = {rim_.left + cross_at, rim_.top + main_at, item.cross, item.main};
      // Children may take percentages of the item's height only if it didn't come from the
      // content, as it would otherwise depend on itself.
      const bool is_settled = known(room_.height) || known(basis(item)) || known(item.box.ratio);
      child.given = {item.cross, item.main, room_.width, is_settled ? item.main : unknown};
    }
    shift_by_inset(child, room_);
  }

  /// The first item of the top line, or one that lines up by its text there.
  void find_text_child() {
    const std::span<FlexItem> top = (cross_reversed_ ? lines_.back() : lines_.front()).items;
    if (top.empty()) return;
    const FlexItem* found = main_reversed_ ? &top.back() : &top.front();
    for (const FlexItem& item : top) {
      // It doesn't matter which of several is kept, as their texts stand equally high.
      if (row_ && known(item.text_at)) found = &item;
    }
    node_.text_child = engine_.index(*found->node);
  }

  void place_absolute_children(float height) {
    const Box area = absolute_area(node_, given_.width, height);
    const Box flow = {rim_.left, rim_.top, room_.width, inside(height, rim_.down())};
    const AlignContent justify = style_.justify_content.value_or(AlignContent::FlexStart);
    // The parts count from where the flow starts, but place_absolute() is told how much lies on
    // the left or the top. In a reversed direction a part of 0 becomes 1.
    const auto from_start = [](float part, bool reversed) { return reversed ? 1 - part : part; };
    // Sharing out a free room of 1 around a single item gives the part that lies before it.
    const float main = from_start(distribute(justify, 1, 1, main_reversed_).before, main_reversed_);
    for (Node& child : Children(engine_, node_)) {
      if (!is_absolute(child)) continue;
      const float cross =
          from_start(part_before(alignment(node_, child), cross_reversed_), cross_reversed_);
      place_absolute(engine_, node_, child,
                     {.area = area,
                      .whole = area,
                      .flow = flow,
                      .free_before_x = row_ ? main : cross,
                      .free_before_y = row_ ? cross : main});
    }
  }

  Engine& engine_;
  Node& node_;
  const Style& style_;
  const bool row_, main_reversed_, cross_reversed_, one_line_;
  const Given given_;
  const Edges rim_;
  const Room room_;
  float main_room_, cross_room_;  // unknown until the content decides them
  float main_gap_, cross_gap_;
  std::span<FlexItem> items_;
  std::span<FlexLine> lines_;
};

/// What an item adds to the width of a row.
float row_item_width(Engine& engine, Node& child, Available room) {
  const Style& style = child.style;
  // There is no room to refer to yet, so percentages stay unknown.
  const ResolvedBox box = resolve(style, {});
  float width = free_width(engine, child, box, room);
  const bool has_basis = style.flex_basis.kind != Length::Kind::Auto;
  float base = has_basis ? in_pixels(style.flex_basis, unknown) : box.width;
  if (base < box.frame.across()) base = box.frame.across();
  // An item that can't grow is no wider than its base, and one that can't shrink no narrower. With
  // content of 120 and a basis of 80 it counts 80 without growing, else 120. An unknown base
  // changes nothing.
  if (!(style.flex_grow > 0) && width > base) width = base;
  if (!(style.flex_shrink > 0) && width < base) width = base;
  if (has_basis && keeps_content(style, style.min_width)) {
    width = std::max(width, least_width(engine, child, box, box.limit_height(box.height)));
  }
  return box.limit_width(width) + box.margin_across();
}

}  // namespace

Outcome lay_out_flex(Engine& engine, Node& node, const Given& given) {
  return FlexLayout(engine, node, given).run();
}

bool breaks_columns(const Style& style) {
  return style.display == Display::Flex && is_column(style.flex_direction) &&
         style.flex_wrap != FlexWrap::NoWrap;
}

float flex_content_width(Engine& engine, Node& node, Available room) {
  const Style& style = node.style;
  const bool to_the_most = room.kind == Available::Kind::MaxContent;
  // How many columns there are depends on where the lines break, so the items have to be put on
  // lines to tell the width.
  if (breaks_columns(style) && to_the_most) {
    // Only heights in pixels count here: others aren't known yet.
    const ResolvedBox box = resolve(style, {});
    const float height = known(box.height) ? box.limit_height(box.height) : unknown;
    const Given given = {
        .width = unknown, .height = height, .whole_height = height, .most_height = box.max_height};
    return FlexLayout(engine, node, given).columns_width();
  }
  const bool row = !is_column(style.flex_direction), one_line = style.flex_wrap == FlexWrap::NoWrap;
  const float gap = known_or(in_pixels(style.column_gap, unknown), 0);
  float total = -gap, widest = 0;
  for (Node& child : Children(engine, node)) {
    if (!is_in_flow(child)) continue;
    // Items add up if they stay on one line, or if a row that wraps has all the room it wants. One
    // gap is taken off at the start, so 50 and 30 with a gap of 10 make 90.
    if (row && (one_line || to_the_most)) total += row_item_width(engine, child, room) + gap;
    if (row && one_line) continue;
    // In a row that wraps an item may get a line to itself, so its narrowest width is the least
    // that the row needs.
    const Available narrow = row ? Available::min_content() : room;
    widest = std::max(widest, outer_width(engine, child, narrow));
  }
  // Without items the total is a gap below zero, and widest keeps the answer at 0.
  return std::max(total, widest);
}

}  // namespace vantor::layout
