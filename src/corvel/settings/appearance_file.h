// How windows look: `appearance.json` with the tone and the font size,
// `terminal-font.json` with the font. A change takes effect whether or not it can
// be saved; what went wrong is a text for the settings page and the console.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "headless/records/appearance.h"

namespace corvel {

using headless::Face;
using headless::Tone;

inline constexpr float default_font_size = 14;
inline constexpr float smallest_font_size = 10;
inline constexpr float largest_font_size = 26;
enum class ZoomStep { In, Out, Reset };

/// As menus and messages call them.
std::string_view display_name(Tone tone);
std::string_view display_name(Face face);

/// Used on the thread that draws.
struct PersistentAppearance {
  /// The configuration folder.
  std::string dir;
  /// The last trouble with each file; none after a successful save.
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

// Each changes the record, saves it, and gives the message if that failed.
std::optional<std::string> save_font_size(PersistentAppearance& appearance, float size);
std::optional<std::string> save_tone(PersistentAppearance& appearance, Tone tone);
std::optional<std::string> save_terminal_font(PersistentAppearance& appearance, bool ligatures,
                                              Face face);

}  // namespace corvel
