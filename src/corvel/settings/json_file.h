// Settings files that other editions of the client, and people, add members to:
// what isn't ours stays as it is.
#pragma once
#include <string>

#include "base/json/value.h"
#include "base/json/write.h"
#include "base/result.h"

namespace corvel {

/// The file's text, through links; "not found" when there is no file.
base::Result<std::string> read_settings_text(const std::string& path);

/// The file's object; one without members when there is no file.
base::Result<json::Value> read_json_object(const std::string& path);

using JsonLayout = std::string (*)(const json::Value&);

/// Puts members into the file's object, each in its place or at the end. Writes
/// nothing when they are there already, or when the file can't be read.
base::Result<> change_json_object(const std::string& path, const json::Object& members,
                                  JsonLayout layout);

}  // namespace corvel
