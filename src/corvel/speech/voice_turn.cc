/*
 * Checks the request, then hands it to a detached thread and returns without waiting for it. The
 * caller's handle and the thread's TurnShared hold the same TurnControl, which is how finishing
 * and cancelling reach the thread; events come back through the channel.
 */
#include "corvel/speech/voice_turn.h"

#include <utility>

#include "base/thread.h"
#include "corvel/speech/live_messages.h"
#include "corvel/speech/turn_clock.h"

namespace corvel {

SpeechResult<VoiceTurn> start_voice_turn(platform::Secret key, SpeechChoice choice,
                                         const SpeechService& service) {
  const std::optional<std::string>& language = choice.language;
  if (language && language != "ru-RU" && language != "en-US")
    return std::unexpected("Выберите язык диктовки");
  if (!is_speech_key(key.text())) return std::unexpected(check_speech_key);
  // Taken last, so a refused language or key never touches the microphone.
  std::optional<MicrophoneLease> lease = MicrophoneLease::take();
  if (!lease) return std::unexpected("Микрофон уже используется для диктовки");

  auto control = std::make_shared<TurnControl>();
  // One event that the window hasn't taken yet, and the next. Further partial texts wait, and the
  // newest of them comes.
  auto [sender, receiver] = base::channel<TurnEvent>(2);
  // The lambda owns all it uses, as this function returns while the thread goes on.
  auto thread = base::Thread::start(
      "voice-clock",
      [turn = std::make_shared<TurnShared>(control), events = std::move(sender),
       order = TurnOrder{std::move(key), std::move(choice), service, std::move(lease)}]() mutable {
        run_turn_clock(turn, std::move(order), events);
      });
  if (!thread) return std::unexpected(turn_not_started);
  thread->detach();
  return VoiceTurn{TurnHandle(std::move(control)), std::move(receiver)};
}

}  // namespace corvel
