// Paths as text. A path is UTF-8, and a text that begins with exactly one "/"
// is an absolute local path. Texts in another system's form ("C:\dir",
// "\\server\share") keep their meaning as text, so that a rule can tell them
// from relative ones, but they name no file here.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "base/temporary_text.h"

namespace platform {

bool is_absolute(std::string_view path);
/// False for every text in another system's form: opening it answers "not found".
bool names_local_file(std::string_view path);

/// The folder that holds the last name: "" for a bare name, none for "/" and "".
std::optional<std::string_view> parent_path(std::string_view path);
std::optional<std::string_view> parent_path(base::TemporaryText auto&& path) = delete;
/// The last name; none for "/", "" and a path that ends in "..".
std::optional<std::string_view> file_name(std::string_view path);
std::optional<std::string_view> file_name(base::TemporaryText auto&& path) = delete;
std::string join_path(std::string_view folder, std::string_view name);

/// The path from the root on, without ".", ".." and doubled separators. Links
/// are not looked at.
base::Result<std::string> absolute_path(std::string_view path);

}  // namespace platform
