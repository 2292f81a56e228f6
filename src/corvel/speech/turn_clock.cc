/*
 * Leads a turn from its start to its single outcome. Watch starts the microphone's thread, starts
 * the service's thread once recording runs, and then looks at the shared state every 10 ms for an
 * outcome, a missed time limit or a partial text to pass on. When that ends, run_turn_clock()
 * cancels and ends the turn, and tells the window the result if it still waits for one.
 */
#include "corvel/speech/turn_clock.h"

#include <chrono>
#include <thread>
#include <utility>

#include "base/thread.h"
#include "corvel/speech/live_client.h"
#include "corvel/speech/microphone.h"

namespace corvel {

using namespace std::chrono_literals;
using base::Instant;
using platform::Secret;

namespace {

constexpr auto looking_pause = 10ms;

// Nobody joins these threads, so each body must own what it uses, including its share of the turn.
// A thread that can't start leaves an outcome, which the next look() finds.
void start_thread(TurnShared& turn, const char* name, std::move_only_function<void()> body) {
  auto thread = base::Thread::start(name, std::move(body));
  if (thread) {
    thread->detach();
  } else {
    turn.set_outcome(std::unexpected(turn_not_started));
  }
}

class Watch {
 public:
  Watch(const std::shared_ptr<TurnShared>& turn, TurnOrder order,
        const base::Sender<TurnEvent>& events)
      : turn_(turn), order_(std::move(order)), events_(events) {}

  /// None once nobody wants to know the outcome.
  std::optional<TurnOutcome> await_outcome();

 private:
  std::optional<TurnOutcome> look();
  void start_microphone();
  void start_service();
  void tell_partial();

  // This and `events_` refer to the caller's objects, so a Watch must not outlive the call that
  // made it.
  const std::shared_ptr<TurnShared>& turn_;
  TurnOrder order_;
  const base::Sender<TurnEvent>& events_;
  const Instant began_ = Instant::clock::now();
  // When this loop first saw that the speaker had finished, which may be a pause later than it
  // happened.
  std::optional<Instant> finish_at_;
  bool is_service_started_ = false;
  /// A partial text that the window had no room for yet.
  std::optional<Secret> partial_;
};

std::optional<TurnOutcome> Watch::await_outcome() {
  start_microphone();
  while (!turn_->control->is_cancelled()) {
    if (auto outcome = look()) return outcome;
    std::this_thread::sleep_for(looking_pause);
  }
  return std::nullopt;
}

std::optional<TurnOutcome> Watch::look() {
  const Instant now = Instant::clock::now();
  if (!finish_at_ && turn_->control->is_finishing()) finish_at_ = now;
  // The outcome first: what it depends on had happened before.
  std::optional<TurnOutcome> outcome = turn_->take_outcome();
  const TurnProgress progress = turn_->progress();
  // A missed limit wins even over an outcome that has just arrived.
  if (auto late = overdue(progress, began_, finish_at_, now)) return std::unexpected(*late);
  if (outcome) {
    // A phrase counts only if the recording was finished and its end was sent; otherwise sound may
    // be missing from it. Errors pass unchanged.
    bool is_whole = progress.activity_end_sent_at && progress.capture_finished;
    if (*outcome && !is_whole) return std::unexpected(recording_broke);
    return outcome;
  }
  // Waiting for the recording means that a microphone that fails causes no connection, and the key
  // isn't sent.
  if (progress.recording_started_at && !is_service_started_) start_service();
  tell_partial();
  return std::nullopt;
}

void Watch::start_microphone() {
  // The captures copy the shared_ptr behind the reference. std::exchange leaves `order_` without a
  // lease, where a plain move would leave an optional that still holds a moved-from value.
  start_thread(*turn_, "voice-mic",
               [turn = turn_, name = order_.choice.microphone,
                lease = std::exchange(order_.lease, std::nullopt)]() mutable {
                 run_microphone(*turn, name, std::move(lease));
               });
}

void Watch::start_service() {
  // Set before the start, so that a failed start isn't tried again; the service and the key are
  // moved away below and exist only once.
  is_service_started_ = true;
  (void)events_.try_send(TurnEvent{TurnEvent::Listening{}});  // there is room for the first
  start_thread(*turn_, "voice-live",
               [turn = turn_, service = std::move(order_.service), key = std::move(order_.key),
                language = order_.choice.language]() mutable {
                 run_live_connection(*turn, service, std::move(key), language);
               });
}

void Watch::tell_partial() {
  // A newer text replaces one that is still waiting. Nothing is lost, since each partial text
  // holds all that was understood so far.
  if (auto newer = turn_->take_partial()) partial_ = std::move(newer);
  if (!partial_) return;
  TurnEvent event{TurnEvent::Partial{*std::move(partial_)}};
  // A moved-from optional still has a value, and the next look would send it as an empty text.
  partial_.reset();
  switch (events_.try_send(std::move(event))) {
    case base::ChannelStatus::Done: break;
    // A closed channel means that the window is gone; await_outcome() sees the cancellation and
    // returns none.
    case base::ChannelStatus::Closed: turn_->control->cancel(); break;
    case base::ChannelStatus::TimedOut:
      // Without room the event still holds its text, which is taken back for the next look.
      partial_ = std::move(std::get<TurnEvent::Partial>(event.what).text);
  }
}

}  // namespace

// Checks the limits from the end of the turn back to its beginning and returns the text for the
// first one missed, or none. It depends on its arguments alone.
std::optional<std::string_view> overdue(const TurnProgress& progress, Instant began,
                                        std::optional<Instant> finish_at, Instant now) {
  auto passed = [&](std::optional<Instant> since, std::chrono::seconds limit) {
    // A moment that hasn't come yet never passes a limit; reaching the limit exactly does.
    return since && now - *since >= limit;
  };
  // If the speaker finishes at 10 s and the end is sent at 11 s, the answer is late at 17 s. If
  // the end is never sent, the first limit applies at 22 s.
  if (passed(finish_at, 12s) || passed(progress.activity_end_sent_at, 6s))
    return "Gemini не подтвердил фразу вовремя";
  const std::optional<Instant>& started = progress.recording_started_at;
  if (!started)
    return passed(began, 6s) ? std::optional("Микрофон не ответил вовремя") : std::nullopt;
  if (!progress.ready && passed(started, 6s)) return "Не удалось вовремя подключиться к Gemini";
  // A finished recording brings no more sound, so the limits below would fail a turn that merely
  // waits for its answer.
  if (progress.capture_finished) return std::nullopt;
  if (passed(started, 120s)) return speech_too_long;
  // Until the first sound arrives, the silence is counted from the start of the recording.
  if (passed(progress.last_audio_at ? progress.last_audio_at : started, 6s)) return recording_broke;
  return std::nullopt;
}

void run_turn_clock(const std::shared_ptr<TurnShared>& turn, TurnOrder order,
                    const base::Sender<TurnEvent>& events) {
  std::optional<TurnOutcome> outcome = Watch(turn, std::move(order), events).await_outcome();
  // The other threads end now. Whoever is first, this one or a window that gives up, decides
  // whether the window hears of the outcome.
  const bool is_awaited = turn->control->cancel();
  turn->end();
  if (!is_awaited || !outcome) return;
  if (*outcome) {
    events.send(TurnEvent{TurnEvent::Final{**std::move(outcome)}});
  } else {
    events.send(TurnEvent{TurnEvent::Failed{outcome->error()}});
  }
}

}  // namespace corvel
