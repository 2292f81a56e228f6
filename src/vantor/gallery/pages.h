// The pages of the gallery that only show things.
#pragma once
#include "vantor/window/window.h"

namespace vantor::gallery {

AnyElement boxes_page();
AnyElement grid_page();
AnyElement text_page();
AnyElement painting_page();

/// A line that says what comes below it.
AnyElement heading(SharedText text);

}  // namespace vantor::gallery
