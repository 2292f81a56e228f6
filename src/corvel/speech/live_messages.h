// What is said to the speech service, and what its replies mean. Texts of JSON, without a
// connection.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "base/json/value.h"
#include "corvel/speech/turn_control.h"
#include "platform/os/secret.h"

namespace corvel {

// Texts for the user that don't depend on a reply alone.
inline constexpr std::string_view invalid_reply = "Некорректный ответ Gemini Live";
inline constexpr std::string_view check_speech_key = "Проверьте ключ Google и доступ к Gemini Live";

/// Why the service refuses: HTTP statuses, and the codes of its errors.
std::string_view refusal_text(std::optional<uint64_t> code);

// ---- To the service ----

/// The first message. Without a language the service finds out.
std::string setup_message(const std::optional<std::string>& language);
/// Somebody begins to speak.
std::string activity_start_message();
/// Samples, 16 bits each, 16,000 a second.
std::string audio_message(std::string_view samples);
std::string activity_end_message();

// ---- From the service ----

/// What the service says, unless that ends the turn.
SpeechResult<json::Value> parse_reply(std::string_view text);
bool confirms_setup(const json::Value& reply);

/// Puts together what was understood.
class TranscriptDraft {
 public:
  struct Heard {
    /// There is something new to be seen.
    bool is_news = false;
    /// The phrase is complete.
    bool is_complete = false;
  };
  /// `has_ended`: the service knows that nobody speaks any more.
  SpeechResult<Heard> apply(const json::Value& reply, bool has_ended);

  /// All that was understood, with what may still change.
  platform::Secret text() const;
  platform::Secret take_confirmed() { return std::move(confirmed_); }

 private:
  platform::Secret confirmed_;
  platform::Secret interim_;
};

/// Adds a piece, with a space between the two where neither has white space there.
void append_transcript_piece(platform::Secret& text, std::string_view piece);

}  // namespace corvel
