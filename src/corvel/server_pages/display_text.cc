/*
 * Shortens a name by whole characters, so that the cut never falls inside a UTF-8 sequence.
 */
#include "corvel/server_pages/display_text.h"

#include "base/utf8.h"

namespace corvel {

std::string short_name(std::string_view name) {
  constexpr size_t longest = 100;  // characters
  std::string_view rest = name;
  for (size_t i = 0; i < longest && !rest.empty(); ++i)
    rest.remove_prefix(base::decode_char(rest).length);
  // The difference of the sizes is the number of bytes that the loop has passed.
  std::string shown = sanitize_display_text(name.substr(0, name.size() - rest.size()));
  if (!rest.empty()) shown += "…";
  return shown;
}

}  // namespace corvel
