// Shows what the client makes of a program's output: reads the output from standard input
// and writes a picture of the terminal's screen.
//
//   script -qc 'ls --color /' /dev/null | screen_picture ls.png --light --scale 1.5
//
// Needs neither a display nor a terminal.
#include <fmt/format.h>

#include <charconv>
#include <cstdio>
#include <iostream>
#include <iterator>
#include <string>

#include "corvel/screen/screen_canvas.h"
#include "platform/text/embedded/embedded_fonts.h"
#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/elements/canvas.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/render/pictures/picture_check.h"
#include "vantor/render/window_renderer.h"
#include "vantor/window/open_window.h"

namespace corvel {
namespace {

// Width and height are in the window's units, not in pixels: the default 940 by 600 at a scale of
// 1.5 gives a picture of 1410 by 900.
struct Options {
  std::string file = "screen.png";
  float width = 940;
  float height = 600;
  float scale = 1;
  float font_size = 14;
  bool is_light = false;
  TerminalFace face{.face = Face::Hack};
};

constexpr const char* usage =
    "usage: screen_picture [FILE.png] [--width N] [--height N] [--scale N] [--size N] [--light]\n"
    "                      [--system | --fira | --ligatures] < output\n";

// Returns false at the first unknown option or unreadable number; what was set before stays in
// `options`. Anything that doesn't begin with a dash is the file name, and the last of several
// wins.
bool parse(int count, char** arguments, Options& options) {
  for (int i = 1; i < count; ++i) {
    std::string_view argument = arguments[i];
    // Moves `i` on to the value, so that the loop doesn't take it for a file name. Behind the last
    // argument the text is empty, which can't be read as a number and so counts as an error.
    auto number = [&](float& value) {
      std::string_view text = i + 1 < count ? arguments[++i] : "";
      return std::from_chars(text.data(), text.data() + text.size(), value).ec == std::errc();
    };
    bool is_known = true;
    if (argument == "--width")
      is_known = number(options.width);
    else if (argument == "--height")
      is_known = number(options.height);
    else if (argument == "--scale")
      is_known = number(options.scale);
    else if (argument == "--size")
      is_known = number(options.font_size);
    else if (argument == "--light")
      options.is_light = true;
    else if (argument == "--system")
      options.face = {.face = Face::System};
    else if (argument == "--fira")
      options.face = {.face = Face::FiraCode};
    else if (argument == "--ligatures")
      options.face = {.face = Face::FiraCode, .ligatures = true};
    else if (argument.starts_with("-"))
      is_known = false;
    else
      options.file = argument;
    if (!is_known) return false;
  }
  return true;
}

/// A window without a place on any screen: it only draws.
class PaperWindow final : public vantor::PlatformWindow {
 public:
  // Takes over the renderer but only refers to the options, which must outlive the window.
  PaperWindow(const Options& options, std::unique_ptr<vantor::WindowRenderer> renderer)
      : options_(options), renderer_(std::move(renderer)) {}

  vantor::Size content_size() const override { return {options_.width, options_.height}; }
  float scale_factor() const override { return options_.scale; }
  vantor::WindowAppearance appearance() const override {
    return options_.is_light ? vantor::WindowAppearance::Light : vantor::WindowAppearance::Dark;
  }
  // Drawing, the atlas and the capture all go to the same renderer, so the captured frame is the
  // one drawn here.
  base::Result<> draw(const vantor::Scene& scene) override { return renderer_->draw(scene); }
  std::shared_ptr<vantor::SpriteAtlas> sprite_atlas() override { return renderer_->sprite_atlas(); }
  void request_frame_capture() override { renderer_->request_frame_capture(); }
  base::Result<vantor::CapturedFrame> take_captured_frame() override {
    return renderer_->take_captured_frame();
  }

  vantor::Bounds bounds() const override { return {{}, content_size()}; }
  vantor::WindowBounds window_bounds() const override { return {.bounds = bounds()}; }
  std::optional<vantor::PlatformDisplay> display() const override { return {}; }
  vantor::Point mouse_position() const override { return {}; }
  vantor::Modifiers modifiers() const override { return {}; }
  bool capslock() const override { return false; }
  bool is_active() const override { return true; }
  bool is_visible() const override { return true; }
  bool is_maximized() const override { return false; }
  bool is_fullscreen() const override { return false; }
  vantor::GlassStatus glass_status() const override { return {}; }
  std::optional<vantor::GpuDriverInfo> gpu_driver_info() const override { return {}; }
  vantor::NativeWindowHandle native_handle() const override { return {}; }

  // Callbacks are dropped: nothing will ever be reported from this window, neither input nor a new
  // size.
  void set_callbacks(std::shared_ptr<vantor::WindowCallbacks>) override {}
  void set_input_handler(std::unique_ptr<vantor::TextInputHandler>) override {}
  // `set_input_handler` keeps nothing, so there is nothing to hand back.
  std::unique_ptr<vantor::TextInputHandler> take_input_handler() override { return {}; }
  void resize(vantor::Size) override {}
  void activate() override {}
  void show() override {}
  void minimize() override {}
  void zoom() override {}
  void toggle_fullscreen() override {}
  void set_title(std::string_view) override {}
  void set_background_appearance(vantor::WindowBackground) override {}
  bool set_appearance(std::optional<vantor::WindowAppearance>) override { return false; }
  // Nobody could answer, so there is no receiver to wait on.
  std::optional<base::Receiver<size_t>> prompt(vantor::PromptLevel, std::string,
                                               std::optional<std::string>,
                                               std::vector<vantor::PromptAnswer>) override {
    return {};
  }

 private:
  const Options& options_;
  std::unique_ptr<vantor::WindowRenderer> renderer_;
};

// The window's root. It holds the printed bytes until it is rendered, because only then are the
// cell metrics known from which the terminal gets its size.
struct Screen {
  Options options;
  std::string output;
  std::shared_ptr<ScreenViewState> view = std::make_shared<ScreenViewState>();

  vantor::AnyElement render(vantor::Window& window, vantor::EntityContext<Screen>&) {
    // No smooth caret: a single frame is drawn, so a movement would never come to its end.
    ScreenCanvas screen{.metrics = cell_metrics(window, options.font_size, 12, 12, options.face),
                        .view = view,
                        .smooth_caret = false};
    // A picture too small for any cell still gets a terminal of 2 columns and 1 row.
    auto terminal = headless::Terminal::create(std::max<int>(2, screen.metrics.cols),
                                               std::max<int>(1, screen.metrics.rows))
                        .value();
    // The terminal lives only as long as this call. The sync must therefore come before the
    // return, as the canvas paints later from what the view has taken over.
    terminal->lock()->feed_bytes(output, {});
    view->sync(*terminal->lock());
    return vantor::canvas([screen](const vantor::Bounds& bounds, vantor::Window& window,
                                   vantor::App& app) mutable { screen.paint(bounds, window, app); })
        .size_full();
  }
};

// Sets up devices, renderer, text system and window in the order in which they need each other,
// draws one frame and writes it to the file. The first step that fails ends it, and its error goes
// to the caller.
base::Result<> draw(const Options& options, std::string output) {
  vantor::GpuDevices devices = TRY(vantor::create_gpu_devices());
  auto renderer = TRY(vantor::create_window_renderer(devices, {}));
  auto app = vantor::App::create(std::make_shared<vantor::FakePlatform>());
  app->text_system = std::make_shared<vantor::TextSystem>(
      std::make_shared<vantor::DirectWriteTextSystem>(devices), vantor::fallback_fonts());
  auto fonts = platform::text::embedded_fonts();
  // The fonts must be there before the window is drawn, since the cell metrics, and with them
  // columns and rows, come from the chosen face.
  TRY(app->text_system->add_fonts({fonts.begin(), fonts.end()}));

  // In device pixels, and cut off to whole ones. It must agree with the size and scale that
  // PaperWindow reports, and comes before the renderer is moved into that window.
  TRY(renderer->resize(static_cast<uint32_t>(options.width * options.scale),
                       static_cast<uint32_t>(options.height * options.scale)));

  // The return type is spelled out because the TRY inside returns an error while the end returns
  // `{}`, from which no common type could be deduced.
  return app->update([&](vantor::App& app) -> base::Result<> {
    vantor::Window window(app.reserve_window(),
                          std::make_unique<PaperWindow>(options, std::move(renderer)), app);
    window.set_root(app.create_entity<Screen>(options, std::move(output)));
    // The capture is asked for before the frame it is meant for is drawn and presented; only
    // afterwards can it be taken.
    window.platform_window->request_frame_capture();
    window.draw(app);
    window.present();
    // Elements of the frame lie in this arena, so it is emptied only after drawing and presenting
    // are done.
    vantor::reset_element_arena();
    vantor::write_png(options.file, TRY(window.platform_window->take_captured_frame()));
    return {};
  });
}

}  // namespace
}  // namespace corvel

// Ends with 2 for wrong arguments, 1 if drawing failed, and 0 by reaching the end.
int main(int count, char** arguments) {
  corvel::Options options;
  if (!corvel::parse(count, arguments, options)) {
    fmt::print(stderr, "{}", corvel::usage);
    return 2;
  }
  // Reads up to the end of the input, with all blanks and control bytes, so nothing is drawn until
  // the program before the pipe has closed it. Wrong arguments are reported without waiting for
  // that.
  std::string output{std::istreambuf_iterator<char>(std::cin), {}};
  if (auto drawn = corvel::draw(options, std::move(output)); !drawn) {
    fmt::print(stderr, "{}\n", drawn.error().text);
    return 1;
  }
}
