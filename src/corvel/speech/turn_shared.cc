/*
 * Passes sound, partial text and the outcome of a dictation between its threads, with one lock
 * over all of it. Samples go in through add_audio, are cut into chunks, and leave in the same
 * order through take_audio. check_live refuses further work once the turn is cancelled or while an
 * outcome waits to be taken. The mutex isn't recursive, so check_live must be called before the
 * lock is taken. A separate flag for the whole process lends out the microphone.
 */
#include "corvel/speech/turn_shared.h"

#include <algorithm>
#include <atomic>
#include <utility>

namespace corvel {

using platform::Secret;

namespace {

constinit std::atomic<bool> is_microphone_taken = false;

}  // namespace

SpeechResult<> TurnShared::check_live() const {
  if (control->is_cancelled()) return std::unexpected(turn_cancelled);
  std::lock_guard lock(lock_);
  if (outcome_) return std::unexpected(turn_cancelled);
  return {};
}

SpeechResult<> TurnShared::check_capture_start() const {
  TRY(check_live());
  if (control->is_finishing())
    return std::unexpected("Запись ещё не началась. Повторите сочетание");
  return {};
}

void TurnShared::set_outcome(TurnOutcome outcome) {
  std::lock_guard lock(lock_);
  if (!outcome_) outcome_ = std::move(outcome);
}

// ---- The microphone ----

SpeechResult<> TurnShared::mark_recording() {
  TRY(check_live());
  std::lock_guard lock(lock_);
  progress_.recording_started_at = base::Instant::clock::now();
  return {};
}

SpeechResult<> TurnShared::add_audio(std::span<const int16_t> samples) {
  if (samples.empty()) return {};
  TRY(check_live());
  std::string_view bytes(reinterpret_cast<const char*>(samples.data()), samples.size_bytes());
  std::lock_guard lock(lock_);
  // Counted before the check and not taken back: 3,839,998 bytes pass, and one more sample of 2
  // bytes reaches the limit of 3,840,000 and is refused without being queued.
  captured_bytes_ += bytes.size();
  if (captured_bytes_ >= audio_limit) return std::unexpected(speech_too_long);
  progress_.last_audio_at = base::Instant::clock::now();
  while (!bytes.empty()) {
    if (audio_.empty() || audio_.back().text().size() == chunk_size)
      audio_.emplace_back().reserve(chunk_size);
    Secret& chunk = audio_.back();
    size_t part = std::min(bytes.size(), chunk_size - chunk.text().size());
    chunk.append(bytes.substr(0, part));
    bytes.remove_prefix(part);
  }
  return {};
}

SpeechResult<> TurnShared::finish_capture() {
  std::lock_guard lock(lock_);
  if (captured_bytes_ == 0) return std::unexpected(recording_broke);
  progress_.capture_finished = true;
  return {};
}

// ---- The service ----

SpeechResult<> TurnShared::register_socket(const platform::Socket& socket) {
  TRY(check_live());
  auto second = socket.duplicate();
  if (!second) return std::unexpected(turn_not_started);
  {
    std::lock_guard lock(lock_);
    socket_ = *std::move(second);
  }
  // Asked again, since the turn may have been cancelled while the socket was being duplicated and
  // stored.
  return check_live();
}

void TurnShared::mark_ready() {
  std::lock_guard lock(lock_);
  progress_.ready = true;
}

TurnShared::NextAudio TurnShared::take_audio() {
  std::lock_guard lock(lock_);
  const bool is_finished = progress_.capture_finished;
  if (audio_.empty()) return {.is_end = is_finished};
  // A short chunk waits, as more samples may still fill it. The empty answer then means "nothing
  // yet", not the end.
  if (!is_finished && audio_.front().text().size() < chunk_size) return {};
  NextAudio next{.chunk = std::move(audio_.front())};
  audio_.pop_front();
  return next;
}

void TurnShared::mark_activity_end() {
  std::lock_guard lock(lock_);
  progress_.activity_end_sent_at = base::Instant::clock::now();
}

void TurnShared::set_partial(Secret text) {
  std::lock_guard lock(lock_);
  partial_ = std::move(text);
}

// ---- The watch over both ----

TurnProgress TurnShared::progress() const {
  std::lock_guard lock(lock_);
  return progress_;
}

std::optional<TurnOutcome> TurnShared::take_outcome() {
  std::lock_guard lock(lock_);
  return std::exchange(outcome_, std::nullopt);
}

std::optional<Secret> TurnShared::take_partial() {
  std::lock_guard lock(lock_);
  return std::exchange(partial_, std::nullopt);
}

void TurnShared::end() {
  std::optional<platform::Socket> socket;
  {
    std::lock_guard lock(lock_);
    audio_.clear();
    partial_.reset();
    // Taken out under the lock and shut down after it, so that nobody waits for the lock
    // meanwhile. A second call finds no socket.
    socket.swap(socket_);
  }
  if (socket) socket->shut_down();
}

// ---- The one microphone ----

std::optional<MicrophoneLease> MicrophoneLease::take() {
  if (is_microphone_taken.exchange(true)) return std::nullopt;
  return MicrophoneLease();
}

MicrophoneLease::~MicrophoneLease() {
  // A lease that was moved from no longer holds the microphone, so its end must not free it for
  // others.
  if (held_) is_microphone_taken = false;
}

}  // namespace corvel
