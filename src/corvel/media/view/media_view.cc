// What is known of the picture, and what keys do.
#include "corvel/media/view/media_view.h"

#include <algorithm>
#include <utility>

namespace corvel {

using vantor::RenderImage;
using Kind = PlaybackCommand::Kind;

void MediaView::open(MediaPlayer player) {
  // Puts everything back to its start: zoom, picture and also `sent_commands_`, which has to count
  // from 0 for the new player. It would wipe `player_` too, so that is set afterwards.
  close();
  player_ = std::move(player);
}

void MediaView::stop() {
  // Without a status the bar loses its playback buttons. The picture, its zoom and `info_` are
  // left alone.
  player_.reset();
  status_.reset();
  until_drawn_ = {};
}

void MediaView::pause() {
  // The test is needed because `toggle_play()` would start a paused film.
  if (status_ && status_->state == PlayState::Playing) toggle_play();
}

std::optional<std::string> MediaView::take(MediaEvent event) {
  if (auto* info = std::get_if<MediaInfo>(&event)) {
    info_ = std::move(info->text);
  } else if (auto* status = std::get_if<PlaybackStatus>(&event)) {
    // A status from before the last command doesn't know what that has changed.
    if (status_ && status->commands < sent_commands_) {
      // Only these two are changed here ahead of the player, by `toggle_play()` and `end_seek()`.
      // Speed, loop and total are taken from the late status all the same.
      status->state = status_->state;
      status->current = status_->current;
    }
    status_ = *status;
  } else if (auto* frame = std::get_if<MediaFrame>(&event)) {
    // Replaces the sender of the frame before, which closes that one even if its frame was never
    // drawn.
    until_drawn_ = std::move(frame->until_drawn);
    std::vector<vantor::AtlasPicture> sizes;
    for (MediaPixels& pixels : frame->sizes) {
      const auto width = static_cast<int32_t>(pixels.width),
                 height = static_cast<int32_t>(pixels.height);
      sizes.push_back({{width, height}, std::move(pixels.bgra)});
    }
    picture_ = picture_ ? RenderImage::create_after(*picture_, std::move(sizes))
                        : RenderImage::create(std::move(sizes));
  } else {
    std::string text = std::move(std::get<MediaFailed>(event).text);
    close();
    return text;
  }
  return std::nullopt;
}

// Not a mere question: each call for an undrawn picture uses up patience. Ten calls in a row give
// true, the eleventh gives false and closes `until_drawn_`, so the player goes on.
bool MediaView::awaits_drawing() {
  const bool awaits =
      picture_ && pointer_->drawn != picture_->version() && pointer_->patience-- > 0;
  if (!awaits) until_drawn_ = {};
  return awaits;
}

// ---- Keys ----

bool MediaView::press_key(std::string_view key, const vantor::Modifiers& held, bool is_repeated) {
  if (held.alt) return false;
  const bool is_zoom = key == "+" || key == "-" || key == "=" || key == "0";
  if ((held.control || held.platform) && !is_zoom) return false;
  // These keys switch something over, and do so once for each press.
  constexpr std::string_view switches[] = {"1", "b", "l", "m", "space"};
  // True although nothing is done: the key counts as used, so a held key isn't passed on as an
  // unknown one.
  if (is_repeated && std::ranges::count(switches, key) > 0) return true;
  if (status_ && press_playback_key(key)) return true;
  return is_film() ? press_sound_key(key) : press_view_key(key);
}

bool MediaView::command(PlaybackCommand command) {
  const bool is_sent = player_ && player_->send(command);
  // Counts only what the player took, as `take()` compares this with the count in each status.
  if (is_sent) ++sent_commands_;
  return is_sent;
}

bool MediaView::toggle_play() {
  if (!status_) return false;
  static constexpr Kind next[] = {Kind::Pause, Kind::Play, Kind::Replay};
  // If the command can't be sent, the shown state has to stay as it is.
  if (!command({next[std::to_underlying(status_->state)]})) return false;
  // The button shows it at once.
  const bool was_playing = status_->state == PlayState::Playing;
  status_->state = was_playing ? PlayState::Paused : PlayState::Playing;
  return true;
}

bool MediaView::press_playback_key(std::string_view key) {
  struct Key {
    std::string_view key;
    PlaybackCommand command;
  };
  // The second value is a number of steps, the third a part of the film: "end" seeks to 1. Nothing
  // is changed here ahead of the player, so the bar shows a new speed or loop once a status tells
  // of it.
  static constexpr Key keys[] = {
      {"right", {Kind::Jump, 1}},    {"left", {Kind::Jump, -1}},    {".", {Kind::Step, 1}},
      {",", {Kind::Step, -1}},       {"]", {Kind::ChangeSpeed, 1}}, {"[", {Kind::ChangeSpeed, -1}},
      {"s", {Kind::ChangeSpeed, 0}}, {"l", {Kind::ToggleLoop}},     {"home", {Kind::Seek, 0, 0}},
      {"end", {Kind::Seek, 0, 1}},
  };
  if (key == "space") return toggle_play();
  auto found = std::ranges::find(keys, key, &Key::key);
  return found != std::end(keys) && command(found->command);
}

bool MediaView::press_view_key(std::string_view key) {
  MediaZoom& zoom = pointer_->zoom;
  if (key == "+" || key == "=") {
    zoom.zoom_at(1.25f, {}, picture_size());
  } else if (key == "-") {
    zoom.zoom_at(0.8f, {}, picture_size());
  } else if (key == "0" || key == "1") {
    // "1" switches between fitted and 1:1. From any other fixed scale, such as 2.3, it goes back
    // to fitted first.
    const bool fits = key == "0" || zoom.fixed;
    zoom.fixed = fits ? std::nullopt : std::optional(1.0f);
    zoom.offset = {};
  } else if (key == "b") {
    has_backdrop_ = !has_backdrop_;
  } else {
    return false;
  }
  return true;
}

bool MediaView::press_sound_key(std::string_view key) {
  if (!has_audio()) return false;
  MediaControl& control = *player_->control;
  if (key == "m") {
    control.muted = !control.muted;
  } else if (key == "up" || key == "down") {
    // Reckoned as `int`, since 0 - 10 must become 0 and not wrap round in a `uint8_t`.
    const int volume = std::clamp(control.volume + (key == "up" ? 10 : -10), 0, 100);
    control.volume = static_cast<uint8_t>(volume);
    // Any change that leaves some sound ends the muting, a quieter one too. At 0 it stays as it
    // was.
    if (volume > 0) control.muted = false;
  } else {
    return false;
  }
  return true;
}

}  // namespace corvel
