/*
 * Reads a settings file as a JSON object and changes single members of it: the document is read,
 * the given members are set, and the whole is written back atomically only if it differs.
 */
#include "corvel/settings/json_file.h"

#include "base/json/parse.h"
#include "corvel/profile/profile_file.h"
#include "platform/os/atomic_write.h"

namespace corvel {

using base::ErrorKind;
using base::Result;

Result<std::string> read_settings_text(const std::string& path) {
  return read_small(TRY(platform::disk().open(path, platform::Open::ReadLinked)));
}

Result<json::Value> read_json_object(const std::string& path) {
  Result<std::string> text = read_settings_text(path);
  // Only a missing file counts as empty. With other errors an empty object would let
  // `change_json_object()` overwrite what couldn't be read.
  if (!text && text.error().kind == ErrorKind::NotFound) return json::Object();
  if (!text) return std::unexpected(std::move(text).error());
  json::Value document = TRY(json::parse(*text));
  if (!document.object()) return base::fail(ErrorKind::InvalidData, "expected a JSON object");
  return document;
}

Result<> change_json_object(const std::string& path, const json::Object& members,
                            JsonLayout layout) {
  json::Value document = TRY(read_json_object(path));
  json::Value before = document;
  for (const json::Member& member : members) document.set(member.key, member.value);
  if (document == before) return {};
  return platform::write_atomic(path, layout(document));
}

}  // namespace corvel
