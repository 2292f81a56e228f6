/*
 * Plays the service's side of a dictation as a small state machine: setup, start of speech, sound,
 * end of speech, in this order, with anything else refused. The amount of sound alone decides how
 * many words are heard. Words before settled_ have been sent for good, and those from there to
 * heard_ are repeated in each interim reply, so settled_ <= heard_ <= words_.size() has to hold.
 */
#include "peers/speech/talk.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <optional>
#include <span>

#include "base/base64.h"
#include "base/json/parse.h"
#include "base/json/write.h"

namespace speech {

using json::Object;
using json::Value;

namespace {

constexpr size_t bytes_for_a_word = 16'000;  // half a second
constexpr size_t words_in_a_piece = 5;

constexpr std::string_view start_message = R"({"realtimeInput":{"activityStart":{}}})";
constexpr std::string_view end_message = R"({"realtimeInput":{"activityEnd":{}}})";

// Compares the whole text, so a client that orders its fields differently or adds a space is
// refused, as is any other language.
bool is_setup(std::string_view message) {
  constexpr std::string_view languages[] = {"", R"("ru-RU")", R"("en-US")"};
  return std::ranges::any_of(languages, [&](std::string_view language) {
    return message ==
           fmt::format(
               R"({{"setup":{{"model":"models/gemini-transcribe-live-1",)"
               R"("generationConfig":{{"responseModalities":["TEXT"]}},)"
               R"("inputAudioTranscription":{{"languageCodes":[{}],"mode":"VERBATIM"}},)"
               R"("realtimeInputConfig":{{"automaticActivityDetection":{{"disabled":true}}}}}}}})",
               language);
  });
}

/// The samples of a message with sound, still in Base64.
std::optional<std::string> read_sound(std::string_view message) {
  // Each step yields null when the one before did, so one check at the end covers them all.
  auto value = json::parse(message);
  const Value* input = value ? value->find("realtimeInput") : nullptr;
  const Value* audio = input ? input->find("audio") : nullptr;
  const std::string* type = audio ? audio->find_string("mimeType") : nullptr;
  const std::string* data = audio ? audio->find_string("data") : nullptr;
  if (!data || !type || *type != "audio/pcm;rate=16000") return std::nullopt;
  return *data;
}

std::string content(std::string_view kind, Value what) {
  return json::write(Object{{"serverContent", Object{{std::string(kind), std::move(what)}}}});
}

}  // namespace

Talk::Talk(std::string_view text) {
  for (size_t begin = 0; (begin = text.find_first_not_of(' ', begin)) != text.npos;) {
    // The last word has no space after it: npos is cut to the size. "ab  c" gives 0 to 2, then 4
    // to 5.
    size_t end = std::min(text.find(' ', begin), text.size());
    words_.emplace_back(text.substr(begin, end - begin));
    begin = end;
  }
}

Talk::Answer Talk::hear(std::string_view message) {
  if (stage_ == Stage::Opened && is_setup(message)) {
    stage_ = Stage::SetUp;
    return {{R"({"setupComplete":{}})"}};
  }
  if (stage_ == Stage::SetUp && message == start_message) {
    stage_ = Stage::Speaking;
    return {};
  }
  if (stage_ == Stage::Speaking && message == end_message) {
    stage_ = Stage::Ended;
    // All words count as heard, whatever the sound: with seven words and five settled, the last
    // two go out here before turnComplete.
    heard_ = words_.size();
    Answer answer;
    if (settled_ < heard_)
      answer.replies.push_back(content("inputTranscription", Object{{"text", open_words()}}));
    answer.replies.push_back(content("turnComplete", true));
    return answer;
  }
  auto sound = stage_ == Stage::Speaking ? read_sound(message) : std::nullopt;
  return sound ? hear_sound(*sound) : Answer{.is_refused = true};
}

Talk::Answer Talk::hear_sound(std::string_view base64) {
  auto samples = base::decode_base64(base64);
  if (!samples || samples->empty()) return {.is_refused = true};
  sound_ += *samples;
  Answer answer;
  // One message may bring several words: 48,000 bytes at once give three replies, each a word
  // longer.
  while (heard_ < words_.size() && heard_ < sound_.size() / bytes_for_a_word) {
    ++heard_;
    const bool is_piece = heard_ % words_in_a_piece == 0;
    answer.replies.push_back(content(is_piece ? "inputTranscription" : "interimInputTranscription",
                                     Object{{"text", open_words()}}));
    if (!is_piece) continue;
    // Only after the reply is built, because open_words() starts at settled_ and would be empty
    // otherwise.
    settled_ = heard_;
    answer.replies.push_back(
        json::write(Object{{"usageMetadata", Object{{"totalTokenCount", heard_}}}}));
  }
  return answer;
}

std::string Talk::open_words() const {
  auto open = std::span(words_).subspan(settled_, heard_ - settled_);
  return fmt::format("{}", fmt::join(open, " "));
}

}  // namespace speech
