/*
 * Tests dictation settings and keys on disk, in the credential store and between two running apps.
 * The fixture gives each test a temporary folder, a fake platform and a key store whose contents
 * can be inspected. A key operation begins when it is called, and told then runs the dispatcher
 * and turns the outcome into text, so a test can change the settings in between. Two tests use
 * DictationKeyStore itself, one with a replaced secret service and one with changed environment
 * variables.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <map>
#include <string>

#include "corvel/dictation/key_operations.h"
#include "corvel/dictation/testing/stand_in_keys.h"
#include "platform/os/secret_service.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

namespace fs = std::filesystem;
using platform::Secret;
using testing::read_file;
using testing::write_file;

constexpr std::string_view not_saved =
    "Не удалось сохранить настройки диктовки. Проверьте профиль Corvel";

class DictationSettings : public testing::Test {
 protected:
  // Calling it again acts like a new start: the file is read afresh, while the key store keeps its
  // contents.
  void load() { load_voice_settings(dir, *app, keys); }
  std::string save(const VoicePrefs& prefs) {
    // An empty result means success, and a text is the error.
    return std::string(save_voice_prefs(prefs, *app).value_or("saved"));
  }
  /// What became of an operation with a key, after `meanwhile` has happened.
  template <class T>
  std::string told(vantor::TaskHandle<SpeechResult<T>> task,
                   const std::function<void()>& meanwhile = {}) {
    // Stays empty if the task never finishes, so an operation that hangs fails the comparison
    // instead of passing unnoticed.
    std::string text;
    // The handle must be kept until the dispatcher has run, because a dropped task does not go on.
    // The captured locals live as long.
    auto waiting = app->spawn([&](vantor::AsyncContext) -> vantor::Future<void> {
      SpeechResult<T> result = co_await task;
      if (!result) {
        text = result.error();
      } else if constexpr (std::is_void_v<T>) {
        text = "done";
      } else {
        text = "key " + std::string(result->text());
      }
    });
    // The operation has already begun, as the caller made the task before told was entered. Its
    // busy flag is up and its revision is taken.
    if (meanwhile) meanwhile();
    platform->fake_dispatcher->run();
    return text;
  }

  // The order matters: dir and file are built from folder, and app from platform. App is destroyed
  // first, while the platform and the folder still exist.
  testing::TempFolder folder;
  std::string dir = folder / "config";
  std::string file = dir + "/voice.json";
  std::shared_ptr<StandInKeys> keys = std::make_shared<StandInKeys>();
  std::shared_ptr<vantor::FakePlatform> platform = std::make_shared<vantor::FakePlatform>();
  std::shared_ptr<vantor::App> app = vantor::App::create(platform);
};

// ---- The file ----

TEST_F(DictationSettings, AreKeptInAFileOfTheirOwn) {
  load_voice_settings({}, *app, keys);
  EXPECT_EQ(voice_settings_revision(*app), 1u);
  EXPECT_FALSE(read_voice_prefs(*app)) << "there is no folder";
  load();
  // A missing file means the default settings, unlike a missing folder name above, which gives
  // none.
  EXPECT_EQ(read_voice_prefs(*app), VoicePrefs());
  EXPECT_EQ(save(VoicePrefs()), "saved");
  EXPECT_FALSE(fs::exists(dir)) << "nothing has changed";
  const VoicePrefs prefs{.enabled = true, .language = Language::Auto, .microphone = "Камера"};
  const uint64_t revision = voice_settings_revision(*app);
  EXPECT_EQ(save(prefs), "saved");
  // One save raises the revision by exactly one, although it also creates the folder and the file.
  EXPECT_EQ(voice_settings_revision(*app), revision + 1);
  // The whole text is compared, so a change of member order, spacing or names shows up here.
  // Members with default values are written too.
  EXPECT_EQ(read_file(file),
            "{\n  \"enabled\": true,\n  \"shifted\": false,\n  \"source\": \"own\",\n"
            "  \"language\": \"auto\",\n  \"microphone\": \"Камера\"\n}");
  load();
  EXPECT_EQ(read_voice_prefs(*app), prefs);
  EXPECT_EQ(save({}), "saved");
  EXPECT_EQ(std::distance(fs::directory_iterator(dir), {}), 2) << "a lock, and no scratch file";

  // The name of the folder around the program decides, whatever its letter case. It must match as
  // a whole, so "preview2" does not count, and neither does a program of that name without a
  // folder.
  EXPECT_EQ(voice_settings_file("/opt/ondrel-corvel-preview/corvel"), "voice-preview.json");
  EXPECT_EQ(voice_settings_file("/opt/Ondrel-Corvel-Preview/corvel"), "voice-preview.json");
  EXPECT_EQ(voice_settings_file("/opt/ondrel-corvel-preview2/corvel"), "voice.json");
  EXPECT_EQ(voice_settings_file("ondrel-corvel-preview"), "voice.json");
}

TEST_F(DictationSettings, AFileThatSaysSomethingElseIsNoSettings) {
  fs::create_directory(dir);
  // The accepted cases show that white space may follow, that the microphone may be left out, and
  // that an array in member order is read too. The others lack a member, have an unknown source,
  // one member too many, the same one twice, a number for a truth value, or text after the end;
  // the last is empty.
  const std::pair<std::string_view, bool> cases[] = {
      {R"({"enabled":true,"shifted":true,"source":"tessaly","language":"english"} )", true},
      {R"([true,true,"tessaly","english",null])", true},
      {R"({"enabled":true,"shifted":true,"source":"tessaly"})", false},
      {R"({"enabled":true,"shifted":true,"source":"mine","language":"english"})", false},
      {R"({"enabled":true,"shifted":true,"source":"own","language":"english","more":1})", false},
      {R"({"enabled":true,"enabled":true,"shifted":true,"source":"own","language":"auto"})", false},
      {R"({"enabled":1,"shifted":true,"source":"own","language":"english"})", false},
      {R"({"enabled":true,"shifted":true,"source":"own","language":"english"} x)", false},
      {"", false},
  };
  for (auto [text, is_readable] : cases) {
    write_file(file, text);
    load();
    EXPECT_EQ(read_voice_prefs(*app).has_value(), is_readable) << text;
    // Saving must fail as well, or it would replace a file that could not be understood.
    if (!is_readable) EXPECT_EQ(save({.enabled = true}), no_safe_profile);
  }
}

TEST_F(DictationSettings, AreNotWrittenOverWhatSomebodyElseHasWritten) {
  load();
  fs::create_directory(dir);
  // Written after load found no file, so the save meets contents that it has not read.
  write_file(file, "{}");
  EXPECT_EQ(save({.enabled = true}), not_saved);
  EXPECT_EQ(read_file(file), "{}");
  fs::remove(file);
  ASSERT_EQ(save({.enabled = true}), "saved");

  // A second name for the file makes its link count 2, and it is then refused until that name is
  // gone.
  fs::create_hard_link(file, dir + "/second");
  EXPECT_EQ(save({}), not_saved);
  fs::remove(dir + "/second");
  EXPECT_EQ(save({}), "saved");

  // Only writing fails here; the other disk calls keep their usual behaviour.
  struct FullDisk : platform::Disk {
    base::Result<size_t> write(const platform::File&, std::string_view) override {
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    }
  } full;
  {
    platform::StandIn<platform::Disk> in_force(full);
    EXPECT_EQ(save({.enabled = true}), not_saved);
  }
  // The failed save changes neither the settings in memory nor the number of files: the settings
  // file and the lock are left, and no scratch file.
  EXPECT_EQ(read_voice_prefs(*app), VoicePrefs());
  EXPECT_EQ(std::distance(fs::directory_iterator(dir), {}), 2);
}

TEST_F(DictationSettings, TwoWindowsKeepEachOthersChoices) {
  load();
  auto other = vantor::App::create(std::make_shared<vantor::FakePlatform>());
  load_voice_settings(dir, *other, keys);
  // Only app is reloaded. The other one has already taken over the merged settings through its own
  // save.
  auto both_have = [&](const VoicePrefs& prefs) {
    reload_voice_settings(dir, *app);
    EXPECT_EQ(read_voice_prefs(*app), prefs);
    EXPECT_EQ(read_voice_prefs(*other), prefs);
  };
  // In the same instant: neither has heard of the other.
  ASSERT_EQ(save({.enabled = true}), "saved");
  // This app still believes that dictation is off, but it changes the language alone. The save
  // must therefore keep the file's enabled value instead of writing back its own.
  ASSERT_EQ(save_voice_prefs({.language = Language::English}, *other), std::nullopt);
  both_have({.enabled = true, .language = Language::English});
  EXPECT_EQ(told(store_own_key(Secret(std::string("AIza")), *app)), "done");
  EXPECT_EQ(told(resolve_dictation_key(*app)), "key AIza");

  EXPECT_TRUE(set_temporary_key(Secret(std::string("key")), *app));
  // Here the other app does know that dictation is on, so leaving enabled out switches it off. The
  // reload then drops the temporary key of the first app.
  ASSERT_EQ(save_voice_prefs({.language = Language::English}, *other), std::nullopt);
  both_have({.language = Language::English});
  EXPECT_FALSE(dictation_key_held(*app)) << "it was switched off there";

  const uint64_t revision = voice_settings_revision(*app);
  // Neither an unchanged file nor a broken one raises the revision, so a key operation in progress
  // would not be cut short by them.
  reload_voice_settings(dir, *app);
  write_file(file, "{");
  reload_voice_settings(dir, *app);
  EXPECT_EQ(voice_settings_revision(*app), revision) << "a dictation goes on";
}

TEST_F(DictationSettings, LinksLeadToTheFolderAndNotToTheFile) {
  fs::create_directory(folder / "real");
  // A link in place of the folder is followed, and the file is written to the folder behind it.
  fs::create_directory_symlink(folder / "real", dir);
  load();
  EXPECT_EQ(save({.enabled = true}), "saved");
  EXPECT_TRUE(fs::exists(folder / "real/voice.json"));
  fs::rename(file, folder / "elsewhere.json");
  // The contents are still good; the link in place of the file is what makes the settings
  // unreadable.
  fs::create_symlink(folder / "elsewhere.json", file);
  load();
  EXPECT_FALSE(read_voice_prefs(*app));

  for (const char* path : {"relative", "/tmp/../tmp", "//server/share", "/tmp/name."})
    EXPECT_FALSE(open_safe_profile_dir(path)) << path;
  // The call succeeds with an empty optional, so value() does not throw and the missing folder
  // reads as false. The paths above give an error instead.
  EXPECT_FALSE(open_safe_profile_dir(folder / "nothing").value());
  EXPECT_TRUE(open_safe_profile_dir(folder / "a/b", IfNoProfile::Create).value());
}

// ---- Keys ----

TEST_F(DictationSettings, OwnKeysAreStoredFoundAndForgotten) {
  load();
  // Looking for a key does not create the folder. The store below does, since the entry's name
  // needs one.
  EXPECT_EQ(told(resolve_dictation_key(*app)), no_safe_profile) << "there is no profile yet";
  EXPECT_EQ(told(store_own_key(Secret(std::string("two words")), *app)), invalid_gemini_key);
  EXPECT_EQ(told(store_own_key(Secret(std::string(" AIza \n")), *app)), "done");
  ASSERT_EQ(keys->keys.size(), 1u);
  // The spaces and the line end are gone before the key reaches the store.
  EXPECT_EQ(keys->keys.begin()->second, "AIza");
  load();
  EXPECT_EQ(told(resolve_dictation_key(*app)), "key AIza");

  // A key that lasts until the end of the program comes first, and is forgotten first.
  ASSERT_TRUE(set_temporary_key(Secret(std::string("short ")), *app));
  EXPECT_TRUE(dictation_key_held(*app));
  EXPECT_EQ(told(resolve_dictation_key(*app)), "key short");
  // Drops the temporary key alone, so the stored one is found again. The next call finds none held
  // and deletes the stored one, after which there is nothing left to forget.
  EXPECT_EQ(told(forget_key(*app)), "done");
  EXPECT_EQ(told(resolve_dictation_key(*app)), "key AIza");
  EXPECT_EQ(told(forget_key(*app)), "done");
  EXPECT_EQ(told(resolve_dictation_key(*app)), "Сначала сохраните свой ключ Gemini");
  EXPECT_EQ(told(forget_key(*app)), "Сначала сохраните свой ключ Gemini");
  // The store's own error is passed on unchanged, and not taken for a missing key.
  keys->problem = "locked";
  EXPECT_EQ(told(resolve_dictation_key(*app)), "locked");
}

TEST_F(DictationSettings, AKeyForThisRunGoesWithItsReason) {
  load();
  VoicePrefs prefs{.enabled = true};
  auto held_after = [&](const VoicePrefs& next) {
    // Each round goes back to the starting settings first, because a temporary key is accepted
    // only with the user's own key as the source.
    EXPECT_EQ(save(prefs), "saved");
    EXPECT_TRUE(set_temporary_key(Secret(std::string("key")), *app));
    EXPECT_EQ(save(next), "saved");
    return dictation_key_held(*app);
  };
  // Another language leaves the key in place. Switching dictation off or choosing another source
  // drops it.
  EXPECT_TRUE(held_after({.enabled = true, .language = Language::English}));
  EXPECT_FALSE(held_after({.enabled = false}));
  EXPECT_FALSE(held_after({.enabled = true, .source = KeySource::Tessaly}));
  EXPECT_FALSE(set_temporary_key(Secret(std::string("key")), *app));
  EXPECT_EQ(told(resolve_dictation_key(*app)), "key tessaly's");
}

TEST_F(DictationSettings, OneOperationRunsAtATimeAndOnlyForTheSettingsThatItKnows) {
  constexpr std::string_view changed = "Настройки диктовки изменились. Повторите действие";
  load();
  auto key = [] { return Secret(std::string("key")); };
  EXPECT_EQ(told(store_own_key(key(), *app),
                 [&] {
                   // The inner call is refused while its task is being made, before the inner told
                   // runs the dispatcher. That run may then finish the outer operation too.
                   EXPECT_EQ(told(store_own_key(key(), *app)),
                             "Дождитесь завершения операции с ключом");
                 }),
            "done");
  keys->keys.clear();
  // The save raises the revision after the operation has begun, so is_current fails after the
  // first background step and nothing is written.
  EXPECT_EQ(told(store_own_key(key(), *app), [&] { EXPECT_EQ(save({.enabled = true}), "saved"); }),
            changed);
  EXPECT_TRUE(keys->keys.empty());
  (void)store_own_key(key(), *app);  // dropped at once
  platform->fake_dispatcher->run();
  // Succeeds only if the dropped operation has lowered the busy flag when it was destroyed.
  EXPECT_EQ(told(store_own_key(key(), *app)), "done");
}

TEST_F(DictationSettings, EachProfileHasAnEntryOfItsOwn) {
  auto dir = open_safe_profile_dir(folder / "a", IfNoProfile::Create).value();
  const std::string entry = key_entry_name(*dir, "voice.json");
  // 43 characters are the 32 bytes of the digest in base64 without the padding.
  EXPECT_EQ(entry.size(), std::string_view("ondrel-corvel:voice:gemini:v1:").size() + 43);
  EXPECT_EQ(entry.find_first_of("+/="), entry.npos);
  EXPECT_NE(entry, key_entry_name(*dir, "voice-preview.json"));
  // Flips the bit that sets ASCII letters of either case apart: 't' is 0x74 and 'T' is 0x54.
  dir->path[1] ^= 0x20;
  EXPECT_EQ(entry, key_entry_name(*dir, "voice.json")) << "letter case is all the same";
  // Acts like another folder at the same path, which must not get the key of the first.
  ++dir->identity.index;
  EXPECT_NE(entry, key_entry_name(*dir, "voice.json"));
}

TEST_F(DictationSettings, AnotherProgramsEntryIsNoKeyOfOurs) {
  struct Store : platform::SecretService {
    base::Result<std::optional<std::string>> read(const std::string& name) override {
      return entries.contains(name) ? std::optional(entries[name]) : std::nullopt;
    }
    base::Result<> write(const std::string& name, const std::string& secret) override {
      entries[name] = secret;
      return {};
    }
    base::Result<bool> remove(const std::string& name) override { return entries.erase(name) > 0; }
    std::map<std::string, std::string> entries;
  } store;
  platform::StandIn<platform::SecretService> in_force(store);
  setenv("HOME", folder.path().c_str(), 1);
  DictationKeyStore system;
  EXPECT_FALSE(system.read_own_key("entry").value());
  // 2,560 bytes is the longest key that is taken, and one byte more is refused below.
  const Secret key(std::string(2'560, 'k'));
  ASSERT_TRUE(system.write_own_key("entry", key));
  EXPECT_EQ(system.read_own_key("entry").value()->text(), key.text());
  EXPECT_FALSE(system.write_own_key("entry", Secret(std::string(2'561, 'k'))));
  EXPECT_TRUE(system.delete_own_key("entry"));
  EXPECT_FALSE(system.delete_own_key("entry"));
  // The length is given because the text has a zero byte inside: 8 for the name, 1 for the zero
  // and 3 for the key. The name is not the one that dictation writes, so reading fails.
  store.entries["entry"] = std::string("somebody\0key", 12);
  EXPECT_EQ(system.read_own_key("entry").error(),
            "Запись хранилища не принадлежит диктовке Corvel");
}

TEST_F(DictationSettings, TheSiblingEditionsKeyIsLookedForInItsPlaces) {
  constexpr std::string_view unsafe = "Не удалось безопасно прочитать ключ локального Tessaly";
  const std::string sibling = folder / "ondrel";
  setenv("ONDREL_CONFIG_DIR", sibling.c_str(), 1);
  unsetenv("GEMINI_API_KEY");
  auto profile = open_safe_profile_dir(dir, IfNoProfile::Create).value();
  auto find = [&] {
    auto key = DictationKeyStore().resolve_tessaly_key(*profile);
    return std::string(key ? key->text() : key.error());
  };
  // Neither the folder nor the variable exists yet, which is reported as no key and not as an
  // unreadable one.
  EXPECT_EQ(find(), "Ключ Gemini в локальном Tessaly не найден");
  fs::create_directory(sibling);
  write_file(sibling + "/caption-key-gemini", "caption\n");
  // Blank, so it is passed over, and the caption file answers as long as the variable is unset.
  write_file(sibling + "/ear-key-gemini", " \n");
  EXPECT_EQ(find(), "caption");
  setenv("GEMINI_API_KEY", "variable", 1);
  EXPECT_EQ(find(), "variable");
  write_file(sibling + "/ear-key-gemini", "ear\n");
  EXPECT_EQ(find(), "ear");
  // The variable still holds a usable key, but the first file has text in it and so its error
  // stands.
  write_file(sibling + "/ear-key-gemini", "two words");
  EXPECT_EQ(find(), invalid_gemini_key);
  // A byte that is not valid UTF-8 makes the file unreadable, which is another error than a
  // malformed key.
  write_file(sibling + "/ear-key-gemini", "\xFF");
  EXPECT_EQ(find(), unsafe);
  setenv("ONDREL_CONFIG_DIR", dir.c_str(), 1);
  EXPECT_EQ(find(), unsafe) << "one folder for both";
  // The environment belongs to the whole process, so later tests would see these values.
  unsetenv("ONDREL_CONFIG_DIR");
  unsetenv("GEMINI_API_KEY");
}

}  // namespace
}  // namespace corvel
