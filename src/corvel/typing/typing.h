// Whom the keys are for, and what becomes of them. A command that nobody typed must never run, nor
// one on the wrong machine:
//
//   What is typed belongs to one terminal: the one in front, or the one that the user's last choice
//   leads to. It waits for that one, and goes nowhere else.
//
//   Where something is lost, comes in front by itself, or never comes, all that the user presses is
//   lost, too, and they are told, until they can have read it (sight.h). Whoever was away, if only
//   in another window, hasn't before their first key.
//
//   The line that they were in lacks something from then on, wherever its rest goes. Its Enter does
//   nothing, nor does a step out of it where they typed on, and what is in front has to be read once
//   more. The next one counts.
//
//   A terminal keeps its loss until the user types on there, and can have read of it.
//
//   Whoever turns to something with a key or a click of their own begins anew.
//
// The window tells it of keys, choices and terminals, and carries out what it gives back:
//
//   typing.see(Sight::At::Terminal, now)          the frame shows it
//   typing.press(key)                             a key was pressed
//   if (auto item = typing.take(..., now)) ...    it is typed now; else it waits, or is lost
//   number = typing.begin(server, "vim", now)     the user has chosen another terminal
//   typing.arrive(pane, true, now)                it is here: take_next() gives what waited
//   typing.lose("Связь потеряна")                 something typed may never arrive
//
// Where a rule stands (typing.cc):
//
//   what the user can have read                        sight.h
//   what a key does to the line that they are in       press(), end_line()
//   whether it is typed now, waits, or is lost         take(), passes_loss()
//   whether a step leads where the user believes       drops_step()
//   what has the keys after something came in front    interrupt(), is_interrupted()
//   what becomes of all that waits                     arrive(), call_off(), lose_server()
//   where it is told that something was lost           lose(), notice()
//
// A new one is tried against all that can happen, in every order: every_order_test.cc.
//
// Plain data that takes its time as an argument. Main thread only.
#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/backend/active_pane_key.h"
#include "corvel/backend/slot_id.h"
#include "corvel/typing/input_item.h"
#include "corvel/typing/sight.h"
#include "vantor/values/input_event.h"

namespace corvel {

class Typing {
 public:
  // ---- Keys ----

  /// What is before the user's eyes, in each frame, and when the window is activated or left.
  void see(Sight::At what, vantor::Instant now) {
    const bool has_left = what == Sight::At::Nothing;
    // A list that they have read before they leave is nothing new when they are back.
    const bool was_here = was_there_ && now - *was_there_ < absence;
    if (has_left && was_here && sight_.can_have_read(now) && came_ == By::List &&
        line_ == Line::Ended)
      came_.reset();
    sight_.see(what, now);
    is_key_stray_ |= has_left;  // nobody will hear of its release
    was_there_ = has_left ? now - absence : was_there_.value_or(now);
  }
  /// Comes before all else with every key, whomever it is for. One without a name is an input
  /// method's.
  void press(const vantor::KeyPress& key);
  /// The key that is down was pressed for something else: it doesn't repeat here, nor does its
  /// release count.
  bool is_key_stray() const { return is_key_stray_; }
  /// Did the last key follow another one, or what has come in view, without a pause?
  bool is_in_row() const { return !sight_.follows_pause(); }

  /// The user turns to something else, with a key or a click of their own.
  void turn();
  /// Something comes in front by itself.
  enum class By : uint8_t {
    Message,  // takes no letters
    List,
    StrangeList,  // in place of a connection: whoever comes back may not look, and begins a line
  };
  void interrupt(By what);
  /// Was the last key pressed before they can have read what came in front?
  bool is_interrupted() const { return came_ && !sight_.has_read(); }
  /// The list in front has changed, or the terminals that steps go over. What a key means there in a
  /// row may be something else.
  void change_list(vantor::Instant now) {
    has_list_changed_ = true;
    sight_.change(now);
  }
  bool has_list_changed() const { return has_list_changed_; }

  // ---- What is typed into the terminal ----

  /// Gives it back where it is to be carried out now. Else it waits, or is lost.
  std::optional<InputItem> take(InputItem item, vantor::Instant now);
  /// The same for a step elsewhere, with which the user begins anew.
  std::optional<InputItem> take_step(InputItem step, vantor::Instant now);
  /// Whoever takes a step now may not know from where it leads: it is lost then. Returns whether it
  /// was.
  bool drops_step();
  /// A step can't lead where the user believes. Nor can what they do next, until they have read so.
  void lose_step();
  /// Whether a key would be typed at once.
  bool types_at_once() const { return !must_queue() && !is_blind(); }
  /// A text was typed for which no key was pressed, or only one that an input method took, or one
  /// that pastes.
  void note_text() {
    if (line_ != Line::Torn) line_ = Line::Whole;
  }
  /// Does all that is typed now wait?
  bool must_queue() const { return is_pending() || picture_; }
  /// Comes before all that waits: it was typed earlier, and the connection broke.
  void put_first(std::vector<InputItem> items, vantor::Instant now);
  /// What has waited longest; none while it must go on waiting. Steps that follow each other are
  /// one walk.
  std::optional<InputItem> take_next();

  // ---- The terminal that is on its way: one at most ----

  /// The user has chosen a terminal. Gives the number that the command carries, and its answer.
  /// What they typed after that choice stays. Without a `name` they are back in the terminal
  /// before.
  uint64_t begin(SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// A new terminal, which comes without a number.
  void begin_new_terminal(SlotId server, vantor::Instant now);
  /// One that the palette has asked for, and knows when it comes.
  void begin_listed(SlotId server, vantor::Instant now);
  /// The one that was shown may come back on another connection, if no other is on its way.
  void begin_return(SlotId server, vantor::Instant now);
  /// The connection to this server is gone, and what was chosen there doesn't come. The terminal
  /// that was shown `may_return`. Returns whether something typed is lost with it.
  bool lose_server(SlotId server, bool may_return, vantor::Instant now);

  bool is_pending() const { return awaited_ != Awaited::Nothing; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_listed() const { return awaited_ == Awaited::Listed; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  /// The user has left the terminal that is shown for it.
  bool awaits_another() const { return is_pending() && !awaits_return(); }
  bool awaits_another_from(SlotId server) const { return awaits_another() && server_ == server; }
  /// The server that was asked for a terminal last, whatever became of that.
  SlotId server() const { return server_; }
  /// The user has stepped on meanwhile, and that waits, too.
  bool has_steps() const;
  /// Is the terminal that comes with this number the one that is awaited?
  bool matches(std::optional<uint64_t> answer) const;
  /// The name of a terminal that the user has chosen and that takes its time; none where none does.
  std::optional<std::string_view> late_terminal(vantor::Instant now) const;
  static constexpr std::chrono::milliseconds usual_time{300};

  /// The terminal is here, or the user is back in it. Something else may lie in front of it.
  void arrive(const PaneKey& pane, bool is_in_front, vantor::Instant now);
  /// The user has chosen another. What waited for it goes. Returns whether there was any.
  bool call_off();
  /// The same where it never comes: what the user goes on typing was for it.
  bool give_up();
  /// It never comes, and they are still where they were.
  void stay(const PaneKey& here, std::string why, vantor::Instant now);

  // ---- A picture on its way into the terminal: what follows waits for its path ----

  /// Null where there is none.
  const std::shared_ptr<PicturePaste>& picture() const { return picture_; }
  void begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now);
  void end_picture() { picture_.reset(); }
  bool is_picture_late(vantor::Instant now) const {
    return picture_ && now - pasted_at_ >= usual_time;
  }
  /// Has the user typed on meanwhile?
  bool has_queue() const { return !queue_.empty(); }

  // ---- What is lost ----

  /// Something that was typed may never arrive, and nothing that waits makes sense any more.
  void lose(std::string why, bool cuts_paste = false);
  /// The same for any terminal. The user hears of it once they are there.
  void lose_in(const PaneKey& pane, bool cuts_paste = false);
  bool has_lost() const { return loss() != nullptr; }
  /// Tells the user; none where nothing was lost. What is wrong `now` says more than what was the
  /// reason.
  std::optional<std::string> notice(std::string_view now = {}) const;
  /// They have pressed Enter in spite of it.
  bool notice_stands_out() const { return has_lost() && line_ == Line::Ended; }

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Listed, Return };
  struct Loss {
    std::string why;
    bool cuts_paste = false;
  };
  /// What the user is typing, up to its Enter.
  enum class Line : uint8_t {
    Ended,
    Whole,
    Torn,   // not all of it is where its rest goes
    Stale,  // ended, and a part of it may stand there
  };

  void end_line(vantor::Instant when);
  void await(Awaited what, SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// What was lost where the keys go now; null for nothing.
  const Loss* loss() const;
  /// Something has happened that the user can't have read.
  bool is_blind() const { return (came_ || has_lost()) && !sight_.has_read(); }
  bool passes_loss(const InputItem& item);
  void drop_input();
  bool is_too_old(vantor::Instant now) const;

  Sight sight_;
  /// When the user pressed a key, or came to this window. Whoever was in another one since then
  /// has seen no more of this than after a long absence.
  std::optional<vantor::Instant> was_there_;
  static constexpr std::chrono::minutes absence{1};
  /// What came in front by itself, and the user hasn't gone on there yet.
  std::optional<By> came_;
  Line line_ = Line::Ended;
  bool is_key_stray_ = false;
  bool has_list_changed_ = false;

  /// The terminal that the keys are for; none while it is one that nobody has seen yet.
  std::optional<PaneKey> terminal_;
  Awaited awaited_ = Awaited::Nothing;
  SlotId server_ = SlotId::None;
  uint64_t last_number_ = 0;
  std::optional<std::string> name_;
  /// When the terminal was chosen.
  vantor::Instant chosen_at_;
  /// The next choice was made long ago, and has waited since.
  bool is_old_choice_ = false;
  std::shared_ptr<PicturePaste> picture_;
  vantor::Instant pasted_at_;
  std::deque<InputItem> queue_;
  /// When the first of it was typed.
  vantor::Instant waits_since_;

  /// What each terminal lacks, until the user has gone on there; also one that nobody has seen yet.
  std::map<std::optional<PaneKey>, Loss> losses_;
};

/// Says that something typed may be lost.
std::string with_lost_input(std::string text);

}  // namespace corvel
