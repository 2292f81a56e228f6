// How windows look: `appearance.json` with the tone and the font size,
// `terminal-font.json` with the font. A change takes effect whether or not it can
// be saved; what went wrong is a text for the settings page and the console.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "headless/records/appearance.h"

namespace corvel {

using headless::Face;
using headless::Tone;

inline constexpr float default_font_size = 14;
inline constexpr float smallest_font_size = 10;
inline constexpr float largest_font_size = 26;
enum class ZoomStep { In, Out, Reset };

/// What menus and messages call it.
std::string_view display_name(Tone tone);
std::string_view display_name(Face face);

/// Used on the thread that draws.
struct PersistentAppearance {
  /// The configuration folder.
  std::string dir;
  /// The last trouble with each file; none after a successful save, which whoever saves notes here.
  std::optional<std::string> font_error;
  std::optional<std::string> appearance_error;
  /// None for the default.
  std::optional<float> font_size;
  bool ligatures = false;
  Face face = Face::System;
  Tone tone = Tone::System;
};

/// Reads both files. What can't be read has its default and a message.
PersistentAppearance load_appearance(const std::string& config_dir);

// Programs ask their terminal whether it is dark, and a brain answers them. Only a window knows
// what the desktop wants, so it leaves word beside the settings.

/// Are the user's windows dark? Where none has told yet, one that follows the desktop isn't.
bool are_windows_dark(const std::string& config_dir);
/// For a window that has just opened, or looks different now.
base::Result<> tell_window_is_dark(const std::string& config_dir, bool is_dark);

/// What is left to do for a choice that is in force.
struct AppearanceSave {
  enum What : uint8_t { FontSize, Tone, TerminalFont, Count };
  What what;
  /// Writes the file, for which a slow disk takes seconds. Any thread; the answer is the message if
  /// that failed.
  std::function<std::optional<std::string>()> run;

  /// Where the message of a failure belongs.
  std::optional<std::string>& error(PersistentAppearance& appearance) const {
    return what == TerminalFont ? appearance.font_error : appearance.appearance_error;
  }
};

AppearanceSave set_font_size(PersistentAppearance& appearance, float size);
AppearanceSave set_tone(PersistentAppearance& appearance, Tone tone);
AppearanceSave set_terminal_font(PersistentAppearance& appearance, bool ligatures, Face face);

}  // namespace corvel
