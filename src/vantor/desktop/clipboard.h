// The framework's clipboard items on the system's clipboard. A text may carry a
// remark of ours: it counts only as long as the text beside it is the same.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "vantor/values/clipboard_item.h"

namespace vantor {

/// Only the first entry is written. A picture is there as a PNG file too, which
/// every program takes.
void write_to_clipboard(const ClipboardItem& item);
std::optional<ClipboardItem> read_from_clipboard();
/// The text, also where a picture or files are offered before it.
base::Result<std::optional<std::string>> read_text_from_clipboard();
// See vantor/platform/platform.h. Any thread.
uint32_t clipboard_sequence();
bool has_picture_on_clipboard();
base::Result<std::optional<CopiedPicture>> read_picture_from_clipboard(PictureLimits limits);

uint64_t sea_hash(std::string_view bytes);

}  // namespace vantor
