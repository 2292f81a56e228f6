// A small terminal with a fixed text, by which the settings show what fonts, colours and carets
// look like. `paint_terminal_preview` draws it.
#pragma once
#include "corvel/screen/screen_view_state.h"
#include "vantor/app/app.h"

namespace corvel {

struct ScreenPreview {
  ScreenViewState view;
};

/// A new one, with its text.
vantor::Entity<ScreenPreview> render_screen_preview(vantor::App& app);

}  // namespace corvel
