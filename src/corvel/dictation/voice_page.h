// The settings page for dictation while it is open: what its buttons do, the key that is being
// typed, and what the user is told. What was chosen is in the settings themselves
// (voice_settings.h).
//
//   auto page = std::make_shared<VoicePage>();
//   page->apply(Speech::On, app);
//   if (auto notice = page->notice()) show(*notice);
//
// What takes time ends without a word once nobody has the page any more. Main thread only.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/dictation/voice_settings.h"
#include "platform/os/secret.h"
#include "vantor/app/app.h"
#include "vantor/platform/executor.h"
#include "vantor/values/keystroke.h"

namespace corvel {

class VoicePage : public std::enable_shared_from_this<VoicePage> {
 public:
  struct Notice {
    std::string_view text;
    bool is_error = false;
    friend bool operator==(const Notice&, const Notice&) = default;
  };

  /// Nothing where there is nothing to say.
  std::optional<Notice> notice() const;
  /// Somebody has typed a key, which nobody gets to see.
  bool has_typed_key() const { return !key_.empty(); }

  /// A button was pressed.
  void apply(Speech choice, vantor::App& app);

  // ---- The field for the key ----

  void type(std::string_view text);
  /// Puts a key in place of what stands in the field.
  void paste(platform::Secret text);
  /// Backspace and Delete. Whether the key was one of them.
  bool press(const vantor::Keystroke& keystroke);
  /// Forgets what was typed, and what is under way.
  void leave();

 private:
  void choose_next_microphone(VoicePrefs& prefs) const;
  void list_microphones(vantor::App& app);
  void change_key(Speech choice, vantor::App& app);
  void say_error(std::string_view text) { notice_ = {text, true}; }
  void save(VoicePrefs prefs, vantor::App& app);

  /// Shows the outcome of a task by `finish(page, outcome)`, if it is still the one that is
  /// awaited.
  template <class T, class F>
  void await(vantor::TaskHandle<T> task, F finish, vantor::App& app);

  platform::Secret key_;
  /// Each name once: nobody could tell two from each other.
  std::vector<std::string> microphones_;
  std::optional<Notice> notice_;
  /// The task that everything waits for.
  std::optional<uint64_t> pending_;
  uint64_t last_task_ = 0;
};

}  // namespace corvel
