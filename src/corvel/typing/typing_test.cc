/*
 * Plays keys, frames and connection events against Typing with a clock that moves only when a test
 * moves it, and checks which keys are carried out, wait or are dropped. The first test runs a
 * table of scripts through Story, which does the window's part: it calls press() before take(),
 * carries out whatever comes back, and fetches what waited once a terminal arrives. What each
 * terminal received is the result, so a dropped key shows as a gap. The later tests call Typing
 * directly, where a flag, a number or the notice matters. Every case builds its own Typing and
 * shares no state.
 */
#include "corvel/typing/typing.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>

namespace corvel {
namespace {

using namespace std::chrono_literals;

/// Somebody types, and a window does what it is told. Terminal "a" is in front, and "b" is where
/// the user goes.
class Story {
 public:
  // Losses are kept by terminal, so Typing must know that "a" is in front before the first key. It
  // agrees with the initial value of front_.
  Story() { typing_.arrive(named("a"), true, now_); }

  /// A letter is a key, 100 ms after the one before, and "\n" is Enter; a word in braces is
  /// something that happens. Gives what the terminals got, and "<2>" where two steps led on from
  /// there: "a:ls<2> b:make".
  std::string play(std::string_view script) {
    while (!script.empty()) {
      // For a letter `end` is 0, and one character is removed. For "{b}" it is 2: happen() gets
      // "b", and three characters go. Every opening brace in a script needs its closing one,
      // because the length is counted from there.
      size_t end = script[0] == '{' ? script.find('}') : 0;
      end == 0 ? press(script[0]) : happen(script.substr(1, end - 1));
      script.remove_prefix(end + 1);
    }
    // The map sorts by name, so "a" comes before "b" whichever was typed into first, and a
    // terminal that got nothing isn't listed. The space behind the last one is cut off, which an
    // empty text doesn't have.
    std::string text;
    for (const auto& [name, typed] : typed_) text += fmt::format("{}:{} ", name, typed);
    return text.empty() ? text : text.substr(0, text.size() - 1);
  }

 private:
  static PaneKey named(std::string name) { return {"local", "u", std::move(name)}; }

  // Moves the clock first, so that a key right behind "{pause}" comes 1.1 s after the frame. Where
  // take() gives nothing back, the key waits or is dropped, and nothing is noted until take_next()
  // brings it.
  void press(char letter, bool is_held = false) {
    now_ += 100ms;
    const std::string key = letter == '\n' ? "enter" : std::string(1, letter);
    typing_.press({.keystroke = {.key = key}, .is_held = is_held, .pressed_at = now_});
    // A repeat is withheld before take(), as it belongs to where the key went down. In "x{held
    // x}{step}{held x}" the first repeat is typed, and the second one isn't, because the step came
    // between.
    if (is_held && typing_.is_key_stray()) return;
    InputItem item = TypedInput{std::string(1, letter)};
    if (letter == '\n') item = PressedKey{.keystroke = {.key = key}};
    if (auto typed = typing_.take(std::move(item), now_)) type(*typed);
  }

  // Writes to whatever is in front at this moment, also for items that have waited. Every
  // PressedKey counts as Enter here, and a paste leaves no trace, so happen() writes the marks for
  // Ctrl+U and pastes itself.
  void type(const InputItem& item) {
    if (auto* typed = std::get_if<TypedInput>(&item)) typed_[front_] += typed->text;
    if (std::holds_alternative<PressedKey>(item)) typed_[front_] += '\n';
    if (auto* walk = std::get_if<PaneWalk>(&item)) go(walk->steps);
    if (std::holds_alternative<PaneStep>(item)) go(1);
  }
  // drops_step() has to be asked first: a step that it drops must not reach take_step(), which
  // would begin a new line with it.
  void step(FarCommand::JumpTo to) {
    if (typing_.drops_step(is_covered_)) return;
    if (auto item = typing_.take_step(PaneStep{to}, now_)) type(*item);
  }
  // The mark goes to the terminal that is being left, since front_ changes only on arrival.
  // However many steps there are, and in either direction, they lead to "b".
  void go(int64_t steps) {
    typed_[front_] += fmt::format("<{}>", steps);
    typing_.begin(SlotId::None, "b", now_);
  }

  // front_ is set before the loop because type() writes there. A walk among the waiting items
  // calls begin() again, and what follows it waits for the next arrival: in
  // "{step}x{step}{step}y{b}{b}" the first "{b}" brings x and <2>, the second one y.
  void arrive(const char* name) {
    front_ = name;
    typing_.arrive(named(name), true, now_);
    look();
    while (auto item = typing_.take_next()) type(*item);
  }

  // A word that no branch knows counts as an arrival, and as that of "b" unless it is "a". So a
  // new event needs its own branch before the last one.
  void happen(std::string_view what) {
    if (what == "step") {
      now_ += 100ms;
      typing_.press(
          {.keystroke = {.modifiers = {.control = true}, .key = "tab"}, .pressed_at = now_});
      step(FarCommand::JumpTo::Next);
    } else if (what == "back") {
      // No key is pressed and the clock stands still. Behind a "{step}" that still waits it
      // cancels that one out: "a:lsz" in the table has no mark for the two.
      step(FarCommand::JumpTo::Previous);
    } else if (what == "choose") {  // in a list
      // Both calls come before begin(), or what waited for the earlier choice would be typed into
      // the new one. Of "{choose}make\n{choose}ls\n{b}" only "ls\n" arrives.
      typing_.turn();
      typing_.call_off();
      typing_.begin(SlotId::None, "b", now_);
    } else if (what == "break") {
      typing_.begin_return(SlotId::None, now_);
    } else if (what == "lost") {
      typing_.lose({});
    } else if (what == "drawn") {
      look();
    } else if (what == "pause") {
      // The frame comes before the second that passes, since only time after the notice was shown
      // can prove that it was read. With "{outage}{drawn}" it is the other way round, and the x
      // behind it is dropped.
      look();
      now_ += 1s;
    } else if (what == "elsewhere") {
      // The window is left and opened again within the same instant; the pause begins only once
      // the user is back.
      typing_.see(Sight::At::Nothing, now_);
      look();
      now_ += 1s;
    } else if (what == "covered") {
      // Typing learns of this only with the next look(), and through drops_step(). It lasts until
      // "{seen again}".
      is_covered_ = true;
    } else if (what == "seen again") {
      typing_.turn();
      is_covered_ = false;
    } else if (what == "outage") {
      // Longer than the ten seconds that a key may wait, and no frame is shown meanwhile, so it
      // doesn't count as time to read a notice.
      now_ += 13s;
    } else if (what == "message") {
      typing_.interrupt(Typing::By::Message);
      is_covered_ = true;
    } else if (what == "no other") {
      typing_.stay(named("a"), "Других ожидающих панелей нет", now_);
    } else if (what == "never") {  // what was chosen doesn't come
      // front_ stays "a", so a key that was let through now would show up in the text of "a".
      typing_.give_up();
    } else if (what == "compose") {
      // Only press() is called, as nothing has been typed yet. In "{pause}{compose}{compose}y" the
      // pause before the first of the three keys must still hold for the y.
      now_ += 100ms;
      typing_.press({.keystroke = {.key = "n"}, .pressed_at = now_});
    } else if (what == "paste") {
      now_ += 100ms;
      const vantor::Keystroke key{.modifiers = {.control = true}, .key = "v"};
      typing_.press({.keystroke = key, .pressed_at = now_});
      if (typing_.take(PastedText{.enters_lines = true}, now_)) typed_[front_] += ">\n";
    } else if (what == "clear") {
      now_ += 100ms;
      const vantor::Keystroke key{.modifiers = {.control = true}, .key = "u"};
      typing_.press({.keystroke = key, .pressed_at = now_});
      if (typing_.take(PressedKey{.keystroke = key}, now_)) typed_[front_] += '^';
    } else if (what == "gone") {
      // stay() has to end the choice first. Whoever has chosen another terminal goes on waiting
      // for it when the connection breaks, so begin_return() alone would leave "b" awaited.
      typing_.stay(named("a"), {}, now_);
      typing_.begin_return(SlotId::None, now_);
    } else if (what == "held x") {
      press('x', true);
    } else {
      arrive(what == "a" ? "a" : "b");
    }
  }

  void look() { typing_.see(is_covered_ ? Sight::At::Front : Sight::At::Terminal, now_); }

  vantor::Instant now_{1h};
  bool is_covered_ = false;
  Typing typing_;
  std::string front_ = "a";
  std::map<std::string, std::string> typed_;
};

TEST(Typing, RunsAsItWasTypedOrNotAtAll) {
  struct Case {
    const char* name;
    const char* script;
    const char* typed;
  };
  // A name that begins with "..." continues the one above it. An example: in
  // "ls{lost}xx{pause}y\nls{pause}\n" the xx comes before a pause and is dropped; y counts, but
  // not the Enter of its line, which lacks xx. The next "ls" has no new pause before it, so it is
  // dropped too, and takes the last Enter with it. That leaves "a:lsy".
  constexpr Case cases[] = {
      // Each terminal gets its own.
      {"in front", "ls\n", "a:ls\n"},
      {"on its way", "x{step}make\n{b}y", "a:x<1> b:make\ny"},
      {"another was chosen", "{choose}make\n{choose}ls\n{b}", "b:ls\n"},
      {"steps follow each other", "{step}x{step}{step}y{b}{b}", "a:<1> b:x<2>y"},
      {"a connection breaks on the way to another", "{step}{break}{b}z", "a:<1> b:z"},
      {"nobody else waits", "{step}y{no other}\nls\n{pause}x\n", "a:<1>x\n"},
      {"... and nothing was typed", "ls{step}{no other}{pause}\n", "a:ls<1>\n"},
      {"... and another window was active", "{step}{no other}{elsewhere}ls\n", "a:<1>ls\n"},

      // A connection breaks.
      {"under way to another", "{step}{gone}x{pause}y{a}{pause}z", "a:<1>z"},
      {"a step, and what was lost before it", "ls{break}{lost}{step}x{a}{b}", "a:ls<1> b:x"},
      {"... though it leads nowhere", "ls{break}{lost}{step}{back}x{a}y{pause}z", "a:lsz"},
      {"all waits", "rm{break} -r\n{a}", "a:rm -r\n"},
      {"something was on its way", "rm{break} -r{lost} x\n{a}y\n", "a:rm"},
      {"too long ago", "rm{break} -r{outage} x\n{a} y\n", "a:rm"},
      {"too long ago, and nobody typed on", "rm{break} -r{outage}{a} y\n", "a:rm"},
      {"nobody sees the line during the outage", "rm{break}{lost}{pause}ls\n{a}{pause}y", "a:rmy"},
      {"... nor can they begin a new one", "rm{break}{lost}\n{pause}ls\n{a}{pause}y", "a:rmy"},
      {"an Enter was lost, and its line still stands there", "ls\n{lost}{pause}\n{pause}x",
       "a:ls\nx"},

      // Until the user can know.
      {"the notice was not seen yet", "ls{lost}{outage}x\n", "a:ls"},
      {"an earlier pause", "ls{lost}{outage}{drawn}x\n", "a:ls"},
      {"no pause", "ls{lost}{drawn}xxxxxxxxxx\n", "a:ls"},
      {"a pause", "ls{lost}x\n{pause}y\n", "a:lsy\n"},
      {"... in the middle of a line", "ls{lost}xx{pause}y\nls{pause}\n", "a:lsy"},
      {"... and all counts behind its Enter", "ls{lost}xx{pause}y\n{pause}\n", "a:lsy\n"},
      {"... which is cleared then", "ls{lost}xx{pause}{clear}y\n", "a:ls^y\n"},
      {"... or at once", "ls{lost}{clear}{clear}x{pause}{clear}y\n", "a:ls^^^y\n"},
      {"... but whoever hasn't read of it types on in vain", "ls{lost}{clear}y\n{pause}\n",
       "a:ls^"},
      {"Enter counts when it's pressed once more", "ls{lost}{pause}\n\n{pause}\ny\n", "a:ls\ny\n"},
      {"... and nothing was typed meanwhile", "ls{lost}{pause}\nx{pause}\n{pause}\n", "a:ls\n"},
      {"a pasted line break is an Enter", "ls{lost}{pause}{paste}{pause}{paste}", "a:ls>\n"},
      {"an input method needs several keys", "ls{lost}{pause}{compose}{compose}y", "a:lsy"},
      {"a held key proves no pause", "lsx{lost}{pause}{held x}y\n", "a:lsx"},
      {"something covers the notice", "ls{lost}{drawn}{covered}{pause}{seen again}{drawn}x",
       "a:ls"},
      {"steps count again with letters", "{step}{step}{no other}x\n{pause}y{step}z{b}",
       "a:<1>y<1> b:z"},
      {"... and a step from where they never came is for nobody", "{step}{no other}{step}x\n",
       "a:<1>"},
      {"... also where they have waited too long, and the first terminal comes",
       "x{step}{step}{outage}y{b}{step}z", "a:x<1>"},
      {"steps are among it", "{step}{step}{step}{no other}{step}{pause}{step}", "a:<1><1>"},
      {"... and one out of a line that went on without a look",
       "{step}{step}{step}{no other}{step}x{pause}{step}{pause}{step}", "a:<1><1>"},
      {"... and a line whose Enter comes after a pause",
       "x{break}{step}y{lost}{pause}\n{step}{a}{pause}z", "a:xz"},

      // A loss stays with its terminal.
      {"a choice begins anew", "ls{lost}{step}make\n{b}", "a:ls<1> b:make\n"},
      {"... and nothing was typed there", "ls{lost}{step}{b}{step}{a}{pause}\n{pause}\n",
       "a:ls<1>\n b:<1>"},
      {"... nor after a list was closed", "ls{lost}{covered}{seen again}{pause}\n{pause}\n",
       "a:ls\n"},
      {"back again", "ls{lost}{step}{b}x{step}y\n{a}z\n{pause}w", "a:ls<1>w b:x<1>"},
      {"for one that never came", "{choose}x{never}yy{seen again}{a}z", "a:z"},
      {"... and not for the next one", "{choose}x{never}yy{pause}{step}{pause}{step}z{b}",
       "a:<1> b:z"},
      {"what waited was left", "rm{break} -r{choose}x{b}{choose}y{a}", "a:rm b:x"},

      // Something comes in front.
      {"the rest of a line", "ls{message}x\n{seen again}{pause}y", "a:lsy"},
      {"its Enter comes after a pause", "{step}x{no other}y{pause}\n{pause}z", "a:<1>z"},
      {"a step is no part of a line", "ls\n{message}{step}{seen again}{pause}x\n", "a:ls\nx\n"},
      {"... though what follows it is lost", "ls\n{message}{step}x{seen again}\n", "a:ls\n"},
      {"a held key repeats where it was pressed", "x{held x}{step}{held x}{b}{held x}", "a:xx<1>"},
      {"also on its way", "{step}x{held x}{b}{held x}", "a:<1> b:xxx"},
  };
  for (const Case& c : cases) EXPECT_EQ(Story().play(c.script), c.typed) << c.name;
}

// Both runs are away for ten seconds and pause for one after they return. They differ only in
// whether the list was in front for a second before that.
TEST(Typing, AListThatWasReadBeforeALookElsewhereIsNothingNew) {
  for (bool was_read : {true, false}) {
    vantor::Instant now{1h};
    Typing typing;
    typing.press({.keystroke = {.key = "enter"}, .pressed_at = now});  // behind "exit"
    typing.interrupt(Typing::By::List);
    typing.see(Sight::At::Front, now);
    if (was_read) now += 1s;
    typing.see(Sight::At::Nothing, now);
    typing.see(Sight::At::Front, now += 10s);
    typing.press({.keystroke = {.key = "enter"}, .pressed_at = now += 1s});
    EXPECT_EQ(typing.is_interrupted(), !was_read);
  }
}

// Here one second in front before leaving isn't enough, unlike with a plain List: the first Enter
// after the return is still dropped. Escape chooses nothing, and counts at once.
TEST(Typing, OnlyAListThatWasReadIsNothingNewBehindALookElsewhere) {
  for (const char* key : {"enter", "escape"}) {
    for (Typing::By what : {Typing::By::Message, Typing::By::UnexpectedList}) {
      vantor::Instant now{1h};
      Typing typing;
      typing.interrupt(what);
      typing.see(Sight::At::Front, now);
      typing.see(Sight::At::Nothing, now += 1s);
      typing.see(Sight::At::Front, now += 10s);
      typing.press({.keystroke = {.key = key}, .pressed_at = now += 1s});
      EXPECT_EQ(typing.is_interrupted(), std::string_view(key) == "enter") << "Escape does no harm";
    }
  }
}

// The key went down while the shell was still there, and comes up when the list is in front.
// take() must hold the release back without recording a loss, or a notice would tell of input that
// nobody misses.
TEST(Typing, TheReleaseOfAnEnterThatEndedAShellIsNoLoss) {
  const vantor::Instant now{1h};
  const PressedKey release{.keystroke = {.key = "enter"}, .event = KeyEvent::Release};
  Typing typing;
  typing.press({.keystroke = {.key = "enter"}, .pressed_at = now});
  typing.interrupt(Typing::By::List);
  EXPECT_FALSE(typing.take(release, now));
  EXPECT_FALSE(typing.has_lost());
}

// The two keys differ only in their first part, the way to the terminal, and have to find the same
// loss.
TEST(Typing, WhatATerminalLacksIsKnownWhicheverWayLeadsThere) {
  Typing typing;
  typing.arrive({"ssh", "u", "a"}, true, {});
  typing.lose_in({"ssh", "u", "a"}, {});
  typing.turn();
  typing.begin({}, {}, {});
  typing.arrive({"gateway", "u", "a"}, true, {});
  EXPECT_TRUE(typing.has_lost());
}

TEST(Typing, WhoeverStaysReadsOfWhatWasTypedForATerminalThatNeverCame) {
  const PaneKey here{"local", "u", "a"};
  for (bool is_told_before : {true, false}) {
    for (bool breaks : {true, false}) {
      vantor::Instant now{1h};
      Typing typing;
      typing.arrive(here, true, now);
      typing.begin(SlotId::None, "b", now);
      typing.take(TypedInput{"x"}, now);
      // x has waited for 13 s by now, more than the ten allowed, so the loss is recorded before
      // the choice ends. In the other runs x still waits at that point.
      if (is_told_before) typing.take(TypedInput{"y"}, now += 13s);
      // Asking also resets the flag, so the next check can only succeed if ending the choice
      // reports the loss anew.
      EXPECT_EQ(typing.take_untold_loss(), is_told_before);
      breaks ? typing.lose_server(SlotId::None, true, now) : typing.stay(here, {}, now);
      EXPECT_TRUE(typing.take_untold_loss());
      // The loss was recorded while no terminal was there. It must have moved to `here`, or it
      // would be gone after this arrival.
      typing.arrive(here, true, now);
      EXPECT_TRUE(typing.has_lost()) << is_told_before << breaks;
    }
  }
}

TEST(Typing, WhatWasLostOnTheWayIsToldOnceMoreWhereItsNoticeGoes) {
  vantor::Instant now{1h};
  Typing typing;
  typing.begin(SlotId::None, "b", now);
  typing.take(TypedInput{"x"}, now);
  typing.take(TypedInput{"y"}, now += 13s);
  EXPECT_TRUE(typing.take_untold_loss());
  // The notice belonged to the terminal that is no longer awaited, and nobody will see it there.
  // So the loss is reported again, though it was told before.
  typing.call_off();
  EXPECT_TRUE(typing.take_untold_loss());
  EXPECT_FALSE(typing.take_untold_loss());
}

TEST(Typing, OnlyItsOwnAnswerEndsAChoice) {
  const vantor::Instant now{1h};
  Typing typing;
  EXPECT_FALSE(typing.matches({}));
  const uint64_t old = typing.begin({}, {}, now);
  // A second choice replaces the first, whose answer may still come and must not end this one.
  const uint64_t number = typing.begin({}, {}, now);
  EXPECT_FALSE(typing.matches(old));
  EXPECT_FALSE(typing.matches({}));
  EXPECT_TRUE(typing.matches(number));
  typing.call_off();
  EXPECT_FALSE(typing.matches(number));
  // Now it is the other way round: a new terminal comes without a number, so an answer that
  // carries one belongs to something else.
  typing.begin_new_terminal({}, now);
  EXPECT_TRUE(typing.matches({}));
  EXPECT_FALSE(typing.matches(number));
}

TEST(Typing, TheNoticeSaysWhatToDo) {
  Typing typing;
  typing.arrive({}, true, {});
  EXPECT_EQ(typing.notice(), std::nullopt);
  typing.lose({"Снимок не вставлен"});
  EXPECT_EQ(typing.notice(), "Снимок не вставлен. Последний ввод мог не дойти.");
  // This loss gives no reason, but adds the advice about Ctrl+C. The trouble passed to notice()
  // stands where the reason would.
  typing.lose({.cuts_paste = true});
  EXPECT_EQ(typing.notice("Связь потеряна."),
            "Связь потеряна. Последний ввод мог не дойти. Если оболочка молчит, нажмите Ctrl+C.");
}

// Follows single keys instead of terminals. With "ls" before a List, "_\n\n_\n" gives "_nn_y": the
// first Enter would end the line that began with "ls", the second has no pause before it, and the
// third one has.
TEST(Typing, AnEnterIsForWhoeverGotTheLettersOfItsLine) {
  using By = Typing::By;
  struct Case {
    const char* name;
    std::string_view before;
    By what;
    /// "_" is a pause, ">" is Down, and "~" a key that an input method takes.
    std::string_view typed;
    /// "y" for each key that is for what came.
    std::string_view counts;
  };
  constexpr Case cases[] = {
      {"after exit a pause is enough", "exit\n", By::List, "_\n", "_y"},
      {"and without one nothing counts", "exit\n", By::List, "make\n", "nnnnn"},
      {"whoever looks at the keyboard ends their line", "ls", By::List, "_\n\n_\n", "_nn_y"},
      {"... also one that nobody got", "exit\n", By::List, "make_\nls\n", "nnnn_nnnn"},
      {"... also where the pause is in the middle", "exit\n", By::List, "cd_lib\nls\n",
       "nn_yyynnnn"},
      {"... and whoever looks for something needs another Enter", "ls", By::List, "_vi\n_\n",
       "_yyn_y"},
      {"... also where an input method has the line", "exit\n", By::List, "~_a\n_\n", "n_yn_y"},
      {"Ctrl+D ends a shell without Enter", "^", By::List, "_\n", "_y"},
      {"whoever comes back may not look", "", By::UnexpectedList, "_w\nmake\n", "_ynnnnnn"},
      {"... also at their line's end", "", By::UnexpectedList, "_w_\nls\n", "_y_nnnn"},
      {"... and reads then", "", By::UnexpectedList, "_w\n_vi\n", "_yn_yyy"},
      {"... or has looked for a row", "", By::UnexpectedList, "_>>\n", "_yyy"},
      {"a message takes no letter", "", By::Message, "_cd_\nmake\n", "_nn_nnnnnn"},
      {"... but Enter", "", By::Message, "_\n", "_y"},
      {"... also behind a key that it doesn't know", "", By::Message, "_>make\n", "_ynnnnn"},
  };
  for (const Case& c : cases) {
    vantor::Instant now{1h};
    Typing typing;
    // Gives one character for each one typed, and a pause gives itself, so that `counts` lines up
    // with `typed` position by position.
    auto press = [&](char letter) {
      now += letter == '_' ? 1s : 100ms;
      if (letter == '_') return '_';
      if (letter == '~') {
        typing.press({.pressed_at = now});
        return typing.is_interrupted() ? 'n' : 'y';
      }
      vantor::Keystroke key{.key = std::string(1, letter)};
      if (letter == '\n') key.key = "enter";
      if (letter == '>') key.key = "down";
      if (letter == '^') key = {.modifiers = {.control = true}, .key = "d"};
      typing.press({.keystroke = key, .pressed_at = now});
      // A key that counts is for the list or message, and isn't handed to take(), which is for the
      // terminal.
      if (!typing.is_interrupted()) return 'y';
      // take() drops the key and thereby learns that the line lacks something. The frame after it
      // shows the list again, as a window would before the next key.
      typing.take(PressedKey{.keystroke = key}, now);
      typing.see(Sight::At::Front, now);
      return 'n';
    };
    // These keys go before interrupt(), so they all count. What matters is the line that they
    // leave behind: "exit\n" has ended it, "ls" hasn't.
    for (char letter : c.before) press(letter);
    typing.interrupt(c.what);
    // The first frame has the time of the last key, so a "_" at the start of `typed` is a full
    // second in which the user can read.
    typing.see(Sight::At::Front, now);
    std::string counts;
    for (char letter : c.typed) counts += press(letter);
    EXPECT_EQ(counts, c.counts) << c.name;
  }
}

}  // namespace
}  // namespace corvel
