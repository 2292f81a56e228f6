// The operating system for a program with windows: `main` makes one and gives it
// to the `Application`.
//
//   auto platform = create_windows_platform();
//   if (!platform) return 1;      // the user has read why
//   Application(*platform).run(...);
#pragma once
#include <functional>
#include <memory>

#include "vantor/desktop/jump_list.h"
#include "vantor/desktop/platform_parts.h"
#include "vantor/desktop/screen_follower.h"
#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/platform/platform.h"

namespace vantor {

class WindowsPlatform final : public Platform {
 public:
  /// One in the process, on its main thread.
  static base::Result<std::shared_ptr<WindowsPlatform>> create();
  ~WindowsPlatform() override;

  std::shared_ptr<PlatformTextSystem> text_system() override { return text_system_; }

  void run(std::move_only_function<void()> on_launch) override;
  void quit() override;
  void restart(std::optional<std::string> program) override;
  base::Result<std::string> app_path() override;

  base::Result<std::unique_ptr<PlatformWindow>> open_window(WindowId window,
                                                            const WindowOptions& options,
                                                            const WindowBounds& bounds) override;
  std::optional<WindowId> active_window() override;
  std::vector<PlatformDisplay> displays() override;
  std::optional<PlatformDisplay> primary_display() override;
  WindowAppearance window_appearance() override;
  HighContrast high_contrast() override;
  bool should_auto_hide_scrollbars() override;
  void set_cursor_style(CursorStyle style) override;

  void open_url(std::string_view url) override;
  void reveal_path(std::string_view path) override;
  void open_with_system(std::string_view path) override;
  base::Receiver<ChosenPaths> prompt_for_paths(PathPromptOptions options) override;
  base::Receiver<ChosenPath> prompt_for_new_path(std::string folder,
                                                 std::optional<std::string> name) override;

  void write_to_clipboard(ClipboardItem item) override;
  std::optional<ClipboardItem> read_from_clipboard() override;
  base::Result<std::optional<std::string>> read_text_from_clipboard() override;
  uint32_t clipboard_sequence() override;
  bool has_picture_on_clipboard() override;
  base::Result<std::optional<CopiedPicture>> read_picture_from_clipboard(
      PictureLimits limits) override;
  TaskHandle<base::Result<>> write_credentials(std::string url, Credentials secret) override;
  TaskHandle<base::Result<Credentials>> read_credentials(std::string url) override;
  TaskHandle<base::Result<>> delete_credentials(std::string url) override;

  KeyboardLayout keyboard_layout() override;
  std::shared_ptr<const KeyboardMapper> keyboard_mapper() override;
  void set_menus(std::vector<Menu> menus) override { menus_ = std::move(menus); }
  std::vector<Menu> menus() override { return menus_; }
  void set_dock_menu(std::vector<MenuItem> items) override;
  void perform_dock_menu_action(size_t index) override;
  std::vector<RecentEntry> update_jump_list(std::vector<RecentEntry> entries) override;

 private:
  explicit WindowsPlatform(std::shared_ptr<PlatformParts> parts);

  static platform::LRESULT message_procedure(platform::HWND window, platform::UINT message,
                                             platform::WPARAM wparam, platform::LPARAM lparam);
  std::optional<platform::LRESULT> handle_message(platform::UINT message, platform::LPARAM lparam);
  std::optional<platform::LRESULT> dock_action(size_t index);
  /// The window that a dialog belongs to, or null.
  platform::HWND dialog_owner() const;
  /// Does the work in the background. A failure is logged with what was tried.
  void do_in_background(std::string what, std::function<base::Result<>()> work);
  std::vector<RecentEntry> refresh_jump_list();

  std::shared_ptr<PlatformParts> parts_;
  bool disable_composition_ = false;
  std::shared_ptr<DirectWriteTextSystem> text_system_;
  base::Thread first_shader_;
  std::unique_ptr<ScreenFollower> screen_;  // while it runs

  std::vector<Menu> menus_;
  std::vector<DockMenuItem> dock_menu_;
  std::vector<RecentEntry> recent_;
  std::optional<CursorStyle> cursor_style_;
};

/// Tells the user why when it fails.
base::Result<std::shared_ptr<Platform>> create_windows_platform();

}  // namespace vantor
