// Where a file comes from whose name stands on a pane's screen: the pane's machine, and the folder
// that its shell works in. Worked out anew at every use, because both may change at any time.
#pragma once
#include <expected>
#include <optional>
#include <string>

#include "corvel/backend/connected_brain.h"

namespace corvel {

struct FileOrigin {
  BrainHandle brain;
  /// Empty where nobody knows it.
  std::string cwd;
  /// The brain has confirmed the folder.
  bool cwd_confirmed = false;
  friend bool operator==(const FileOrigin&, const FileOrigin&) = default;
};

/// What the window knows of the pane that it shows.
struct PaneForFiles {
  BrainHandle brain;
  std::string pane_id;
  std::string cwd;
  bool is_attached = false;
  /// The brain has told the pane's folder before. If it doesn't any more, that has changed.
  bool had_confirmed_cwd = false;
};
/// The error is for the user.
std::expected<FileOrigin, std::string> file_origin(const std::optional<PaneForFiles>& pane);

}  // namespace corvel
