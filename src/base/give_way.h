// For work that nobody waits for.
#pragma once

namespace base {

/// From now on the calling thread lets others go first.
void give_way();

}  // namespace base
