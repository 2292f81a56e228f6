#include "corvel/main_window/main_window.h"

#include <chrono>
#include <utility>

#include "corvel/placement/capture.h"
#include "corvel/placement/restore.h"

namespace corvel {

using placement::WindowPlacement;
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

Future<void> save_soon(WeakEntity<MainWindow> view, AsyncContext cx) {
  co_await cx.timer(std::chrono::milliseconds(250));
  (void)cx.update(
      [&](App& app) { return view.update(app, [](MainWindow& self) { self.placement->save(); }); });
}

Future<void> nothing_to_wait_for() {
  co_return;
}

/// For the window's observers: calls f(placement, window, context) as long as there is the view.
template <class F>
auto for_placement(Context& cx, F f) {
  return [view = cx.weak(), f](Window& window, App& app) {
    return view.update(app, [&](MainWindow& self, Context& cx) { f(*self.placement, window, cx); })
        .has_value();
  };
}

void follow_window(Window& window, Context& cx) {
  auto moved = [](WindowPlacement& placement, Window& window, Context& cx) {
    if (placement.observe(window)) placement.save_later(cx.spawn(save_soon));
  };
  auto left = [](WindowPlacement& placement, Window& window, Context&) {
    if (!window.is_active()) placement.save();
  };
  auto closes = [](WindowPlacement& placement, Window& window, Context&) {
    placement.observe(window);
    placement.save();
  };
  window.observe_bounds(for_placement(cx, moved)).detach();
  window.observe_activation(for_placement(cx, left)).detach();
  window.on_should_close = [save = for_placement(cx, closes)](Window& window, App& app) {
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
    if (start.terminal.profile) {
      view.placement = std::make_unique<WindowPlacement>(
          start.terminal.profile, native ? placement::capture(native, start.saved) : std::nullopt);
      follow_window(window, cx);
    }
    view.content = app.create_entity<Door>();
    view.content->update(app, [&](Door& door, vantor::EntityContext<Door>& cx) {
      door.connect(std::move(start.terminal), window, cx);
    });
    cx.notify();
  });
}

}  // namespace corvel
