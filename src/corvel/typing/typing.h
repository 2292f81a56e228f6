// Whom the keys are for, and what becomes of them. A command that nobody typed must never run, nor
// one on the wrong machine:
//
//   What is typed belongs to one terminal: the one in front, or the one that the user's last choice
//   leads to. It waits for that one, and goes nowhere else.
//
//   There are no holes. Once something is lost, all that follows goes too, until the user can have
//   read of it (sight.h) with that terminal in front. A line in the shell that may lack something
//   only runs when Enter is pressed once more.
//
//   What comes in front of somebody by itself gets no key before they can have read it, either.
//
//   A line stays whole. Its Enter is for whoever got its letters. Where nobody did, or somebody
//   else than what is in front by then, it does nothing, and what is in front has to be read anew.
//
// The window tells it of keys, choices and terminals, and carries out what it gives back:
//
//   typing.see(Sight::At::Terminal, now)          the frame shows it
//   typing.press(key)                             a key was pressed
//   if (auto item = typing.take(..., now)) ...    it is typed now; else it waits, or goes
//   number = typing.begin(server, "vim", now)     the user has chosen another terminal
//   typing.arrive(pane, now)                      it is here: take_next() gives what waited
//   typing.lose("Связь потеряна")                 something typed may never arrive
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
  void see(Sight::At what, vantor::Instant now) { sight_.see(what, now); }
  /// First of all with every key, whomever it is for.
  void press(const vantor::KeyPress& key);
  /// The last key is held, and was pressed for something else: it repeats nowhere.
  bool is_stray_repeat() const { return is_repeat_ && pressed_in_ != place_; }
  /// A key was let go. Returns whether it was pressed for something else.
  bool release(std::string_view key) const { return key == key_ && pressed_in_ != place_; }
  /// The window has lost the keyboard, and won't hear of the release.
  void forget_held_key() { ++place_; }
  /// Did the last key follow another, or what is in view, without a pause?
  bool is_in_row() const { return !sight_.follows_pause(); }

  /// Steps were lost, or the list in front has changed by itself. Steps and choices that follow
  /// without a pause would begin at the wrong place, and go, too.
  void break_row(vantor::Instant now) {
    is_row_broken_ = true;
    sight_.change(now);
  }
  bool is_row_broken() const { return is_row_broken_; }

  /// The user turns to something else, with a key or a click of their own.
  void turn();
  /// Something comes in front by itself, while the keys were the terminal's, or another list's.
  /// They still are until the user can have read it.
  enum class By : uint8_t {
    Message,  // takes no letters, and so no line's Enter
    /// After the end of a shell, or a choice that failed: who reads it goes on from there.
    List,
    /// In place of a connection. Whoever comes back may not look, and its first Enter does nothing,
    /// unless Down comes right before: nobody begins a line so.
    StrangeList,
  };
  void interrupt(By what, bool is_at_terminal);
  /// Is the last key one of those?
  bool is_interrupted() const { return interruption_ && !sight_.has_read(); }
  /// What the user types for is in front again.
  void end_interruption() { interruption_.reset(); }
  /// An input method has taken a key. The text comes later.
  void compose(vantor::Instant now) {
    press({.pressed_at = now});
    if (is_interrupted()) tear_line();
  }
  /// A text was typed for which no key was pressed, or only one that an input method took.
  void add_to_line() {
    if (line_ == Line::Ended) line_ = Line::Whole;
  }

  // ---- What is typed into the terminal ----

  /// Gives it back where it is to be carried out now. Else it waits, or goes.
  std::optional<InputItem> take(InputItem item, vantor::Instant now);
  /// Steps before it were lost, and it would lead elsewhere. A search finds from everywhere.
  bool begins_wrong(const InputItem& step) const;
  /// The same for a step elsewhere, with which the user begins anew.
  std::optional<InputItem> take_step(InputItem step, vantor::Instant now);
  /// Whether a key would be typed at once.
  bool types_at_once() const {
    return !must_queue() && !is_interrupted() && (!loss_ || can_know_of_loss());
  }
  /// Does all that is typed now wait?
  bool must_queue() const { return is_pending() || picture_; }
  /// Comes before all that waits: it was typed earlier, and the connection broke.
  void put_first(std::vector<InputItem> items, vantor::Instant now);
  /// None while it must wait. Steps that follow each other are one walk.
  std::optional<InputItem> take_next();

  // ---- The terminal that is on its way: one at most ----

  /// The number that the command carries, and its answer. What the user did after that choice
  /// stays. Without a name it's the terminal that they are in again.
  uint64_t begin(SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// A new terminal, which comes without a number.
  void begin_new_terminal(SlotId server, vantor::Instant now);
  /// What the palette has asked for, and knows again.
  void begin_listed(SlotId server, vantor::Instant now);
  /// The one that was shown may come back on another connection, if no other is on its way.
  void begin_return(SlotId server, vantor::Instant now);

  bool is_pending() const { return awaited_ != Awaited::Nothing; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_listed() const { return awaited_ == Awaited::Listed; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  /// The user has left the terminal that is shown for it.
  bool awaits_another() const { return is_pending() && !awaits_return(); }
  bool awaits_another_from(SlotId server) const { return awaits_another() && server_ == server; }
  /// Was asked for a terminal last, whatever became of it.
  SlotId server() const { return server_; }
  bool matches(std::optional<uint64_t> answer) const;
  /// None where it has a moment left, or is none that the user has chosen.
  std::optional<std::string_view> late_terminal(vantor::Instant now) const;
  static constexpr std::chrono::milliseconds usual_time{300};

  /// The user stays where they are, though they had stepped on. Returns whether they have typed
  /// anything since then.
  bool drop_steps();

  /// It is here, or the user is back in it.
  void arrive(const PaneKey& pane, vantor::Instant now);
  /// The user has chosen another. What waited for it goes. Returns whether there was any.
  bool call_off();
  /// The same where it doesn't come by itself: what the user goes on typing was for it.
  bool give_up(vantor::Instant now);
  /// And the user is still where they were.
  void stay(const PaneKey& here, std::string why, vantor::Instant now);

  // ---- A picture on its way into the terminal: what follows waits for its path ----

  /// Null where there is none.
  const std::shared_ptr<PicturePaste>& picture() const { return picture_; }
  void begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now);
  void end_picture() { picture_.reset(); }
  bool is_picture_late(vantor::Instant now) const {
    return picture_ && now - chosen_at_ >= usual_time;
  }
  /// Has the user typed on meanwhile?
  bool has_queue() const { return !queue_.empty(); }

  // ---- What is lost ----

  /// Something that was typed may never arrive, and nothing that waits makes sense any more.
  void lose(std::string why, bool cuts_paste = false);
  /// The same for any terminal. The user hears of it when they are there.
  void lose_in(const PaneKey& pane, bool cuts_paste = false);
  bool has_lost() const { return loss_.has_value(); }
  /// For the user; none where they have nothing to hear of. What is wrong `now` says more than what
  /// was the reason.
  std::optional<std::string> notice(std::string_view now = {}) const;
  /// They have pressed Enter in spite of it.
  bool notice_stands_out() const { return loss_ && loss_->stands_out; }
  /// A text was typed by somebody who can have read of it.
  void end_loss() {
    if (line_ != Line::Torn) loss_.reset();
  }

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Listed, Return };
  struct Loss {
    std::string why;
    bool cuts_paste = false;
    bool stands_out = false;
  };
  /// What was typed last, up to its Enter.
  enum class Line : uint8_t {
    Ended,
    Whole,
    Torn,  // not all of it is where its rest goes
  };

  /// Whom keys are for that are older than what is in front. What nobody gets is lost.
  enum class Meant : uint8_t { Elsewhere, Terminal, Nobody };
  struct Interruption {
    By what = By::List;
    Meant meant = Meant::Elsewhere;
  };

  void await(Awaited what, SlotId server, std::optional<std::string> name, vantor::Instant now);
  void go_to(std::optional<PaneKey> terminal);
  void leave_loss();
  void find_loss();
  void forget_loss_of_nobody();
  bool can_know_of_loss() const { return !is_pending() && sight_.has_read_terminal(); }
  void tear_line() {
    if (line_ == Line::Whole) line_ = Line::Torn;
  }
  bool passes_loss(const InputItem& item);
  bool has_old_input(vantor::Instant now) const;
  void clear_queue();
  bool stop_waiting();

  Sight sight_;
  std::optional<Interruption> interruption_;
  // The last key.
  std::string key_;
  bool is_repeat_ = false;
  Line line_ = Line::Ended;
  /// Counts what the user has turned to.
  uint64_t place_ = 0;
  uint64_t pressed_in_ = 0;

  /// Has what is typed now; none while it is one that nobody has seen yet.
  std::optional<PaneKey> terminal_;
  Awaited awaited_ = Awaited::Nothing;
  SlotId server_ = SlotId::None;
  uint64_t last_number_ = 0;
  std::optional<std::string> name_;
  /// When it was chosen, or the picture was pasted.
  vantor::Instant chosen_at_;
  /// The next choice was made long ago, and has waited since.
  bool is_old_choice_ = false;
  std::shared_ptr<PicturePaste> picture_;
  std::deque<InputItem> queue_;
  /// When the first of it was typed.
  vantor::Instant waits_since_;
  bool is_row_broken_ = false;

  /// In the terminal that has the keys.
  std::optional<Loss> loss_;
  /// In others, where the user reads of it when they come back.
  std::map<PaneKey, Loss> unread_;
};

/// Says that something typed may be lost.
std::string with_lost_input(std::string text);
bool tells_of_lost_input(std::string_view text);

}  // namespace corvel
