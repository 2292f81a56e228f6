/*
 * Turns what the parser has recognised into calls on the terminal's handler. Control bytes and
 * escape sequences are complete in one call and are acted on at once. A device control string
 * comes in parts: hook decides whether it is a question about a setting, put gathers the name, and
 * unhook has it answered, with state.asked_setting carrying it between them. Whatever isn't known
 * is logged and otherwise ignored.
 */
#include "parvex/control_functions.h"

#include "parvex/log.h"

namespace parvex {

void Performer::execute(uint8_t byte) {
  switch (byte) {
    case 0x07: handler.bell(); break;
    case 0x08: handler.backspace(); break;
    case 0x09: handler.put_tab(); break;
    // Line feed, vertical tab and form feed all do the same.
    case 0x0A:
    case 0x0B:
    case 0x0C: handler.linefeed(); break;
    case 0x0D: handler.carriage_return(); break;
    case 0x0E: handler.set_active_charset(1); break;
    case 0x0F: handler.set_active_charset(0); break;
    case 0x1A: handler.substitute(); break;
    default: log.debug("[unhandled] execute byte={:02x}", byte);
  }
}

void Performer::esc_dispatch(const Sequence& sequence, char final) {
  std::string_view intermediates = sequence.intermediates();
  // ESC ( to ESC + name one of the four charsets.
  constexpr std::string_view charset_slots = "()*+";
  if (intermediates.size() == 1 && (final == '0' || final == 'B')) {
    // The place in "()*+" is the slot's number: ESC ) 0 finds 1 and gives that slot the
    // line-drawing characters.
    size_t slot = charset_slots.find(intermediates[0]);
    if (slot != std::string_view::npos) {
      handler.configure_charset(
          static_cast<int>(slot),
          final == 'B' ? Charset::Ascii : Charset::SpecialCharacterAndLineDrawing);
      return;
    }
  }
  if (intermediates == "#" && final == '8') return handler.decaln();
  // Without this check ESC ( 7 would save the cursor.
  if (intermediates.empty()) {
    switch (final) {
      case '7': return handler.save_cursor_position();
      case '8': return handler.restore_cursor_position();
      case '=': return handler.set_keypad_application_mode();
      case '>': return handler.unset_keypad_application_mode();
      case 'D': return handler.linefeed();
      case 'E': handler.linefeed(); return handler.carriage_return();
      case 'H': return handler.set_horizontal_tabstop();
      case 'M': return handler.reverse_index();
      case 'Z': return handler.identify_terminal(0);
      case 'c': return handler.reset_state();
    }
  }
  log.debug("[unhandled] esc_dispatch ints={:?}, byte={:02x}", intermediates, final);
}

void Performer::hook(const Sequence& sequence, char final) {
  // Drops what an earlier string may have left, so that its name can't run into this one.
  state.asked_setting.reset();
  if (final == 'q' && sequence.intermediates() == "$") {
    // An empty string already means that a question is under way; no value means any other string.
    state.asked_setting.emplace();
  } else if (base::log_enabled(base::LogLevel::Debug)) {
    log.debug("[unhandled hook] params={}, ints: {:?}, ignore: {}, action: {:?}",
              sequence.params.to_string(), sequence.intermediates(), sequence.ignoring, final);
  }
}

void Performer::put(std::string_view bytes) {
  if (state.asked_setting) {
    constexpr size_t enough = 8;  // names have two characters at most
    // The name may come in pieces. Its size never exceeds 8, so the subtraction can't wrap: with 5
    // bytes held, 3 more fit and the rest is dropped.
    state.asked_setting->append(bytes.substr(0, enough - state.asked_setting->size()));
  } else if (base::log_enabled(base::LogLevel::Debug)) {
    for (char byte : bytes) log.debug("[unhandled put] byte={:?}", byte);
  }
}

void Performer::unhook() {
  if (!state.asked_setting) return log.debug("[unhandled unhook]");
  // Reports an empty name too, so that question also reaches the handler.
  handler.report_setting(*state.asked_setting);
  state.asked_setting.reset();
}

}  // namespace parvex
