// A whole platform for tests. The queue and the clock stand still until the test
// moves them; what the framework asked for can be read back.
//
//   auto platform = std::make_shared<FakePlatform>();
//   ...
//   platform->fake_dispatcher->advance(1s);
//   EXPECT_EQ(platform->opened_urls, ...);
#pragma once
#include <map>

#include "vantor/platform/fake/fake_dispatcher.h"
#include "vantor/platform/fake/fake_text_system.h"
#include "vantor/platform/fake/fake_window.h"
#include "vantor/platform/platform.h"

namespace vantor {

// The fields are both the test's settings and its record: the overrides read them or write to them
// and do little else.
class FakePlatform final : public Platform {
 public:
  FakePlatform() : FakePlatform(std::make_shared<FakeDispatcher>()) {}

  const std::shared_ptr<FakeDispatcher> fake_dispatcher;
  const std::shared_ptr<FakeTextSystem> fake_text_system = std::make_shared<FakeTextSystem>();

  /// Every window opened so far, closed ones included.
  std::vector<std::shared_ptr<FakeWindowState>> windows;
  /// The next window can't be opened, for this reason.
  std::optional<std::string> open_window_error;
  // Set by `open_window` for a window that is shown with focus. `FakeWindowState::set_active`
  // changes the window's own flag and leaves this one alone.
  std::optional<WindowId> active;
  // `primary_display` takes the first entry, and an emptied list stands for a machine without a
  // display. Physical and logical bounds are equal here.
  std::vector<PlatformDisplay> display_list{{.display_id = 0,
                                             .bounds = {{0, 0}, {1920, 1080}},
                                             .physical_bounds = {{0, 0}, {1920, 1080}}}};
  HighContrast contrast;
  CursorStyle cursor = CursorStyle::Arrow;
  // Kept apart from `copied_picture`: writing an item here doesn't change the picture.
  std::optional<ClipboardItem> clipboard;
  /// The picture on the clipboard, as another program offers it.
  std::optional<CopiedPicture> copied_picture;
  // Writing to the clipboard doesn't raise this; a test that needs a new number sets it.
  uint32_t clipboard_number = 1;
  /// The program that has the clipboard hangs.
  bool is_clipboard_silent = false;
  // By url; writing again replaces the entry, and reading or deleting a missing one gives
  // `NotFound`.
  std::map<std::string, Credentials> credentials;
  // In the order of the calls, repeats included, as in the two lists below.
  std::vector<std::string> opened_urls;
  std::vector<std::string> revealed_paths;
  std::vector<std::string> opened_paths;
  /// Answers to the next dialogs; without one they count as cancelled.
  std::optional<std::vector<std::string>> chosen_paths;
  KeyboardLayout layout{"test", "Test"};
  std::vector<Menu> menu_list;
  std::vector<MenuItem> dock_menu;
  // Nothing in this class sets it back, so a second `run` would launch and go straight to
  // `on_quit` unless the test clears it.
  bool quit_requested = false;

  std::shared_ptr<PlatformTextSystem> text_system() override { return fake_text_system; }
  /// Launches, runs what is queued until `quit` or until nothing is left, and calls `on_quit`.
  void run(std::move_only_function<void()> on_launch) override;
  void quit() override;
  // Ends like `quit`; the argument isn't kept, so the two look alike to a test.
  void restart(std::optional<std::string>) override { quit(); }
  base::Result<std::string> app_path() override { return "/test/program"; }
  base::Result<std::unique_ptr<PlatformWindow>> open_window(WindowId window,
                                                            const WindowOptions& options,
                                                            const WindowBounds& bounds) override;
  std::optional<WindowId> active_window() override { return active; }
  std::vector<PlatformDisplay> displays() override { return display_list; }
  std::optional<PlatformDisplay> primary_display() override;
  WindowAppearance window_appearance() override { return WindowAppearance::Light; }
  HighContrast high_contrast() override { return contrast; }
  bool should_auto_hide_scrollbars() override { return false; }
  void set_cursor_style(CursorStyle style) override { cursor = style; }
  void open_url(std::string_view url) override { opened_urls.emplace_back(url); }
  void reveal_path(std::string_view path) override { revealed_paths.emplace_back(path); }
  void open_with_system(std::string_view path) override { opened_paths.emplace_back(path); }
  base::Receiver<ChosenPaths> prompt_for_paths(PathPromptOptions options) override;
  base::Receiver<ChosenPath> prompt_for_new_path(std::string folder,
                                                 std::optional<std::string> name) override;
  void write_to_clipboard(ClipboardItem item) override { clipboard = std::move(item); }
  // Ignores `is_clipboard_silent`, unlike the text and picture reads, which fail with `TimedOut`.
  std::optional<ClipboardItem> read_from_clipboard() override { return clipboard; }
  base::Result<std::optional<std::string>> read_text_from_clipboard() override {
    if (is_clipboard_silent) return base::fail(base::ErrorKind::TimedOut, "silent");
    return clipboard ? clipboard->text() : std::nullopt;
  }
  uint32_t clipboard_sequence() override { return clipboard_number; }
  // A hanging program counts as having a picture, so the caller learns of the hang from the read,
  // as `TimedOut`.
  bool has_picture_on_clipboard() override {
    return is_clipboard_silent || copied_picture.has_value();
  }
  // The limits aren't applied: a picture of any size comes back.
  base::Result<std::optional<CopiedPicture>> read_picture_from_clipboard(PictureLimits) override {
    if (is_clipboard_silent) return base::fail(base::ErrorKind::TimedOut, "silent");
    return copied_picture;
  }
  TaskHandle<base::Result<>> write_credentials(std::string url, Credentials secret) override;
  TaskHandle<base::Result<Credentials>> read_credentials(std::string url) override;
  TaskHandle<base::Result<>> delete_credentials(std::string url) override;
  KeyboardLayout keyboard_layout() override { return layout; }
  std::shared_ptr<const KeyboardMapper> keyboard_mapper() override;
  void set_menus(std::vector<Menu> menus) override { menu_list = std::move(menus); }
  std::vector<Menu> menus() override { return menu_list; }
  void set_dock_menu(std::vector<MenuItem> items) override { dock_menu = std::move(items); }
  void perform_dock_menu_action(size_t index) override;
  std::vector<std::vector<std::string>> update_jump_list(
      std::vector<std::vector<std::string>>) override {
    return {};
  }

 private:
  // Takes the dispatcher as a parameter so that one object reaches both the base class and the
  // field. The base is initialized first, so `dispatcher` is moved from only after the base has
  // had it.
  explicit FakePlatform(std::shared_ptr<FakeDispatcher> dispatcher)
      : Platform(dispatcher), fake_dispatcher(std::move(dispatcher)) {}
};

}  // namespace vantor
