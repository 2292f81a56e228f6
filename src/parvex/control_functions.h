// From complete sequences to calls on a Handler: the meaning of control characters, ESC,
// CSI and OSC sequences. What isn't known is logged and has no effect.
//
// There are two readers of OSC sequences. This one does what they do to the terminal: its title,
// colours, links, marked lines, the clipboard. `ondrel_vt/osc_interpreter.h` tells the terminal's
// owner what it has asked for: notifications, directories, the pointer's shape.
#pragma once
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "parvex/escape_parser.h"
#include "parvex/handler.h"
#include "parvex/sgr.h"

namespace parvex {

/// What control functions remember from one to the next.
struct ControlState {
  /// For "repeat the last character"; 0 before the first.
  char32_t last_character = 0;
  /// A shell announced a command, so that an exit code means something.
  bool exit_code_expected = false;
  /// The setting for which a program asks, while its name comes.
  std::optional<std::string> asked_setting;
};

/// The escape parser's consumer.
class Performer {
 public:
  Performer(ControlState& state, Handler& handler) : state(state), handler(handler) {}

  void print(std::string_view ascii) {
    state.last_character = static_cast<unsigned char>(ascii.back());
    handler.print(AsciiText{ascii.data(), ascii.size()});
  }
  void print(std::span<const char32_t> characters) {
    state.last_character = characters.back();
    handler.print_wide(characters);
  }
  void execute(uint8_t byte);
  void csi_dispatch(const Sequence& sequence, char final) {
    // Most sequences are about colours.
    if (final == 'm' && sequence.collected_size == 0 && !sequence.ignoring) {
      select_graphic_rendition(sequence.params, handler);
    } else {
      run_csi(sequence, final);
    }
  }
  void esc_dispatch(const Sequence& sequence, char final);
  void osc_dispatch(std::span<const std::string_view> fields, bool bell_terminated);
  void hook(const Sequence& sequence, char final);
  void put(std::string_view bytes);
  void unhook();
  /// A synchronized update began: the bytes that follow aren't for now.
  bool terminated() const { return sync_began; }

  void run_csi(const Sequence& sequence, char final);

  ControlState& state;
  Handler& handler;
  bool sync_began = false;
};

}  // namespace parvex
