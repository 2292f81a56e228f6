// The ways in which a shell names its folder and its machine.
#pragma once
#include <optional>
#include <string_view>

#include "ondrel_vt/shadow_event.h"

namespace ondrel_vt {

/// A "file://" or "kitty-shell-cwd://" URL.
std::optional<WorkingDirectory> read_url_directory(std::string_view text);
/// "9;" and a folder as PowerShell and other Windows shells write it.
std::optional<WorkingDirectory> read_windows_directory(std::string_view text);
/// "P;Cwd=" and a folder with escapes, as editors' shell scripts write it.
std::optional<WorkingDirectory> read_editor_directory(std::string_view text);
/// A folder as it is. The report becomes `prefix` and `text`, the whole command's text.
std::optional<WorkingDirectory> read_plain_directory(std::string_view folder,
                                                     std::string_view prefix,
                                                     std::string_view text);
std::optional<RemoteHost> read_remote_host(std::string_view host, std::string_view prefix,
                                           std::string_view text);

}  // namespace ondrel_vt
