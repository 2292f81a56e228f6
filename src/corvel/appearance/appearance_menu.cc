/*
 * Holds the look of all windows in one global and carries each choice to memory, disk and screen.
 * A setter calls choose(), which changes the global at once, then save() hands the file work to
 * the profile's writer, or does it on the spot without one. The outcome returns through a channel
 * to the main thread, where the look keeps the error. Windows are brought up to date separately,
 * in a deferred update. The readers fall back to defaults while the global is missing, but the
 * setters need install_appearance_and_keys first.
 */
#include "corvel/appearance/appearance_menu.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "corvel/profile/warn.h"
#include "corvel/settings/caret_settings.h"
#include "vantor/platform/receive.h"
#include "vantor/window/window.h"

namespace corvel {

namespace {

using appearance_menu::Settings;

// Null until the global is installed, which lets the readers answer before that.
const Settings* settings(const vantor::App& app) {
  return app.has_global<Settings>() ? &app.global<Settings>() : nullptr;
}

/// Updates all windows, once the update that changed the settings has ended.
void update_windows(vantor::App& app, std::function<void(vantor::Window&, vantor::App&)> update) {
  app.defer([update = std::move(update)](vantor::App& app) {
    for (const vantor::AnyWindowHandle& handle : app.window_handles()) {
      // A window that was closed meanwhile needs nothing.
      (void)app.update_window(handle.id, [&](vantor::Window& window, vantor::App& app) {
        update(window, app);
        window.refresh();
      });
    }
  });
}

/// Saves a choice while the user goes on, because the disk may take seconds.
void save(AppearanceSave choice, vantor::App& app) {
  using Message = std::optional<std::string>;
  const Settings& settings = app.global<Settings>();
  // Room for one answer: without a profile the work runs right here and sends before anybody
  // receives.
  auto [answer, saved] = base::channel<Message>(1);
  // The number is taken here and not in the work, so numbers follow the order of the choices. The
  // counters are shared by pointer, because the work may run after the global has gone.
  auto work = [choice, newest = settings.newest, number = ++(*settings.newest)[choice.what],
               answer = std::move(answer)] {
    // Three quick zooms take the numbers 1, 2 and 3. If the writer reaches them after that, the
    // counter reads 3, so the first two return here and only the last is written.
    if ((*newest)[choice.what] != number) return;
    Message error = choice.run();
    if (error) warn(*error);
    answer.send(std::move(error));
  };
  const std::shared_ptr<ProfileState> profile = settings.profile.lock();
  profile ? profile->writer.write(std::move(work)) : work();
  app.spawn([choice = std::move(choice),
             saved = std::move(saved)](vantor::AsyncContext cx) -> vantor::Future<void> {
       std::optional<Message> error = co_await vantor::next(saved);
       // None means that the work ended without an answer, as an overtaken choice does; the error
       // in the look then stays as it was.
       if (!error) co_return;
       (void)cx.update([&](vantor::App& app) {
         const bool is_news = app.update_global<Settings>([&](Settings& settings, vantor::App&) {
           // exchange() stores the new outcome and gives back the one before. The same failure
           // twice is therefore no news, while a success after a failure is.
           return std::exchange(choice.error(settings.look), *error) != *error;
         });
         if (is_news) app.queue_window_refresh();
       });
     })
      .detach();
}

/// Makes a choice with `set(look)`.
template <class Set>
void choose(vantor::App& app, std::string_view run_only_message, Set set) {
  // The look changes first, whether or not it can be saved; what `set` gives back is the work for
  // the disk.
  AppearanceSave choice = app.update_global<Settings>(
      [&](Settings& settings, vantor::App&) { return set(settings.look); });
  const std::optional<std::string>& run_only = app.global<Settings>().run_only;
  run_only ? warn(fmt::format("{}: {}", run_only_message, *run_only)) : save(choice, app);
}

std::optional<vantor::WindowAppearance> window_appearance(Tone tone) {
  switch (tone) {
    case Tone::System: return std::nullopt;
    case Tone::Black: return vantor::WindowAppearance::Dark;
    case Tone::White: return vantor::WindowAppearance::Light;
  }
  // For a value outside the enumerators, which the switch lets through.
  return std::nullopt;
}

// Only the tone and zoom actions get a handler here; the rest are merely made known.
void install_commands(vantor::App& app) {
  using namespace corvel_appearance;
  app.actions.add<OpenSettings>();
  app.actions.add<ChooseBlack>();
  app.actions.add<ChooseWhite>();
  app.actions.add<FollowSystem>();
  app.actions.add<ZoomIn>();
  app.actions.add<ZoomOut>();
  app.actions.add<ZoomReset>();
  app.actions.add<HideCorvel>();
  app.actions.add<QuitCorvel>();
  app.actions.add<ChooseSmooth>();
  app.actions.add<ChooseInstant>();

  using vantor::App;
  app.on_action<ChooseBlack>([](auto&, App& app) { appearance_set_tone(Tone::Black, app); });
  app.on_action<ChooseWhite>([](auto&, App& app) { appearance_set_tone(Tone::White, app); });
  app.on_action<FollowSystem>([](auto&, App& app) { appearance_set_tone(Tone::System, app); });
  app.on_action<ZoomIn>([](auto&, App& app) { appearance_set_font_size(ZoomStep::In, app); });
  app.on_action<ZoomOut>([](auto&, App& app) { appearance_set_font_size(ZoomStep::Out, app); });
  app.on_action<ZoomReset>([](auto&, App& app) { appearance_set_font_size(ZoomStep::Reset, app); });

  // value() takes it for granted that the keys can be parsed, so a new binding must be spelled as
  // create() accepts it.
  auto binding = [](std::string_view keys, vantor::UiAction action) {
    return vantor::KeyBinding::create(keys, std::move(action)).value();
  };
  // Zooming in has two spellings, for the key may arrive as = or as +.
  app.bind_keys({binding("cmd-=", ZoomIn{}), binding("cmd-+", ZoomIn{}),
                 binding("cmd--", ZoomOut{}), binding("cmd-0", ZoomReset{})});
}

}  // namespace

void install_appearance_and_keys(vantor::App& app, const base::Result<std::string>& config_dir,
                                 std::weak_ptr<ProfileState> profile) {
  Settings settings{.profile = std::move(profile)};
  if (config_dir) {
    settings.look = load_appearance(*config_dir);
    const PersistentAppearance& look = settings.look;
    // If both files have an error, only that of the appearance is told; the look keeps both.
    if (look.appearance_error || look.font_error)
      warn(look.appearance_error ? *look.appearance_error : *look.font_error);
  } else {
    settings.run_only = config_dir.error().text;
  }
  // The global comes before the commands, whose handlers rely on it.
  app.set_global(std::move(settings));
  install_commands(app);
}

Tone appearance_tone(const vantor::App& app) {
  const Settings* known = settings(app);
  return known ? known->look.tone : Tone::System;
}

float appearance_font_size(const vantor::App& app) {
  const Settings* known = settings(app);
  // The look may hold no size, as after a reset; then the default counts.
  return known ? known->look.font_size.value_or(default_font_size) : default_font_size;
}

TerminalFace terminal_face_setting(const vantor::App& app) {
  const Settings* known = settings(app);
  // The notice overrules the saved face without changing it.
  if (!known || app.has_global<EmbeddedFontsNotice>()) return {};
  const PersistentAppearance& look = known->look;
  // The look keeps its ligatures flag while another face is chosen, so the flag counts only
  // together with Fira Code.
  return {look.face, look.face == Face::FiraCode && look.ligatures};
}

headless::Motion caret_motion(const vantor::App& app) {
  return app.has_global<CaretSettings>() ? app.global<CaretSettings>().motion()
                                         : headless::Motion::Smooth;
}

std::optional<vantor::WindowAppearance> window_appearance_from_settings(const vantor::App& app) {
  return window_appearance(appearance_tone(app));
}

void tell_terminals_look(const vantor::Window& window, const vantor::App& app) {
  const Settings* known = settings(app);
  const std::shared_ptr<ProfileState> profile = known ? known->profile.lock() : nullptr;
  if (!profile || known->run_only) return;
  // Folder and darkness are copied, because the writer may get to this after the window has
  // closed.
  profile->writer.write([dir = known->look.dir, is_dark = is_dark(window.appearance())] {
    (void)tell_window_is_dark(dir, is_dark);  // without it they have the colours of before
  });
}

void appearance_set_tone(Tone tone, vantor::App& app) {
  // Read before choose(), which overwrites it. Choosing the same tone again still saves it, but
  // leaves the windows alone.
  Tone before = appearance_tone(app);
  choose(app, "Оформление действует только в этом запуске",
         [&](PersistentAppearance& look) { return set_tone(look, tone); });
  if (tone == before) return;
  update_windows(app, [tone](vantor::Window& window, vantor::App& app) {
    // The preference must come first: tell_terminals_look() asks the window how it looks now, and
    // with Tone::System only the window can tell.
    window.set_appearance_preference(window_appearance(tone));
    tell_terminals_look(window, app);
  });
}

void appearance_set_font_size(ZoomStep step, vantor::App& app) {
  float size = default_font_size;
  if (step != ZoomStep::Reset) {
    // A step is one unit: 14 becomes 15 or 13, and the clamp holds the result at either limit.
    size = appearance_font_size(app) + (step == ZoomStep::In ? 1.0f : -1.0f);
    size = std::clamp(size, smallest_font_size, largest_font_size);
  }
  choose(app, "Размер шрифта действует только в этом запуске",
         [&](PersistentAppearance& look) { return set_font_size(look, size); });
  // The empty update is enough, since update_windows() refreshes each window after it.
  update_windows(app, [](auto&...) {});
}

static void choose_terminal_font(Face face, bool ligatures, vantor::App& app) {
  choose(app, "Выбор шрифта действует только в этом запуске",
         [&](PersistentAppearance& look) { return set_terminal_font(look, ligatures, face); });
}

void appearance_set_face(Face face, vantor::App& app) {
  // Without the embedded fonts only the system's face can still be chosen.
  if (face != Face::System && app.has_global<EmbeddedFontsNotice>()) return;
  // A copy, because choose() changes the look in place and the comparison below needs the old
  // face.
  const PersistentAppearance before = settings(app)->look;
  choose_terminal_font(face, before.ligatures, app);
  if (face != before.face) update_windows(app, [](auto&...) {});
}

void appearance_set_ligatures(bool ligatures, vantor::App& app) {
  // Asks for the face in force, not the saved one, so this also refuses while the fallback is on.
  if (terminal_face_setting(app).face != Face::FiraCode) return;
  const PersistentAppearance before = settings(app)->look;
  choose_terminal_font(before.face, ligatures, app);
  if (ligatures != before.ligatures) update_windows(app, [](auto&...) {});
}

}  // namespace corvel
