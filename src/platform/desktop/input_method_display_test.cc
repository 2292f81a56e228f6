/*
 * Types into real windows with xdotool and checks which messages reach them, with the input
 * method's side played in two ways. Fcitx runs the real fcitx5, which a test can pause, end and
 * start again. Server speaks the protocol itself over its own X connection, so a test decides when
 * a key comes back, what text is made and when the partner dies. Its constructor waits for a
 * client to call, so a window has to be made before it. The last test does without both and hands
 * random messages straight to an InputMethodLink.
 */
#include <gmock/gmock.h>

#include <atomic>
#include <cstdlib>
#include <map>
#include <random>
#include <thread>

#include "platform/desktop/drag_drop.h"
#include "platform/desktop/input_method.h"
#include "platform/desktop/input_method_link.h"
#include "platform/desktop/robot/drag_source.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/test_window.h"
#include "testing/temp_folder.h"

namespace platform {
namespace {

using robot::run;
using robot::settle;
using robot::wait;

// Read when the first window is made, whichever test does that.
const int environment = setenv("XMODIFIERS", "@im=fcitx", true);

/// Writes Korean, once Control and the space bar have turned it on.
struct Fcitx {
  Fcitx() {
    run("mkdir", {"-p", home / "fcitx5/conf"});
    // Lets the window show the text so far instead of fcitx5 itself; ComposesInTheWindow reads
    // that text with GCS_COMPSTR.
    testing::write_file(home / "fcitx5/conf/xim.conf", "UseOnTheSpot=True\n");
    // It starts with the plain keyboard, the first of the group, and the shortcut then switches to
    // hangul, the DefaultIM.
    testing::write_file(home / "fcitx5/profile",
                        "[Groups/0]\nName=Default\nDefault Layout=us\nDefaultIM=hangul\n"
                        "[Groups/0/Items/0]\nName=keyboard-us\n[Groups/0/Items/1]\nName=hangul\n"
                        "[GroupOrder]\n0=Default\n");
    start();
  }
  // Its own message bus and home keep it apart from an fcitx5 that may already run for the user.
  // Called again after the program's end, it starts with the same settings.
  void start() {
    program.emplace("dbus-run-session", std::vector<std::string>{"--", "fcitx5"},
                    std::vector{"HOME=" + home.path(), "XDG_CONFIG_HOME=" + home.path(),
                                "XDG_RUNTIME_DIR=" + home.path()});
  }

  // Declared before program and so destroyed after it: the folder is still there while fcitx5
  // ends.
  testing::TempFolder home;
  std::optional<robot::Running> program;
};

bool wait_for_context(const TestWindow& window) {
  return wait([&] { return ImmGetContext(window.handle) != nullptr; }, std::chrono::seconds(30));
}

TEST(InputMethod, ComposesInTheWindow) {
  ASSERT_EQ(environment, 0);
  std::string composed, result;
  LONG caret = -1;
  TestWindow window;
  window.answers[WM_IME_COMPOSITION] = [&](const MSG& message) {
    HIMC context = ImmGetContext(message.hwnd);
    auto read = [&](LPARAM what) {
      // The first call has no buffer and tells the size in bytes, the second fills the string. A
      // failure is negative and becomes an empty text. For 가 the size is 3, as it is compared in
      // UTF-8.
      LONG size = ImmGetCompositionStringW(context, static_cast<DWORD>(what), nullptr, 0);
      std::string text(static_cast<size_t>(std::max(size, 0)), '\0');
      ImmGetCompositionStringW(context, static_cast<DWORD>(what), text.data(),
                               static_cast<DWORD>(text.size()));
      return text;
    };
    // Set anew by each message, so one without GCS_COMPSTR, as when the composition is called off,
    // leaves it empty. The waits for an empty text below rely on this.
    composed = message.lParam & GCS_COMPSTR ? read(GCS_COMPSTR) : "";
    if (message.lParam & GCS_RESULTSTR) result += read(GCS_RESULTSTR);
    if (message.lParam & GCS_CURSORPOS)
      caret = ImmGetCompositionStringW(context, GCS_CURSORPOS, nullptr, 0);
    return 0;
  };
  // Telling it keeps the thread busy while the input method goes on.
  window.answers[WM_IME_STARTCOMPOSITION] = [&, x = LONG{0}](const MSG& message) mutable {
    COMPOSITIONFORM place{.dwStyle = CFS_POINT, .ptCurrentPos = {++x, 20}};
    EXPECT_TRUE(ImmSetCompositionWindow(ImmGetContext(message.hwnd), &place));
    return 0;
  };
  // The window comes first and the input method second: a window that is already open and has the
  // keyboard must still get its context.
  ASSERT_TRUE(window.wait_for_keyboard());
  Fcitx fcitx;
  ASSERT_TRUE(wait_for_context(window));
  settle();

  // Control and the space bar turn it on, or off again. Before it's ready it hands the letter back.
  auto is_handed_back = [&] {
    return std::ranges::any_of(window.seen, [](const MSG& message) {
      return message.message == WM_KEYDOWN && message.wParam == 'R';
    });
  };
  // The shortcut toggles, so an attempt that switches hangul off gets the r handed back, and the
  // next one switches it on again. The loop ends with the composition still open, ready for the k.
  for (int attempt = 0; attempt < 20 && composed.empty(); ++attempt) {
    window.seen.clear();
    run("xdotool", {"keydown", "37", "key", "65", "keyup", "37", "key", "27"});  // r
    wait([&] { return !composed.empty() || is_handed_back(); });
  }
  EXPECT_TRUE(window.got(WM_IME_STARTCOMPOSITION));
  // On the Korean layout r is ㄱ and k is ㅏ. Together they are the one syllable 가, so the text is
  // replaced, not lengthened.
  run("xdotool", {"key", "45"});  // k
  EXPECT_TRUE(wait([&] { return composed == "가"; })) << composed;
  EXPECT_GE(caret, 0);
  run("xdotool", {"key", "36"});  // Enter
  EXPECT_TRUE(wait([&] { return result == "가" && composed.empty(); })) << result;
  run("xdotool", {"key", "27"});
  EXPECT_TRUE(wait([&] { return composed == "ㄱ"; })) << "the first letter shows at once";
  run("xdotool", {"key", "Escape"});
  EXPECT_TRUE(wait([&] { return composed.empty(); }));

  // It dies in the middle of a word. Without it, keys come as they are.
  run("xdotool", {"key", "27"});
  EXPECT_TRUE(wait([&] { return composed == "ㄱ"; }));
  window.seen.clear();
  fcitx.program.reset();
  EXPECT_TRUE(wait([&] { return ImmGetContext(window.handle) == nullptr; }));
  // Only the WM_IME_COMPOSITION handler writes composed, so this proves that the window was told
  // to drop its text and not merely that the composition ended.
  EXPECT_TRUE(wait([&] { return composed.empty() && window.got(WM_IME_ENDCOMPOSITION); }));
  window.seen.clear();
  run("xdotool", {"key", "38"});
  EXPECT_TRUE(wait([&] { return window.got(WM_KEYDOWN); }));
}

TEST(InputMethod, NoWindowWaitsForIt) {
  Fcitx fcitx;
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  ASSERT_TRUE(wait_for_context(window));
  settle();

  // It hangs, and windows come, go and tell it things.
  fcitx.program->pause();
  window.seen.clear();
  run("xdotool", {"key", "38"});  // a
  COMPOSITIONFORM place{.dwStyle = CFS_POINT, .ptCurrentPos = {7, 7}};
  ImmSetCompositionWindow(ImmGetContext(window.handle), &place);
  {
    TestWindow other;
    EXPECT_TRUE(other.wait_for_keyboard());
  }
  EXPECT_TRUE(window.wait_for_keyboard());
  run("xdotool", {"key", "39"});
  auto keys = [&] {
    std::string typed;
    for (const MSG& message : window.seen) {
      if (message.message == WM_KEYDOWN) typed += static_cast<char>(message.wParam);
    }
    return typed;
  };
  // The a was typed before the keyboard went to the other window and the s after it came back, so
  // the order must hold across that change.
  EXPECT_TRUE(wait([&] { return keys() == "AS"; })) << "they come late, but they come: " << keys();
  EXPECT_EQ(ImmGetContext(window.handle), nullptr);
  run("xdotool", {"key", "40"});
  EXPECT_TRUE(wait([&] { return keys() == "ASD"; })) << "nobody waits any more";
  fcitx.program->go_on();
  ASSERT_TRUE(wait_for_context(window)) << "it's back";
  settle();
  // Once it goes on, fcitx5 reads the keys that were sent to it earlier and may hand them back.
  // The window already has them and must not get them twice.
  EXPECT_EQ(keys(), "ASD") << "it had read them, too";

  // It dies without a word, and another one starts.
  fcitx.program->pause();
  window.seen.clear();
  run("xdotool", {"key", "38", "key", "39"});
  settle();
  fcitx.program.reset();
  EXPECT_TRUE(wait([&] { return window.count(WM_KEYUP) == 2; })) << "no key is lost";
  EXPECT_EQ(ImmGetContext(window.handle), nullptr);
  fcitx.start();
  EXPECT_TRUE(wait_for_context(window));
}

/// An input method whose every word the test chooses.
struct Server {
  // Starts as a client expects of an input method: it owns the selection with the name from
  // XMODIFIERS, lists it on the root window, waits for the client's call and answers with its own
  // window. The selection has its owner before the list changes, so a client that looks then finds
  // one.
  Server() {
    const Atom selection = XInternAtom(other, "@server=fcitx", false);
    XSetSelectionOwner(other, selection, window, CurrentTime);
    XChangeProperty(other, DefaultRootWindow(+other), XInternAtom(other, "XIM_SERVERS", false),
                    XA_ATOM, 32, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(&selection), 1);
    XSync(other, false);
    client = static_cast<XWindow>(next("_XIM_XCONNECT").data.l[0]);
    say("_XIM_XCONNECT", {.l = {static_cast<long>(window)}}, 32);
  }
  XClientMessageEvent next(const char* type) {
    const Atom wanted = XInternAtom(other, type, false);
    XEvent event{};
    EXPECT_TRUE(robot::wait([&] {
      while (XPending(other)) {
        XNextEvent(other, &event);
        if (event.type == ClientMessage && event.xclient.message_type == wanted) return true;
      }
      return false;
    }));
    return event.xclient;
  }
  using Data = decltype(XClientMessageEvent::data);
  void say(const char* type, Data data, int format) {
    XEvent event{};
    event.xclient.type = ClientMessage;
    event.xclient.window = client;
    event.xclient.message_type = XInternAtom(other, type, false);
    event.xclient.format = format;
    event.xclient.data = data;
    XSendEvent(other, client, false, NoEventMask, &event);
    XFlush(other);
  }
  // For messages that fit into the event: at most 20 bytes, the size of data.b, with the rest left
  // zero. The first byte is the kind; the third and fourth count the body in units of 4 bytes, low
  // byte first.
  void say(const std::string& bytes) {
    Data data{};
    std::ranges::copy(bytes, data.b);
    say("_XIM_PROTOCOL", data, 8);
  }
  /// Asks for the presses from all windows.
  bool takes_keys_of(const TestWindow& window) {
    // Kind 37 with 3 units: method 1, context 0, which stands for all windows, mask 1, which is
    // KeyPressMask, and no keys to be answered. No context exists yet; the one made next starts
    // with these wishes.
    say({37, 0, 3, 0, 1, 0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0});
    say({45, 0, 0, 0});
    // Makes context 1 of method 1. It has to follow the message above, which has the link ask for
    // a context: without a request waiting, the link ignores this.
    say({51, 0, 1, 0, 1, 0, 1, 0});
    return wait_for_context(window);
  }
  /// Gives back the next key.
  void return_key() {
    XClientMessageEvent message;
    do message = next("_XIM_PROTOCOL");
    while (!is_key(message));
    return_key(message, take_key(message));
  }
  static bool is_key(const XClientMessageEvent& message) {
    // A forwarded key doesn't fit into the event, so it comes with format 32 and its size in l[0]:
    // 4 bytes of header and 40 of body.
    return message.format == 32 && message.data.l[0] == 44;
  }
  std::string take_key(const XClientMessageEvent& message) {
    Atom type;
    int format = 0;
    unsigned long count = 0, left = 0;
    unsigned char* bytes = nullptr;
    // The length counts units of 4 bytes, so 11 covers all 44. Reading also deletes the property,
    // which frees its name for a later message.
    XGetWindowProperty(other, window, static_cast<Atom>(message.data.l[1]), 0, 11, true,
                       AnyPropertyType, &type, &format, &count, &left, &bytes);
    std::string key(reinterpret_cast<const char*>(bytes), count);
    XFree(bytes);
    return key;
  }
  void return_key(const XClientMessageEvent& message, const std::string& key) {
    // The bytes go back as they came, under the same name but on the client's window, and are
    // announced with the same data. A forwarded key has the same layout in both directions.
    XChangeProperty(other, client, static_cast<Atom>(message.data.l[1]), XA_STRING, 8,
                    PropModeAppend, reinterpret_cast<const unsigned char*>(key.data()),
                    static_cast<int>(key.size()));
    say("_XIM_PROTOCOL", message.data, 32);
  }
  /// As ibus: handles all that has come, and tells the text of the keys it wants only then.
  void handle_all(const std::map<int, std::string>& texts) {
    std::string made;
    XSync(other, false);
    while (XPending(other)) {
      XEvent event;
      XNextEvent(other, &event);
      if (event.type == SelectionRequest) {
        // The question that shows the client how far its partner has read. The answer repeats the
        // question's fields and writes no property, as its arrival is what counts.
        const XSelectionRequestEvent& question = event.xselectionrequest;
        XEvent answer{};
        answer.xselection = {SelectionNotify,
                             0,
                             false,
                             other,
                             question.requestor,
                             question.selection,
                             question.target,
                             question.property,
                             question.time};
        XSendEvent(other, question.requestor, false, NoEventMask, &answer);
      } else if (event.type == ClientMessage && is_key(event.xclient)) {
        const std::string key = take_key(event.xclient);
        // Byte 13 is the keycode. Before it come 4 bytes of header, 8 of ids, flags and the serial
        // number's upper half, and 1 for the type.
        auto text = texts.find(key[13]);
        text == texts.end() ? return_key(event.xclient, key) : void(made += text->second);
      }
    }
    // Kind 63 with 3 units: method 1, context 1, flag 2 for text, size 1 and the letter, then
    // zeros as padding. Each letter is a message of its own, so the texts must be plain ASCII.
    for (char letter : made) say({63, 0, 3, 0, 1, 0, 1, 0, 2, 0, 1, 0, letter});
    XFlush(other);
  }

  // Declared first, as the window is made on it. When the connection closes, the X server destroys
  // the window and the selection loses its owner: so dies this input method.
  OwnConnection other;
  XWindow window = XCreateSimpleWindow(other, DefaultRootWindow(+other), 0, 0, 1, 1, 0, 0, 0);
  XWindow client = no_xid;
};

TEST(InputMethod, AKeyOnItsWayIsNotHeldWhenThePointerComesIn) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  ASSERT_TRUE(server.takes_keys_of(window));
  run("xdotool", {"mousemove", "1", "1"});
  settle();
  window.seen.clear();
  run("xdotool", {"keydown", "38"});
  settle();
  // The pointer comes into the window while the server still holds the press. X may report at such
  // a moment which keys are down, and that must not make the press look like a repeated one.
  run("xdotool", {"mousemove", "0", "0", "mousemove", "--window",
                  std::to_string(native_window(window.handle)), "20", "20"});
  settle();
  server.return_key();
  run("xdotool", {"keyup", "38"});
  ASSERT_TRUE(wait([&] { return window.got(WM_KEYDOWN); }));
  for (const MSG& message : window.seen) {
    if (message.message == WM_KEYDOWN)
      EXPECT_FALSE(message.lParam & 1 << 30) << "it was pressed once";
  }
}

TEST(InputMethod, WantsOnlyPresses) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  ASSERT_TRUE(server.takes_keys_of(window));
  window.seen.clear();
  for (int i = 0; i < 2; ++i) {
    run("xdotool", {"key", "38"});
    // The key is already up again, but its release wasn't sent to the server, which asked for
    // presses. It has to wait here until its press is back.
    server.return_key();
  }
  ASSERT_TRUE(wait([&] { return window.count(WM_KEYUP) == 2; }));
  std::vector<std::pair<UINT, bool>> keys;  // and whether each was down before
  for (const MSG& message : window.seen) {
    if (message.message == WM_KEYDOWN || message.message == WM_KEYUP)
      keys.emplace_back(message.message, message.lParam >> 30 & 1);
  }
  const std::vector<std::pair<UINT, bool>> expected{
      {WM_KEYDOWN, false}, {WM_KEYUP, true}, {WM_KEYDOWN, false}, {WM_KEYUP, true}};
  EXPECT_EQ(keys, expected);
}

TEST(InputMethod, MakesTextThatStaysBeforeTheKeysBehindIt) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  ASSERT_TRUE(server.takes_keys_of(window));
  window.seen.clear();
  run("xdotool", {"key", "38", "39", "40", "41"});  // asdf
  settle();
  // The third key makes nothing.
  ASSERT_TRUE(wait([&] {
    // With all four keys in one batch, S and F go back before the x is told, yet the window must
    // get the x first, since its key was typed first. Repeating the call answers questions that
    // come later.
    server.handle_all({{38, "x"}, {40, ""}});
    return window.count(WM_KEYUP) == 4;
  }));
  std::string order;
  for (const MSG& message : window.seen) {
    if (message.message == WM_KEYDOWN) order += static_cast<char>(message.wParam);
    if (message.message == WM_IME_COMPOSITION) order += '*';
  }
  EXPECT_EQ(order, "*SF");
}

TEST(InputMethod, HasClicksAndTheEndWaitForTheKeysBeforeThem) {
  robot::WindowManager manager;
  TestWindow window;
  window.answers[WM_SYSCOMMAND] = [](const MSG&) { return 0; };  // the window stays
  ASSERT_TRUE(window.wait_for_keyboard());
  std::optional<Server> server(std::in_place);
  ASSERT_TRUE(server->takes_keys_of(window));
  // First the key is given back, then the server dies while it holds one. The order must be the
  // same, and the death comes last because no server follows it.
  for (bool dies : {false, true}) {
    window.seen.clear();
    run("xdotool", {"mousemove", "200", "200", "key", "38", "click", "1"});
    robot::close_window(native_window(window.handle));
    settle();
    dies ? server.reset() : server->return_key();
    ASSERT_TRUE(wait([&] { return window.got(WM_KEYUP) && window.got(WM_SYSCOMMAND); }));
    const std::vector<UINT> expected{WM_KEYDOWN, WM_KEYUP, WM_LBUTTONDOWN, WM_LBUTTONUP,
                                     WM_SYSCOMMAND};
    std::vector<UINT> order;
    for (const MSG& message : window.seen) {
      if (std::ranges::count(expected, message.message)) order.push_back(message.message);
    }
    EXPECT_EQ(order, expected);
  }
}

TEST(InputMethod, HasFilesWaitForTheKeysBeforeThemAndNobodyTakesThemBack) {
  struct Target : DropTarget {
    void drag_enter(HDROP, POINT, DWORD*) override { is_over = true; }
    void drag_over(POINT, DWORD*) override {}
    void drag_leave() override {}
    void drop(POINT, DWORD*) override { was_after_key = window->got(WM_KEYDOWN); }
    TestWindow* window = nullptr;
    bool is_over = false;
    // Stays empty when no drop comes, which the check at the end tells apart from a drop that came
    // too early.
    std::optional<bool> was_after_key;
  } target;
  TestWindow window;
  target.window = &window;
  ASSERT_EQ(RegisterDragDrop(window.handle, &target), S_OK);
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  ASSERT_TRUE(server.takes_keys_of(window));
  run("xdotool", {"key", "38"});
  std::atomic<bool> is_done = false;
  // The drag needs its own thread, as it waits for answers that this one gives while it handles
  // messages. It is joined before the window and the target, declared earlier, are destroyed.
  std::jthread other([&, over = native_window(window.handle)] {
    robot::perform({.data = "file:///tmp/a\r\n", .over = over, .places = {{200, 200}}});
    is_done = true;
  });
  EXPECT_TRUE(wait([&] { return target.is_over; }));
  EXPECT_FALSE(window.got(WM_KEYDOWN)) << "the source waits for an answer";
  server.return_key();
  EXPECT_TRUE(wait([&] { return is_done.load(); }, std::chrono::seconds(15)));
  EXPECT_EQ(target.was_after_key, true);
  RevokeDragDrop(window.handle);
}

TEST(InputMethod, GivesTheKeysBackThoughNothingElseHappens) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  ASSERT_TRUE(server.takes_keys_of(window));
  window.seen.clear();
  run("xdotool", {"key", "38"});
  XSetInputFocus(server.other, no_xid, RevertToPointerRoot, CurrentTime);
  XSync(server.other, false);
  settle();
  // Nothing but the method's silence may wake the loop.
  std::atomic<bool> was_woken = false;
  // Ends the loop after 100 times 100 ms, ten seconds, well beyond the three seconds of silence
  // that an input method is granted. When the key comes in time, the destructor requests a stop
  // and the thread leaves after its current sleep.
  std::jthread watchdog([&](const std::stop_token& stop) {
    for (int i = 0; i < 100 && !stop.stop_requested(); ++i)
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    if (stop.stop_requested()) return;
    was_woken = true;
    PostQuitMessage(0);
  });
  for (MSG message; !window.got(WM_KEYDOWN) && GetMessageW(&message, nullptr, 0, 0);)
    DispatchMessageW(&message);
  EXPECT_FALSE(was_woken);
}

TEST(InputMethod, TalksWithoutEnd) {
  TestWindow window;
  ASSERT_TRUE(window.wait_for_keyboard());
  Server server;
  // Each message fills the event's 20 bytes: the header and 4 units of body. The loop handles no
  // events itself, so they can pile up for the client.
  for (int i = 0; i < 110'000; ++i) server.say({63, 0, 4, 0, 1, 0, 1, 0, 2, 0, 1, 0, 'x'});
  XSync(server.other, false);
  settle();
  XWindowAttributes attributes;
  EXPECT_FALSE(XGetWindowAttributes(server.other, server.client, &attributes)) << "nobody listens";
  run("xdotool", {"key", "38"});
  EXPECT_TRUE(wait([&] { return window.got(WM_KEYDOWN); }));
}

TEST(InputMethod, MaySayWhatItLikes) {
  TestWindow window;
  const XWindow native = native_window(window.handle);
  OwnConnection other;
  const XWindow server = XCreateSimpleWindow(
      other, DefaultRootWindow(static_cast<::Display*>(other)), 0, 0, 1, 1, 0, 0, 0);
  XSync(other, false);
  size_t told = 0;
  InputMethodLink link(server, [&](const InputMethodNews&) { ++told; });
  // No styles are known yet, so the link just remembers the window and asks for its context when
  // kind 45 arrives.
  link.set_focus(native, true);
  XSync(x11()->display, false);
  XEvent greeting;
  XNextEvent(other, &greeting);

  XClientMessageEvent message{};
  message.window = static_cast<XWindow>(greeting.xclient.data.l[0]);
  message.message_type = XInternAtom(x11()->display, "_XIM_PROTOCOL", false);
  auto say = [&](std::string bytes) {
    if (bytes.size() <= sizeof message.data.b) {
      message.format = 8;
      bytes.resize(sizeof message.data.b);
      std::ranges::copy(bytes, message.data.b);
    } else {
      message.format = 32;
      message.data.l[0] = static_cast<long>(bytes.size());
      message.data.l[1] = XA_WM_NAME;
      XChangeProperty(x11()->display, message.window, XA_WM_NAME, XA_STRING, 8, PropModeAppend,
                      reinterpret_cast<const unsigned char*>(bytes.data()),
                      static_cast<int>(bytes.size()));
    }
    EXPECT_TRUE(link.take(message));
  };
  say({45, 0, 0, 0});              // its styles: none
  say({51, 0, 1, 0, 1, 0, 1, 0});  // the window is its number 1
  EXPECT_EQ(told, 1u);

  std::mt19937 random(1);
  for (int i = 0; i < 20'000; ++i) {
    std::string bytes(4 + random() % 60, '\0');
    // About two bytes in three are 0 to 3, which gives many believable sizes, counts and flags;
    // the others can be anything.
    for (char& byte : bytes) byte = static_cast<char>(random() % 3 ? random() % 4 : random());
    constexpr char kinds[] = {20, 31, 34, 37, 39, 45, 51, 60, 61, 63, 73, 75, 76, 78};
    bytes[0] = kinds[random() % std::size(kinds)];
    // Method 1 and context 1, the one made above. With random ids nearly all messages to a context
    // would be dropped before they reach it.
    if (bytes.size() >= 8) bytes.replace(4, 4, std::string{1, 0, 1, 0});
    say(bytes);
    if (i % 16 == 0) link.set_place(native, {1, 2});
  }
  EXPECT_GT(told, 1000u);
}

}  // namespace
}  // namespace platform
