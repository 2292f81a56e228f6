/*
 * Plays a window without an operating system behind it. The framework holds the window object and
 * a test holds its state. The test's calls on the state go to the callbacks registered through the
 * window, while calls on the window are noted in the state. The atlas hands out tile positions and
 * keeps no pixels.
 */
#include "vantor/platform/fake/fake_window.h"

#include <utility>

namespace vantor {

base::Result<std::optional<AtlasTile>> FakeAtlas::get_or_insert_with(const AtlasKey& key,
                                                                     const Build& build) {
  if (auto known = tiles.find(key); known != tiles.end()) return known->second;
  ++builds;
  // A failed build returns here, and one without a picture returns below; neither is stored, so
  // the next request for the key builds again.
  std::optional<AtlasPicture> picture = TRY(build());
  if (!picture) return std::nullopt;
  // Tiles stand side by side in one row: pictures 10 and 6 wide start at x = 0 and 10, and the
  // next starts at 16.
  AtlasTile tile{.texture_id = {0, texture_kind(key)},
                 .tile_id = static_cast<uint32_t>(builds),
                 .bounds = {{next_x_, 0}, picture->size}};
  next_x_ += picture->size.width;
  return tiles.emplace(key, tile).first->second;
}

base::Result<bool> FakeAtlas::update(const AtlasKey& key, DeviceSize size,
                                     std::span<const uint8_t>) {
  auto known = tiles.find(key);
  return known != tiles.end() && known->second.bounds.size == size;
}

InputEvent with_time(InputEvent event, const PlatformDispatcher& clock) {
  auto* press = std::get_if<KeyPress>(&event);
  // A default `Instant` stands for a time left out. The fake clock starts an hour past it, so its
  // starting time isn't mistaken for that.
  if (press && press->pressed_at == Instant()) press->pressed_at = clock.now();
  return event;
}

DispatchOutcome FakeWindowState::input(const InputEvent& event) {
  // The copy keeps the callbacks alive during the call, since a callback may destroy the window,
  // whose destructor replaces them. The methods below do the same.
  auto current = callbacks;
  return current->on_input ? current->on_input(with_time(event, *clock)) : DispatchOutcome{};
}

void FakeWindowState::request_frame(FrameRequest request) {
  auto current = callbacks;
  if (current->on_request_frame) current->on_request_frame(request);
}

void FakeWindowState::resize(Size content_size) {
  window_bounds.bounds.size = content_size;
  auto current = callbacks;
  if (current->on_resize) current->on_resize(content_size, scale_factor);
}

void FakeWindowState::set_active(bool active) {
  is_active = active;
  auto current = callbacks;
  if (current->on_active_status_change) current->on_active_status_change(active);
}

bool FakeWindowState::close() {
  auto current = callbacks;
  if (current->on_should_close && !current->on_should_close()) return false;
  // Taken out before the call, so closing again doesn't report it twice. `closed` isn't set here
  // but when the window object is destroyed.
  if (auto on_close = std::exchange(current->on_close, nullptr)) on_close();
  return true;
}

void FakeWindowState::press_caption(CaptionHit button) {
  bool is_maximized = window_bounds.kind == WindowBounds::Kind::Maximized;
  std::optional<CaptionCommand> command = caption_command(button, is_maximized);
  if (!command) return;
  switch (*command) {
    case CaptionCommand::Close: close(); break;
    case CaptionCommand::Restore: window_bounds.kind = WindowBounds::Kind::Windowed; break;
    case CaptionCommand::Maximize: window_bounds.kind = WindowBounds::Kind::Maximized; break;
    case CaptionCommand::Minimize: is_visible = false; break;
  }
}

FakeWindow::~FakeWindow() {
  state_->closed = true;
  state_->last_scene = nullptr;
  state_->input_handler.reset();
  // An empty set rather than null: the state can outlive the window, and its methods use this
  // pointer unchecked.
  state_->callbacks = std::make_shared<WindowCallbacks>();
}

void FakeWindow::set_callbacks(std::shared_ptr<WindowCallbacks> callbacks) {
  state_->callbacks = std::move(callbacks);
}

void FakeWindow::set_input_handler(std::unique_ptr<TextInputHandler> handler) {
  state_->input_handler = std::move(handler);
}

std::unique_ptr<TextInputHandler> FakeWindow::take_input_handler() {
  return std::move(state_->input_handler);
}

NativeWindowHandle FakeWindow::native_handle() const {
  return {.kind = 0, .window = state_->id.index};
}

void FakeWindow::toggle_fullscreen() {
  // Leaving fullscreen gives a windowed window, even if it was maximized before.
  state_->window_bounds.kind =
      is_fullscreen() ? WindowBounds::Kind::Windowed : WindowBounds::Kind::Fullscreen;
}

void FakeWindow::set_background_appearance(WindowBackground background) {
  state_->background = background;
}

bool FakeWindow::set_appearance(std::optional<WindowAppearance> preference) {
  // The preferences are compared, not the looks: going from none to `Light` returns true though
  // both look light.
  if (state_->appearance_preference == preference) return false;
  state_->appearance_preference = preference;
  state_->appearance = preference.value_or(WindowAppearance::Light);
  return true;
}

std::optional<base::Receiver<size_t>> FakeWindow::prompt(PromptLevel level, std::string message,
                                                         std::optional<std::string> detail,
                                                         std::vector<PromptAnswer> answers) {
  if (!state_->shows_prompts) return std::nullopt;
  auto [sender, receiver] = base::channel<size_t>(1);
  // The test answers through the stored sender. A new prompt replaces the one before, along with
  // its sender.
  state_->prompt = {level, std::move(message), std::move(detail), std::move(answers),
                    std::move(sender)};
  return std::move(receiver);
}

base::Result<> FakeWindow::draw(const Scene& scene) {
  if (!state_->can_draw) return base::fail(base::ErrorKind::Other, "the device is lost");
  ++state_->frames_drawn;
  // The address alone is kept, so it is good only while the caller's scene lives.
  state_->last_scene = &scene;
  return {};
}

base::Result<CapturedFrame> FakeWindow::take_captured_frame() {
  return base::fail(base::ErrorKind::Other, "no frame captured");
}

}  // namespace vantor
