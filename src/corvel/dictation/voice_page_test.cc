// Somebody goes through the settings page for dictation.
#include "corvel/dictation/voice_page.h"

#include <gtest/gtest.h>

#include "corvel/dictation/testing/stand_in_keys.h"
#include "platform/os/testing/stand_in.h"
#include "platform/sound/microphones.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using platform::Secret;

// Two devices share a name, so the list of three must come out as two choices.
struct TwoHeadsets final : platform::Microphones {
  base::Result<std::vector<platform::Microphone>> list() override { return connected; }
  std::vector<platform::Microphone> connected = {
      {"Гарнитура", "a"}, {"Гарнитура", "b"}, {"Камера", "c"}};
};

// Each test gets its own folder, key store and fake platform. Members are built in the order they
// stand and destroyed in reverse, so app can use platform, and in_force ends before headsets does.
// The constructor's body loads the settings once all of them exist.
class VoicePages : public testing::Test {
 protected:
  VoicePages() { load_voice_settings(folder.path(), *app, keys); }

  VoicePrefs prefs() { return read_voice_prefs(*app).value(); }
  /// What the user is told then.
  std::string press(Speech choice) {
    // apply may only start a task; run lets it finish, so that told gives the outcome and not the
    // request to wait.
    page->apply(choice, *app);
    run();
    return told();
  }
  void run() { platform->fake_dispatcher->run(); }
  std::string told() {
    // Errors get "! " in front; no notice gives an empty string.
    auto notice = page->notice();
    return notice ? (notice->is_error ? "! " : "") + std::string(notice->text) : "";
  }

  testing::TempFolder folder;
  std::shared_ptr<StandInKeys> keys = std::make_shared<StandInKeys>();
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
  std::shared_ptr<VoicePage> page = std::make_shared<VoicePage>();
  TwoHeadsets headsets;
  platform::StandIn<platform::Microphones> in_force{headsets};
};

TEST_F(VoicePages, ChoicesAreKept) {
  for (Speech choice : {Speech::On, Speech::Shifted, Speech::English}) EXPECT_EQ(press(choice), "");
  const VoicePrefs chosen{.enabled = true, .shifted = true, .language = Language::English};
  EXPECT_EQ(prefs(), chosen);
  // Loads from the same folder again, so the choices must have been written there.
  load_voice_settings(folder.path(), *app, keys);
  EXPECT_EQ(prefs(), chosen);
}

TEST_F(VoicePages, TheNextMicrophoneHasAnotherName) {
  // The list is still empty, so this press fetches it and chooses nothing.
  EXPECT_EQ(press(Speech::Next), "Нажмите «Следующий» для выбора микрофона");
  EXPECT_EQ(prefs().microphone, std::nullopt);
  for (const char* name : {"Гарнитура", "Камера", "Гарнитура"}) {
    press(Speech::Next);
    EXPECT_EQ(prefs().microphone, name);
  }
  press(Speech::System);
  EXPECT_EQ(prefs().microphone, std::nullopt);
  headsets.connected.clear();
  EXPECT_TRUE(press(Speech::Refresh).starts_with("! ")) << told();
}

TEST_F(VoicePages, AKeyIsStoredOnceItIsWhole) {
  EXPECT_EQ(press(Speech::Store), "! Сначала введите ключ");
  page->type("old");
  // Replaces "old" and loses the blanks around it. "two words" has one inside and is refused, so
  // "new-key" is what gets stored.
  page->paste(Secret(std::string("  new-key \n")));
  EXPECT_TRUE(page->has_typed_key());
  page->paste(Secret(std::string("two words")));
  EXPECT_EQ(told(), "! Ключ не должен содержать пробелов или переносов");
  EXPECT_EQ(press(Speech::Store), "Свой ключ сохранён");
  EXPECT_FALSE(page->has_typed_key());
  ASSERT_EQ(keys->keys.size(), 1u);
  EXPECT_EQ(keys->keys.begin()->second, "new-key");

  page->type("ab");
  EXPECT_TRUE(page->press(vantor::Keystroke::parse("backspace").value()));
  EXPECT_EQ(press(Speech::Temporary), "Ключ доступен только до выхода из Corvel");
  EXPECT_TRUE(dictation_key_held(*app));
  // The temporary key goes first and the stored one stays; the second Forget removes that.
  EXPECT_EQ(press(Speech::Forget), "Временный ключ удалён из памяти");
  EXPECT_EQ(keys->keys.size(), 1u);
  EXPECT_EQ(press(Speech::Forget), "Свой ключ удалён");
  EXPECT_TRUE(keys->keys.empty());
}

TEST_F(VoicePages, AnotherSourceForgetsWhatWasTyped) {
  page->type("half");
  press(Speech::Tessaly);
  EXPECT_FALSE(page->has_typed_key());
  // With the other source, apply returns at its check for own-key buttons, before it asks for a
  // key.
  EXPECT_EQ(press(Speech::Store), "") << "there is no such button now";
  EXPECT_EQ(prefs().source, KeySource::Tessaly);
}

TEST_F(VoicePages, AKeyIsStoredAlsoWhenThePageCloses) {
  page->type("key");
  // Called directly, without run, so that the task is still waiting when On is pressed and the
  // page goes away.
  page->apply(Speech::Store, *app);
  EXPECT_EQ(told(), "Подождите…");
  page->apply(Speech::On, *app);
  EXPECT_FALSE(prefs().enabled) << "one thing after the other";
  page.reset();
  run();
  EXPECT_EQ(keys->keys.size(), 1u);
}

}  // namespace
}  // namespace corvel
