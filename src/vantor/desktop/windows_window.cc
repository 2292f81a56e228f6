#include "vantor/desktop/windows_window.h"

#include "platform/desktop/composition.h"
#include "platform/desktop/keyboard.h"
#include "platform/desktop/window.h"
#include "vantor/desktop/displays.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_procedure.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {

using namespace platform;

namespace {

DWORD style_of(const WindowOptions& options) {
  if (options.kind == WindowKind::PopUp) return 0;
  DWORD style = WS_SYSMENU;
  if (options.titlebar) style |= WS_CAPTION;
  if (options.is_resizable) style |= WS_THICKFRAME | WS_MAXIMIZEBOX;
  if (options.is_minimizable) style |= WS_MINIMIZEBOX;
  return style;
}

/// The display with the wanted number; the primary one where it was unplugged.
std::optional<PlatformDisplay> target_display(const WindowOptions& options) {
  std::vector<PlatformDisplay> all = displays();
  if (options.display_id && *options.display_id < all.size()) return all[*options.display_id];
  return primary_display();
}

}  // namespace

// ---- Opening and closing ----

base::Result<std::unique_ptr<PlatformWindow>> WindowsWindow::open(
    std::shared_ptr<PlatformParts> platform, WindowId id, const WindowOptions& options,
    const WindowBounds& bounds, bool disable_composition) {
  static const WORD window_class = [] {
    WNDCLASSW description{
        .style = 3, .lpfnWndProc = window_procedure, .lpszClassName = window_class_name};
    return RegisterClassW(&description);
  }();
  if (!window_class) return std::unexpected(last_system_error("window class"));

  bool is_popup = options.kind == WindowKind::PopUp;
  DWORD extended_style = is_popup ? WS_EX_TOOLWINDOW : WS_EX_APPWINDOW;
  if (!disable_composition) extended_style |= WS_EX_NOREDIRECTIONBITMAP;
  std::string title;
  if (options.titlebar && options.titlebar->title) title = options.titlebar->title->into_string();

  WindowCreation creation{platform, id, options, nullptr};
  HWND hwnd = CreateWindowExW(extended_style, window_class_name, title.c_str(), style_of(options),
                              CW_USEDEFAULT, CW_USEDEFAULT, CW_USEDEFAULT, CW_USEDEFAULT, nullptr,
                              nullptr, nullptr, &creation);
  if (!creation.window) return std::unexpected(std::move(creation.window).error());
  if (!hwnd) return std::unexpected(last_system_error("window"));
  if (!options.app_id.empty()) set_application_id(hwnd, options.app_id);

  // From here on the object destroys the window when something fails.
  std::unique_ptr<WindowsWindow> window(new WindowsWindow(*creation.window));
  if (RegisterDragDrop(hwnd, window->drops_.get()) != S_OK)
    return std::unexpected(last_system_error("unable to register drag-drop event"));
  TRY(window->place(options, bounds));
  platform->windows.add(hwnd);
  return window;
}

WindowsWindow::WindowsWindow(std::shared_ptr<WindowInner> inner) : inner_(std::move(inner)) {
  drops_ = std::make_unique<DropHandler>(
      [hwnd = inner_->hwnd, self = inner_.get()](POINT place) {
        log_failure(ScreenToClient(hwnd, &place));
        return self->logical(place);
      },
      [self = inner_.get()](const FileDragging& event) {
        std::shared_ptr<WindowCallbacks> now = self->callbacks;
        if (now->on_input) now->on_input(event);
        // It comes as no message, but may have asked for frames like one.
        frame_pacing.activity = true;
        if (self->platform->message_handled) self->platform->message_handled(WM_MOUSEMOVE);
      });
}

WindowsWindow::~WindowsWindow() {
  inner_->callbacks = std::make_shared<WindowCallbacks>();
  inner_->set_input_handler(nullptr);
  RevokeDragDrop(inner_->hwnd);
  if (!IsWindow(inner_->hwnd)) return;
  // Not from here: the window's last messages would find the framework at work.
  inner_->platform->foreground.spawn([inner = inner_] { DestroyWindow(inner->hwnd); }).detach();
}

base::Result<> WindowsWindow::place(const WindowOptions& options, const WindowBounds& wanted) {
  WindowInner& window = *inner_;
  window.display = target_display(options);
  base::Result<WindowAppearance> look = system_appearance();
  log_error_with_module(look);
  window.system_look = look.value_or(WindowAppearance::Light);
  window.preferred_look = options.appearance;
  set_dark_mode(window.hwnd, window.appearance());

  auto first = wanted.kind == WindowBounds::Kind::Maximized    ? WindowInner::FirstShow::Maximized
               : wanted.kind == WindowBounds::Kind::Fullscreen ? WindowInner::FirstShow::Fullscreen
                                                               : WindowInner::FirstShow::Normally;
  Bounds bounds = wanted.bounds;
  log_failure(GetWindowPlacement(window.hwnd, &window.first_placement));
  if (!options.show) {
    RECT rect = window.device_rect(bounds);
    log_failure(SetWindowPos(window.hwnd, nullptr, rect.left, rect.top, width_of(rect),
                             height_of(rect), SWP_HIDEWINDOW | SWP_NOACTIVATE | SWP_NOZORDER));
    window.first_placement.rcNormalPosition = rect;
    window.first_show = first;
    return {};
  }
  // A place on another monitor, or on none, is that of a monitor which is gone.
  RECT rect = window.device_rect(bounds);
  POINT middle{rect.left + width_of(rect) / 2, rect.top + height_of(rect) / 2};
  auto monitor = reinterpret_cast<uintptr_t>(MonitorFromPoint(middle, MONITOR_DEFAULTTONULL));
  if (window.display && monitor != window.display->handle)
    rect = window.device_rect(window.display->default_bounds());
  window.first_placement.rcNormalPosition = rect;
  if (first == WindowInner::FirstShow::Maximized) window.first_placement.showCmd = SW_SHOWMAXIMIZED;
  if (!SetWindowPlacement(window.hwnd, &window.first_placement))
    return std::unexpected(last_system_error());
  if (first == WindowInner::FirstShow::Fullscreen) window.toggle_fullscreen();
  return {};
}

void WindowsWindow::soon(std::function<void(WindowInner&)> request) {
  inner_->platform->foreground
      .spawn([weak = std::weak_ptr(inner_), request = std::move(request)] {
        if (auto window = weak.lock(); window && IsWindow(window->hwnd)) request(*window);
      })
      .detach();
}

// ---- What the framework installs ----

void WindowsWindow::set_callbacks(std::shared_ptr<WindowCallbacks> callbacks) {
  inner_->callbacks = callbacks ? std::move(callbacks) : std::make_shared<WindowCallbacks>();
}

void WindowsWindow::set_input_handler(std::unique_ptr<TextInputHandler> handler) {
  inner_->set_input_handler(std::move(handler));
}

std::unique_ptr<TextInputHandler> WindowsWindow::take_input_handler() {
  return inner_->take_input_handler();
}

// ---- Questions ----

WindowBounds WindowsWindow::window_bounds() const {
  if (!inner_->fullscreen) return inner_->placed_bounds();
  return {WindowBounds::Kind::Fullscreen, inner_->fullscreen->bounds.bounds};
}

Point WindowsWindow::mouse_position() const {
  POINT place{};
  log_failure(GetCursorPos(&place), "unable to get cursor position");
  log_failure(ScreenToClient(inner_->hwnd, &place));
  return inner_->logical(place);
}

Modifiers WindowsWindow::modifiers() const {
  return current_modifiers();
}

bool WindowsWindow::capslock() const {
  return GetKeyState(VK_CAPITAL) & 1;
}

bool WindowsWindow::is_active() const {
  return GetActiveWindow() == inner_->hwnd;
}

bool WindowsWindow::is_visible() const {
  return IsWindowVisible(inner_->hwnd) && !IsIconic(inner_->hwnd);
}

bool WindowsWindow::is_maximized() const {
  return !inner_->fullscreen && IsZoomed(inner_->hwnd);
}

std::optional<GpuDriverInfo> WindowsWindow::gpu_driver_info() const {
  return inner_->renderer ? inner_->renderer->gpu_driver_info() : std::nullopt;
}

NativeWindowHandle WindowsWindow::native_handle() const {
  return {.window = reinterpret_cast<uintptr_t>(inner_->hwnd)};
}

// ---- Requests ----

void WindowsWindow::resize(Size content_size) {
  soon([content_size](WindowInner& window) {
    RECT rect = window.device_rect({{}, content_size});
    log_failure(
        SetWindowPos(window.hwnd, nullptr, 0, 0, width_of(rect), height_of(rect), SWP_NOMOVE),
        "unable to set window content size");
  });
}

void WindowsWindow::activate() {
  soon([](WindowInner& window) {
    window.show();
    log_failure(SetForegroundWindow(window.hwnd));
  });
}

void WindowsWindow::show() {
  soon([](WindowInner& window) { window.show(); });
}

void WindowsWindow::minimize() {
  soon([](WindowInner& window) { log_failure(ShowWindowAsync(window.hwnd, SW_MINIMIZE)); });
}

void WindowsWindow::zoom() {
  if (IsWindowVisible(inner_->hwnd)) {
    soon([](WindowInner& window) { log_failure(ShowWindowAsync(window.hwnd, SW_SHOWMAXIMIZED)); });
  } else if (inner_->first_show != WindowInner::FirstShow::Nothing) {
    inner_->first_show = WindowInner::FirstShow::Maximized;
  }
}

void WindowsWindow::toggle_fullscreen() {
  if (IsWindowVisible(inner_->hwnd)) {
    soon([](WindowInner& window) { window.toggle_fullscreen(); });
  } else if (inner_->first_show != WindowInner::FirstShow::Nothing) {
    inner_->first_show = WindowInner::FirstShow::Fullscreen;
  }
}

void WindowsWindow::set_title(std::string_view title) {
  log_failure(SetWindowTextW(inner_->hwnd, std::string(title).c_str()));
}

void WindowsWindow::set_background_appearance(WindowBackground background) {
  inner_->set_background(background);
}

bool WindowsWindow::set_appearance(std::optional<WindowAppearance> preference) {
  return inner_->set_appearance(preference);
}

std::optional<base::Receiver<size_t>> WindowsWindow::prompt(PromptLevel, std::string,
                                                            std::optional<std::string>,
                                                            std::vector<PromptAnswer>) {
  return std::nullopt;
}

// ---- Drawing ----

base::Result<> WindowsWindow::draw(const Scene& scene) {
  if (!inner_->renderer) return {};
  base::Result<> drawn = inner_->renderer->draw(scene);
  // The thread that follows the screen replaces a lost device, but may be asleep.
  if (!drawn && !inner_->platform->devices->removed_reason()) frame_pacing.activity = true;
  return drawn;
}

void WindowsWindow::request_frame_capture() {
  if (inner_->renderer) inner_->renderer->request_frame_capture();
}

base::Result<CapturedFrame> WindowsWindow::take_captured_frame() {
  if (!inner_->renderer) return base::fail(base::ErrorKind::Other, "no DirectX device");
  return inner_->renderer->take_captured_frame();
}

// ---- The title bar ----

Size WindowsWindow::drag_threshold() const {
  return inner_->caption ? drag_threshold_for_window(inner_->hwnd)
                         : PlatformWindow::drag_threshold();
}

bool WindowsWindow::frame_border_visible() const {
  return caption_frame_border_visible(inner_->hwnd);
}

void WindowsWindow::set_caption_frame_style(bool draws_caption) {
  auto set = [&](DWORD attribute, DWORD value) {
    return DwmSetWindowAttribute(inner_->hwnd, attribute, &value, sizeof value);
  };
  HRESULT border = set(DWMWA_BORDER_COLOR, draws_caption ? DWMWA_COLOR_NONE : DWMWA_COLOR_DEFAULT);
  if (draws_caption && border != S_OK) return;
  set(DWMWA_WINDOW_CORNER_PREFERENCE, draws_caption ? DWMWCP_ROUND : DWMWCP_DEFAULT);
}

}  // namespace vantor
