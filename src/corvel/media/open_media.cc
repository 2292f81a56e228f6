/*
 * Hands a source and the viewer's channels to the video or the picture path, and turns a send that
 * isn't Done into viewer_closed().
 */
#include "corvel/media/open_media.h"

#include <utility>

namespace corvel {

base::Result<> open_media(const MediaSource& source, ViewerChannels viewer) {
  return source.is_video ? play_video(source, std::move(viewer))
                         : play_picture(source, std::move(viewer));
}

base::Result<> send_viewer_event(const ViewerChannels& viewer, MediaEvent event) {
  if (viewer.events.send(std::move(event)) == base::ChannelStatus::Done) return {};
  return viewer_closed();
}

}  // namespace corvel
