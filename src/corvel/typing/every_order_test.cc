// Somebody types without looking, and looks up only between two lines. All that can happen to them
// is tried in every order. What runs must have stood there as they believed, and where they
// believed to be; and where nothing goes wrong, all of it runs.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <array>
#include <chrono>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "corvel/typing/typing.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;

/// Two terminals, "a" and "b", and a list that comes in front of them by itself.
class World {
 public:
  World() { close_list(); }

  /// x a letter, $ Enter, _ a pause, > Ctrl+Tab, + what is awaited comes
  static constexpr std::string_view usual = "x$_>+";
  /// - it never comes, = and a list tells so, ! a letter is lost on its way, ~ the connection
  /// of both breaks, # a list comes, ^ Escape, z they are away for an hour, w they are in another
  /// window; in both cases they don't look whether a list has come; c Ctrl+C
  static constexpr std::string_view all = "x$_>+-=!~#^zwc";

  /// False where that can't happen now.
  bool happen(char event) {
    switch (event) {
      case 'x': type(); break;
      case '$': enter(); break;
      case '_': look(); break;
      case 'c': clear(); break;
      case 'w':
        typing_.see(Sight::At::Nothing, now_);
        show();
        now_ += 1s;
        if (!is_listed_) look();
        break;
      case 'z':
        now_ += 1h;
        if (!is_listed_) look();
        break;
      case '>':
        if (!step()) return false;
        break;
      case '+':
        if (!arrive()) return false;
        break;
      case '-':
        if (!awaited_) return false;
        missed_ = std::exchange(awaited_, {});
        typing_.stay(pane(here_), {}, now_);
        break;
      case '=':
        if (!awaited_ || is_listed_) return false;
        missed_ = std::exchange(awaited_, {});
        open_list();
        typing_.give_up();
        break;
      case '!':
        if (awaited_ || stands_[here_].empty()) return false;
        stands_[here_].pop_back();
        has_new_loss_[here_] = true;
        has_paused_ = false;
        typing_.lose_in(pane(here_), {});
        break;
      case '~':
        if (is_broken_) return false;
        is_broken_ = true;
        if (awaited_) missed_ = std::exchange(awaited_, {});
        typing_.lose_server(SlotId::None, true, now_);
        break;
      case '#':
        if (is_listed_) return false;
        open_list();
        typing_.interrupt(Typing::By::List);
        break;
      case '^':
        if (!is_listed_ || target_ != list) return false;
        press({.key = "escape"});
        if (!typing_.is_interrupted()) close_list();
        is_in_line_ = false;
        break;
    }
    show();
    return true;
  }

  const std::string& fault() const { return fault_; }

  /// Once all that is awaited has come.
  bool has_run_all() {
    while (arrive()) {
    }
    for (const Enter& enter : enters_)
      if (!enter.believed.empty() && !enter.has_run) return false;
    return true;
  }

 private:
  static constexpr int list = 2;
  static constexpr std::string_view names = "ab#";
  static PaneKey pane(int terminal) { return {"local", "u", std::string(1, names[terminal])}; }

  // ---- What somebody does ----

  void press(vantor::Keystroke key) {
    now_ += 100ms;
    typing_.press({.keystroke = std::move(key), .pressed_at = now_});
  }
  bool is_for_list() const { return is_listed_ && !typing_.is_interrupted(); }

  void type() {
    if (has_paused_ && !is_in_line_ && target_ != list) has_new_loss_[target_] = false;
    const std::string letter(1, static_cast<char>('a' + letters_++));
    believed_[target_] += letter;
    is_in_line_ = true;
    press({.key = letter});
    if (is_for_list()) {
      stands_[list] += letter;
    } else if (auto typed = typing_.take(TypedInput{letter}, now_)) {
      carry_out(*typed);
    }
  }

  void enter() {
    const bool is_first_after_loss = target_ != list && !is_in_line_ && has_new_loss_[target_];
    enters_.push_back({target_, std::exchange(believed_[target_], {}), is_first_after_loss});
    is_in_line_ = false;
    press({.key = "enter"});
    if (has_paused_ && target_ != list) has_new_loss_[target_] = false;
    const std::string number = std::to_string(enters_.size() - 1);
    if (is_for_list()) {
      run(list, enters_.back());
      close_list();
    } else if (auto typed = typing_.take(
                   PressedKey{.keystroke = {.key = "enter", .key_char = number}}, now_)) {
      carry_out(*typed);
    }
  }

  /// In a list Ctrl+C does nothing.
  void clear() {
    if (target_ != list) {
      believed_[target_].clear();
      is_in_line_ = false;
    }
    const vantor::Keystroke key{.modifiers = {.control = true}, .key = "c"};
    press(key);
    if (is_for_list()) return;
    if (auto typed = typing_.take(PressedKey{.keystroke = key}, now_)) carry_out(*typed);
  }

  /// In the middle of a line it's the keyboard that they look at.
  void look() {
    now_ += 1s;
    has_paused_ = true;
    if (is_in_line_ || (!is_listed_ && typing_.late_terminal(now_))) return;
    if (missed_) believed_[*missed_] = stands_[*missed_];
    missed_.reset();
    target_ = is_listed_ ? list : here_;
    // What waits for a connection that broke isn't seen yet.
    if (is_listed_ || !is_broken_) believed_[target_] = stands_[target_];
  }

  bool step() {
    if (target_ == list) return false;
    target_ = 1 - target_;
    is_in_line_ = false;
    press({.modifiers = {.control = true}, .key = "tab"});
    if (is_for_list()) return false;
    if (typing_.drops_step(is_listed_)) return true;
    if (auto step = typing_.take_step(PaneStep{}, now_)) carry_out(*step);
    return true;
  }

  // ---- What the window does ----

  void show() { typing_.see(is_listed_ ? Sight::At::Front : Sight::At::Terminal, now_); }
  void open_list() {
    is_listed_ = true;
    stands_[list].clear();
  }
  void close_list() {
    is_listed_ = false;
    if (!typing_.awaits_return() || typing_.has_steps()) typing_.call_off();
    typing_.turn();
    awaited_.reset();
    is_broken_ ? typing_.begin_return(SlotId::None, now_) : typing_.arrive(pane(here_), true, now_);
    target_ = here_;
    if (!is_broken_) believed_[target_] = stands_[target_];
  }

  bool arrive() {
    if (!awaited_ && !is_broken_) return false;
    here_ = std::exchange(awaited_, {}).value_or(here_);
    is_broken_ = false;
    typing_.arrive(pane(here_), !is_listed_, now_);
    while (auto item = typing_.take_next()) carry_out(*item);
    return true;
  }

  void carry_out(const InputItem& item) {
    const auto* walk = std::get_if<PaneWalk>(&item);
    if (auto* typed = std::get_if<TypedInput>(&item)) {
      stands_[here_] += typed->text;
    } else if (auto* key = std::get_if<PressedKey>(&item)) {
      if (key->keystroke.key == "c")
        stands_[here_].clear();
      else
        run(here_, enters_[std::stoul(*key->keystroke.key_char)]);
    } else {
      awaited_ = walk && walk->steps % 2 == 0 ? here_ : 1 - here_;
      typing_.begin(SlotId::None, "", now_);
    }
  }

  struct Enter {
    int target = 0;
    std::string believed;
    /// The first one since something was lost there, and nothing was typed before it.
    bool is_first_after_loss = false;
    bool has_run = false;
  };
  void run(int place, Enter& enter) {
    enter.has_run = true;
    const std::string line = std::exchange(stands_[place], {});
    if (line.empty() && place != list) return;
    if (enter.target != place) {
      fault_ = fmt::format("an Enter for {} is {}'s", names[enter.target], names[place]);
    } else if (line != enter.believed || enter.is_first_after_loss) {
      fault_ = fmt::format("{} runs «{}» for «{}»", names[place], line, enter.believed);
    }
  }

  vantor::Instant now_{1h};
  Typing typing_;
  int here_ = 0;
  std::optional<int> awaited_;
  bool is_broken_ = false;
  bool is_listed_ = false;
  /// At each prompt, and in the list's filter.
  std::array<std::string, 3> stands_;
  std::string fault_;

  // What somebody believes.
  int target_ = 0;
  std::array<std::string, 3> believed_;
  bool is_in_line_ = false;
  /// Something was lost there, and the Enter that is dropped for it is still to come.
  std::array<bool, 2> has_new_loss_{};
  bool has_paused_ = false;
  /// They were on their way there.
  std::optional<int> missed_;
  int letters_ = 0;
  std::vector<Enter> enters_;
};

void try_all(const World& world, const std::string& story, std::string_view events, size_t length) {
  if (story.size() == length) {
    if (events == World::usual) EXPECT_TRUE(World(world).has_run_all()) << story;
    return;
  }
  for (char event : events) {
    World next = world;
    if (!next.happen(event)) continue;
    EXPECT_EQ(next.fault(), "") << story << event;
    if (next.fault().empty()) try_all(next, story + event, events, length);
  }
}

TEST(Typing, HoldsWhateverHappens) {
  try_all({}, "", World::all, 6);
  try_all({}, "", World::usual, 7);
}

}  // namespace
}  // namespace corvel
