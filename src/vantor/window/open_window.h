// Opens a window.
//
//   open_window(app, {}, [](Window&, App& app) { return app.create_entity<Counter>(); });
#pragma once
#include <functional>
#include <utility>

#include "vantor/window/window.h"

namespace vantor {

namespace detail {
base::Result<WindowId> open_window(App& app, const WindowOptions& options,
                                   const std::function<AnyView(Window&, App&)>& build_root);
template <class V>
WindowHandle<V> handle_to(const Entity<V>&, WindowId window) {
  return {window};
}
}  // namespace detail

/// `build_root(window, app)` makes the root view, an `Entity<V>`; the result is a
/// `Result<WindowHandle<V>>`. The first frame is shown before this returns. Fails with the
/// system's reason.
template <class F>
auto open_window(App& app, const WindowOptions& options, F build_root) {
  using Root = std::invoke_result_t<F&, Window&, App&>;
  using Handle = decltype(detail::handle_to(std::declval<Root>(), WindowId{}));
  auto window = detail::open_window(
      app, options, [&](Window& window, App& app) { return AnyView(build_root(window, app)); });
  return window ? base::Result<Handle>(Handle{*window}) : std::unexpected(window.error());
}

}  // namespace vantor
