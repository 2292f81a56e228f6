// What the thread of a `MediaPlayer` does, by kind of file: a picture is sent and that's it, the
// others run until their viewer is gone.
#pragma once
#include "base/channel.h"
#include "corvel/media/media_player.h"
#include "platform/image/image.h"

namespace corvel {

struct ViewerChannels {
  base::Sender<MediaEvent> events;
  base::Receiver<PlaybackCommand> commands;
  std::shared_ptr<MediaControl> control;
  /// Closed when the viewer is gone.
  std::shared_ptr<RegisteredChild> slot;
};

/// Gives why it can't be shown, for the user.
base::Result<> open_media(const MediaSource& source, ViewerChannels viewer);

base::Result<> play_video(const MediaSource& source, ViewerChannels viewer);
base::Result<> play_picture(const MediaSource& source, ViewerChannels viewer);
/// A GIF or WebP file, also one with a single frame.
base::Result<> play_animation(const MediaSource& source, platform::ImageCodec codec,
                              ViewerChannels viewer);

/// Fails with viewer_closed() where the viewer is gone.
base::Result<> send_viewer_event(const ViewerChannels& viewer, MediaEvent event);

}  // namespace corvel
