// The way back into the application for tasks and callbacks of the system. It
// keeps nothing alive: once the application is gone, every use says so.
//
//   app.spawn([](AsyncContext cx) -> Future<void> {
//     co_await cx.timer(500ms);
//     (void)cx.update([](App& app) { app.request_quit(); });
//   }).detach();
#pragma once
#include <memory>
#include <type_traits>
#include <utility>

#include "base/result.h"
#include "vantor/platform/executor.h"
#include "vantor/values/ids.h"

namespace vantor {

class App;
class Window;

/// Main thread only; the executors may be used anywhere.
class AsyncContext {
 public:
  AsyncContext(std::weak_ptr<App> app, BackgroundExecutor background, ForegroundExecutor foreground)
      : app_(std::move(app)),
        background_(std::move(background)),
        foreground_(std::move(foreground)) {}

  /// Calls `f(app)`. The error is "app was released"; calling it from inside an
  /// update of the application stops the process.
  template <class F>
  auto update(F&& f) const -> base::Result<std::invoke_result_t<F, App&>>;

  /// Calls `f(window, app)`. Errors: "app was released", "app is already being
  /// updated", "window not found".
  template <class F>
  auto update_window(WindowId window, F&& f) const
      -> base::Result<std::invoke_result_t<F, Window&, App&>>;

  const BackgroundExecutor& background() const { return background_; }
  const ForegroundExecutor& foreground() const { return foreground_; }
  TaskHandle<void> timer(Duration delay) const { return background_.timer(delay); }

 private:
  std::weak_ptr<App> app_;
  BackgroundExecutor background_;
  ForegroundExecutor foreground_;
};

}  // namespace vantor
