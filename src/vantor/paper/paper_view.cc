/*
 * Runs an app with one window on a fake platform and renders its frames without a screen, so that
 * a view can be driven by input and saved as a picture. PaperWindow answers the window's questions
 * from fixed options and passes drawing and frame capture on to the renderer. PaperView builds the
 * app, the window and its root view, and draws a first frame at once. After that, each input and
 * each settling ends in a forced draw. Saving needs a fixed order: settle, request the capture,
 * draw, take the frame.
 */
#include "vantor/paper/paper_view.h"

#include "vantor/desktop/text/direct_write_text_system.h"
#include "vantor/platform/fake/fake_platform.h"
#include "vantor/render/pictures/picture_check.h"
#include "vantor/render/window_renderer.h"
#include "vantor/window/frame_schedule.h"

namespace vantor {
namespace {

class PaperWindow final : public PlatformWindow {
 public:
  PaperWindow(const PaperOptions& options, std::unique_ptr<WindowRenderer> renderer)
      : options_(options), renderer_(std::move(renderer)) {}

  Size content_size() const override { return options_.size; }
  float scale_factor() const override { return options_.scale; }
  WindowAppearance appearance() const override { return options_.appearance; }
  GlassStatus glass_status() const override { return options_.glass_status; }
  base::Result<> draw(const Scene& scene) override { return renderer_->draw(scene); }
  std::shared_ptr<SpriteAtlas> sprite_atlas() override { return renderer_->sprite_atlas(); }
  void request_frame_capture() override { renderer_->request_frame_capture(); }
  base::Result<CapturedFrame> take_captured_frame() override {
    return renderer_->take_captured_frame();
  }

  Bounds bounds() const override { return {{}, content_size()}; }
  WindowBounds window_bounds() const override { return {.bounds = bounds()}; }
  std::optional<PlatformDisplay> display() const override { return {}; }
  // Lies outside the content, whose corner is at 0, 0, so that no element starts out under the
  // pointer.
  Point mouse_position() const override { return {-1, -1}; }
  Modifiers modifiers() const override { return {}; }
  bool capslock() const override { return false; }
  bool is_active() const override { return true; }
  bool is_visible() const override { return true; }
  bool is_maximized() const override { return false; }
  bool is_fullscreen() const override { return false; }
  std::optional<GpuDriverInfo> gpu_driver_info() const override { return {}; }
  NativeWindowHandle native_handle() const override { return {}; }

  // Callbacks are dropped: events reach the window through PaperView::input(), which dispatches
  // them straight to it.
  void set_callbacks(std::shared_ptr<WindowCallbacks>) override {}
  void set_input_handler(std::unique_ptr<TextInputHandler>) override {}
  std::unique_ptr<TextInputHandler> take_input_handler() override { return {}; }
  void resize(Size) override {}
  void activate() override {}
  void show() override {}
  void minimize() override {}
  void zoom() override {}
  void toggle_fullscreen() override {}
  void set_title(std::string_view) override {}
  void set_background_appearance(WindowBackground) override {}
  bool set_appearance(std::optional<WindowAppearance>) override { return false; }
  std::optional<base::Receiver<size_t>> prompt(PromptLevel, std::string, std::optional<std::string>,
                                               std::vector<PromptAnswer>) override {
    return {};
  }

 private:
  const PaperOptions options_;
  const std::unique_ptr<WindowRenderer> renderer_;
};

/// What a window lets through is a blue desktop.
void lay_on_desktop(CapturedFrame& frame) {
  constexpr uint8_t desktop[] = {60, 110, 180, 255};
  for (size_t i = 0; i < frame.rgba.size(); i += 4) {
    // The colours count as already multiplied by alpha, so the desktop's share is simply added.
    // With alpha 155, 100 is missing and red gains 60 * 100 / 255 = 23. The value is read before
    // the loop because the last channel changes alpha itself, here to 155 + 100 = 255, which
    // leaves the picture opaque.
    const int missing = 255 - frame.rgba[i + 3];
    for (size_t channel = 0; channel < 4; ++channel)
      frame.rgba[i + channel] += static_cast<uint8_t>(desktop[channel] * missing / 255);
  }
}

}  // namespace

base::Result<std::unique_ptr<PaperView>> PaperView::create(
    const PaperOptions& options, const std::function<AnyView(Window&, App&)>& build) {
  GpuDevices devices = TRY(create_gpu_devices());
  auto renderer = TRY(create_window_renderer(devices, {}));
  // The renderer is sized in device pixels: 400 x 300 at scale 1.5 makes 600 x 450. This has to
  // come before the renderer is moved into the window below.
  TRY(renderer->resize(static_cast<uint32_t>(options.size.width * options.scale),
                       static_cast<uint32_t>(options.size.height * options.scale)));
  auto platform = std::make_shared<FakePlatform>();
  auto app = App::create(platform);
  app->text_system = std::make_shared<TextSystem>(std::make_shared<DirectWriteTextSystem>(devices),
                                                  fallback_fonts());
  const WindowId id = app->update([&](App& app) {
    auto window = std::make_unique<Window>(
        app.reserve_window(), std::make_unique<PaperWindow>(options, std::move(renderer)), app);
    const WindowId id = window->id;
    // Set before the root is built, so that the build function already finds it in the window.
    window->caption_state = options.caption_state;
    window->set_root(build(*window, app));
    app.add_window(id, std::move(window));
    return id;
  });
  std::unique_ptr<PaperView> view(new PaperView(std::move(platform), std::move(app), id));
  view->draw();
  return view;
}

PaperView::PaperView(std::shared_ptr<FakePlatform> platform, std::shared_ptr<App> app,
                     WindowId window)
    : platform_(std::move(platform)), app_(std::move(app)), window_(window) {}
PaperView::~PaperView() = default;

// The return type is deduced, so the definition has to stay above the methods that use it.
template <class F>
auto PaperView::update(F f) {
  return app_->update_window(window_, f).value();
}

void PaperView::draw() {
  // Copies both out first, so that the frame is handled after the update has ended and not inside
  // it.
  auto [schedule, dirt] =
      update([](Window& window, App&) { return std::pair(window.schedule, window.invalidator); });
  handle_frame_request(app_->to_async_context(), window_, *schedule, *dirt,
                       {.must_present = true, .force_draw = true});
}

void PaperView::input(const InputEvent& event) {
  update([&](Window& window, App& app) {
    return window.dispatch_input(with_time(event, *platform_->fake_dispatcher), app);
  });
  draw();
}

void PaperView::settle() {
  platform_->fake_dispatcher->run();
  draw();
}

void PaperView::click(Point position) {
  // Each event draws a frame, so the press meets the elements as the move left them.
  input(PointerMove{.position = position});
  input(ButtonPress{.position = position});
  input(ButtonRelease{.position = position});
}

base::Result<> PaperView::save(const std::string& file) {
  settle();
  // The request has to precede the draw whose picture is taken, and it follows the settling so
  // that the results of background work are in that picture.
  update([](Window& window, App&) { window.platform_window->request_frame_capture(); });
  draw();
  CapturedFrame frame = TRY(
      update([](Window& window, App&) { return window.platform_window->take_captured_frame(); }));
  lay_on_desktop(frame);
  write_png(file, frame);
  return {};
}

}  // namespace vantor
