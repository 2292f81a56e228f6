// Somebody in front of the main window, on a machine with a brain.
//
//   Visitor visitor;
//   visitor.shown.type("enter");              // the list's first row
//   EXPECT_TRUE(visitor.open_terminal());
#pragma once
#include <chrono>
#include <cstdlib>
#include <memory>
#include <string>
#include <string_view>
#include <thread>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/main_window/door.h"
#include "peers/gateway/testing/running_brain.h"
#include "platform/desktop/keyboard.h"
#include "testing/home.h"
#include "vantor/elements/fake/shown_view.h"

namespace corvel {

struct Visitor {
  static constexpr char instance[] = "door";

  Visitor() {
    setenv("ONDREL_MUX_INSTANCE", instance, 1);
    brain = std::make_unique<gateway::RunningBrain>(instance);
    shown.app->update([&](vantor::App& app) { install_appearance_and_keys(app, config); });
    shown.system->resize({940, 600});
  }

  /// Waits for what other threads tell. What is seen in the end is in `scene`.
  bool sees(std::string_view text) {
    return wait_until([&] { return scene.contains(text); });
  }
  bool is_at_servers() {
    return wait_until([&] { return shown.system->title.starts_with("Серверы"); });
  }

  /// Opens a terminal from the page with the sessions of the server that was chosen, which has none
  /// yet.
  bool open_terminal() {
    if (!sees("На сервере пока нет сессий.")) return false;
    shown.type("down");
    shown.type("enter");
    return sees(" >");
  }

  /// Goes back from a message to the list.
  bool leave() {
    if (!sees("К серверам · Esc")) return false;
    return wait_until([&] {
      if (shown.system->title.starts_with("Серверы")) return true;
      shown.pass(std::chrono::seconds(1));  // another message may have come, and has to be read
      shown.type("escape");
      return false;
    });
  }
  /// Ends the shell, and goes from its server's sessions to the list.
  bool leave_terminal() {
    for (const char* key : {"e", "x", "i", "t", "enter"}) shown.type(key);
    return sees("Session detached") && click_on(" Серверы\n") && is_at_servers();
  }

  /// Enters a line in the terminal.
  void enter(std::string_view line) {
    shown.system->input_handler->insert_text({}, line);
    shown.type("enter");
  }
  void open_palette() {
    vantor::Keystroke comma = vantor::Keystroke::parse("ctrl-,").value();
    vantor::PlatformKeyScope scope(
        {vantor::PlatformKey::Kind::VirtualKey, platform::VK_OEM_COMMA, comma.modifiers});
    shown.input(vantor::KeyPress{.keystroke = comma});
  }
  /// Waits for the text. The last one counts, as it lies in front.
  bool click_on(std::string_view text) {
    if (!sees(text)) return false;
    vantor::Point place;
    const size_t line = scene.rfind("text ", scene.rfind(text));
    if (std::sscanf(scene.c_str() + line, "text %f,%f", &place.x, &place.y) != 2) return false;
    shown.click(place);
    return true;
  }

  template <class F>
  bool wait_until(F done) {
    auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(15);
    do {
      shown.pass(std::chrono::milliseconds(20));
      scene = shown.seen();
      if (done()) return true;
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    } while (std::chrono::steady_clock::now() < deadline);
    return false;
  }

  testing::Home home;
  const std::string config = home / "config";
  std::unique_ptr<gateway::RunningBrain> brain;
  vantor::ShownView<Door> shown{Door::Start{.config_dir = config, .profile = {}, .remembered = {}}};
  std::string scene;
};

}  // namespace corvel
