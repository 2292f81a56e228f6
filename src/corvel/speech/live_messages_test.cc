/*
 * Tests both directions of the conversation without a connection: messages are compared as exact
 * text, and replies are given as JSON literals. The transcript tests feed a series of replies to
 * one draft through transcript(), which condenses everything a client would see into a single
 * string, so that the order of partial texts and the ending are checked together.
 */
#include "corvel/speech/live_messages.h"

#include <gtest/gtest.h>

#include "base/json/parse.h"

namespace corvel {
namespace {

TEST(LiveMessages, AreWrittenAsTheServiceReadsThem) {
  // The head and tail enclose the language list, the one part of the setup that varies. Comparing
  // text also fixes the order of the fields.
  const std::string head =
      R"({"setup":{"model":"models/gemini-transcribe-live-1","generationConfig":)"
      R"({"responseModalities":["TEXT"]},"inputAudioTranscription":{"languageCodes":)";
  const std::string tail =
      R"(,"mode":"VERBATIM"},"realtimeInputConfig":{"automaticActivityDetection":)"
      R"({"disabled":true}}}})";
  EXPECT_EQ(setup_message("ru-RU"), head + R"(["ru-RU"])" + tail);
  EXPECT_EQ(setup_message({}), head + "[]" + tail);
  EXPECT_EQ(activity_start_message(), R"({"realtimeInput":{"activityStart":{}}})");
  // The bytes 01 02 split into the six-bit groups 0, 16 and 8, which are A, Q and I; one "=" fills
  // the block of four.
  EXPECT_EQ(audio_message("\x01\x02"),
            R"({"realtimeInput":{"audio":{"mimeType":"audio/pcm;rate=16000","data":"AQI="}}})");
  EXPECT_EQ(activity_end_message(), R"({"realtimeInput":{"activityEnd":{}}})");
}

TEST(LiveMessages, SomeRepliesEndTheTurn) {
  // The row of 100,000 brackets must come back as an error and not exhaust the stack. The byte FF
  // never occurs in UTF-8. An error counts by its mere presence, even as null.
  const std::pair<std::string, std::string_view> cases[] = {
      {"no JSON", invalid_reply},
      {std::string(100'000, '['), invalid_reply},
      {"{\"text\":\"\xFF\"}", invalid_reply},
      {R"({"error":{"code":403}})", check_speech_key},
      {R"({"error":{"code":429}})", "Исчерпана квота Gemini Live"},
      {R"({"error":{"code":429.0}})", "Gemini Live отклонил запрос"},
      {R"({"error":{"code":"429"}})", "Gemini Live отклонил запрос"},
      {R"({"error":null})", "Gemini Live отклонил запрос"},
      {R"({"goAway":{}})", "Сеанс Gemini Live завершён досрочно"},
  };
  for (const auto& [reply, text] : cases) {
    auto parsed = parse_reply(reply);
    // Cut to 40 characters, or the row of brackets would flood the output of a failure.
    ASSERT_FALSE(parsed) << reply.substr(0, 40);
    EXPECT_EQ(parsed.error(), text) << reply.substr(0, 40);
  }
}

TEST(LiveMessages, OnlySetupCompleteConfirmsTheSetup) {
  // The value must be an object, so true confirms nothing, and neither does a confirmation that
  // arrives together with content.
  const std::pair<std::string_view, bool> cases[] = {
      {R"({"setupComplete":{}})", true},
      {R"({"setupComplete":true})", false},
      {R"({"setupComplete":{},"serverContent":{}})", false},
      {R"({"usageMetadata":{}})", false},
      {"[]", false},
  };
  for (auto [reply, confirms] : cases)
    EXPECT_EQ(confirms_setup(json::parse(reply).value()), confirms) << reply;
}

/// What a client shows and gets while it is told these contents: "seen|seen|= phrase".
std::string transcript(std::initializer_list<std::string_view> contents, bool has_ended = true) {
  TranscriptDraft draft;
  std::string story;
  for (std::string_view content : contents) {
    // Takes just the inside of serverContent; an empty string gives an empty object.
    auto reply = json::parse("{\"serverContent\":{" + std::string(content) + "}}").value();
    auto heard = draft.apply(reply, has_ended);
    // An error or a complete phrase ends the story at once, and what was seen before stays in
    // front of it.
    if (!heard) return story + "! " + std::string(heard.error());
    if (heard->is_complete) return story + "= " + std::string(draft.take_confirmed().text());
    if (heard->is_news) story += std::string(draft.text().text()) + "|";
  }
  return story;
}

constexpr std::string_view done = R"("turnComplete":true)";

TEST(Transcript, GrowsWithWhatIsSaidAndEndsWithThePhrase) {
  // Each guess replaces the one before, and the confirmed "Привет, мир." replaces them both. The
  // next guess is shown behind it, with a space added. The last reply has no text and leads
  // straight to the phrase.
  EXPECT_EQ(transcript({R"("interimInputTranscription":{"text":"привет"})",
                        R"("interimInputTranscription":{"text":"привет мир"})",
                        R"("inputTranscription":{"text":"Привет, мир."})",
                        R"("interimInputTranscription":{"text":"как"})",
                        R"("inputTranscription":{"text":"Как дела?"})", done}),
            "привет|привет мир|Привет, мир.|Привет, мир. как|Привет, мир. Как дела?|"
            "= Привет, мир. Как дела?");
  // "a " and "b" join without another space, and U+00A0 counts as white space too. The third piece
  // carries generationComplete, so it appears in the phrase without being shown as a partial text
  // first.
  EXPECT_EQ(
      transcript({R"("inputTranscription":{"text":"a "})", R"("inputTranscription":{"text":"b"})",
                  R"("inputTranscription":{"text":"\u00a0c"},"generationComplete":true)"}),
      "a |a b|= a b\u00a0c")
      << "white space is there already";
  EXPECT_EQ(transcript({R"("generationComplete":false)", ""}), "") << "nothing new";
}

TEST(Transcript, IsRefusedWhereItMayNotBeTheWholePhrase) {
  const std::string not_confirmed = "! Gemini не подтвердил всю фразу";
  const std::string_view word = R"("inputTranscription":{"text":"a"})";
  // The piece is confirmed, but completion comes while `has_ended` is false.
  EXPECT_EQ(transcript({word, done}, false), "a|" + not_confirmed) << "the speaker goes on";
  EXPECT_EQ(transcript({R"("interrupted":true)"}), not_confirmed);
  EXPECT_EQ(transcript({R"("inputTranscription":{"text":" "})"}), not_confirmed);
  // The word was only ever a guess when the turn was declared complete.
  EXPECT_EQ(transcript({R"("interimInputTranscription":{"text":"a"})", done}),
            "a|" + not_confirmed);
  // Nothing is left unconfirmed here, but nothing was understood either, which has a text of its
  // own.
  EXPECT_EQ(transcript({done}), "! Речь не распознана. Повторите диктовку");
  const std::string invalid = "! " + std::string(invalid_reply);
  // One wrong type or missing text for each field that apply() reads with a flag or a piece in
  // mind.
  for (std::string_view content :
       {R"("interrupted":1)", R"("turnComplete":"yes")", R"("inputTranscription":{})",
        R"("inputTranscription":"a")", R"("interimInputTranscription":{"text":1})"}) {
    EXPECT_EQ(transcript({content}), invalid) << content;
  }
  TranscriptDraft draft;
  EXPECT_TRUE(draft.apply(json::parse(R"({"usageMetadata":{"a":1}})").value(), false));
  // One draft serves for all of these, since each is refused before anything in it changes.
  for (std::string_view reply : {R"({"serverContent":[]})", R"({"usageMetadata":1})", "{}", "1"})
    EXPECT_FALSE(draft.apply(json::parse(reply).value(), false)) << reply;
}

}  // namespace
}  // namespace corvel
