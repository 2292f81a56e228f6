/*
 * Drives real windows from the outside, through xdotool, xclip, setxkbmap, xrdb and messages sent
 * straight to the window, and checks what the program is told. The fixture opens a window whose
 * callbacks write into its members; a test acts, lets the messages run with settle or wait, and
 * then reads those members. One platform serves all tests, and keyboard layout, lock keys and
 * scale belong to the whole desktop, so a test that changes them has to put them back. Where the
 * desktop cannot be steered, objects such as TwoMonitors or WatchedSession take the place of the
 * system's answers for as long as they are in scope.
 */
#include <gmock/gmock.h>

#include "platform/desktop/clipboard.h"
#include "platform/desktop/composition.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/monitors.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/robot/clipboard_owner.h"
#include "platform/desktop/robot/drag_source.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/wait.h"
#include "platform/desktop/session.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/window.h"
#include "platform/image/image.h"
#include "platform/os/testing/stand_in.h"
#include "testing/temp_folder.h"
#include "vantor/desktop/clipboard.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/quiet_glass.h"
#include "vantor/desktop/window_procedure.h"
#include "vantor/desktop/windows_platform.h"

namespace vantor {
namespace {

using namespace std::chrono_literals;
using namespace platform;
using platform::robot::run;
using platform::robot::settle;
using platform::robot::wait;
using testing::ElementsAre;
using testing::EndsWith;
using testing::IsEmpty;

/// One for all tests: a process has one.
WindowsPlatform& the_platform() {
  // Made at the first call and kept until the process ends, so callbacks that a test sets on it
  // outlive that test unless they are taken back.
  static std::shared_ptr<WindowsPlatform> platform = WindowsPlatform::create().value();
  return *platform;
}

/// A field that keeps its text in the test.
struct Field {
  std::string text;
  std::string composed;

  // The window owns the handler, but the text lies in the Field outside it, where the test can
  // read and change it. The Field must therefore live as long as the handler is in use.
  struct Handler final : TextInputHandler {
    explicit Handler(Field& field) : field(field) {}
    Field& field;

    std::optional<Utf16Selection> selection() override { return Utf16Selection{}; }
    std::optional<Utf16Range> composition() override {
      // Tells only whether something is being composed: the range is 0 to 1 however long the text
      // is.
      return field.composed.empty() ? std::nullopt : std::optional(Utf16Range{0, 1});
    }
    std::optional<std::string> text_for_range(Utf16Range) override { return std::nullopt; }
    void insert_text(std::optional<Utf16Range>, std::string_view text) override {
      // Typed text ends the composition. The range to replace is ignored, and text is added at the
      // end, so tests can check how the field ends.
      field.composed.clear();
      field.text += text;
    }
    void set_composition(std::optional<Utf16Range>, std::string_view text,
                         std::optional<Utf16Range>) override {
      field.composed = text;
    }
    void clear_composition() override { field.composed.clear(); }
    std::optional<Bounds> composition_bounds(Utf16Range) override { return std::nullopt; }
    std::optional<size_t> index_for_point(Point) override { return std::nullopt; }
  };
};

class WindowsWindowTest : public testing::Test {
 protected:
  void SetUp() override { (void)the_platform(); }

  // Opens a window and hooks up the recorders. The callbacks object is shared with the window, so
  // a test may exchange single callbacks after this call and the window will use the new ones.
  // What happens before set_callbacks is not recorded.
  void open(WindowOptions options = {}, Bounds bounds = {{100, 80}, {400, 300}}) {
    options.titlebar = TitlebarOptions{.title = "Test"};
    window = the_platform().open_window({1, 1}, options, {.bounds = bounds}).value();
    callbacks->on_input = [this](const InputEvent& event) {
      events.push_back(event);
      // A test that sets takes_input plays a program that uses up its keys, which keeps them from
      // being typed as text.
      return DispatchOutcome{.propagate = !takes_input};
    };
    callbacks->on_resize = [this](Size size, float) { sizes.push_back(size); };
    callbacks->on_request_frame = [this](FrameRequest) { ++frames; };
    callbacks->on_active_status_change = [this](bool now) { active = now; };
    callbacks->on_hover_status_change = [this](bool now) { hovers.push_back(now); };
    callbacks->on_close = [this] { closed = true; };
    window->set_callbacks(callbacks);
  }
  void TearDown() override {
    // The window goes first and its last messages are run here, while the members that the
    // callbacks write to still exist.
    window.reset();
    settle();
  }

  // Waits a second for the window to become active by itself and asks for it only then. Key tests
  // need this, since xdotool types into whatever window has the keyboard.
  bool wait_for_keyboard() {
    if (wait([&] { return active; }, 1s)) return true;
    window->activate();
    return wait([&] { return active; });
  }
  HWND hwnd() const { return reinterpret_cast<HWND>(window->native_handle().window); }

  // Picks the events of one type in the order they came. They are copies, so they stay valid when
  // events is cleared.
  template <class Event>
  std::vector<Event> events_of() const {
    std::vector<Event> found;
    for (const InputEvent& event : events) {
      if (auto* one = std::get_if<Event>(&event)) found.push_back(*one);
    }
    return found;
  }

  std::shared_ptr<WindowCallbacks> callbacks = std::make_shared<WindowCallbacks>();
  std::unique_ptr<PlatformWindow> window;
  std::vector<InputEvent> events;
  std::vector<Size> sizes;
  std::vector<bool> hovers;
  // Atomic because the test of the idle program reads it from a second thread while the loop
  // counts.
  std::atomic<int> frames = 0;
  bool active = false;
  bool closed = false;
  bool takes_input = false;
};

// ---- Life and place ----

TEST_F(WindowsWindowTest, EndsTheLoopWithTheLastWindow) {
  std::string log;
  the_platform().callbacks.on_quit = [&] { log += "quit"; };
  the_platform().run([&] {
    log += "launch ";
    open();
    callbacks->on_request_frame = [&](FrameRequest) {
      // Only the first frame posts the command; the exchange keeps later frames from asking for
      // another close.
      if (frames.exchange(1) == 0) PostMessageW(hwnd(), WM_SYSCOMMAND, SC_CLOSE, 0);
    };
    callbacks->on_should_close = [&] {
      log += "may close ";
      return true;
    };
    callbacks->on_close = [&] { log += "closed "; };
  });
  EXPECT_EQ(log, "launch may close closed quit");
  // The platform outlives the test and the callback refers to the local log, so it must not stay
  // behind.
  the_platform().callbacks.on_quit = nullptr;
}

TEST_F(WindowsWindowTest, GetsFramesAgainAfterTheProgramWasIdle) {
  std::jthread other;
  bool woke = false;
  the_platform().run([&] {
    open();
    other = std::jthread([&] {
      // Long enough for the frames after opening to have come to rest. Without the pause, one of
      // those could pass for the frame that the message has to bring.
      std::this_thread::sleep_for(800ms);
      int before = frames;
      // Handled inside GetMessageW: no message comes out of the loop.
      SendMessageW(hwnd(), request_refresh_message, 0, 0);
      for (int i = 0; i < 500 && frames == before; ++i) std::this_thread::sleep_for(10ms);
      // Written before WM_CLOSE is posted, so the value is there when the loop has ended and the
      // test looks at it. The wait above gives up after 500 times 10 ms, about five seconds, so
      // that a failure does not hang.
      woke = frames > before;
      PostMessageW(hwnd(), WM_CLOSE, 0, 0);
    });
  });
  EXPECT_TRUE(woke);
}

TEST_F(WindowsWindowTest, IsDrawnAgainAfterTheDeviceWasLostWhileTheProgramWasIdle) {
  std::atomic<bool> shown = false;
  bool was_shown = false;
  std::jthread other;
  the_platform().run([&] {
    open();
    // Counts only a frame that was really drawn: draw may fail, and then shown stays or becomes
    // false.
    callbacks->on_request_frame = [&](FrameRequest) { shown = window->draw({}).has_value(); };
    GpuDevices devices = window_behind(hwnd())->platform->devices;
    // The devices are captured by value because the local variable is gone as soon as the launch
    // function returns, long before the thread uses it.
    other = std::jthread([&, devices] {
      for (int i = 0; i < 500 && !shown; ++i) std::this_thread::sleep_for(10ms);
      std::this_thread::sleep_for(800ms);  // until no frame is under way
      // Notes the first frame and clears the flag in one step. The second wait can then be ended
      // only by a frame drawn after the device was lost.
      was_shown = shown.exchange(false);
      devices->lose();
      RedrawWindow(hwnd(), nullptr, nullptr, RDW_INVALIDATE);
      for (int i = 0; i < 500 && !shown; ++i) std::this_thread::sleep_for(10ms);
      PostMessageW(hwnd(), WM_CLOSE, 0, 0);
    });
  });
  EXPECT_TRUE(was_shown && shown);
}

// Takes one window through full screen, maximised, minimised and back. In the first two,
// window_bounds must go on naming the place to return to, 400 by 300 at 100, 80, while the window
// itself fills the screen of 1280 by 800.
TEST_F(WindowsWindowTest, TellsItsPlaceInEveryState) {
  robot::WindowManager manager;
  open({.min_size = Size{200, 150}});
  ASSERT_TRUE(wait_for_keyboard());
  settle();
  constexpr Bounds place{{100, 80}, {400, 300}};
  EXPECT_EQ(window->bounds(), place);
  EXPECT_EQ(window->display()->display_id, 0u);

  window->toggle_fullscreen();
  ASSERT_TRUE(wait([&] { return window->content_size() == Size{1280, 800}; }));
  EXPECT_TRUE(window->is_fullscreen() && !window->is_maximized());
  EXPECT_EQ(window->window_bounds(), (WindowBounds{WindowBounds::Kind::Fullscreen, place}));
  settle();  // until the window manager has done it, too
  window->toggle_fullscreen();
  ASSERT_TRUE(wait([&] { return window->content_size() == place.size; }));
  settle();
  EXPECT_EQ(window->bounds(), place);

  window->zoom();
  ASSERT_TRUE(wait([&] { return sizes.back().width > 1200; }));
  EXPECT_EQ(window->window_bounds(), (WindowBounds{WindowBounds::Kind::Maximized, place}));
  window->minimize();
  ASSERT_TRUE(wait([&] { return !window->is_visible(); }));
  settle();
  // A minimised window must not draw even when it is told that it is out of date. The count starts
  // at zero here, so that the check after show also proves a new frame.
  frames = 0;
  RedrawWindow(hwnd(), nullptr, nullptr, RDW_INVALIDATE);
  settle();
  EXPECT_EQ(frames, 0);
  window->show();
  ASSERT_TRUE(wait([&] { return window->is_visible() && frames > 0; }));
  // Coming back from the task bar does not undo the zoom from before.
  EXPECT_TRUE(window->is_maximized());

  ShowWindowAsync(hwnd(), SW_SHOWNORMAL);
  settle();
  // Asks for 50 by 50, which is below the min_size given to open; the window must stop at 200 by
  // 150.
  run("xdotool", {"windowsize", std::to_string(native_window(hwnd())), "50", "50"});
  ASSERT_TRUE(wait([&] { return sizes.back() == Size{200, 150}; }));
}

TEST_F(WindowsWindowTest, AppearsOnlyWhenItIsShownAndThenAsWished) {
  open({.show = false});
  settle();
  EXPECT_FALSE(window->is_visible());
  // Zooming while hidden must be remembered until show, and the place it was opened with must
  // still be there as the one to restore.
  window->zoom();
  window->show();
  ASSERT_TRUE(wait([&] { return window->is_visible() && window->is_maximized(); }));
  EXPECT_EQ(window->window_bounds().bounds, (Bounds{{100, 80}, {400, 300}}));
}

struct TwoMonitors : Monitors {
  std::vector<Monitor> all{{"left", {0, 0, 600, 800}, true}, {"right", {600, 0, 1280, 800}}};
  std::vector<Monitor> list() override { return all; }
  UINT dpi() override { return 144; }
};

TEST_F(WindowsWindowTest, OpensOnTheDisplayThatWasAskedFor) {
  TwoMonitors monitors;
  StandIn<Monitors> in_force(monitors);
  std::vector<PlatformDisplay> displays = the_platform().displays();
  ASSERT_EQ(displays.size(), 2u);
  EXPECT_EQ(displays[1].bounds, (Bounds{{400, 0}, {680 / 1.5f, 800 / 1.5f}}));
  EXPECT_NE(displays[0].uuid, displays[1].uuid);

  // Lies on the right display, which begins at 400, so the place is taken as it is.
  open({.display_id = 1}, {{420, 20}, {300, 200}});
  EXPECT_EQ(window->bounds(), (Bounds{{420, 20}, {300, 200}}));
  EXPECT_EQ(window->display(), displays[1]);
  EXPECT_EQ(window->scale_factor(), 1.5f);
  window.reset();
  // A place on another display is left from before.
  open({.display_id = 1}, {{20, 20}, {300, 200}});
  EXPECT_EQ(window->display()->display_id, 1u);
  // The wished place at 20, 20 is on the left display, but the display asked for wins: the window
  // comes to that display's corner.
  EXPECT_EQ(window->bounds().origin, (Point{400, 0}));
  window.reset();

  // The window's monitor is unplugged: it comes to the one that is left.
  open({.display_id = 1}, {{420, 20}, {300, 200}});
  // The list is changed in the object that is in force, and the message makes the window look
  // again.
  monitors.all.pop_back();
  SendMessageW(hwnd(), WM_DISPLAYCHANGE, 0, 0);
  ASSERT_TRUE(wait([&] { return window->display()->display_id == 0; }));
  EXPECT_TRUE(wait([&] { return window->bounds().origin.x < 400; }));
  EXPECT_EQ(window->bounds().size, (Size{300, 200}));
  window.reset();
  // No display has this number, so the window opens on the first one instead of failing.
  open({.display_id = 7}, {{20, 20}, {300, 200}});
  EXPECT_EQ(window->display()->display_id, 0u);
}

TEST_F(WindowsWindowTest, GrowsWithTheDesktopsScale) {
  open();
  settle();
  // The change reaches the window through the desktop's resources, as when a user picks another
  // scale. At 144 dpi against the usual 96 the factor is 1.5: the logical size stays 400 by 300,
  // while the pixels grow to 600 by 450, from 100, 80 to 700, 530.
  run("xrdb", {"-merge"}, "Xft.dpi: 144\n");
  ASSERT_TRUE(wait([&] { return window->scale_factor() == 1.5f; }));
  settle();
  EXPECT_EQ(window->content_size(), (Size{400, 300}));
  EXPECT_EQ(window->display()->scale_factor, 1.5f);
  RECT rect;
  GetWindowRect(hwnd(), &rect);
  EXPECT_EQ(rect, (RECT{100, 80, 700, 530}));
  // Besides checking the way back, this restores the scale for the tests that follow.
  run("xrdb", {"-merge"}, "Xft.dpi: 96\n");
  EXPECT_TRUE(wait([&] { return window->scale_factor() == 1; }));
}

// ---- Keys ----

std::string describe(const KeyPress& press) {
  const Modifiers& held = press.keystroke.modifiers;
  return std::string(held.control ? "ctrl-" : "") + (held.alt ? "alt-" : "") +
         (held.shift ? "shift-" : "") + press.keystroke.key + ":" +
         press.keystroke.key_char.value_or("");
}

// For each layout, checks four things about one key: the name that bindings see, the text that
// reaches the field, the virtual key code and the plain character. With the Russian layout the key
// that types м is still named v, so shortcuts go on working there.
TEST_F(WindowsWindowTest, NamesKeysAndTypesWhatNobodyTakes) {
  open();
  ASSERT_TRUE(wait_for_keyboard());
  Field field;
  window->set_input_handler(std::make_unique<Field::Handler>(field));
  std::vector<PlatformKey> records;
  callbacks->on_input = [&](const InputEvent& event) {
    // The platform's record is only that of the latest key, so it has to be fetched while the
    // event is being delivered. Changes of modifiers are left out, which leaves two records for
    // each case: one for the press and one for the release.
    if (!std::holds_alternative<ModifierChange>(event)) records.push_back(last_platform_key());
    events.push_back(event);
    return DispatchOutcome{.propagate = !takes_input};
  };
  struct Case {
    const char* layout;
    std::vector<std::string> presses;
    std::string key;
    std::string text;
    uint32_t code;
    /// What the key types without Shift and the like.
    char32_t character;
  };
  // Keys are given to xdotool by key code, so the same physical key can be tried under several
  // layouts. Code 50 is held as Shift, 64 as Alt, 37 as Control and 108 as the German key for
  // third characters, which must show up neither as Control nor as Alt.
  const Case cases[] = {
      {"us", {"keydown", "50", "key", "10", "keyup", "50"}, "shift-!:!", "!", '1', '1'},
      {"us", {"key", "36"}, "enter:", "", VK_RETURN, 0},
      {"us", {"keydown", "64", "key", "55", "keyup", "64"}, "alt-v:v", "", 'V', 'v'},
      {"ru", {"key", "55"}, "v:м", "м", 'V', U'м'},
      {"ru", {"keydown", "37", "key", "59", "keyup", "37"}, "ctrl-б:", "", VK_OEM_COMMA, U'б'},
      {"de", {"keydown", "108", "key", "24", "keyup", "108"}, "q:@", "@", 'Q', 'q'},
      {"de", {"keydown", "50", "key", "20", "keyup", "50"}, "shift-?:?", "?", VK_OEM_8, U'ß'},
      // With Caps Lock and with Num Lock.
      {"us", {"key", "66", "key", "38", "key", "66"}, "a:A", "A", 'A', 'a'},
      {"us", {"key", "77", "key", "79", "key", "77"}, "7:7", "7", VK_NUMPAD0 + 7, '7'},
  };
  for (const Case& c : cases) {
    run("setxkbmap", {c.layout});
    settle();
    events.clear();
    records.clear();
    field.text.clear();
    run("xdotool", c.presses);
    settle();
    std::vector<KeyPress> presses = events_of<KeyPress>();
    // An assertion, because presses[0] is read right after it.
    ASSERT_EQ(presses.size(), 1u) << c.key;
    EXPECT_EQ(describe(presses[0]), c.key);
    EXPECT_EQ(field.text, c.text) << c.key;
    ASSERT_EQ(records.size(), 2u) << "pressed and released";
    for (const PlatformKey& record : records) {
      EXPECT_EQ(record.kind, PlatformKey::Kind::VirtualKey);
      EXPECT_EQ(record.code, c.code) << c.key;
      EXPECT_EQ(record.character, c.character) << c.key;
      EXPECT_FALSE(record.is_dead);
    }
  }

  // A dead key is shown until the next one joins it.
  run("setxkbmap", {"de"});
  settle();
  run("xdotool", {"key", "21"});
  settle();
  // The accent shows as composed text and is not typed yet; its record says that the key is dead.
  EXPECT_EQ(field.composed, "´");
  EXPECT_TRUE(records.back().is_dead);
  events.clear();
  run("xdotool", {"key", "26"});
  settle();
  EXPECT_TRUE(field.text.ends_with("é")) << field.text;
  // The key that completes é goes into the text only. It is not reported as a key press, so it
  // cannot set off a binding.
  EXPECT_TRUE(events_of<KeyPress>().empty());
  // Enter types the accent alone, and is a key like any other.
  run("xdotool", {"key", "21"});
  settle();
  events.clear();
  run("xdotool", {"key", "36"});
  settle();
  EXPECT_TRUE(field.text.ends_with("é´")) << field.text;
  ASSERT_EQ(events_of<KeyPress>().size(), 1u);
  EXPECT_EQ(describe(events_of<KeyPress>()[0]), "enter:");

  // What is composed has the keys that type, and no others.
  field.composed = "ni";
  events.clear();
  run("xdotool", {"key", "ctrl+c"});
  settle();
  EXPECT_EQ(events_of<KeyPress>().size(), 1u);
  field.composed.clear();

  // From here on the callback stops each event, so the letter must not reach the field.
  takes_input = true;
  field.text.clear();
  run("xdotool", {"key", "38"});
  settle();
  EXPECT_EQ(field.text, "");
  // The layout belongs to the whole desktop, and later tests count on the US one.
  run("setxkbmap", {"us"});
  settle();
}

// A key held down in one window must not begin to repeat in another that gets the keyboard
// meanwhile. Both windows use the same callbacks and write into the same events, so an empty list
// proves that neither of them got the key.
TEST_F(WindowsWindowTest, AKeyThatIsHeldRepeatsOnlyWhereItWasPressed) {
  open();
  ASSERT_TRUE(wait_for_keyboard());
  run("xdotool", {"keydown", "38"});
  // One press and at least two repeats, since nobody has let go of the key.
  ASSERT_TRUE(wait([&] { return events_of<KeyPress>().size() >= 3; }));

  // Another window gets the keyboard meanwhile, as after one that the key has closed.
  const auto first = std::exchange(window, nullptr);
  // Both windows report to this flag. Left true, it would end the next wait before the new window
  // is active.
  active = false;
  open({}, {{150, 120}, {400, 300}});
  ASSERT_TRUE(wait_for_keyboard());
  settle();
  events.clear();
  auto got_key = [&] { return !events_of<KeyPress>().empty(); };
  // Here the time has to run out: a key press within 300 ms would be a repeat in the wrong window.
  EXPECT_FALSE(wait(got_key, 300ms));
  // Pressed anew, the key belongs to the second window and repeats there. The way back to the
  // first one below must silence it again.
  run("xdotool", {"keyup", "38", "keydown", "38"});
  EXPECT_TRUE(wait([&] { return events_of<KeyPress>().size() >= 3; }));
  first->activate();
  settle();
  events.clear();
  EXPECT_FALSE(wait(got_key, 300ms));
  run("xdotool", {"keyup", "38"});
}

TEST_F(WindowsWindowTest, AKeyWhoseReleaseWasMissedStillTypes) {
  open();
  ASSERT_TRUE(wait_for_keyboard());
  // Input methods send keys on, and a press may come after its release.
  auto send = [&](const char* key) {
    events.clear();
    // xdotool looks up the focused window and hands it on as %1. With --window the key is sent to
    // that window alone, and here only as a press, without a release.
    run("xdotool", {"getwindowfocus", "keydown", "--window", "%1", key});
    return wait([&] { return !events_of<KeyPress>().empty(); }, 1s);
  };
  EXPECT_TRUE(send("38"));
  EXPECT_TRUE(send("39"));
  // The first key was never released. A window that took this for a repeat, or for a key still
  // down, would drop it.
  EXPECT_TRUE(send("38"));
  // Tests that follow would find them held down.
  run("xdotool", {"keyup", "38", "keyup", "39"});
}

TEST_F(WindowsWindowTest, TellsHowFarApartKeysWerePressedWhileItStoodStill) {
  open();
  ASSERT_TRUE(wait_for_keyboard());
  run("xdotool", {"key", "38"});  // one that comes at once
  settle();
  events.clear();
  // The same clock that the platform uses, so the times told below can be compared with those in
  // the events.
  const Instant now = the_platform().foreground_executor().dispatcher()->now();
  // Two presses 70 seconds apart reach the window at almost the same moment. Each event must carry
  // the time of its press and not that of its arrival.
  const Instant pressed[] = {now - 100s, now - 30s};
  for (unsigned i : {0, 1}) platform::robot::tell_key(native_window(hwnd()), 40 + i, pressed[i]);
  ASSERT_TRUE(wait([&] { return events_of<KeyPress>().size() == 2; }));
  // Both sides are turned into seconds of age, and one second of difference is allowed.
  for (size_t i : {0, 1})
    EXPECT_NEAR((now - events_of<KeyPress>()[i].pressed_at) / 1.0s, (now - pressed[i]) / 1.0s, 1);
}

TEST_F(WindowsWindowTest, TellsModifiersWhenTheyChange) {
  open();
  ASSERT_TRUE(wait_for_keyboard());
  settle();
  events.clear();
  // Shift down, Control down, Control up, Shift up and then Caps Lock make five changes. The last
  // two look alike, because Caps Lock is no modifier in this list but is still reported.
  run("xdotool", {"keydown", "50", "keydown", "37", "keyup", "37", "keyup", "50", "key", "66"});
  settle();
  std::vector<Modifiers> seen;
  for (const ModifierChange& change : events_of<ModifierChange>()) seen.push_back(change.modifiers);
  EXPECT_THAT(seen, ElementsAre(Modifiers{.shift = true}, Modifiers{.control = true, .shift = true},
                                Modifiers{.shift = true}, Modifiers{}, Modifiers{}));
  EXPECT_TRUE(window->capslock());
  // Pressed again to check the way back, which also leaves Caps Lock off for the tests after this
  // one.
  run("xdotool", {"key", "66"});
  settle();
  EXPECT_FALSE(window->capslock());
}

TEST_F(WindowsWindowTest, FitsBindingsToTheLayout) {
  // Gives the mapped keystroke followed by the label to display. Parsed keystrokes have no
  // character, so what stands after the colon is the label: "ctrl-?" becomes "ctrl-shift-?:/", as
  // the question mark needs Shift on the key marked with a slash.
  auto map = [](const char* text, bool equivalents) {
    BindingKeystroke binding =
        make_keyboard_mapper()->map(Keystroke::parse(text).value(), equivalents);
    return describe({binding.keystroke}) + binding.display_key;
  };
  EXPECT_EQ(map("ctrl-?", false), "ctrl-shift-?:/");
  EXPECT_EQ(map("ctrl-shift-1", false), "ctrl-shift-!:1");
  EXPECT_EQ(map("ctrl-a", false), "ctrl-a:a");
  run("setxkbmap", {"de"});
  settle();
  EXPECT_EQ(map("ctrl-?", false), "ctrl-shift-?:ß");
  // With equivalents allowed, a binding for a key that the German layout lacks in that place moves
  // to the key that is there, ö.
  EXPECT_EQ(map("ctrl-;", true), "ctrl-ö:ö");
  run("setxkbmap", {"us"});
  settle();
}

// ---- Pointer ----

TEST_F(WindowsWindowTest, CountsClicksAndScrollsByLines) {
  // Parked outside the window before it opens, so that the first hover is the pointer coming in
  // and not the window appearing beneath it.
  run("xdotool", {"mousemove", "900", "700"});
  open();
  settle();
  // One chain of commands: two clicks 20 ms apart, a right click, the wheel up as button 4, the
  // wheel down as button 5 with Shift, and out again. As leaving comes last, the second hover
  // change tells that everything before it has arrived.
  run("xdotool",
      {"mousemove", "150",   "100", "click",     "--repeat", "2",       "--delay", "20",
       "1",         "click", "3",   "click",     "4",        "keydown", "50",      "click",
       "5",         "keyup", "50",  "mousemove", "900",      "700"});
  ASSERT_TRUE(wait([&] { return hovers == std::vector<bool>{true, false}; }));
  std::vector<size_t> counts;
  for (const ButtonPress& press : events_of<ButtonPress>()) counts.push_back(press.click_count);
  // The double click counts 1 and 2; another button starts again at 1.
  EXPECT_THAT(counts, ElementsAre(1, 2, 1));
  // The pointer at 150, 100 on the screen, less the window's corner at 100, 80.
  EXPECT_EQ(events_of<ButtonPress>()[0].position, (Point{50, 20}));
  std::vector<WheelScroll> scrolls = events_of<WheelScroll>();
  ASSERT_EQ(scrolls.size(), 2u);
  EXPECT_EQ(scrolls[0].delta.amount, (Point{0, 3}));
  EXPECT_EQ(scrolls[0].position, (Point{50, 20}));
  // With Shift held the wheel scrolls sideways, so the three lines come in x.
  EXPECT_EQ(scrolls[1].delta.amount, (Point{-3, 0}));
}

TEST_F(WindowsWindowTest, TakesOneFingerAsTheMouse) {
  open();
  settle();
  events.clear();
  auto touch = [&](UINT message, WPARAM finger, LONG x) {
    // Pointer messages carry the finger in wparam and screen coordinates in lparam. SendMessageW
    // returns when the window has handled the message, so the events can be read without waiting.
    SendMessageW(hwnd(), message, finger, MAKELPARAM(x, 100));
  };
  touch(WM_POINTERDOWN, 1, 110);
  touch(WM_POINTERUPDATE, 1, 120);
  touch(WM_POINTERUP, 1, 120);
  ASSERT_EQ(events.size(), 3u);
  // 110, 100 on the screen is 10, 20 in a window at 100, 80.
  EXPECT_EQ(std::get<ButtonPress>(events[0]).position, (Point{10, 20}));
  EXPECT_EQ(std::get<PointerMove>(events[1]).pressed_button, MouseButton::Left);
  EXPECT_EQ(std::get<ButtonRelease>(events[2]).position, (Point{20, 20}));

  events.clear();
  touch(WM_POINTERDOWN, 1, 110);
  touch(WM_POINTERDOWN, 2, 150);  // a gesture: the press has come to nothing
  touch(WM_POINTERUP, 1, 110);
  touch(WM_POINTERUP, 2, 150);
  // Only the press and the move that takes it back. Neither finger gives a release when it is
  // lifted.
  ASSERT_EQ(events.size(), 2u);
  EXPECT_EQ(std::get<PointerMove>(events[1]).pressed_button, std::nullopt);
}

// ---- A title bar of the window's own ----

class OwnTitleBar : public WindowsWindowTest {
 protected:
  /// Opens a window of 400 by 300 pixels at 100, 80 that draws its own title bar.
  void SetUp() override {
    WindowsWindowTest::SetUp();
    run("xdotool", {"mousemove", "900", "700"});
    // Both sides share the caption state: the test shows the bar and sets its regions, and the
    // window reads them.
    open({.min_size = Size{200, 150}, .caption_state = caption});
    ASSERT_TRUE(wait_for_keyboard());
    settle();
  }
  /// Shows the title bar, as the next frame would after somebody asked for it.
  void show_title_bar() {
    caption->show();
    // The regions follow from the present width and must be set anew after each change of size. At
    // 400 wide, minimise covers x from 272 to 312, maximise 312 to 352 and close 352 to 392; the
    // part for dragging runs from 8 to 272, right up to the first button.
    float right = window->content_size().width;
    auto button = [&](CaptionHit hit, float from_right) {
      return CaptionButton{hit, {{right - from_right, 8}, {40, 40}}};
    };
    caption->regions = {{button(CaptionHit::Minimize, 128),
                         button(CaptionHit::MaximizeOrRestore, 88), button(CaptionHit::Close, 48)},
                        Bounds{{8, 8}, {right - 136, 40}}};
  }
  Bounds place() const { return window->bounds(); }
  // Waits for the place instead of reading it once, since the window manager moves and resizes in
  // its own time.
  bool comes_to(const Bounds& bounds) {
    return wait([&] { return place() == bounds; }, 3s);
  }
  void click(int x, int y, int times = 1) {
    run("xdotool", {"mousemove", std::to_string(x), std::to_string(y), "click", "--repeat",
                    std::to_string(times), "--delay", "50", "1"});
  }
  // Goes in four steps and settles after each, so that the window sees a pointer on its way and
  // not a single jump. A drag by 60, 40 passes 15, 10, then 30, 20, then 45, 30.
  void drag(POINT from, POINT by) {
    run("xdotool", {"mousemove", std::to_string(from.x), std::to_string(from.y), "mousedown", "1"});
    settle();
    for (int step = 1; step <= 4; ++step) {
      run("xdotool", {"mousemove", std::to_string(from.x + by.x * step / 4),
                      std::to_string(from.y + by.y * step / 4)});
      settle();
    }
    run("xdotool", {"mouseup", "1"});
    settle();
  }

  const std::shared_ptr<CaptionState> caption = std::make_shared<CaptionState>(HighContrast{});
  // Runs for the length of each test; moving, maximising and minimising are asked of it.
  robot::WindowManager manager;
};

TEST_F(OwnTitleBar, MovesTheWindowAndCarriesOutItsButtons) {
  const Bounds home{{100, 80}, {400, 300}}, moved{{160, 120}, {400, 300}};
  EXPECT_EQ(place(), home);
  std::string window_number = std::to_string(native_window(hwnd()));
  // The window manager adds no frame of its own around a window that draws its title bar.
  EXPECT_THAT(run("xprop", {"-id", window_number, "_NET_FRAME_EXTENTS"}), EndsWith("0, 0, 0, 0\n"));

  drag({200, 100}, {60, 40});
  EXPECT_EQ(place(), home) << "hidden, it does nothing";
  // But for the strip that stands for it. A click there is the program's.
  caption->hover(Bounds{{180, 0}, {40, 8}});
  drag({300, 84}, {60, 40});
  EXPECT_TRUE(comes_to(moved));
  // The window is now at 160, 120. The first click is at 200, 4 inside it, on the strip, and the
  // second at 1, 4, on the left edge. Both must reach the program as one press and leave the
  // window where it is.
  for (int x : {360, 161}) {  // also where a drag would resize it
    events.clear();
    click(x, 124);
    ASSERT_TRUE(wait([&] { return !events_of<ButtonRelease>().empty(); }));
    EXPECT_EQ(events_of<ButtonPress>().size(), 1u);
    EXPECT_EQ(place(), moved);
  }

  events.clear();
  show_title_bar();
  drag({260, 140}, {-60, -40});
  EXPECT_TRUE(comes_to(home));
  show_title_bar();
  drag({200, 100}, {60, 40});
  EXPECT_TRUE(comes_to(moved));
  // Neither drag by the bar gave the program a press.
  EXPECT_THAT(events_of<ButtonPress>(), IsEmpty());

  // Twice in a row maximises it, and brings it back.
  show_title_bar();
  click(260, 140, 2);
  ASSERT_TRUE(wait([&] { return window->is_maximized() && place().size.width == 1280; }));
  settle();
  // Maximising hides the bar, so it has to be shown again, with regions for the new width, before
  // the next click.
  EXPECT_FALSE(caption->is_shown);
  show_title_bar();
  click(260, 30, 2);
  EXPECT_TRUE(comes_to(moved));
  EXPECT_FALSE(window->is_maximized());

  show_title_bar();
  // The right edge is at 160 + 400 = 560 and the middle of maximise lies 68 to the left of it.
  // Minimise is met in the same way at 108 and close at 28.
  click(560 - 68, 150);
  ASSERT_TRUE(wait([&] { return window->is_maximized() && place().size.width == 1280; }));
  settle();
  // Goes past the pointer altogether: the state can carry out a button by itself, here to restore
  // the window.
  caption->carry_out(CaptionHit::MaximizeOrRestore);
  EXPECT_TRUE(comes_to(moved));

  show_title_bar();
  click(560 - 108, 150);
  ASSERT_TRUE(wait([&] { return !window->is_visible(); }));
  settle();
  window->activate();
  ASSERT_TRUE(wait([&] { return window->is_visible() && active; }));
  settle();
  EXPECT_EQ(place(), moved);

  bool may_close = false;
  int questions = 0;
  // Counts how often the program is asked, and refuses to close until the test allows it.
  callbacks->on_should_close = [&] { return ++questions, may_close; };
  show_title_bar();
  // Released elsewhere, the press comes to nothing.
  drag({560 - 28, 150}, {-100, 60});
  EXPECT_EQ(questions, 0);
  click(560 - 28, 150);
  ASSERT_TRUE(wait([&] { return questions == 1; }));
  EXPECT_FALSE(closed);
  may_close = true;
  caption->carry_out(CaptionHit::Close);
  EXPECT_TRUE(wait([&] { return closed; }));
  // The request may come once more after the window was closed; the call has only to return.
  caption->carry_out(CaptionHit::Close);
}

// The window covers 100 to 500 across and 80 to 380 down. Left, right and top give four pixels to
// resizing, such as 100 to 103, but the bottom only two, 378 and 379. Along an edge the corner
// begins early: at 485, fifteen pixels from the end, the top edge already counts as the top right
// corner.
TEST_F(OwnTitleBar, LeavesTheWindowsEdgesToResizing) {
  auto part_at = [&](LONG x, LONG y) {
    return SendMessageW(hwnd(), WM_NCHITTEST, 0, MAKELPARAM(x, y));
  };
  EXPECT_EQ(part_at(103, 200), HTLEFT);
  EXPECT_EQ(part_at(104, 200), HTCLIENT);  // a click here shows the title bar
  EXPECT_EQ(part_at(496, 200), HTRIGHT);
  EXPECT_EQ(part_at(300, 83), HTTOP);
  EXPECT_EQ(part_at(300, 377), HTCLIENT);
  EXPECT_EQ(part_at(300, 378), HTBOTTOM);
  EXPECT_EQ(part_at(101, 81), HTTOPLEFT);
  EXPECT_EQ(part_at(485, 83), HTTOPRIGHT);
  EXPECT_EQ(part_at(102, 365), HTBOTTOMLEFT);
  EXPECT_EQ(part_at(490, 378), HTBOTTOMRIGHT);
  EXPECT_EQ(part_at(490, 377), HTCLIENT);

  // The left edge moves and the right one stays: 20 further left makes the window 420 wide. The
  // next drag does the same with the top right corner, for 440 by 320.
  drag({102, 200}, {-20, 0});
  EXPECT_TRUE(comes_to({{80, 80}, {420, 300}}));
  drag({498, 82}, {20, -20});
  EXPECT_TRUE(comes_to({{80, 60}, {440, 320}}));
  // The corner would go to 219, 79, far less than min_size allows, so the window stops at 200 by
  // 150 with its upper left corner in place.
  drag({519, 379}, {-300, -300});
  EXPECT_TRUE(comes_to({{80, 60}, {200, 150}})) << "no smaller than it may be";
}

// ---- Clipboard and drops ----

TEST_F(WindowsWindowTest, KeepsRemarksOnlyWithTheirText) {
  ClipboardItem item{{ClipboardText{"copied", "remark"}}};
  the_platform().write_to_clipboard(item);
  // The remark travels beside the text: our own reader gets both back, while xclip gets the bare
  // text.
  EXPECT_EQ(the_platform().read_from_clipboard(), item);
  EXPECT_EQ(run("xclip", {"-o", "-selection", "clipboard"}), "copied");
  the_platform().write_to_clipboard(ClipboardItem::from_text("plain"));
  // Plain text written afterwards must not bring back the remark of the text before.
  EXPECT_EQ(the_platform().read_from_clipboard(), ClipboardItem::from_text("plain"));
  // An empty item empties the clipboard, and reading then gives nothing.
  the_platform().write_to_clipboard({});
  EXPECT_EQ(the_platform().read_from_clipboard(), std::nullopt);

  run("xclip", {"-selection", "clipboard", "-t", "text/uri-list"}, "file:///tmp/a%20b\r\n");
  auto is_files = [&] {
    return the_platform().read_from_clipboard() == ClipboardItem{{ExternalPaths{{"/tmp/a b"}}}};
  };
  // Another program owns the clipboard now, and its change arrives some time after xclip was
  // started. The %20 of the address must have become a space.
  EXPECT_TRUE(wait(is_files));
  run("xclip", {"-selection", "clipboard", "-t", "image/png"}, "PNG");
  auto is_picture = [&] {
    auto now = the_platform().read_from_clipboard();
    auto* image = now ? std::get_if<ClipboardImage>(&now->entries[0]) : nullptr;
    return image && image->bytes == std::vector<uint8_t>{'P', 'N', 'G'};
  };
  EXPECT_TRUE(wait(is_picture));
}

TEST_F(WindowsWindowTest, ReadsTextAlsoWhereAPictureIsOfferedFirst) {
  // Taken before the new owner appears; otherwise the change could come first, and the wait would
  // never see the number differ.
  DWORD before = GetClipboardSequenceNumber();
  robot::ClipboardOwner office({{"image/png", "PNG"}, {"UTF8_STRING", "text"}});
  ASSERT_TRUE(wait([&] { return GetClipboardSequenceNumber() != before; }));
  // Asking for text passes over the picture, while the general read below keeps to the order of
  // the offers.
  EXPECT_EQ(the_platform().read_text_from_clipboard().value(), "text");
  auto first = the_platform().read_from_clipboard();
  ASSERT_TRUE(first);
  EXPECT_TRUE(std::holds_alternative<ClipboardImage>(first->entries[0]));
}

TEST_F(WindowsWindowTest, ReadsACopiedPictureAsItIs) {
  auto copy = [](std::vector<robot::Offer> offers) {
    DWORD before = the_platform().clipboard_sequence();
    auto owner = std::make_unique<robot::ClipboardOwner>(std::move(offers));
    EXPECT_TRUE(wait([&] { return the_platform().clipboard_sequence() != before; }));
    return owner;
  };
  // The read function refers to this variable, so the shorter patience set further down holds for
  // the reads after it.
  PictureLimits limits{.png = 100'000, .bitmap = 100, .patience = 30s};
  auto read = [&] { return the_platform().read_picture_from_clipboard(limits); };
  {
    // Exactly as many bytes as the limit allows, and offered after a text, which must not hide the
    // picture.
    auto owner = copy({{"UTF8_STRING", "text"}, {"image/png", std::string(100'000, 'p')}});
    auto png = read();
    ASSERT_TRUE(png && *png);
    EXPECT_EQ((*png)->kind, CopiedPicture::Kind::Png);
    EXPECT_EQ((*png)->bytes.size(), 100'000);
  }
  {
    // The file header, 2 bytes of "BM" and 12 more, is cut off; only what follows it is handed on.
    auto owner = copy({{"image/bmp", "BM" + std::string(12, 'h') + "bitmap"}});
    auto bitmap = read();
    ASSERT_TRUE(bitmap && *bitmap);
    EXPECT_EQ((*bitmap)->kind, CopiedPicture::Kind::Bitmap);
    EXPECT_EQ((*bitmap)->bytes, "bitmap");
    // A successful read that found no text, which is something other than a failed one.
    EXPECT_EQ(the_platform().read_text_from_clipboard().value(), std::nullopt);
  }
  // One byte above the limit is already refused.
  for (size_t size : {100'001, 90'000'000}) {  // the second would take long to come
    auto owner = copy({{"image/png", std::string(size, 'p')}});
    EXPECT_EQ(read().error().text, "Clipboard image is empty or too large");
  }
  auto owner = copy({{"UTF8_STRING", "text"}});
  // Without a picture the read succeeds and is empty. Once the owner hangs, the result itself is
  // an error, both for pictures and for text.
  EXPECT_FALSE(read().value());
  owner->hang();
  limits.patience = 1ms;
  EXPECT_FALSE(read());
  EXPECT_FALSE(the_platform().read_text_from_clipboard());
}

TEST_F(WindowsWindowTest, CopiesEachPictureAsPngToo) {
  struct Case {
    const char* file;
    ImageFormat format;
    ImageFormat read_back;  // what the clipboard offers first
  };
  // PNG, JPEG and GIF come back as they were written. For WebP, BMP and TIFF the first offer is
  // the PNG made from them.
  for (Case c : {Case{"quarters.png", ImageFormat::Png, ImageFormat::Png},
                 Case{"quarters.jpg", ImageFormat::Jpeg, ImageFormat::Jpeg},
                 Case{"quarters.gif", ImageFormat::Gif, ImageFormat::Gif},
                 Case{"quarters.webp", ImageFormat::Webp, ImageFormat::Png},
                 Case{"quarters_24.bmp", ImageFormat::Bmp, ImageFormat::Png},
                 Case{"quarters.tiff", ImageFormat::Tiff, ImageFormat::Png}}) {
    SCOPED_TRACE(c.file);
    std::string file = testing::read_file(std::string(IMAGE_SAMPLES "/") + c.file);
    the_platform().write_to_clipboard({{ClipboardImage{c.format, {file.begin(), file.end()}}}});
    // Asks for PNG whatever was copied, as another program would, and decodes the answer to prove
    // that it is a real picture 32 pixels wide.
    std::string png = run("xclip", {"-o", "-selection", "clipboard", "-t", "image/png"});
    base::Result<Pixels> pixels =
        decode_image({reinterpret_cast<const uint8_t*>(png.data()), png.size()}, ImageCodec::Png);
    ASSERT_TRUE(pixels) << pixels.error().text;
    EXPECT_EQ(pixels->width, 32u);
    auto now = the_platform().read_from_clipboard();
    ASSERT_TRUE(now);
    EXPECT_EQ(std::get<ClipboardImage>(now->entries[0]).format, c.read_back);
  }

  // A broken picture is still there as it was copied.
  ClipboardImage broken{ImageFormat::Jpeg, {'J', 'P', 'G'}, sea_hash("JPG")};
  the_platform().write_to_clipboard({{broken}});
  EXPECT_EQ(the_platform().read_from_clipboard(), ClipboardItem{{broken}});
}

TEST_F(WindowsWindowTest, TakesDroppedFiles) {
  open();
  settle();
  events.clear();
  robot::Drag drag{
      .data = "file:///tmp/a\r\n", .over = native_window(hwnd()), .places = {{110, 90}, {120, 95}}};
  std::atomic<bool> done = false;
  // The drag runs on a thread of its own because the window can answer it only while this thread
  // handles messages, which it does in the wait below.
  std::jthread other([&] {
    EXPECT_TRUE(perform(drag).taken);
    done = true;
  });
  ASSERT_TRUE(wait([&] { return done.load(); }, 15s));
  std::vector<FileDragging> seen = events_of<FileDragging>();
  // One event on entering at 110, 90, one between, and the drop at 120, 95. Less the window's
  // corner, that makes 10, 10 and 20, 15.
  ASSERT_EQ(seen.size(), 3u);
  EXPECT_EQ(seen[0].phase, FileDragging::Phase::Enter);
  EXPECT_THAT(seen[0].files.paths, ElementsAre("/tmp/a"));
  EXPECT_EQ(seen[0].position, (Point{10, 10}));
  EXPECT_EQ(seen[2].phase, FileDragging::Phase::Drop);
  EXPECT_EQ(seen[2].position, (Point{20, 15}));
}

// ---- Appearance ----

struct DarkAndGlassy : UISettings {
  Color text{255, 255, 255};
  bool transparency = true;
  base::Result<Color> foreground() override { return text; }
  base::Result<bool> transparency_effects() override { return transparency; }
};

TEST_F(WindowsWindowTest, FollowsTheSystemsAppearanceUnlessToldOtherwise) {
  DarkAndGlassy settings;
  StandIn<UISettings> in_force(settings);
  open();
  int changes = 0;
  callbacks->on_appearance_changed = [&] { ++changes; };
  EXPECT_EQ(window->appearance(), WindowAppearance::Dark);
  // The answer tells whether the wish has changed, not whether the look has. Nothing was set
  // before, so clearing it changes nothing, while wishing for Dark on a dark system is a change
  // that on_appearance_changed does not report.
  EXPECT_FALSE(window->set_appearance(std::nullopt));
  EXPECT_TRUE(window->set_appearance(WindowAppearance::Dark));
  settle();
  EXPECT_EQ(changes, 0);
  EXPECT_TRUE(window->set_appearance(std::nullopt));

  settings.text = {0, 0, 0};
  // The way Windows announces new colours. The window reads the settings again while it handles
  // the message, so the check needs no wait.
  SendMessageW(hwnd(), WM_SETTINGCHANGE, 0, reinterpret_cast<LPARAM>("ImmersiveColorSet"));
  EXPECT_EQ(window->appearance(), WindowAppearance::Light);
  EXPECT_EQ(changes, 1);
  EXPECT_TRUE(window->set_appearance(WindowAppearance::VibrantDark));
  EXPECT_TRUE(wait([&] { return changes == 2; }));
}

/// A desktop that can do what none on X11 can.
struct GlassyCompositor : Compositor {
  DWORD type = DWMSBT_NONE;
  bool is_running() override { return true; }
  HRESULT set_backdrop(HWND, DWORD wanted) override {
    // Keeps the last backdrop asked for, so that a test can compare what was really set with what
    // the glass says of itself.
    type = wanted;
    return S_OK;
  }
  DWORD backdrop(HWND) override { return type; }
};

struct WatchedSession : UserSession {
  int watching = 0;
  bool saving = false;
  // Counts up and down, so that a watch without its end shows as a number other than zero.
  bool watch(HWND) override { return ++watching > 0; }
  void unwatch(HWND) override { --watching; }
  bool saves_battery() override { return saving; }
};

TEST_F(WindowsWindowTest, IsGlassOnlyWhileThatDisturbsNobody) {
  GlassyCompositor compositor;
  DarkAndGlassy settings;
  WatchedSession session;
  StandIn<Compositor> with_compositor(compositor);
  StandIn<UISettings> with_settings(settings);
  StandIn<UserSession> with_session(session);
  open();
  ASSERT_TRUE(wait_for_keyboard());

  QuietGlass glass(hwnd());
  const QuietGlass::WindowState able{.renderer_can_show_glass = true};
  auto is_on = [&](const QuietGlass::WindowState& state) {
    glass.evaluate(state);
    // Each evaluation also checks that the status agrees with the backdrop that the compositor was
    // given.
    EXPECT_EQ(glass.status().glass_on, compositor.type == DWMSBT_TRANSIENTWINDOW);
    return glass.status().glass_on;
  };
  // Before start, glass stays off even when every condition is met.
  EXPECT_FALSE(is_on(able));
  glass.start();
  EXPECT_TRUE(is_on(able));
  EXPECT_EQ(glass.status(), (GlassStatus{true, false, false, true}));

  // From here each condition is broken alone and then mended: high contrast, a renderer that
  // cannot show glass, saving battery, a session that is away and transparency turned off. Any one
  // of them is enough to turn glass off.
  EXPECT_FALSE(is_on({.high_contrast = true, .renderer_can_show_glass = true}));
  EXPECT_FALSE(is_on({}));
  EXPECT_TRUE(is_on(able));
  session.saving = true;
  EXPECT_FALSE(is_on(able));
  session.saving = false;
  glass.session_away = true;
  EXPECT_FALSE(is_on(able));
  glass.session_away = false;
  settings.transparency = false;
  EXPECT_FALSE(is_on(able));
  EXPECT_EQ(glass.status(), (GlassStatus{false, false, true, true}));
  settings.transparency = true;
  EXPECT_TRUE(is_on(able));
  glass.stop();
  EXPECT_EQ(compositor.type, DWMSBT_NONE);
  EXPECT_EQ(glass.status(), GlassStatus{});
  // What start began to watch, stop has given up.
  EXPECT_EQ(session.watching, 0);

  // In the window itself, two changes of the session lead to one refresh.
  window->set_background_appearance(WindowBackground::QuietGlass);
  EXPECT_TRUE(window->glass_status().settings_read);
  int changes = 0;
  callbacks->on_appearance_changed = [&] { ++changes; };
  settings.transparency = false;
  SendMessageW(hwnd(), WM_WTSSESSION_CHANGE, WTS_SESSION_LOCK, 0);
  SendMessageW(hwnd(), WM_POWERBROADCAST, PBT_APMSUSPEND, 0);
  // The refresh is put off until the messages run, which lets the lock and the suspend, sent one
  // after the other, share a single one.
  settle();
  EXPECT_EQ(changes, 1);
  EXPECT_TRUE(window->glass_status().transparency_reduced);
  // Leaving glass sets the status back to its initial state, including what was read from the
  // settings.
  window->set_background_appearance(WindowBackground::Opaque);
  EXPECT_EQ(window->glass_status(), GlassStatus{});
}

}  // namespace
}  // namespace vantor
