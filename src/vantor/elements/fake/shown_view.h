// A view in a window that exists only on paper, for tests. The test presses, types and
// lets time pass, and reads back what is to be seen.
//
//   ShownView<Counter> counter;
//   counter.click({10, 10});
//   EXPECT_EQ(counter.seen(), "text 0,17 1 clicks\n");
#pragma once
#include <memory>
#include <string>
#include <string_view>
#include <type_traits>
#include <utility>

#include "vantor/elements/fake/scene_text.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/window/open_window.h"

namespace vantor {

template <class V>
class ShownView {
 public:
  /// Makes the view from its context, its window where it takes one, and the arguments.
  template <class... Args>
  explicit ShownView(Args&&... args) {
    WindowOptions options{.bounds = WindowBounds{.bounds = {{0, 0}, {200, 100}}}};
    auto opened = open_window(*app, options, [&](Window& window, App& app) {
      if constexpr (std::is_constructible_v<V, EntityContext<V>&, Window&, Args...>) {
        return app.create_entity<V>(window, std::forward<Args>(args)...);
      } else {
        return app.create_entity<V>(std::forward<Args>(args)...);
      }
    });
    window = opened.value().id;
    system = platform->windows.back();
  }

  const std::shared_ptr<FakePlatform> platform = std::make_shared<FakePlatform>();
  const std::shared_ptr<App> app = App::create(platform);
  WindowId window;
  std::shared_ptr<FakeWindowState> system;

  /// Calls `f(view, context)`.
  template <class F>
  auto update(F f) {
    return app
        ->update_root<V>(window,
                         [&](V& view, Window&, EntityContext<V>& cx) { return f(view, cx); })
        .value();
  }
  /// Calls `f(window, app)`.
  template <class F>
  auto with_window(F f) {
    return app->update_window(window, f).value();
  }

  /// Draws what has changed.
  void draw() { system->request_frame({.must_present = true}); }
  std::string seen() {
    draw();
    return describe(*system->last_scene, *system->atlas);
  }
  void pass(Duration time) {
    platform->fake_dispatcher->advance(time);
    draw();
  }

  DispatchOutcome input(const InputEvent& event) {
    DispatchOutcome outcome = system->input(event);
    draw();
    return outcome;
  }
  void move(Point position, std::optional<MouseButton> button = {}) {
    input(PointerMove{.position = position, .pressed_button = button});
  }
  void press(Point position, size_t clicks = 1) {
    input(ButtonPress{.position = position, .click_count = clicks});
  }
  void release(Point position, size_t clicks = 1) {
    input(ButtonRelease{.position = position, .click_count = clicks});
  }
  void click(Point position, size_t clicks = 1) {
    move(position);
    press(position, clicks);
    release(position, clicks);
  }
  /// The way of a key from the system: what no listener takes is typed.
  void type(std::string_view keystroke) {
    Keystroke key = Keystroke::parse(keystroke).value();
    if (!key.key_char && key.key.size() == 1 && !key.modifiers.any()) key.key_char = key.key;
    if (!input(KeyPress{.keystroke = key}).propagate) return;
    if (key.key_char && system->input_handler)
      system->input_handler->insert_text(std::nullopt, *key.key_char);
    draw();
  }
};

}  // namespace vantor
