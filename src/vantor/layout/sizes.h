// How large a box wants to be.
#pragma once
#include "vantor/layout/engine.h"
#include "vantor/layout/resolved_box.h"

namespace vantor::layout {

/// The width that a node's children or its measured content take in some room,
/// without padding and border. Lines break where the room ends.
float content_width(Engine& engine, Node& node, Available room);

/// A node's width where nothing around it sets one: its style's, the one that
/// follows from its height, or its content's.
float free_width(Engine& engine, Node& node, const ResolvedBox& box, Available room);

/// The width with margins that a child adds to its parent's content.
float outer_width(Engine& engine, Node& child, Available room);

/// The width of a box that fills its room, unless its style says otherwise.
float block_width(Engine& engine, Node& node, const ResolvedBox& box, const Room& room);
/// Where such a box starts: automatic margins share the width left over.
float block_x(const ResolvedBox& box, float width, const Room& room);

/// The width that an aspect ratio makes of a height. Content that needs more gets
/// it.
float width_from_height(Engine& engine, Node& node, const ResolvedBox& box, float height);

struct Height {
  float value = 0;
  float whole = unknown;  // what children take percentages of
};

/// The height of a node whose width is settled: its style's, or its content's
/// within the limits.
Height find_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                   const Room& room);

/// The height that the content asks for, with padding and border.
float natural_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                     const Room& room);

// What a box that gives way keeps: room for its content, or its own size where
// that is less. A size of the other axis counts if there is an aspect ratio.
float least_width(Engine& engine, Node& node, const ResolvedBox& box, float settled_height);
float least_height(Engine& engine, Node& node, const ResolvedBox& box, float width,
                   float settled_width, const Room& room);

}  // namespace vantor::layout
