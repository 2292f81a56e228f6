/*
 * Feeds the window thread's message loop and takes requests from other threads. next_message
 * gathers sent messages, X events, posts, timers and paints in a fixed order, and sleeps in poll
 * when there is nothing to hand out. GetMessageW keeps a copy of what it returns, from which
 * GetMessageTime answers. Timers and paints are not queued: they are worked out from the timer map
 * and the windows' `invalid` flags when their turn comes.
 */
#include "platform/desktop/messages.h"

#include <poll.h>

#include <algorithm>
#include <chrono>
#include <map>

#include "base/fatal.h"
#include "platform/desktop/input_method_events.h"
#include "platform/desktop/keyboard_events.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/window_record.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

using base::Instant;
using std::chrono::milliseconds;

/// The message that is being handled.
MSG handled{};

struct Timer {
  Instant next;
  milliseconds period;
};
std::map<std::pair<HWND, std::uintptr_t>, Timer> timers;

std::optional<MSG> due_timer() {
  Instant now = Instant::clock::now();
  // Timers of windows that are gone are dropped here, before they could tick or shorten a wait.
  std::erase_if(timers, [](const auto& entry) { return !IsWindow(entry.first.first); });
  for (auto& [name, timer] : timers) {
    if (timer.next > now) continue;
    // Counted from now, not from the time that was missed: a 10 ms timer looked at 35 ms late
    // ticks once, not several times.
    timer.next = now + timer.period;
    return message_now(name.first, WM_TIMER, name.second, 0);
  }
  return std::nullopt;
}

// When the wait must end at the latest, by the input method or the earliest timer; empty if
// neither has a time.
std::optional<Instant> next_turn() {
  std::optional<Instant> next = next_question_to_input_method();
  for (auto& [name, timer] : timers) next = std::min(next.value_or(timer.next), timer.next);
  return next;
}

/// Windows take turns: one that is always invalid doesn't keep the others from painting.
std::optional<MSG> wanted_paint() {
  static HWND last = nullptr;
  std::vector<WindowRef> windows = all_windows();
  // Begins behind the window painted last: with handles 1, 2, 3 and `last` 2 the order is 3, 1, 2.
  // The search needs the windows sorted by handle.
  std::ranges::rotate(windows, std::ranges::upper_bound(windows, last, {}, &WindowRecord::handle));
  for (const WindowRef& window : windows) {
    if (!window->invalid || !window->visible || window->iconic) continue;
    last = window->handle;
    mark_time();
    // `invalid` stays set, so WM_PAINT comes again until the window is validated. `exposed` is
    // used up, so one loss is reported once.
    return message_now(last, WM_PAINT, std::exchange(window->exposed, false), 0);
  }
  return std::nullopt;
}

void wait_for_news() {
  // Without a display the descriptor is -1, which poll skips.
  pollfd entries[] = {{queue().wake_flag().descriptor().number(), POLLIN, 0},
                      {x11() ? ConnectionNumber(x11()->display) : -1, POLLIN, 0}};
  poll(entries, std::size(entries), poll_timeout(next_turn()));
  queue().wake_flag().take();
}

// A window may have ended since its message was queued; the message is then dropped with the
// answer 0.
LRESULT dispatch(const MSG& message) {
  WindowRef window = find_window(message.hwnd);
  return window ? call_window(*window, message.message, message.wParam, message.lParam) : 0;
}

/// Painting waits for everything else, but work that never ends must not stop it.
std::optional<MSG> overdue_paint(Instant& last_quiet) {
  constexpr milliseconds longest_wait(30);
  Instant now = Instant::clock::now();
  if (now < last_quiet + longest_wait) return std::nullopt;
  // Starts a new 30 ms span even if no window wants paint, so busy times look for one at most that
  // often.
  last_quiet = now;
  return wanted_paint();
}

MSG next_message() {
  static Instant last_quiet = Instant::clock::now();
  while (true) {
    // Sent messages go first, as their senders are blocked until they are answered.
    queue().answer_sent(dispatch);
    read_events();
    ask_input_method();  // it may be given up, and its keys come back
    if (std::optional<MSG> message = overdue_paint(last_quiet)) return *message;
    if (std::optional<MSG> message = queue().take()) return *message;
    // The queue is empty here, so painting is not overdue: the 30 ms count anew.
    last_quiet = Instant::clock::now();
    // A notice may have led to more.
    if (read_events()) continue;
    if (std::optional<MSG> message = due_timer()) return *message;
    if (std::optional<MSG> message = wanted_paint()) return *message;
    wait_for_news();
  }
}

}  // namespace

MSG message_now(HWND window, UINT message, WPARAM wparam, LPARAM lparam) {
  return {window, message, wparam, lparam, GetTickCount(), {}};
}

BOOL GetMessageW(MSG* message, HWND window, UINT first, UINT last) {
  if (window || first || last) base::fatal("messages are taken as they come");
  (void)on_window_thread();
  *message = handled = next_message();
  return message->message != WM_QUIT;
}

LRESULT DispatchMessageW(const MSG* message) {
  return dispatch(*message);
}

BOOL PostMessageW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  if (!find_window(handle)) return false;
  queue().post(message_now(handle, message, wparam, lparam));
  return true;
}

LRESULT SendMessageW(HWND handle, UINT message, WPARAM wparam, LPARAM lparam) {
  WindowRef window = find_window(handle);
  if (!window) return 0;
  // Called directly, since a thread that queued this for itself would wait forever.
  if (on_window_thread()) return call_window(*window, message, wparam, lparam);
  // Lives on this stack, so send() must not return before the window's thread is done with it.
  Queue::Sent sent{message_now(handle, message, wparam, lparam)};
  queue().send(sent);
  return sent.result;
}

void PostQuitMessage(int exit_code) {
  queue().post(message_now(nullptr, WM_QUIT, static_cast<WPARAM>(exit_code), 0));
}

std::uintptr_t SetTimer(HWND window, std::uintptr_t id, UINT period, const void*) {
  if (!find_window(window)) return 0;
  // A period of 0 would be due on every pass, and the loop would never get to sleep.
  milliseconds time(std::max(period, 1u));
  // The same window and id again replaces the timer and restarts its period.
  timers[{window, id}] = {Instant::clock::now() + time, time};
  return id;
}

BOOL KillTimer(HWND window, std::uintptr_t id) {
  if (timers.erase({window, id})) return true;
  SetLastError(ERROR_INVALID_PARAMETER);
  return false;
}

DWORD GetTickCount() {
  return static_cast<DWORD>(
      std::chrono::duration_cast<milliseconds>(Instant::clock::now().time_since_epoch()).count());
}

LONG GetMessageTime() {
  return static_cast<LONG>(handled.time);
}

LPARAM GetMessageExtraInfo() {
  return 0;  // fingers come as pointer messages only, never also as a mouse
}

BOOL InvalidateRect(HWND handle, const RECT*, BOOL) {
  WindowRef window = find_window(handle);
  if (!window) return false;
  // Only the first of several invalidations wakes the loop. The window's own thread needs no
  // waking: it looks for paints before it sleeps.
  if (!window->invalid.exchange(true) && !on_window_thread()) queue().wake();
  return true;
}

BOOL ValidateRect(HWND handle, const RECT*) {
  WindowRef window = find_window(handle);
  if (window) window->invalid = false;
  return window != nullptr;
}

BOOL RedrawWindow(HWND window, const RECT*, const void*, UINT flags) {
  return !(flags & RDW_INVALIDATE) || InvalidateRect(window, nullptr, false);
}

}  // namespace platform
