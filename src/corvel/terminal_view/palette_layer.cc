#include "corvel/terminal_view/palette_layer.h"

#include <utility>

#include "corvel/chrome/shelf.h"
#include "corvel/palette/view/palette_keys.h"
#include "corvel/screen/key_match.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

static SheetInsets insets_in(const vantor::Window& window) {
  return shelf_button_metrics(window.scale_factor(), true);
}

Palette& PaletteLayer::open() {
  palette_ = std::make_shared<Palette>(memory_);
  voice_ = std::make_shared<VoicePage>();
  view_ = {};
  return *palette_;
}

void PaletteLayer::close() {
  if (palette_) memory_ = palette_->memory();
  palette_.reset();
  voice_.reset();
}

vantor::AnyElement PaletteLayer::render(Corvel& corvel, Window& window, Context& cx) {
  auto act = [view = cx.weak()](PaletteAction action, Window& window, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context& cx) {
      self.act_in_palette(std::move(action), window, cx);
    });
  };
  if (palette_->page() != Page::Dictation) voice_->leave();
  return palette_view({.palette = palette_,
                       .memory = view_,
                       .voice = voice_,
                       .composition = corvel.composed_text(),
                       .insets = insets_in(window),
                       .on_action = std::move(act)},
                      window, cx.app());
}

Layer::KeyUse PaletteLayer::press(const vantor::KeyPress& press, Corvel& corvel, Window& window,
                                  Context& cx) {
  if (!corvel.composed_text().empty()) return KeyUse::Typing;  // the input method has the keys
  cx.notify();
  if (std::optional<std::string> pasted = corvel.take_paste(press, cx)) {
    if (!takes_voice_key()) {
      palette_->type(*pasted);
    } else if (!pasted->empty()) {
      voice_->paste(platform::Secret(*std::move(pasted)));
    }
    return KeyUse::Done;
  }
  const vantor::Modifiers& held = press.keystroke.modifiers;
  // With Alt it types the third letter of a key.
  if (held.function || (held.control && !held.alt && !held.platform)) return KeyUse::Done;
  if (takes_voice_key() && voice_->press(press.keystroke)) return KeyUse::Done;
  PaletteKeyUse use = press_palette_key(*palette_, view_, press,
                                        palette_surroundings(window, cx.app(), insets_in(window)));
  if (use.effect) corvel.carry_out(*std::move(use.effect), window, cx);
  return use.is_taken ? KeyUse::Done : KeyUse::Typing;
}

void PaletteLayer::insert_text(std::string text, Corvel&, Window&, Context& cx) {
  takes_voice_key() ? voice_->type(text) : palette_->type(text);
  cx.notify();
}

}  // namespace corvel
