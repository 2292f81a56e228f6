// What windows show, as it stands, when a session can't do what was asked.
#pragma once

namespace corvel::session_text {

inline constexpr char not_running[] =
    "That session is no longer running. Choose an existing session or create a new one.";
inline constexpr char origin_gone[] = "The originating session is no longer attached.";
inline constexpr char other_instance[] =
    "This target has a different mux instance. The saved session was not opened.";
inline constexpr char not_connected[] = "Not connected to the selected target.";

}  // namespace corvel::session_text
