/*
 * Tests loading and saving of the two appearance files in a real temporary folder, comparing the
 * text left on disk and the messages. A setter changes the appearance in memory at once and
 * returns a save, whose `run()` does the writing and answers with a message or none, so the tests
 * can check both halves apart. Two appearances loaded from one folder play two clients. Where the
 * disk has to be slow or full, a subclass of `platform::Disk` stands in for it within a scope.
 */
#include "corvel/settings/appearance_file.h"

#include <gtest/gtest.h>

#include <atomic>
#include <filesystem>
#include <functional>
#include <thread>
#include <utility>

#include "platform/os/disk.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"

namespace corvel {
namespace {

using testing::read_file;
using testing::write_file;

class AppearanceFile : public testing::Test {
 protected:
  /// Replaces "DIR/" in expected messages.
  std::string here(std::string text) {
    for (size_t at; (at = text.find("DIR/")) != text.npos;)
      text.replace(at, 4, folder_.path() + "/");
    return text;
  }

  // Declared before the two paths, which are built from it: members are initialised in the order
  // of declaration.
  testing::TempFolder folder_;
  const std::string appearance_ = folder_ / "appearance.json";
  const std::string font_ = folder_ / "terminal-font.json";
};

TEST_F(AppearanceFile, IsReadAtStart) {
  struct Case {
    std::string text;
    Tone tone;
    std::optional<float> size;
    std::string error;  // begins like this
  };
  // Sizes are clamped to 10..26, so 40 gives 26 and -3 gives 10, while 14.0 is the default and
  // reads as none. An array is taken by position: version, mode, size. A number other than the
  // integer 1 as version is refused with its own message, even 1.0; a string there, a repeated
  // member or text after the object makes the file malformed.
  const Case cases[] = {
      {R"({"version":1,"mode":"black","font_size":15.5,"more":[]})", Tone::Black, 15.5f, ""},
      {R"({"version":1,"mode":"white","font_size":40})", Tone::White, 26.f, ""},
      {R"({"version":1,"mode":"white","font_size":-3})", Tone::White, 10.f, ""},
      {R"({"version":1,"mode":"white","font_size":14.0})", Tone::White, {}, ""},
      {R"({"version":1,"mode":"white","font_size":null})", Tone::White, {}, ""},
      {R"([1,"white",15])", Tone::White, 15.f, ""},
      {R"({"version":2,"mode":"white"})",
       Tone::System,
       {},
       "Версия 2 файла DIR/appearance.json не поддерживается (поддерживается 1)"},
      {R"({"version":1.0,"mode":"white"})", Tone::System, {}, "Версия 1.0 файла "},
      {R"({"version":-1})", Tone::System, {}, "Версия -1 файла "},
      {R"({"version":1})",
       Tone::System,
       {},
       "Некорректный файл DIR/appearance.json: missing field `mode`"},
      {R"({"version":"1","mode":"white"})", Tone::System, {}, "Некорректный файл "},
      {R"({"version":1,"mode":"white","mode":"black"})", Tone::System, {}, "Некорректный файл "},
      {R"({"version":1,"mode":"white"}x)", Tone::System, {}, "Некорректный файл "},
      {"", Tone::System, {}, "Некорректный файл "},
  };
  EXPECT_FALSE(load_appearance(folder_.path()).appearance_error) << "no file is no error";
  for (const Case& c : cases) {
    write_file(appearance_, c.text);
    PersistentAppearance appearance = load_appearance(folder_.path());
    EXPECT_EQ(appearance.tone, c.tone) << c.text;
    EXPECT_EQ(appearance.font_size, c.size) << c.text;
    std::string error = appearance.appearance_error.value_or("");
    EXPECT_TRUE(c.error.empty() ? error.empty() : error.starts_with(here(c.error))) << error;
  }
  std::filesystem::remove(appearance_);
  std::filesystem::create_directory(appearance_);
  EXPECT_EQ(load_appearance(folder_.path()).appearance_error,
            here("Не удалось прочитать DIR/appearance.json: Is a directory"));
}

TEST_F(AppearanceFile, HoldsWhatDiffersFromTheDefaults) {
  PersistentAppearance appearance = load_appearance(folder_ / "new");
  const std::string path = folder_ / "new/appearance.json";
  EXPECT_FALSE(set_tone(appearance, Tone::Black).run());
  EXPECT_EQ(read_file(path), R"({"version":1,"mode":"black"})");
  EXPECT_FALSE(set_font_size(appearance, 15).run());
  EXPECT_EQ(read_file(path), R"({"version":1,"mode":"black","font_size":15.0})");
  // 14 is the default size, so the member goes away instead of being written as 14.0.
  EXPECT_FALSE(set_font_size(appearance, 14).run());
  EXPECT_EQ(read_file(path), R"({"version":1,"mode":"black"})");

  std::string same = R"({"mode":"black","version":1,"more":1})";
  write_file(path, same);
  EXPECT_FALSE(set_tone(appearance, Tone::Black).run());
  EXPECT_EQ(read_file(path), same) << "nothing to change";
  write_file(path, R"({"version":1})");
  EXPECT_FALSE(set_tone(appearance, Tone::Black).run());
  EXPECT_EQ(read_file(path), R"({"version":1,"mode":"black"})") << "a damaged file is replaced";
}

TEST_F(AppearanceFile, TwoClientsKeepEachOthersChoices) {
  PersistentAppearance one = load_appearance(folder_.path());
  // Loaded before either saves, so each copy misses the other's choice. A save must therefore
  // merge its own member into the file as it is now: writing the whole of `other` would turn black
  // back into the system tone.
  PersistentAppearance other = load_appearance(folder_.path());
  EXPECT_EQ(set_tone(one, Tone::Black).run(), std::nullopt);
  EXPECT_EQ(set_font_size(other, 16).run(), std::nullopt);
  EXPECT_EQ(read_file(appearance_), R"({"version":1,"mode":"black","font_size":16.0})");
  EXPECT_EQ(set_tone(one, Tone::White).run(), std::nullopt);
  EXPECT_EQ(read_file(appearance_), R"({"version":1,"mode":"white","font_size":16.0})");
}

TEST_F(AppearanceFile, NoChoiceIsLostWhileAnotherClientWaitsForItsDisk) {
  // Forces the overlap: the first save's sync starts the second choice on another thread and goes
  // on once that one has written or found the lock taken. Without a lock, size 16 would be written
  // first and then replaced by the first save's older view, black without a size.
  struct SlowDisk : platform::Disk {
    base::Result<> sync(const platform::File& file) override {
      // Taken out on first use, since the second save syncs through this disk too and must not
      // start another thread.
      if (auto choose = std::exchange(other_choice, {})) {
        other = std::jthread([this, choose] {
          choose();
          tell();
        });
        other_came.wait(false);
      }
      return Disk::sync(file);
    }
    base::Result<bool> lock(const platform::File& file, platform::Lock kind) override {
      base::Result<bool> is_taken = Disk::lock(file, kind);
      if (is_taken == false) tell();
      return is_taken;
    }
    void tell() {
      other_came = true;
      other_came.notify_all();
    }
    std::function<void()> other_choice;
    /// The other choice has been written, or waits for the lock.
    std::atomic<bool> other_came = false;
    // Last, so that it is destroyed first and joined while the flag is still alive.
    std::jthread other;
  } slow;
  PersistentAppearance one = load_appearance(folder_.path());
  PersistentAppearance other = load_appearance(folder_.path());
  slow.other_choice = [&] { EXPECT_FALSE(set_font_size(other, 16).run()); };
  {
    platform::StandIn<platform::Disk> in_force(slow);
    EXPECT_FALSE(set_tone(one, Tone::Black).run());
    // Joined inside the scope, so that the second save ends while the slow disk is still in place,
    // and before the file is read.
    slow.other.join();
  }
  EXPECT_EQ(read_file(appearance_), R"({"version":1,"mode":"black","font_size":16.0})");
}

TEST_F(AppearanceFile, AChoiceThatCannotBeSavedStillHolds) {
  std::string newer = R"({"version":2,"mode":"white"})";
  write_file(appearance_, newer);
  PersistentAppearance appearance = load_appearance(folder_.path());
  EXPECT_EQ(set_tone(appearance, Tone::Black).run(),
            here("«Чёрное стекло» действует в этом запуске, но выбор не сохранён: Версия 2 файла "
                 "DIR/appearance.json не поддерживается (поддерживается 1)"));
  EXPECT_EQ(appearance.tone, Tone::Black);
  EXPECT_EQ(read_file(appearance_), newer);

  // With the version 2 file in place the save would be refused before it came to writing.
  std::filesystem::remove(appearance_);
  struct FullDisk : platform::Disk {
    base::Result<size_t> write(const platform::File&, std::string_view) override {
      return base::fail(base::ErrorKind::DiskFull, "No space left on device");
    }
  } full;
  platform::StandIn<platform::Disk> in_force(full);
  EXPECT_EQ(set_font_size(appearance, 99).run(),
            here("Размер шрифта 26 действует в этом запуске, но не сохранён: Не удалось записать "
                 "DIR/appearance.json: No space left on device"));
  EXPECT_EQ(appearance.font_size, 26);
  EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder_.path()), {}), 1)
      << "a lock, and no scratch file";
}

TEST_F(AppearanceFile, TheFontFileKeepsWhatIsNotOurs) {
  PersistentAppearance appearance = load_appearance(folder_.path());
  EXPECT_FALSE(set_terminal_font(appearance, false, Face::Hack).run());
  EXPECT_EQ(read_file(font_), R"({"face":"hack","ligatures":false})");
  // Members that aren't ours keep their values and places, `ligatures` changes where it stands,
  // and the absent `face` goes to the end.
  write_file(font_, R"({"weight": 300, "ligatures": false, "note": "x"})");
  EXPECT_FALSE(set_terminal_font(appearance, true, Face::FiraCode).run());
  EXPECT_EQ(read_file(font_), R"({"weight":300,"ligatures":true,"note":"x","face":"fira_code"})");
  appearance = load_appearance(folder_.path());
  EXPECT_EQ(appearance.face, Face::FiraCode);
  EXPECT_TRUE(appearance.ligatures);

  // Not an object, cut short, or a face in the wrong case, as `hack` is the written form: each
  // gives a message and the default face.
  for (const char* text : {"[]", R"("x")", "{", R"({"face":"Hack"})"}) {
    write_file(font_, text);
    appearance = load_appearance(folder_.path());
    EXPECT_TRUE(appearance.font_error.value_or("").starts_with(
        here("Не удалось прочитать DIR/terminal-font.json: ")))
        << text;
    EXPECT_EQ(appearance.face, Face::System);
  }
  // An array has no place for members, so the save has to fail and leave it, unlike a damaged
  // `appearance.json`, which is replaced.
  write_file(font_, "[]");
  EXPECT_EQ(set_terminal_font(appearance, true, Face::Hack).run(),
            here("Шрифт «Hack» действует в этом запуске, но выбор не сохранён: Не удалось записать "
                 "DIR/terminal-font.json: expected a JSON object"));
  EXPECT_EQ(read_file(font_), "[]");
  EXPECT_EQ(appearance.face, Face::Hack);
}

}  // namespace
}  // namespace corvel
