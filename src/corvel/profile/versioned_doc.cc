#include "corvel/profile/versioned_doc.h"

#include "corvel/profile/profile_file.h"

namespace corvel {

using base::Result;

base::Error invalid_record() {
  return {base::ErrorKind::InvalidData, 0, "Неверный формат или версия записи Corvel"};
}

std::optional<json::Value> other_version(std::string_view text) {
  Result<json::Value> document = json::parse(text);
  if (!document) return std::nullopt;
  const json::Value* version = document->find("version");
  if (const json::Array* fields = document->array(); fields && !fields->empty())
    version = &fields->front();
  if (!version || !version->f64() || version->u64() == 1) return std::nullopt;
  return *version;
}

Result<bool> set_aside_damaged(const std::string& path) {
  platform::File file = TRY(open_profile_file(path, IfMissing::Fail));
  Result<std::string> text = read_small(file);
  bool too_large = !text && text.error().kind == base::ErrorKind::InvalidData;
  if (!too_large && other_version(TRY(std::move(text)))) return false;
  TRY(platform::disk().rename(path, path + ".damaged", platform::IfExists::Replace));
  return true;
}

}  // namespace corvel
