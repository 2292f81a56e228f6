#include "ondrel_vt/text_unit.h"

#include "base/utf8.h"

namespace ondrel_vt {
namespace {

constexpr size_t longest_character = 4;

/// Where the last character may begin: at the last byte that doesn't continue one,
/// or at the text's end where none is near enough.
size_t last_start(std::string_view text) {
  for (size_t length = 1; length <= longest_character && length <= text.size(); ++length) {
    size_t at = text.size() - length;
    if ((static_cast<unsigned char>(text[at]) & 0xC0) != 0x80) return at;
  }
  return text.size();
}

}  // namespace

TextUnit first_unit(std::string_view text) {
  base::DecodedChar next = base::decode_char(text);
  auto byte = static_cast<unsigned char>(text.front());
  if (!next.valid && byte >= 0x80 && byte <= 0x9F) return {byte, 1};
  return {next.code, next.length};
}

TextUnit last_unit(std::string_view text) {
  size_t start = last_start(text);
  if (start < text.size()) {
    TextUnit unit = first_unit(text.substr(start));
    if (start + unit.length == text.size()) return unit;
  }
  // A byte that would continue a character, with none before it that could be continued.
  return first_unit(text.substr(text.size() - 1));
}

size_t unfinished_length(std::string_view text) {
  size_t start = last_start(text);
  if (start == text.size()) return 0;
  base::DecodedChar last = base::decode_char(text.substr(start));
  auto lead = static_cast<unsigned char>(text[start]);
  bool can_lead = lead >= 0xC2 && lead <= 0xF4;
  return !last.valid && can_lead && start + last.length == text.size() ? last.length : 0;
}

}  // namespace ondrel_vt
