#include "corvel/backend/source_caption.h"

namespace corvel {

std::string source_caption(const ConnectionNames& names) {
  if (!names.pooled.empty()) return std::string(names.pooled);
  bool is_local = names.source_key == "local";
  std::string_view own = is_local ? names.given : names.server;
  if (!names.source_key.empty() && !own.empty()) return std::string(own);
  return names.attached == "local" ? "Локально" : std::string(names.attached);
}

}  // namespace corvel
