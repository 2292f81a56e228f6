// Whom the keys are for, and what becomes of them.
//
// People type without looking up: Ctrl+Tab, "make", Enter. No command may run in another terminal
// than they meant, nor with a part of it missing. So a key is carried out at once, or waits, or is
// dropped.
//
// It waits while the terminal that it is for isn't there: the user has just chosen that one, or its
// connection is being made again. All keys are carried out in their order once it has come.
//
// It is dropped where the user can't know what it would do:
//   - Something typed before it may be lost. Of "rm -r build/old" the connection took "/old" with
//   it.
//   - The terminal that it is for never comes.
//   - Something else came in front by itself. The shell has ended, and the list of sessions is
//   there,
//     where Enter would open a terminal.
// They read that their input was lost (notice()). Once they have paused for long enough to have
// read it (sight.h), their keys count again.
//
// But a pause in the middle of a line proves little: they may have looked at the keyboard. So the
// Enter of a line that lacks something never counts, and after it they have to pause once more.
// Here the notice comes behind "ls":
//
//   the user presses      l s   (the notice)   x x   (a pause)   y Enter   (a pause)   Enter
//   the terminal gets     l s                                    y                     Enter
//
// A terminal keeps its loss. Whoever chooses another one types there as if nothing had been lost,
// and reads the notice when they are back.
//
// The window tells Typing what happens, and carries out what it gives back:
//
//   typing.see(Sight::At::Terminal, now)          the frame shows it
//   typing.press(key)                             a key was pressed
//   if (auto item = typing.take(..., now)) ...    it is for now; else it waits, or was dropped
//   number = typing.begin(server, "vim", now)     the user has chosen another terminal
//   typing.arrive(pane, true, now)                it is here: take_next() gives what waited
//   typing.lose("Связь потеряна")                 something typed may never arrive
//
// Plain data that takes its time as an argument. Main thread only. every_order_test.cc tries all
// that can happen in every order, and typing_test.cc has an example of each rule.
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
  // ---- What is before the user's eyes ----

  /// In each frame, and when the window is activated or left.
  void see(Sight::At what, vantor::Instant now);

  /// Something has come in front that the user didn't ask for.
  enum class By : uint8_t {
    Message,  // takes no letters
    List,
    /// It stands where the user last saw a terminal that works. Whoever comes back may begin a
    /// command without a look, so the first line that they type here counts as one for the
    /// terminal.
    StrangeList,
  };
  void interrupt(By what);
  /// Was the last key pressed before the user can have read what came? It isn't for that, then.
  bool is_interrupted() const { return came_ && !sight_.has_read(); }
  /// The user turns to something else with a key or a click of their own, and knows what is there.
  void turn();

  /// Rows have come or gone in the list that is in front, or terminals that steps lead over.
  void change_list(vantor::Instant now) {
    has_list_changed_ = true;
    sight_.change(now);
  }
  /// Keys that followed each other without a pause since then may lead to another row, or another
  /// terminal, than the user counts on.
  bool has_list_changed() const { return has_list_changed_; }

  // ---- Keys ----

  /// Comes before all else with every key, whomever it is for. Keys without a name are those that
  /// an input method has taken.
  void press(const vantor::KeyPress& key);
  /// Did the last key follow another one, or what has come in view, without a pause?
  bool is_in_row() const { return !sight_.follows_pause(); }
  /// The key that is down was pressed for something else, such as an Enter that has closed a list:
  /// it doesn't repeat in the terminal, nor does its release count.
  bool is_key_stray() const { return is_key_stray_; }
  /// Text comes for which press() got no key that types: an input method's, or a paste.
  void note_text() {
    if (line_ != Line::Torn) line_ = Line::Whole;
  }

  // ---- What is typed into the terminal ----

  /// Gives it back where it is to be carried out now. Else it waits, or was dropped.
  std::optional<InputItem> take(InputItem item, vantor::Instant now);
  /// Would a key be carried out at once?
  bool types_at_once() const { return !must_queue() && !is_blind(); }
  /// Does all that is typed now wait?
  bool must_queue() const { return is_pending() || picture_; }
  /// Has the user typed something that waits?
  bool has_queue() const { return !queue_.empty(); }
  /// These come before all that waits: they were typed earlier, and the connection broke before it
  /// had taken them.
  void put_first(std::vector<InputItem> items, vantor::Instant now);
  /// What has waited longest, once its terminal is there. Steps that follow each other come as one
  /// walk: nobody has to see the terminals between.
  std::optional<InputItem> take_next();

  // ---- Steps: keys that lead to another terminal, as Ctrl+Tab does ----

  /// First of all: is the step dropped? It would start from another place than the user believes
  /// where something else has come by itself. After "Ctrl+Tab Ctrl+Tab", of which the first one
  /// leads nowhere, the second would lead one terminal short.
  bool drops_step();
  /// The same where that shows later.
  void lose_step();
  /// Otherwise the user begins anew with it. Gives it back where it is to be carried out now.
  std::optional<InputItem> take_step(InputItem step, vantor::Instant now);
  /// Do steps wait?
  bool has_steps() const;

  // ---- The terminal that is on its way: one at most ----

  /// The user has chosen a terminal. Gives the number with which the server is asked, and which it
  /// answers. What waits already was typed for this one. Without a `name` they only return to the
  /// terminal before.
  uint64_t begin(SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// A new terminal, which comes without a number.
  void begin_new_terminal(SlotId server, vantor::Instant now);
  /// One that the palette has asked for, and knows when it comes.
  void begin_listed(SlotId server, vantor::Instant now);
  /// The terminal that is shown has lost its connection, and comes back with the next one. Whoever
  /// has chosen another goes on waiting for that.
  void begin_return(SlotId server, vantor::Instant now);

  bool is_pending() const { return awaited_ != Awaited::Nothing; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_listed() const { return awaited_ == Awaited::Listed; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  /// The user has left the terminal that is shown.
  bool awaits_another() const { return is_pending() && !awaits_return(); }
  bool awaits_another_from(SlotId server) const { return awaits_another() && server_ == server; }
  /// The server that was asked for a terminal last, whatever became of that.
  SlotId server() const { return server_; }
  /// Is the terminal that comes with this number the one that is awaited?
  bool matches(std::optional<uint64_t> answer) const;
  /// The name of a terminal that the user has chosen and that takes longer than usual; none where
  /// there is none. Empty while only steps wait: nobody knows yet where they lead.
  std::optional<std::string_view> late_terminal(vantor::Instant now) const;
  static constexpr std::chrono::milliseconds usual_time{300};

  /// The terminal is here, or the user is back in it. Something else may lie in front of it.
  void arrive(const PaneKey& pane, bool is_in_front, vantor::Instant now);
  // All that end the waiting otherwise return whether something typed is lost with it.
  /// The user doesn't want it any more.
  bool call_off();
  /// It never comes, and a list takes its place. What they go on typing was for that terminal.
  bool give_up();
  /// It never comes, and they are still `here`.
  void stay(const PaneKey& here, std::string why, vantor::Instant now);
  /// The connection to the server is gone, and what was chosen there doesn't come. The terminal
  /// that is shown `may_return`.
  bool lose_server(SlotId server, bool may_return, vantor::Instant now);

  // ---- A picture on its way into the terminal: what follows waits for its path ----

  /// Null where there is none.
  const std::shared_ptr<PicturePaste>& picture() const { return picture_; }
  void begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now);
  void end_picture() { picture_.reset(); }
  bool is_picture_late(vantor::Instant now) const {
    return picture_ && now - pasted_at_ >= usual_time;
  }

  // ---- What is lost ----

  /// Something that was typed may never arrive. What waits behind it goes, too. A paste that was
  /// cut short may leave the shell waiting for its end, which the notice tells.
  void lose(std::string why, bool cuts_paste = false);
  /// The same for any terminal. The user reads of it once they are there.
  void lose_in(const PaneKey& pane, bool cuts_paste = false);
  bool has_lost() const { return loss() != nullptr; }
  /// What the user reads of it; none where nothing was lost. What is wrong `now` says more than the
  /// reason of then.
  std::optional<std::string> notice(std::string_view now = {}) const;
  /// They have pressed Enter, and must see why nothing ran.
  bool notice_stands_out() const { return has_lost() && line_ == Line::Ended; }

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Listed, Return };
  struct Loss {
    std::string why;
    bool cuts_paste = false;
  };
  /// What the user has typed since their last Enter.
  enum class Line : uint8_t {
    Ended,  // nothing
    Whole,
    Torn,   // a part of it was dropped: of "make" only "ma" stands at the prompt
    Stale,  // nothing, but a part of the line before may still stand there
  };

  void press_after_absence(const vantor::KeyPress& key);
  void follow_line(const vantor::KeyPress& key);
  void end_line(vantor::Instant when);
  void queue(InputItem item, vantor::Instant now);
  void await(Awaited what, SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// What was lost where the keys go now; null for nothing.
  const Loss* loss() const;
  /// Has something happened that the user can't have read?
  bool is_blind() const { return (came_ || has_lost()) && !sight_.has_read(); }
  bool passes_loss(const InputItem& item);
  void drop_input();
  bool is_too_old(vantor::Instant now) const;

  Sight sight_;
  /// When the user was last known to be here: they pressed a key, or the window was opened. Set
  /// back by an `absence` when they leave it.
  std::optional<vantor::Instant> was_there_;
  static constexpr std::chrono::minutes absence{1};
  /// What has come in front by itself. None once the user has read it and goes on there.
  std::optional<By> came_;
  Line line_ = Line::Ended;
  bool is_key_stray_ = false;
  bool has_list_changed_ = false;

  /// The terminal that the keys are for; none while it is one that hasn't come yet.
  std::optional<PaneKey> terminal_;
  Awaited awaited_ = Awaited::Nothing;
  SlotId server_ = SlotId::None;
  uint64_t last_number_ = 0;
  std::optional<std::string> name_;
  /// When the terminal was chosen.
  vantor::Instant chosen_at_;
  /// The step that take_next() gave last had waited. Its terminal is late since it was pressed.
  bool is_old_choice_ = false;
  std::shared_ptr<PicturePaste> picture_;
  vantor::Instant pasted_at_;
  std::deque<InputItem> queue_;
  /// When the first of it was typed.
  vantor::Instant waits_since_;

  /// What each terminal lacks, until the user has gone on there. Without a key: the one that hasn't
  /// come yet.
  std::map<std::optional<PaneKey>, Loss> losses_;
};

/// Says that something typed may be lost.
std::string with_lost_input(std::string text);

}  // namespace corvel
