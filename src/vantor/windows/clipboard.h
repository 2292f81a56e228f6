// The framework's clipboard items on the system's clipboard. A text may carry a
// remark of ours: it counts only as long as the text beside it is the same.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string_view>

#include "base/result.h"
#include "vantor/values/clipboard_item.h"

namespace vantor {

/// Makes a PNG file of another picture.
using PngEncoder = std::function<base::Result<std::vector<uint8_t>>(const ClipboardImage&)>;

/// Only the first entry is written.
void write_to_clipboard(const ClipboardItem& item, const PngEncoder& encode_png);
std::optional<ClipboardItem> read_from_clipboard();

uint64_t sea_hash(std::string_view bytes);

}  // namespace vantor
