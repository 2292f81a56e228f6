/*
 * Registers the embedded fonts and turns a TerminalFace into the font to draw with. When
 * registration fails, use_system_font_fallback() sets a global that the settings consult before
 * they name an embedded face.
 */
#include "corvel/appearance/terminal_font.h"

#include <fmt/format.h>

#include "platform/text/embedded/embedded_fonts.h"

namespace corvel {

base::Result<> register_embedded_fonts(vantor::App& app) {
  auto files = platform::text::embedded_fonts();
  auto added = app.platform->text_system()->add_fonts({files.begin(), files.end()});
  if (added) return {};
  return base::fail(added.error().kind,
                    "could not register Corvel's embedded terminal faces: " + added.error().text);
}

void use_system_font_fallback(vantor::App& app, const std::string& reason) {
  app.set_global(
      EmbeddedFontsNotice{"Встроенные шрифты недоступны, используется системный: " + reason});
}

const vantor::Font& terminal_font(TerminalFace face) {
  // The value goes to three OpenType features at once: 0 turns them off, 1 on.
  auto fira_code = [](uint32_t ligatures) {
    return vantor::Font{
        .family = "Corvel Embedded Mono F",
        .features = {{"calt", ligatures}, {"liga", ligatures}, {"clig", ligatures}}};
  };
  // Static, because callers get a reference; each font is built once and outlives every call.
  static const vantor::Font system{.family = "Consolas"};
  static const vantor::Font hack{.family = "Corvel Embedded Mono H"};
  static const vantor::Font plain_fira = fira_code(0);
  static const vantor::Font joined_fira = fira_code(1);

  switch (face.face) {
    case Face::System: return system;
    case Face::Hack: return hack;
    case Face::FiraCode: break;
  }
  // Only Fira Code gets here; for the other faces the flag is ignored.
  return face.ligatures ? joined_fira : plain_fira;
}

}  // namespace corvel
