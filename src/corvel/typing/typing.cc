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

bool is_enter(const vantor::Keystroke& stroke) {
  return stroke.key == "enter" || stroke.key == "return" ||
         (stroke.modifiers.control && (stroke.key == "m" || stroke.key == "j"));
}

/// Does whoever presses the key know that something is in front of the terminal? Down looks for a
/// row in a list, but Up fetches a line from the shell's history.
bool looks_around(const vantor::Keystroke& stroke) {
  return stroke.key == "escape" || stroke.key == "down";
}

/// Does the key belong to a line?
bool types(const vantor::Keystroke& stroke) {
  return !is_enter(stroke) && !stroke.modifiers.control && !looks_around(stroke);
}

/// Two ways may lead to the same terminal, and both to what was lost there.
PaneKey without_way(PaneKey pane) {
  pane.target.clear();
  return pane;
}

/// Is it a step: is what follows it for another terminal, or for a list?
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
    if (has_read && interrupted_by_ == By::List && line_ == Line::Ended) interrupted_by_.reset();
    if (was_there_) was_there_ = now - absence;
    is_key_stray_ = true;  // nobody will hear of its release
  }
  sight_.see(what, now);
}

void Typing::interrupt(By what) {
  interrupted_by_ = what;
  if (line_ == Line::Whole || what == By::UnexpectedList) line_ = Line::Torn;
  sight_.expect_new();
}

void Typing::turn() {
  is_key_stray_ = true;
  has_list_changed_ = has_step_waited_ = false;
  interrupted_by_.reset();
  line_ = has_lost() ? Line::Stale : Line::Ended;
}

// ---- Keys ----

void Typing::press(const vantor::KeyPress& key) {
  sight_.press(key.pressed_at, key.is_held);
  press_after_absence(key);
  if (!key.is_held) is_key_stray_ = false;
  if (follows_pause()) has_list_changed_ = false;
  // Nothing on a message asks for letters: whoever types them hasn't seen it.
  if (interrupted_by_ == By::Message && types(key.keystroke)) sight_.mark_unread(key.pressed_at);
  follow_line(key);
  // They have read what came, and go on there. A message stays until it is answered.
  if (interrupted_by_ != By::Message && line_ != Line::Torn && sight_.has_read())
    interrupted_by_.reset();
}

/// Whoever comes back goes on as if they had never been away, or presses Enter to see whether the
/// shell is alive. What came meanwhile they haven't seen, however long it was in view. Where the
/// terminal is in front again, the key does what they mean.
void Typing::press_after_absence(const vantor::KeyPress& key) {
  const vantor::Instant last = std::exchange(was_there_, key.pressed_at).value_or(key.pressed_at);
  const bool was_away = key.pressed_at - last >= absence;
  if (was_away && interrupted_by_ && !sight_.has_read_terminal() && !looks_around(key.keystroke))
    sight_.mark_unread(key.pressed_at);
}

void Typing::follow_line(const vantor::KeyPress& key) {
  const vantor::Keystroke& stroke = key.keystroke;
  if (is_enter(stroke)) return end_line(key.pressed_at);
  if (types(stroke)) {
    if (line_ != Line::Torn) line_ = is_blind() ? Line::Torn : Line::Whole;
  } else if (interrupted_by_ && stroke.key == "down") {
    line_ = Line::Ended;  // they look at the list that came, and are done with their line
  }
}

/// The Enter of a line that lacks something is dropped, because from here on what is in view counts
/// as unread. Whoever pressed it without a look probably presses it again: the line is Stale then,
/// and that Enter is dropped, too.
void Typing::end_line(vantor::Instant when) {
  const bool lacks_something = line_ == Line::Torn || line_ == Line::Stale;
  line_ = lacks_something && is_blind() ? Line::Stale : Line::Ended;
  if (lacks_something) sight_.mark_unread(when);
}

void Typing::note_text() {
  if (line_ != Line::Torn) line_ = Line::Whole;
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

/// Has the user read of the loss? Not while the terminal is away, where nobody sees its line. Once
/// they have, it is forgotten, but for a line that lacks something: its Enter must still find it.
bool Typing::passes_loss(const InputItem& item) {
  if (is_release(item) || is_pending()) return false;
  const bool has_read = sight_.has_read_terminal();
  const auto* key = std::get_if<PressedKey>(&item);
  const bool clears = key && clears_line(key->keystroke);
  if (clears) line_ = Line::Ended;
  if (has_read && line_ != Line::Torn) losses_.erase(terminal_);
  return has_read || clears;  // Ctrl+C stops a program at any time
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
  if (losses_.contains(terminal_)) return;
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
    has_step_waited_ = leads_on(item);
    if (!step) return item;
    walk.steps += *step;
  }
  return walk.steps != 0 ? std::optional<InputItem>(walk) : std::nullopt;
}

// ---- Steps ----

bool Typing::drops_step(bool is_covered) {
  if (!interrupted_by_) return false;
  // Whoever has typed on after a loss may only have looked at the keyboard.
  const bool types_on = line_ == Line::Torn && has_lost();
  if (follows_pause() && sight_.has_read() && !types_on) return false;
  if (!is_covered || types_on) lose_step();
  return true;
}

/// What the user does next would be for a place where they aren't.
void Typing::lose_step() {
  if (!interrupted_by_) interrupted_by_ = By::List;
  lose({});
  line_ = Line::Stale;  // the step has ended their line, and a part of it may still stand there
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
  if (!std::exchange(has_step_waited_, false)) chosen_at_ = now;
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
  change_list(now);  // steps skip a server while it is away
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
  const PaneKey here = without_way(pane);
  const bool came_too_late = is_too_old(now);
  // What was lost on the way is missing here. If steps were among it, or this terminal only came
  // back, the user may believe to be in another one.
  auto lost = losses_.extract(std::nullopt);
  const bool is_meant = awaits_another() && !lost;
  if (lost && is_pending()) {
    lost.key() = here;
    losses_.insert(std::move(lost));
  }
  if (is_in_front && (is_meant || interrupted_by_ == By::Message)) interrupted_by_.reset();
  awaited_ = Awaited::Nothing;
  terminal_ = here;
  if (came_too_late) lose({});
  if (line_ == Line::Ended && has_lost()) line_ = Line::Stale;
  sight_.expect_new();
}

void Typing::call_off() {
  // Where the terminal only had to come back, a line begun there lacks its end.
  if (has_queue() || picture_) drop_input();
  awaited_ = Awaited::Nothing;
  if (losses_.erase(std::nullopt)) has_untold_loss_ = true;  // its notice goes with it
}

void Typing::give_up() {
  interrupt(By::List);
  call_off();
}

void Typing::stay(const PaneKey& here, std::string why, vantor::Instant now) {
  const bool is_lost = has_queue() || has_lost();
  give_up();
  arrive(here, true, now);
  if (is_lost) lose({std::move(why)});
}

void Typing::lose_server(SlotId server, bool may_return, vantor::Instant now) {
  const bool was_leaving = awaits_another();
  const bool is_lost = was_leaving && (has_queue() || has_lost());
  if (was_leaving) {
    give_up();
  } else if (!may_return) {
    call_off();
  }
  if (!may_return) return;
  begin_return(server, now);
  if (is_lost) lose({});  // they read of it there, as in stay()
}

// ---- A picture on its way ----

void Typing::begin_picture(std::shared_ptr<PicturePaste> picture, vantor::Instant now) {
  picture_ = std::move(picture);
  pasted_at_ = now;
}

// ---- What is lost ----

static void add(Typing::Loss more, Typing::Loss& known) {
  if (!more.why.empty()) known.why = std::move(more.why);
  known.cuts_paste |= more.cuts_paste;
}

/// Drops all that waits, and remembers that the terminal lacks something.
void Typing::drop_input() {
  has_untold_loss_ = true;
  queue_.clear();
  picture_.reset();
  if (line_ == Line::Whole) line_ = Line::Torn;
  if (losses_.try_emplace(terminal_).second) sight_.expect_new();  // the notice
}

void Typing::lose(Loss loss) {
  // Their steps are lost, too, and they aren't where they believe to be.
  if (!interrupted_by_ && has_steps()) interrupted_by_ = By::List;
  drop_input();
  if (line_ == Line::Ended) line_ = Line::Stale;
  sight_.expect_new();
  add(std::move(loss), losses_[terminal_]);
}

void Typing::lose_in(const PaneKey& pane, Loss loss) {
  if (terminal_ == without_way(pane)) return lose(std::move(loss));
  add(std::move(loss), losses_[without_way(pane)]);
}

const Typing::Loss* Typing::loss() const {
  auto found = losses_.find(terminal_);
  return found != losses_.end() && !has_steps() ? &found->second : nullptr;
}

bool Typing::notice_stands_out() const {
  return has_lost() && line_ == Line::Ended;
}

std::optional<std::string> Typing::notice(std::string_view trouble) const {
  const Loss* loss = this->loss();
  if (!loss) return std::nullopt;
  std::string text = with_lost_input(trouble.empty() ? loss->why : std::string(trouble));
  if (loss->cuts_paste) text += " Если оболочка молчит, нажмите Ctrl+C.";
  return text;
}

bool clears_line(const vantor::Keystroke& stroke) {
  return stroke.modifiers.control && (stroke.key == "c" || stroke.key == "u");
}

std::string with_lost_input(std::string text) {
  constexpr std::string_view lost_input = "Последний ввод мог не дойти.";
  if (text.ends_with(lost_input)) return text;
  if (!text.empty()) text += text.ends_with('.') ? " " : ". ";
  return text.append(lost_input);
}

}  // namespace corvel
