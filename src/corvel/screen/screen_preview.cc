#include "corvel/screen/screen_preview.h"

#include "base/fatal.h"

namespace corvel {

vantor::Entity<ScreenPreview> render_screen_preview(vantor::App& app) {
  constexpr int columns = 18;
  // Text, an operator, letters of another script in italics, and what is drawn without a font.
  constexpr std::string_view sample =
      "x \x1b[34m=>\x1b[0m x+1 \x1b[3;36mМир\x1b[0m \x1b[32m█▄▌\x1b[0m ";
  auto terminal = headless::Terminal::create(columns, 1);
  if (!terminal) base::fatal("fixed preview dimensions: {}", terminal.error().text);
  (*terminal)->lock()->feed_bytes(sample, app.now());
  auto preview = app.create_entity<ScreenPreview>();
  preview.update(app, [&](ScreenPreview& self, auto&) { self.view.sync(*(*terminal)->lock()); });
  return preview;
}

}  // namespace corvel
