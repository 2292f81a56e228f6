/*
 * Reads requests for a mouse pointer and applies them to a pane's stack of shapes. read_pointer_op
 * looks at the first character to tell setting, pushing and popping apart, and turns names into
 * shapes through one table. Its result goes to apply_pointer_op, which is the part that changes
 * the stack. `None` links the two: a set that knows none of its names carries it, and applying
 * that empties the stack.
 */
#include "ondrel_vt/pointer_shape.h"

#include <algorithm>
#include <ranges>

#include "base/trim.h"
#include "base/utf8.h"

namespace ondrel_vt {
namespace {

// Several names may lead to the same shape.
struct ShapeName {
  std::string_view name;
  PointerShape shape;
};

// Names are compared letter by letter, so "Text" isn't "text". The search takes the first match,
// which means a name listed twice would keep its upper entry.
constexpr ShapeName shape_names[] = {
    {"default", PointerShape::Default},
    {"left_ptr", PointerShape::Default},
    {"arrow", PointerShape::Default},
    {"top_left_arrow", PointerShape::Default},
    {"left_arrow", PointerShape::Default},
    {"context-menu", PointerShape::ContextMenu},
    {"help", PointerShape::Help},
    {"question_arrow", PointerShape::Help},
    {"whats_this", PointerShape::Help},
    {"pointer", PointerShape::Pointer},
    {"pointing_hand", PointerShape::Pointer},
    {"hand1", PointerShape::Pointer},
    {"hand2", PointerShape::Pointer},
    {"hand", PointerShape::Pointer},
    {"progress", PointerShape::Progress},
    {"left_ptr_watch", PointerShape::Progress},
    {"half-busy", PointerShape::Progress},
    {"wait", PointerShape::Wait},
    {"watch", PointerShape::Wait},
    {"clock", PointerShape::Wait},
    {"cell", PointerShape::Cell},
    {"plus", PointerShape::Cell},
    {"crosshair", PointerShape::Crosshair},
    {"cross", PointerShape::Crosshair},
    {"tcross", PointerShape::Crosshair},
    {"text", PointerShape::Text},
    {"xterm", PointerShape::Text},
    {"ibeam", PointerShape::Text},
    {"vertical-text", PointerShape::VerticalText},
    {"alias", PointerShape::Alias},
    {"dnd-link", PointerShape::Alias},
    {"copy", PointerShape::Copy},
    {"dnd-copy", PointerShape::Copy},
    {"move", PointerShape::Move},
    {"dnd-move", PointerShape::Move},
    {"fleur", PointerShape::Move},
    {"no-drop", PointerShape::NoDrop},
    {"dnd-no-drop", PointerShape::NoDrop},
    {"not-allowed", PointerShape::NotAllowed},
    {"forbidden", PointerShape::NotAllowed},
    {"crossed_circle", PointerShape::NotAllowed},
    {"grab", PointerShape::Grab},
    {"openhand", PointerShape::Grab},
    {"grabbing", PointerShape::Grabbing},
    {"closedhand", PointerShape::Grabbing},
    {"dnd-none", PointerShape::Grabbing},
    {"e-resize", PointerShape::EResize},
    {"right_side", PointerShape::EResize},
    {"n-resize", PointerShape::NResize},
    {"top_side", PointerShape::NResize},
    {"ne-resize", PointerShape::NeResize},
    {"top_right_corner", PointerShape::NeResize},
    {"nw-resize", PointerShape::NwResize},
    {"top_left_corner", PointerShape::NwResize},
    {"s-resize", PointerShape::SResize},
    {"bottom_side", PointerShape::SResize},
    {"se-resize", PointerShape::SeResize},
    {"bottom_right_corner", PointerShape::SeResize},
    {"sw-resize", PointerShape::SwResize},
    {"bottom_left_corner", PointerShape::SwResize},
    {"w-resize", PointerShape::WResize},
    {"left_side", PointerShape::WResize},
    {"ew-resize", PointerShape::EwResize},
    {"h_double_arrow", PointerShape::EwResize},
    {"sb_h_double_arrow", PointerShape::EwResize},
    {"ns-resize", PointerShape::NsResize},
    {"v_double_arrow", PointerShape::NsResize},
    {"sb_v_double_arrow", PointerShape::NsResize},
    {"nesw-resize", PointerShape::NeswResize},
    {"fd_double_arrow", PointerShape::NeswResize},
    {"nwse-resize", PointerShape::NwseResize},
    {"bd_double_arrow", PointerShape::NwseResize},
    {"col-resize", PointerShape::ColResize},
    {"split_h", PointerShape::ColResize},
    {"row-resize", PointerShape::RowResize},
    {"split_v", PointerShape::RowResize},
    {"all-scroll", PointerShape::AllScroll},
    {"zoom-in", PointerShape::ZoomIn},
    {"zoom-out", PointerShape::ZoomOut},
};

PointerShape shape_of(std::string_view name) {
  auto found = std::ranges::find(shape_names, name, &ShapeName::name);
  return found == std::end(shape_names) ? PointerShape::None : found->shape;
}

/// The shapes of the first names in a comma-separated list; `None` for unknown ones.
std::vector<PointerShape> read_shapes(std::string_view list) {
  std::vector<PointerShape> shapes;
  // Empty fields are skipped and don't count, but unknown names take a place as `None`. So
  // ">text,,bogus,wait" gives three shapes, the middle one `None`.
  for (auto field : std::views::split(list, ',')) {
    std::string_view name = base::trim(std::string_view(field));
    if (name.empty()) continue;
    shapes.push_back(shape_of(name));
    // More than the stack holds is never collected, however long the list is.
    if (shapes.size() == pointer_stack_limit) break;
  }
  return shapes;
}

}  // namespace

std::optional<PointerOp> read_pointer_op(std::string_view payload) {
  using Kind = PointerOp::Kind;
  // Checked before all else, so a stray byte spoils the whole request, even one to pop.
  if (!base::is_valid_utf8(payload)) return std::nullopt;
  // An empty text is treated as a set without names, which takes the pane back to the default
  // pointer.
  char first = payload.empty() ? '=' : payload.front();
  // What follows "<" is ignored.
  if (first == '<') return PointerOp{Kind::Pop, {}};
  if (first == '?') return std::nullopt;
  if (first == '>') {
    std::vector<PointerShape> shapes = read_shapes(payload.substr(1));
    // A push without a name does nothing, unlike a set without one.
    if (shapes.empty()) return std::nullopt;
    // An unknown name still takes its place on the stack as the default pointer, so that a
    // program's later pops match its pushes.
    std::ranges::replace(shapes, PointerShape::None, PointerShape::Default);
    return PointerOp{Kind::Push, std::move(shapes)};
  }
  if (payload.starts_with('=')) payload.remove_prefix(1);
  std::vector<PointerShape> shapes = read_shapes(payload);
  // For a set, the list is a choice in order of preference: "bogus, hand2" gives the shape of
  // "hand2".
  auto known = std::ranges::find_if(shapes, [](auto shape) { return shape != PointerShape::None; });
  // Exactly one shape in every case, which apply_pointer_op needs.
  return PointerOp{Kind::Set, {known == shapes.end() ? PointerShape::None : *known}};
}

// A `Set` must hold at least one shape, since its first is read without a check. The stack never
// leaves a push with more than `pointer_stack_limit` shapes.
void apply_pointer_op(PointerStack& stack, const PointerOp& op) {
  switch (op.kind) {
    case PointerOp::Kind::Set:
      // A set to `None` drops the shapes below the top as well.
      if (op.shapes.front() == PointerShape::None) {
        stack.clear();
      } else if (stack.empty()) {
        stack.push_back(op.shapes.front());
      } else {
        // Only the top changes, so a later pop uncovers what was there before.
        stack.back() = op.shapes.front();
      }
      break;
    case PointerOp::Kind::Push:
      stack.insert(stack.end(), op.shapes.begin(), op.shapes.end());
      // The oldest shapes at the bottom give way: with 15 on the stack, a push of three makes 18
      // and removes the lowest two.
      if (stack.size() > pointer_stack_limit) {
        stack.erase(stack.begin(), stack.end() - pointer_stack_limit);
      }
      break;
    case PointerOp::Kind::Pop:
      // A pop too many is harmless and leaves the stack empty.
      if (!stack.empty()) stack.pop_back();
      break;
  }
}

}  // namespace ondrel_vt
