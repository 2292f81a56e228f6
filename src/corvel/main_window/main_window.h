// The root view of the main window. It is empty until the window stands where it belongs; then
// `fill_main_window` gives it its content, which it keeps.
#pragma once
#include <memory>
#include <optional>

#include "corvel/main_window/door.h"
#include "corvel/placement/window_placement.h"
#include "vantor/window/open_window.h"

namespace corvel {

struct MainWindow {
  std::unique_ptr<placement::WindowPlacement> placement;
  std::optional<vantor::Entity<Door>> content;

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<MainWindow>& cx);
};

struct MainWindowStart {
  Door::Start content;
  /// Where the window was left.
  std::optional<placement::Snapshot> saved;
  bool may_maximize = true;
};
void fill_main_window(vantor::WindowHandle<MainWindow> handle, MainWindowStart start,
                      vantor::App& app);

}  // namespace corvel
