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

bool is_enter(const InputItem& item) {
  if (auto* typed = std::get_if<TypedInput>(&item)) return typed->text.starts_with('\r');
  auto* key = std::get_if<PressedKey>(&item);
  return key && is_enter(key->keystroke);
}

/// What follows is for something else.
bool leads_on(const InputItem& item) {
  return std::holds_alternative<PaneStep>(item) || std::holds_alternative<PaneSearch>(item) ||
         std::holds_alternative<PauseToggle>(item);
}

}  // namespace

// ---- Keys ----

void Typing::press(const vantor::KeyPress& key, vantor::Instant now) {
  ahead_.takes_key(now, is_enter(key.keystroke));
  is_repeat_ = key.is_held;
  const bool is_seen = loss_ && loss_->is_seen && !is_repeat_;
  // An input method needs several keys for a text.
  is_informed_ = is_seen && (ahead_.follows_pause() || is_informed_);
  if (is_repeat_) return;
  key_ = key.keystroke.key;
  pressed_at_ = place_;
}

void Typing::turn() {
  ++place_;
  ahead_.end();
}

void Typing::interrupt(bool is_at_terminal, vantor::Instant now) {
  if (!ahead_.goes_on(now)) ahead_for_ = is_at_terminal ? Meant::Terminal : Meant::Elsewhere;
  ahead_.begin(now);
}

// ---- What is typed into the terminal ----

std::optional<InputItem> Typing::take(InputItem item, vantor::Instant now) {
  const bool is_ahead = ahead_.is_ahead();
  if (is_ahead && ahead_for_ == Meant::Elsewhere) return std::nullopt;
  if (loss_ && !ends_loss(item)) return std::nullopt;
  const bool waits = must_queue() && !(is_ahead && ahead_for_ == Meant::Nobody);
  if (!waits && !is_ahead) return item;
  if (!waits || has_old_input(now)) {
    if (!is_release(item)) lose({});
    return std::nullopt;
  }
  if (queue_.empty()) waits_since_ = now;
  queue_.push_back(std::move(item));
  return std::nullopt;
}

std::optional<InputItem> Typing::take_step(InputItem step, vantor::Instant now) {
  turn();
  if (!must_queue()) return step;
  leave_loss();
  if (queue_.empty()) waits_since_ = now;
  if (!awaits_another()) chosen_at_ = now;
  queue_.push_back(std::move(step));
  return std::nullopt;
}

bool Typing::ends_loss(const InputItem& item) {
  if (!is_informed_ || is_release(item)) return false;
  loss_->stands_out = is_enter(item);
  is_informed_ = false;
  if (loss_->stands_out) return false;
  loss_.reset();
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

void Typing::await(Awaited what, std::string name, vantor::Instant now) {
  awaited_ = what;
  name_ = std::move(name);
  is_shared_ = false;
  chosen_at_ = now;
}

uint64_t Typing::begin(std::string name, vantor::Instant now) {
  go_to(std::nullopt);
  await(Awaited::Answer, std::move(name), now);
  return ++last_number_;
}

void Typing::begin_new_terminal(vantor::Instant now) {
  turn();
  call_off();
  go_to(std::nullopt);
  await(Awaited::NewTerminal, {}, now);
}

void Typing::begin_listed(vantor::Instant now) {
  call_off();
  go_to(std::nullopt);
  await(Awaited::Listed, {}, now);
  share_with_filter(now);
}

void Typing::share_with_filter(vantor::Instant now) {
  turn();
  interrupt(true, now);
  is_shared_ = true;
}

void Typing::search() {
  if (std::exchange(is_shared_, false)) queue_.clear();
}

void Typing::begin_return(vantor::Instant now) {
  if (!is_pending()) await(Awaited::Return, {}, now);
}

bool Typing::matches(std::optional<uint64_t> answer) const {
  return answer ? awaited_ == Awaited::Answer && *answer == last_number_ : awaits_new_terminal();
}

std::optional<std::string_view> Typing::late_terminal(vantor::Instant now) const {
  if (now - chosen_at_ < usual_time) return std::nullopt;
  if (awaits_another()) return name_;
  return std::ranges::any_of(queue_, leads_on) ? std::optional(std::string_view()) : std::nullopt;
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

void Typing::arrive(const PaneKey& pane, vantor::Instant now) {
  if (has_old_input(now)) lose({});
  awaited_ = Awaited::Nothing;
  go_to(pane);
  forget_seen();
}

bool Typing::call_off() {
  const bool held_some = !queue_.empty() || picture_;
  // The line in a terminal that was left lacks its end.
  if (held_some && terminal_) lose({});
  queue_.clear();
  picture_.reset();
  awaited_ = Awaited::Nothing;
  terminal_ ? find_loss() : loss_.reset();
  return held_some;
}

bool Typing::give_up(vantor::Instant now) {
  ahead_.begin(now);
  ahead_for_ = Meant::Nobody;
  return call_off();
}

void Typing::stay(const PaneKey& here, std::string why, vantor::Instant now) {
  const bool held_some = give_up(now);
  go_to(here);
  if (held_some) lose(std::move(why));
}

// ---- What is lost ----

void Typing::lose(std::string why, bool cuts_paste) {
  queue_.clear();
  picture_.reset();
  if (!loss_) loss_ = Loss();
  if (!why.empty()) loss_->why = std::move(why);
  loss_->cuts_paste |= cuts_paste;
  loss_->is_seen = false;
  is_informed_ = false;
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

void Typing::note_seen(vantor::Instant now) {
  if (!loss_ || std::exchange(loss_->is_seen, true)) return;
  ahead_.restart_pause(now);
}

std::string with_lost_input(std::string text) {
  constexpr std::string_view lost = "Последний ввод мог не дойти.";
  if (text.ends_with(lost)) return text;
  if (!text.empty()) text += text.ends_with('.') ? " " : ". ";
  return text.append(lost);
}

}  // namespace corvel
