/*
 * Turns one key press into changes of the palette and at most one effect for the window. An object
 * that lives for this one press asks the open form first, then the list of machines, then the
 * page, which passes what is left to the list of sessions. A step that answers false leaves the
 * key to be typed as text. Focus and selection change in the palette at once, while what an action
 * asks of the window is kept in `effect_` until `take` returns it.
 */
#include "corvel/palette/view/palette_keys.h"

#include <algorithm>
#include <cstdint>
#include <string_view>
#include <utility>

namespace corvel {

namespace {

/// One key press. Each step answers whether the key was for it.
class KeyPressInPalette {
 public:
  KeyPressInPalette(Palette& palette, const PaletteViewMemory& memory,
                    const vantor::KeyPress& press, const Palette::Surroundings& around)
      : palette_(palette),
        memory_(memory),
        around_(around),
        key_(press.keystroke.key),
        held_(press.keystroke.modifiers),
        repeats_(press.is_held) {}

  PaletteKeyUse take() {
    // Shift is not among these: it turns Tab around, and capitals are typed with it.
    if (held_.control || held_.alt || held_.platform || held_.function) return {.is_taken = false};
    // This has to be finished before the return below moves `effect_` out, as the steps are what
    // fills it.
    const bool is_taken = palette_.form()              ? for_form()
                          : palette_.chooses_machine() ? for_machines()
                                                       : for_page();
    return {.is_taken = is_taken, .effect = std::move(effect_)};
  }

 private:
  bool is(std::string_view key) const { return key_ == key; }
  bool is_page(bool down) const {
    return down ? is("pagedown") || is("page-down") : is("pageup") || is("page-up");
  }
  bool is_enter() const { return is("enter") || is("return"); }
  /// A blank that isn't typed.
  bool is_press() const { return is("space") && !palette_.has_focus(Button::Filter); }

  // A key that is held down acts once, so its repeats can't submit or toggle again. The key still
  // counts as taken.
  void act(std::optional<PaletteAction> action) {
    if (action && !repeats_) effect_ = palette_.act(*std::move(action));
  }
  void move_focus(bool backward) {
    if (!repeats_) palette_.move_focus(backward, around_);
  }

  bool for_form() {
    const PaletteForm& form = *palette_.form();
    if (is("tab") || is("down")) {
      move_focus(held_.shift);
    } else if (is("up")) {
      move_focus(true);
    } else if (is_enter() || is_press()) {
      act(palette_.activate_focused());
    } else if (is("escape")) {
      // The stamp is read before the action is carried out. `form` refers into the palette and is
      // not used after that.
      act(PaletteAction{PaletteAction::Form{form.stamp, PaletteAction::FormStep::Cancel}});
    } else if (is_page(true) || is_page(false)) {
      memory_.scroll_form(is_page(true));
    } else if (is("backspace")) {
      palette_.delete_char();
    } else {
      // In a form with a name to enter, other keys stay free to type. Any other form swallows
      // them.
      return !form.as<PaletteForm::NameEntry>();
    }
    return true;
  }

  bool for_machines() {
    // Signed, so that an empty list gives -1 and `go_to` can return before `clamp` gets a range
    // that is upside down.
    const auto last = static_cast<int64_t>(palette_.machines.count()) - 1;
    const auto* row = std::get_if<FleetRow>(&palette_.focus());
    // Without a focused row this is -1, so Down goes to row 0. Up and Page Up start from the last
    // row instead. Page Up on row 3 with 10 rows to a page asks for -7, which becomes 0.
    const int64_t at = row ? static_cast<int64_t>(row->index) : -1;
    const auto page = static_cast<int64_t>(memory_.machines_per_page());
    auto go_to = [&](int64_t to) {
      if (last < 0) return;
      palette_.act(
          {PaletteAction::Focus{FleetRow{static_cast<size_t>(std::clamp<int64_t>(to, 0, last))}}});
    };
    if (is("tab")) move_focus(held_.shift);
    if (is_enter() || is("space")) act(palette_.activate_focused());
    if (is("escape")) act(PaletteAction{PaletteAction::Focus{Button::Fleet}});
    if (is("up")) go_to(row ? at - 1 : last);
    if (is("down")) go_to(at + 1);
    if (is("home")) go_to(0);
    if (is("end")) go_to(last);
    if (is_page(false)) go_to((row ? at : last) - page);
    if (is_page(true)) go_to(row ? at + page : 0);
    // Every key is taken, used or not, so none types text behind the list.
    return true;
  }

  bool for_page() {
    if (is("tab")) {
      move_focus(held_.shift);
    } else if (is_enter() || is_press()) {
      act(palette_.activate_focused());
    } else if (is("escape")) {
      // Escape first hides the names, and resumes only if there are none or they can't be toggled.
      // Held down it doesn't go on from one to the other, as `act` ignores repeats.
      if (!palette_.sessions().names() || !toggle_names())
        act(PaletteAction{PaletteEffect::Command::Resume});
    } else if (palette_.page() == Page::Appearance) {
      if (!is("left") && !is("right")) return false;
      act(palette_.settings_step_action(is("right")));
    } else if (palette_.page() != Page::Sessions) {
      const bool goes_back = is("up") || is("left");
      if (!goes_back && !is("down") && !is("right")) return false;
      // Goes to the palette directly, not through `move_focus` above, so a held arrow key keeps
      // moving.
      palette_.move_focus(goes_back, around_);
    } else {
      return for_list();
    }
    return true;
  }

  bool for_list() {
    const bool has_names = palette_.sessions().names().has_value();
    // Left and Right expand and collapse only while the filter has the focus and is empty.
    // Otherwise they are not taken.
    const bool is_at_list =
        palette_.has_focus(Button::Filter) && palette_.sessions().filter().empty();
    const auto page = static_cast<int64_t>(memory_.rows_per_page());
    if (is("f2")) return toggle_names();
    // Has to come before the page keys below, which would move the selection: while names are
    // shown, these keys scroll them.
    if (has_names && (is_page(true) || is_page(false))) {
      memory_.scroll_names(palette_, is_page(true));
    } else if (is("up") || is("down")) {
      palette_.move_selection(is("down") ? 1 : -1);
    } else if (is_page(true) || is_page(false)) {
      palette_.move_selection(is_page(true) ? page : -page);
    } else if (is_at_list && (is("left") || is("right"))) {
      palette_.expand_selected(is("right"));
    } else if (is("backspace")) {
      palette_.delete_char();
    } else {
      return false;
    }
    return true;
  }

  // Needs a selected row that is a pane, and no more than one server. Otherwise it answers false,
  // which leaves F2 untaken and lets Escape resume.
  bool toggle_names() {
    const std::optional<RowKey>& selected = palette_.sessions().selected_key();
    const PaneKey* pane = selected ? selected->pane() : nullptr;
    if (!pane || palette_.sessions().has_several()) return false;
    act(PaletteAction{PaletteAction::ToggleNames{*pane}});
    return true;
  }

  Palette& palette_;
  const PaletteViewMemory& memory_;
  const Palette::Surroundings& around_;
  // A view into the key press, which must outlive this object, as must all that is held by
  // reference.
  const std::string_view key_;
  const vantor::Modifiers held_;
  const bool repeats_;
  std::optional<PaletteEffect> effect_;
};

}  // namespace

PaletteKeyUse press_palette_key(Palette& palette, const PaletteViewMemory& memory,
                                const vantor::KeyPress& press,
                                const Palette::Surroundings& around) {
  return KeyPressInPalette(palette, memory, press, around).take();
}

}  // namespace corvel
