/*
 * Runs `open_media` for one source on a detached thread, with events coming out through one
 * channel and commands going in through another. Both sides share the slot, so the destructor can
 * end the decoding program without waiting for the thread.
 */
#include "corvel/media/media_player.h"

#include <utility>

#include "base/thread.h"
#include "corvel/media/open_media.h"

namespace corvel {

base::Result<MediaPlayer> MediaPlayer::start(MediaSource source) {
  MediaPlayer player;
  // Few events wait there: a film's frame takes megabytes.
  auto [event_sender, events] = base::channel<MediaEvent>(4);
  auto [commands, command_receiver] = base::channel<PlaybackCommand>(base::unbounded);
  player.events = std::move(events);
  player.commands_ = std::move(commands);
  auto body = [source = std::move(source),
               channels = ViewerChannels{std::move(event_sender), std::move(command_receiver),
                                         player.control, player.slot_}]() mutable {
    // A second sender, taken before `channels` is moved away, so that a failure can still be told.
    const base::Sender<MediaEvent> events = channels.events;
    auto done = open_media(source, std::move(channels));
    if (!done) events.send(MediaFailed{std::move(done).error().text});
  };
  TRY(base::Thread::start("corvel-viewer", std::move(body))).detach();
  return player;
}

// What this player had goes to `other`, whose destructor kills that slot.
MediaPlayer& MediaPlayer::operator=(MediaPlayer&& other) noexcept {
  std::swap(events, other.events);
  std::swap(control, other.control);
  std::swap(slot_, other.slot_);
  std::swap(commands_, other.commands_);
  return *this;
}

// The slot is null once the player was moved from.
MediaPlayer::~MediaPlayer() {
  if (slot_) slot_->kill();
}

bool MediaPlayer::send(PlaybackCommand command) const {
  return commands_.send(std::move(command)) == base::ChannelStatus::Done;
}

}  // namespace corvel
