// The mouse pointer's shape, as a program in a pane asks for it (OSC 22).
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace ondrel_vt {

enum class PointerShape : uint8_t {
  Default,
  ContextMenu,
  Help,
  Pointer,
  Progress,
  Wait,
  Cell,
  Crosshair,
  Text,
  VerticalText,
  Alias,
  Copy,
  Move,
  NoDrop,
  NotAllowed,
  Grab,
  Grabbing,
  EResize,
  NResize,
  NeResize,
  NwResize,
  SResize,
  SeResize,
  SwResize,
  WResize,
  EwResize,
  NsResize,
  NeswResize,
  NwseResize,
  ColResize,
  RowResize,
  AllScroll,
  ZoomIn,
  ZoomOut,
  /// No shape of the program's own: the pane shows the default pointer.
  None,
};

/// A change of a pane's stack of pointer shapes.
struct PointerOp {
  enum class Kind : uint8_t { Set, Push, Pop };
  Kind kind = Kind::Pop;
  /// One shape for `Set`, the lowest first for `Push`.
  std::vector<PointerShape> shapes;
  friend bool operator==(const PointerOp&, const PointerOp&) = default;
};

/// The stack's top is the pane's pointer; an empty stack means the default one.
using PointerStack = std::vector<PointerShape>;
inline constexpr size_t pointer_stack_limit = 16;

void apply_pointer_op(PointerStack& stack, const PointerOp& op);

/// Reads the text of an OSC 22; none where it asks for nothing that we do.
std::optional<PointerOp> read_pointer_op(std::string_view payload);

}  // namespace ondrel_vt
