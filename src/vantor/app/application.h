// The program's outer object: `main` makes one and runs it.
#pragma once
#include <functional>
#include <memory>
#include <utility>

#include "vantor/app/app.h"

namespace vantor {

class Application {
 public:
  explicit Application(std::shared_ptr<Platform> platform,
                       std::shared_ptr<AssetSource> assets = std::make_shared<AssetSource>())
      : app_(App::create(std::move(platform), std::move(assets))) {}

  /// Calls `on_launch` once the platform is ready. Returns when the program ends.
  void run(std::move_only_function<void(App&)> on_launch) {
    app_->platform->run([app = app_.get(), on_launch = std::move(on_launch)]() mutable {
      AppBorrow borrow(*app);
      on_launch(*app);
      app->update([](App&) {});  // delivers what was queued outside of updates
    });
  }

  App& app() { return *app_; }

 private:
  std::shared_ptr<App> app_;
};

}  // namespace vantor
