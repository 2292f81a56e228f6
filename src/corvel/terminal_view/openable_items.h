// What can be opened on the screen of the pane that is shown: links, and words that name files of
// its machine. It decides; the window waits, asks the user and opens.
//
//   the pointer moves      if (auto batch = items.next_batch(shown)) ...ask its brain, and finish()
//                          items.underline(shown)
//   a button goes down     items.note_press(gesture, shown)
//   and up on the same     Opening what = items.open(pressed, shown)
#pragma once
#include <expected>
#include <functional>
#include <optional>
#include <string>

#include "corvel/files/screen_path_checks.h"
#include "corvel/screen/selection.h"
#include "corvel/terminal_view/shown_pane.h"

namespace vantor {
class App;
}

namespace corvel {

/// Shows a file of the machine that a pane runs on.
using FileViewer = std::function<void(OpenFile, vantor::App&)>;

/// Belongs to a window; main thread only. `shown` may be no pane at all.
class OpenableItems {
 public:
  /// Without a viewer, paths are plain text, and no brain is asked about them.
  explicit OpenableItems(FileViewer viewer) : viewer_(std::move(viewer)) {}

  /// Notes which file a pressed path names at that time.
  void note_press(SelectionGesture& gesture, const ShownPane& shown);
  Opening open(const OpenItem& pressed, const ShownPane& shown);
  const FileViewer& viewer() const { return viewer_; }

  /// Words that the pane's brain wasn't asked about yet, for `check_screen_paths`.
  std::optional<PathBatch> next_batch(const ShownPane& shown);
  /// False where nobody wants the answer any more.
  bool finish(const PathBatch& batch, FoundPaths found) {
    return checks_.finish(batch, std::move(found));
  }
  /// Marks the words that do name files. Returns whether they are others than before.
  bool underline(const ShownPane& shown) const;
  /// To be called when the pane goes: what is known of its files would keep its connection alive.
  void forget(const ShownPane& shown);

 private:
  std::expected<FileOrigin, std::string> origin_of(const ShownPane& shown);

  const FileViewer viewer_;
  ScreenPathChecks checks_;
  /// The pane whose folder its brain has told. If the brain tells none later, the folder counts as
  /// changed, and no file is opened from it.
  std::optional<ActivePaneKey> confirmed_cwd_pane_;
};

}  // namespace corvel
