/*
 * Turns a spoken phrase into a paste for one pane. clean_phrase rewrites the line breaks and
 * refuses what it won't pass on, and prepare_voice_paste packs the result into a command with a
 * flag and a reply channel. The command holds the text weakly, so the returned VoicePaste alone
 * keeps it alive.
 */
#include "corvel/dictation/voice_paste.h"

#include <utility>

#include "base/trim.h"
#include "base/utf8.h"
#include "corvel/backend/type_paste.h"

namespace corvel {

using platform::Secret;

namespace {

// Both lie above the ranges of is_control, so they need a test of their own.
bool is_line_separator(char32_t code) {
  return code == 0x2028 || code == 0x2029;
}
bool is_control(char32_t code) {
  return code < 0x20 || (code >= 0x7F && code <= 0x9F);
}

}  // namespace

SpeechResult<Secret> clean_phrase(std::string_view phrase) {
  // With nothing but line breaks the search gives npos, and npos + 1 wraps to 0: the phrase
  // becomes empty.
  phrase = phrase.substr(0, phrase.find_last_not_of("\r\n") + 1);
  Secret text;
  text.reserve(phrase.size());
  while (!phrase.empty()) {
    const base::DecodedChar next = base::decode_char(phrase);
    std::string_view bytes = phrase.substr(0, next.length);
    phrase.remove_prefix(next.length);
    if (next.code == '\r') {
      // A "\r" before "\n" adds nothing, as the "\n" is appended on its own turn: "b\r\r\nc" gives
      // "b\n\nc".
      if (!phrase.starts_with('\n')) text.append("\n");
    } else if (is_line_separator(next.code)) {
      return std::unexpected("Voice text contains an unsafe line separator.");
    } else if (next.code != '\n' && is_control(next.code)) {
      return std::unexpected("Voice text contains an unsafe control character.");
    } else {
      text.append(bytes);
    }
  }
  if (base::is_blank(text.text())) return std::unexpected("No speech to paste.");
  if (text.text().size() > longest_paste)
    return std::unexpected("Voice text is too long for a single paste.");
  return text;
}

SpeechResult<VoicePaste> prepare_voice_paste(const PaneInUse& pane, std::string_view phrase) {
  auto kept = std::make_shared<const Secret>(TRY(clean_phrase(phrase)));
  auto live = std::make_shared<std::atomic<bool>>(true);
  auto [sender, receiver] = base::channel<TextPasteReply>(1);
  FarCommand::PasteText command{.origin = pane.key,
                                .glass = pane.glass,
                                .connection = pane.brain->connection,
                                .text = std::shared_ptr<const std::string>(kept, &kept->string()),
                                .live = live,
                                .reply = std::move(sender)};
  // Has to be locked while `kept` still lives. The pointer shares ownership of the whole Secret,
  // though it points at the string inside.
  std::shared_ptr<const std::string> text = command.text.lock();
  return VoicePaste{{std::move(command)}, std::move(text), std::move(live), std::move(receiver)};
}

}  // namespace corvel
