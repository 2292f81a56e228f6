// The items of the list of sessions.
#pragma once
#include <cstddef>

#include "corvel/palette/view/frame.h"

namespace corvel {

/// Rows come and go, so they are known by what they show.
vantor::ElementId row_id(const RowKey& key);
/// A server, a space, a tab, a pane or a command.
vantor::Div& session_row(const FrameRef& frame, size_t index, vantor::Window& window);

/// Above the rows.
vantor::Div& message_line(const Material& material, const PaletteMessage& message);
/// Below them: servers of the pool that aren't connected.
vantor::Div& unavailable_servers(const PaletteFrame& frame);

}  // namespace corvel
