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
using std::chrono::milliseconds;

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

/// A key on its way, until it comes back or others show that it won't.
struct PendingKey {
  XKeyEvent event;
  enum {
    Held,    // until the input method is done with those before it
    Given,   // perhaps not even read by the input method
    Asked,   // the same, but it will tell when it has read it
    Silent,  // read and kept, but what it made of it may still come
    Done,
    NotWanted,  // only waits for those before it
  } state = Held;
  /// In place of a key: what has to wait for those before it.
  std::move_only_function<void()> other = {};
};

struct InputMethod {
  XWindow owner;  // of the selection
  InputMethodLink link{owner, hear};
  std::map<XWindow, InputContext> contexts;
  std::deque<PendingKey> keys;  // in the order in which they were pressed
  Instant next_question = Instant::max();
  milliseconds until_question{};
  bool told_since_question = false;
  /// Since it was last given a key or answered a question.
  int messages = 0;
};
std::optional<InputMethod> method;

void ask_in(milliseconds time) {
  method->until_question = time;
  method->next_question =
      time < std::chrono::minutes(1) ? Instant::clock::now() + time : Instant::max();
}

constexpr milliseconds first_question(100), short_silence(5);

Atom usual_question() {
  return XInternAtom(x11()->display, "TRANSPORT", false);
}

/// The answer names `question`, or nothing when there is no input method any more. It also names
/// the time of the key that the question is about.
void ask(XWindow window, Atom question, Time key = CurrentTime) {
  ::Display* display = x11()->display;
  XConvertSelection(display, selection, usual_question(), question, window, key);
  XFlush(display);
}

/// For whoever tells it something.
InputMethodLink& link() {
  method->told_since_question = true;
  if (method->next_question == Instant::max()) ask_in(first_question);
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

/// The window may have closed meanwhile.
void give_to_window(PendingKey key) {
  if (key.other) return key.other();
  if (find_native(key.event.window)) key_event(key.event);
}

/// The input method is done with the first ones.
void end_keys(size_t count) {
  for (auto& keys = method->keys; count > 0; --count) {
    PendingKey key = std::move(keys.front());
    keys.pop_front();
    if (key.state == PendingKey::NotWanted) give_to_window(std::move(key));
  }
}

void give_key(PendingKey& key) {
  if (!method->link.give_key(key.event)) {
    key.state = PendingKey::NotWanted;
    return;
  }
  key.state = PendingKey::Given;
  method->messages = 0;
  link();
  // It may open its list of words, and wants to know where.
  const InputContext* context = find_context(key.event.window);
  if (key.event.type == KeyPress && context && context->shows_itself)
    tell(key.event.window, WM_IME_STARTCOMPOSITION, 0);
}

/// The input method has it, and perhaps something to say about it.
bool is_in_hand(const PendingKey& key) {
  return key.state > PendingKey::Held && key.state < PendingKey::Done;
}

/// One at a time: ibus reads all keys that it finds, gives back at once those that it doesn't want,
/// and only then tells the text that the others made. Most come back before the next is pressed;
/// one that doesn't is asked about as soon as another waits for it.
void give_keys() {
  auto& keys = method->keys;
  auto in_hand = std::ranges::find_if(keys, is_in_hand);
  auto next = std::ranges::find(keys, PendingKey::Held, &PendingKey::state);
  while (in_hand == keys.end() && next != keys.end()) {
    give_key(*next);
    if (is_in_hand(*next)) in_hand = next;
    next = std::ranges::find(next, keys.end(), PendingKey::Held, &PendingKey::state);
  }
  if (next != keys.end() && in_hand->state == PendingKey::Given) {
    in_hand->state = PendingKey::Asked;
    ask(method->link.window(), usual_question(), in_hand->event.time);
  }
  while (!keys.empty() && keys.front().state == PendingKey::NotWanted) end_keys(1);
}

/// It didn't come back, so the input method made something of it. One that shows the text so far by
/// itself has told all. ibus does so once nothing more reaches it, and a question would keep it
/// busy.
void key_read(PendingKey& key) {
  const InputContext* context = find_context(key.event.window);
  const bool is_done = context && context->shows_itself;
  key.state = is_done ? PendingKey::Done : PendingKey::Silent;
  if (!is_done) ask_in(short_silence);
}

void key_returned(XKeyEvent key) {
  auto& keys = method->keys;
  auto found = std::ranges::find_if(keys, [&](const PendingKey& pending) {
    const XKeyEvent& given = pending.event;
    return given.time == key.time && given.keycode == key.keycode && given.type == key.type;
  });
  if (found != keys.end()) {
    key.serial = found->event.serial;
    key.send_event = found->event.send_event;
    end_keys(static_cast<size_t>(found - keys.begin()) + 1);
  }
  key_event(key);
  give_keys();
}

void hear(InputMethodNews news) {
  if (!find_native(news.window)) return;
  if (auto* key = std::get_if<InputMethodNews::Key>(&news.what)) return key_returned(key->event);
  InputContext& context = method->contexts[news.window];
  if (auto* ready = std::get_if<InputMethodNews::Ready>(&news.what)) {
    context.window = news.window;
    context.shows_itself = ready->shows_composition;
    return;
  }
  // While there are keys before it, this may come from them until it has been read.
  for (PendingKey& key : method->keys) {
    const bool led_to_this = &key == &method->keys.front() || key.state == PendingKey::Silent;
    if (is_in_hand(key) && led_to_this) key.state = PendingKey::Done;
  }
  if (auto* composition = std::get_if<InputMethodNews::Composition>(&news.what)) {
    set_composition(context, std::move(*composition));
  } else if (auto* text = std::get_if<InputMethodNews::Text>(&news.what)) {
    text_finished(news.window, std::move(text->text));
  }
  give_keys();
}

void end_method() {
  if (!method) return;
  const auto contexts = std::move(method->contexts);
  auto keys = std::move(method->keys);
  ask(method->link.window(), selection);
  method.reset();
  for (const auto& [native, context] : contexts) {
    if (context.composition.empty()) continue;
    tell(native, WM_IME_COMPOSITION, 0);
    tell(native, WM_IME_ENDCOMPOSITION, 0);
  }
  for (PendingKey& key : keys) {
    if (key.state != PendingKey::Done && key.state != PendingKey::Silent)
      give_to_window(std::move(key));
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
  method->told_since_question = true;  // it may have got an answer
  ask_in(first_question);
  constexpr int flood = 100'000;
  if (++method->messages > flood) {
    XDestroyWindow(x11()->display, message.window);
    end_method();
  }
  return true;
}

void input_method_answers(const XSelectionEvent& answer) {
  if (!selection || answer.selection != selection) return;
  if (!method || answer.requestor != method->link.window()) {
    // The last answer to a link that has ended.
    if (answer.property != usual_question()) XDestroyWindow(x11()->display, answer.requestor);
    return;
  }
  method->messages = 0;
  auto& keys = method->keys;
  if (answer.time != CurrentTime) {
    for (PendingKey& key : keys) {
      if (key.state == PendingKey::Asked && key.event.time == answer.time) key_read(key);
    }
    return give_keys();
  }
  if (method->told_since_question) return ask_in(first_question);
  method->next_question = Instant::max();
  auto held = std::ranges::find(keys, PendingKey::Held, &PendingKey::state);
  end_keys(static_cast<size_t>(held - keys.begin()));
  give_keys();
}

void ask_input_method() {
  if (!method || Instant::clock::now() < method->next_question) return;
  auto& keys = method->keys;
  // It had time enough to say what it made of this one: nothing.
  auto silent = std::ranges::find(keys, PendingKey::Silent, &PendingKey::state);
  if (silent != keys.end()) {
    silent->state = PendingKey::Done;
    ask_in(first_question);
    return give_keys();
  }
  constexpr milliseconds patience(1600);  // three seconds in all
  if (method->until_question >= patience && !method->contexts.empty()) {
    // The new link begins when it wakes up; what it then says to this one reaches nobody.
    end_method();
    return find_input_method();
  }
  ask(method->link.window(), usual_question());
  method->told_since_question = false;
  ask_in(2 * method->until_question);
}

std::optional<Instant> next_question_to_input_method() {
  if (!method || method->next_question == Instant::max()) return std::nullopt;
  return method->next_question;
}

void set_input_context_focus(XWindow window, bool focused) {
  window_with_keyboard = focused ? window : no_xid;
  if (!method) return;
  // What was typed before is for the window that had the keyboard then.
  for (PendingKey& key : method->keys) {
    if (key.state == PendingKey::Held) give_key(key);
  }
  link().set_focus(window, focused);
}

void forget_input_context(XWindow window) {
  if (window == window_with_keyboard) window_with_keyboard = no_xid;
  if (!method) return;
  method->contexts.erase(window);
  link().forget(window);
}

bool give_to_input_method(const XKeyEvent& key) {
  if (!find_context(key.window)) return false;
  method->keys.push_back({key});
  give_keys();
  return true;
}

void after_keys(std::move_only_function<void()> what) {
  if (!method || method->keys.empty()) return what();
  method->keys.push_back({{}, PendingKey::NotWanted, std::move(what)});
}

void add_behind_keys(LateMessage message) {
  after_keys([message = std::move(message)]() mutable { queue().add(std::move(message)); });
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
  // The list opens below this point, and would cover the text.
  const POINT place{form->ptCurrentPos.x, std::max(form->ptCurrentPos.y, form->rcArea.bottom)};
  // Windows tell it more often than it changes.
  POINT on_screen = place;
  if (WindowRef window = find_native(context->window)) ClientToScreen(window->handle, &on_screen);
  if (std::exchange(context->place, on_screen) == on_screen) return true;
  link().set_place(context->window, {static_cast<short>(place.x), static_cast<short>(place.y)});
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
