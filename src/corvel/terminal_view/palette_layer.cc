#include "corvel/terminal_view/palette_layer.h"

#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/chrome/shelf.h"
#include "corvel/palette/view/frame.h"
#include "corvel/palette/view/palette_keys.h"
#include "corvel/screen/key_match.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

static SheetInsets insets_in(const vantor::Window& window) {
  return shelf_button_metrics(window.scale_factor(), true);
}

Palette& PaletteLayer::open(Page page, const vantor::App& app) {
  palette_ = std::make_shared<Palette>(memory_);
  palette_->tone = appearance_tone(app);
  palette_->open_at(page);
  voice_ = std::make_shared<VoicePage>();
  view_ = {};
  return *palette_;
}

void PaletteLayer::close() {
  if (palette_) {
    memory_ = palette_->memory();
    last_page_ = palette_->page();
  }
  palette_.reset();
  voice_.reset();
  close_headless();
}

// ---- The settings of headless servers ----

/// In the place that the palette leaves for a page.
static SheetContext page_sheet(const vantor::Window& window) {
  const ShellMetrics metrics(window.viewport_size(), window.scale_factor(), insets_in(window));
  return {.material = Material::of_window(window),
          .width = metrics.content,
          .height = metrics.height,
          .is_short = metrics.is_short,
          .is_narrow = metrics.is_narrow};
}

void PaletteLayer::follow_page(Corvel& corvel, Window& window, Context& cx) {
  const bool is_wanted = palette_ && palette_->page() == Page::Headless;
  if (is_wanted == headless_.has_value()) return;
  if (!is_wanted) {
    close_headless();
    return;
  }
  HeadlessView::Start start = corvel.headless_settings(cx);
  start.sheet = page_sheet;
  start.is_docked = true;
  start.leave = [view = cx.weak()](Window& window, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context& cx) { self.leave_headless(window, cx); });
  };
  headless_ = cx.app().create_entity<HeadlessView>(window, std::move(start));
}

void PaletteLayer::open_sessions(Corvel& corvel, Window& window, Context& cx) {
  if (!palette_) return;
  palette_->act({PaletteAction::ShowPage{Page::Sessions}});
  follow_page(corvel, window, cx);
}

void PaletteLayer::follow_servers(const Corvel& corvel, Window& window, Context& cx) {
  if (!headless_) return;
  headless_->update(cx, [&](HeadlessView& settings, HeadlessView::Context& cx) {
    settings.set_listed(corvel.listed_servers(), window, cx);
  });
}

void PaletteLayer::close_headless() {
  has_lost_focus_ |= headless_.has_value();
  headless_.reset();
}

vantor::AnyElement PaletteLayer::render(Corvel& corvel, Window& window, Context& cx) {
  auto act = [view = cx.weak()](PaletteAction action, Window& window, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context& cx) {
      self.act_in_palette(std::move(action), window, cx);
    });
  };
  palette_->tone = appearance_tone(cx);
  if (palette_->page() != Page::Dictation) voice_->leave();
  std::function<vantor::AnyElement()> headless;
  if (headless_) headless = [view = *headless_] { return vantor::AnyElement(view); };
  return palette_view({.palette = palette_,
                       .memory = view_,
                       .voice = voice_,
                       .headless = std::move(headless),
                       .headless_fills = headless_ && headless_->read(cx)->shows_invitation(),
                       .composition = corvel.composed_text(),
                       .insets = insets_in(window),
                       .on_action = std::move(act)},
                      window, cx.app());
}

Layer::KeyUse PaletteLayer::press(const vantor::KeyPress& press, Corvel& corvel, Window& window,
                                  Context& cx) {
  if (!corvel.composed_text().empty()) return KeyUse::Typing;  // the input method has the keys
  cx.notify();
  if (headless_) return press_for_headless(press, corvel, window, cx);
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
  follow_page(corvel, window, cx);
  return use.is_taken ? KeyUse::Done : KeyUse::Typing;
}

/// What they have left of it.
Layer::KeyUse PaletteLayer::press_for_headless(const vantor::KeyPress& press, Corvel& corvel,
                                               Window& window, Context& cx) {
  if (!corvel.take_paste(press, cx)) return KeyUse::Typing;
  headless_->update(
      cx, [&](HeadlessView& settings, HeadlessView::Context& cx) { settings.paste(window, cx); });
  return KeyUse::Done;
}

void PaletteLayer::insert_text(std::string text, Corvel&, Window&, Context& cx) {
  takes_voice_key() ? voice_->type(text) : palette_->type(text);
  cx.notify();
}

}  // namespace corvel
