/*
 * Answers the calls an application makes to its platform from plain fields that a test fills
 * beforehand and reads afterwards. Opening a window makes a state object shared by the returned
 * window and the `windows` list, so a test can act on the window and still look at it after its
 * end. Dialogs and credential calls have their answer before they return, in a filled channel or a
 * finished task handle.
 */
#include "vantor/platform/fake/fake_platform.h"

namespace vantor {
namespace {

/// A channel that holds its one value already.
template <class T>
base::Receiver<T> answered(T value) {
  auto [sender, receiver] = base::channel<T>(1);
  sender.send(std::move(value));
  return std::move(receiver);
}

}  // namespace

void FakePlatform::run(std::move_only_function<void()> on_launch) {
  on_launch();
  // `run_one` takes main-thread work only; background jobs and timers stay queued. The flag is
  // checked before each piece, so work behind the quit task isn't run here.
  while (!quit_requested && fake_dispatcher->run_one()) {
  }
  if (auto on_quit = callbacks.on_quit) on_quit();
}

void FakePlatform::quit() {
  // Queued rather than set at once, so main-thread work queued earlier still runs.
  foreground_executor().spawn([this] { quit_requested = true; }).detach();
}

base::Result<std::unique_ptr<PlatformWindow>> FakePlatform::open_window(
    WindowId window, const WindowOptions& options, const WindowBounds& bounds) {
  if (open_window_error)
    return base::fail(base::ErrorKind::Other, *std::exchange(open_window_error, {}));
  auto state = std::make_shared<FakeWindowState>();
  state->id = window;
  state->clock = fake_dispatcher;
  state->options = options;
  state->window_bounds = bounds;
  state->display = primary_display();
  if (options.titlebar && options.titlebar->title)
    state->title = options.titlebar->title->into_string();
  state->is_visible = options.show;
  // A window opened hidden isn't active, even with `focus` set, and leaves `active` as it was.
  state->is_active = options.show && options.focus;
  if (state->is_active) active = window;
  windows.push_back(state);
  if (options.caption_state) {
    options.caption_state->on_carry_out = [this, weak = std::weak_ptr(state)](CaptionHit button) {
      auto press = [weak, button] {
        // The press runs later, as a task. `windows` keeps the state alive after the window is
        // destroyed, so a successful `lock` isn't enough and `closed` is checked too.
        if (auto window = weak.lock(); window && !window->closed) window->press_caption(button);
      };
      foreground_executor().spawn(press).detach();
    };
  }
  return std::make_unique<FakeWindow>(std::move(state));
}

std::optional<PlatformDisplay> FakePlatform::primary_display() {
  if (display_list.empty()) return std::nullopt;
  return display_list.front();
}

base::Receiver<ChosenPaths> FakePlatform::prompt_for_paths(PathPromptOptions) {
  // The exchange uses the answer up, so it serves one dialog.
  return answered(ChosenPaths(std::exchange(chosen_paths, std::nullopt)));
}

base::Receiver<ChosenPath> FakePlatform::prompt_for_new_path(std::string,
                                                             std::optional<std::string>) {
  auto paths = std::exchange(chosen_paths, std::nullopt);
  if (!paths || paths->empty()) return answered(ChosenPath(std::nullopt));
  return answered(ChosenPath(paths->front()));
}

TaskHandle<base::Result<>> FakePlatform::write_credentials(std::string url, Credentials secret) {
  credentials[std::move(url)] = std::move(secret);
  return TaskHandle<base::Result<>>::ready();
}

TaskHandle<base::Result<Credentials>> FakePlatform::read_credentials(std::string url) {
  auto found = credentials.find(url);
  if (found == credentials.end()) {
    return TaskHandle<base::Result<Credentials>>::ready(
        base::fail(base::ErrorKind::NotFound, "no credentials for " + url));
  }
  return TaskHandle<base::Result<Credentials>>::ready(found->second);
}

TaskHandle<base::Result<>> FakePlatform::delete_credentials(std::string url) {
  if (credentials.erase(url) == 0) {
    return TaskHandle<base::Result<>>::ready(
        base::fail(base::ErrorKind::NotFound, "no credentials for " + url));
  }
  return TaskHandle<base::Result<>>::ready();
}

std::shared_ptr<const KeyboardMapper> FakePlatform::keyboard_mapper() {
  return std::make_shared<KeyboardMapper>();
}

void FakePlatform::perform_dock_menu_action(size_t index) {
  if (index >= dock_menu.size()) return;
  // Null for an entry of another kind, which is then ignored like an index past the end.
  auto* item = std::get_if<MenuItem::Action>(&dock_menu[index].kind);
  if (auto callback = callbacks.on_app_menu_action; callback && item) callback(item->action);
}

}  // namespace vantor
