// The content of the main window, from its start to its end. It has a terminal view in front, and
// nothing behind it until there is a list of servers.
#pragma once
#include <optional>

#include "corvel/terminal_view/corvel.h"
#include "vantor/window/element.h"

namespace corvel {

class Door {
 public:
  using Context = vantor::EntityContext<Door>;

  /// Opens a terminal view, in place of the one before.
  void connect(Corvel::Start start, vantor::Window& window, Context& cx);

  vantor::AnyElement render(vantor::Window& window, Context& cx);

 private:
  std::optional<vantor::Entity<Corvel>> opened_;
};

}  // namespace corvel
