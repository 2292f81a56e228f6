// A picture from the clipboard on its way into a pane. It is read and cleaned, stored where the
// pane's programs can read it, and then its path is typed, not yet run.
//
//   auto paste = PicturePaste::begin(pane, clipboard_number, platform);     // with the key press
//   ... what was typed before it has reached the pane ...
//   std::optional<std::string> problem = co_await (*paste)->run(send);
//
// Letting go of the object ends it: nothing is typed any more. Main thread only.
#pragma once
#include <cstdint>
#include <expected>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "corvel/backend/far_command.h"
#include "corvel/backend/pane_in_use.h"
#include "platform/image/clipboard_image.h"
#include "vantor/platform/executor.h"
#include "vantor/platform/platform.h"

namespace corvel {

// Errors are texts for the user.
template <class T>
using PasteResult = std::expected<T, std::string>;

/// The pane, if a picture can be pasted into it.
PasteResult<std::shared_ptr<ImagePasteTarget>> prepare_image_paste_target(const PaneInUse& pane);

/// Has the worker store the picture; the receiver gets its path.
std::pair<FarCommand, base::Receiver<FarCommand::PasteImage::Stored>> image_paste_command(
    std::shared_ptr<ImagePasteTarget> target, platform::ClipboardImage image);

/// Where the clipboard holds none.
inline constexpr char no_picture[] = "В буфере нет изображения";

class PicturePaste {
 public:
  /// Reads the clipboard in the background, which must still hold what this number stands for.
  static PasteResult<std::shared_ptr<PicturePaste>> begin(
      const PaneInUse& pane, uint32_t sequence, std::shared_ptr<vantor::Platform> platform);
  ~PicturePaste() { target_->usable = false; }

  /// Whether it is still meant for the pane that the user works in.
  bool is_for(const PaneInUse& pane) const;

  /// Hands a command to the pane's worker; false where that can't be done any more.
  using Send = std::function<bool(FarCommand&&)>;
  /// To be called once. None when the path was typed, else what went wrong, for the user.
  vantor::Future<std::optional<std::string>> run(Send send);

 private:
  using Picture = vantor::TaskHandle<PasteResult<platform::ClipboardImage>>;

  PicturePaste(std::shared_ptr<ImagePasteTarget> target, Picture picture)
      : target_(std::move(target)), picture_(std::move(picture)) {}

  const std::shared_ptr<ImagePasteTarget> target_;
  Picture picture_;
};

}  // namespace corvel
