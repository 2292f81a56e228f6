// The choices about how windows look, one set for the whole client:
//
//   float size = appearance_font_size(app);
//   appearance_set_tone(Tone::Black, app);      // saved, and in force in every window
//
// Main thread only.
#pragma once
#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"
#include "corvel/appearance/terminal_font.h"
#include "corvel/profile/profile_state.h"
#include "corvel/settings/appearance_file.h"
#include "vantor/app/app.h"

namespace corvel {

namespace appearance_menu {
/// The application's global.
struct Settings {
  PersistentAppearance look;
  /// Why nothing can be saved: each choice then holds for this run only.
  std::optional<std::string> run_only;
  /// Its writer saves the choices. Without a profile they are saved on the spot. It belongs to the
  /// main window, which may be gone while files are still open.
  std::weak_ptr<ProfileState> profile;
  /// Counts the choices of each kind: of those that wait for the disk only the newest is saved.
  using Newest = std::array<std::atomic<uint64_t>, AppearanceSave::Count>;
  std::shared_ptr<Newest> newest = std::make_shared<Newest>();
};
}  // namespace appearance_menu

/// Reads the settings of the configuration folder, and installs the commands and their
/// keys. The argument is the folder, or why there is none. Before the first window.
void install_appearance_and_keys(vantor::App& app, const base::Result<std::string>& config_dir,
                                 std::weak_ptr<ProfileState> profile = {});

// ---- What is in force ----

Tone appearance_tone(const vantor::App& app);
float appearance_font_size(const vantor::App& app);
TerminalFace terminal_face_setting(const vantor::App& app);
/// How the terminal's caret moves.
headless::Motion caret_motion(const vantor::App& app);
/// For the options of a new window; none follows the system.
std::optional<vantor::WindowAppearance> window_appearance_from_settings(const vantor::App& app);

/// Whether this window is dark now: the terminals' programs ask for it.
void tell_terminals_look(const vantor::Window& window, const vantor::App& app);

// ---- Choosing: what can't be saved holds all the same, and is told on the console ----

void appearance_set_tone(Tone tone, vantor::App& app);
void appearance_set_font_size(ZoomStep step, vantor::App& app);
/// Nothing happens where the font isn't there, or has no ligatures.
void appearance_set_face(Face face, vantor::App& app);
void appearance_set_ligatures(bool ligatures, vantor::App& app);

// ---- Commands ----

namespace corvel_appearance {
struct OpenSettings {
  static constexpr std::string_view action_name = "corvel_appearance::OpenSettings";
};
struct ChooseBlack {
  static constexpr std::string_view action_name = "corvel_appearance::ChooseBlack";
};
struct ChooseWhite {
  static constexpr std::string_view action_name = "corvel_appearance::ChooseWhite";
};
struct FollowSystem {
  static constexpr std::string_view action_name = "corvel_appearance::FollowSystem";
};
struct ZoomIn {
  static constexpr std::string_view action_name = "corvel_appearance::ZoomIn";
};
struct ZoomOut {
  static constexpr std::string_view action_name = "corvel_appearance::ZoomOut";
};
struct ZoomReset {
  static constexpr std::string_view action_name = "corvel_appearance::ZoomReset";
};
// Known by name, for keys that a user binds; nothing answers to them.
struct HideCorvel {
  static constexpr std::string_view action_name = "corvel_appearance::HideCorvel";
};
struct QuitCorvel {
  static constexpr std::string_view action_name = "corvel_appearance::QuitCorvel";
};
struct ChooseSmooth {
  static constexpr std::string_view action_name = "corvel_appearance::ChooseSmooth";
};
struct ChooseInstant {
  static constexpr std::string_view action_name = "corvel_appearance::ChooseInstant";
};
}  // namespace corvel_appearance

}  // namespace corvel
