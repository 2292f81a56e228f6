// Whether the user wants dark windows, as the desktop's portal tells. GNOME, for one, tells it
// nowhere else.
#pragma once

namespace platform {

/// With the portal's numbers.
enum class ColorScheme { Any, Dark, Light };

/// Any thread. "Any" where nobody has told, or not yet.
ColorScheme color_scheme();

/// Asks the portal on a thread of its own: it may have to start first, which can take seconds.
/// Windows hear of each change.
void follow_color_scheme();
void stop_following_color_scheme();

}  // namespace platform
