/*
 * Works out what a press on the shown screen opens, and which of its words still have to be
 * checked as file names. Each request first asks origin_of for the machine and folder that the
 * pane's files come from, and checks_ keeps the answers under the pane's key. A press settles its
 * file when the button goes down, while open takes the origin anew at the release, so a pane that
 * has changed in between can be told apart.
 */
#include "corvel/terminal_view/openable_items.h"

#include <utility>

namespace corvel {

// Remembers one pane at most: a confirmed folder of another pane replaces the key. An origin
// without confirmation leaves the key alone, so the next call for the same pane still reports
// had_confirmed_cwd.
std::expected<FileOrigin, std::string> OpenableItems::origin_of(const ShownPane& shown) {
  if (!shown) return file_origin({});
  auto origin = file_origin(PaneForFiles{.brain = shown->brain,
                                         .pane_id = shown->row.pane_id,
                                         .cwd = shown->row.directory,
                                         .is_attached = shown->still_attached(),
                                         .had_confirmed_cwd = confirmed_cwd_pane_ == shown->key()});
  if (origin && origin->cwd_confirmed) confirmed_cwd_pane_ = shown->key();
  return origin;
}

// ---- Clicks ----

void OpenableItems::note_press(SelectionGesture& gesture, const ShownPane& shown) {
  auto* path = gesture.item ? std::get_if<ScreenPath>(&*gesture.item) : nullptr;
  if (!path) return;
  if (!viewer_) return gesture.item.reset();
  if (auto origin = origin_of(shown)) gesture.file.origin = *std::move(origin);
  // Runs even if origin_of has failed. The lookup then uses the origin that the gesture already
  // had.
  gesture.file.path = checks_.file_for(path->path, shown->key(), gesture.file.origin);
}

Opening OpenableItems::open(const OpenItem& pressed, const ShownPane& shown) {
  return open_item(pressed, origin_of(shown));
}

// ---- Files on the screen ----

std::optional<PathBatch> OpenableItems::next_batch(const ShownPane& shown) {
  if (!viewer_ || !shown) return std::nullopt;
  ScreenViewState& screen = shown.screen();
  return checks_.next_batch(shown->key(), origin_of(shown),
                            screen.links.path_words(screen.content));
}

bool OpenableItems::underline(const ShownPane& shown) const {
  return shown.screen().links.set_files(checks_.files());
}

void OpenableItems::forget(const ShownPane& shown) {
  // Must come before underline, which hands the emptied set to the screen and so takes the old
  // marks away.
  checks_.clear();
  underline(shown);
}

}  // namespace corvel
