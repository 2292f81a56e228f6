/*
 * Drives a window against several simulated machines by keystrokes, and judges each line that
 * their shells run. Typed text gathers in line_; enter() files it in lines_ with the current aim,
 * and judge() looks there for whatever runs. An aim is a set of shells, not one, since whoever
 * steps without looking can't be sure where they land. Time moves in pass(), which keeps the
 * dispatcher and clock_ together and runs what later() has stored. look() reads the drawn text,
 * and look_up() brings the aim in line with it.
 */
#include "corvel/terminal_view/testing/typist.h"

#include <fmt/format.h>
#include <fmt/ranges.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <utility>

#include "platform/desktop/keyboard.h"
#include "platform/image/image.h"
#include "vantor/elements/fake/scene_text.h"

namespace corvel {

using namespace std::chrono_literals;
using Front = Typist::Seen::Front;

namespace {

/// Stands in a line for the path of a picture.
constexpr std::string_view picture_mark = "<picture>";

// Replaces the path by the mark that paste_picture() adds to line_, so that judge() can compare
// what ran with what was typed. The mark doesn't contain the path, so the loop ends.
std::string with_picture_marks(std::string line) {
  const std::string path = "~/.ondrel-paste-v1/" + std::string(32, 'a') + ".png";
  for (size_t at; (at = line.find(path)) != std::string::npos;)
    line.replace(at, path.size(), picture_mark);
  return line;
}

vantor::CopiedPicture picture() {
  auto png = platform::encode_png({.width = 1, .height = 1, .rgba = {1, 2, 3, 4}}).value();
  return {vantor::CopiedPicture::Kind::Png, {png.begin(), png.end()}};
}

void add(std::set<std::string>& all, const auto& more) {
  all.insert(more.begin(), more.end());
}

}  // namespace

Typist::Typist() {
  auto build = [&](const char* name, const std::vector<std::string>& shells) {
    machines_.push_back(std::make_unique<FarShells>(name, shells, clock_));
    machines_.back()->ran = [this](const std::string& shell, const std::string& line) {
      judge(shell, line);
    };
  };
  build("home", {"apple", "birch"});
  build("work", {"cedar", "daisy"});
  build("yard", {"elder"});
  auto open = [this](const SourceKind& source, const std::string&) -> base::Result<WorkerHandle> {
    const std::string& name = std::get<headless::LocalMux>(source).instance;
    return machine(name.empty() ? "home" : name).connect();
  };
  auto restore = [this](const std::string&, const ResumeBinding& terminal,
                        std::shared_ptr<headless::ResendStore> typed) {
    const std::string& name = std::get<headless::LocalMux>(terminal.source).instance;
    return machine(name.empty() ? "home" : name).restore(terminal.pane, std::move(typed));
  };
  desk_ = std::make_unique<Desk>(
      std::nullopt, FileViewer(),
      Servers{{headless::LocalMux{"work"}, nullptr}, {headless::LocalMux{"yard"}, nullptr}}, open,
      restore);
  pass(1s);
  EXPECT_TRUE(choose_in_palette("apple")) << look().text;
  pass(1s);
  EXPECT_EQ(look().shell, "apple") << look().text;
}

Typist::~Typist() {
  // Members are destroyed in reverse order, which would take lines_, story_ and faults_ before the
  // window. Closed here, it still finds them, as well as the machines that it is connected to.
  desk_.reset();
}

FarShells& Typist::machine(std::string_view name) const {
  return **std::ranges::find(machines_, name, [](const auto& machine) { return machine->name; });
}

FarShells& Typist::machine_in_use() const {
  const std::set<std::string> aimed = aimed_at(aim_);
  for (const auto& machine : machines_)
    for (const std::string& shell : machine->names())
      if (aimed.contains(shell)) return *machine;
  return *machines_.front();
}

// ---- Time ----

void Typist::settle() {
  vantor::FakeDispatcher& dispatcher = *desk_->platform->fake_dispatcher;
  clock_.advance(dispatcher.now() - clock_.now());
  bool goes_on = true;
  // Each round lets the window draw and the machines answer. A machine that had something to do
  // may have changed what the window shows, so another round follows.
  for (int i = 0; goes_on && i < 100; ++i) {
    dispatcher.advance(0ms);
    desk_->system->request_frame();
    dispatcher.advance(0ms);
    goes_on = false;
    // With |= each machine runs in each round; a short-circuiting || would stop at the first that
    // had work.
    for (const auto& machine : machines_) goes_on |= machine->run();
  }
  EXPECT_FALSE(goes_on) << "window and machines never come to rest";
  // The time of trouble is overwritten, so troubles_ keeps the latest, while try_emplace below
  // keeps the first time that a shell was there.
  for (const auto& machine : machines_)
    if (!machine->is_well()) troubles_[machine->name] = clock_.now();
  for (const std::string& shell : shells()) opened_.try_emplace(shell, clock_.now());
}

// Goes from one due time to the next instead of in fixed steps. With 1000 ms to pass, a machine
// due after 300 and an event after 450, it stops at 300, 450 and 1000 and settles at each, so that
// the window sees things in the order in which they happen.
void Typist::pass(Milliseconds time) {
  vantor::FakeDispatcher& dispatcher = *desk_->platform->fake_dispatcher;
  const base::Instant end = dispatcher.now() + time;
  settle();
  while (dispatcher.now() < end) {
    base::Instant next = end;
    for (const auto& machine : machines_) next = std::min(next, machine->next());
    if (!events_.empty()) next = std::min(next, events_.begin()->first);
    dispatcher.advance(std::max<base::Instant::duration>(next - dispatcher.now(), 0ms));
    clock_.advance(dispatcher.now() - clock_.now());
    // Each event is taken out of the map before it runs, so it may call later() or pass() without
    // being run again.
    while (!events_.empty() && events_.begin()->first <= clock_.now())
      events_.extract(events_.begin()).mapped()();
    settle();
  }
}

void Typist::later(Milliseconds time, std::function<void()> event) {
  events_.emplace(clock_.now() + time, std::move(event));
}

void Typist::note(std::string what) {
  const std::chrono::duration<double> time = clock_.now() - began_;
  story_.push_back(fmt::format("{:7.2f}  {}", time.count(), what));
  if (tells_at_once) fmt::print(stderr, "{}\n", story_.back());
}

std::string Typist::story() const {
  return fmt::format("{}", fmt::join(story_, "\n"));
}

// ---- Hands ----

void Typist::press(std::string_view keys, uint32_t code) {
  const vantor::Keystroke key = vantor::Keystroke::parse(keys).value();
  const vantor::PlatformKeyScope scope(
      {vantor::PlatformKey::Kind::VirtualKey, code, key.modifiers});
  desk_->system->input(vantor::KeyPress{.keystroke = key});
  pass(key_time);
  desk_->system->input(vantor::KeyRelease{.keystroke = key});
}

void Typist::strike(char letter) {
  const vantor::Keystroke key{.key = letter == ' ' ? "space" : std::string(1, letter),
                              .key_char = std::string(1, letter)};
  const auto code = static_cast<uint32_t>(std::toupper(static_cast<unsigned char>(letter)));
  const vantor::PlatformKeyScope scope({vantor::PlatformKey::Kind::VirtualKey, code, {}});
  const bool types = desk_->system->input(vantor::KeyPress{.keystroke = key}).propagate;
  if (types && desk_->system->input_handler)
    desk_->system->input_handler->insert_text(std::nullopt, std::string(1, letter));
  pass(key_time);
  desk_->system->input(vantor::KeyRelease{.keystroke = key});
}

/// Whoever comes back to a line that they have left clears it first, also where they only may:
/// after a step back from a terminal that they have never seen.
void Typist::begin_line() {
  // Looks only once after each aim_at(). With birch in left_ and an aim of birch or cedar, Ctrl+U
  // is pressed, since birch may be the one. An empty aim can be any shell, so there any line left
  // behind is reason enough.
  if (!std::exchange(is_new_here_, false)) return;
  const std::set<std::string> here = aimed_at(aim_);
  if ((here.empty() && !left_.empty()) ||
      std::ranges::any_of(here, [&](const auto& shell) { return left_.contains(shell); }))
    press("ctrl-u", 'U');
}

void Typist::type(std::string_view text) {
  begin_line();
  note(fmt::format("types «{}» for {}", text, fmt::join(aimed_at(aim_), " or ")));
  line_ += text;
  for (char letter : text) strike(letter);
}

void Typist::paste(const std::string& text) {
  begin_line();
  note(fmt::format("pastes «{}»", text));
  line_ += text;
  desk_->platform->clipboard = vantor::ClipboardItem::from_text(text);
  ++desk_->platform->clipboard_number;
  press("ctrl-v", 'V');
}

void Typist::paste_picture() {
  begin_line();
  note("pastes a picture");
  line_ += picture_mark;
  desk_->platform->clipboard.reset();
  desk_->platform->copied_picture = picture();
  ++desk_->platform->clipboard_number;
  press("ctrl-v", 'V');
}

void Typist::enter() {
  note(fmt::format("presses Enter after «{}»", line_));
  // Filed before the key goes out, because the shell may run the line while press() passes time,
  // and judge() has to find it. Enter on an empty line isn't filed.
  if (!line_.empty()) lines_.push_back({std::exchange(line_, {}), aim_});
  press("enter", platform::VK_RETURN);
}

/// Where a paste was cut, the window says what helps.
void Typist::clear_line(const Seen& seen) {
  note("clears the line");
  line_.clear();
  if (!seen.awaits_other) left_.erase(seen.shell);
  is_new_here_ = false;
  seen.text.contains("Ctrl+C") ? press("ctrl-c", 'C') : press("ctrl-u", 'U');
}

// ---- To another shell ----

void Typist::aim_at(Aim aim) {
  // Uses the old aim, so it has to come before the new one is set. Half a line typed for birch or
  // cedar puts both into left_, as it may stand at either prompt.
  if (!line_.empty()) add(left_, aimed_at(aim_));
  line_.clear();
  aim_ = std::move(aim);
  is_new_here_ = true;
}

void Typist::step(int direction) {
  note(direction > 0 ? "presses Ctrl+Tab" : "presses Ctrl+Shift+Tab");
  Aim aim = aim_;
  // The time of the first step holds for those that follow: beside() measures troubles and new
  // shells against it. Steps are only collected here; aimed_at() works out where they lead.
  if (aim.steps.empty()) aim.since = clock_.now();
  aim.steps.push_back(direction);
  aim_at(std::move(aim));
  press(direction > 0 ? "ctrl-tab" : "ctrl-shift-tab", platform::VK_TAB);
}

// On true the palette is open with the filter typed and Enter still to be pressed. On false it may
// be left open; the next call then empties the filter instead of opening it again.
bool Typist::find_in_palette(const std::string& shell) {
  note(fmt::format("looks for {} in the palette", shell));
  if (look().front != Front::Palette) {
    press("ctrl-,", platform::VK_OEM_COMMA);
    pass(200ms);
  } else {
    pass(700ms);  // sooner, keys are for the terminal that was chosen
  }
  if (look().front != Front::Palette) return false;
  empty_filter();
  for (char letter : shell) strike(letter);
  const Seen found = look();
  return found.front == Front::Palette && !found.text.contains("Совпадений нет");
}

/// With Backspace held. What was typed for a terminal may stand there.
void Typist::empty_filter() {
  const vantor::Keystroke key{.key = "backspace"};
  auto is_empty = [this] {
    const std::string text = look().text;
    return text.contains("Поиск…") || text.contains("Найти сессию…");
  };
  for (int i = 0; i < 1000 && !is_empty(); ++i)
    desk_->system->input(vantor::KeyPress{.keystroke = key, .is_held = i > 0});
  desk_->system->input(vantor::KeyRelease{.keystroke = key});
}

bool Typist::choose_in_palette(const std::string& shell) {
  if (!find_in_palette(shell)) return false;
  note(fmt::format("chooses {}", shell));
  aim_at({.from = {shell}, .since = clock_.now()});
  press("enter", platform::VK_RETURN);
  return true;
}

void Typist::choose_in_list(const std::string& shell) {
  note(fmt::format("chooses {} in the list", shell));
  aim_at({.from = {shell}, .since = clock_.now()});
  press("ctrl-shift-o", 'O');
  for (char letter : shell) strike(letter);
  press("enter", platform::VK_RETURN);
}

bool Typist::open_new_terminal(const std::string& shell) {
  if (!find_in_palette(shell)) return false;
  note("opens a new terminal");
  for (int i = 0; i < 2; ++i) press("tab", platform::VK_TAB);  // past the button for a space
  // The name of the new shell can't be known yet, so the aim holds all that are there now, and
  // aimed_at() later takes whatever has come beyond them.
  aim_at({.from = shells(), .since = clock_.now(), .is_new = true});
  press("enter", platform::VK_RETURN);
  return true;
}

void Typist::look_into_palette() {
  note("looks into the palette");
  press("ctrl-,", platform::VK_OEM_COMMA);
  pass(300ms);
  if (look().front == Front::Palette) press("escape", platform::VK_ESCAPE);
  const Seen seen = look();
  if (seen.front != Front::Terminal) return;
  note(fmt::format("is back at {}", seen.shell));
  aim_at({.from = {seen.shell}, .since = clock_.now()});
}

void Typist::call_off() {
  pass(700ms);
  if (look().awaits_other) {
    note("calls it off");
    // Has to come before aim_at() replaces aim_. The comparison includes the time of choosing, so
    // only lines entered since that choice are marked, not earlier ones for the same shell.
    // judge() blames those that still run.
    for (Line& line : lines_) line.is_called_off |= line.aim == aim_;
    aim_at({});
    press("escape", platform::VK_ESCAPE);
  }
  look_up();
}

void Typist::end_shell() {
  type("exit");
  enter();
  // An empty aim leads to no shell: a line entered from here on is a fault wherever it runs, and
  // missing() passes over it.
  aim_at({});
}

// ---- Where that is ----

std::set<std::string> Typist::shells() const {
  std::set<std::string> all;
  for (const auto& machine : machines_) add(all, machine->names());
  return all;
}

/// Steps may pass over a machine that isn't there, and over a shell that is too new or has ended.
std::set<std::string> Typist::beside(const std::string& shell, int direction,
                                     base::Instant since) const {
  struct Place {
    std::string shell;
    bool may_be_skipped;
  };
  std::vector<Place> places;
  for (const auto& machine : machines_) {
    auto trouble = troubles_.find(machine->name);
    // Trouble seen up to a second before the first step, or at any time after it, may have made
    // the step pass over this machine.
    const bool was_away = trouble != troubles_.end() && trouble->second + 1s >= since;
    const std::vector<std::string> there = machine->names();
    for (const std::string& name : machine->all_names()) {
      const auto opened = opened_.find(name);
      const bool is_newer = opened == opened_.end() || opened->second >= since;
      const bool has_ended = std::ranges::count(there, name) == 0;
      places.push_back({name, was_away || is_newer || has_ended});
    }
  }
  std::set<std::string> found;
  const auto count = static_cast<int>(places.size());
  const auto here =
      static_cast<int>(std::ranges::find(places, shell, &Place::shell) - places.begin());
  for (int i = 1; here < count && i <= count; ++i) {
    // Goes round the ring, and i * count keeps the index from going negative: from place 0 of 5,
    // one step back is (0 - 1 + 5) % 5 = 4. Forward from birch, cedar is the whole answer if it
    // was surely there; if it may be skipped, daisy is added, and so on until a place that can't
    // be.
    const Place& place = places[static_cast<size_t>((here + direction * i + i * count) % count)];
    found.insert(place.shell);
    if (!place.may_be_skipped) break;
  }
  return found;
}

std::set<std::string> Typist::aimed_at(const Aim& aim) const {
  // Worked out anew at each call, so trouble noted after a step still widens an older aim. Each
  // step turns the set into the neighbours of all its shells: two steps forward from apple give
  // cedar, but if birch may be skipped, the first gives birch and cedar, and the second cedar and
  // daisy.
  std::set<std::string> shells = aim.from;
  if (aim.is_new) {
    for (const auto& machine : machines_) add(shells, machine->all_names());
    for (const std::string& known : aim.from) shells.erase(known);
  }
  for (int direction : aim.steps) {
    std::set<std::string> next;
    for (const std::string& shell : shells) next.merge(beside(shell, direction, aim.since));
    shells = std::move(next);
  }
  return shells;
}

// ---- Eyes ----

Typist::Seen Typist::look() {
  settle();
  Seen seen{.text = describe(*desk_->system->last_scene, *desk_->system->atlas)};
  auto shows = [&](std::string_view text) { return seen.text.contains(text); };
  seen.tells_loss = shows("Последний ввод мог не дойти");
  seen.awaits_other = shows("Открытие терминала");
  for (const std::string& shell : shells())
    if (shows(shell + "$")) seen.shell = shell;
  // The first match counts. A prompt is tried last, because it says nothing about what may stand
  // in front of the terminal.
  if (desk_->system->title.starts_with("Настройки")) {
    seen.front = Front::Palette;
  } else if (shows("К терминалу · Esc") || shows("К серверам · Esc")) {
    seen.front = shows("Новый терминал") ? Front::Message : Front::Wait;
  } else if (shows("Панели")) {
    seen.front = Front::List;
  } else if (!seen.shell.empty() || (seen.awaits_other && !aim_.from.empty())) {
    seen.front = Front::Terminal;
  }
  return seen;
}

void Typist::leave(const Seen& seen, bool has_tried) {
  constexpr const char* names[] = {"a terminal", "the list",  "the palette",
                                   "a message",  "a message", "nothing"};
  note(fmt::format("sees {}", names[static_cast<int>(seen.front)]));
  if (seen.front == Front::Wait || seen.front == Front::Nothing) return pass(1s);
  const bool is_way_out = seen.front == Front::Message && !seen.text.contains("К терминалу");
  if (!has_tried && !is_way_out) return press("escape", platform::VK_ESCAPE);
  for (const std::string& shell : shells())
    if (choose_in_palette(shell)) return;
}

void Typist::look_up(Milliseconds pause) {
  pass(pause);
  for (int i = 0; i < 100; ++i) {
    const Seen seen = look();
    if (seen.front != Front::Terminal) {
      // With an empty aim, whichever terminal is seen next counts as elsewhere, and its line is
      // cleared before anything is typed there.
      aim_at({});
      leave(seen, i % 4 == 3);
      pass(700ms);
      continue;
    }
    note(fmt::format("sees {}{}{}", seen.shell, seen.tells_loss ? ", where something was lost" : "",
                     seen.awaits_other ? ", and that another is on its way" : ""));
    // Whoever has left something else with Escape is here, whatever is still on its way.
    const bool is_expecting = seen.awaits_other && !aim_.from.empty();
    const bool is_elsewhere = !is_expecting && !aimed_at(aim_).contains(seen.shell);
    if (is_elsewhere) aim_at({.from = {seen.shell}, .since = clock_.now()});
    // Written directly, not through aim_at(): in the right terminal the aim only narrows to the
    // shell that is seen, and an unfinished line stays in line_ instead of counting as left
    // behind.
    if (!is_expecting) aim_ = {.from = {seen.shell}, .since = clock_.now()};
    if (!seen.tells_loss && !is_elsewhere) return;
    if (seen.tells_loss) pass(700ms);
    clear_line(seen);
    if (!seen.tells_loss) return;
  }
  blame("there is no way back to a terminal: " + look().text);
}

// ---- The judge ----

void Typist::judge(const std::string& shell, std::string line) {
  line = with_picture_marks(std::move(line));
  note(fmt::format("          {} runs «{}»", shell, line));
  // The line exit may be typed many times, so a run is matched with an entry that hasn't run yet
  // and was meant for this shell. Any other text is matched with its first entry, so such lines
  // have to differ within a story: make entered twice and run twice is blamed as once more.
  auto is_typed = [&](const Line& typed) {
    return typed.text == line &&
           (line != "exit" || (typed.runs == 0 && aimed_at(typed.aim).contains(shell)));
  };
  auto typed = std::ranges::find_if(lines_, is_typed);
  std::string fault;
  if (typed == lines_.end()) {
    fault = "which nobody typed";
  } else if (const auto aimed = aimed_at(typed->aim); !aimed.contains(shell)) {
    fault = fmt::format("which was typed for {}", fmt::join(aimed, " or "));
  } else if (typed->is_called_off) {
    fault = "which was called off";
  } else if (++typed->runs > 1) {
    fault = "once more";
  }
  if (fault.empty()) return;
  blame(fmt::format("{} runs «{}», {}", shell, line, fault));
}

void Typist::blame(std::string what) {
  note("          ^ " + what);
  faults_ += what + "\n";
}

std::vector<std::string> Typist::missing() const {
  std::vector<std::string> missing;
  for (const Line& line : lines_)
    if (line.runs == 0 && !aimed_at(line.aim).empty()) missing.push_back(line.text);
  return missing;
}

}  // namespace corvel
