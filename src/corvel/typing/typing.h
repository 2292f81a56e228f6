// Whom the keys are for, and what becomes of them.
//
// People type without looking up: Ctrl+Tab, "make", Enter. No command may run in another terminal
// than they meant, nor with a part of it missing that they don't know of. So a key is carried out
// at once, or waits, or is dropped.
//
// It waits while the terminal that it is for isn't there: the user has just chosen that one, or its
// connection is being made again. All keys are carried out in their order once it has come.
//
// It is dropped where the user can't know what it would do:
//   - Something typed before it may be lost: of "rm -r build/old" only "rm -r build" has arrived.
//   - The terminal that it is for never comes, or only once the first key has waited ten seconds.
//   - A list or a message came in front by itself. In the list of sessions Enter opens a terminal.
// They read that input was lost (notice()). Once they have paused for long enough to have read it
// (sight.h), and the terminal is there, their keys count again. Whoever was away, in another window
// or for a minute without a key, hasn't read a list or a message that came meanwhile: the first key
// that types or chooses something is dropped, and they have to pause.
//
// But a pause in the middle of a line proves little: they may have looked at the keyboard. So the
// Enter of a line that lacks something never counts, and after it they have to pause once more. By
// then they have seen what stands at the prompt. Here the notice comes behind "ls":
//
//   the user presses      l s   (the notice)   x x   (a pause)   y Enter   (a pause)   Enter
//   the terminal gets     l s                                    y                     Enter
//
// Ctrl+C and Ctrl+U empty the line, and go through at once. The line behind them lacks nothing, but
// it is dropped, too, for as long as the notice can't have been read.
//
// A terminal keeps its loss. Whoever chooses another one types there as if nothing had been lost,
// and reads the notice when they are back.
//
// The window tells Typing what happens, and carries out what it gives back:
//
//   typing.see(Sight::At::Terminal, now)          the frame shows it
//   typing.press(key)                             a key was pressed
//   if (auto item = typing.take(..., now)) ...    it is for now; else it waits, or was dropped
//   typing.turn(), typing.call_off()              the user has chosen another terminal:
//   number = typing.begin(server, "vim", now)     what they type from now on is for that
//   typing.arrive(pane, true, now)                it is here: take_next() gives what waited
//   typing.lose({"Связь потеряна"})               something typed may never arrive
//
// Plain data that takes its time as an argument. Main thread only. typing_test.cc has examples, and
// every_order_test.cc tries what can happen in every order.
#pragma once
#include <chrono>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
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

  /// Something has come that the user didn't ask for, and that they have to read before they go on.
  enum class By : uint8_t {
    Message,  // takes no letters
    /// Takes letters, too. Also where a step led nowhere: the user believes to be in another
    /// terminal.
    List,
    /// A list in place of a terminal whose shell hadn't ended. Whoever comes back to that may begin
    /// a command without a look, so their first Enter is dropped, unless they press Down before.
    UnexpectedList,
  };
  void interrupt(By what);
  /// Was the last key pressed before the user can have read what came? Then it isn't for that, and
  /// take() drops it.
  bool is_interrupted() const { return interrupted_by_ && !sight_.has_read(); }
  /// The same for a click, before which nobody presses a key.
  bool is_unread(vantor::Instant now) const {
    return interrupted_by_ && !sight_.can_have_read(now);
  }
  /// The user turns to something else with a key or a click of their own, and knows what is there.
  void turn();

  /// Rows have come or gone in the list that is in front, or terminals that Ctrl+Tab leads to.
  void change_list(vantor::Instant now) {
    has_list_changed_ = true;
    sight_.restart_pause(now);
  }
  /// The user has made no pause since then: a key may lead to another row, or another terminal,
  /// than they expect.
  bool has_list_changed() const { return has_list_changed_; }

  // ---- Keys ----

  /// Comes before all else with every key, whomever it is for. Keys without a name are those that
  /// an input method has taken.
  void press(const vantor::KeyPress& key);
  /// Could they have looked up right before the last key?
  bool follows_pause() const { return sight_.follows_pause(); }
  /// The key that is down was pressed for something else, such as an Enter that has closed a list:
  /// it doesn't repeat in the terminal, nor does its release count.
  bool is_key_stray() const { return is_key_stray_; }
  /// Text comes for which press() got no key that types, as from an input method. take() does this
  /// for pastes.
  void note_text();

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
  /// had taken them. They are dropped where something before them is lost.
  void put_first(std::vector<InputItem> items, vantor::Instant now);
  /// What has waited longest, once its terminal is there. Steps that follow each other come as one
  /// walk: nobody has to see the terminals between.
  std::optional<InputItem> take_next();

  // ---- Steps: keys after which the user types for something else, as Ctrl+Tab ----

  /// To be called before take_step(). Drops the step, and returns true, where something else came
  /// and the user hasn't looked: they believe to be elsewhere. After "Ctrl+Tab Ctrl+Tab", of which
  /// the first one led nowhere, the second would end one terminal short. They read that input was
  /// lost, unless the terminal `is_covered` and they haven't typed on: then they miss nothing.
  bool drops_step(bool is_covered);
  /// Drops a step that would lead where the user doesn't expect, such as to another machine.
  void lose_step();
  /// A new line begins with the step. Gives it back where it is to be carried out now; else it
  /// waits.
  std::optional<InputItem> take_step(InputItem step, vantor::Instant now);
  /// Do steps wait?
  bool has_steps() const;

  // ---- The terminal that is on its way: one at most ----

  /// The user has chosen a terminal. What still waits is typed into it, so a choice that isn't a
  /// step begins with turn() and call_off(). Gives the number for the request, which the answer
  /// carries. Without a `name` the terminal is never told to be late.
  uint64_t begin(SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// A new terminal, which comes without a number. What waits was for another one, and is dropped.
  void begin_new_terminal(SlotId server, vantor::Instant now);
  /// A new terminal that the user has asked for in the palette, the list of all sessions. That
  /// knows when it comes.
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
  /// The server that was asked for a terminal last, whatever became of that.
  SlotId server() const { return server_; }
  /// Is the terminal that comes with this number the one that is awaited?
  bool matches(std::optional<uint64_t> answer) const;
  /// The name of a chosen terminal that takes longer than usual, and nullopt where none does. Empty
  /// where it has no name yet: a new one, or one that a step leads to.
  std::optional<std::string_view> late_terminal(vantor::Instant now) const;
  static constexpr std::chrono::milliseconds usual_time{300};

  /// The terminal is here, or the user is back in it. Something else may lie in front of it.
  void arrive(const PaneKey& pane, bool is_in_front, vantor::Instant now);

  // It doesn't come, and what was typed for it is lost.

  /// The user doesn't want it any more.
  void call_off();
  /// It never comes, and a list takes its place. What they go on typing was for that terminal.
  void give_up();
  /// It never comes, and they are still `here`.
  void stay(const PaneKey& here, std::string why, vantor::Instant now);
  /// The connection is gone to the server that the user waits for, or works on. The terminal that
  /// is shown `may_return`.
  void lose_server(SlotId server, bool may_return, vantor::Instant now);

  // ---- A picture on its way into the terminal ----

  // The path of its file is typed there, and what the user types next waits for that.

  /// Null where there is none.
  const std::shared_ptr<PicturePaste>& picture() const { return picture_; }
  void begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now);
  void end_picture() { picture_.reset(); }
  bool is_picture_late(vantor::Instant now) const {
    return picture_ && now - pasted_at_ >= usual_time;
  }

  // ---- What is lost ----

  struct Loss {
    std::string why = {};
    /// A paste was cut short. The shell may wait for its end, which the notice tells.
    bool cuts_paste = false;
  };
  /// Something that was typed may never arrive. What waits behind it goes, too.
  void lose(Loss loss);
  /// The same for any terminal. If the keys are for another one now, what waits for that stays, and
  /// the user reads of the loss once they are back.
  void lose_in(const PaneKey& pane, Loss loss);
  bool has_lost() const { return loss() != nullptr; }
  /// Has the user lost something since this was asked last? They have to read so wherever they look
  /// now: the notice is only seen in the terminal that lacks it.
  bool take_untold_loss() { return std::exchange(has_untold_loss_, false); }
  /// What the user reads of it; none where nothing was lost. `trouble` is what is wrong at present,
  /// and takes the place of the reason of then.
  std::optional<std::string> notice(std::string_view trouble = {}) const;
  /// Enter was dropped, after a pause or on an empty line: they must see why nothing ran.
  bool notice_stands_out() const;

 private:
  enum class Awaited : uint8_t {
    Nothing,
    Answer,  // to the request with the last number
    NewTerminal,
    Listed,
    Return,
  };
  /// What the user has typed since their last Enter. The next Enter is dropped where that is Torn
  /// or Stale.
  enum class Line : uint8_t {
    Ended,  // nothing
    Whole,  // something, and all of it is where it belongs
    Torn,   // a part of it was dropped: of "make" only "ma" stands at the prompt
    Stale,  // nothing, but "ma" may still stand there from before
  };

  void press_after_absence(const vantor::KeyPress& key);
  void follow_line(const vantor::KeyPress& key);
  void end_line(vantor::Instant when);
  void queue(InputItem item, vantor::Instant now);
  void await(Awaited what, SlotId server, std::optional<std::string> name, vantor::Instant now);
  /// What was lost where the keys go now; null for nothing.
  const Loss* loss() const;
  /// Has something happened that the user can't have read?
  bool is_blind() const { return (interrupted_by_ || has_lost()) && !sight_.has_read(); }
  bool passes_loss(const InputItem& item);
  void drop_input();
  bool is_too_old(vantor::Instant now) const;

  Sight sight_;
  /// When the user was last known to be here: they pressed a key, or the window was opened. Leaving
  /// it counts as an `absence`, however short: it sets this back by as much.
  std::optional<vantor::Instant> was_there_;
  static constexpr std::chrono::minutes absence{1};
  /// None once the user has read what came, and goes on there.
  std::optional<By> interrupted_by_;
  Line line_ = Line::Ended;
  bool is_key_stray_ = false;
  bool has_list_changed_ = false;

  /// The terminal that the keys are for, whichever way leads there; none while it is one that
  /// hasn't come yet.
  std::optional<PaneKey> terminal_;
  Awaited awaited_ = Awaited::Nothing;
  SlotId server_ = SlotId::None;
  uint64_t last_number_ = 0;
  std::optional<std::string> name_;
  /// When the terminal was chosen.
  vantor::Instant chosen_at_;
  /// The step that take_next() gave last was pressed a while ago: its terminal is late since then.
  bool has_step_waited_ = false;
  std::shared_ptr<PicturePaste> picture_;
  vantor::Instant pasted_at_;
  std::deque<InputItem> queue_;
  /// When the first of it was typed.
  vantor::Instant waits_since_;

  /// What each terminal lacks, until the user has gone on there. Under nullopt: the one that hasn't
  /// come yet.
  std::map<std::optional<PaneKey>, Loss> losses_;
  bool has_untold_loss_ = false;
};

/// Does the key empty the line at a shell's prompt?
bool clears_line(const vantor::Keystroke& stroke);

/// Says that something typed may be lost.
std::string with_lost_input(std::string text);

}  // namespace corvel
