#include "platform/desktop/input_method.h"

#include <algorithm>
#include <chrono>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <map>
#include <optional>
#include <string>
#include <utility>

#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/desktop/input_method_events.h"
#include "platform/desktop/input_method_link.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/keyboard_events.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/window_record.h"

namespace platform {

using base::Instant;

struct InputContext {
  XWindow window = no_xid;
  /// The input method shows the text so far, at `place`.
  bool shows_itself = false;
  /// On the screen, as the input method was told last.
  std::optional<POINT> place;
  /// The text so far.
  std::u32string composition;
  size_t caret = 0;
  /// Only while its message is handled.
  std::string result;
};

namespace {

/// The selection that the input method owns: "@server=fcitx" for "@im=fcitx".
Atom selection = no_atom;
XWindow window_with_keyboard = no_xid;

void hear(InputMethodNews news);

struct InputMethod {
  XWindow owner;  // of the selection
  InputMethodLink link{owner, hear};
  std::map<XWindow, InputContext> contexts;
  /// What it got and may not have read yet.
  std::deque<XKeyEvent> keys;
  std::chrono::milliseconds until_reminder{};
  Instant reminder = Instant::max();
};
std::optional<InputMethod> method;

void remind_in(std::chrono::milliseconds time) {
  method->until_reminder = time;
  method->reminder = time < std::chrono::minutes(1) ? Instant::clock::now() + time : Instant::max();
}

/// For whoever tells it something.
InputMethodLink& link() {
  remind_in(std::chrono::milliseconds(100));
  return method->link;
}

InputContext* find_context(XWindow window) {
  if (!method) return nullptr;
  auto found = method->contexts.find(window);
  return found == method->contexts.end() ? nullptr : &found->second;
}

std::string utf8_of(std::u32string_view characters) {
  std::string text;
  for (char32_t character : characters) base::append_char(text, character);
  return text;
}

// ---- What the input method tells ----

void tell(XWindow window, UINT message, LPARAM flags) {
  if (WindowRef about = find_native(window)) tell_later(*about, message, 0, flags);
}

/// For the window a composition begins with its first text: some begin and end without any.
void set_composition(InputContext& context, InputMethodNews::Composition now) {
  const bool was_empty = context.composition.empty(), is_empty = now.text.empty();
  context.composition = std::move(now.text);
  context.caret = now.caret;
  if (was_empty && is_empty) return;
  if (was_empty) tell(context.window, WM_IME_STARTCOMPOSITION, 0);
  tell(context.window, WM_IME_COMPOSITION, is_empty ? 0 : GCS_COMPSTR | GCS_CURSORPOS);
  if (is_empty) tell(context.window, WM_IME_ENDCOMPOSITION, 0);
}

void text_finished(XWindow window, std::string text) {
  queue().notify([window, text = std::move(text)]() mutable {
    WindowRef about = find_native(window);
    InputContext* context = find_context(window);
    if (!about || !context) return;
    context->result = std::move(text);
    call_window(*about, WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
  });
}

/// This one and all before it were answered.
void key_answered(const XKeyEvent& key) {
  auto& keys = method->keys;
  auto is_it = [&](const XKeyEvent& given) {
    return given.time == key.time && given.keycode == key.keycode && given.type == key.type;
  };
  auto found = std::ranges::find_if(keys, is_it);
  if (found != keys.end()) keys.erase(keys.begin(), found + 1);
}

void hear(InputMethodNews news) {
  if (!find_native(news.window)) return;
  if (auto* key = std::get_if<InputMethodNews::Key>(&news.what)) {
    key_answered(key->event);
    return key_event(key->event);
  }
  InputContext& context = method->contexts[news.window];
  if (auto* ready = std::get_if<InputMethodNews::Ready>(&news.what)) {
    context.window = news.window;
    context.shows_itself = ready->shows_composition;
    return;
  }
  method->keys.clear();
  if (auto* composition = std::get_if<InputMethodNews::Composition>(&news.what)) {
    set_composition(context, std::move(*composition));
  } else if (auto* text = std::get_if<InputMethodNews::Text>(&news.what)) {
    text_finished(news.window, std::move(text->text));
  }
}

void end_method() {
  if (!method) return;
  const auto contexts = std::move(method->contexts);
  const auto keys = std::move(method->keys);
  method.reset();
  for (const auto& [native, context] : contexts) {
    if (context.composition.empty()) continue;
    tell(native, WM_IME_COMPOSITION, 0);
    tell(native, WM_IME_ENDCOMPOSITION, 0);
  }
  for (const XKeyEvent& key : keys) {
    if (find_native(key.window)) key_event(key);
  }
}

}  // namespace

// ---- The method itself ----

void open_input_method() {
  const char* modifiers = std::getenv("XMODIFIERS");
  std::string name = modifiers ? modifiers : "";
  const size_t begin = name.find("@im=");
  if (begin == std::string::npos) return;
  name.erase(0, begin + 4);
  name.resize(std::min(name.size(), name.find('@')));
  if (name.empty() || name == "none") return;
  // libX11 only reads all kinds of texts where the locale is UTF-8.
  std::string_view locale = std::setlocale(LC_CTYPE, nullptr);
  if (locale == "C" || locale == "POSIX") std::setlocale(LC_CTYPE, "");
  if (MB_CUR_MAX == 1) std::setlocale(LC_CTYPE, "C.UTF-8");
  selection = XInternAtom(x11()->display, ("@server=" + name).c_str(), false);
  find_input_method();
}

void close_input_method() {
  selection = no_atom;
  method.reset();
}

void find_input_method() {
  if (!selection) return;
  ::Display* display = x11()->display;
  const XWindow owner = XGetSelectionOwner(display, selection);
  if (method && method->owner == owner) return;
  end_method();
  if (!owner) return;
  XSelectInput(display, owner, StructureNotifyMask);
  // From here on its end is told.
  if (XGetSelectionOwner(display, selection) != owner) return;
  method.emplace(owner);
  if (window_with_keyboard) link().set_focus(window_with_keyboard, true);
}

void foreign_window_destroyed(XWindow window) {
  if (!method || method->owner != window) return;
  end_method();
  find_input_method();
}

bool input_method_tells(const XClientMessageEvent& message) {
  if (!method || !method->link.take(message)) return false;
  remind_in(std::chrono::milliseconds(100));
  return true;
}

void remind_input_method() {
  if (!method || Instant::clock::now() < method->reminder) return;
  X11& x = *x11();
  XConvertSelection(x.display, selection, selection, no_atom, x.root, CurrentTime);
  XFlush(x.display);
  remind_in(2 * method->until_reminder);
}

std::optional<Instant> next_reminder() {
  if (!method || method->reminder == Instant::max()) return std::nullopt;
  return method->reminder;
}

void set_input_context_focus(XWindow window, bool focused) {
  window_with_keyboard = focused ? window : no_xid;
  if (method) link().set_focus(window, focused);
}

void forget_input_context(XWindow window) {
  if (window == window_with_keyboard) window_with_keyboard = no_xid;
  if (!method) return;
  method->contexts.erase(window);
  link().forget(window);
}

bool give_to_input_method(const XKeyEvent& key) {
  InputContext* context = find_context(key.window);
  if (!context || !link().give_key(key)) return false;
  method->keys.push_back(key);
  // It may open its list of words, and wants to know where.
  if (key.type == KeyPress && context->shows_itself) tell(key.window, WM_IME_STARTCOMPOSITION, 0);
  return true;
}

// ---- Calls ----

HIMC ImmGetContext(HWND window) {
  return find_context(native_window(window));
}

BOOL ImmReleaseContext(HWND, HIMC) {
  return true;
}

LONG ImmGetCompositionStringW(HIMC context, DWORD what, void* buffer, DWORD size) {
  if (!context) return -1;
  std::u32string_view composition = context->composition;
  if (what == DWORD{GCS_CURSORPOS})
    return static_cast<LONG>(base::to_utf16(utf8_of(composition.substr(0, context->caret))).size());
  std::string text = what == DWORD{GCS_RESULTSTR} ? context->result : utf8_of(composition);
  if (buffer) std::memcpy(buffer, text.data(), std::min(text.size(), size_t{size}));
  return static_cast<LONG>(text.size());
}

BOOL ImmSetCompositionWindow(HIMC context, const COMPOSITIONFORM* form) {
  if (!context) return false;
  // Windows tell it more often than it changes.
  POINT on_screen = form->ptCurrentPos;
  if (WindowRef window = find_native(context->window)) ClientToScreen(window->handle, &on_screen);
  if (std::exchange(context->place, on_screen) == on_screen) return true;
  link().set_place(context->window, {static_cast<short>(form->ptCurrentPos.x),
                                     static_cast<short>(form->ptCurrentPos.y)});
  return true;
}

BOOL ImmSetCandidateWindow(HIMC context, const CANDIDATEFORM* form) {
  COMPOSITIONFORM same{CFS_POINT, form->ptCurrentPos, form->rcArea};
  return ImmSetCompositionWindow(context, &same);
}

UINT ImmGetVirtualKey(HWND) {
  return VK_PROCESSKEY;
}

}  // namespace platform
