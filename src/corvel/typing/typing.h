// Whom the keys are for, and what becomes of them. A command that nobody typed must never run, nor
// one on the wrong machine:
//
//   What is typed belongs to one terminal: the one in front, or the one that the user's last choice
//   leads to. It waits for that one, and goes nowhere else.
//
//   There are no holes. Once something is lost, all that follows goes too, until the user can know:
//   the notice is to be seen, and then there was a pause. The first key that counts again is never
//   Enter, as the line in the shell may lack its end.
//
//   What comes in front of somebody who types gets no key before such a pause.
//
// The window tells it of keys, choices and terminals, and carries out what it gives back:
//
//   typing.press(key, now)                        a key was pressed
//   if (auto item = typing.take(..., now)) ...    it is typed now; else it waits, or goes
//   number = typing.begin("work · vim", now)      the user has chosen another terminal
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
#include "corvel/typing/input_item.h"
#include "corvel/typing/typed_ahead.h"
#include "vantor/values/input_event.h"

namespace corvel {

class Typing {
 public:
  // ---- Keys ----

  /// First of all with every key, whomever it is for.
  void press(const vantor::KeyPress& key, vantor::Instant now);
  /// The last key is held, and was pressed for something else: it repeats nowhere.
  bool is_stray_repeat() const { return is_repeat_ && pressed_at_ != place_; }
  /// A key was let go. Returns whether it was pressed for something else.
  bool release(std::string_view key) const { return key == key_ && pressed_at_ != place_; }
  /// The window has lost the keyboard, and won't hear of the release.
  void forget_held_key() { ++place_; }
  /// Was the last key meant for what had been in front before?
  bool is_ahead() const { return ahead_.is_ahead(); }
  bool follows_pause() const { return ahead_.follows_pause(); }

  /// The user turns to something else, with a key or a click of their own.
  void turn();
  /// Something has come in front by itself, while the keys were the terminal's, or another list's.
  void interrupt(bool is_at_terminal, vantor::Instant now);
  /// What the user types for is in front again.
  void end_interruption() { ahead_.end(); }

  // ---- What is typed into the terminal ----

  /// Gives it back where it is to be carried out now. Else it waits, or goes.
  std::optional<InputItem> take(InputItem item, vantor::Instant now);
  /// The same for a step elsewhere, with which the user begins anew.
  std::optional<InputItem> take_step(InputItem step, vantor::Instant now);
  /// Whether a key would be typed at once.
  bool types_at_once() const { return !must_queue() && !loss_ && !ahead_.is_ahead(); }
  /// Does all that is typed now wait?
  bool must_queue() const { return is_pending() || picture_; }
  /// Comes before all that waits: it was typed earlier, and the connection broke.
  void put_first(std::vector<InputItem> items, vantor::Instant now);
  /// None while it must wait. Steps that follow each other are one walk.
  std::optional<InputItem> take_next();

  // ---- The terminal that is on its way: one at most ----

  /// The number that the command carries, and its answer. What the user did after that choice
  /// stays.
  uint64_t begin(std::string name, vantor::Instant now);
  /// A new terminal, which comes without a number.
  void begin_new_terminal(vantor::Instant now);
  /// What the open palette awaits, and knows again.
  void begin_listed(vantor::Instant now);
  /// It was chosen in the palette, which stays until it comes. What is typed on without a pause is
  /// for that terminal, and the filter shows it.
  void share_with_filter(vantor::Instant now);
  bool is_shared_with_filter() const { return is_shared_ && ahead_.is_ahead(); }
  /// Whoever types there after a pause is searching, and all that waits is the filter's.
  void search();
  /// The one that was shown may come back on another connection, if no other is on its way.
  void begin_return(vantor::Instant now);

  bool is_pending() const { return awaited_ != Awaited::Nothing; }
  bool awaits_new_terminal() const { return awaited_ == Awaited::NewTerminal; }
  bool awaits_listed() const { return awaited_ == Awaited::Listed; }
  bool awaits_return() const { return awaited_ == Awaited::Return; }
  /// The user has left the terminal that is shown for it.
  bool awaits_another() const { return is_pending() && !awaits_return(); }
  bool matches(std::optional<uint64_t> answer) const;
  /// None where it has a moment left, or is none that the user has chosen.
  std::optional<std::string_view> late_terminal(vantor::Instant now) const;
  static constexpr std::chrono::milliseconds usual_time{300};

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
  void begin_picture(std::shared_ptr<PicturePaste> picture) { picture_ = std::move(picture); }
  void end_picture() { picture_.reset(); }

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
  /// It is in the window now.
  void note_seen(vantor::Instant now);
  /// The user was elsewhere, and has to read it still.
  void forget_seen() {
    if (loss_) loss_->is_seen = false;
  }

 private:
  enum class Awaited : uint8_t { Nothing, Answer, NewTerminal, Listed, Return };
  struct Loss {
    std::string why;
    bool cuts_paste = false;
    bool is_seen = false;
    bool stands_out = false;
  };

  void await(Awaited what, std::string name, vantor::Instant now);
  void go_to(std::optional<PaneKey> terminal);
  void leave_loss();
  void find_loss();
  bool ends_loss(const InputItem& item);
  bool has_old_input(vantor::Instant now) const;

  // The last key.
  std::string key_;
  bool is_repeat_ = false;
  /// Pressed by somebody who can know what was lost, and nothing was typed since.
  bool is_informed_ = false;
  TypedAhead ahead_;
  /// Whom such keys are for. What nobody gets is lost.
  enum class Meant : uint8_t { Elsewhere, Terminal, Nobody };
  Meant ahead_for_ = Meant::Elsewhere;
  /// Counts what the user has turned to.
  uint64_t place_ = 0;
  uint64_t pressed_at_ = 0;

  /// Has what is typed now; none while it is one that nobody has seen yet.
  std::optional<PaneKey> terminal_;
  Awaited awaited_ = Awaited::Nothing;
  uint64_t last_number_ = 0;
  std::string name_;
  bool is_shared_ = false;
  vantor::Instant chosen_at_;
  std::shared_ptr<PicturePaste> picture_;
  std::deque<InputItem> queue_;
  /// When the first of it was typed.
  vantor::Instant waits_since_;

  /// In the terminal that has the keys.
  std::optional<Loss> loss_;
  /// In others, where the user reads of it when they come back.
  std::map<PaneKey, Loss> unread_;
};

/// Says that something typed may be lost.
std::string with_lost_input(std::string text);

}  // namespace corvel
