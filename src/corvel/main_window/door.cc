#include "corvel/main_window/door.h"

#include <utility>

namespace corvel {

void Door::connect(Corvel::Start start, vantor::Window& window, Context& cx) {
  opened_ = cx.app().create_entity<Corvel>(window, std::move(start));
  cx.notify();
}

vantor::AnyElement Door::render(vantor::Window&, Context&) {
  if (opened_) return *opened_;
  return vantor::make_element<vantor::EmptyElement>();
}

}  // namespace corvel
