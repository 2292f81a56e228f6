/*
 * Keeps the program's windows in one table from handle to shared record, and leads them through
 * creation, messages and destruction. The table's lock is held only while the table is read or
 * changed, never while a window procedure runs, so a procedure may itself create, find or destroy
 * windows. A WindowRef keeps a record alive after its window has left the table; code that runs
 * later keeps the handle instead and looks it up again.
 */
#include "platform/desktop/window.h"

#include <unistd.h>

#include <map>
#include <mutex>

#include "platform/desktop/input_method_events.h"
#include "platform/desktop/native_window.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/window_record.h"

namespace platform {
namespace {

struct WindowClass {
  WNDPROC procedure = nullptr;
};
// std::less<> lets a name be looked up as a string_view without making a string.
std::map<std::string, WindowClass, std::less<>> classes;

/// Never destroyed: other threads may still ask while the program ends.
struct Table {
  std::mutex lock;
  std::map<HWND, WindowRef> windows;
  // Goes up by 4 and never back: the first window is 4, the next 8. So 0 stays free for "no
  // window", and an old handle can't come to mean a newer window.
  std::uintptr_t last_handle = 0;
};
Table& table() {
  static Table& one = *new Table;
  return one;
}

HWND add_window(const WindowRef& window) {
  Table& all = table();
  std::lock_guard held(all.lock);
  // The number is given and entered under one lock, so two threads can't get the same, and the
  // record knows its handle before others can find it.
  window->handle = reinterpret_cast<HWND>(all.last_handle += 4);
  all.windows[window->handle] = window;
  return window->handle;
}

// The caller has to hold a WindowRef of its own: erasing drops the table's, and the record is
// still read afterwards. It leaves the table first, so that nobody finds a window whose native
// part is going.
void remove_window(const WindowRecord& window) {
  {
    Table& all = table();
    std::lock_guard held(all.lock);
    all.windows.erase(window.handle);
  }
  // Outside the lock, which ends with the block above.
  queue().forget(window.handle);
  if (!window.native) return;
  forget_input_context(window.native);
  destroy_native_window(window.native);
}

}  // namespace

// ---- The table ----

WindowRef find_window(HWND handle) {
  // On failure the last error is set, so callers that return 0 or false for an unknown handle
  // needn't do it.
  Table& all = table();
  std::lock_guard held(all.lock);
  auto found = all.windows.find(handle);
  if (found != all.windows.end()) return found->second;
  SetLastError(ERROR_INVALID_WINDOW_HANDLE);
  return nullptr;
}

WindowRef find_native(unsigned long native) {
  for (const WindowRef& window : all_windows()) {
    // Message-only windows have 0 here, so asking for 0 must not match one of them.
    if (native && window->native == native) return window;
  }
  return nullptr;
}

std::vector<WindowRef> all_windows() {
  Table& all = table();
  std::lock_guard held(all.lock);
  // A copy, so that callers can go through it and call windows without the lock. It is in the
  // order of the handles, hence of creation.
  std::vector<WindowRef> windows;
  for (auto& [handle, window] : all.windows) windows.push_back(window);
  return windows;
}

// Runs the procedure at once on the calling thread, past the queue.
LRESULT call_window(const WindowRecord& window, UINT message, WPARAM wparam, LPARAM lparam) {
  return window.procedure(window.handle, message, wparam, lparam);
}

void tell_later(const WindowRecord& window, UINT message, WPARAM wparam, LPARAM lparam) {
  // Takes the handle along, not the record: if the window is gone when its turn comes, the message
  // is dropped. A pointer in `lparam` has to stay valid until then.
  queue().notify([=, handle = window.handle] {
    if (WindowRef window = find_window(handle)) call_window(*window, message, wparam, lparam);
  });
}

// ---- Life ----

WORD RegisterClassW(const WNDCLASSW* window_class) {
  // try_emplace leaves a class of that name as it is, and `added` turns into 1 or 0.
  auto [place, added] =
      classes.try_emplace(window_class->lpszClassName, WindowClass{window_class->lpfnWndProc});
  return added;
}

HWND CreateWindowExW(DWORD extended_style, const char* class_name, const char* title, DWORD style,
                     int x, int y, int width, int height, HWND parent, const void*, const void*,
                     void* parameter) {
  auto found = classes.find(std::string_view(class_name));
  if (found == classes.end()) {
    SetLastError(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  (void)on_window_thread();  // from now on this one

  auto window = std::make_shared<WindowRecord>();
  window->procedure = found->second.procedure;
  window->style = style;
  window->extended_style = extended_style;
  if (parent != HWND_MESSAGE) {
    auto or_default = [](int value, int otherwise) {
      return value == CW_USEDEFAULT ? otherwise : value;
    };
    // Each default is filled in by itself: with only x and y left open, a window of 400 by 300
    // gets {0, 0, 400, 300}.
    POINT origin{or_default(x, 0), or_default(y, 0)};
    window->rect = {origin.x, origin.y, origin.x + or_default(width, 640),
                    origin.y + or_default(height, 480)};
    window->normal = window->normal_before = window->rect;
    window->native = create_native_window(*window, title ? title : "");
    if (!window->native) {
      SetLastError(ERROR_NO_SYSTEM_RESOURCES);
      return nullptr;
    }
  }

  // Entered before the first message, so the procedure can already use its handle in WM_NCCREATE.
  HWND handle = add_window(window);
  // Holds what the caller passed: CW_USEDEFAULT is still in there, not the place chosen above. It
  // lives on this stack, so the procedure may not keep the pointer.
  CREATESTRUCTW create{.lpCreateParams = parameter,
                       .cy = height,
                       .cx = width,
                       .y = y,
                       .x = x,
                       .style = static_cast<LONG>(style),
                       .lpszName = title,
                       .lpszClass = class_name,
                       .dwExStyle = extended_style};
  auto create_param = reinterpret_cast<LPARAM>(&create);
  // A window that refuses here goes without WM_DESTROY or WM_NCDESTROY.
  if (!call_window(*window, WM_NCCREATE, 0, create_param)) {
    remove_window(*window);
    return nullptr;
  }
  // From here on it counts as created, so -1 takes the full way out with both messages.
  if (call_window(*window, WM_CREATE, 0, create_param) == -1) {
    DestroyWindow(handle);
    return nullptr;
  }
  return handle;
}

BOOL DestroyWindow(HWND handle) {
  // This reference keeps the record alive to the end. The handle stays valid during both messages,
  // since the window leaves the table only after them.
  WindowRef window = find_window(handle);
  if (!window) return false;
  window->visible = false;
  call_window(*window, WM_DESTROY, 0, 0);
  call_window(*window, WM_NCDESTROY, 0, 0);
  remove_window(*window);
  return true;
}

BOOL IsWindow(HWND window) {
  return find_window(window) != nullptr;
}

// ---- What is kept with a window ----

LONG_PTR GetWindowLongPtrW(HWND handle, int index) {
  WindowRef window = find_window(handle);
  // 0 can also be a stored value; only the last error tells the difference.
  if (!window) return 0;
  switch (index) {
    case GWL_STYLE: return window->style;
    case GWL_EXSTYLE: return window->extended_style;
    case GWLP_USERDATA: return window->user_data;
  }
  SetLastError(ERROR_INVALID_PARAMETER);
  return 0;
}

LONG_PTR SetWindowLongPtrW(HWND handle, int index, LONG_PTR value) {
  WindowRef window = find_window(handle);
  if (!window) return 0;
  switch (index) {
    case GWL_STYLE: return std::exchange(window->style, static_cast<DWORD>(value));
    case GWL_EXSTYLE: return std::exchange(window->extended_style, static_cast<DWORD>(value));
    case GWLP_USERDATA: return window->user_data.exchange(value);
  }
  SetLastError(ERROR_INVALID_PARAMETER);
  return 0;
}

BOOL SetWindowTextW(HWND handle, const char* text) {
  WindowRef window = find_window(handle);
  if (!window) return false;
  // A message-only window has nowhere to show a title. The text is dropped, and the call succeeds
  // all the same.
  if (window->native) set_native_title(window->native, text);
  return true;
}

unsigned long native_window(HWND handle) {
  WindowRef window = find_window(handle);
  return window ? window->native : 0;
}

void set_application_id(HWND handle, const std::string& id) {
  if (unsigned long native = native_window(handle)) set_native_class(native, id);
}

}  // namespace platform
