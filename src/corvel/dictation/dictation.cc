/*
 * A state machine around `active_`. `start` creates it, and the coroutine `run` waits for the key,
 * the speech events and the reply of the pane in turn, handing each through `enter` to an overload
 * of `take` that moves the phase on. Key presses come in between and can finish or drop the
 * phrase. Every `take` begins with `check`, so that a change of pane or settings ends the
 * dictation before a late result is used. Resetting `active_` takes the turn, the pending paste
 * and the task along.
 */
#include "corvel/dictation/dictation.h"

#include <chrono>
#include <utility>

#include "corvel/dictation/key_operations.h"
#include "corvel/screen/key_match.h"
#include "vantor/platform/receive.h"

namespace corvel {

using namespace std::chrono_literals;
using platform::Secret;
using vantor::Future;
using vantor::PlatformKey;

namespace {

/// How long the user can read why it has ended.
constexpr auto message_time = 6s;

/// A text that the pane's worker may type for as long as this is here.
struct PendingPaste {
  PendingPaste(std::shared_ptr<const std::string> text, std::shared_ptr<std::atomic<bool>> live)
      : text(std::move(text)), live(std::move(live)) {}
  // A moved-from object has a null `live`, so its destructor leaves the flag of the new owner
  // alone.
  PendingPaste(PendingPaste&&) noexcept = default;
  PendingPaste& operator=(PendingPaste&&) = delete;
  ~PendingPaste() {
    if (live) *live = false;
  }

  std::shared_ptr<const std::string> text;
  std::shared_ptr<std::atomic<bool>> live;
};

SpeechChoice choice_of(const VoicePrefs& prefs) {
  SpeechChoice choice{.microphone = prefs.microphone};
  if (prefs.language == Language::Russian) choice.language = "ru-RU";
  if (prefs.language == Language::English) choice.language = "en-US";
  return choice;
}

}  // namespace

struct Dictation::Active {
  const PaneInUse pane;
  // Compared in `check`: any later change of the voice settings ends the dictation.
  const uint64_t settings_revision;
  DictationPhase phase = DictationPhase::Connecting;
  /// What was heard, or came back.
  Secret text = {};
  // Only a view: what it points to has to outlast the Message phase.
  std::string_view message = {};
  // Set by `drops_input` and read when the dictation ends, because the user is told only then.
  bool has_dropped_input = false;
  std::optional<TurnHandle> turn = {};
  std::optional<PendingPaste> paste = {};
  vantor::TaskHandle<void> task = {};
  // Shared with the key lookup, and ended by the destructor however the dictation goes away.
  const std::shared_ptr<KeyLease> key_lease = std::make_shared<KeyLease>();

  ~Active() { key_lease->end(); }
};

Dictation::Dictation(EnterWindow enter, StartTurn start_turn)
    : enter_(std::move(enter)), start_turn_(std::move(start_turn)) {}
Dictation::~Dictation() = default;

std::optional<DictationCard> Dictation::card() const {
  if (!active_) return std::nullopt;
  const bool is_message = active_->phase == DictationPhase::Message;
  return DictationCard{active_->phase, is_message ? active_->message : active_->text.text()};
}

// ---- Keys ----

std::optional<Dictation::Key> Dictation::key_of(std::string_view name, const PlatformKey& key) {
  // Modifiers play no part here, so that the release of Space is known even when Ctrl was let go
  // first.
  if (name == "enter" || name == "return") return Enter;
  if (name == "escape") return Escape;
  if (is_key_space(name, key)) return Space;
  if (is_key_c(name, key)) return Copy;
  return std::nullopt;
}

bool Dictation::press(const vantor::KeyPress& press, DictationWindow& window,
                      const PlatformKey& key) {
  const std::optional<Key> which = key_of(press.keystroke.key, key);
  // A repeat of a key that was used is swallowed before anything else; otherwise a held Ctrl+Space
  // would start a phrase and finish it at once.
  if (which && press.is_held && held_[*which]) return true;
  check(window);
  // Any key takes a message away and is then handled as if no dictation were there: Escape reaches
  // the terminal, and the shortcut begins a new phrase.
  if (active_ && active_->phase == DictationPhase::Message) drop(window);
  if (!which) return false;
  // Stored also when false, which clears what is left of a press whose release never came here.
  held_[*which] = act(*which, press.keystroke, key, window);
  return held_[*which];
}

bool Dictation::release(const vantor::KeyRelease& release, const PlatformKey& key) {
  const std::optional<Key> which = key_of(release.keystroke.key, key);
  return which && std::exchange(held_[*which], false);
}

bool Dictation::drops_input() {
  const bool is_on_its_way = active_ && (active_->phase == DictationPhase::Finishing ||
                                         active_->phase == DictationPhase::Pasting);
  if (is_on_its_way) active_->has_dropped_input = true;
  return is_on_its_way;
}

bool Dictation::act(Key key, const vantor::Keystroke& keystroke, const PlatformKey& platform_key,
                    DictationWindow& window) {
  switch (key) {
    case Space: {
      auto prefs = read_voice_prefs(window.app());
      if (!prefs || !prefs->enabled || !is_ctrl_space(keystroke, prefs->shifted, platform_key))
        return false;
      if (active_) {
        finish(window);
      } else if (auto pane = window.pane()) {
        start(*std::move(pane), window);
      }
      return true;  // a program never gets it, also not while another pane is on its way
    }
    case Enter:
      if (!active_) return false;
      // Called for its effect, and before `finish`: an Enter while the phrase is on its way counts
      // as lost input, but the Enter that ends the phrase must not, and after `finish` it would.
      drops_input();
      finish(window);
      return true;
    case Escape:
      if (!active_) return false;
      drop(window);
      return true;
    case Copy:
      if (!active_ || active_->phase != DictationPhase::ReturnedText ||
          !is_ctrl_shift_c(keystroke, platform_key)) {
        return false;
      }
      // Copied before `drop`, which destroys the text.
      window.app().write_to_clipboard(
          vantor::ClipboardItem::from_text(std::string(active_->text.text())));
      drop(window);
      return true;
    case KeyCount: break;
  }
  return false;
}

// ---- From the key press to the phrase ----

void Dictation::start(PaneInUse pane, DictationWindow& window) {
  vantor::App& app = window.app();
  active_ = std::make_unique<Active>(std::move(pane), voice_settings_revision(app));
  // The coroutine gets its own copy of `enter_`, since it may outlive this object for a moment.
  active_->task = app.platform->foreground_executor().spawn(
      run(enter_, resolve_dictation_key(app, active_->key_lease)));
  window.redraw();
}

void Dictation::finish(DictationWindow& window) {
  // Relies on the order of the phases: only Connecting and Listening can still be finished.
  if (active_->phase > DictationPhase::Listening) return;
  // The key is still being looked up, so nothing was heard that could be typed.
  if (!active_->turn) return drop(window);
  active_->phase = DictationPhase::Finishing;
  active_->turn->finish();
  window.redraw();
}

/// After each `enter` the dictation may be gone, and this object with its window: then nothing is
/// left to wait for, or the task ends at its next wait.
Future<void> Dictation::run(EnterWindow enter, KeyLookup lookup) {
  SpeechResult<Secret> key = co_await lookup;
  std::optional<Events> events;
  // If the window is gone the step isn't called, `events` stays empty and the loop below is
  // skipped.
  enter([&](DictationWindow& window) { events = take(std::move(key), window); });
  std::optional<Reply> reply;
  while (events && !reply) {
    std::optional<TurnEvent> event = co_await vantor::next(*events);
    // Worked out before the event is moved away. A closed channel counts as the end too, and is
    // passed on as a failure.
    const bool is_last = !event || std::holds_alternative<TurnEvent::Final>(event->what) ||
                         std::holds_alternative<TurnEvent::Failed>(event->what);
    if (!event) event = TurnEvent{TurnEvent::Failed{"Распознавание прервано"}};
    enter([&](DictationWindow& window) { reply = take(*std::move(event), window); });
    if (is_last) break;
  }
  if (!reply) co_return;
  std::optional<TextPasteReply> outcome = co_await vantor::next(*reply);
  // The worker went away without an answer, so nobody knows whether the text was typed.
  if (!outcome) outcome = TextPasteReply{TextPasteReply::Unconfirmed{}};
  enter([&](DictationWindow& window) { take(*std::move(outcome), window); });
}

std::optional<Dictation::Events> Dictation::take(SpeechResult<Secret> key,
                                                 DictationWindow& window) {
  check(window);
  if (!active_) return std::nullopt;
  auto prefs = read_voice_prefs(window.app());
  auto turn = key && prefs ? start_turn_(*std::move(key), choice_of(*prefs))
                           : std::unexpected(key ? no_safe_profile : key.error());
  if (!turn) {
    end(turn.error(), window);
    return std::nullopt;
  }
  // The handle stays with `active_`, so that dropping the dictation cancels the turn; the events
  // go back to `run`, which waits for them.
  active_->turn = std::move(turn->handle);
  return std::move(turn->events);
}

std::optional<Dictation::Reply> Dictation::take(TurnEvent event, DictationWindow& window) {
  check(window);
  if (!active_) return std::nullopt;
  if (auto* failed = std::get_if<TurnEvent::Failed>(&event.what)) {
    end(failed->why, window);
  } else if (auto* whole = std::get_if<TurnEvent::Final>(&event.what)) {
    return paste(whole->text.text(), window);
  } else {
    if (auto* partial = std::get_if<TurnEvent::Partial>(&event.what)) {
      // Each partial text replaces the one before.
      active_->text = std::move(partial->text);
    } else if (active_->phase == DictationPhase::Connecting) {
      // Only from Connecting, or a late Listening would undo the user's wish to finish.
      active_->phase = DictationPhase::Listening;
    }
    window.redraw();
  }
  return std::nullopt;
}

// ---- Into the pane ----

std::optional<Dictation::Reply> Dictation::paste(std::string_view phrase, DictationWindow& window) {
  // Text goes into the pane only after the user has asked for it with Enter or the shortcut.
  if (active_->phase != DictationPhase::Finishing) {
    end("Запись завершилась без команды вставки", window);
    return std::nullopt;
  }
  active_->turn.reset();
  active_->text.clear();
  auto paste = prepare_voice_paste(active_->pane, phrase);
  if (!paste) {
    end("Нет подходящего текста для вставки", window);
    return std::nullopt;
  }
  active_->phase = DictationPhase::Pasting;
  // Kept before the command is sent, so that each way out, also a failed `send`, sets `live` to
  // false and lets go of the text.
  active_->paste.emplace(std::move(paste->text), std::move(paste->live));
  if (!window.send(std::move(paste->command))) {
    end("Панель недоступна", window);
    return std::nullopt;
  }
  window.redraw();
  return std::move(paste->reply);
}

void Dictation::take(TextPasteReply reply, DictationWindow& window) {
  check(window);
  if (!active_) return;
  if (auto* returned = std::get_if<TextPasteReply::ReturnedText>(&reply.what)) {
    // The pane is done with the text; what came back is now shown and waits for the copy shortcut.
    active_->paste.reset();
    active_->phase = DictationPhase::ReturnedText;
    active_->text = Secret(std::move(returned->text));
    window.redraw();
  } else if (std::holds_alternative<TextPasteReply::Confirmed>(reply.what)) {
    drop(window);
    window.show_typed_text();
  } else {
    const bool is_refused = std::holds_alternative<TextPasteReply::Refused>(reply.what);
    end(is_refused ? "Вставка отклонена" : "Нет подтверждения. Проверьте текст в панели", window);
  }
}

// ---- The end ----

void Dictation::check(DictationWindow& window) {
  if (!active_) return;
  // No pane at all is unequal as well, and so ends the dictation.
  const bool is_same = window.pane() == active_->pane &&
                       voice_settings_revision(window.app()) == active_->settings_revision;
  if (!is_same) drop(window);
}

void Dictation::drop(DictationWindow& window, std::string_view why) {
  if (!active_) return;
  // Both are copied because `lose_input` comes after the reset. For the same reason `why` must not
  // point into `active_`.
  const bool has_dropped_input = active_->has_dropped_input;
  const PaneKey pane = active_->pane.key.pane;
  active_.reset();
  window.redraw();
  if (has_dropped_input) window.lose_input(pane, why);
}

void Dictation::end(std::string_view message, DictationWindow& window) {
  if (active_->has_dropped_input) return drop(window, message);  // both are read in one place
  active_->turn.reset();
  active_->paste.reset();
  active_->text.clear();
  active_->phase = DictationPhase::Message;
  active_->message = message;
  // Takes the place of `run`, whose results no longer matter. The timer belongs to `active_` too,
  // so that an earlier `drop` stops it before it can end a later dictation.
  active_->task =
      window.app().spawn([this, enter = enter_](vantor::AsyncContext cx) -> Future<void> {
        co_await cx.timer(message_time);
        enter([this](DictationWindow& window) { drop(window); });
      });
  window.redraw();
}

}  // namespace corvel
