// Where speech is turned into text. Whoever sets this receives the user's key, so it is a value in
// the program, and nothing that a file, a variable or an argument could change.
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvel {

struct SpeechService {
  std::string host = "generativelanguage.googleapis.com";
  uint16_t port = 443;
  /// The authorities that may vouch for the host, as PEM blocks. None: those of the system.
  std::optional<std::string> roots = {};
};

/// Only one word of printable ASCII can be a key.
bool is_speech_key(std::string_view key);

}  // namespace corvel
