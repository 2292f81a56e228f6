// Paths in records. A path is held and written as text.
#pragma once
#include <optional>
#include <string>

#include "base/json/value.h"
#include "base/result.h"

namespace headless {

/// Both absent, or the same steps: "/a//b/./c/" is "/a/b/c".
bool same_path(const std::optional<std::string>& a, const std::optional<std::string>& b);

/// A record with paths as compact text. A path from the system need not be text
/// at all; then there is no record that reads back, and this fails.
base::Result<std::string> text_with_paths(const json::Value& record);

}  // namespace headless
