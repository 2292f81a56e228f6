#include "platform/desktop/input_method.h"

#include <algorithm>
#include <clocale>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "base/utf16.h"
#include "base/utf8.h"
#include "platform/desktop/input_method_events.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/placement.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/reminder.h"
#include "platform/desktop/window_record.h"

namespace platform {

struct InputContext {
  XWindow window = 0;
  XIC native = nullptr;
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

XIM method = nullptr;
std::map<XWindow, std::unique_ptr<InputContext>> contexts;
/// While the input method has a key: it would show that only with the next one.
std::optional<Reminder> key_reminder;

void tell(XWindow window, UINT message, LPARAM flags) {
  if (WindowRef about = find_native(window)) tell_later(*about, message, 0, flags);
}

std::string utf8_of(std::u32string_view characters) {
  std::string text;
  for (char32_t character : characters) base::append_char(text, character);
  return text;
}

// ---- What the input method calls ----

InputContext& context_of(XPointer data) {
  return *reinterpret_cast<InputContext*>(data);
}

/// For the window a composition begins with its first text and not before: the window then tells
/// where that is, and libX11 would keep a text that comes during this call until the next key.
void set_composition(InputContext& context, std::u32string text, size_t caret) {
  bool was_empty = context.composition.empty(), is_empty = text.empty();
  context.composition = std::move(text);
  context.caret = caret;
  if (was_empty && is_empty) return;
  if (was_empty) tell(context.window, WM_IME_STARTCOMPOSITION, 0);
  tell(context.window, WM_IME_COMPOSITION, is_empty ? 0 : GCS_COMPSTR | GCS_CURSORPOS);
  if (is_empty) tell(context.window, WM_IME_ENDCOMPOSITION, 0);
}

int begin_composition(XIC, XPointer, XPointer) {
  return -1;  // texts of any length
}

int end_composition(XIC, XPointer data, XPointer) {
  set_composition(context_of(data), {}, 0);
  return 0;
}

std::u32string characters_of(const XIMText& text) {
  std::u32string characters;
  if (text.encoding_is_wchar) {
    const wchar_t* wide = text.string.wide_char;
    if (wide) characters.assign(wide, wide + text.length);
    return characters;
  }
  std::string_view bytes(text.string.multi_byte ? text.string.multi_byte : "");
  while (!bytes.empty()) {
    base::DecodedChar next = base::decode_char(bytes);
    characters += next.code;
    bytes.remove_prefix(next.length);
  }
  return characters;
}

int change_composition(XIC, XPointer data, XPointer call) {
  InputContext& context = context_of(data);
  const auto& change = *reinterpret_cast<const XIMPreeditDrawCallbackStruct*>(call);
  std::u32string text = context.composition;
  auto place = [&](int at) { return std::min(static_cast<size_t>(std::max(at, 0)), text.size()); };
  size_t first = place(change.chg_first);
  size_t length = place(change.chg_first + change.chg_length) - first;
  // Without a string only the look of the text has changed.
  bool only_look = change.text && change.text->length > 0 && !change.text->string.multi_byte;
  if (!only_look)
    text.replace(first, length, change.text ? characters_of(*change.text) : std::u32string());
  size_t caret = place(change.caret);
  set_composition(context, std::move(text), caret);
  return 0;
}

int move_caret(XIC, XPointer data, XPointer call) {
  InputContext& context = context_of(data);
  auto& move = *reinterpret_cast<XIMPreeditCaretCallbackStruct*>(call);
  if (move.direction == XIMAbsolutePosition) {
    size_t caret =
        std::min(static_cast<size_t>(std::max(move.position, 0)), context.composition.size());
    set_composition(context, context.composition, caret);
  }
  move.position = static_cast<int>(context.caret);
  return 0;
}

// ---- Contexts ----

/// The window shows the text so far, and hears of its changes.
XIC context_with_callbacks(InputContext& context) {
  auto* data = reinterpret_cast<XPointer>(&context);
  XICCallback begin{data, begin_composition};
  XICCallback end{data, end_composition};
  XICCallback change{data, change_composition};
  XICCallback caret{data, move_caret};
  XVaNestedList callbacks =
      XVaCreateNestedList(0, XNPreeditStartCallback, &begin, XNPreeditDoneCallback, &end,
                          XNPreeditDrawCallback, &change, XNPreeditCaretCallback, &caret, nullptr);
  XIC native = XCreateIC(method, XNInputStyle, XIMPreeditCallbacks | XIMStatusNothing,
                         XNClientWindow, context.window, XNFocusWindow, context.window,
                         XNPreeditAttributes, callbacks, nullptr);
  XFree(callbacks);
  return native;
}

/// The input method shows it, at the caret.
XIC context_at_a_place(InputContext& context) {
  // A font has to be named, though today's input methods use their own.
  static XFontSet font = [] {
    char** missing = nullptr;
    int count = 0;
    char* standard = nullptr;
    XFontSet fixed = XCreateFontSet(x11()->display, "fixed", &missing, &count, &standard);
    if (missing) XFreeStringList(missing);
    return fixed;
  }();
  if (!font) return nullptr;
  XPoint place{0, 0};
  XVaNestedList attributes =
      XVaCreateNestedList(0, XNSpotLocation, &place, XNFontSet, font, nullptr);
  XIC native = XCreateIC(method, XNInputStyle, XIMPreeditPosition | XIMStatusNothing,
                         XNClientWindow, context.window, XNFocusWindow, context.window,
                         XNPreeditAttributes, attributes, nullptr);
  XFree(attributes);
  return native;
}

XIC create_context(InputContext& context) {
  const Reminder reminder(context.window);
  XIMStyles* styles = nullptr;
  XGetIMValues(method, XNQueryInputStyle, &styles, nullptr);
  auto offers = [&](XIMStyle style) {
    return styles && std::count(styles->supported_styles,
                                styles->supported_styles + styles->count_styles, style) > 0;
  };
  XIC native = nullptr;
  if (offers(XIMPreeditCallbacks | XIMStatusNothing)) native = context_with_callbacks(context);
  context.shows_itself = !native;
  if (!native && offers(XIMPreeditPosition | XIMStatusNothing))
    native = context_at_a_place(context);
  if (styles) XFree(styles);
  if (native) return native;
  return XCreateIC(method, XNInputStyle, XIMPreeditNothing | XIMStatusNothing, XNClientWindow,
                   context.window, XNFocusWindow, context.window, nullptr);
}

InputContext* input_context(XWindow window) {
  if (!method) return nullptr;
  std::unique_ptr<InputContext>& context = contexts[window];
  if (context) return context.get();
  context = std::make_unique<InputContext>();
  context->window = window;
  context->native = create_context(*context);
  if (context->native) return context.get();
  contexts.erase(window);
  return nullptr;
}

// ---- The method itself ----

void method_ended(XIM, XPointer, XPointer) {
  // The library has destroyed all that belonged to it. Another may start.
  method = nullptr;
  key_reminder.reset();
  for (auto& [window, context] : contexts) set_composition(*context, {}, 0);
  contexts.clear();
  open_input_method();
}

void method_started(::Display* display, XPointer, XPointer) {
  if (method) return;
  method = XOpenIM(display, nullptr, nullptr, nullptr);
  if (!method) return;
  XUnregisterIMInstantiateCallback(display, nullptr, nullptr, nullptr, method_started, nullptr);
  XIMCallback ended{nullptr, reinterpret_cast<XIMProc>(method_ended)};
  XSetIMValues(method, XNDestroyCallback, &ended, nullptr);
  for (const WindowRef& window : all_windows()) {
    if (window->native && window->handle == GetActiveWindow())
      set_input_context_focus(window->native, true);
  }
}

}  // namespace

void open_input_method() {
  const char* modifiers = std::getenv("XMODIFIERS");
  std::string_view name = modifiers ? modifiers : "";
  // The library's own method only joins dead keys, which our keyboard does as well.
  if (!name.contains("@im=") || name.ends_with("@im=none") || name.ends_with("@im=")) return;
  // Texts come in the encoding of the locale, which has to be UTF-8 then.
  std::string_view locale = std::setlocale(LC_CTYPE, nullptr);
  if (locale == "C" || locale == "POSIX") std::setlocale(LC_CTYPE, "");
  if (MB_CUR_MAX == 1) std::setlocale(LC_CTYPE, "C.UTF-8");
  if (!XSupportsLocale() || !XSetLocaleModifiers("")) return;
  const Reminder reminder;
  XRegisterIMInstantiateCallback(x11()->display, nullptr, nullptr, nullptr, method_started,
                                 nullptr);
}

/// If it has died, its library must hear of it before it's asked anything.
static void notice_end() {
  if (method) XSync(x11()->display, false);
  if (method) read_events();
}

void close_input_method() {
  notice_end();
  if (!method) return;
  const Reminder reminder;
  for (auto& [window, context] : contexts) XDestroyIC(context->native);
  contexts.clear();
  XCloseIM(std::exchange(method, nullptr));
}

void set_input_context_focus(XWindow window, bool focused) {
  InputContext* context = input_context(window);
  if (!context) return;
  focused ? XSetICFocus(context->native) : XUnsetICFocus(context->native);
}

void forget_input_context(XWindow window) {
  notice_end();
  auto found = contexts.find(window);
  if (found == contexts.end()) return;
  const Reminder reminder(window);
  XDestroyIC(found->second->native);
  contexts.erase(found);
}

void key_taken(XWindow window) {
  key_reminder.emplace();
  auto found = contexts.find(window);
  if (found != contexts.end() && found->second->shows_itself)
    tell(window, WM_IME_STARTCOMPOSITION, 0);
}

void input_method_answered() {
  key_reminder.reset();
}

void text_committed(const XKeyEvent& event) {
  auto found = contexts.find(event.window);
  if (found == contexts.end()) return;
  XKeyEvent key = event;
  std::string text(256, '\0');
  KeySym symbol;
  int status = 0;
  auto read = [&] {
    return Xutf8LookupString(found->second->native, &key, text.data(),
                             static_cast<int>(text.size()), &symbol, &status);
  };
  int size = read();
  if (status == XBufferOverflow) {
    text.resize(static_cast<size_t>(size));
    size = read();
  }
  if (status != XLookupChars && status != XLookupBoth) return;
  text.resize(static_cast<size_t>(size));
  queue().notify([window = event.window, text = std::move(text)]() mutable {
    WindowRef about = find_native(window);
    auto found = contexts.find(window);
    if (!about || found == contexts.end()) return;
    found->second->result = std::move(text);
    call_window(*about, WM_IME_COMPOSITION, 0, GCS_RESULTSTR);
  });
}

// ---- Calls ----

HIMC ImmGetContext(HWND window) {
  unsigned long native = native_window(window);
  auto found = contexts.find(native);
  return found == contexts.end() ? nullptr : found->second.get();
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
  // Telling it waits for the input method, and windows tell it more often than it changes.
  POINT on_screen = form->ptCurrentPos;
  if (WindowRef window = find_native(context->window)) ClientToScreen(window->handle, &on_screen);
  if (std::exchange(context->place, on_screen) == on_screen) return true;
  XPoint place{static_cast<short>(form->ptCurrentPos.x), static_cast<short>(form->ptCurrentPos.y)};
  XVaNestedList attributes = XVaCreateNestedList(0, XNSpotLocation, &place, nullptr);
  const Reminder reminder(context->window);
  XSetICValues(context->native, XNPreeditAttributes, attributes, nullptr);
  XFree(attributes);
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
