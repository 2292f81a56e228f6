/*
 * Puts the main window back where it was left, fills it, and keeps its place saved from then on.
 * `fill_main_window` restores the native window first, then creates the placement and subscribes
 * to the window's events, and creates the content last. Moves are saved after a short delay, while
 * losing focus, closing and quitting save at once. Without a profile nothing is tracked or saved.
 */
#include "corvel/main_window/main_window.h"

#include <chrono>
#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/placement/capture.h"
#include "corvel/placement/restore.h"

namespace corvel {

using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::WeakEntity;
using vantor::Window;
using Context = vantor::EntityContext<MainWindow>;

vantor::AnyElement MainWindow::render(Window&, Context&) {
  if (content) return *content;
  return vantor::make_element<vantor::EmptyElement>();
}

namespace {

// The window may be gone after the wait, so the view is held weakly and the update's result is
// ignored.
Future<void> save_soon(WeakEntity<MainWindow> view, AsyncContext cx) {
  co_await cx.timer(std::chrono::milliseconds(250));
  (void)view.update(cx, [](MainWindow& self) { self.placement->save(); });
}

// The quit handler has to return a future, but its saving is already done by then, so this one
// ends at once.
Future<void> nothing_to_wait_for() {
  co_return;
}

/// A dark desktop may need seconds to tell that it is one. Until then its windows are light, and
/// the terminals keep what they have heard before.
void tell_first_look(const Window& window, Context& cx) {
  // Takes the window's id and not the reference, which may no longer be valid five seconds later.
  cx.spawn([id = window.id](WeakEntity<MainWindow>, AsyncContext cx) -> Future<void> {
      co_await cx.timer(std::chrono::seconds(5));
      (void)cx.update_window(id,
                             [](Window& window, App& app) { tell_terminals_look(window, app); });
    }).detach();
}

// Call it only once `placement` is set: the callbacks use it without a check.
void follow_window(Window& window, Context& cx) {
  auto moved = [](MainWindow& self, Window& window, Context& cx) {
    if (self.placement->observe(window)) self.placement->save_later(cx.spawn(save_soon));
  };
  auto left = [](MainWindow& self, Window& window, Context&) {
    // Activation is reported both ways; only its loss saves.
    if (!window.is_active()) self.placement->save();
  };
  auto closes = [](MainWindow& self, Window& window, Context&) {
    // Observes before it saves, so that a last move does not depend on the delayed save.
    self.placement->observe(window);
    self.placement->save();
  };
  auto looks_different = [](MainWindow&, Window& window, Context& cx) {
    tell_terminals_look(window, cx.app());
  };
  window.observe_bounds(cx.observer(moved)).detach();
  window.observe_appearance(cx.observer(looks_different)).detach();
  window.observe_activation(cx.observer(left)).detach();
  window.on_should_close = [save = cx.observer(closes)](Window& window, App& app) {
    save(window, app);
    return true;
  };
  auto quits = [view = cx.weak()](App& app) {
    (void)view.update(app, [](MainWindow& self) { self.placement->save(); });
    return nothing_to_wait_for();
  };
  cx.app().on_quit(quits).detach();
}

}  // namespace

void fill_main_window(vantor::WindowHandle<MainWindow> handle, MainWindowStart start, App& app) {
  (void)handle.update(app, [&](MainWindow& view, Window& window, Context& cx) {
    platform::HWND native = placement::native_window(window);
    if (native) placement::restore(native, start.saved, start.may_maximize);
    // Only from here on: the window's way back is no move of the user's.
    if (start.content.profile) {
      // Reads the profile before `start.content` is moved into the door below. Without a native
      // window there is a placement all the same, but with no captured state.
      view.placement = std::make_unique<placement::WindowPlacement>(
          start.content.profile, native ? placement::capture(native, start.saved) : std::nullopt);
      follow_window(window, cx);
      tell_first_look(window, cx);
    }
    view.content = app.create_entity<Door>(window, std::move(start.content));
    cx.notify();
  });
}

}  // namespace corvel
