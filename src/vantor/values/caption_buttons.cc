/*
 * Finds the title bar region under a point, and maps such a region to the window command it stands
 * for, if any.
 */
#include "vantor/values/caption_buttons.h"

#include <ranges>

namespace vantor {

CaptionHit CaptionRegions::hit_test(Point point) const {
  // Where two buttons overlap, the later one in the list wins, and a button wins over the drag
  // area beneath it.
  for (const CaptionButton& button : buttons | std::views::reverse) {
    if (button.bounds.contains(point)) return button.hit;
  }
  return drag_area && drag_area->contains(point) ? CaptionHit::DragArea : CaptionHit::None;
}

std::optional<CaptionCommand> caption_command(CaptionHit hit, bool is_maximized) {
  switch (hit) {
    case CaptionHit::Close: return CaptionCommand::Close;
    case CaptionHit::MaximizeOrRestore:
      return is_maximized ? CaptionCommand::Restore : CaptionCommand::Maximize;
    case CaptionHit::Minimize: return CaptionCommand::Minimize;
    case CaptionHit::DragArea:
    case CaptionHit::None: return std::nullopt;
  }
  return std::nullopt;
}

}  // namespace vantor
