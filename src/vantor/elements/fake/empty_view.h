// A view for windows in which nothing needs to be seen.
#pragma once
#include "vantor/elements/div.h"

namespace vantor {

struct EmptyView {
  AnyElement render(Window&, EntityContext<EmptyView>&) { return div(); }
};

}  // namespace vantor
