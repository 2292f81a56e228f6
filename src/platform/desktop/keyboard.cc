/*
 * Turns the X server's key events into Windows-style key and character messages and answers
 * questions about the keyboard. key_event settles a key's code and symbol on arrival and queues
 * the rest; when its turn comes, key_message updates the modifiers and the keys that count as down
 * and builds the message, from which TranslateMessage posts characters. They share one Keyboard,
 * which exists from a successful open_keyboard until close_keyboard. Changes of layout and
 * modifiers seen with the pointer take the same queue, so GetKeyState answers for the message
 * being handled and not for the newest event.
 */
#include "platform/desktop/keyboard.h"

#include <X11/Xlib-xcb.h>
#include <xkbcommon/xkbcommon-keysyms.h>
#include <xkbcommon/xkbcommon-x11.h>

#include <array>
#include <bitset>

#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/desktop/compose.h"
#include "platform/desktop/key_map.h"
#include "platform/desktop/keyboard_events.h"
#include "platform/desktop/layout_names.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/pointer.h"
#include "platform/desktop/pointer_events.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/server_clock.h"
#include "platform/desktop/window_record.h"

namespace platform {
namespace {

// The X server's modifiers; AltGr lies where every layout has it.
constexpr unsigned super = Mod4Mask, alt_gr = Mod5Mask, alt = Mod1Mask;

struct Keyboard {
  XkbContext context{xkb_context_new(XKB_CONTEXT_NO_FLAGS)};
  // Built from the context, so it has to stay declared after it.
  Compose compose{context.get()};
  std::unique_ptr<KeyMap> keys;  // null until needed, and after a change
  // Rises whenever the keymap is dropped, so that GetKeyboardLayout gives a new number even if the
  // layout's index stays the same.
  unsigned generation = 1;
  // As the X server last told.
  xkb_layout_index_t next_layout = 0;
  // By X key code, unlike down.
  std::bitset<256> held;
  /// The virtual key as which each went down, and goes up again, whatever is held by then.
  std::array<int, 256> pressed_as{};
  // True from the first event of a change until the queued notification for it runs.
  bool change_waits = false;
  /// With the last pointer event; none since a key may have changed them.
  std::optional<unsigned> pointer_modifiers;

  // As of the message that is being handled.
  std::bitset<256> down;  // by virtual key
  unsigned modifiers = 0;
  xkb_layout_index_t layout = 0;
};
std::optional<Keyboard> keyboard;

ServerClock server_clock;

// Builds the keymap on first use and keeps it until keyboard_changed drops it, so the pointer must
// not be kept across events. Null without a keyboard or if no keymap compiles: callers of key_of
// and symbol_of below check that first.
const KeyMap* key_map() {
  if (!keyboard) return nullptr;
  if (keyboard->keys) return keyboard->keys.get();
  xcb_connection_t* connection = XGetXCBConnection(x11()->display);
  // This is -1 on failure, for which the next call returns null and the fallback takes over.
  int device = xkb_x11_get_core_keyboard_device_id(connection);
  XkbKeymap keymap(xkb_x11_keymap_new_from_device(keyboard->context.get(), connection, device,
                                                  XKB_KEYMAP_COMPILE_NO_FLAGS));
  if (!keymap) {
    // A display without a keyboard: what a US one would have.
    keymap.reset(
        xkb_keymap_new_from_names(keyboard->context.get(), nullptr, XKB_KEYMAP_COMPILE_NO_FLAGS));
  }
  if (!keymap) return nullptr;
  keyboard->keys = std::make_unique<KeyMap>(std::move(keymap));
  return keyboard->keys.get();
}

void set_down(std::initializer_list<int> keys, bool down) {
  for (int key : keys) keyboard->down[static_cast<size_t>(key)] = down;
}

bool any_down(int a, int b) {
  return keyboard->down[static_cast<size_t>(a)] || keyboard->down[static_cast<size_t>(b)];
}

/// Keys can go up unseen, while another program has the keyboard, and a modifier can
/// be on without a key (sticky keys).
void adopt_modifiers(unsigned modifiers) {
  keyboard->modifiers = modifiers;
  // If the pair already agrees with the modifier, the side that is down stays: a right Shift
  // remains a right Shift. Otherwise both are let go and the left one stands for a modifier whose
  // key is unknown.
  auto adopt = [](bool on, int left, int right) {
    if (on == any_down(left, right)) return;
    set_down({left, right}, false);
    set_down({left}, on);
  };
  bool has_alt_gr = modifiers & alt_gr;
  adopt(modifiers & ShiftMask, VK_LSHIFT, VK_RSHIFT);
  adopt((modifiers & ControlMask) || has_alt_gr, VK_LCONTROL, VK_RCONTROL);
  adopt((modifiers & alt) || has_alt_gr, VK_LMENU, VK_RMENU);
  adopt(modifiers & super, VK_LWIN, VK_RWIN);
  // Whatever adopt settled on, AltGr has to show as left Control and right Alt.
  if (has_alt_gr) set_down({VK_LCONTROL, VK_RMENU}, true);
}

// Asks the server, because the mask that comes with the Caps Lock key is from before the key took
// effect. If that fails, the last known bit stays.
void read_caps_lock() {
  XkbStateRec state;
  if (XkbGetState(x11()->display, XkbUseCoreKbd, &state) != 0) return;
  keyboard->modifiers &= ~static_cast<unsigned>(LockMask);
  keyboard->modifiers |= state.locked_mods & LockMask;
}

int side_to_common(int key) {
  switch (key) {
    case VK_LSHIFT:
    case VK_RSHIFT: return VK_SHIFT;
    case VK_LCONTROL:
    case VK_RCONTROL: return VK_CONTROL;
    case VK_LMENU:
    case VK_RMENU: return VK_MENU;
  }
  return key;
}

bool is_extended(int key) {
  return key == VK_RCONTROL || key == VK_RMENU || (key >= VK_PRIOR && key <= VK_DOWN) ||
         key == VK_INSERT || key == VK_DELETE || key == VK_DIVIDE;
}

void post_characters(const MSG& key, UINT kind, std::string_view text) {
  for (char16_t unit : base::to_utf16(text)) {
    MSG character = key;
    character.message = kind;
    character.wParam = unit;
    queue().post_in_front(character);
  }
}

// AltGr counts as Control and Alt together but serves to type, so it doesn't make a command.
bool control_is_on() {
  return (keyboard->modifiers & ControlMask) && !(keyboard->modifiers & alt_gr);
}

/// Enter, an arrow, Ctrl+C: the key neither types nor changes what the next one types.
bool is_command(const MSG& key, xkb_keysym_t symbol) {
  if (IsModifierKey(symbol)) return false;
  if (key.message == WM_SYSKEYDOWN || control_is_on()) return true;
  char32_t character = xkb_keysym_to_utf32(symbol);
  return (character < ' ' || character == 0x7F) && keyboard->compose.dead_character(symbol).empty();
}

/// What the key meant when it was pressed: the keyboard may change before its turn comes.
struct Key {
  XKeyEvent event;
  int code;
  xkb_keysym_t symbol;
  xkb_layout_index_t layout;
  bool was_held;
};

/// What a key event becomes when its turn comes.
std::optional<MSG> key_message(const Key& told) {
  const XKeyEvent& event = told.event;
  int key = told.code;
  bool pressed = event.type == KeyPress;
  keyboard->layout = told.layout;
  adopt_modifiers(event.state & 0xFF);
  // X tells the modifiers as they were just before the event, so the key itself is applied after
  // them. The press of Shift, for example, comes without ShiftMask.
  set_down({key}, pressed);
  // The key for the third level takes the left Control down and up with it, which keeps with_alt
  // false while it is held.
  if (told.symbol == XKB_KEY_ISO_Level3_Shift) set_down({VK_LCONTROL}, pressed);
  if (key == VK_CAPITAL) read_caps_lock();

  bool with_alt = any_down(VK_LMENU, VK_RMENU) && !any_down(VK_LCONTROL, VK_RCONTROL);
  int common = side_to_common(key);
  // The release has just cleared this Alt from down, so with_alt no longer sees it; it is still a
  // system key, as it would be on Windows.
  bool ends_alt = common == VK_MENU && !pressed && !any_down(VK_LCONTROL, VK_RCONTROL);
  bool is_system = with_alt || ends_alt || key == VK_F10;
  UINT message =
      pressed ? (is_system ? WM_SYSKEYDOWN : WM_KEYDOWN) : (is_system ? WM_SYSKEYUP : WM_KEYUP);
  // Bits 0-15 count presses, 16-23 tell the place of the key, then: 24 the right or inner one of
  // two, 29 Alt, 30 down before, 31 released.
  DWORD details = 1 | (event.keycode - 8) << 16 | DWORD{is_extended(key)} << 24 |
                  DWORD{with_alt} << 29 | DWORD{told.was_held} << 30 | DWORD{!pressed} << 31;
  // The window that the event names comes before the active one. With neither there is no message,
  // but the key's state has been taken in by then.
  HWND window = GetActiveWindow();
  if (WindowRef about = find_native(event.window)) window = about->handle;
  if (!window) return std::nullopt;
  auto lparam = static_cast<LPARAM>(details);
  // A character without a key of its own travels in the upper half.
  if (key == VK_PACKET) lparam |= LPARAM{xkb_keysym_to_utf32(told.symbol)} << 32;
  // wParam gets the code common to both sides, such as VK_SHIFT for either Shift key; GetKeyState
  // still tells the sides apart.
  MSG result{window,
             message,
             static_cast<WPARAM>(common),
             lparam,
             // Other programs may send old events, too.
             message_time(event.time, event.send_event ? 0 : event.serial),
             {event.x_root, event.y_root}};
  if (!pressed || !is_command(result, told.symbol)) return result;
  std::string accent = keyboard->compose.end();
  if (accent.empty()) return result;
  // It waited for its letter: now it is typed before the command.
  post_characters(result, WM_CHAR, accent);
  // Returned, the key would come ahead of its accent. So it is posted too, after the characters,
  // and this event gives no message of its own.
  queue().post_in_front(result);
  return std::nullopt;
}

// Keeps the lower five bits: 'c' (0x63) and 'C' (0x43) both give 3. Digits and letters outside
// ASCII give no text, while '@' gives one NUL byte, which is not an empty string.
std::string text_with_control(xkb_keysym_t symbol) {
  char32_t character = xkb_keysym_to_utf32(symbol);
  if (character < '@' || character > 0x7E) return {};
  return {static_cast<char>(character & 0x1F)};
}

// X key codes are 8 above scan codes, so 47 is key 55. Without a scan code the key is looked up by
// its virtual code in the layout of the handled message, and 0 means that no key has it.
xkb_keycode_t key_of(UINT virtual_key, UINT scan_code) {
  if (scan_code) return scan_code + 8;
  return key_map()->key_of(static_cast<WORD>(virtual_key), keyboard->modifiers, keyboard->layout);
}

// For the keypad, shift and third_level are ignored and the modifiers of the handled message count
// instead.
xkb_keysym_t symbol_of(UINT virtual_key, xkb_keycode_t place, bool shift, bool third_level) {
  // The keypad has these codes while it types digits, for which many layouts want Num Lock.
  if (virtual_key >= VK_NUMPAD0 && virtual_key <= VK_DIVIDE)
    return key_map()->symbol(place, keyboard->modifiers, keyboard->layout);
  return key_map()->symbol(place, shift, third_level, keyboard->layout);
}

// Copies all or nothing and adds no NUL; 0 also means that the text didn't fit.
int copy_text(std::string_view text, char* buffer, int size) {
  if (text.size() > static_cast<size_t>(size)) return 0;
  std::ranges::copy(text, buffer);
  return static_cast<int>(text.size());
}

}  // namespace

// ---- Events ----

int open_keyboard() {
  ::Display* display = x11()->display;
  int opcode = 0, event = 0, error = 0, major = 1, minor = 0;
  // Without the extension the keyboard stays empty, and the functions that need it do nothing or
  // answer 0.
  if (!XkbQueryExtension(display, &opcode, &event, &error, &major, &minor)) return 0;
  // The xkb_x11 calls in key_map() need this done once on the same connection.
  xkb_x11_setup_xkb_extension(XGetXCBConnection(display), XKB_X11_MIN_MAJOR_XKB_VERSION,
                              XKB_X11_MIN_MINOR_XKB_VERSION, XKB_X11_SETUP_XKB_EXTENSION_NO_FLAGS,
                              nullptr, nullptr, nullptr, nullptr);
  // A key that is held then sends presses only, with one release at the end. Otherwise each repeat
  // would bring a release as well, and was_held would be false for it.
  XkbSetDetectableAutoRepeat(display, true, nullptr);
  XkbSelectEvents(display, XkbUseCoreKbd, XkbNewKeyboardNotifyMask | XkbMapNotifyMask,
                  XkbNewKeyboardNotifyMask | XkbMapNotifyMask);
  // Of the state only the group is wanted: modifiers come with the key and pointer events anyway.
  XkbSelectEventDetails(display, XkbUseCoreKbd, XkbStateNotify, XkbGroupStateMask,
                        XkbGroupStateMask);
  keyboard.emplace();
  XkbStateRec state;
  if (XkbGetState(display, XkbUseCoreKbd, &state) == 0)
    keyboard->next_layout = keyboard->layout = state.group & 3u;
  return event;
}

void close_keyboard() {
  keyboard.reset();
}

// Runs as the event arrives, which can be well before its message is taken. It touches only what
// follows the server, such as held; down and modifiers are left to key_message.
void key_event(const XKeyEvent& event) {
  if (!keyboard) return;
  // key_message is going to change the modifiers, so the next pointer event has to report its own
  // even if they equal the last ones.
  keyboard->pointer_modifiers.reset();
  const KeyMap* keys = key_map();
  if (!keys) return;
  Key key{.event = event, .layout = keyboard->next_layout};
  key.code = keys->virtual_key(event.keycode, event.state & 0xFF, key.layout);
  key.symbol = keys->symbol(event.keycode, event.state & 0xFF, key.layout);
  const bool pressed = event.type == KeyPress;
  const size_t place = event.keycode & 0xFF;
  key.was_held = keyboard->held[place];
  keyboard->held[place] = pressed;
  const int before = std::exchange(keyboard->pressed_as[place], pressed ? key.code : 0);
  // A release takes the code of its press. Where no press was seen, before is 0 and the code found
  // just now stays.
  if (!pressed && before) key.code = before;
  if (key.code) return queue().add([key] { return key_message(key); });
  // The Compose key is no virtual key: it only changes what the next ones type.
  if (key.symbol == XKB_KEY_Multi_key && event.type == KeyPress && !key.was_held) {
    // Queued like the keys around it, so that it affects only those pressed after it. A repeat is
    // left out above, or holding the key would start over and over.
    queue().notify([] {
      if (keyboard) keyboard->compose.type(XKB_KEY_Multi_key);
    });
  }
}

void keys_held(const char* bits) {
  if (!keyboard) return;
  // One bit for each X key code, 32 bytes in all: key 55 is bit 7 of byte 6. A key marked here
  // counts as a repeat if its press comes again.
  for (size_t key = 0; key < 256; ++key) keyboard->held[key] = bits[key / 8] >> (key % 8) & 1;
}

void keyboard_changed(const XEvent& event) {
  if (!keyboard) return;
  const auto& change = reinterpret_cast<const XkbEvent&>(event);
  if (change.any.xkb_type == XkbStateNotify) {
    // XKB has at most four groups, 0 to 3. If the group is the same as before, nothing needs to be
    // told.
    auto layout = static_cast<xkb_layout_index_t>(change.state.group) & 3u;
    if (std::exchange(keyboard->next_layout, layout) == layout) return;
  } else {
    // The next key_map() builds a new one.
    keyboard->keys.reset();
    ++keyboard->generation;
  }
  // One change comes as several events.
  if (std::exchange(keyboard->change_waits, true)) return;
  // Messages queued earlier keep the old layout, as this one becomes current only in its turn.
  // change_waits is cleared before the window is called, so that a change arriving meanwhile gets
  // a notification of its own.
  queue().notify([] {
    if (!keyboard) return;
    keyboard->change_waits = false;
    keyboard->layout = keyboard->next_layout;
    if (WindowRef window = find_window(GetActiveWindow()))
      call_window(*window, WM_INPUTLANGCHANGE, 0, static_cast<LPARAM>(GetKeyboardLayout(0)));
  });
}

void modifiers_seen(unsigned modifiers) {
  // An empty pointer_modifiers equals no mask, not even 0, so the first pointer event after a key
  // gets through.
  if (!keyboard || std::exchange(keyboard->pointer_modifiers, modifiers) == modifiers) return;
  // Only the lower eight bits are modifiers; mouse buttons lie above them.
  queue().notify([modifiers] {
    if (keyboard) adopt_modifiers(modifiers & 0xFF);
  });
}

DWORD message_time(Time time, unsigned long serial) {
  const DWORD now = GetTickCount();
  // CurrentTime is 0 and names no moment, so it counts as now.
  return time == CurrentTime ? now : server_clock.local_time(static_cast<DWORD>(time), now, serial);
}

void mark_time() {
  if (!x11()) return;
  ::Display* display = x11()->display;
  // mark gets the serial that the next request will have, so XNoOp has to follow directly. Events
  // that the server sends after reaching it carry that serial or a later one.
  if (server_clock.mark(XNextRequest(display), GetTickCount())) XNoOp(display);
}

// ---- Calls ----

int16_t GetKeyState(int key) {
  // key has to lie between 0 and 255, as the bitset isn't checked. The codes without a side come
  // from their pair, and mouse buttons from the pointer's own state.
  if (!keyboard) return 0;
  bool down = keyboard->down[static_cast<size_t>(key)];
  switch (key) {
    case VK_SHIFT: down = any_down(VK_LSHIFT, VK_RSHIFT); break;
    case VK_CONTROL: down = any_down(VK_LCONTROL, VK_RCONTROL); break;
    case VK_MENU: down = any_down(VK_LMENU, VK_RMENU); break;
    case VK_LBUTTON: down = held_mouse_buttons() & MK_LBUTTON; break;
    case VK_RBUTTON: down = held_mouse_buttons() & MK_RBUTTON; break;
    case VK_MBUTTON: down = held_mouse_buttons() & MK_MBUTTON; break;
    case VK_XBUTTON1: down = held_mouse_buttons() & MK_XBUTTON1; break;
    case VK_XBUTTON2: down = held_mouse_buttons() & MK_XBUTTON2; break;
  }
  bool on = key == VK_CAPITAL && (keyboard->modifiers & LockMask);
  return static_cast<int16_t>((down ? 0x8000 : 0) | on);
}

int ToUnicode(UINT key, UINT scan_code, const uint8_t* state, char* text, int size, UINT) {
  if (!key_map()) return 0;
  auto is_down = [&](int key) { return (state[key] & 0x80) != 0; };
  // Control with Alt is AltGr and picks the third level, so it must not make control characters.
  bool with_control = is_down(VK_CONTROL) && !is_down(VK_MENU);
  bool third_level = is_down(VK_CONTROL) && is_down(VK_MENU);
  bool shift = is_down(VK_SHIFT);
  xkb_keysym_t symbol = symbol_of(key, key_of(key, scan_code), shift, third_level);
  // Caps Lock turns the case around: with Shift, 'A' becomes 'a'; without, 'a' becomes 'A'. Signs
  // and digits have no case and stay.
  if (state[VK_CAPITAL] & 1)
    symbol = shift ? xkb_keysym_to_lower(symbol) : xkb_keysym_to_upper(symbol);
  if (std::string accent = keyboard->compose.dead_character(symbol); !accent.empty())
    return -copy_text(accent, text, size);
  return copy_text(with_control ? text_with_control(symbol) : keyboard->compose.plain_text(symbol),
                   text, size);
}

UINT MapVirtualKeyW(UINT key, UINT kind) {
  if (!key_map()) return 0;
  // Answered without the layout: in Russian the key of 'V' types another letter but still has to
  // be called V.
  if (kind == MAPVK_VK_TO_CHAR && key >= 'A' && key <= 'Z') return key;
  // Pressed with Num Lock, it still names its digit when that is off by the time it's let go.
  if (kind == MAPVK_VK_TO_CHAR && key >= VK_NUMPAD0 && key < VK_MULTIPLY)
    return key - VK_NUMPAD0 + '0';
  xkb_keycode_t place = key_of(key, 0);
  if (!place) return 0;
  if (kind == MAPVK_VK_TO_VSC) return place - 8;
  xkb_keysym_t symbol = symbol_of(key, place, false, false);
  std::string accent = keyboard->compose.dead_character(symbol);
  // A dead key has no character of its own, so its accent stands for it.
  return accent.empty() ? xkb_keysym_to_utf32(symbol) : base::decode_char(accent).code;
}

BOOL TranslateMessage(const MSG* message) {
  // A key with Alt types nothing.
  if (message->message != WM_KEYDOWN || !key_map()) return false;
  // The character came along in lParam, so neither the layout nor a waiting accent has a part in
  // it.
  if (message->wParam == WPARAM{VK_PACKET}) {
    std::string text;
    base::append_char(text, static_cast<char32_t>(message->lParam >> 32));
    post_characters(*message, WM_CHAR, text);
    return true;
  }
  // Bits 16 to 23 hold the place, as key_message put it there. Looking it up by scan code finds
  // the key that was really pressed, even if two have the same virtual code.
  UINT scan_code = HIWORD(static_cast<WPARAM>(message->lParam)) & 0xFF;
  xkb_keycode_t place = key_of(static_cast<UINT>(message->wParam), scan_code);
  // Unlike ToUnicode this uses the modifiers and layout that key_message left behind, so it
  // belongs in the handling of that same message.
  xkb_keysym_t symbol = key_map()->symbol(place, keyboard->modifiers, keyboard->layout);
  // type() moves the composing on and may give no text yet, and then the result is false.
  Typed typed = control_is_on() ? Typed{text_with_control(symbol)} : keyboard->compose.type(symbol);
  post_characters(*message, typed.is_dead ? WM_DEADCHAR : WM_CHAR, typed.text);
  return !typed.text.empty();
}

HKL GetKeyboardLayout(DWORD) {
  // The first keymap with layout 0 gives 0x100, its second layout 0x101, and the next keymap
  // starts at 0x200. Layouts reach 3 at most, so they never run into the generation.
  return keyboard ? HKL{keyboard->generation} << 8 | keyboard->layout : 0;
}

BOOL GetKeyboardLayoutNameW(char* name) {
  if (!key_map()) {
    SetLastError(ERROR_GEN_FAILURE);
    return false;
  }
  // The rules and layout names that setxkbmap sets are in this property of the root window.
  std::string rules = read_bytes(x11()->root, x11()->atoms._XKB_RULES_NAMES, XA_STRING);
  std::string id =
      enter_layout(layout_code(rules, keyboard->layout), key_map()->layout_name(keyboard->layout));
  std::ranges::copy(id, name);
  // The caller's buffer needs room for the id and this NUL.
  name[id.size()] = '\0';
  return true;
}

}  // namespace platform
