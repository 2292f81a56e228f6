/*
 * Writes the JSON messages for the speech service and reads its replies. A reply goes through
 * parse_reply() first, which turns errors and goAway into texts for the user; what remains either
 * confirms the setup or is applied to a TranscriptDraft. The draft keeps confirmed text, which
 * only grows, apart from interim text, which each new guess replaces. It reports a complete phrase
 * only when the speaker had finished and no guess is left unconfirmed.
 */
#include "corvel/speech/live_messages.h"

#include <utility>

#include "base/base64.h"
#include "base/json/parse.h"
#include "base/json/write.h"
#include "base/trim.h"
#include "base/utf8.h"

namespace corvel {

using json::Array;
using json::Object;
using json::Value;
using platform::Secret;

namespace {

constexpr std::string_view not_confirmed = "Gemini не подтвердил всю фразу";

// Wraps one kind of input per message, as in {"realtimeInput":{"activityEnd":{}}}.
std::string realtime_input(std::string_view kind, Value what) {
  return json::write(Object{{"realtimeInput", Object{{std::string(kind), std::move(what)}}}});
}

bool begins_with_space(std::string_view text) {
  return base::is_white_space(base::decode_char(text).code);
}

bool ends_with_space(std::string_view text) {
  size_t last = text.size() - 1;
  while (last > 0 && (text[last] & 0xC0) == 0x80) --last;
  return begins_with_space(text.substr(last));
}

/// False where there is none.
SpeechResult<bool> read_flag(const Value& content, std::string_view key) {
  const Value* flag = content.find(key);
  if (!flag) return false;
  // A flag of another type, such as 1 or "yes", makes the reply invalid instead of counting as
  // false.
  if (!flag->boolean()) return std::unexpected(invalid_reply);
  return *flag->boolean();
}

/// Null where there is none.
SpeechResult<const std::string*> read_piece(const Value& content, std::string_view key) {
  const Value* transcription = content.find(key);
  if (!transcription) return nullptr;
  const std::string* text = transcription->find_string("text");
  // A transcription that is there but has no text string is an error, not a lack of news.
  if (!text) return std::unexpected(invalid_reply);
  return text;
}

}  // namespace

std::string_view refusal_text(std::optional<uint64_t> code) {
  // An empty optional equals none of these numbers, so a missing code ends at the general refusal.
  if (code == 401 || code == 403) return check_speech_key;
  if (code == 429) return "Исчерпана квота Gemini Live";
  return "Gemini Live отклонил запрос";
}

// ---- To the service ----

std::string setup_message(const std::optional<std::string>& language) {
  // Stays an empty array without a language; the field itself is written either way.
  Array languages;
  if (language) languages.emplace_back(*language);
  Object transcription{{"languageCodes", std::move(languages)}, {"mode", "VERBATIM"}};
  // With the service's own detection off, the client has to mark where speech begins and ends,
  // with activityStart and activityEnd.
  Object detection{{"automaticActivityDetection", Object{{"disabled", true}}}};
  return json::write(
      Object{{"setup", Object{{"model", "models/gemini-transcribe-live-1"},
                              {"generationConfig", Object{{"responseModalities", Array{"TEXT"}}}},
                              {"inputAudioTranscription", std::move(transcription)},
                              {"realtimeInputConfig", std::move(detection)}}}});
}

std::string activity_start_message() {
  return realtime_input("activityStart", Object{});
}

std::string audio_message(std::string_view samples) {
  return realtime_input("audio", Object{{"mimeType", "audio/pcm;rate=16000"},
                                        {"data", base::encode_base64(samples)}});
}

std::string activity_end_message() {
  return realtime_input("activityEnd", Object{});
}

// ---- From the service ----

SpeechResult<Value> parse_reply(std::string_view text) {
  auto reply = json::parse(text);
  if (!reply) return std::unexpected(invalid_reply);
  if (const Value* error = reply->find("error")) {
    const Value* code = error->find("code");
    // Only an integer counts as a code. Both 429.0 and "429" give none, and so the general text.
    return std::unexpected(refusal_text(code ? code->u64() : std::nullopt));
  }
  if (reply->find("goAway")) return std::unexpected("Сеанс Gemini Live завершён досрочно");
  return *std::move(reply);
}

bool confirms_setup(const Value& reply) {
  const Value* setup = reply.find("setupComplete");
  return setup && setup->object() && !reply.find("serverContent");
}

// Reads all flags and pieces before it changes anything, so a malformed reply leaves the draft as
// it was.
SpeechResult<TranscriptDraft::Heard> TranscriptDraft::apply(const Value& reply, bool has_ended) {
  const Value* content = reply.find("serverContent");
  if (!content) {
    // A reply without content is accepted only if it reports usage, and then changes nothing.
    const Value* usage = reply.find("usageMetadata");
    if (!usage || !usage->object()) return std::unexpected(invalid_reply);
    return Heard{};
  }
  if (!content->object()) return std::unexpected(invalid_reply);
  if (TRY(read_flag(*content, "interrupted"))) return std::unexpected(not_confirmed);
  const bool is_generated = TRY(read_flag(*content, "generationComplete"));
  // Either flag completes the phrase. Both are read before they are combined, so a malformed one
  // is noticed even where the other is true.
  const bool is_complete = TRY(read_flag(*content, "turnComplete")) || is_generated;
  const std::string* final_piece = TRY(read_piece(*content, "inputTranscription"));
  const std::string* interim_piece = TRY(read_piece(*content, "interimInputTranscription"));

  if (final_piece) {
    if (base::is_blank(*final_piece)) return std::unexpected(not_confirmed);
    append_transcript_piece(confirmed_, *final_piece);
    // The confirmed piece takes the place of the guess that came before it.
    interim_.clear();
  }
  // Set after the clearing above: if one reply has both pieces, the guess belongs to what follows
  // the confirmed one.
  if (interim_piece) interim_ = Secret(std::string_view(*interim_piece));
  if (!is_complete) return Heard{.is_news = final_piece || interim_piece};
  // Completion before the speaker has finished could cut the phrase short, and a guess that is
  // left means that words were seen but never confirmed.
  if (!has_ended || !interim_.empty()) return std::unexpected(not_confirmed);
  if (base::is_blank(confirmed_.text()))
    return std::unexpected("Речь не распознана. Повторите диктовку");
  return Heard{.is_complete = true};
}

Secret TranscriptDraft::text() const {
  // Works on a copy, so that showing the guess doesn't make it part of the confirmed text.
  Secret all = confirmed_.copy();
  append_transcript_piece(all, interim_.text());
  return all;
}

void append_transcript_piece(Secret& text, std::string_view piece) {
  // "a" and "b" become "a b", while "a " and "b" get no second space. The checks for empty text
  // come first because the helpers need at least one character.
  if (!text.empty() && !piece.empty() && !ends_with_space(text.text()) && !begins_with_space(piece))
    text.append(" ");
  text.append(piece);
}

}  // namespace corvel
