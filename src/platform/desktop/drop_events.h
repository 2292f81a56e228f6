// Dragging, as the X server's events tell of it.
#pragma once
#include "platform/desktop/x11.h"

namespace platform {

void drag_message(const XClientMessageEvent& event);
void dragged_data_arrived(const XSelectionEvent& event);
/// The property that takes the data has a new value.
void dragged_piece_arrived(const XPropertyEvent& event);

}  // namespace platform
