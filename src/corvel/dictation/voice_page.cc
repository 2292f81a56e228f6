/*
 * Carries out the buttons and the key field of the settings page. apply reads the settings afresh,
 * changes its copy and saves it, or hands over to the microphone list or the key. Slow work goes
 * through await, which sets pending_; until that is cleared, buttons, typing and pasting do
 * nothing and notice asks the user to wait. Outcomes are told through notice_.
 */
#include "corvel/dictation/voice_page.h"

#include <algorithm>
#include <utility>

#include "base/trim.h"
#include "corvel/dictation/key_operations.h"
#include "corvel/speech/microphone.h"
#include "corvel/speech/speech_service.h"

namespace corvel {

using platform::Secret;
using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::TaskHandle;

std::optional<VoicePage::Notice> VoicePage::notice() const {
  return pending_ ? Notice{"Подождите…"} : notice_;
}

// ---- What the buttons do ----

void VoicePage::apply(Speech choice, App& app) {
  std::optional<VoicePrefs> prefs = read_voice_prefs(app);
  if (pending_ || !prefs) return;
  if (is_for_own_key(choice) && prefs->source != KeySource::Own) return;
  notice_.reset();
  switch (choice) {
    case Speech::Off:
    case Speech::On: prefs->enabled = choice == Speech::On; break;
    case Speech::Standard:
    case Speech::Shifted: prefs->shifted = choice == Speech::Shifted; break;
    case Speech::Russian: prefs->language = Language::Russian; break;
    case Speech::Auto: prefs->language = Language::Auto; break;
    case Speech::English: prefs->language = Language::English; break;
    case Speech::System: prefs->microphone.reset(); break;
    case Speech::Next:
      // The first press only fetches the names; a later one chooses.
      if (microphones_.empty()) return list_microphones(app);
      choose_next_microphone(*prefs);
      break;
    case Speech::Refresh: return list_microphones(app);
    case Speech::Tessaly:
    case Speech::Own:
      // The field is emptied even when the source stays the same.
      prefs->source = choice == Speech::Own ? KeySource::Own : KeySource::Tessaly;
      key_.clear();
      break;
    case Speech::Key: return;
    case Speech::Store:
    case Speech::Temporary:
    case Speech::Forget: return change_key(choice, app);
  }
  save(*std::move(prefs), app);
}

void VoicePage::save(VoicePrefs prefs, App& app) {
  if (auto problem = save_voice_prefs(std::move(prefs), app)) say_error(*problem);
}

template <class T, class F>
void VoicePage::await(TaskHandle<T> task, F finish, App& app) {
  // If leave drops task 1 and task 2 begins, the end of task 1 finds pending_ at 2 and says
  // nothing. The count is not set back, so an old task can't pass for a new one.
  const uint64_t number = ++last_task_;
  pending_ = number;
  // The coroutine owns the task but not the page, so the work goes on after the page is gone. The
  // page must be held by a shared_ptr; otherwise lock finds nothing and pending_ stays set.
  app.spawn([page = weak_from_this(), number, task = std::move(task),
             finish = std::move(finish)](AsyncContext cx) mutable -> Future<void> {
       T outcome = co_await task;
       (void)cx.update([&](App& app) {
         auto self = page.lock();
         if (!self || self->pending_ != number) return;
         // Cleared before finish, so that a task started there would keep its own number.
         self->pending_.reset();
         finish(*self, std::move(outcome));
         app.queue_window_refresh();
       });
     })
      .detach();
}

// ---- Microphones ----

void VoicePage::choose_next_microphone(VoicePrefs& prefs) const {
  auto chosen =
      prefs.microphone ? std::ranges::find(microphones_, *prefs.microphone) : microphones_.end();
  // With A, B, C: no choice gives A, A gives B, and C gives A again. A chosen name that is no
  // longer listed also gives A. The list must not be empty, as front is called on it.
  const bool is_last = chosen == microphones_.end() || ++chosen == microphones_.end();
  prefs.microphone = is_last ? microphones_.front() : *chosen;
}

void VoicePage::list_microphones(App& app) {
  auto show = [](VoicePage& self, SpeechResult<std::vector<std::string>> names) {
    // After a failure the list stays empty, so Next will fetch it again.
    self.microphones_.clear();
    if (!names) return self.say_error(names.error());
    for (std::string& name : *names) {
      if (std::ranges::find(self.microphones_, name) == self.microphones_.end())
        self.microphones_.push_back(std::move(name));
    }
    if (self.microphones_.empty()) return self.say_error("Нет доступных микрофонов");
    self.notice_ = {"Нажмите «Следующий» для выбора микрофона"};
  };
  await(app.platform->background_executor().spawn(list_microphone_names), show, app);
}

// ---- The key ----

void VoicePage::change_key(Speech choice, App& app) {
  // Empties the field whatever comes next, also when storing fails.
  Secret typed = std::move(key_);
  if (choice == Speech::Forget) {
    // Asked before forget_key, which can change the answer.
    const std::string_view done =
        dictation_key_held(app) ? "Временный ключ удалён из памяти" : "Свой ключ удалён";
    auto tell = [done](VoicePage& self, SpeechResult<> forgotten) {
      forgotten ? void(self.notice_ = {done}) : self.say_error(forgotten.error());
    };
    return await(forget_key(app), tell, app);
  }
  if (typed.empty()) return say_error("Сначала введите ключ");
  if (choice == Speech::Temporary) {
    auto kept = set_temporary_key(std::move(typed), app);
    if (!kept) return say_error(kept.error());
    notice_ = {"Ключ доступен только до выхода из Corvel"};
    return;
  }
  auto tell = [](VoicePage& self, SpeechResult<> stored) {
    stored ? void(self.notice_ = {"Свой ключ сохранён"}) : self.say_error(stored.error());
  };
  await(store_own_key(std::move(typed), app), tell, app);
}

void VoicePage::type(std::string_view text) {
  if (pending_) return;
  if (!is_speech_key(text)) return say_error("Ключ не должен содержать пробелов или переносов");
  notice_.reset();
  key_.append(text);
}

void VoicePage::paste(Secret text) {
  const std::string_view word = base::trim(text.text());
  if (pending_) return;
  // A refused paste leaves the field as it was; type then reports it.
  if (is_speech_key(word)) key_.clear();
  type(word);
}

bool VoicePage::press(const vantor::Keystroke& keystroke) {
  const bool deletes_char = keystroke.key == "backspace";
  if (!deletes_char && keystroke.key != "delete") return false;
  const std::string_view key = key_.text();
  // Backspace makes "abc" into "ab", Delete empties the field. The new Secret is complete before
  // key_ gives up the bytes that key points to.
  key_ = Secret(key.substr(0, deletes_char && !key.empty() ? key.size() - 1 : 0));
  return true;
}

void VoicePage::leave() {
  key_.clear();
  notice_.reset();
  // The task itself runs on; only its outcome is dropped.
  pending_.reset();
}

}  // namespace corvel
