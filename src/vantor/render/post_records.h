// What the glass passes are told about a region of the window: which pixels it
// needs, which blocks are looked at for something to blur, and its effects in
// the form that the shaders read.
#pragma once
#include <cstdint>
#include <optional>

#include "platform/gpu/resources.h"
#include "vantor/scene/primitives.h"

namespace vantor {

PostSprite post_sprite_of(const PostRegion& region);

/// The pixels that a region is made of: its own and those that blur into it.
platform::gpu::Box read_back_box(const PostRegion& region, uint32_t width, uint32_t height);

/// The picture is looked at in blocks of 8 x 8 pixels.
struct PostGates {
  PostGate scan;
  PostGate spread;
};

/// None where looking costs more than it saves, or where there is nothing to look at.
std::optional<PostGates> post_gates_of(const PostRegion& region, uint32_t width, uint32_t height);

}  // namespace vantor
