// Stories of somebody who reads the palette, while connections hang, break and come back, brains
// are started again, and others open and end shells. Once all is well it has to say so, and its
// rows and buttons lead where they say.
//
//   CORVEL_READER=17 corvel_terminal_view_test --gtest_filter=Reader.*       tells one story
//   CORVEL_READER=1-5000 ...                                                 tries many
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <chrono>
#include <cmath>
#include <string>
#include <vector>

#include "corvel/terminal_view/testing/story.h"
#include "platform/desktop/keyboard.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;
using Front = Typist::Seen::Front;

// One story made of random steps: the user acts while trouble goes on, then everything is mended,
// and then the palette is compared with what the machines really have. Faults are gathered in
// `faults_`, and the checks stop after the first round that has some.
class ReaderStory : public Story {
 public:
  using Story::Story;

  /// What was wrong; empty where all was right.
  std::string tell() {
    typist_.key_time = Milliseconds(40 + below(80));
    typist_.desk().system->resize({1200, 2400});  // all rows are in view
    // Planned for a random moment, so that the trouble begins amid the user's actions.
    typist_.later(Milliseconds(below(4000)), [this] { begin_trouble(); });
    for (int left = 10 + below(30); left > 0 && !has_left(); --left) do_something();
    is_over_ = true;
    // A restart brings the new brain within 15 seconds of the kill, so those still planned are
    // done by then. Mending earlier could leave a machine that goes down again during the checks.
    typist_.pass(50s);  // until the last trouble has ended
    for (const auto& machine : typist_.machines()) machine->mend();
    // Time for the window to connect again and fetch its lists, before stale words count as
    // faults.
    typist_.pass(30s);
    if (has_left()) return {};
    read_status();
    // Each round opens the list anew, because using a row leads away from it and may add a shell.
    // A few rounds give different rows and buttons their turn.
    for (int i = 0; i < 5 && faults_.empty() && open_list(); ++i) {
      read_status();
      read_rows();
      if (faults_.empty()) use_row();
    }
    return faults_;
  }

 private:
  // ---- What happens ----

  void do_something() {
    // Clicks have two of the twelve numbers. The two that are left over let time pass, mostly a
    // little and now and then long enough for a connection to give up or come back.
    switch (below(12)) {
      case 0: return press("ctrl-,", platform::VK_OEM_COMMA);
      case 1: return press("escape", platform::VK_ESCAPE);
      case 2: return press("enter", platform::VK_RETURN);
      case 3: return press("down", platform::VK_DOWN);
      case 4: return press("ctrl-tab", platform::VK_TAB);
      case 5: return typist_.type(word());
      case 6:
      case 7: return click_anywhere();
      case 8: return restart(*one_of(typist_.machines()));
      case 9: return let_others_work(*one_of(typist_.machines()));
      default: typist_.pass(Milliseconds(below(is_chosen(70) ? 1000 : 12'000)));
    }
  }

  void press(const char* key, uint32_t code) {
    typist_.note(fmt::format("presses {}", key));
    typist_.press(key, code);
  }
  void click_anywhere() {
    const std::vector<Text> all = texts();
    if (!all.empty()) click(one_of(all));
  }
  void click(const Text& text) {
    typist_.note(fmt::format("clicks on «{}»", text.text));
    typist_.desk().system->input(vantor::PointerMove{.position = text.place});
    typist_.desk().click(text.place);
    typist_.pass(typist_.key_time);
  }
  void restart(FarShells& machine) {
    typist_.note(fmt::format("          the brain of {} is killed", machine.name));
    machine.kill();
    // Between the kill and this moment the machine has no brain, which is when the palette has to
    // cope with it being away.
    typist_.later(Milliseconds(below(is_chosen(50) ? 1000 : 15'000)), [this, &machine] {
      typist_.note(fmt::format("          {} has another one", machine.name));
      machine.start_anew();
    });
  }
  void let_others_work(FarShells& machine) {
    const std::vector<std::string> shells = machine.names();
    // The last shell is left alone, so others never empty a machine here.
    const bool ends = shells.size() > 1 && is_chosen(40);
    typist_.note(fmt::format("          {} has a shell {}", machine.name, ends ? "less" : "more"));
    ends ? machine.end_elsewhere(one_of(shells)) : machine.open_elsewhere();
  }

  // ---- What is to be read ----

  std::vector<Text> texts() { return texts_in(typist_.look().text); }

  /// With nothing typed, and all servers unfolded.
  bool open_list() {
    typist_.pass(1s);
    // One Escape may do no more than clear or close one layer, so it is pressed until the terminal
    // is in front. ctrl-, then starts from a known state.
    for (int i = 0; i < 3 && typist_.look().front != Front::Terminal; ++i) {
      press("escape", platform::VK_ESCAPE);
      typist_.pass(1s);
    }
    typist_.desk().press("ctrl-,", platform::VK_OEM_COMMA);
    typist_.pass(1s);
    for (const Text& text : texts())
      if (text.text == "Сессии" && text.place.x < 200) click(text);
    typist_.pass(1s);
    // The texts are read again after each click, because unfolding a server moves the rows below
    // it and old places would be wrong.
    for (std::vector<Text> all = texts();;) {
      const auto folded = std::ranges::find(all, "▸", &Text::text);
      if (folded == all.end()) break;
      click(*folded);
      all = texts();
    }
    // The placeholder shows that the list is open and its search field empty, so no filter hides a
    // row.
    return typist_.look().text.contains("Поиск…");
  }

  // These words belong to a connection that is waiting, broken or gone. After the mending each of
  // them is out of date, wherever it stands.
  void read_status() {
    for (const Text& line : texts())
      for (const char* stale : {"Недоступны в пуле", "Подключение…", "Обновление списка…",
                                "Ожидаем ответ", "Открытие ", "Связь потеряна", "отсутствует"})
        if (line.text.contains(stale)) blame(fmt::format("says «{}», and all is well", line.text));
  }

  void read_rows() {
    const std::vector<Text> all = texts();
    for (const auto& machine : typist_.machines()) {
      const std::vector<std::string> shells = machine->names();
      // Goes through the ended shells as well, so both faults are found: a shell without a row,
      // and a row whose shell has ended.
      for (const std::string& shell : machine->all_names()) {
        const bool is_there = std::ranges::count(shells, shell) > 0;
        if (is_there != (find_row(all, shell) != nullptr))
          blame(fmt::format("{} is {}listed", shell, is_there ? "not " : ""));
      }
    }
  }

  /// The row has the name of its tab, which has that of the shell.
  static const Text* find_row(const std::vector<Text>& all, const std::string& shell) {
    // Rows show the name in capitals: "sh1" is looked for as "SH1-TAB". The pointer returned leads
    // into `all`, and holds as long as that list does.
    std::string tab = shell + "-tab";
    std::ranges::transform(tab, tab.begin(), [](unsigned char c) { return std::toupper(c); });
    const auto row = std::ranges::find(all, tab, &Text::text);
    return row == all.end() ? nullptr : &*row;
  }

  void use_row() {
    FarShells& machine = *one_of(typist_.machines());
    const std::vector<Text> all = texts();
    const std::vector<std::string> shells = machine.names();
    if (shells.empty()) return;
    std::string shell = one_of(shells);
    // Relies on read_rows having just found a row for each living shell without a fault; without
    // that the pointer could be null. Hence the caller's check of `faults_` before it.
    const Text row = *find_row(all, shell);
    // Each row has its own button with the same word, so the one at the row's height is taken,
    // less than 14 away.
    const auto button = std::ranges::find_if(all, [&](const Text& text) {
      return text.text == "Tab" && std::abs(text.place.y - row.place.y) < 14;
    });
    const bool creates = is_chosen(50) && button != all.end();
    click(creates ? *button : row);
    typist_.pass(2s);
    // The button opens a new shell, which is the last in the machine's list, and that one has to
    // be in front now.
    if (creates) shell = machine.names().back();
    const Typist::Seen seen = typist_.look();
    // The right shell is not enough: the palette must have closed as well.
    if (seen.shell != shell || seen.front != Front::Terminal)
      blame(fmt::format("leads to «{}» in place of {}", seen.shell, shell));
  }

  void blame(std::string what) {
    // Noted in the story too, so that a story read aloud shows after which step the fault was
    // seen.
    typist_.note("          ^ " + what);
    faults_ += what + "\n";
  }

  std::string faults_;
};

TEST(Reader, FindsThatThePaletteTellsTheTruth) {
  tell_stories<ReaderStory>("CORVEL_READER", {10, 161, 3101486});  // have once found faults
}

}  // namespace
}  // namespace corvel
