// Stories of somebody who sits down at the real client, with a real brain behind it. The shell
// writes into files what reached it; the screen is looked at for colours.
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <optional>
#include <thread>

#include "corvel/connect/local_attach.h"
#include "corvel/invitation/testing/qr_picture.h"
#include "corvel/profile/profile_state.h"
#include "corvel/servers/pool_file.h"
#include "peers/gateway/gateway.h"
#include "platform/desktop/drag_drop.h"
#include "platform/desktop/robot/drag_source.h"
#include "platform/desktop/robot/portal.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/desktop/robot/special_keys.h"
#include "platform/image/image.h"
#include "platform/os/child.h"
#include "platform/os/program.h"
#include "testing/home.h"

namespace corvel {
namespace {

using namespace std::chrono_literals;
using platform::Child;
using platform::robot::run;
using platform::robot::ScreenPoint;
using platform::robot::ScreenWatch;

// Colours that nothing else on the screen has.
constexpr uint32_t prompt_color = 0xFF00FF;
constexpr uint32_t mark_color = 0x00FF00;
/// Only a button that most will want has it.
constexpr uint32_t button_color = 0x1D5F72;
/// The chosen page of the settings, where the list of sessions is.
constexpr uint32_t page_color = 0xDEECEF;
// Behind the words of a form's button: one that changes something, and one that ends terminals.
constexpr uint32_t change_color = 0xDCE4E8;
constexpr uint32_t end_color = 0xE8E0E1;

/// On a busy machine the client alone needs a quarter of that to start.
constexpr std::chrono::seconds patience{60};

bool wait_until(const std::function<bool()>& done, std::chrono::milliseconds at_most = patience) {
  auto deadline = std::chrono::steady_clock::now() + at_most;
  while (!done()) {
    if (std::chrono::steady_clock::now() > deadline) return false;
    std::this_thread::sleep_for(5ms);
  }
  return true;
}

/// A user's home, a brain and the client, each a process of its own.
class ClientStory : public ::testing::Test {
 protected:
  ClientStory() { start_brain(); }
  ~ClientStory() override {
    for (std::optional<Child>* program : {&second_, &client_, &brain_}) {
      if (*program) (*program)->kill();
    }
  }

  static std::string beside_us(std::string_view program) {
    std::string own = platform::program_path().value();
    return own.substr(0, own.rfind('/') + 1).append(program);
  }
  Child start(std::string_view name, platform::Stream error = platform::Stream::Inherited) {
    return platform::start_child({.program = beside_us(name),
                                  .environment = {{"XDG_CONFIG_HOME", home_ / "config"},
                                                  {"XDG_RUNTIME_DIR", home_.path()},
                                                  {"ONDREL_MUX_INSTANCE", "story"}},
                                  .error = error})
        .value();
  }
  void start_brain() {
    brain_ = start("brain");
    ASSERT_TRUE(
        wait_until([&] { return start("first_terminal", platform::Stream::Null).wait() == 0; }));
  }
  void open_client() {
    client_ = start("ondrel-corvel");
    ASSERT_TRUE(sees(prompt_color)) << "no prompt";
    click(*screen_.wait_for(prompt_color, 0ms));
  }
  /// The newest that has a terminal.
  static std::string client_window() {
    std::string found = run("xdotool", {"search", "--name", "ondrel-corvel"});
    if (!found.empty()) found.pop_back();  // the line break
    return found.substr(found.rfind('\n') + 1);
  }
  void close_client() {
    platform::robot::close_window(std::stoul(client_window()));
    EXPECT_TRUE(wait_until([&] { return client_->exit_code().value().has_value(); }));
    EXPECT_EQ(client_->exit_code().value(), 0);
  }

  // ---- What the user does ----

  void click(ScreenPoint place) {
    run("xdotool",
        {"mousemove", std::to_string(place.x + 100), std::to_string(place.y + 100), "click", "1"});
  }
  void type(const std::string& text) { run("xdotool", {"type", "--delay", "2", text}); }
  void press(const std::string& key) { run("xdotool", {"key", key}); }
  /// Keys by their places on the keyboard, whatever the layout types there.
  void press_with_control(int place) {
    run("xdotool", {"keydown", "37", "key", std::to_string(place), "keyup", "37"});
  }
  void enter(const std::string& command) {
    type(command);
    press("Return");
  }

  /// What is typed from now on goes into a file, and no longer to the shell.
  void take_text(const std::string& name) {
    enter("clear; printf '\\033[48;5;46m \\033[0m\\n'; cat > " + name);
    EXPECT_TRUE(sees(mark_color));
  }

  /// A key that follows what was typed too soon opens nothing.
  bool opens_new_shell() {
    return wait_until([&] {
      press("Return");
      return screen_.wait_for(prompt_color, 800ms).has_value();
    });
  }

  /// Waits for the list of a server's sessions, and chooses there.
  bool opens_new_session() {
    return wait_until([&] {
      press("Down");
      press("Return");
      return screen_.wait_for(prompt_color, 800ms).has_value();
    });
  }

  /// Goes to where the only Space is renamed or closed.
  bool opens_menu_of_space() {
    run("xdotool", {"mousemove", "640", "500"});  // no button is there to change its colour
    press("ctrl+comma");
    if (!sees_button(page_color)) return false;
    // Up to the Space, and on to the last button in its row.
    run("xdotool", {"key", "Page_Up", "Tab", "Tab", "Tab", "Tab", "Tab", "Return"});
    return sees_button(change_color);
  }

  /// All that people do within a day, in the terminal that they see.
  void spend_a_day();

  // ---- What the user gets ----

  bool sees(uint32_t color) { return screen_.wait_for(color, patience).has_value(); }
  /// A whole button. Single pixels of its colour are on edges elsewhere.
  bool sees_button(uint32_t color) {
    return wait_until([&] { return screen_.count(color) > 1000; });
  }
  bool sees_title(std::string_view part) {
    return wait_until([&] {
      return run("xdotool", {"search", "--name", "ondrel-corvel", "getwindowname", "%@"})
          .contains(part);
    });
  }
  /// As another client has them in its list.
  std::vector<ProjectedRow> terminals() {
    NamedSession other =
        connect_existing_mux(headless::LocalMux{"story"}, {}, [] { return false; }).value();
    std::vector<ProjectedRow> rows = other.session.view->rows();
    other.session.view->brain()->connection->shut_down();
    return rows;
  }
  bool makes(const std::string& name) {
    return wait_until([&] { return std::filesystem::exists(home_ / name); });
  }
  /// A file that the shell wrote, once it has this content; else what it has in the end.
  std::string file(const std::string& name, const std::string& wanted) {
    std::string content;
    wait_until([&] {
      if (!std::filesystem::exists(home_ / name)) return false;
      content = testing::read_file(home_ / name);
      return content == wanted;
    });
    return content;
  }

  /// One for all stories: a display begins anew when nobody is connected to it.
  static ScreenWatch& the_screen() {
    static ScreenWatch screen;
    return screen;
  }

  testing::Home home_;
  ScreenWatch& screen_ = the_screen();
  std::optional<Child> brain_, client_, second_;
};

void ClientStory::spend_a_day() {
  enter("cd *\\ *");
  ASSERT_TRUE(sees_title("~/Мои проекты"));
  ASSERT_TRUE(opens_menu_of_space());
  run("xdotool", {"key", "Tab", "Return"});
  type("Work");
  press("Return");
  EXPECT_TRUE(wait_until([&] { return terminals().at(0).space_label == "Work"; }));
  ASSERT_TRUE(sees_button(page_color));
  press("Escape");
  ASSERT_TRUE(sees(prompt_color));

  const std::string text = "первая\nвторая\n";
  run("xclip", {"-selection", "clipboard"}, text);
  take_text("~/pasted");
  press("ctrl+v");
  press("ctrl+d");
  EXPECT_EQ(file("pasted", text), text);

  // The title changes all the time while the user reads what will end.
  enter("sh ~/progress");
  ASSERT_TRUE(sees_title("files are done"));
  ASSERT_TRUE(opens_menu_of_space());
  run("xdotool", {"key", "Tab", "Tab", "Return"});
  ASSERT_TRUE(sees_button(end_color)) << "what will end";
  run("xdotool", {"key", "Tab", "Return"});
  ASSERT_TRUE(wait_until([&] { return terminals().empty(); }));
  ASSERT_TRUE(opens_new_shell());

  // The next start comes back to the same shell.
  enter("mine=yes; cd ~/$'\\317'*");
  ASSERT_TRUE(sees_title("~/\uFFFD"));
  close_client();
  open_client();
  enter("echo $mine $PWD > ~/shell");
  const std::string shell = "yes " + home_.archive + "\n";
  EXPECT_EQ(file("shell", shell), shell);
}

TEST_F(ClientStory, ADayOnThisMachine) {
  platform::robot::WindowManager manager;
  open_client();
  spend_a_day();
}

TEST_F(ClientStory, TypingInEveryLayout) {
  open_client();
  enter("echo hello > typed");
  EXPECT_EQ(file("typed", "hello\n"), "hello\n");

  // A key that waits while the layout changes may mean something else.
  enter("cat > cyrillic");
  ASSERT_TRUE(makes("cyrillic"));
  run("setxkbmap", {"ru"});
  run("xdotool", {"key", "43", "31", "36"});                      // the places of h, i and Enter
  run("xdotool", {"keydown", "37", "key", "40", "keyup", "37"});  // Ctrl+D ends the text
  EXPECT_EQ(file("cyrillic", "рш\n"), "рш\n");

  run("setxkbmap", {"us"});
  enter("sleep 1000 > asleep; echo interrupted > after");
  ASSERT_TRUE(makes("asleep"));
  run("setxkbmap", {"ru"});
  press_with_control(54);  // C
  run("setxkbmap", {"us"});
  enter("echo free > after");
  EXPECT_EQ(file("after", "free\n"), "free\n");
}

TEST_F(ClientStory, SpecialKeyboardsTypeAsInXterm) {
  open_client();
  enter("clear; stty raw -echo; printf '\\033[48;5;46m \\033[0m'; cat > keys");
  ASSERT_TRUE(sees(mark_color));
  std::string sent;
  for (const platform::robot::SpecialKey& key : platform::robot::special_keys) {
    key.set_layout();
    key.press();
    sent += key.xterm;
    ASSERT_EQ(file("keys", sent), sent) << key.name;
  }
  run("setxkbmap", {"us"});
}

TEST_F(ClientStory, PastingSeveralLines) {
  open_client();
  run("xclip", {"-selection", "clipboard"}, "one\ntwo\n");
  take_text("pasted");
  press("ctrl+v");
  press("ctrl+d");
  EXPECT_EQ(file("pasted", "one\ntwo\n"), "one\ntwo\n");
}

TEST_F(ClientStory, PastingAPicture) {
  open_client();
  auto png = platform::encode_png({.width = 1, .height = 1, .rgba = {1, 2, 3, 4}}).value();
  run("xclip", {"-selection", "clipboard", "-t", "image/png"}, std::string(png.begin(), png.end()));
  type("echo ");
  press("ctrl+v");
  enter(" > pasted");
  ASSERT_TRUE(makes("pasted"));
  ASSERT_TRUE(wait_until([&] { return !testing::read_file(home_ / "pasted").empty(); }));
  std::string path = testing::read_file(home_ / "pasted");
  path.pop_back();
  EXPECT_TRUE(path.starts_with(home_ / ".ondrel-paste-v1/")) << path;
  EXPECT_TRUE(testing::read_file(path).starts_with("\x89PNG"));
}

TEST_F(ClientStory, DroppingAFile) {
  open_client();
  testing::write_file(home_ / "source", "dropped");
  std::filesystem::create_directory(home_ / "elsewhere");
  std::filesystem::rename(home_ / "source", home_ / "elsewhere/it's a file");
  const ScreenPoint place = *screen_.wait_for(prompt_color, 0ms);
  platform::robot::Drag drag{
      .data = platform::uri_of_file(home_ / "elsewhere/it's a file") + "\r\n",
      .over = std::stoul(client_window()),
      .places = {{place.x + 100, place.y + 100}, {place.x + 120, place.y + 100}},
      .drops = false};
  std::this_thread::sleep_for(700ms);  // until the window has nothing more to show, and rests
  constexpr uint32_t frame_of_card = 0x1D5F72;
  auto hover = std::async(std::launch::async, [&] {
    // Stays over the window for a while.
    drag.places.resize(200, {place.x + 120, place.y + 100});
    return perform(drag).accepted;
  });
  EXPECT_TRUE(sees(frame_of_card));
  EXPECT_TRUE(hover.get().back());
  EXPECT_TRUE(wait_until([&] { return screen_.count(frame_of_card) == 0; })) << "it has left";

  type("cat ");
  drag.drops = true;
  EXPECT_TRUE(perform(drag).taken);
  EXPECT_EQ(file("it's a file", "dropped"), "dropped");
  // Its path comes with the end of the copy, which the card tells.
  std::this_thread::sleep_for(500ms);
  enter(" > read");
  EXPECT_EQ(file("read", "dropped"), "dropped");
}

TEST_F(ClientStory, SelectingAcrossLinesThatAreWrapped) {
  open_client();
  enter("clear; printf '\\033[48;5;46m \\033[0m%0200d\\n' 7");
  ASSERT_TRUE(sees(mark_color));
  ScreenPoint mark = *screen_.wait_for(mark_color, 0ms);
  run("xdotool",
      {"mousemove", std::to_string(mark.x + 1), std::to_string(mark.y + 5), "mousedown", "1",
       "mousemove", std::to_string(mark.x + 300), std::to_string(mark.y + 30), "mousemove",
       std::to_string(mark.x + 850), std::to_string(mark.y + 30), "mouseup", "1"});
  std::string copied;
  EXPECT_TRUE(wait_until([&] {
    copied = run("xclip", {"-selection", "clipboard", "-o"});
    return copied.size() >= 201;
  })) << copied;
  EXPECT_EQ(copied, " " + std::string(199, '0') + "7");
}

TEST_F(ClientStory, TheShellKnowsTheSizeOfTheWindow) {
  open_client();
  enter("while sleep 0.01; do seq 50; stty size > size; done");
  ASSERT_TRUE(makes("size"));
  std::string before = testing::read_file(home_ / "size");
  run("xdotool", {"windowsize", client_window(), "500", "400"});
  EXPECT_TRUE(wait_until([&] {
    std::string now = testing::read_file(home_ / "size");
    return !now.empty() && now != before;
  }));
  press("ctrl+c");
}

TEST_F(ClientStory, EditingAFile) {
  open_client();
  enter("vim -u NONE notes");
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  type("ione two");
  press("Escape");
  run("xdotool", {"key", "Home", "x"});
  enter(":wq");
  EXPECT_EQ(file("notes", "ne two\n"), "ne two\n");
  EXPECT_TRUE(sees(prompt_color)) << "the screen is as it was";
}

TEST_F(ClientStory, TheOnlyShellEndsAndTheBrainIsKilled) {
  open_client();
  enter("exit");
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  ASSERT_TRUE(opens_new_shell());

  brain_->kill();
  (void)brain_->wait();
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  press("Return");  // nobody is there yet
  brain_ = start("brain");
  EXPECT_TRUE(opens_new_shell());
}

TEST_F(ClientStory, AShellOutlivesItsConnection) {
  open_client();
  enter("mine=yes");
  // The brain sends its clients away, as if a newer one took over. Whoever types on needn't know.
  kill(brain_->id(), SIGUSR1);
  enter("echo $mine > shell");
  EXPECT_EQ(file("shell", "yes\n"), "yes\n");
}

TEST_F(ClientStory, APasteOutlivesItsConnection) {
  open_client();
  std::string text;
  for (int i = 0; i < 10'000; ++i) text += fmt::format("line {}\n", i);
  run("xclip", {"-selection", "clipboard"}, text);
  take_text("pasted");
  press("ctrl+v");
  kill(brain_->id(), SIGUSR1);
  press("ctrl+d");
  std::string pasted = file("pasted", text);
  size_t same = std::ranges::mismatch(pasted, text).in1 - pasted.begin();
  EXPECT_EQ(same, text.size()) << "then came " << pasted.substr(same, 100);
  EXPECT_EQ(pasted.size(), text.size());
}

TEST_F(ClientStory, TheScreenComesBackAfterItWasHidden) {
  open_client();
  const std::string window = client_window();
  run("xdotool", {"windowunmap", "--sync", window});
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  run("xdotool", {"windowmap", "--sync", window});
  EXPECT_TRUE(sees(prompt_color));
}

TEST_F(ClientStory, TheNextStartIsWhereThisOneEnded) {
  platform::robot::WindowManager manager;
  open_client();
  enter("clear; printf '\\033[48;5;46m   \\033[0m\\n'");
  ASSERT_TRUE(sees(mark_color));
  std::string window = run("xdotool", {"getactivewindow"});
  window = window.substr(0, window.find('\n'));
  run("xdotool",
      {"windowsize", "--sync", window, "700", "450", "windowmove", "--sync", window, "60", "90"});
  std::this_thread::sleep_for(500ms);  // as long as a window rests before its place is saved
  ASSERT_TRUE(sees(mark_color));
  ScreenPoint left_at = *screen_.wait_for(mark_color, 0ms);
  close_client();
  ASSERT_TRUE(wait_until([&] { return screen_.count(mark_color) == 0; }));

  open_client();
  EXPECT_TRUE(wait_until([&] {
    auto place = screen_.wait_for(mark_color, 0ms);
    return place && place->x == left_at.x && place->y == left_at.y;
  }));

  // A second window, which lies above the first, begins with the list of servers.
  second_ = start("ondrel-corvel");
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  press("Return");
  EXPECT_TRUE(opens_new_session());
}

TEST_F(ClientStory, TheNextStartComesBackAlthoughAFileIsStillOpen) {
  platform::robot::WindowManager manager;
  open_client();
  enter("clear; echo > a.txt; printf '\\033[48;5;46ma.txt\\033[0m\\n'");
  ASSERT_TRUE(sees(mark_color));
  const ScreenPoint name = *screen_.wait_for(mark_color, 0ms);
  ASSERT_TRUE(wait_until([&] {
    run("xdotool", {"mousemove", std::to_string(name.x + 6), std::to_string(name.y + 6), "keydown",
                    "ctrl", "click", "1", "keyup", "ctrl"});
    return wait_until([] { return !run("xdotool", {"search", "--name", "a.txt"}).empty(); }, 1s);
  }));
  platform::robot::close_window(std::stoul(client_window()));
  // The file hides the terminal, so the screen doesn't tell when that has gone.
  const std::string config = home_ / "config/ondrel-corvel";
  ASSERT_TRUE(wait_until([&] { return hold_off_clients(config).value().has_value(); }));
  EXPECT_FALSE(client_->exit_code().value()) << "the file is still open";

  second_ = start("ondrel-corvel");
  EXPECT_TRUE(sees(prompt_color));
}

TEST_F(ClientStory, AServerInvitesWithAPicture) {
  auto gateway =
      gateway::Gateway::start({.folder = home_ / "gateway", .instance = "story"}).value();
  auto picture =
      platform::encode_png(draw_qr(gateway->invite(gateway::Invitation::Shared).value())).value();
  testing::write_file(home_ / "invitation.png", std::string(picture.begin(), picture.end()));
  platform::robot::MessageBus bus;
  setenv("DBUS_SESSION_BUS_ADDRESS", bus.address().c_str(), 1);
  platform::robot::Portal dialogs(bus.address());
  dialogs.uris = {platform::uri_of_file(home_ / "invitation.png")};

  // Without a terminal to go back to, the client begins with its list. Without a second server,
  // sessions are closed and renamed behind the gateway.
  const std::string config = home_ / "config/ondrel-corvel";
  std::filesystem::remove(config + "/far-v1/last-active-v1.json");
  ASSERT_TRUE(write_pool_file(config, {}));
  platform::robot::WindowManager manager;
  client_ = start("ondrel-corvel");
  auto has_button = [&] { return screen_.count(button_color) > 4000; };
  ASSERT_TRUE(wait_until(has_button));
  press("Tab");
  press("Return");
  ASSERT_TRUE(wait_until([&] { return !has_button(); })) << "the ways to add a server";
  press("Down");
  press("Return");
  ASSERT_TRUE(wait_until(has_button)) << "the server to check";
  press("Return");
  ASSERT_TRUE(gateway->answer(gateway::Answer::Allow, patience));
  ASSERT_TRUE(opens_new_session());
  spend_a_day();
}

TEST_F(ClientStory, TheTerminalInWhichItWasStartedIsClosed) {
  platform::robot::WindowManager manager;
  open_client();
  // The second one has much to say there.
  enter("KELM_MEASUREMENTS=1 sh -c 'echo $$ > second; exec " + beside_us("ondrel-corvel") + "'");
  ASSERT_TRUE(wait_until([&] { return screen_.count(prompt_color) == 0; }));
  const pid_t second = std::stoi(testing::read_file(home_ / "second"));
  client_->kill();
  brain_->kill();  // and with it go the terminals
  (void)brain_->wait();

  brain_ = start("brain");
  EXPECT_TRUE(opens_new_session());
  enter("echo here > after");
  EXPECT_EQ(file("after", "here\n"), "here\n");
  kill(second, SIGKILL);
}

TEST_F(ClientStory, AWindowLeftOnAMonitorThatIsGone) {
  std::filesystem::create_directories(home_ / "config/ondrel-corvel");
  testing::write_file(
      home_ / "config/ondrel-corvel/window-geometry-v1.json",
      R"({"version":1,"revision":1,"value":{"normal":{"x":5000,"y":300,"width":900,"height":500},)"
      R"("maximized":false,"display":{"hint":7,"work":{"x":4000,"y":0,"width":2560,"height":1440},)"
      R"("origin":[4000,0],"dpi":96}}})");
  open_client();  // and sees its prompt
}

}  // namespace
}  // namespace corvel
