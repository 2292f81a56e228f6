// Reading the clipboard as it was when the user pasted: what another program copies meanwhile was
// never meant for the pane.
#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>

#include "platform/image/clipboard_image.h"
#include "vantor/platform/platform.h"

namespace corvel {

/// The text on the clipboard, none where it holds something else, or why it can't be had, for the
/// user. `sequence` is the clipboard's number at the paste.
std::expected<std::optional<std::string>, std::string> read_clipboard_text(
    vantor::Platform& platform, uint32_t sequence);

/// The same for a picture, cleaned. Any thread; it may take seconds. The user doesn't read its
/// errors.
base::Result<std::optional<platform::ClipboardImage>> read_clipboard_image(
    vantor::Platform& platform, uint32_t sequence);

}  // namespace corvel
