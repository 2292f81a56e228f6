#include "corvel/launch/launch_client.h"

#include <utility>

#include "corvel/appearance/appearance_menu.h"
#include "corvel/chrome/window_frame.h"
#include "corvel/dictation/voice_settings.h"
#include "corvel/main_window/main_window.h"
#include "corvel/profile/warn.h"
#include "corvel/settings/caret_settings.h"
#include "corvel/viewer/viewer.h"
#include "highlight/highlight.h"
#include "vantor/platform/receive.h"

namespace corvel {

using vantor::App;
using vantor::AsyncContext;
using vantor::Future;
using vantor::Window;

namespace {

void set_up_fonts(App& app) {
  base::Result<> registered = register_embedded_fonts(app);
  if (registered) return;
  warn("terminal fonts", registered.error().text);
  use_system_font_fallback(app, registered.error().text);
}

/// Others may change the files while the client runs.
void follow(App& app, base::Receiver<std::monostate> changes, std::function<void(App&)> reload) {
  app.spawn([changes = std::move(changes),
             reload = std::move(reload)](AsyncContext cx) -> Future<void> {
       while (co_await vantor::next(changes)) {
         if (!cx.update(reload)) co_return;
       }
     })
      .detach();
}

void set_up_caret(App& app, const std::optional<std::string>& config_dir) {
  CaretSettings settings = CaretSettings::read_caret_settings(config_dir);
  base::Receiver<std::monostate> changes = settings.take_changes();
  app.set_global(std::move(settings));
  if (!changes) return;
  follow(app, std::move(changes), [](App& app) {
    bool changed = app.update_global<CaretSettings>(
        [](CaretSettings& settings, App&) { return settings.apply_change(); });
    if (changed) app.queue_window_refresh();
  });
}

void set_up_dictation(App& app, const std::optional<std::string>& config_dir) {
  load_voice_settings(config_dir, app);
  if (!config_dir) return;
  base::Result<FolderChanges> watch = watch_folder_and_notify("corvel-voice-watch", *config_dir);
  if (!watch) return warn("dictation settings of other windows", watch.error().text);
  auto watcher = std::make_shared<FolderWatcher>(std::move(watch->watcher));
  follow(app, std::move(watch->changes),
         [watcher, dir = *config_dir](App& app) { reload_voice_settings(dir, app); });
}

vantor::WindowOptions main_window_options(const App& app, const LaunchOptions& options) {
  vantor::WindowOptions window{
      .bounds = vantor::WindowBounds{.bounds = app.centered_window_bounds({}, {940, 600})},
      .titlebar = vantor::TitlebarOptions{.title = "ondrel-corvel"},
      .focus = options.in_front,
      .appearance = window_appearance_from_settings(app),
      .app_id = "ondrel-corvel",
      .min_size = vantor::Size{360, 220},
  };
  adjust_main_window_options(window, app);
  return window;
}

/// Files that terminals name open in windows of their own, which know the main window only by this.
FileViewer file_viewer(vantor::WindowHandle<MainWindow> main_window) {
  ViewerHost host{.open_settings = [main_window](App& app) {
    (void)app.update_window(main_window.id, [](Window& window, App& app) {
      window.activate();
      window.dispatch_action(corvel_appearance::OpenSettings(), app);
    });
  }};
  host.choose_highlighter = highlight::choose_grammar;
  return [host = std::move(host)](const OpenFile& file, App& app) {
    const BrainHandle& brain = file.origin.brain;
    ViewerLocation location{.origin = headless::display_name({brain->target}, file.server),
                            .cwd = file.origin.cwd,
                            .path = file.path};
    location.set_line(file.line, file.column);
    open_viewer({.host = host, .brain = brain, .location = std::move(location)}, app);
  };
}

}  // namespace

void launch_client(App& app, StartState state, LaunchOptions options) {
  app.on_window_closed([](App& app) {
       if (app.window_handles().empty()) app.request_quit();
       return true;
     })
      .detach();
  set_up_fonts(app);
  auto config_dir = state.config_dir ? std::optional(*state.config_dir) : std::nullopt;
  set_up_dictation(app, config_dir);
  set_up_caret(app, config_dir);
  install_appearance_and_keys(app, state.config_dir, state.profile);

  auto window = vantor::open_window(app, main_window_options(app, options), [](Window&, App& app) {
    return app.create_entity<MainWindow>();
  });
  if (!window) {
    warn("window", window.error().text);
    return app.request_quit();
  }
  fill_main_window(*window,
                   {.content = {std::move(config_dir), state.profile, std::move(state.remembered),
                                file_viewer(*window), std::move(options.speech)},
                    .saved = state.geometry,
                    .may_maximize = options.in_front},
                   app);
}

}  // namespace corvel
