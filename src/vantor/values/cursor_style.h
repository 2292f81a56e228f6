// The shapes of the mouse pointer.
#pragma once
#include <cstdint>

namespace vantor {

// Names each pointer shape as a one-byte value. The values count up from 0 in the order listed, so
// a shape inserted in the middle renumbers those after it.
enum class CursorStyle : uint8_t {
  Arrow,
  IBeam,
  Crosshair,
  ClosedHand,
  OpenHand,
  PointingHand,
  ResizeLeft,
  ResizeRight,
  ResizeLeftRight,
  ResizeUp,
  ResizeDown,
  ResizeUpDown,
  ResizeUpLeftDownRight,
  ResizeUpRightDownLeft,
  ResizeColumn,
  ResizeRow,
  IBeamCursorForVerticalLayout,
  OperationNotAllowed,
  DragLink,
  DragCopy,
  ContextualMenu,
  None,
};

}  // namespace vantor
