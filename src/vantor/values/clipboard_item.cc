/*
 * Wraps a text as an item with one entry, and gathers the texts of an item again.
 */
#include "vantor/values/clipboard_item.h"

namespace vantor {

ClipboardItem ClipboardItem::from_text(std::string text) {
  return {{ClipboardText{std::move(text), std::nullopt}}};
}

std::optional<std::string> ClipboardItem::text() const {
  std::optional<std::string> joined;
  for (const ClipboardEntry& entry : entries) {
    // No separator goes between the parts: "ab" and "cd" give "abcd".
    if (auto* part = std::get_if<ClipboardText>(&entry)) joined = joined.value_or("") + part->text;
  }
  return joined;
}

}  // namespace vantor
