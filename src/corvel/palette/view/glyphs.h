// Small drawings beside texts, each 12 by 12 logical pixels.
#pragma once
#include <cstdint>

#include "vantor/values/color.h"
#include "vantor/window/element.h"

namespace corvel {

enum class Glyph : uint8_t { Plus, Layers, Folder };

vantor::AnyElement glyph(Glyph glyph, const vantor::Hsla& color);

}  // namespace corvel
