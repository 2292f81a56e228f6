// The buttons below the picture. Each does what a key does.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <utility>

#include "corvel/media/view/media_view.h"
#include "vantor/elements/canvas.h"

namespace corvel {

using vantor::App;
using vantor::Bounds;
using vantor::Div;
using vantor::div;
using vantor::Window;

// ---- How far it is ----

float MediaView::progress() const {
  // While the track is dragged, the pointer's place wins over the status, so frames that still
  // arrive don't pull the filled part back.
  if (pointer_->seek) return pointer_->seek->fraction;
  if (!status_ || !status_->total) return 0;
  // Frames count from 0, so the last of 12 is 11, and there the track is full: 11 / 11. The least
  // total of 2 keeps the divisor at 1 or more: a single frame gives 0 / 1 and not 0 / 0.
  const uint64_t last = std::max<uint64_t>(*status_->total, 2) - 1;
  return std::min(static_cast<float>(status_->current) / static_cast<float>(last), 1.0f);
}

// Reads `status_` without a test, so it may be called only while there is one; `render_bar()` sees
// to that.
std::string MediaView::position_text() const {
  const std::optional<uint64_t>& total = status_->total;
  if (!is_film()) {
    const std::string frame = fmt::format("Кадр {}", status_->current + 1);
    return total ? fmt::format("{} / {}", frame, *total) : frame;
  }
  // Reached only for a film, and takes its interval as given.
  auto time = [&](uint64_t frames) {
    const std::chrono::duration<double> length = *status_->interval;
    // A frame is a little longer than its whole nanoseconds.
    constexpr double rest = 0.001;
    // At 30 frames a second the interval is cut to 33333333 ns, and 30 frames come to 0.99999999
    // s. Without the rest that would be shown as 0:00.
    const auto seconds = static_cast<uint64_t>(static_cast<double>(frames) * length.count() + rest);
    return fmt::format("{}:{:02}", seconds / 60, seconds % 60);
  };
  if (!total) return time(status_->current);
  // The last frame starts before the film's end: frame 2999 of 3000 at 40 ms starts at 119.96 s,
  // which reads 1:59. Once the film has ended, its whole length is shown instead.
  const bool is_over = status_->state == PlayState::Ended;
  return fmt::format("{} / {}", time(is_over ? *total : status_->current), time(*total));
}

void MediaView::drag_seek(vantor::Point place) {
  const Bounds& track = pointer_->track;
  // On a track from x = 100 that is 200 wide, x = 150 gives 0.25, and x = 400 gives 1.5, which is
  // cut to 1. The least width of 1 avoids a division by zero while the track has no width.
  const float part = (place.x - track.origin.x) / std::max(track.size.width, 1.0f);
  const float fraction = std::clamp(part, 0.0f, 1.0f);
  // The film jumps on the press, and once more where the pointer is let go.
  if (!pointer_->seek) {
    command({PlaybackCommand::Kind::Seek, 0, fraction});
    // Both parts start out equal, so a plain click seeks only once: `end_seek()` sends nothing
    // unless `fraction` has changed since.
    pointer_->seek = Seek{fraction, fraction};
  }
  pointer_->seek->fraction = fraction;
}

void MediaView::end_seek() {
  // Taken out first, so that `progress()` follows the status again. Every release comes through
  // here, and without a drag on the track there is nothing to do.
  const std::optional<Seek> seek = std::exchange(pointer_->seek, std::nullopt);
  if (!seek) return;
  if (seek->fraction != seek->sent) command({PlaybackCommand::Kind::Seek, 0, seek->fraction});
  // The track shows the new place at once, without waiting for the player.
  if (!status_ || !status_->total) return;
  // The least total of 1 keeps the unsigned subtraction from wrapping round at 0. For 3000 frames,
  // half of the track is 2999 * 0.5 = 1499.5, rounded to frame 1500.
  const auto last = static_cast<float>(std::max<uint64_t>(*status_->total, 1) - 1);
  // A sent seek has raised `sent_commands_`, so `take()` keeps this frame until a status comes
  // that knows of the seek.
  status_->current = static_cast<uint64_t>(std::round(last * seek->fraction));
}

vantor::AnyElement MediaView::render_track(const BarLook& look, const Owner& owner) {
  const Material& material = look.material;
  // Holds the shared `Pointer` and not the view, which may be gone when this runs. `drag_seek()`
  // measures against the bounds that are noted here.
  auto note_place = [pointer = pointer_](const Bounds& bounds, Window&, App&) {
    return pointer->track = bounds;
  };
  auto paint = [part = progress(), back = material.divider_strong(), fill = material.accent()](
                   const Bounds& bounds, const Bounds&, Window& window, App&) {
    constexpr float height = 4;
    Bounds line{{bounds.origin.x, bounds.center().y - height / 2}, {bounds.size.width, height}};
    window.insert_quad(vantor::fill(line, back));
    line.size.width *= part;
    window.insert_quad(vantor::fill(line, fill));
  };
  // The line is only 4 high, but the whole height of 24 can be pressed.
  Div& track = div().id("media-seek-track").flex_1().min_w(24).h(24).mx(6);
  if (can_seek()) {
    // Only the press is heard here. Moves and the release come through `follow_pointer()` on the
    // picture, so a drag goes on when the pointer leaves the track.
    track.cursor(vantor::CursorStyle::PointingHand)
        .on_mouse_down(vantor::MouseButton::Left, [owner](const vantor::ButtonPress& press,
                                                          Window& window, App& app) {
          owner([&](MediaView& view) { view.drag_seek(press.position); }, window, app);
        });
  }
  return track.child(vantor::canvas(note_place, paint).size_full());
}

// ---- The buttons ----

static Div& bar_button(const Material& material, vantor::SharedText id, vantor::SharedText label,
                       bool is_active) {
  const auto marked =
      vantor::style().bg(material.selected_fill()).text_color(material.selected_text());
  Div& button = div()
                    .id(std::move(id))
                    .row()
                    .center()
                    .flex_none()
                    .h(24)
                    .min_w(24)
                    .px(5)
                    .rounded(5)
                    .text_color(is_active ? material.accent() : material.text())
                    .cursor(vantor::CursorStyle::PointingHand)
                    .hover(marked)
                    .child(std::move(label));
  if (is_active) button.font_weight(vantor::FontWeight::semibold);
  return button;
}

vantor::AnyElement MediaView::render_bar(const BarLook& look, const Owner& owner) {
  const Material& material = look.material;
  const bool is_compact = look.is_compact;
  Div& bar = div()
                 .row()
                 .align_items(vantor::AlignItems::Center)
                 .w(vantor::part(1))
                 .h(32)
                 .gap(is_compact ? 2 : 5)
                 .px(is_compact ? 4 : 10)
                 .bg(material.surface())
                 .text_size(12)
                 .line_height(16)
                 .nowrap()
                 .text_color(material.muted_text());
  // Before the first picture the bar is empty but keeps its height, so the picture's room doesn't
  // change when the buttons come.
  if (!picture_) return bar;
  auto add = [&](vantor::SharedText id, std::string_view key, vantor::SharedText label,
                 bool is_active = false) {
    // The handler outlives this call and keeps `key` as a view, so callers have to pass text that
    // lasts, such as the literals below.
    bar.child(bar_button(material, std::move(id), std::move(label), is_active)
                  .on_click([owner, key](const auto&, Window& window, App& app) {
                    owner([&](MediaView& view) { view.press_key(key, {}); }, window, app);
                  }));
  };
  auto choose = [&](vantor::SharedText compact, vantor::SharedText wide) {
    return is_compact ? compact : wide;
  };

  if (status_) {
    // Indexed by the number of the state, as is `next` in `toggle_play()`: both depend on the
    // order of `PlayState`. The label names what a press will do, so a playing film shows "Пауза".
    const vantor::SharedText play[] = {"Пауза", choose("Пуск", "Продолжить"), "Повтор"};
    add("media-play-toggle", "space", play[std::to_underlying(status_->state)]);
    // A compact bar has no room for both the steps and the zoom buttons. A film has no zoom
    // buttons, so it keeps the steps.
    if (!is_compact || is_film()) {
      add("media-step-back", ",", "|‹");
      add("media-step-fwd", ".", "›|");
    }
    bar.child(render_track(look, owner));
    if (!is_compact) bar.child(div().flex_none().child(position_text()));
  }
  // `has_audio()` also asks whether there is a player, so `player_` can be read here. After
  // `stop()` these buttons go, though the picture stays.
  if (has_audio()) {
    const int volume = player_->control->volume;
    const bool is_muted = player_->control->muted;
    add("media-volume-down", "down", "−");
    const std::string level = fmt::format("{}{}%", is_compact ? "" : "Звук ", volume);
    add("media-mute", "m", is_muted ? choose("Выкл", "Без звука") : vantor::SharedText(level),
        is_muted);
    add("media-volume-up", "up", "+");
  }
  if (status_) {
    add("media-speed", "s", fmt::format("{}×", status_->speed));
    add("media-loop", "l", choose("↻", "Цикл"), status_->looping);
  }
  // What follows is about zoom and backdrop, which a film doesn't have: `scroll()` and
  // `press_key()` leave them out for it too.
  if (is_film()) return bar;

  // Empty while the picture is fitted to its room; otherwise the scale, where 2.3 is shown as
  // 230%.
  const std::optional<float>& zoom = pointer_->zoom.fixed;
  add("media-zoom-out", "-", "−");
  add("media-zoom-reset", "0",
      zoom ? vantor::SharedText(fmt::format("{:.0f}%", *zoom * 100))
           : vantor::SharedText("Вписать"));
  add("media-zoom-in", "+", "+");
  // An empty `zoom` equals no number, so a fitted picture doesn't light this button, even if it
  // happens to fit at 1.
  add("media-fit-toggle", "1", "1:1", zoom == 1.0f);
  if (!is_compact || !status_) add("media-backdrop", "b", "Фон", has_backdrop_);
  if (!is_compact && !status_) {
    bar.child(
        div().min_w(0).ml(6).truncate().child("Ctrl + колесо — масштаб · Перетаскивание — сдвиг"));
  }
  return bar;
}

}  // namespace corvel
