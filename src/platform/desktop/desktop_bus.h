// The desktop's services on its message bus (D-Bus): dialogs and the file manager.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"

namespace platform {

/// What lets programs ask the desktop for things, each by an interface of its own.
inline constexpr const char* portal = "org.freedesktop.portal.Desktop";
inline constexpr const char* portal_path = "/org/freedesktop/portal/desktop";

/// Whether a file manager did it.
bool show_in_file_manager(const std::string& uri);

struct PortalRequest {
  const char* method = "OpenFile";  // or "SaveFile"
  /// "x11:" and the number of the window in hexadecimal digits, or empty.
  std::string owner;
  std::optional<std::string> accept_label;
  bool folders = false;
  bool several = false;
  std::string folder;
  std::optional<std::string> name;
};
/// Opens a dialog and waits for its end. None when it was closed without a choice.
base::Result<std::optional<std::vector<std::string>>> ask_portal(const PortalRequest& request);

}  // namespace platform
