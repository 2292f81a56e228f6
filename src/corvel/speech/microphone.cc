/*
 * Finds the microphone that the user chose and records it into the turn until the speaker has
 * finished. The thread opens the device, starts it, then fetches samples at short intervals and
 * hands them to TurnShared, from which the service's thread sends them on. A failure on the way
 * becomes the turn's outcome; success sets none, because the phrase comes from the service.
 */
#include "corvel/speech/microphone.h"

#include <chrono>
#include <thread>
#include <utility>

#include "corvel/speech/turn_shared.h"
#include "platform/sound/capture.h"
#include "platform/sound/microphones.h"

namespace corvel {

using base::ErrorKind;
using platform::Capture;
using platform::Microphone;

namespace {

constexpr std::string_view no_microphone = "Микрофон не найден";
constexpr std::string_view not_opened = "Не удалось открыть микрофон. Проверьте доступ в системе";
/// How often the sound is fetched. The device keeps forty times as much.
constexpr std::chrono::milliseconds reading_pause{10};

SpeechResult<std::vector<Microphone>> list_microphones() {
  auto found = platform::microphones().list();
  // A failed listing and an empty one get the same text, so callers receive at least one
  // microphone.
  if (!found || found->empty()) return std::unexpected(no_microphone);
  return *std::move(found);
}

/// What to open for a name that the user has chosen.
SpeechResult<std::string> find_device(const std::optional<std::string>& name) {
  // The system's choice needs no listing.
  if (!name) return platform::default_microphone;
  std::optional<std::string> device;
  for (Microphone& microphone : TRY(list_microphones())) {
    if (microphone.name != *name) continue;
    // The search goes on after the first match, because two devices may share a name and picking
    // either could record the wrong one.
    if (device)
      return std::unexpected("Несколько микрофонов с этим именем. Уточните выбор в системе");
    device = std::move(microphone.device);
  }
  if (!device) return std::unexpected("Выбранный микрофон недоступен. Проверьте настройки");
  return *std::move(device);
}

std::string_view opening_failure(const base::Error& error) {
  switch (error.kind) {
    case ErrorKind::NotFound: return no_microphone;
    case ErrorKind::WouldBlock: return "Микрофон занят другим приложением";
    case ErrorKind::InvalidData: return "Формат микрофона не поддерживается";
    default: return not_opened;
  }
}

/// Whatever comes from the device goes on to the service.
SpeechResult<> pass_on(TurnShared& turn, base::Result<std::span<const int16_t>> samples) {
  // Serves both the reading loop and the final stop(), so a failure in either ends the turn with
  // the same text.
  if (!samples) return std::unexpected(recording_broke);
  return turn.add_audio(*samples);
}

SpeechResult<> record(TurnShared& turn, const std::optional<std::string>& name) {
  TRY(turn.check_capture_start());
  std::string device = TRY(find_device(name));
  // Listing and opening devices may take a while, so the turn is asked again after each, before
  // the device starts to record.
  TRY(turn.check_capture_start());
  auto capture = Capture::open(device);
  if (!capture) return std::unexpected(opening_failure(capture.error()));
  TRY(turn.check_capture_start());
  if (auto started = capture->start(); !started) return std::unexpected(not_opened);
  // Only now does the clock see a recording: its limit for the microphone ends, those for sound
  // begin, and the service's thread is started.
  TRY(turn.mark_recording());
  while (!turn.control->is_finishing()) {
    TRY(turn.check_live());
    TRY(pass_on(turn, capture->read()));
    std::this_thread::sleep_for(reading_pause);
  }
  TRY(turn.check_live());
  // stop() returns what the device still held. Without it the end of the phrase, spoken since the
  // last read, would be lost.
  return pass_on(turn, capture->stop());
}

}  // namespace

SpeechResult<std::vector<std::string>> list_microphone_names() {
  std::vector<std::string> names;
  for (Microphone& microphone : TRY(list_microphones()))
    names.push_back(std::move(microphone.name));
  return names;
}

void run_microphone(TurnShared& turn, const std::optional<std::string>& name,
                    std::optional<MicrophoneLease> lease) {
  SpeechResult<> recorded = record(turn, name);
  // record() has returned and its Capture is gone, so the device is closed before the lease ends.
  // Only then does finish_capture() mark the recording as whole, which look() requires of a
  // phrase.
  lease.reset();
  if (recorded) recorded = turn.finish_capture();
  if (!recorded) turn.set_outcome(std::unexpected(recorded.error()));
}

}  // namespace corvel
