#include "corvel/screen/key_bytes.h"

#include <fmt/format.h>
#include <unicode/uchar.h>
#include <unicode/uscript.h>

#include <algorithm>
#include <array>
#include <iterator>
#include <optional>
#include <string_view>

#include "base/utf8.h"

namespace corvel {
namespace {

using vantor::Keystroke;
using vantor::Modifiers;
using vantor::PlatformKey;

// ---- The tables ----

/// Keys that type no text: CSI number ; modifiers final.
struct NamedKey {
  std::string_view name;
  int number;
  char final;
  /// Alone, such a key is sent as ESC O and its final letter.
  enum class Ss3 : uint8_t { Never, ApplicationCursor, Always } ss3 = Ss3::Never;
  /// What the keyboard protocol calls the key, where it has another name there.
  int protocol_number = 0;
  char protocol_final = 'u';
};
constexpr auto app = NamedKey::Ss3::ApplicationCursor;
constexpr auto always = NamedKey::Ss3::Always;
constexpr auto never = NamedKey::Ss3::Never;

constexpr NamedKey named_keys[] = {
    {"up", 1, 'A', app},
    {"down", 1, 'B', app},
    {"right", 1, 'C', app},
    {"left", 1, 'D', app},
    {"home", 1, 'H', app},
    {"end", 1, 'F', app},
    {"insert", 2, '~'},
    {"delete", 3, '~'},
    {"pageup", 5, '~'},
    {"pagedown", 6, '~'},
    {"f1", 1, 'P', always},
    {"f2", 1, 'Q', always},
    {"f3", 1, 'R', always, 13, '~'},  // CSI R answers where the cursor is
    {"f4", 1, 'S', always},
    {"f5", 15, '~'},
    {"f6", 17, '~'},
    {"f7", 18, '~'},
    {"f8", 19, '~'},
    {"f9", 20, '~'},
    {"f10", 21, '~'},
    {"f11", 23, '~'},
    {"f12", 24, '~'},
    {"f13", 25, '~', never, 57376},
    {"f14", 26, '~', never, 57377},
    {"f15", 28, '~', never, 57378},
    {"f16", 29, '~', never, 57379},
    {"f17", 31, '~', never, 57380},
    {"f18", 32, '~', never, 57381},
    {"f19", 33, '~', never, 57382},
    {"f20", 34, '~', never, 57383},
    {"f21", 42, '~', never, 57384},
    {"f22", 43, '~', never, 57385},
    {"f23", 44, '~', never, 57386},
    {"f24", 45, '~', never, 57387},
    {"menu", 29, '~', never, 57363},
};

/// Keys that are control characters.
struct ControlKey {
  std::string_view name;
  char character;
  char with_control;
  /// A program that crashed must not keep the user from typing "reset" and Enter.
  bool stays_plain = true;
};
constexpr ControlKey control_keys[] = {
    {"escape", '\x1b', '\x1b', false},
    {"enter", '\r', '\r'},
    {"tab", '\t', '\t'},
    {"backspace", '\x7f', '\b'},
};

/// Windows codes of the keypad, and the protocol's numbers. Programs that ask for an "application
/// keypad" get plain text all the same: a shell's setup often does, and knows no other Enter or +.
struct KeypadKey {
  uint32_t code;
  int protocol_number;
};
constexpr KeypadKey keypad_keys[] = {
    {0x60, 57399}, {0x61, 57400}, {0x62, 57401}, {0x63, 57402}, {0x64, 57403},
    {0x65, 57404}, {0x66, 57405}, {0x67, 57406}, {0x68, 57407}, {0x69, 57408},  // 0 to 9
    {0x6A, 57411}, {0x6B, 57413}, {0x6C, 57416},                                // * + ,
    {0x6D, 57412}, {0x6E, 57409}, {0x6F, 57410},                                // - . /
};

/// What a US keyboard types on the keys whose Windows codes aren't characters.
struct SignKey {
  uint32_t code;
  char sign;
};
constexpr SignKey sign_keys[] = {{0xBA, ';'},  {0xBB, '='}, {0xBC, ','}, {0xBD, '-'},
                                 {0xBE, '.'},  {0xBF, '/'}, {0xC0, '`'}, {0xDB, '['},
                                 {0xDC, '\\'}, {0xDD, ']'}, {0xDE, '\''}};

template <class Table, class Value, class Column>
const auto* find_in(const Table& table, const Value& value, Column column) {
  auto found = std::ranges::find(table, value, column);
  return found == std::end(table) ? nullptr : &*found;
}

/// What Control makes of a character, as on the terminals of old.
std::optional<char> control_character(char32_t character) {
  if (character >= '@' && character <= '~') return static_cast<char>(character & 0x1f);
  switch (character) {
    case ' ':
    case '2': return '\0';
    case '/':
    case '7':
    case '-': return '\x1f';
    case '8':
    case '?': return '\x7f';
    case '6': return '\x1e';
    case '3':
    case '4':
    case '5': return static_cast<char>(character - '3' + 0x1b);
    default: return std::nullopt;
  }
}

// ---- The keyboard protocol ----

int modifier_number(const Modifiers& modifiers) {
  return 1 + modifiers.shift + 2 * modifiers.alt + 4 * modifiers.control;
}

/// One key as the protocol writes it: CSI key ; modifiers : event ; text final.
struct Sequence {
  int number = 1;
  char final = 'u';
  /// The key with Shift, and in a Latin layout; 0 where they tell nothing new.
  char32_t shifted = 0;
  char32_t latin = 0;
  std::string_view text = {};

  std::string write(const Modifiers& held, KeyEvent event, const KeyModes& modes) const {
    int modifiers = modifier_number(held);
    if (modes.report_all_keys) modifiers += 64 * modes.caps_lock;
    bool has_event = modes.report_events && event != KeyEvent::Press;
    bool has_text =
        modes.report_all_keys && modes.report_text && !text.empty() && event != KeyEvent::Release;
    bool has_modifiers = modifiers != 1 || has_event || has_text;

    std::string bytes = "\x1b[";
    auto out = std::back_inserter(bytes);
    if (number != 1 || has_modifiers) fmt::format_to(out, "{}", number);
    if (modes.report_alternates && (shifted || latin)) {
      bytes += ':';
      if (shifted) fmt::format_to(out, "{}", static_cast<uint32_t>(shifted));
      if (latin) fmt::format_to(out, ":{}", static_cast<uint32_t>(latin));
    }
    if (has_modifiers) fmt::format_to(out, ";{}", modifiers);
    if (has_event) fmt::format_to(out, ":{}", static_cast<int>(event));
    if (has_text) {
      char separator = ';';
      for (std::string_view left = text; !left.empty(); separator = ':') {
        base::DecodedChar character = base::decode_char(left);
        fmt::format_to(out, "{}{}", separator, static_cast<uint32_t>(character.code));
        left.remove_prefix(character.length);
      }
    }
    bytes += final;
    return bytes;
  }
};

// ---- The kinds of keys ----

std::string named_key_bytes(const NamedKey& key, const Modifiers& held, KeyEvent event,
                            const KeyModes& modes) {
  if (modes.has_protocol()) {
    if (key.protocol_number)
      return Sequence{key.protocol_number, key.protocol_final}.write(held, event, modes);
    return Sequence{key.number, key.final}.write(held, event, modes);
  }
  int modifiers = modifier_number(held);
  if (modifiers != 1) return fmt::format("\x1b[{};{}{}", key.number, modifiers, key.final);
  if (key.ss3 == always || (key.ss3 == app && modes.application_cursor))
    return {'\x1b', 'O', key.final};
  return key.number == 1 ? std::string{'\x1b', '[', key.final}
                         : fmt::format("\x1b[{}{}", key.number, key.final);
}

std::string control_key_bytes(const ControlKey& key, const Modifiers& held, KeyEvent event,
                              const KeyModes& modes) {
  bool is_alone = modifier_number(held) == 1;
  bool is_plain = !modes.report_all_keys && (!modes.disambiguate || (is_alone && key.stays_plain));
  if (event == KeyEvent::Release && key.stays_plain && !modes.report_all_keys) return {};
  if (!is_plain || event == KeyEvent::Release) {
    int number = static_cast<unsigned char>(key.character);
    return Sequence{.number = number}.write(held, event, modes);
  }
  std::string bytes;
  if (held.alt) bytes += '\x1b';
  if (key.character == '\t' && held.shift) return bytes + "\x1b[Z";
  return bytes + (held.control ? key.with_control : key.character);
}

/// The key's sign on a US keyboard; 0 where the code doesn't tell.
char32_t latin_character(const PlatformKey& key) {
  if (key.kind != PlatformKey::Kind::VirtualKey) return 0;
  if (key.code >= 'A' && key.code <= 'Z') return key.code - 'A' + 'a';
  if (key.code >= '0' && key.code <= '9') return key.code;
  const SignKey* sign = find_in(sign_keys, key.code, &SignKey::code);
  return sign ? sign->sign : 0;
}

bool is_latin(char32_t character) {
  UErrorCode error = U_ZERO_ERROR;
  return character < 0x80 ||
         uscript_getScript(static_cast<UChar32>(character), &error) == USCRIPT_LATIN;
}

/// A key that types text, with all that is known of it.
struct TextKey {
  /// Empty while Control or Alt is held.
  std::string_view text;
  /// As commands are told apart: Latin wherever the layout isn't.
  char32_t command = 0;
  /// Without Shift.
  char32_t plain = 0;
  char32_t shifted = 0;
  char32_t latin = 0;
  /// It is typed together with the next one.
  bool is_dead = false;
  const KeypadKey* keypad = nullptr;
};

std::optional<TextKey> text_key(const Keystroke& keystroke, const PlatformKey& record) {
  const Modifiers& held = keystroke.modifiers;
  const bool is_space = keystroke.key == "space";
  // Opens the window's menu.
  if (is_space && held.alt && !held.control && !held.shift) return std::nullopt;
  const std::string_view name = is_space ? " " : std::string_view(keystroke.key);
  base::DecodedChar character = base::decode_char(name);
  if (!character.valid || character.length != name.size()) return std::nullopt;

  TextKey key{.latin = latin_character(record)};
  if (!held.control && !held.alt)
    key.text = keystroke.key_char ? std::string_view(*keystroke.key_char) : name;
  auto as_command = [&](char32_t own) { return is_latin(own) || !key.latin ? own : key.latin; };
  key.command = as_command(character.code);
  char32_t typed = key.text.empty() ? key.command : base::decode_char(key.text).code;
  if (u_isalpha(static_cast<UChar32>(typed))) {
    key.plain = u_tolower(static_cast<UChar32>(typed));
    if (held.shift) key.shifted = u_toupper(static_cast<UChar32>(typed));
  } else {
    key.plain = held.shift && key.latin ? key.latin : typed;
    if (held.shift) key.shifted = typed;
  }
  // What is held may be let go before the key, whose release must have the number of its press.
  if (record.character)
    key.plain = key.text.empty() ? as_command(record.character) : record.character;
  key.is_dead = record.is_dead && !key.text.empty();
  if (record.kind == PlatformKey::Kind::VirtualKey)
    key.keypad = find_in(keypad_keys, record.code, &KeypadKey::code);
  return key;
}

/// What Control and Alt have always made of a key.
std::string command_bytes(const TextKey& key, const Modifiers& held) {
  std::string bytes;
  if (held.alt) bytes += '\x1b';
  if (held.control && !key.keypad) {
    // Control knows no "ü": what counts is the key's place, where a US keyboard has "[".
    char32_t known = key.command < 0x80 ? key.command : key.latin;
    if (std::optional<char> character = control_character(known)) return bytes + *character;
  }
  base::append_char(bytes, held.shift && key.shifted ? key.shifted : key.command);
  return bytes;
}

std::string text_key_bytes(const TextKey& key, const Modifiers& held, KeyEvent event,
                           const KeyModes& modes) {
  bool is_sequence = (modes.report_all_keys && !key.is_dead) || event == KeyEvent::Release ||
                     (modes.disambiguate && key.text.empty());
  if (!is_sequence) return key.text.empty() ? command_bytes(key, held) : std::string();
  if (key.keypad)
    return Sequence{.number = key.keypad->protocol_number, .text = key.text}.write(held, event,
                                                                                   modes);
  return Sequence{.number = static_cast<int>(key.plain),
                  .shifted = key.shifted,
                  .latin = key.latin == key.plain ? 0 : key.latin,
                  .text = key.text}
      .write(held, event, modes);
}

}  // namespace

std::string key_bytes(const Keystroke& keystroke, KeyEvent event, const PlatformKey& key,
                      const KeyModes& modes) {
  const Modifiers& held = keystroke.modifiers;
  if (held.platform || key.modifiers.platform) return {};
  if (event == KeyEvent::Release && !modes.report_events) return {};
  if (const NamedKey* named = find_in(named_keys, keystroke.key, &NamedKey::name))
    return named_key_bytes(*named, held, event, modes);
  if (const ControlKey* control = find_in(control_keys, keystroke.key, &ControlKey::name))
    return control_key_bytes(*control, held, event, modes);
  std::optional<TextKey> text = text_key(keystroke, key);
  return text ? text_key_bytes(*text, held, event, modes) : std::string();
}

KeyModes key_modes(const brindle_terminal::Term& term) {
  using brindle_terminal::TermMode;
  auto has = [mode = term.mode()](TermMode wanted) { return any(mode & wanted); };
  auto has_flag = [&](unsigned flag) {
    return has(static_cast<TermMode>(flag << brindle_terminal::keyboard_shift));
  };
  return {.application_cursor = has(TermMode::CursorKeys),
          .disambiguate = has_flag(1),
          .report_events = has_flag(2),
          .report_alternates = has_flag(4),
          .report_all_keys = has_flag(8),
          .report_text = has_flag(16)};
}

}  // namespace corvel
