// What is seen: a terminal, or a message in its place.
#include <cmath>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/screen/screen_canvas.h"
#include "corvel/settings/caret_settings.h"
#include "corvel/terminal_view/corvel.h"
#include "corvel/terminal_view/message_screen.h"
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

static Motion caret_motion(const App& app) {
  return app.has_global<CaretSettings>() ? app.global<CaretSettings>().motion() : Motion::Smooth;
}

/// A listener that calls one of the view's operations.
template <class Event>
static auto call(void (Corvel::*operation)(const Event&, vantor::Window&, Corvel::Context&),
                 Corvel::Context& cx) {
  return cx.listener([operation](Corvel& self, const Event& event, vantor::Window& window,
                                 Corvel::Context& cx) { (self.*operation)(event, window, cx); });
}

static auto call(void (Corvel::*operation)(vantor::Window&, Corvel::Context&),
                 Corvel::Context& cx) {
  return cx.listener([operation](Corvel& self, const auto&, vantor::Window& window,
                                 Corvel::Context& cx) { (self.*operation)(window, cx); });
}

AnyElement Corvel::render(Window& window, Context& cx) {
  if (pending_resume_ && !active_) return render_waiting("Возвращаемся в терминал…", window, cx);
  if (notice_) return render_notice(window, cx);
  auto* connecting = std::get_if<SlotState::Connecting>(&current_slot().state);
  if (connecting && !active_) return render_waiting(connecting->status, window, cx);
  return render_terminal(window, cx);
}

// ---- The terminal ----

AnyElement Corvel::render_terminal(Window& window, Context& cx) {
  size_grid(window, cx);
  if (active_) {
    active_->glass->note_seen();
    view_->sync(*active_->terminal().lock());
    tell_pane_that_it_was_seen();
  }
  auto colors = active_ ? view_->content.look.colors : headless::TerminalColors();
  auto& root = div()
                   .id("corvel")
                   .size_full()
                   .relative()
                   .overflow_hidden()
                   .bg(to_color(screen_colors(window.appearance(), colors).background))
                   .track_focus(focus_)
                   .on_key_down(call(&Corvel::on_key_down, cx))
                   .on_key_up(call(&Corvel::on_key_up, cx));
  if (active_) {
    listen_to_pointer(root, cx);
    root.child(render_screen(cx));
  } else {
    root.child(vantor::canvas([metrics = metrics_](const Bounds& bounds, Window& window, App&) {
                 paint_empty_terminal(metrics, bounds, window);
               }).size_full());
  }
  if (!composition_.empty()) root.child(render_composition(window));
  auto take_text = [view = cx.entity(), focus = focus_](const Bounds& bounds, Window& window,
                                                        App&) {
    window.handle_input(focus, vantor::TextTarget(view, bounds));
  };
  return root.child(vantor::canvas(take_text).size_full().absolute());
}

void Corvel::listen_to_pointer(vantor::Div& root, Context& cx) {
  auto release = call(&Corvel::on_release, cx);
  root.cursor(vantor::CursorStyle::IBeam)
      .on_mouse_down(MouseButton::Left, call(&Corvel::on_press, cx))
      .on_mouse_down(MouseButton::Middle, call(&Corvel::on_press, cx))
      .on_mouse_down(MouseButton::Right, call(&Corvel::on_press, cx))
      .on_mouse_move(call(&Corvel::on_move, cx))
      .on_scroll_wheel(call(&Corvel::on_wheel, cx))
      // Wherever the button is let go.
      .on_any<ButtonRelease>([release](const ButtonRelease& event, DispatchPhase phase,
                                       vantor::HitboxId, Window& window, App& app) {
        if (phase == DispatchPhase::Bubble) release(event, window, app);
      });
}

AnyElement Corvel::render_screen(Context& cx) const {
  ScreenCanvas screen{
      .metrics = metrics_, .view = view_, .smooth_caret = caret_motion(cx) == Motion::Smooth};
  if (has_to_note_painted()) {
    screen.painted = [view = cx.weak()](Window&, App& app) {
      app.defer([view](App& app) {
        (void)view.update(app, [](Corvel& self, Context& cx) { self.note_painted(cx); });
      });
    };
  }
  return vantor::canvas(
             [screen = std::move(screen)](const Bounds& bounds, Window& window, App& app) mutable {
               screen.paint(bounds, window, app);
               vantor::key_present::mark_drawn();
             })
      .size_full();
}

/// What an input method is still composing stands where it will be typed.
AnyElement Corvel::render_composition(const Window& window) const {
  vantor::Bounds place = caret_cell().value_or(Bounds());
  const vantor::Font& font = terminal_font(metrics_.face);
  ScreenColors colors = screen_colors(window.appearance(), view_->content.look.colors);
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
      .child(composition_);
}

/// The room for the bars above and below the terminal, in logical pixels.
static constexpr float top_inset = 12;
static constexpr float bottom_inset = 36;

void Corvel::size_grid(Window& window, Context& cx) {
  CellMetrics metrics = cell_metrics(window, appearance_font_size(cx), top_inset, bottom_inset,
                                     terminal_face_setting(cx));
  bool keeps_selection = metrics == metrics_ && can_use_terminal() && !open_request_.is_pending() &&
                         composition_.empty() && window.is_focused(focus_);
  if (!keeps_selection) discard_selection();
  metrics_ = metrics;

  headless::PaneSize size{.cell_width = metrics.cell_width,
                          .cell_height = static_cast<uint32_t>(std::lround(metrics.row_pitch)),
                          .cols = metrics.cols,
                          .rows = metrics.rows};
  if (pending_resume_ || metrics.is_empty() || sent_size_ == size) return;
  if (offer_command({FarCommand::Resize{size}})) sent_size_ = size;
}

// ---- After a frame ----

bool Corvel::has_to_note_painted() const {
  if (!can_use_terminal()) return false;
  return recorder_ || active_->meta.stamp || has_to_remember();
}

void Corvel::note_painted(Context& cx) {
  if (!can_use_terminal()) return;
  if (recorder_) recorder_->note_painted(view_->content.rows, active_->row.pane_id);
  if (std::optional<uint64_t> stamp = std::exchange(active_->meta.stamp, std::nullopt))
    offer_command({FarCommand::Receipt{*stamp, active_->key()}});
  if (has_to_remember()) remember_active_terminal(cx);
}

// ---- Messages ----

AnyElement Corvel::render_waiting(std::string_view text, Window& window, Context& cx) {
  return message_screen(text, window)
      .track_focus(focus_)
      .on_key_down(call(&Corvel::on_message_key, cx))
      .child(message_button("cancel-connection", "К серверам · Esc", window)
                 .on_click(call(&Corvel::cancel_connection, cx)));
}

AnyElement Corvel::render_notice(Window& window, Context& cx) {
  auto& screen = message_screen(*notice_, window)
                     .track_focus(focus_)
                     .on_key_down(call(&Corvel::on_message_key, cx))
                     .child(message_button("new-terminal", "Новый терминал · Enter", window)
                                .on_click(call(&Corvel::open_new_terminal, cx)));
  if (can_reconnect() || (active_ && active_->still_attached())) {
    screen.child(message_button("back-to-terminal", "К терминалу · Esc", window)
                     .on_click(call(&Corvel::go_back_to_terminal, cx)));
  }
  return screen;
}

/// Who is in the middle of typing when a message appears goes on for a moment. That was
/// meant for the terminal before, and must not open another and run there.
static constexpr std::chrono::milliseconds longest_typing_pause{600};

void Corvel::on_message_key(const vantor::KeyPress& press, Window& window, Context& cx) {
  const std::string& key = press.keystroke.key;
  bool is_answer = !press.keystroke.modifiers.any() && (key == "enter" || key == "escape");
  if (!is_answer) typed_at_ = cx.app().now();
  if (!is_answer || press.is_held || cx.app().now() - typed_at_ < longest_typing_pause) return;
  cx.app().stop_propagation();
  answered_with_ = key;
  bool waits = !notice_ || (pending_resume_ && !active_);
  if (key == "enter") {
    if (!waits) open_new_terminal(window, cx);
  } else if (waits) {
    cancel_connection(window, cx);
  } else {
    go_back_to_terminal(window, cx);
  }
}

}  // namespace corvel
