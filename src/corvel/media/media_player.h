// Shows a picture, an animation or a film: a thread decodes it and sends what there is to see.
//
//   MediaPlayer player = TRY(MediaPlayer::start({.input = bytes, .size = size, .is_video = true}));
//   while (auto event = co_await next(player.events)) ...
//   player.send({PlaybackCommand::Kind::Pause});
//
// Dropping the player ends all of it at once, programs and sound too.
#pragma once
#include <cstdint>
#include <memory>

#include "base/channel.h"
#include "base/result.h"
#include "corvel/media/audio_link.h"
#include "corvel/media/decoder.h"
#include "corvel/media/media_messages.h"

namespace corvel {

struct MediaSource {
  DecoderInput input;
  /// How large the file is.
  uint64_t size = 0;
  bool is_video = false;
  /// The place that it has, in pixels: a film isn't decoded in a larger size.
  uint32_t max_width = 0;
  uint32_t max_height = 0;
};

class MediaPlayer {
 public:
  static base::Result<MediaPlayer> start(MediaSource source);
  MediaPlayer(MediaPlayer&&) = default;
  MediaPlayer& operator=(MediaPlayer&& other) noexcept;
  ~MediaPlayer();

  /// False where nothing plays any more.
  bool send(PlaybackCommand command) const;

  /// May be taken out, by the task that waits for them. Closed after the last one.
  base::Receiver<MediaEvent> events;
  std::shared_ptr<MediaControl> control = std::make_shared<MediaControl>();

 private:
  MediaPlayer() = default;
  std::shared_ptr<RegisteredChild> slot_ = std::make_shared<RegisteredChild>();
  base::Sender<PlaybackCommand> commands_;
};

}  // namespace corvel
