#pragma once
#include <charconv>
#include <optional>
#include <string_view>

#include "base/trim.h"

namespace base {

/// A whole decimal number with an optional sign and white space around it; none where the
/// text is anything else or the number doesn't fit.
template <class T>
std::optional<T> decimal(std::string_view text) {
  text = trim(text);
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  T value{};
  auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc{} || end != text.data() + text.size()) return std::nullopt;
  return value;
}

}  // namespace base
