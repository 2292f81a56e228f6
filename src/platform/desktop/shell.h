// What the desktop does for other programs: it opens things, shows files in
// their folder, lets people choose files. All of these wait for it, some for as
// long as a dialog is open: call them on the thread pool.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/desktop/types.h"

namespace platform {

/// Opens a link or a file with the program that the user prefers for it.
base::Result<> open_with_desktop(const std::string& target);
/// Shows the file's folder with the file selected.
base::Result<> reveal_in_folder(const std::string& path);

struct FileDialog {
  /// The window that the dialog belongs to, or null.
  HWND owner = nullptr;
  std::optional<std::string> accept_label;
  bool folders = false;
  bool several = false;
};
/// None when the user closed it without choosing.
base::Result<std::optional<std::vector<std::string>>> choose_files(const FileDialog& dialog);

struct SaveDialog {
  HWND owner = nullptr;
  std::string folder;
  std::optional<std::string> name;
};
base::Result<std::optional<std::string>> choose_new_file(const SaveDialog& dialog);

/// For a program that can't show a window of its own. Returns once it was read.
void show_error(const std::string& caption, const std::string& text);

}  // namespace platform
