#include "vantor/desktop/windows_platform.h"

#include <cstring>

#include "base/log.h"
#include "platform/desktop/desktop.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/shell.h"
#include "platform/desktop/window.h"
#include "platform/os/child.h"
#include "platform/os/environment.h"
#include "platform/os/program.h"
#include "platform/os/random.h"
#include "vantor/desktop/clipboard.h"
#include "vantor/desktop/displays.h"
#include "vantor/desktop/keyboard_input.h"
#include "vantor/desktop/log_names.h"
#include "vantor/desktop/private_messages.h"
#include "vantor/desktop/system_call.h"
#include "vantor/desktop/window_procedure.h"
#include "vantor/desktop/windows_window.h"
#include "vantor/platform/frame_pacing.h"

namespace vantor {

using namespace platform;

namespace {

constexpr const char* message_class_name = "Kelm::PlatformWindow";

std::unexpected<base::Error> with_context(std::string_view context, base::Error error) {
  error.text = fmt::format("{}: {}", context, error.text);
  return std::unexpected(std::move(error));
}

base::Result<uint64_t> random_number() {
  std::string bytes = TRY(random_bytes(sizeof(uint64_t)));
  uint64_t number;
  std::memcpy(&number, bytes.data(), sizeof number);
  return number;
}

}  // namespace

// ---- The beginning and the end ----

base::Result<std::shared_ptr<WindowsPlatform>> WindowsPlatform::create() {
  // Starting the graphics driver takes longest: it goes on beside the rest.
  base::Result<GpuDevices> devices;
  base::Thread starting_driver =
      TRY(base::Thread::start("gpu-start", [&] { devices = create_gpu_devices(); }));
  if (OleInitialize(nullptr) != S_OK) {
    return base::fail(base::ErrorKind::NotConnected,
                      "unable to initialize Windows OLE: there is no display to open windows on");
  }
  uint64_t validation = TRY(random_number());
  WNDCLASSW window_class{.lpfnWndProc = message_procedure, .lpszClassName = message_class_name};
  RegisterClassW(&window_class);
  HWND window = CreateWindowExW(0, message_class_name, nullptr, 0, 0, 0, 0, 0, HWND_MESSAGE,
                                nullptr, nullptr, nullptr);
  if (!window) return std::unexpected(last_system_error());

  std::shared_ptr<WindowsPlatform> platform(
      new WindowsPlatform(std::make_shared<PlatformParts>(window, validation)));
  platform->text_system_ = std::make_shared<DirectWriteTextSystem>(nullptr, desktop_font_family());

  starting_driver.join();
  if (!devices) return with_context("Creating DirectX devices", std::move(devices).error());
  platform->parts_->devices = *devices;
  // Makes their context this thread's own. It would need another one for what it creates first.
  (*devices)->context().flush();
  // The driver takes longest for its first shader, whatever that says. It meets this one while the
  // window opens.
  platform->first_shader_ = TRY(base::Thread::start("first-shader", [device = *devices] {
    constexpr std::string_view empty = "#version 450\nvoid main() {}\n";
    (void)device->create_program(empty, empty);
  }));
  platform->text_system_->recover(*devices);
  return platform;
}

WindowsPlatform::WindowsPlatform(std::shared_ptr<PlatformParts> parts)
    : Platform(parts->dispatcher), parts_(std::move(parts)) {
  std::optional<std::string> off = environment_variable("VANTOR_DISABLE_DIRECT_COMPOSITION");
  disable_composition_ = off == "1" || off == "true";
  parts_->cursor = LoadImageW(nullptr, IDC_ARROW, IMAGE_CURSOR, 0, 0, LR_DEFAULTSIZE | LR_SHARED);
  SetWindowLongPtrW(parts_->message_window, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(this));
}

WindowsPlatform::~WindowsPlatform() {
  foreground_executor().cancel_all();
  parts_->foreground.cancel_all();
  SetWindowLongPtrW(parts_->message_window, GWLP_USERDATA, 0);
  for (HWND window : parts_->windows.all()) DestroyWindow(window);
  log_failure(DestroyWindow(parts_->message_window), "Destroying platform window");
  parts_->message_handled = nullptr;
  screen_.reset();
  OleUninitialize();
}

base::Result<std::shared_ptr<Platform>> create_windows_platform() {
  auto platform = WindowsPlatform::create();
  if (platform) return *platform;
  show_error("Failed to launch", platform.error().text);
  return std::unexpected(std::move(platform).error());
}

void WindowsPlatform::run(std::move_only_function<void()> on_launch) {
  on_launch();
  on_launch = nullptr;
  screen_ = std::make_unique<ScreenFollower>(
      parts_, [text = text_system_](const GpuDevices& devices) { text->recover(devices); });
  parts_->message_handled = [this](UINT message) { screen_->message_handled(message); };
  MSG message;
  while (GetMessageW(&message, nullptr, 0, 0)) DispatchMessageW(&message);
  if (auto on_quit = callbacks.on_quit) on_quit();
}

void WindowsPlatform::quit() {
  foreground_executor().spawn([] { PostQuitMessage(0); }).detach();
}

void WindowsPlatform::restart(std::optional<std::string> program) {
  base::Result<std::string> path = program ? base::Result<std::string>(*program) : program_path();
  log_error_with_module(path);
  if (!path) return;
  if (base::Result<> started = start_after_exit(*path); !started) {
    base::log(base::LogLevel::Error, platform_log, "failed to spawn restart script: {}",
              started.error().text);
    return;
  }
  quit();
}

base::Result<std::string> WindowsPlatform::app_path() {
  return program_path();
}

// ---- The message window ----

LRESULT WindowsPlatform::message_procedure(HWND window, UINT message, WPARAM wparam,
                                           LPARAM lparam) {
  auto* self = reinterpret_cast<WindowsPlatform*>(GetWindowLongPtrW(window, GWLP_USERDATA));
  bool is_private = message > WM_USER && message <= devices_replaced_message;
  if (!self || !is_private) return DefWindowProcW(window, message, wparam, lparam);
  if (wparam != self->parts_->validation) {
    base::log(base::LogLevel::Error, platform_log,
              "Wrong validation number while processing message: {}", message);
    return DefWindowProcW(window, message, wparam, lparam);
  }
  return self->handle_message(message, lparam).value_or(0);
}

std::optional<LRESULT> WindowsPlatform::handle_message(UINT message, LPARAM lparam) {
  switch (message) {
    case run_work_message:
      parts_->dispatcher->run_waiting_work();
      frame_pacing.activity = true;
      if (parts_->message_handled) parts_->message_handled(message);
      return 0;
    case window_closed_message:
      if (parts_->windows.remove(reinterpret_cast<HWND>(lparam))) PostQuitMessage(0);
      return 0;
    case dock_action_message: return dock_action(static_cast<size_t>(lparam));
    case keyboard_layout_message:
      if (auto changed = callbacks.on_keyboard_layout_change) changed();
      return 0;
    case devices_replaced_message:
      parts_->devices = *reinterpret_cast<const GpuDevices*>(lparam);
      return 0;
  }
  return std::nullopt;
}

std::optional<LRESULT> WindowsPlatform::dock_action(size_t index) {
  auto act = callbacks.on_app_menu_action;
  if (!act) return std::nullopt;
  if (index >= dock_menu_.size()) {
    base::log(base::LogLevel::Error, platform_log, "Dock menu for index {} not found", index);
    return 1;
  }
  UiAction action = dock_menu_[index].action;
  act(action);
  return 0;
}

// ---- Windows and displays ----

base::Result<std::unique_ptr<PlatformWindow>> WindowsPlatform::open_window(
    WindowId window, const WindowOptions& options, const WindowBounds& bounds) {
  return WindowsWindow::open(parts_, window, options, bounds, disable_composition_);
}

std::optional<WindowId> WindowsPlatform::active_window() {
  std::shared_ptr<WindowInner> window =
      parts_->windows.contains(GetActiveWindow()) ? window_behind(GetActiveWindow()) : nullptr;
  return window ? std::optional(window->id) : std::nullopt;
}

std::vector<PlatformDisplay> WindowsPlatform::displays() {
  return vantor::displays();
}

std::optional<PlatformDisplay> WindowsPlatform::primary_display() {
  return vantor::primary_display();
}

WindowAppearance WindowsPlatform::window_appearance() {
  base::Result<WindowAppearance> look = system_appearance();
  log_error_with_module(look);
  return look.value_or(WindowAppearance::Light);
}

HighContrast WindowsPlatform::high_contrast() {
  return high_contrast_colors();
}

bool WindowsPlatform::should_auto_hide_scrollbars() {
  base::Result<bool> hide = ui_settings().auto_hide_scroll_bars();
  log_error_with_module(hide);
  return hide.value_or(false);
}

// ---- The pointer's shape ----

namespace {

HCURSOR cursor_of(CursorStyle style) {
  auto system = [](int id) {
    HCURSOR cursor = LoadImageW(nullptr, id, IMAGE_CURSOR, 0, 0, LR_DEFAULTSIZE | LR_SHARED);
    log_failure(cursor != nullptr, "cursor");
    return cursor;
  };
  switch (style) {
    case CursorStyle::IBeam:
    case CursorStyle::IBeamCursorForVerticalLayout: return system(IDC_IBEAM);
    case CursorStyle::Crosshair: return system(IDC_CROSS);
    case CursorStyle::PointingHand:
    case CursorStyle::DragLink: return system(IDC_HAND);
    case CursorStyle::ResizeLeft:
    case CursorStyle::ResizeRight:
    case CursorStyle::ResizeLeftRight:
    case CursorStyle::ResizeColumn: return system(IDC_SIZEWE);
    case CursorStyle::ResizeUp:
    case CursorStyle::ResizeDown:
    case CursorStyle::ResizeUpDown:
    case CursorStyle::ResizeRow: return system(IDC_SIZENS);
    case CursorStyle::OperationNotAllowed: return system(IDC_NO);
    case CursorStyle::None: return nullptr;
    default: return system(IDC_ARROW);
  }
}

}  // namespace

void WindowsPlatform::set_cursor_style(CursorStyle style) {
  if (std::exchange(cursor_style_, style) == style) return;
  HCURSOR cursor = cursor_of(style);
  if (std::exchange(parts_->cursor, cursor) == cursor) return;
  for (HWND window : parts_->windows.all())
    log_failure(PostMessageW(window, set_cursor_message, 0, reinterpret_cast<LPARAM>(cursor)));
}

// ---- Keyboard, clipboard, menus ----

KeyboardLayout WindowsPlatform::keyboard_layout() {
  base::Result<KeyboardLayout> layout = active_keyboard_layout();
  log_error_with_module(layout);
  return layout.value_or(KeyboardLayout{});
}

std::shared_ptr<const KeyboardMapper> WindowsPlatform::keyboard_mapper() {
  return make_keyboard_mapper();
}

void WindowsPlatform::write_to_clipboard(ClipboardItem item) {
  vantor::write_to_clipboard(item);
}

std::optional<ClipboardItem> WindowsPlatform::read_from_clipboard() {
  return vantor::read_from_clipboard();
}

base::Result<std::optional<std::string>> WindowsPlatform::read_text_from_clipboard() {
  return vantor::read_text_from_clipboard();
}

uint32_t WindowsPlatform::clipboard_sequence() {
  return vantor::clipboard_sequence();
}

bool WindowsPlatform::has_picture_on_clipboard() {
  return vantor::has_picture_on_clipboard();
}

base::Result<std::optional<CopiedPicture>> WindowsPlatform::read_picture_from_clipboard(
    PictureLimits limits) {
  return vantor::read_picture_from_clipboard(limits);
}

void WindowsPlatform::set_dock_menu(std::vector<MenuItem> items) {
  dock_menu_.clear();
  for (const MenuItem& item : items) {
    base::Result<DockMenuItem> entry = dock_menu_item(item);
    log_error_with_module(entry);
    if (entry) dock_menu_.push_back(*std::move(entry));
  }
  refresh_jump_list();
}

void WindowsPlatform::perform_dock_menu_action(size_t index) {
  log_failure(PostMessageW(parts_->message_window, dock_action_message, parts_->validation,
                           static_cast<LPARAM>(index)));
}

std::vector<RecentEntry> WindowsPlatform::update_jump_list(std::vector<RecentEntry> entries) {
  recent_ = std::move(entries);
  return refresh_jump_list();
}

std::vector<RecentEntry> WindowsPlatform::refresh_jump_list() {
  base::Result<std::vector<RecentEntry>> removed = vantor::update_jump_list(dock_menu_, recent_);
  log_error_with_module(removed);
  return removed.value_or(std::vector<RecentEntry>());
}

}  // namespace vantor
