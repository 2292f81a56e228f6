// Texts from before UTF-8 was everywhere.
#pragma once
#include <string>
#include <string_view>

namespace corvel {

struct DecodedText {
  std::string text;
  /// " · CP1251", behind the kind of file; empty for plain UTF-8.
  std::string_view encoding;
};

/// Guesses the encoding. There is always some text. `is_truncated`: the last character may have
/// been cut.
DecodedText decode_legacy_text(std::string_view bytes, bool is_truncated);

}  // namespace corvel
