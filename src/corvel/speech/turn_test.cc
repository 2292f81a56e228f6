// A turn's threads, as far as they need neither a microphone nor a service: peers/speech tries the
// whole.
#include <gtest/gtest.h>

#include <array>
#include <vector>

#include "corvel/speech/turn_clock.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using base::Instant;

constexpr Instant began{1h};

// Each case must pass one millisecond before its limit and be overdue exactly at it. The limit
// follows from how far the turn has come: recording begun at 5 s gives 11 s, sound last heard at
// 50 s gives 56 s. After sound at 119 s, the whole length of 120 s comes before 125 s. A finish at
// 200 s gives 212 s, but once the end was sent at 200 s, the limit is 206 s.
TEST(TurnDeadlines, NameWhatHasTakenTooLong) {
  constexpr std::string_view unconfirmed = "Gemini не подтвердил фразу вовремя";
  struct Case {
    TurnProgress progress;
    std::optional<Instant> finish_at;
    std::chrono::seconds limit;
    std::string_view text;
  };
  const Case cases[] = {
      {{}, {}, 6s, "Микрофон не ответил вовремя"},
      {{.recording_started_at = began + 5s}, {}, 11s, "Не удалось вовремя подключиться к Gemini"},
      {{.recording_started_at = began, .ready = true}, {}, 6s, recording_broke},
      {{.recording_started_at = began, .last_audio_at = began + 50s, .ready = true},
       {},
       56s,
       recording_broke},
      {{.recording_started_at = began, .last_audio_at = began + 119s, .ready = true},
       {},
       120s,
       speech_too_long},
      {{.recording_started_at = began, .ready = true, .capture_finished = true},
       began + 200s,
       212s,
       unconfirmed},
      {{.recording_started_at = began,
        .activity_end_sent_at = began + 200s,
        .ready = true,
        .capture_finished = true},
       began + 199s,
       206s,
       unconfirmed},
  };
  for (const Case& c : cases) {
    EXPECT_FALSE(overdue(c.progress, began, c.finish_at, began + c.limit - 1ms)) << c.text;
    EXPECT_EQ(overdue(c.progress, began, c.finish_at, began + c.limit), c.text);
  }
}

TEST(TurnShared, SoundLeavesInFullChunksAndAtTheEndWhole) {
  TurnShared turn(std::make_shared<TurnControl>());
  // Fails without marking the capture as finished, so the same turn can go on to take sound.
  EXPECT_FALSE(turn.finish_capture()) << "nothing was recorded";
  std::vector<int16_t> samples(2'000);
  for (size_t i = 0; i < samples.size(); ++i) samples[i] = static_cast<int16_t>(i);
  // 700 samples are 1,400 bytes, too few for a chunk. With the other 1,300 samples there are 4,000
  // bytes: one chunk of 3,200 leaves, and 800 stay until the capture is finished.
  ASSERT_TRUE(turn.add_audio(std::span(samples).first(700)));
  EXPECT_FALSE(turn.take_audio().chunk);
  ASSERT_TRUE(turn.add_audio(std::span(samples).subspan(700)));
  std::string sent(turn.take_audio().chunk.value().text());
  EXPECT_EQ(sent.size(), TurnShared::chunk_size);
  EXPECT_FALSE(turn.take_audio().chunk);
  ASSERT_TRUE(turn.finish_capture());
  sent += turn.take_audio().chunk.value().text();
  EXPECT_TRUE(turn.take_audio().is_end);
  EXPECT_EQ(sent, std::string_view(reinterpret_cast<const char*>(samples.data()), 4'000));
}

TEST(TurnShared, TwoMinutesAreTooLong) {
  TurnShared turn(std::make_shared<TurnControl>());
  // At 2 bytes a sample this makes 3,839,998 bytes; one sample more reaches the limit exactly,
  // which is already too long.
  std::vector<int16_t> samples(TurnShared::audio_limit / 2 - 1);
  EXPECT_TRUE(turn.add_audio(samples));
  EXPECT_EQ(turn.add_audio(std::span(samples).first(1)).error(), speech_too_long);
}

TEST(TurnShared, TheFirstOutcomeCountsAndEndsTheTurn) {
  TurnShared turn(std::make_shared<TurnControl>());
  EXPECT_TRUE(turn.check_capture_start());
  turn.control->finish();
  EXPECT_TRUE(turn.check_live());
  EXPECT_EQ(turn.check_capture_start().error(), "Запись ещё не началась. Повторите сочетание");
  turn.set_outcome(platform::Secret(std::string("phrase")));
  turn.set_outcome(std::unexpected(recording_broke));
  // Has to come before take_outcome, which empties the outcome that check_live looks for.
  EXPECT_EQ(turn.check_live().error(), turn_cancelled);
  EXPECT_EQ(turn.take_outcome().value()->text(), "phrase");
}

// The refusals come in a fixed order: language, key, microphone. So the empty key goes unnoticed
// beside a wrong language, and the taken microphone is reported only with a good key.
TEST(VoiceTurns, ABadChoiceStartsNothing) {
  auto refusal = [](std::string_view key, SpeechChoice choice) {
    return start_voice_turn(platform::Secret(key), std::move(choice), {.host = "localhost"})
        .error();
  };
  EXPECT_EQ(refusal("", {.language = "de-DE"}), "Выберите язык диктовки");
  EXPECT_EQ(refusal("", {}), "Проверьте ключ Google и доступ к Gemini Live");
  EXPECT_EQ(refusal("two words", {}), "Проверьте ключ Google и доступ к Gemini Live");
  auto lease = MicrophoneLease::take();
  EXPECT_EQ(refusal("key", {}), "Микрофон уже используется для диктовки");
  lease.reset();
  // The refused turns hold no lease, so the reset alone frees the microphone.
  EXPECT_TRUE(MicrophoneLease::take());
}

}  // namespace
}  // namespace corvel
