// Which words on the screen of a pane name files. Its brain is asked for each word once, in
// batches: while the pointer moves over the screen, the window asks for the next one.
//
//   if (auto batch = checks.next_batch(pane, file_origin(...), links.path_words(content))) {
//     // ...75 ms later, on a background thread:
//     FoundPaths found = check_screen_paths(*batch);
//     // ...and back on the main thread:
//     if (checks.finish(*batch, std::move(found))) ...there may be another
//   }
//   links.set_files(checks.files());
#pragma once
#include <expected>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/files/file_origin.h"

namespace corvel {

/// The file that each word names.
using FoundPaths = std::map<std::string, std::string, std::less<>>;

/// What is asked for together. Nobody wants the answer any more once the token is gone.
struct PathBatch {
  FileOrigin origin;
  std::vector<std::string> words;
  std::weak_ptr<const void> token;
};

/// Waits for the brain's answers, 5 seconds at most: never call it on the main thread. Empty where
/// nobody wants them, or no files may be read.
FoundPaths check_screen_paths(const PathBatch& batch);

/// Belongs to a window; main thread only.
class ScreenPathChecks {
 public:
  using Words = std::shared_ptr<const std::vector<std::string>>;

  /// The words that nobody was asked about yet, each once. None where there are none, a batch is
  /// under way, or the pane's folder is uncertain. Forgets what was found for another pane or
  /// folder, and words that have left the screen.
  std::optional<PathBatch> next_batch(const ActivePaneKey& pane,
                                      const std::expected<FileOrigin, std::string>& origin,
                                      const Words& words);
  /// False where the batch isn't wanted any more: then nothing changes.
  bool finish(const PathBatch& batch, FoundPaths found);
  void clear() { *this = {}; }

  const FoundPaths& files() const { return found_; }
  /// What to open for a word that was clicked: the file that it was found to name, or itself.
  std::string file_for(std::string_view word, const ActivePaneKey& pane,
                       const std::optional<FileOrigin>& origin) const;

 private:
  void forget_words_that_left();

  std::optional<ActivePaneKey> pane_;
  std::optional<FileOrigin> origin_;
  /// The words on the screen when it was last looked at.
  Words words_;
  std::set<std::string, std::less<>> checked_;
  FoundPaths found_;
  /// The token of the batch that is under way; null without one.
  std::shared_ptr<const void> token_;
  std::vector<std::string> pending_;
};

}  // namespace corvel
