/*
 * Puts the session palette in front of the terminal and turns keys, pasted text and clicks into
 * palette actions. An action goes through act to the palette, which may answer with an effect;
 * carry_out runs that effect, brings the view of the headless settings in line with the page and
 * asks for a new frame. Keys reach the same carry_out by way of press. The palette and the voice
 * page live from open to close, and memory_ and last_page_ carry over what the next opening starts
 * with. Functions that draw or take input need an open palette, except act, follow_page and
 * open_sessions, which check for it.
 */
#include "corvel/terminal_view/palette_layer.h"

#include <algorithm>
#include <string>
#include <utility>
#include <variant>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/chrome/shelf.h"
#include "corvel/palette/view/frame.h"
#include "corvel/palette/view/palette_keys.h"
#include "corvel/palette/view/rows.h"
#include "corvel/screen/key_match.h"
#include "corvel/servers/pool_file.h"
#include "corvel/settings/caret_settings.h"
#include "corvel/settings/session_settings_file.h"
#include "corvel/terminal_view/corvel.h"

namespace corvel {

static SheetInsets insets_in(const vantor::Window& window) {
  return shelf_button_metrics(window.scale_factor(), true);
}

PaletteLayer::PaletteLayer(const std::optional<std::string>& config_dir, HeadlessJobs headless,
                           const Connections& connections)
    : config_dir_(config_dir), headless_(config_dir, std::move(headless), connections) {}

// Begins with a new palette, voice page and view state, so nothing half typed into the voice page
// or scrolled in the view is carried over. What does carry over comes through memory_, which
// close() has filled.
void PaletteLayer::open(Page page, const vantor::App& app) {
  palette_ = std::make_shared<Palette>(memory_);
  palette_->tone = appearance_tone(app);
  palette_->open_at(page);
  palette_->has_headless = config_dir_.has_value();
  voice_ = std::make_shared<VoicePage>();
  view_ = {};
}

// May be called while nothing is open: memory_ and last_page_ then keep their values. They have to
// be read before the palette is reset.
void PaletteLayer::close() {
  if (palette_) {
    memory_ = palette_->memory();
    last_page_ = palette_->page();
  }
  palette_.reset();
  voice_.reset();
  headless_.close();
}

/// The room that the palette leaves for a page.
static SheetContext page_sheet(const vantor::Window& window) {
  const ShellMetrics metrics(window.viewport_size(), window.scale_factor(), insets_in(window));
  return {.material = Material::of_window(window),
          .width = metrics.content,
          .height = metrics.height,
          .is_short = metrics.is_short,
          .is_narrow = metrics.is_narrow};
}

// Compares what the page needs with what is there and acts only on a difference, so it can be
// called after any action. Without a palette the view isn't wanted and is closed.
void PaletteLayer::follow_page(Window& window, Context& cx) {
  const bool is_wanted = palette_ && palette_->page() == Page::Headless;
  if (is_wanted == headless_.view().has_value()) return;
  is_wanted ? headless_.open(page_sheet, window, cx) : headless_.close();
}

// Hands the action straight to the palette and not through carry_out, so it has to call
// follow_page and notify itself. Otherwise the headless view would stay open behind the sessions.
void PaletteLayer::open_sessions(Window& window, Context& cx) {
  if (!palette_) return;
  palette_->act({PaletteAction::ShowPage{Page::Sessions}});
  follow_page(window, cx);
  cx.notify();
}

// ---- What is asked for there ----

static void choose(Tone tone, vantor::App& app) {
  appearance_set_tone(tone, app);
}
static void choose(ZoomStep step, vantor::App& app) {
  appearance_set_font_size(step, app);
}
static void choose(Face face, vantor::App& app) {
  appearance_set_face(face, app);
}
static void choose(Ligatures ligatures, vantor::App& app) {
  appearance_set_ligatures(ligatures.on, app);
}
static void choose(Motion motion, vantor::App& app) {
  app.update_global<CaretSettings>(
      [motion](CaretSettings& settings, vantor::App&) { settings.choose_caret_motion(motion); });
}

// Lives only for the visit in carry_out, so its references need not outlast that call. An effect
// without an overload here doesn't compile.
struct PaletteLayer::EffectHandler {
  PaletteLayer& layer;
  Corvel& corvel;
  Window& window;
  Context& cx;

  void operator()(const AppearanceChoice& choice) const {
    // Picks one of the choose functions above by the type of the choice. A new kind of choice
    // needs an overload there.
    std::visit([&](auto what) { choose(what, cx.app()); }, choice);
  }
  void operator()(Speech choice) const { layer.voice_->apply(choice, cx); }

  // Writes the favourite to the settings file first and then loads the settings that came back, so
  // the star follows what was saved. If saving fails, the palette keeps its stars and shows the
  // reason.
  void operator()(const PaletteEffect::SetFavorite& favorite) const {
    const std::string not_saved = "Не удалось сохранить настройки сессий: ";
    Palette& palette = *layer.palette_;
    if (!layer.config_dir_) return palette.show_settings_error(not_saved + "Нет профиля Corvel");
    auto settings = update_session_favorites(
        *layer.config_dir_, favorite.pane, favorite.is_favorite ? Favorite::Add : Favorite::Remove);
    // The cast gives both branches the type void, which the conditional needs.
    settings ? (void)palette.load_session_settings(settings)
             : palette.show_settings_error(not_saved + settings.error().text);
  }

  void operator()(const PaletteEffect::FleetRefresh&) const {
    corvel.machines().fetch(Fleet::FetchFor::User, cx);
  }
  void operator()(const PaletteEffect::FleetSelect& machine) const {
    layer.palette_->act({PaletteAction::Focus{Button::Fleet}});
    corvel.machines().open(machine.route, cx);
  }
  // Turns the membership round: for a machine whose id is among the pooled ones, was_kept is true
  // and keep_in_pool gets false. Only after a successful write does the window follow the pool; a
  // failure is told in the list of machines.
  void operator()(const PaletteEffect::FleetTogglePool& machine) const {
    MachinesBehind& machines = corvel.machines();
    std::optional<PoolEntry> entry = machines.pool_entry(machine.route, machine.label);
    // Without an entry or a folder nothing is written, and no message appears.
    if (!entry || !layer.config_dir_) return;
    const bool was_kept = layer.palette_->machines.pooled.contains(machine.route.id);
    base::Result<> kept = keep_in_pool(*layer.config_dir_, *entry, !was_kept);
    kept ? corvel.follow_pool(window, cx) : machines.say(std::move(kept.error().text), cx);
  }

  // What opens, changes or leaves a terminal.
  void operator()(PaletteEffect::Send& effect) const { corvel.apply(effect, window, cx); }
  void operator()(PaletteEffect::OpenPane& effect) const { corvel.apply(effect, window, cx); }
  void operator()(PaletteEffect::Command command) const { corvel.apply(command, window, cx); }
};

// While the input method is composing text, actions are dropped, clicks included. The same goes
// for one that arrives after the palette has closed.
void PaletteLayer::act(PaletteAction action, Corvel& corvel, Window& window, Context& cx) {
  if (palette_ && corvel.composed_text().empty())
    carry_out(palette_->act(std::move(action)), corvel, window, cx);
}

void PaletteLayer::carry_out(std::optional<PaletteEffect> effect, Corvel& corvel, Window& window,
                             Context& cx) {
  // The effect is this function's own copy and not const, so handlers that take a reference may
  // change it or move out of it. It runs before follow_page, which then sees the page, or the
  // closed palette, that the effect has left.
  if (effect) std::visit(EffectHandler{*this, corvel, window, cx}, effect->what);
  follow_page(window, cx);
  cx.notify();
}

// ---- In the window ----

SeenRows PaletteLayer::rows() const {
  // Needs an open palette. On other pages, and under a form, no row of the list can be pressed, so
  // none is reported.
  if (palette_->page() != Page::Sessions || palette_->form()) return {};
  const SessionList& sessions = palette_->sessions();
  const vantor::ListState& list = view_.rows();
  const vantor::Bounds view = list.viewport_bounds();
  // A message takes item 0 of the list and moves each row down by one. With a message, item 1 is
  // rows()[0]; without one, item 0 is.
  const size_t lead = palette_->message() ? 1 : 0;  // it stands above the rows
  SeenRows seen;
  // The max skips the message. At the top of a list with a message and 3 rows it starts at 1 and
  // ends before 4, which gives rows 0 to 2.
  for (size_t item = std::max(list.logical_scroll_top().item_ix, lead);
       item < lead + sessions.rows().size(); ++item) {
    const std::optional<vantor::Bounds> place = list.bounds_for_item(item);
    // A row cut by the edge counts with its visible part only. One without a place gets empty
    // bounds but keeps its id, so a comparison can still notice it.
    seen.push_back({row_id(sessions.key(sessions.rows()[item - lead])),
                    place.value_or(vantor::Bounds()).intersect(view)});
    // One more than can be seen, which shows that the list has grown. A new row has no place yet.
    if (!place || place->top() >= view.bottom()) break;
  }
  return seen;
}

// Runs for an open palette, as palette_ and voice_ are used unchecked. The tone is read again for
// each frame, so a change of theme shows at the next drawing.
vantor::AnyElement PaletteLayer::render(Corvel& corvel, Window& window, Context& cx) {
  // Holds the window's view weakly: an action that comes after the view has gone does nothing. The
  // time of the click is noted before the action runs, so that what the action causes can already
  // count with it.
  auto act = [view = cx.weak()](PaletteAction action, Window& window, vantor::App& app) {
    (void)view.update(app, [&](Corvel& self, Context& cx) {
      self.note_click(cx.app().now());
      self.palette().act(std::move(action), self, window, cx);
    });
  };
  palette_->tone = appearance_tone(cx);
  // Here the voice page learns that its page was left, whichever way that happened. It is told
  // again with each frame on another page.
  if (palette_->page() != Page::Dictation) voice_->leave();
  std::function<vantor::AnyElement()> headless;
  const std::optional<vantor::Entity<HeadlessView>>& settings = headless_.view();
  if (settings) headless = [view = *settings] { return vantor::AnyElement(view); };
  return palette_view({.palette = palette_,
                       .memory = view_,
                       .voice = voice_,
                       .headless = std::move(headless),
                       .headless_fills = settings && settings->read(cx)->shows_invitation(),
                       .composition = corvel.composed_text(),
                       .insets = insets_in(window),
                       .on_action = std::move(act)},
                      window, cx.app());
}

// The order of the steps decides who gets a key: the input method, then the view of the headless
// settings, a paste, the voice key's field and last the palette. Typing means that the key may
// still become text, which then arrives through insert_text.
Layer::KeyUse PaletteLayer::press(const vantor::KeyPress& press, Corvel& corvel, Window& window,
                                  Context& cx) {
  if (!corvel.composed_text().empty()) return KeyUse::Typing;  // the input method has the keys
  cx.notify();
  std::optional<std::string> pasted = corvel.take_paste(press, cx);
  if (headless_.view()) {  // a view of its own, which has had the key first
    if (!pasted) return KeyUse::Typing;
    headless_.paste(window, cx);
    return KeyUse::Done;
  }
  // A paste is used up here even if it is empty. For the voice key it is wrapped as a Secret, and
  // an empty one leaves the field alone.
  if (pasted) {
    if (!takes_voice_key()) {
      type(*pasted, corvel);
    } else if (!pasted->empty()) {
      voice_->paste(platform::Secret(*std::move(pasted)));
    }
    return KeyUse::Done;
  }
  // Ctrl+comma asks for the palette. Where that has come by itself, the user takes it over with the
  // key.
  if (is_comma_key(press.keystroke)) return KeyUse::ForTerminal;
  const vantor::Modifiers& held = press.keystroke.modifiers;
  // Ctrl and Alt together type the third letter of a key.
  if (held.function || (held.control && !held.alt && !held.platform)) return KeyUse::Done;
  if (takes_voice_key() && voice_->press(press.keystroke)) return KeyUse::Done;
  // The control that it was meant for may have gone, and another one has the focus.
  const std::string& key = press.keystroke.key;
  // Only Tab and Enter act on whatever has the focus. In a form they go on working, since the list
  // behind it doesn't move its fields.
  const bool moves_or_presses = !palette_->form() && (key == "tab" || key == "enter");
  if (moves_or_presses && corvel.typing().has_list_changed()) return KeyUse::Done;
  PaletteKeyUse use = press_palette_key(*palette_, view_, press,
                                        palette_surroundings(window, cx.app(), insets_in(window)));
  carry_out(std::move(use.effect), corvel, window, cx);
  return use.is_taken ? KeyUse::Done : KeyUse::Typing;
}

// Text that follows a pause shows that the user has looked, so the notice about lost input may go.
// Text typed straight on leaves it standing.
void PaletteLayer::type(std::string_view text, const Corvel& corvel) {
  // Should the Enter of this line be dropped, too, the notice comes back.
  if (corvel.typing().follows_pause()) palette_->forget_lost_input();
  palette_->type(text);
}

// Receives the text of keys that press has answered with Typing. While the voice key's field has
// the focus, the text must not reach the filter.
void PaletteLayer::insert_text(std::string text, Corvel& corvel, Window&, Context& cx) {
  takes_voice_key() ? voice_->type(text) : type(text, corvel);
  cx.notify();
}

}  // namespace corvel
