// The operating system, as the framework sees it. Everything that reaches
// outside goes through here, so that tests run on a fake one (fake/).
// Main thread only, but for the executors and the text system.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/channel.h"
#include "base/result.h"
#include "vantor/platform/display.h"
#include "vantor/platform/executor.h"
#include "vantor/platform/keyboard.h"
#include "vantor/platform/menu.h"
#include "vantor/platform/text_system.h"
#include "vantor/platform/window.h"
#include "vantor/values/clipboard_item.h"
#include "vantor/values/cursor_style.h"

namespace vantor {

struct PathPromptOptions {
  bool files = true;
  bool directories = false;
  bool multiple = false;
  /// The text of the button that accepts.
  std::optional<SharedText> prompt;
};

/// Paths that a dialog returns: none when it was cancelled.
using ChosenPaths = base::Result<std::optional<std::vector<std::string>>>;
using ChosenPath = base::Result<std::optional<std::string>>;

struct Credentials {
  std::string user;
  std::vector<uint8_t> secret;
};

/// What the system tells the application. The platform calls a copy, so that a
/// callback may replace itself while it runs.
struct PlatformCallbacks {
  /// After the message loop has ended.
  std::function<void()> on_quit;
  std::function<void()> on_keyboard_layout_change;
  std::function<void(const UiAction&)> on_app_menu_action;
  /// Before a menu opens: pending keystrokes are dropped.
  std::function<void()> on_will_open_app_menu;
  /// Whether the command can be carried out now.
  std::function<bool(const UiAction&)> on_validate_app_menu_action;
  std::function<void(std::vector<std::string> urls)> on_open_urls;
  std::function<void()> on_reopen;
};

class Platform {
 public:
  explicit Platform(std::shared_ptr<PlatformDispatcher> dispatcher)
      : background_executor_(dispatcher), foreground_executor_(std::move(dispatcher)) {}
  virtual ~Platform() { foreground_executor_.cancel_all(); }
  Platform(const Platform&) = delete;
  Platform& operator=(const Platform&) = delete;

  const BackgroundExecutor& background_executor() const { return background_executor_; }
  const ForegroundExecutor& foreground_executor() const { return foreground_executor_; }
  virtual std::shared_ptr<PlatformTextSystem> text_system() = 0;

  // The program.
  /// Calls `on_launch` once, then handles messages until `quit`; then calls `on_quit`.
  virtual void run(std::move_only_function<void()> on_launch) = 0;
  /// Ends the loop after the work that is queued already.
  virtual void quit() = 0;
  /// Starts the program again once this one has ended.
  virtual void restart(std::optional<std::string> program) = 0;
  virtual base::Result<std::string> app_path() = 0;
  PlatformCallbacks callbacks;

  // Windows and displays.
  /// Fails with the system's reason. `bounds` is the place the framework chose.
  virtual base::Result<std::unique_ptr<PlatformWindow>> open_window(WindowId window,
                                                                    const WindowOptions& options,
                                                                    const WindowBounds& bounds) = 0;
  virtual std::optional<WindowId> active_window() = 0;
  virtual std::vector<PlatformDisplay> displays() = 0;
  virtual std::optional<PlatformDisplay> primary_display() = 0;
  virtual WindowAppearance window_appearance() = 0;
  virtual HighContrast high_contrast() = 0;
  virtual bool should_auto_hide_scrollbars() = 0;
  virtual void set_cursor_style(CursorStyle style) = 0;

  // Links, files and dialogs. Empty texts and paths do nothing.
  virtual void open_url(std::string_view url) = 0;
  virtual void reveal_path(std::string_view path) = 0;
  virtual void open_with_system(std::string_view path) = 0;
  virtual base::Receiver<ChosenPaths> prompt_for_paths(PathPromptOptions options) = 0;
  virtual base::Receiver<ChosenPath> prompt_for_new_path(
      std::string folder, std::optional<std::string> suggested_name) = 0;

  // Clipboard and secrets.
  virtual void write_to_clipboard(ClipboardItem item) = 0;
  /// The clipboard's content, in the form that the program which copied it offers first.
  virtual std::optional<ClipboardItem> read_from_clipboard() = 0;
  /// The text, also where a picture or files are offered before it. None where there is none, an
  /// error where it can't be read.
  virtual base::Result<std::optional<std::string>> read_text_from_clipboard() = 0;
  /// Also true where that can't be told yet.
  virtual bool has_picture_on_clipboard() = 0;
  // Any thread.
  /// Another number for every new content, never 0.
  virtual uint32_t clipboard_sequence() = 0;
  /// The picture; none where there is none, an error where it can't be read. Waits for the program
  /// that has it, and gives up as soon as more has come than allowed.
  virtual base::Result<std::optional<CopiedPicture>> read_picture_from_clipboard(
      PictureLimits limits) = 0;
  virtual TaskHandle<base::Result<>> write_credentials(std::string url,
                                                       Credentials credentials) = 0;
  /// An error too where there are none for the address.
  virtual TaskHandle<base::Result<Credentials>> read_credentials(std::string url) = 0;
  virtual TaskHandle<base::Result<>> delete_credentials(std::string url) = 0;

  // Keyboard and menus.
  virtual KeyboardLayout keyboard_layout() = 0;
  virtual std::shared_ptr<const KeyboardMapper> keyboard_mapper() = 0;
  virtual void set_menus(std::vector<Menu> menus) = 0;
  virtual std::vector<Menu> menus() = 0;
  virtual void set_dock_menu(std::vector<MenuItem> items) = 0;
  virtual void perform_dock_menu_action(size_t index) = 0;
  /// Recent entries, each a list of paths. Returns those that the user removed.
  virtual std::vector<std::vector<std::string>> update_jump_list(
      std::vector<std::vector<std::string>> entries) = 0;

  // What only some systems have.
  virtual void set_flag(bool) {}
  virtual std::optional<std::vector<WindowId>> window_stack() { return std::nullopt; }
  virtual bool can_select_mixed_files_and_dirs() { return false; }
  virtual bool is_screen_capture_supported() { return false; }
  virtual base::Result<std::vector<std::string>> screen_capture_sources();
  virtual base::Result<> register_url_scheme(std::string_view scheme);

 private:
  BackgroundExecutor background_executor_;
  ForegroundExecutor foreground_executor_;
};

}  // namespace vantor
