// A text on one line that is cut in its middle where there is no room for it: the end of a name
// tells as much as its beginning.
#pragma once
#include <string_view>

#include "vantor/window/element.h"

namespace corvel {

/// As wide as the place, in the text style around it.
vantor::AnyElement text_with_both_ends(std::string_view text);

}  // namespace corvel
