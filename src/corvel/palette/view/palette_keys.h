// What a key does while the palette has the keys. Text comes to `Palette::type`, what is typed and
// what is pasted alike.
#pragma once
#include <optional>

#include "corvel/palette/palette.h"
#include "corvel/palette/view/view_memory.h"
#include "vantor/values/input_event.h"

namespace corvel {

struct PaletteKeyUse {
  /// The key does nothing else. Otherwise it may type text.
  bool is_taken = true;
  /// What the window is asked to do.
  std::optional<PaletteEffect> effect = {};
};
PaletteKeyUse press_palette_key(Palette& palette, const PaletteViewMemory& memory,
                                const vantor::KeyPress& press, const Palette::Surroundings& around);

}  // namespace corvel
