#include "corvel/typing/typing.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "headless/mux/resend_store.h"

namespace corvel {

namespace {

/// None for what isn't a step to a neighbour.
std::optional<int64_t> step_of(const InputItem& item) {
  auto* step = std::get_if<PaneStep>(&item);
  if (!step) return std::nullopt;
  if (step->to == FarCommand::JumpTo::Next) return 1;
  if (step->to == FarCommand::JumpTo::Previous) return -1;
  return std::nullopt;
}

bool is_release(const InputItem& item) {
  auto* key = std::get_if<PressedKey>(&item);
  return key && key->event == KeyEvent::Release;
}

/// Runs the line, whatever it lacks.
bool is_enter(const vantor::Keystroke& stroke) {
  return stroke.key == "enter" || stroke.key == "return" ||
         (stroke.modifiers.control && (stroke.key == "m" || stroke.key == "j"));
}

/// Ctrl+D ends a shell without one, and Down looks for a row.
bool is_in_line(const vantor::Keystroke& stroke) {
  const bool ends_shell = stroke.modifiers.control && stroke.key == "d";
  return !is_enter(stroke) && !ends_shell && stroke.key != "down";
}

bool is_enter(const InputItem& item) {
  if (auto* typed = std::get_if<TypedInput>(&item)) return typed->text.starts_with('\r');
  auto* key = std::get_if<PressedKey>(&item);
  return key && is_enter(key->keystroke);
}

/// At a shell's prompt.
bool clears_line(const InputItem& item) {
  auto* key = std::get_if<PressedKey>(&item);
  if (!key || !key->keystroke.modifiers.control) return false;
  return key->keystroke.key == "c" || key->keystroke.key == "u";
}

/// What follows is for something else.
bool leads_on(const InputItem& item) {
  return std::holds_alternative<PaneStep>(item) || std::holds_alternative<PaneSearch>(item) ||
         std::holds_alternative<PauseToggle>(item);
}

}  // namespace

// ---- Keys ----

void Typing::press(const vantor::KeyPress& key) {
  sight_.press(key.pressed_at, key.is_held);
  // Whoever looks at the keyboard ends their line after a pause, and steps on.
  const bool ends_line = line_ != Line::Ended && is_enter(key.keystroke);
  if (!is_in_row() && !ends_line) is_row_broken_ = false;
  if (interruption_ && sight_.has_read()) {
    if (ends_line) {
      sight_.begin_anew(key.pressed_at);
      if (interruption_->what == By::StrangeList) interruption_->what = By::List;
    } else if (interruption_->what != By::List) {
      interruption_->meant = Meant::Elsewhere;
    } else if (line_ != Line::Torn || sight_.has_read_terminal()) {  // which shows its line
      interruption_.reset();
    }
  }
  is_repeat_ = key.is_held;
  if (is_in_line(key.keystroke)) {
    add_to_line();
  } else if (!loss_ || !can_know_of_loss()) {  // otherwise it may not get its Enter yet
    line_ = Line::Ended;
  }
  if (is_repeat_) return;
  key_ = key.keystroke.key;
  pressed_in_ = place_;
}

void Typing::turn() {
  ++place_;
  is_row_broken_ = is_old_choice_ = false;
  line_ = Line::Ended;
  end_interruption();
}

void Typing::interrupt(By what, bool is_at_terminal) {
  const Meant meant = is_at_terminal ? Meant::Terminal : Meant::Elsewhere;
  interruption_ = {what, is_interrupted() ? interruption_->meant : meant};
  tear_line();
  if (what == By::StrangeList) line_ = Line::Torn;
  sight_.renew();
}

// ---- What is typed into the terminal ----

std::optional<InputItem> Typing::take(InputItem item, vantor::Instant now) {
  const std::optional<Interruption> old = is_interrupted() ? interruption_ : std::nullopt;
  if ((old && old->meant == Meant::Elsewhere) || (loss_ && !passes_loss(item))) {
    tear_line();
    return std::nullopt;
  }
  const bool waits = must_queue() && !(old && old->meant == Meant::Nobody);
  if (!waits && !old) return item;
  if (!waits || has_old_input(now)) {
    if (!is_release(item)) lose({});
    return std::nullopt;
  }
  if (old) tear_line();  // what is typed after a look is for what is in front
  if (queue_.empty()) waits_since_ = now;
  queue_.push_back(std::move(item));
  return std::nullopt;
}

bool Typing::begins_wrong(const InputItem& step) const {
  return is_row_broken_ && !std::holds_alternative<PaneSearch>(step);
}

std::optional<InputItem> Typing::take_step(InputItem step, vantor::Instant now) {
  if (begins_wrong(step)) {
    lose({});
    return std::nullopt;
  }
  turn();
  if (!must_queue()) return step;
  leave_loss();
  if (queue_.empty()) waits_since_ = now;
  if (!awaits_another()) chosen_at_ = now;
  queue_.push_back(std::move(step));
  return std::nullopt;
}

/// Whoever can have read of it may go on. But Enter doesn't run a line that may lack something
/// before it is pressed once more: they may only have looked at the keyboard.
bool Typing::passes_loss(const InputItem& item) {
  if (is_release(item)) return false;
  if (!is_enter(item)) loss_->stands_out = false;
  if (!can_know_of_loss()) return false;
  if (is_enter(item) && (!loss_->stands_out || is_in_row())) {
    loss_->stands_out = true;
    return false;
  }
  is_row_broken_ = false;  // what counts for letters counts for steps
  if (is_enter(item) || clears_line(item)) line_ = Line::Ended;
  if (line_ != Line::Torn) loss_.reset();
  return true;
}

/// A command that was typed long ago must not run when its terminal comes after all.
bool Typing::has_old_input(vantor::Instant now) const {
  return is_pending() && !queue_.empty() && now - waits_since_ >= headless::ResendStore::lifetime;
}

void Typing::put_first(std::vector<InputItem> items, vantor::Instant now) {
  if (loss_ || items.empty()) return;
  if (queue_.empty()) waits_since_ = now;
  queue_.insert(queue_.begin(), std::make_move_iterator(items.begin()),
                std::make_move_iterator(items.end()));
}

std::optional<InputItem> Typing::take_next() {
  while (!must_queue() && !queue_.empty()) {
    is_old_choice_ = leads_on(queue_.front());
    if (!step_of(queue_.front())) {
      InputItem item = std::move(queue_.front());
      queue_.pop_front();
      return item;
    }
    PaneWalk walk;
    while (!queue_.empty()) {
      std::optional<int64_t> step = step_of(queue_.front());
      if (!step) break;
      walk.steps += *step;
      queue_.pop_front();
    }
    if (walk.steps != 0) return walk;
    find_loss();
  }
  return std::nullopt;
}

// ---- The terminal that is on its way ----

void Typing::await(Awaited what, SlotId server, std::optional<std::string> name,
                   vantor::Instant now) {
  awaited_ = what;
  server_ = server;
  name_ = std::move(name);
  if (!std::exchange(is_old_choice_, false)) chosen_at_ = now;
}

uint64_t Typing::begin(SlotId server, std::optional<std::string> name, vantor::Instant now) {
  go_to(std::nullopt);
  await(Awaited::Answer, server, std::move(name), now);
  return ++last_number_;
}

void Typing::begin_new_terminal(SlotId server, vantor::Instant now) {
  turn();
  call_off();
  go_to(std::nullopt);
  await(Awaited::NewTerminal, server, "", now);
}

void Typing::begin_listed(SlotId server, vantor::Instant now) {
  turn();
  call_off();
  go_to(std::nullopt);
  await(Awaited::Listed, server, "", now);
}

void Typing::begin_return(SlotId server, vantor::Instant now) {
  if (is_pending()) return;
  forget_loss_of_nobody();
  await(Awaited::Return, server, {}, now);
}

void Typing::begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now) {
  picture_ = std::move(picture);
  chosen_at_ = now;
}

bool Typing::matches(std::optional<uint64_t> answer) const {
  return answer ? awaited_ == Awaited::Answer && *answer == last_number_ : awaits_new_terminal();
}

std::optional<std::string_view> Typing::late_terminal(vantor::Instant now) const {
  if (now - chosen_at_ < usual_time) return std::nullopt;
  if (awaits_another() && name_) return *name_;
  return std::ranges::any_of(queue_, leads_on) ? std::optional(std::string_view()) : std::nullopt;
}

bool Typing::drop_steps() {
  const auto first = std::ranges::find_if(queue_, leads_on);
  const bool has_typed = !std::ranges::all_of(first, queue_.end(), leads_on);
  queue_.erase(first, queue_.end());
  return has_typed;
}

void Typing::go_to(std::optional<PaneKey> terminal) {
  if (terminal_ == terminal) return;
  if (terminal_) leave_loss();
  terminal_ = std::move(terminal);
  find_loss();
}

/// It stays with its terminal. One that never came has none.
void Typing::leave_loss() {
  if (loss_ && terminal_) unread_.insert_or_assign(*terminal_, *std::move(loss_));
  loss_.reset();
}

void Typing::find_loss() {
  auto left = terminal_ ? unread_.extract(*terminal_) : decltype(unread_)::node_type();
  if (left) lose(std::move(left.mapped().why), left.mapped().cuts_paste);
}

/// What was typed for one that never came is missing nowhere else.
void Typing::forget_loss_of_nobody() {
  if (!is_pending() && !terminal_) loss_.reset();
}

void Typing::arrive(const PaneKey& pane, vantor::Instant now) {
  forget_loss_of_nobody();
  if (has_old_input(now)) lose({});
  awaited_ = Awaited::Nothing;
  go_to(pane);
  sight_.renew();
}

void Typing::clear_queue() {
  is_row_broken_ |= std::ranges::any_of(queue_, leads_on);
  queue_.clear();
  picture_.reset();
}

/// Returns whether anything waited.
bool Typing::stop_waiting() {
  const bool held_some = !queue_.empty() || picture_;
  clear_queue();
  // The line in a terminal that was left lacks its end.
  if (held_some && terminal_) lose({});
  awaited_ = Awaited::Nothing;
  terminal_ ? find_loss() : loss_.reset();
  return held_some;
}

bool Typing::call_off() {
  const bool held_some = stop_waiting();
  is_row_broken_ = false;
  return held_some;
}

bool Typing::give_up(vantor::Instant now) {
  interruption_ = {By::List, Meant::Nobody};
  sight_.begin_anew(now);
  is_row_broken_ = true;  // another step would begin where the user believes to be
  return stop_waiting();
}

void Typing::stay(const PaneKey& here, std::string why, vantor::Instant now) {
  const bool held_some = give_up(now);
  go_to(here);
  if (held_some) lose(std::move(why));
}

// ---- What is lost ----

void Typing::lose(std::string why, bool cuts_paste) {
  clear_queue();
  tear_line();
  if (!loss_) loss_ = Loss();
  if (!why.empty()) loss_->why = std::move(why);
  loss_->cuts_paste |= cuts_paste;
  sight_.renew();
}

void Typing::lose_in(const PaneKey& pane, bool cuts_paste) {
  if (terminal_ == pane) return lose({}, cuts_paste);
  unread_[pane].cuts_paste |= cuts_paste;
}

std::optional<std::string> Typing::notice(std::string_view now) const {
  if (!loss_) return std::nullopt;
  std::string text = with_lost_input(now.empty() ? loss_->why : std::string(now));
  if (loss_->cuts_paste) text += " Если оболочка молчит, нажмите Ctrl+C.";
  return text;
}

static constexpr std::string_view lost_input = "Последний ввод мог не дойти.";

std::string with_lost_input(std::string text) {
  if (tells_of_lost_input(text)) return text;
  if (!text.empty()) text += text.ends_with('.') ? " " : ". ";
  return text.append(lost_input);
}

bool tells_of_lost_input(std::string_view text) {
  return text.ends_with(lost_input);
}

}  // namespace corvel
