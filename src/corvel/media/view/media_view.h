// A picture or film that is looked at: what is shown of it, and what buttons, keys and the pointer
// do. The view that it is a part of keeps a `MediaView`, hands it the events of its player and says
// how its listeners reach it:
//
//   media_.open(*player); ... media_.take(event) ...
//   div().child(media_.render_picture(material, owner, window)).child(media_.render_bar(look,
//   owner))
//
//   media_picture.cc  the picture and the pointer on it
//   media_bar.cc      the buttons below it
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/controls/material.h"
#include "corvel/media/media_player.h"
#include "corvel/media/view/media_zoom.h"
#include "vantor/elements/div.h"

namespace corvel {

class MediaView {
 public:
  /// Calls `change` with the view, which may be gone, and has it drawn again.
  using Owner = std::function<void(const std::function<void(MediaView&)>& change,
                                   vantor::Window& window, vantor::App& app)>;

  /// The colour behind a picture in every theme, as 0xRRGGBB.
  static constexpr uint32_t background = 0x121821;

  /// Shows what the player sends. The one before ends.
  void open(MediaPlayer player);
  void close() { *this = MediaView(); }
  /// Ends the player. What is seen stays.
  void stop();
  void pause();
  /// Gives why nothing can be shown any more.
  std::optional<std::string> take(MediaEvent event);

  /// "Video  ·  1280 × 720  ·  …"; empty before it is known.
  const std::string& info() const { return info_; }
  bool has_picture() const { return picture_ != nullptr; }
  /// The picture is still to be drawn, and the next one had better wait for a moment. Not for long:
  /// a window that can't be seen isn't drawn at all, and its film runs on.
  bool awaits_drawing();

  /// False for a key that means nothing here. It has the name that a Latin layout gives it.
  bool press_key(std::string_view key, const vantor::Modifiers& held, bool is_repeated = false);

  vantor::AnyElement render_picture(const Material& material, const Owner& owner,
                                    vantor::Window& window);
  struct BarLook {
    Material material;
    /// There is no room for long labels.
    bool is_compact = false;
  };
  vantor::AnyElement render_bar(const BarLook& look, const Owner& owner);

 private:
  struct Press {
    vantor::Point start;
    /// The picture's offset at that time.
    vantor::Point offset;
    bool is_drag = false;
  };

  bool is_film() const { return status_ && status_->is_film(); }
  bool has_audio() const { return player_ && player_->control->has_audio; }
  bool command(PlaybackCommand command);
  bool toggle_play();
  bool press_playback_key(std::string_view key);
  bool press_view_key(std::string_view key);
  bool press_sound_key(std::string_view key);
  vantor::Size picture_size() const;

  void press(vantor::Point place);
  void drag(vantor::Point place);
  void release(vantor::Point place);
  /// Follows the pointer after a press on the picture or the track, wherever it goes.
  void follow_pointer(vantor::Div& area, const Owner& owner);
  void scroll(const vantor::WheelScroll& wheel);

  // The track that shows how far a film is.
  bool can_seek() const { return status_ && (status_->total || !is_film()); }
  float progress() const;
  std::string position_text() const;
  void drag_seek(vantor::Point place);
  void end_seek();
  vantor::AnyElement render_track(const BarLook& look, const Owner& owner);

  std::optional<MediaPlayer> player_;
  std::string info_;
  std::optional<PlaybackStatus> status_;
  uint64_t sent_commands_ = 0;
  std::shared_ptr<const vantor::RenderImage> picture_;
  /// Closed once the frame was drawn: it is so large that the player waits for that with the next
  /// one.
  base::Sender<std::monostate> until_drawn_;
  float window_scale_ = 1;

  /// The part of the film that the pointer is at, and the one that was asked for.
  struct Seek {
    float fraction = 0;
    float sent = 0;
  };
  /// Shared with what is drawn: that finds the places, and listens to the pointer.
  struct Pointer {
    MediaZoom zoom;
    vantor::Bounds track;
    std::optional<Press> press;
    std::optional<Seek> seek;
    /// The version of the picture that was drawn last.
    std::optional<uint64_t> drawn;
    /// How often a film waits for that. Then nobody seems to draw.
    static constexpr int most_patience = 10;
    int patience = most_patience;
  };
  std::shared_ptr<Pointer> pointer_ = std::make_shared<Pointer>();
  bool has_backdrop_ = false;
};

}  // namespace corvel
