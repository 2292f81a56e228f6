// What a terminal tells its owner. Everything is ignored unless overridden.
//
// Called in the middle of an operation of the terminal: a listener must not use it.
#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "parvex/color.h"

namespace brindle_terminal {

enum class ClipboardKind : uint8_t { Clipboard, Selection };

struct TextAreaSize {
  int columns = 0;
  int lines = 0;
  int cell_width = 0;  // in pixels
  int cell_height = 0;
};

class TermListener {
 public:
  virtual ~TermListener() = default;

  /// The view moved below the mouse.
  virtual void mouse_cursor_dirty() {}
  virtual void title(std::string_view) {}
  virtual void reset_title() {}
  virtual void clipboard_store(ClipboardKind, std::string /*text*/) {}
  /// `reply` turns the clipboard's text into the answer for the program.
  virtual void clipboard_load(ClipboardKind,
                              std::function<std::string(std::string_view)> /*reply*/) {}
  /// `reply` turns the colour of slot `index` into the answer for the program.
  virtual void color_request(int /*index*/, std::function<std::string(parvex::Rgb)> /*reply*/) {}
  /// An answer for the program.
  virtual void pty_write(std::string_view) {}
  virtual void text_area_size_request(std::function<std::string(TextAreaSize)> /*reply*/) {}
  virtual void cursor_blinking_change() {}
  virtual void bell() {}
};

}  // namespace brindle_terminal
