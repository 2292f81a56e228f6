// The font that terminals are drawn with: the system's console font, or one of the two
// that the program carries inside itself.
#pragma once
#include <string>

#include "base/result.h"
#include "corvel/settings/appearance_file.h"
#include "vantor/app/app.h"

namespace corvel {

/// To be called before the first text is drawn.
base::Result<> register_embedded_fonts(vantor::App& app);

/// A global that exists when the embedded fonts can't be used: a text for the user.
struct EmbeddedFontsNotice {
  std::string text;
};
/// From now on terminals have the system's font, for this reason.
void use_system_font_fallback(vantor::App& app, const std::string& reason);

struct TerminalFace {
  Face face = Face::System;
  /// Only Fira Code has any.
  bool ligatures = false;
  friend bool operator==(const TerminalFace&, const TerminalFace&) = default;
};
const vantor::Font& terminal_font(TerminalFace face);

}  // namespace corvel
