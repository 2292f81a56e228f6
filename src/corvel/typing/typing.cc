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

bool is_enter(const vantor::Keystroke& stroke) {
  return stroke.key == "enter" || stroke.key == "return" ||
         (stroke.modifiers.control && (stroke.key == "m" || stroke.key == "j"));
}

/// Does the key belong to a line? Down is pressed by whoever looks for a row in a list.
bool types(const vantor::Keystroke& stroke) {
  return !is_enter(stroke) && !stroke.modifiers.control && stroke.key != "escape" &&
         stroke.key != "down";
}

/// Does it type or choose something? Other keys do no harm to whoever hasn't looked.
bool acts(const vantor::Keystroke& stroke) {
  const bool pastes = stroke.modifiers.control && stroke.key == "v";
  return is_enter(stroke) || types(stroke) || pastes;
}

/// Does it empty the line at a shell's prompt?
bool clears_line(const InputItem& item) {
  auto* key = std::get_if<PressedKey>(&item);
  if (!key || !key->keystroke.modifiers.control) return false;
  return key->keystroke.key == "c" || key->keystroke.key == "u";
}

/// Is what follows it for another terminal, or for a list?
bool leads_on(const InputItem& item) {
  return std::holds_alternative<PaneStep>(item) || std::holds_alternative<PaneSearch>(item) ||
         std::holds_alternative<PauseToggle>(item);
}

}  // namespace

// ---- What is before the user's eyes ----

void Typing::see(Sight::At what, vantor::Instant now) {
  if (what != Sight::At::Nothing) {
    if (!was_there_) was_there_ = now;
  } else {
    // A list that they have read before they go elsewhere is nothing new when they are back.
    const bool is_here = was_there_ && now - *was_there_ < absence;
    const bool has_read = is_here && sight_.can_have_read(now);
    if (has_read && came_ == By::List && line_ == Line::Ended) came_.reset();
    if (was_there_) was_there_ = now - absence;
    is_key_stray_ = true;  // nobody will hear of its release
  }
  sight_.see(what, now);
}

void Typing::interrupt(By what) {
  came_ = what;
  if (line_ == Line::Whole || what == By::StrangeList) line_ = Line::Torn;
  sight_.renew();
}

void Typing::turn() {
  is_key_stray_ = true;
  has_list_changed_ = is_old_choice_ = false;
  came_.reset();
  line_ = has_lost() ? Line::Stale : Line::Ended;
}

// ---- Keys ----

void Typing::press(const vantor::KeyPress& key) {
  sight_.press(key.pressed_at, key.is_held);
  press_after_absence(key);
  if (!key.is_held) is_key_stray_ = false;
  if (!is_in_row()) has_list_changed_ = false;
  // Nothing on a message asks for letters: whoever types them hasn't seen it.
  if (came_ == By::Message && types(key.keystroke)) sight_.begin_anew(key.pressed_at);
  follow_line(key);
  // They know of the list, and go on there. A message is there until it is answered.
  if (came_ != By::Message && line_ != Line::Torn && !is_blind()) came_.reset();
}

/// Whoever comes back goes on as if they had never been away, or presses Enter to see whether the
/// shell is alive. What came meanwhile they haven't seen, however long it was in view. Where that
/// is no longer in front of the terminal, the key does what they mean.
void Typing::press_after_absence(const vantor::KeyPress& key) {
  const vantor::Instant last = std::exchange(was_there_, key.pressed_at).value_or(key.pressed_at);
  const bool was_away = key.pressed_at - last >= absence;
  if (was_away && came_ && !sight_.has_read_terminal() && acts(key.keystroke))
    sight_.begin_anew(key.pressed_at);
}

void Typing::follow_line(const vantor::KeyPress& key) {
  const vantor::Keystroke& stroke = key.keystroke;
  if (is_enter(stroke)) return end_line(key.pressed_at);
  if (types(stroke)) {
    if (line_ != Line::Torn) line_ = is_blind() ? Line::Torn : Line::Whole;
  } else if (came_ && stroke.key == "down") {
    line_ = Line::Ended;  // they look at the list that came, and are done with their line
  }
}

/// After a line that lacks something, what is in view has to be read once more: with that, this
/// Enter is dropped. Whoever pressed it without a look may press it again, while a part of the line
/// still stands there.
void Typing::end_line(vantor::Instant when) {
  const bool lacks_something = line_ == Line::Torn || line_ == Line::Stale;
  line_ = lacks_something && is_blind() ? Line::Stale : Line::Ended;
  if (lacks_something) sight_.begin_anew(when);
}

// ---- What is typed into the terminal ----

std::optional<InputItem> Typing::take(InputItem item, vantor::Instant now) {
  if (auto* pasted = std::get_if<PastedText>(&item))
    pasted->enters_lines ? end_line(now) : note_text();
  if (is_too_old(now)) lose({});
  if (is_interrupted() || (has_lost() && !passes_loss(item))) {
    if (!is_release(item)) drop_input();
    return std::nullopt;
  }
  if (!must_queue()) return item;
  queue(std::move(item), now);
  return std::nullopt;
}

/// Has the user read of the loss? It is forgotten then, but for a line that lacks something: its
/// Enter must still find it.
bool Typing::passes_loss(const InputItem& item) {
  if (is_release(item) || is_pending() || !sight_.has_read_terminal()) return false;
  if (clears_line(item)) line_ = Line::Ended;
  if (line_ != Line::Torn) losses_.erase(terminal_);
  return true;
}

void Typing::queue(InputItem item, vantor::Instant now) {
  if (queue_.empty()) waits_since_ = now;
  queue_.push_back(std::move(item));
}

/// A command that was typed long ago must not run when its terminal comes after all.
bool Typing::is_too_old(vantor::Instant now) const {
  return is_pending() && !queue_.empty() && now - waits_since_ >= headless::ResendStore::lifetime;
}

void Typing::put_first(std::vector<InputItem> items, vantor::Instant now) {
  if (losses_.contains(terminal_) || items.empty()) return;
  if (queue_.empty()) waits_since_ = now;
  queue_.insert(queue_.begin(), std::make_move_iterator(items.begin()),
                std::make_move_iterator(items.end()));
}

std::optional<InputItem> Typing::take_next() {
  PaneWalk walk;
  while (!must_queue() && !queue_.empty()) {
    const std::optional<int64_t> step = step_of(queue_.front());
    if (!step && walk.steps != 0) break;
    if (!leads_on(queue_.front()) && losses_.contains(terminal_)) {
      lose({});  // what was typed behind something that is missing there
      break;
    }
    InputItem item = std::move(queue_.front());
    queue_.pop_front();
    is_old_choice_ = leads_on(item);
    if (!step) return item;
    walk.steps += *step;
  }
  return walk.steps != 0 ? std::optional<InputItem>(walk) : std::nullopt;
}

// ---- Steps ----

bool Typing::drops_step() {
  if (!came_) return false;
  // Whoever has typed on after a loss may only have looked at the keyboard.
  const bool types_on = line_ == Line::Torn && has_lost();
  const bool has_looked = !is_in_row() && sight_.has_read() && !types_on;
  if (!has_looked) lose_step();
  return !has_looked;
}

/// What the user does next would be for a place where they aren't.
void Typing::lose_step() {
  if (!came_) came_ = By::List;
  lose({});
  line_ = Line::Stale;  // the step has led them out of it
}

std::optional<InputItem> Typing::take_step(InputItem step, vantor::Instant now) {
  turn();
  if (!must_queue()) return step;
  if (!awaits_another()) chosen_at_ = now;
  queue(std::move(step), now);
  return std::nullopt;
}

bool Typing::has_steps() const {
  return std::ranges::any_of(queue_, leads_on);
}

// ---- The terminal that is on its way ----

void Typing::await(Awaited what, SlotId server, std::optional<std::string> name,
                   vantor::Instant now) {
  losses_.erase(std::nullopt);  // what was typed for a terminal that never came
  awaited_ = what;
  server_ = server;
  name_ = std::move(name);
  if (!std::exchange(is_old_choice_, false)) chosen_at_ = now;
}

uint64_t Typing::begin(SlotId server, std::optional<std::string> name, vantor::Instant now) {
  terminal_.reset();
  await(Awaited::Answer, server, std::move(name), now);
  return ++last_number_;
}

void Typing::begin_new_terminal(SlotId server, vantor::Instant now) {
  turn();
  call_off();
  terminal_.reset();
  await(Awaited::NewTerminal, server, "", now);
}

void Typing::begin_listed(SlotId server, vantor::Instant now) {
  begin_new_terminal(server, now);
  awaited_ = Awaited::Listed;
}

void Typing::begin_return(SlotId server, vantor::Instant now) {
  if (is_pending()) return;
  await(Awaited::Return, server, {}, now);
  change_list(now);  // steps pass a machine by while it is away
}

bool Typing::matches(std::optional<uint64_t> answer) const {
  return answer ? awaited_ == Awaited::Answer && *answer == last_number_ : awaits_new_terminal();
}

std::optional<std::string_view> Typing::late_terminal(vantor::Instant now) const {
  if (now - chosen_at_ < usual_time) return std::nullopt;
  if (awaits_another() && name_) return *name_;
  return has_steps() ? std::optional(std::string_view()) : std::nullopt;
}

void Typing::arrive(const PaneKey& pane, bool is_in_front, vantor::Instant now) {
  const bool came_too_late = is_too_old(now);
  // What was lost on the way to it is missing there. Steps may be among that: the user may then
  // believe to be in another terminal, as they may when this one only came back.
  auto lost = losses_.extract(std::nullopt);
  const bool is_meant = awaits_another() && !lost;
  if (lost && is_pending()) {
    lost.key() = pane;
    losses_.insert(std::move(lost));
  }
  if (is_in_front && (is_meant || came_ == By::Message)) came_.reset();
  awaited_ = Awaited::Nothing;
  terminal_ = pane;
  if (came_too_late) lose({});
  if (line_ == Line::Ended && has_lost()) line_ = Line::Stale;
  sight_.renew();
}

bool Typing::call_off() {
  const bool held_some = has_queue() || picture_;
  if (held_some) drop_input();  // what they had typed into the terminal before lacks its end
  awaited_ = Awaited::Nothing;
  return losses_.erase(std::nullopt) || held_some;
}

bool Typing::give_up() {
  interrupt(By::List);
  return call_off();
}

void Typing::stay(const PaneKey& here, std::string why, vantor::Instant now) {
  arrive(here, true, now);
  if (give_up()) lose(std::move(why));
}

bool Typing::lose_server(SlotId server, bool may_return, vantor::Instant now) {
  const bool has_lost = awaits_another() ? give_up() : !may_return && call_off();
  if (!may_return) return has_lost;
  begin_return(server, now);
  if (has_lost) lose({});
  return has_lost;
}

// ---- A picture on its way ----

void Typing::begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now) {
  picture_ = std::move(picture);
  pasted_at_ = now;
}

// ---- What is lost ----

/// What the user types now, and what they have typed before and still waits.
void Typing::drop_input() {
  queue_.clear();
  picture_.reset();
  if (line_ == Line::Whole) line_ = Line::Torn;
  if (losses_.try_emplace(terminal_).second) sight_.renew();
}

void Typing::lose(std::string why, bool cuts_paste) {
  // Their steps are lost, too, and they aren't where they believe to be.
  if (!came_ && has_steps()) came_ = By::List;
  drop_input();
  if (line_ == Line::Ended) line_ = Line::Stale;
  sight_.renew();
  Loss& loss = losses_[terminal_];
  if (!why.empty()) loss.why = std::move(why);
  loss.cuts_paste |= cuts_paste;
}

void Typing::lose_in(const PaneKey& pane, bool cuts_paste) {
  if (terminal_ == pane) return lose({}, cuts_paste);
  losses_[pane].cuts_paste |= cuts_paste;
}

const Typing::Loss* Typing::loss() const {
  auto found = losses_.find(terminal_);
  return found != losses_.end() && !has_steps() ? &found->second : nullptr;
}

std::optional<std::string> Typing::notice(std::string_view now) const {
  const Loss* loss = this->loss();
  if (!loss) return std::nullopt;
  std::string text = with_lost_input(now.empty() ? loss->why : std::string(now));
  if (loss->cuts_paste) text += " Если оболочка молчит, нажмите Ctrl+C.";
  return text;
}

std::string with_lost_input(std::string text) {
  constexpr std::string_view lost_input = "Последний ввод мог не дойти.";
  if (text.ends_with(lost_input)) return text;
  if (!text.empty()) text += text.ends_with('.') ? " " : ". ";
  return text.append(lost_input);
}

}  // namespace corvel
