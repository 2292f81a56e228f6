// Stories of a toddler at the desk, who presses any key and clicks on whatever is there, while
// connections hang, break and come back. Nothing may break, and whoever takes over finds to a
// terminal that works.
//
//   CORVEL_TODDLER=17 corvel_terminal_view_test --gtest_filter=Toddler.*       tells one story
//   CORVEL_TODDLER=1-5000 ...                                                  tries many
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "corvel/speech/turn_shared.h"
#include "corvel/terminal_view/testing/story.h"
#include "platform/desktop/keyboard.h"
#include "platform/os/testing/stand_in.h"
#include "platform/sound/microphones.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using Milliseconds = std::chrono::milliseconds;

// The name carries the modifiers, the code doesn't: tab and shift-tab share VK_TAB. A pair has to
// fit, as press() is given both.
struct Key {
  std::string_view name;
  uint32_t code;
};

/// Everybody finds these.
const std::vector<Key> first_keys = {
    {"enter", platform::VK_RETURN},     {"escape", platform::VK_ESCAPE},
    {"ctrl-,", platform::VK_OEM_COMMA}, {"up", platform::VK_UP},
    {"down", platform::VK_DOWN},
};
/// More that type nothing.
const std::vector<Key> more_keys = {
    {"tab", platform::VK_TAB},
    {"shift-tab", platform::VK_TAB},
    {"left", platform::VK_LEFT},
    {"right", platform::VK_RIGHT},
    {"home", platform::VK_HOME},
    {"end", platform::VK_END},
    {"pageup", platform::VK_PRIOR},
    {"pagedown", platform::VK_NEXT},
    {"shift-pageup", platform::VK_PRIOR},
    {"backspace", platform::VK_BACK},
    {"delete", platform::VK_DELETE},
    {"insert", platform::VK_INSERT},
    {"f1", platform::VK_F1},
    {"f2", platform::VK_F1 + 1},
    {"ctrl-tab", platform::VK_TAB},
    {"ctrl-shift-tab", platform::VK_TAB},
    {"ctrl-shift-o", 'O'},
    {"ctrl-shift-n", 'N'},
    {"ctrl-shift-s", 'S'},
    {"ctrl-shift-c", 'C'},
    {"ctrl-c", 'C'},
    {"ctrl-v", 'V'},
    {"alt-v", 'V'},
    {"ctrl-space", platform::VK_SPACE},
    {"ctrl-shift-space", platform::VK_SPACE},
    {"ctrl-=", platform::VK_OEM_PLUS},
    {"ctrl--", platform::VK_OEM_MINUS},
    {"ctrl-0", '0'},
};

struct TwoHeadsets final : platform::Microphones {
  base::Result<std::vector<platform::Microphone>> list() override {
    return std::vector<platform::Microphone>{{"Red headset", "red"}, {"Blue headset", "blue"}};
  }
};

// Tells one random story: tell() sets the pace and the keys, lets trouble begin, follows up to 249
// whims and hands over to end(), where a line must still run. The whims use press() and strike(),
// not the Typist's type() and enter(), so they leave its line_ and lines_ untouched. Once
// has_left() is true, the story ends as a good one.
class ToddlerStory : public Story {
 public:
  explicit ToddlerStory(uint32_t number) : Story(number) {
    // Takes the place of the callback that the Typist set, so judge() isn't asked: it would blame
    // each line that random keys bring about. last_run_ keeps shell and line together, such as
    // "elder make".
    for (const auto& machine : typist_.machines())
      machine->ran = [this](const std::string& shell, const std::string& line) {
        last_run_ = fmt::format("{} {}", shell, line);
      };
  }

  /// What went wrong; empty where all went well.
  std::string tell() {
    typist_.key_time = Milliseconds(10 + below(100));
    // Draws 1 to 12 keys, perhaps the same one more than once, which makes it likelier. There is
    // at least one, as any_key() needs.
    for (int more = 1 + below(12); more > 0; --more) keys_.push_back(one_of(more_keys));
    // The palette shows more of a server that is alone.
    if (is_chosen(40)) leave_one_server();
    // Only stored here: it begins while the whims pass time, within the first 10 seconds of the
    // story's clock.
    typist_.later(Milliseconds(below(10'000)), [this] { begin_trouble(); });
    for (int left = 50 + below(200); left > 0 && !has_left(); --left) do_something();
    return end();
  }

 private:
  void leave_one_server() {
    typist_.note("only home can be reached");
    for (const auto& machine : typist_.machines())
      if (machine->name != "home") machine->cut();
  }

  // ---- What they do ----

  void do_something() {
    struct Whim {
      int chance;
      void (ToddlerStory::*follow)();
    };
    // The chances add up to 100, to match the draw below; a new whim has to take its share from
    // others, or the last ones would be reached too seldom or never. A draw of 73 goes to 32 after
    // the keys and 2 after the clicks, and -3 makes it a word to type.
    static constexpr Whim whims[] = {
        {41, &ToddlerStory::press_key},
        {30, &ToddlerStory::click_text},
        {5, &ToddlerStory::type_word},
        {2, &ToddlerStory::run_program},
        {1, &ToddlerStory::compose},
        {3, &ToddlerStory::drag},
        {1, &ToddlerStory::drag_files},
        {3, &ToddlerStory::turn_wheel},
        {2, &ToddlerStory::hold_key},
        {2, &ToddlerStory::resize},
        {2, &ToddlerStory::copy_something},
        {1, &ToddlerStory::go_to_other_window},
        {1, &ToddlerStory::change_daylight},
        {3, &ToddlerStory::let_others_work},
        {3, &ToddlerStory::wait},
    };
    int chance = below(100);
    for (const Whim& whim : whims) {
      chance -= whim.chance;
      if (chance < 0) return (this->*whim.follow)();
    }
  }

  const Key& any_key() { return one_of(is_chosen(60) ? first_keys : keys_); }
  void press_key() {
    const Key& key = any_key();
    typist_.note(fmt::format("presses {}", key.name));
    typist_.press(key.name, key.code);
  }
  void hold_key() {
    const Key& key = any_key();
    typist_.note(fmt::format("holds {}", key.name));
    // No release follows these repeats here; the typist's press() below ends with one, so the key
    // doesn't stay down for the next whim.
    for (int times = 2 + below(20); times > 0; --times) desk().press(key.name, key.code, true);
    typist_.press(key.name, key.code);
  }
  void type_word() {
    static const std::vector<std::string> words = {"http://a.b/c", "/etc/hosts:3", "$x^2$", "  "};
    const std::vector<std::string> shells = one_of(typist_.machines())->names();
    // A machine may have no shell left, and one_of() needs something to choose from.
    const bool is_shell = is_chosen(50) && !shells.empty();
    type(is_shell ? one_of(shells) : is_chosen(50) ? word() : one_of(words));
  }
  void type(const std::string& text) {
    typist_.note(fmt::format("types «{}»", text));
    for (char letter : text) typist_.strike(letter);
  }
  /// Where there is a shell.
  void run_program() {
    type(is_chosen(30) ? "exit" : "ask");
    typist_.press("enter", platform::VK_RETURN);
  }
  void compose() {
    typist_.note("composes a character");
    if (!desk().system->input_handler) return;
    desk().system->input_handler->set_composition({}, "ni", {});
    is_chosen(30) ? click_text() : typist_.pass(typist_.key_time);
    // Asked for again, because the click or the time in between may have taken the input handler
    // away.
    if (desk().system->input_handler) desk().system->input_handler->insert_text({}, "你");
  }

  void click_text() {
    std::vector<Text> texts = texts_in(desk().seen());
    if (texts.empty() || is_chosen(5)) return click(any_place());
    auto is_new = [this](const Text& text) { return !clicked_.contains(text.text); };
    const bool has_known = !std::ranges::all_of(texts, is_new);
    // Half the time only texts clicked before stay in the choice. has_known makes sure that at
    // least one is left.
    if (has_known && is_chosen(50)) std::erase_if(texts, is_new);
    const Text& text = one_of(texts);
    clicked_.insert(text.text);
    typist_.note(fmt::format("clicks on «{}»", text.text));
    click(text.place, {.control = is_chosen(20)});
  }
  void click(vantor::Point place, vantor::Modifiers held = {}) {
    desk().system->input(vantor::PointerMove{.position = place, .modifiers = held});
    desk().click(place, held);
    typist_.pass(typist_.key_time);
  }
  vantor::Point any_place() {
    const vantor::Size size = desk().system->window_bounds.bounds.size;
    return {static_cast<float>(below(static_cast<int>(size.width))),
            static_cast<float>(below(static_cast<int>(size.height)))};
  }
  void drag() {
    const vantor::Point from = any_place(), to = any_place();
    typist_.note(fmt::format("drags from {},{} to {},{}", from.x, from.y, to.x, to.y));
    vantor::FakeWindowState& window = *desk().system;
    window.input(vantor::PointerMove{.position = from});
    window.input(vantor::ButtonPress{.position = from});
    // This move carries the held left button, unlike the first, and time passes before the
    // release, so the window draws in the middle of the drag.
    window.input(vantor::PointerMove{to, vantor::MouseButton::Left, {}});
    typist_.pass(typist_.key_time);
    window.input(vantor::ButtonRelease{.position = to});
    typist_.pass(typist_.key_time);
  }
  void drag_files() {
    typist_.note("drags files over the window");
    using Phase = vantor::FileDragging::Phase;
    vantor::FakeWindowState& window = *desk().system;
    // Only entering carries the paths. A key may be pressed while the files hang over the window,
    // before they are dropped or taken away.
    window.input(vantor::FileDragging{Phase::Enter, any_place(), {{"/tmp/a", "/tmp/b"}}});
    window.input(vantor::FileDragging{Phase::Over, any_place(), {}});
    is_chosen(30) ? press_key() : typist_.pass(typist_.key_time);
    window.input(vantor::FileDragging{is_chosen(50) ? Phase::Drop : Phase::Leave, any_place(), {}});
  }
  void turn_wheel() {
    typist_.note("turns the wheel");
    const float lines = static_cast<float>(below(20) - 10);
    desk().system->input(vantor::WheelScroll{
        .position = any_place(), .delta = {vantor::ScrollDelta::Unit::Lines, {0, lines}}});
    typist_.pass(typist_.key_time);
  }

  // ---- What else happens to the window ----

  void resize() {
    // From 360 x 220 up to 1359 x 919. The scale, in quarters from 1 to 2, is set first, so that
    // it is already in place when the window is resized.
    const vantor::Size size{static_cast<float>(360 + below(1000)),
                            static_cast<float>(220 + below(700))};
    typist_.note(fmt::format("makes the window {} x {}", size.width, size.height));
    if (is_chosen(20)) desk().system->scale_factor = 1 + static_cast<float>(below(5)) / 4;
    desk().system->resize(size);
    typist_.pass(typist_.key_time);
  }
  void copy_something() {
    typist_.note("copies something");
    // Two words on two lines, so that a later paste holds a line break.
    desk().platform->clipboard = vantor::ClipboardItem::from_text(word() + "\n" + word());
    ++desk().platform->clipboard_number;
  }
  void go_to_other_window() {
    typist_.note("looks at another window");
    desk().system->set_active(false);
    typist_.pass(Milliseconds(below(5000)));
    desk().system->set_active(true);
  }
  void change_daylight() {
    typist_.note("changes the system's colours");
    vantor::FakeWindowState& window = *desk().system;
    const bool is_light = window.appearance == vantor::WindowAppearance::Light;
    window.appearance = is_light ? vantor::WindowAppearance::Dark : vantor::WindowAppearance::Light;
    // Setting the field alone tells the window nothing, so its callback is called by hand.
    window.callbacks->on_appearance_changed();
    typist_.pass(typist_.key_time);
  }
  void let_others_work() {
    FarShells& machine = *one_of(typist_.machines());
    const std::vector<std::string> shells = machine.names();
    // At least one shell stays, so this whim can't leave a machine without any.
    const bool ends = shells.size() > 1 && is_chosen(30);
    typist_.note(fmt::format("          {} has a shell {}", machine.name, ends ? "less" : "more"));
    ends ? machine.end_elsewhere(one_of(shells)) : machine.open_elsewhere();
    typist_.pass(typist_.key_time);
  }
  void wait() {
    const Milliseconds time(is_chosen(70) ? below(2000) : below(30'000));
    typist_.note(fmt::format("does nothing for {} ms", time.count()));
    typist_.pass(time);
  }

  // ---- The end ----

  std::string last_shell() {
    // Each name overwrites the one before, so what remains is the last shell of the last machine
    // that has one; empty when no shell is left anywhere.
    std::string last;
    for (const auto& machine : typist_.machines())
      for (const std::string& shell : machine->names()) last = shell;
    return last;
  }

  /// Once all machines are well, the usual way leads to a prompt that runs a line.
  std::string end() {
    if (has_left()) return {};
    is_over_ = true;
    typist_.pass(50s);  // until the last trouble has ended
    // Mended only after the wait: trouble still due from later() could otherwise strike again. The
    // 20 seconds that follow give the connections time to come back.
    for (const auto& machine : typist_.machines()) machine->mend();
    typist_.pass(20s);
    if (has_left()) return {};
    const std::string shell = last_shell();
    if (shell.empty()) return {};
    typist_.note("somebody else takes over");
    typist_.key_time = 80ms;
    desk().system->scale_factor = 1;
    // A small window or another scale could hide what the next steps look for in the drawn text.
    desk().system->resize({940, 600});
    typist_.press("escape", platform::VK_ESCAPE);
    typist_.pass(1s);  // the first key after a while may do nothing
    typist_.press("escape", platform::VK_ESCAPE);
    typist_.press("ctrl-,", platform::VK_OEM_COMMA);
    if (has_left()) return {};
    // The toddler may have left the palette showing something else; clicking this text, where it
    // is there, is to bring up the sessions that choose_in_palette() searches.
    for (const Text& text : texts_in(desk().seen()))
      if (text.text == "Сессии") click(text.place);
    typist_.choose_in_palette(shell);
    typist_.pass(2s);
    // Clears what the toddler left at the prompt. type() wouldn't, as left_ knows nothing of it,
    // and a leftover "x" would make the line "xmake" and fail the check below.
    typist_.press("ctrl-c", 'C');
    typist_.type("make");
    typist_.enter();
    typist_.pass(1s);
    if (has_left() || last_run_ == shell + " make") return {};
    return fmt::format("No way leads to a terminal. Last ran «{}».\n{}\n", last_run_,
                       desk().seen());
  }

  Desk& desk() { return typist_.desk(); }

  /// The keys of this story. Whoever tries all that there are seldom gets anywhere.
  std::vector<Key> keys_;
  /// What has once done something is tried again.
  std::set<std::string> clicked_;
  // Declared before in_force_, which is built from it and so has to come after it and be destroyed
  // first.
  TwoHeadsets headsets_;
  const platform::StandIn<platform::Microphones> in_force_{headsets_};
  /// Held for the whole story, so that nobody can dictate: dictation runs on threads, which don't
  /// go by the story's clock.
  const std::optional<MicrophoneLease> microphone_ = MicrophoneLease::take();
  std::string last_run_;
};

TEST(Toddler, FindsNothingThatBreaks) {
  tell_stories<ToddlerStory>("CORVEL_TODDLER", {101});  // has once found a fault
}

}  // namespace
}  // namespace corvel
