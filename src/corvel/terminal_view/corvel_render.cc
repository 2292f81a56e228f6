// What is seen: the terminal, and what lies in front of it.
#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <ranges>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/file_drop/view/drop_card.h"
#include "corvel/screen/screen_canvas.h"
#include "corvel/terminal_view/corvel.h"
#include "vantor/elements/canvas.h"
#include "vantor/elements/div.h"
#include "vantor/platform/key_present.h"

namespace corvel {

using vantor::AnyElement;
using vantor::App;
using vantor::Bounds;
using vantor::ButtonRelease;
using vantor::DispatchPhase;
using vantor::div;
using vantor::MouseButton;

/// A listener that calls one of the view's operations.
template <class Event>
static auto call(void (Corvel::*operation)(const Event&, vantor::Window&, Corvel::Context&),
                 Corvel::Context& cx) {
  // The member pointer is kept by value in the listener, and its signature fixes the event type,
  // so one helper serves keys, buttons, moves and the wheel.
  return cx.listener([operation](Corvel& self, const Event& event, vantor::Window& window,
                                 Corvel::Context& cx) { (self.*operation)(event, window, cx); });
}

// ---- The window ----

AnyElement Corvel::render(Window& window, Context& cx) {
  // Errands and lost input are dealt with before `front()` is asked, so that what they open or
  // close already counts for this frame.
  check_errands(window, cx);
  tell_lost_input(cx);
  if (palette_.take_lost_focus()) {
    window.focus(focus_);
    // Without this `name_window` would find its remembered title unchanged and leave the settings'
    // title standing.
    title_.reset();  // the settings had given the window another one
  }
  note_sight(window, cx);
  name_window(window);
  // Sets `metrics_`, which the terminal, the composition and the status bar use below, so it has
  // to come before them.
  size_grid(window, cx);
  auto& root = div().size_full().relative().overflow_hidden();
  const SheetInsets insets = shelf_.insets(window);
  // `root` spans the whole window, while `page` keeps clear of the insets. The terminal goes into
  // `page`, as do the layers that don't mind the frame.
  auto& page =
      div().absolute().left(insets.side).right(insets.side).top(insets.top).bottom(insets.bottom);
  root.child(page);
  // `top` decides who gets input; `is_covered` below looks at every layer, since a small one in
  // front may have one behind it that fills the window.
  const Layer* top = front();
  const bool is_covered = std::ranges::any_of(
      layers_, [](const Layer* layer) { return layer->is_open() && layer->fills_window(); });
  if (!is_covered) {
    render_terminal(page, window, cx);
    if (!top && !composition_.is_empty()) root.child(render_composition(window));
  }
  // Called twice, for layers that fill the window and then for the others, with the status bar in
  // between. Walking backwards adds the first of `layers_` last, so it lies over the rest of its
  // round.
  auto add_layers = [&](bool fills_window) {
    for (Layer* layer : layers_ | std::views::reverse) {
      if (layer->is_open() && layer->fills_window() == fills_window)
        (layer->minds_frame() ? root : page).child(layer->render(*this, window, cx));
    }
  };
  if (top) {
    drop_late_presses(root, cx);
  } else {
    // With no layer in front there are no rows to aim at, and places remembered from an earlier
    // list must not count against the next one.
    aim_ = {};
  }
  add_layers(true);
  // The status bar lies over layers that fill the window, so that its buttons go on working.
  if (!memory_.is_awaiting() && !message_.is_waiting())
    root.child(status_.render(insets, metrics_, top && top->fills_window(), window, cx));
  add_layers(false);
  if (auto hint = drop_.hint(*this, window)) root.child(drop_card(*hint, metrics_, window));
  dictation_.render(root, *this, window);
  // Composed text is taken by the terminal, or by a front layer that accepts text. Under other
  // layers no target is set, so the input method can't write to the terminal behind them.
  if (!top || top->takes_text(*this)) {
    auto take_text = [view = cx.entity(), focus = focus_](const Bounds& bounds, Window& window,
                                                          App&) {
      // The target needs its bounds, which are known only when the canvas is painted; that is why
      // an empty canvas of full size is laid over the root.
      window.handle_input(focus, vantor::TextTarget(view, bounds));
    };
    root.child(vantor::canvas(take_text).size_full().absolute());
  }
  // The listeners sit on the frame and not on the page, so keys and dropped files are also taken
  // outside the terminal.
  return window_frame(shelf_, frame_options(window), root, window)
      .id("corvel")
      .track_focus(focus_)
      .on_key_down(call(&Corvel::on_key_down, cx))
      .on_key_up(call(&Corvel::on_key_up, cx))
      // Files are also dragged over what is around the terminal.
      .on_mouse_move(cx.listener([](Corvel& self, const vantor::PointerMove&, Window& window,
                                    Context& cx) { self.drop_.drag(self, window, cx); }))
      .on_drop<vantor::ExternalPaths>(
          cx.listener([](Corvel& self, const vantor::ExternalPaths& files, Window& window,
                         Context& cx) { self.drop_.drop(files, self, window, cx); }))
      .on_action<corvel_appearance::OpenSettings>(
          cx.listener([](Corvel& self, const auto&, Window& window, Context& cx) {
            self.open_settings(window, cx);
          }));
}

void Corvel::check_errands(const Window& window, Context& cx) {
  for (Errand* errand : errands_) errand->check(*this, window, cx);
}

/// The frame takes on the colour of what it is around.
FrameOptions Corvel::frame_options(const Window& window) const {
  const Layer* top = front();
  // A layer that fills the window hides the terminal, so the frame then falls back to the default
  // colours, as it does when no pane is shown.
  const bool shows_terminal = shown_ && !(top && top->fills_window());
  auto colors = shows_terminal ? shown_.screen().content.look.colors : headless::TerminalColors();
  FrameOptions options{.is_covered = top != nullptr};
  options.tint->kind =
      GlassTint::Color{to_color(screen_colors(window.appearance(), colors).background)};
  // The frame names the server just while the shelf is shown.
  if (shelf_.is_shown()) options.title = connections_.current().label;
  return options;
}

/// The window's title names the terminal that is shown, for as long as that is there.
void Corvel::name_window(Window& window) {
  // Runs on each frame, so the title is set only when something in it has changed. The two views
  // point into the connection and the pane; `title_` keeps copies, which stay valid when those go.
  const bool is_there = shown_.is_live();
  std::string_view source = is_there ? std::string_view(connections_.current().label) : "";
  std::string_view pane = is_there ? std::string_view(shown_->row.title) : "";
  const bool is_settings = palette_.is_open();
  // The settings belong to a connection even when no live pane is shown, so the label is taken
  // again here.
  if (is_settings) source = connections_.current().label;
  if (title_ && title_->source == source && title_->pane == pane &&
      title_->is_settings == is_settings)
    return;
  // Remembered before the early return below, or the title of the settings would be set again with
  // each frame.
  title_ = {is_settings, std::string(source), std::string(pane)};
  if (is_settings) return window.set_title(fmt::format("Настройки · {} — ondrel Corvel", source));
  window.set_title(is_there ? fmt::format("{} · {} — ondrel-corvel", source, pane)
                            : "ondrel-corvel");
}

// ---- The terminal ----

void Corvel::render_terminal(vantor::Div& root, Window& window, Context& cx) {
  // The newest frame is looked for first, so that the item under the pointer is sought on the
  // screen about to be drawn.
  if (shown_) shown_.look_for_frame();
  mark_item_under_pointer(window);
  // The old terminal isn't drawn while the next one is on its way from the palette, or after the
  // old one's shell has ended: it would be taken for the new one.
  const bool is_left = typing_.awaits_another() && (palette_.is_behind() || shown_.has_ended());
  if (shown_ && !is_left) {
    // With a layer in front the terminal gets no listeners, so a click on the layer can't begin a
    // selection beneath it.
    if (!front()) listen_to_pointer(root, cx);
    root.child(render_screen(window, cx));
  } else {
    root.child(vantor::canvas([metrics = metrics_](const Bounds& bounds, Window& window, App&) {
                 paint_empty_terminal(metrics, bounds, window);
               }).size_full());
  }
}

void Corvel::listen_to_pointer(vantor::Div& root, Context& cx) {
  // Kept apart from the other listeners because a drag may end outside the terminal, and a release
  // that went unheard would leave the button held.
  auto release = call(&Corvel::on_release, cx);
  root.cursor(shown_.screen().hovered_link ? vantor::CursorStyle::PointingHand
                                           : vantor::CursorStyle::IBeam)
      .on_mouse_down(MouseButton::Left, call(&Corvel::on_press, cx))
      .on_mouse_down(MouseButton::Middle, call(&Corvel::on_press, cx))
      .on_mouse_down(MouseButton::Right, call(&Corvel::on_press, cx))
      .on_mouse_move(call(&Corvel::on_move, cx))
      .on_scroll_wheel(call(&Corvel::on_wheel, cx))
      // Wherever the button is let go.
      .on_any<ButtonRelease>([release](const ButtonRelease& event, DispatchPhase phase,
                                       vantor::HitboxId, Window& window, App& app) {
        // The listener is called in more than one phase; taking just this one handles each release
        // once.
        if (phase == DispatchPhase::Bubble) release(event, window, app);
      });
}

/// A press on a row is dropped where it was for another one, which has just gone from there, or for
/// the terminal in whose place the list has come.
void Corvel::drop_late_presses(vantor::Div& root, Context& cx) {
  // The rows have their places once the frame is painted.
  auto see = [this](const Bounds&, Window&, App& app) { aim_.see(rows_in_front(), app.now()); };
  // Notes at each painting where the rows lie and at what time, which `is_late` then sets against
  // the place and time of a press.
  root.child(vantor::canvas(see).absolute());
  auto drop =
      cx.listener([](Corvel& self, const vantor::ButtonPress& press, Window& window, Context& cx) {
        const vantor::Instant now = cx.app().now();
        // Two cases: the row at this place has just changed, or the place holds a row of a list
        // that came too recently to have been read.
        const bool is_late = self.aim_.is_late(press.position, now) ||
                             (self.aim_.is_at_row(press.position) && self.typing_.is_unread(now));
        // A prompt lies in front of the rows, so presses meant for its buttons are let through.
        if (is_late && !window.has_prompt()) cx.app().stop_propagation();
      });
  root.on_any<vantor::ButtonPress>([drop](const vantor::ButtonPress& press, DispatchPhase phase,
                                          vantor::HitboxId, Window& window, App& app) {
    // The capture phase comes before the rows' own listeners, so a press stopped here doesn't
    // reach them.
    if (phase == DispatchPhase::Capture) drop(press, window, app);
  });
}

AnyElement Corvel::render_screen(Window& window, Context& cx) const {
  ScreenCanvas screen{.metrics = metrics_,
                      .view = shown_.shared_screen(),
                      .smooth_caret = caret_motion(cx) == Motion::Smooth,
                      .formulas = shown_.formulas()};
  // A stamp is answered only for a frame the user can be looking at. Otherwise it stays, and a
  // later frame may answer it.
  bool answers_call = shown_->meta.stamp && is_looked_at(window);
  const bool is_news = !is_pool_connected_ || memory_.has_to_hear_of(shown_->key());
  // The work after painting is scheduled only when somebody needs it: the recorder, the stamp, the
  // pool that isn't connected yet, or the memory of this pane.
  if (can_type_into_pane() && (recorder_ || answers_call || is_news)) {
    // The view and window can't be updated in the midst of painting, so this is put off until
    // after it. The view is held weakly and the window by its id, so that either may be gone by
    // then.
    screen.painted = [view = cx.weak(), answers_call](Window& window, App& app) {
      app.defer([view, answers_call, id = window.id](App& app) {
        (void)app.update_window(id, [&](Window& window, App& app) {
          (void)view.update(
              app, [&](Corvel& self, Context& cx) { self.note_painted(answers_call, window, cx); });
        });
      });
    };
  }
  return vantor::canvas(
             [screen = std::move(screen)](const Bounds&, Window& window, App& app) mutable {
               // The first step prepares the canvas and hands it on by move; the second paints
               // that same one.
               screen.prepaint(window, app);
               return std::move(screen);
             },
             [](const Bounds& bounds, ScreenCanvas& screen, Window& window, App& app) {
               screen.paint(bounds, window, app);
               // Marked after the paint call, so that a key counts as drawn only once its frame
               // has been.
               vantor::key_present::mark_drawn();
             })
      .size_full();
}

/// What an input method is still composing stands where it will be typed.
AnyElement Corvel::render_composition(const Window& window) const {
  // If the caret has no cell, an empty place puts the text at the top left.
  vantor::Bounds place = caret_cell().value_or(Bounds());
  const vantor::Font& font = terminal_font(metrics_.face);
  ScreenColors colors = screen_colors(window.appearance(), shown_.screen().content.look.colors);
  return div()
      .absolute()
      .left(place.left())
      .top(place.top())
      .bg(to_color(colors.background))
      .text_color(to_color(colors.foreground))
      .font_family(font.family)
      .font_features(font.features)
      .text_size(metrics_.font_size)
      .line_height(place.size.height)
      .nowrap()
      .underline()
      .child(composition_.text());
}

// Measures the cells for this frame, drops a selection that no longer fits, and tells the server a
// size that is new to it.
void Corvel::size_grid(Window& window, Context& cx) {
  const SheetInsets insets = shelf_.insets(window);
  CellMetrics metrics = cell_metrics(window, appearance_font_size(cx), insets.top, insets.bottom,
                                     terminal_face_setting(cx));
  // Compared with the old `metrics_` before that is replaced. A new font size makes the two
  // differ, and the selection goes, as it does when the focus leaves or the shelf is shown.
  bool keeps_selection = metrics == metrics_ && can_type_into_pane() && !typing_.is_pending() &&
                         composition_.is_empty() && window.is_focused(focus_) && !shelf_.is_shown();
  if (!keeps_selection) pointer_.discard_selection();
  metrics_ = metrics;

  // The server takes whole numbers for the height, so the pitch is rounded: 17.6 is sent as 18.
  headless::PaneSize size{.cell_width = metrics.cell_width,
                          .cell_height = static_cast<uint32_t>(std::lround(metrics.row_pitch)),
                          .cols = metrics.cols,
                          .rows = metrics.rows};
  // A reference into the slot, so each connection remembers its own size. One that has been sent
  // none holds no value, which equals no size, and is therefore told.
  std::optional<headless::PaneSize>& sent = connections_.current().sent_size;
  if (memory_.is_awaiting() || metrics.is_empty() || sent == size) return;
  // Noted only if the command went out; after a failure the next frame tries again.
  if (connections_.send({FarCommand::Resize{size}}) == Connections::Sent::Yes) sent = size;
}

// ---- After a frame ----

bool Corvel::is_looked_at(const Window& window) const {
  // A scrolled view, a layer, the shelf or a dictation card all mean that the live end may be out
  // of sight, so a frame painted then doesn't count as seen.
  return window.is_active() && window.is_focused(focus_) && !front() && !shelf_.is_shown() &&
         !dictation_.card() && shown_.is_at_live_bottom();
}

void Corvel::note_painted(bool answers_call, Window& window, Context& cx) {
  // Checked again because this runs after the painting, when the pane may already have been left
  // or covered.
  if (!can_type_into_pane()) return;
  if (recorder_) recorder_->note_painted(shown_.screen().content.rows, shown_->row.pane_id);
  // The stamp may have gone since the frame was rendered, hence the second look at it.
  if (answers_call && shown_->meta.stamp) {
    connections_.send({FarCommand::Receipt{*shown_->meta.stamp, shown_->key()}});
    // Each stamp is answered once; left in place, it would be answered again with the next frame.
    shown_->meta.stamp.reset();
  }
  if (memory_.has_to_hear_of(shown_->key())) remember_painted_terminal(cx);
  // Comes last, so the pool is connected from here only after a terminal has been painted.
  connect_pool_once(window, cx);
}

}  // namespace corvel
