/*
 * Inserts the clipboard's text only if it can be read and has no control characters; an empty
 * result means that it was inserted.
 */
#include "corvel/server_pages/view/paste_line.h"

#include "base/control_chars.h"

namespace corvel {

std::string paste_line(vantor::TextEntry& entry, vantor::App& app) {
  auto text = app.read_text_from_clipboard().value_or(std::nullopt);
  if (!text) return "В буфере обмена нет текста.";
  if (base::has_control(*text)) return "Введите одну строку без управляющих символов.";
  entry.insert(*text);
  return {};
}

}  // namespace corvel
