/*
 * Opens a window and shows its first frame before handing back its id. A place is chosen first,
 * since that may also settle the display, then the platform's window is made and wrapped in a
 * `Window`. Callbacks are set before the root is built and drawn, and only a finished window is
 * added to the app. The callbacks hold contexts and ids rather than the window itself.
 */
#include "vantor/window/open_window.h"

#include "vantor/app/window_tabs.h"
#include "vantor/platform/log_error.h"

namespace vantor {
namespace {

/// A place for the window, and the display that it lies on where the options name none.
WindowBounds default_bounds(WindowOptions& options, App& app) {
  // A little below the active window, so that both can be seen.
  if (std::optional<AnyWindowHandle> active = app.active_window()) {
    // Besides reading the bounds, this fills in `options.display_id`, so it has to run before the
    // options go to the platform.
    auto bounds = app.update_window(active->id, [&](Window& window, App&) {
      if (!options.display_id) options.display_id = window.display_id();
      return window.platform_window->window_bounds();
    });
    // Where the update fails, the choice goes on to the displays below.
    if (bounds) {
      // Only the origin moves, from y = 100 to 135 for instance; size and kind stay those of the
      // active window.
      bounds->bounds.origin.y += 35;
      return *bounds;
    }
  }
  // Without a named display nothing matches here, and the primary one is next.
  for (const PlatformDisplay& display : app.platform->displays()) {
    if (display.display_id == options.display_id) return {.bounds = display.default_bounds()};
  }
  if (auto display = app.primary_display()) return {.bounds = display->default_bounds()};
  return {.bounds = {{0, 0}, {1536, 864}}};
}

/// What the system tells a window. Whatever comes once it is gone is dropped.
WindowCallbacks callbacks_of(const Window& window, App& app) {
  AsyncWindowContext cx = window.to_async_context(app);
  // An update of the window; its result, or `otherwise` where there is no window.
  auto tell = [cx]<class F, class T>(F&& f, T otherwise) {
    auto answer = cx.update(std::forward<F>(f));
    log_error_with_module(answer);
    return answer ? std::move(*answer) : otherwise;
  };
  auto notify = [cx](auto&& f) { log_error_with_module(cx.update(f)); };
  return {
      .on_request_frame =
          [cx, id = window.id, schedule = window.schedule,
           invalidator = window.invalidator](FrameRequest request) {
            // The schedule and invalidator are captured beside the context, so the handler gets
            // them without first updating the window.
            handle_frame_request(cx, id, *schedule, *invalidator, request);
          },
      .on_input =
          [tell](const InputEvent& event) {
            return tell([&](Window& window, App& app) { return window.dispatch_input(event, app); },
                        DispatchOutcome{});
          },
      .on_active_status_change =
          [notify](bool active) {
            notify([&](Window& window, App& app) { window.active_changed(active, app); });
          },
      .on_hover_status_change =
          [notify](bool hovered) {
            notify([&](Window& window, App& app) { window.hover_changed(hovered, app); });
          },
      .on_resize =
          [notify](Size, float) {
            // The size and scale given here aren't passed on: resizing and moving both end in
            // `bounds_changed`.
            notify([](Window& window, App& app) { window.bounds_changed(app); });
          },
      .on_moved =
          [notify] { notify([](Window& window, App& app) { window.bounds_changed(app); }); },
      .on_should_close =
          [tell] {
            // A window that is gone, or that has no callback of its own, doesn't stand in the way
            // of closing.
            return tell(
                [](Window& window, App& app) {
                  auto ask = window.on_should_close;  // a copy: it may replace itself
                  return !ask || ask(window, app);
                },
                true);
          },
      .on_hit_test_window_control =
          [tell] {
            return tell([](Window& window, App&) { return window.caption_hit(); },
                        CaptionHit::None);
          },
      .on_close = [notify] { notify([](Window& window, App&) { window.removed = true; }); },
      .on_appearance_changed =
          [notify] { notify([](Window& window, App& app) { window.appearance_changed(app); }); },
  };
}

PlatformWindow::TabCallbacks tab_callbacks_of(const Window& window, App& app) {
  using Tabs = SystemWindowTabController;
  // These go through the app's context with the window's id, since the tab controller works on the
  // app and not on one window.
  auto tell = [cx = app.to_async_context(), id = window.id](auto act) {
    return [cx, id, act] { log_error_with_module(cx.update([&](App& app) { act(app, id); })); };
  };
  return {
      .on_select_next_tab =
          tell([](App& app, WindowId id) { (void)Tabs::select_next_tab(app, id); }),
      .on_select_previous_tab =
          tell([](App& app, WindowId id) { (void)Tabs::select_previous_tab(app, id); }),
      .on_move_tab_to_new_window = tell(&Tabs::move_tab_to_new_group),
      .on_merge_all_windows = tell(&Tabs::merge_all_groups),
      .on_toggle_tab_bar = tell([](App& app, WindowId) {
        // An unset value counts as hidden, so the first toggle shows the bar.
        app.update_global<Tabs>(
            [](Tabs& tabs, App&) { tabs.tab_bar_visible = !tabs.tab_bar_visible.value_or(false); });
      }),
  };
}

}  // namespace

base::Result<WindowId> detail::open_window(
    App& app, const WindowOptions& wanted,
    const std::function<AnyView(Window&, App&)>& build_root) {
  UpdateScope scope(app);
  // Made with the first window and shared by those that follow.
  if (!app.text_system)
    app.text_system = std::make_shared<TextSystem>(app.platform->text_system(), fallback_fonts());

  // A copy, because `default_bounds` may write the display into it; the caller's options stay as
  // they were.
  WindowOptions options = wanted;
  WindowBounds bounds = options.bounds ? *options.bounds : default_bounds(options, app);
  // The id is needed before there is a window, so it is reserved first and given back if the
  // platform fails.
  WindowId id = app.reserve_window();
  auto platform_window = app.platform->open_window(id, options, bounds);
  if (!platform_window) {
    app.release_window(id);
    return std::unexpected(std::move(platform_window).error());
  }
  auto window = std::make_unique<Window>(id, std::move(*platform_window), app);
  // Set before `build_root` runs, so that the root can already find it in the window.
  window->caption_state = options.caption_state;
  window->platform_window->set_callbacks(
      std::make_shared<WindowCallbacks>(callbacks_of(*window, app)));
  window->platform_window->set_tab_callbacks(tab_callbacks_of(*window, app));
  window->set_root(build_root(*window, app));
  window->draw(app);
  window->present();
  // Not before the draw, which is what works with the first frame's elements.
  reset_element_arena();
  app.add_window(id, std::move(window));
  return id;
}

}  // namespace vantor
