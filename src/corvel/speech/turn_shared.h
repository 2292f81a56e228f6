// What the three threads of a dictation share: the sound on its way from the microphone to the
// service, what the service has understood, and how the turn ends. Nobody waits, reads or sends
// while it is locked.
#pragma once
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <string_view>

#include "base/instant.h"
#include "corvel/speech/turn_control.h"
#include "platform/os/secret.h"
#include "platform/os/socket.h"

namespace corvel {

// Texts that several threads give.
inline constexpr std::string_view turn_cancelled = "Диктовка отменена";
inline constexpr std::string_view turn_not_started = "Не удалось запустить диктовку";
inline constexpr std::string_view recording_broke = "Запись прервалась. Проверьте микрофон";
inline constexpr std::string_view speech_too_long =
    "Достигнут лимит в 2 минуты. Повторите диктовку короче";

/// The phrase, or why there is none.
using TurnOutcome = SpeechResult<platform::Secret>;

/// How far a turn has come. The deadlines depend on it.
struct TurnProgress {
  std::optional<base::Instant> recording_started_at;
  std::optional<base::Instant> last_audio_at;
  /// The service knows that the phrase is complete.
  std::optional<base::Instant> activity_end_sent_at;
  /// The service listens.
  bool ready = false;
  /// All that was said is in the queue, or was sent.
  bool capture_finished = false;
};

class TurnShared {
 public:
  /// 100 milliseconds of sound. Only the last chunk of a turn is shorter.
  static constexpr size_t chunk_size = 3'200;
  /// 120 seconds: so much is too long.
  static constexpr size_t audio_limit = 3'840'000;

  explicit TurnShared(std::shared_ptr<TurnControl> control) : control(std::move(control)) {}

  const std::shared_ptr<TurnControl> control;

  // Whoever works on the turn asks before each step whether it is still wanted.
  SpeechResult<> check_live() const;
  /// Asked before the recording, when the speaker can't have finished yet.
  SpeechResult<> check_capture_start() const;

  /// The first one counts, and ends the turn.
  void set_outcome(TurnOutcome outcome);

  // ---- The microphone ----

  SpeechResult<> mark_recording();
  SpeechResult<> add_audio(std::span<const int16_t> samples);
  /// The speaker has finished, and all samples were added. Fails where there was none.
  SpeechResult<> finish_capture();

  // ---- The service ----

  /// From now on `end()` can shut the connection down.
  SpeechResult<> register_socket(const platform::Socket& socket);
  void mark_ready();
  /// Full chunks come as long as somebody speaks, and at the end the rest.
  struct NextAudio {
    std::optional<platform::Secret> chunk;
    /// There is no chunk, and none will come.
    bool is_end = false;
  };
  NextAudio take_audio();
  void mark_activity_end();
  /// What was understood so far.
  void set_partial(platform::Secret text);

  // ---- The watch over both ----

  TurnProgress progress() const;
  std::optional<TurnOutcome> take_outcome();
  /// The latest partial text, if nobody has taken it.
  std::optional<platform::Secret> take_partial();
  /// Forgets what was said, and hangs up.
  void end();

 private:
  mutable std::mutex lock_;
  std::deque<platform::Secret> audio_;
  std::optional<platform::Secret> partial_;
  std::optional<TurnOutcome> outcome_;
  TurnProgress progress_;
  std::optional<platform::Socket> socket_;
  size_t captured_bytes_ = 0;
};

/// The one microphone that the program may use at a time.
class MicrophoneLease {
 public:
  /// None while somebody has the microphone.
  static std::optional<MicrophoneLease> take();
  MicrophoneLease(MicrophoneLease&& other) noexcept : held_(std::exchange(other.held_, false)) {}
  MicrophoneLease& operator=(MicrophoneLease&& other) noexcept {
    std::swap(held_, other.held_);
    return *this;
  }
  ~MicrophoneLease();

 private:
  MicrophoneLease() = default;
  bool held_ = true;
};

}  // namespace corvel
