// The palette in a window. Whoever shows it keeps the palette and what goes with its view from
// frame to frame, hands the palette keys and text, and carries out what is pressed:
//
//   palette_view({.palette = palette_, .memory = view_memory_, .on_action = ...}, window, app)
#pragma once
#include <functional>
#include <memory>
#include <string>

#include "corvel/controls/material.h"
#include "corvel/dictation/voice_page.h"
#include "corvel/palette/palette.h"
#include "corvel/palette/view/view_memory.h"
#include "vantor/app/app.h"
#include "vantor/window/element.h"
#include "vantor/window/window.h"

namespace corvel {

struct PaletteView {
  /// Rows are made while the frame is drawn.
  std::shared_ptr<Palette> palette;
  PaletteViewMemory memory;
  /// Null where there is no dictation.
  std::shared_ptr<const VoicePage> voice = {};
  /// The settings of headless servers, a view of their own. Null where there are none.
  std::function<vantor::AnyElement()> headless = {};
  /// The settings of headless servers need all the room that there is.
  bool headless_fills = false;
  /// What an input method is composing behind the filter or the name.
  std::string composition;
  /// How far the palette stands from the window's edges.
  SheetInsets insets;
  std::function<void(PaletteAction, vantor::Window&, vantor::App&)> on_action;
};

/// Covers the window.
vantor::AnyElement palette_view(PaletteView view, vantor::Window& window, vantor::App& app);

/// What the palette's focus depends on; for keys too.
Palette::Surroundings palette_surroundings(const vantor::Window& window, const vantor::App& app,
                                           const SheetInsets& insets);

}  // namespace corvel
