/*
 * Loads and saves the look of the app: tone and font size in one JSON file, the terminal font in
 * another, and a small text file that tells whether the window is dark. A setter changes the
 * caller's object at once and returns a function that writes the choice when it's run. A failed
 * save therefore leaves the choice in force, and its message says so. Tone and size are written
 * one at a time under a lock, because other clients write the same file.
 */
#include "corvel/settings/appearance_file.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <expected>
#include <limits>

#include "corvel/profile/profile_file.h"
#include "corvel/profile/versioned_doc.h"
#include "corvel/settings/json_file.h"
#include "platform/os/atomic_write.h"
#include "platform/os/path.h"

namespace corvel {

using base::Result;
using headless::Appearance;
using headless::TerminalFont;

namespace {

using Message = std::optional<std::string>;

std::string appearance_path(const std::string& dir) {
  return platform::join_path(dir, "appearance.json");
}
std::string font_path(const std::string& dir) {
  return platform::join_path(dir, "terminal-font.json");
}
std::string window_path(const std::string& dir) {
  return platform::join_path(dir, "window-is-dark");
}

/// The size in bounds; none where that is the default.
std::optional<float> kept_size(std::optional<float> size) {
  // NaN has to go before the clamp, which would let it through, as its comparisons with the bounds
  // are false. An infinite size counts as no choice and doesn't become the largest one.
  if (!size || !std::isfinite(*size)) return std::nullopt;
  float clamped = std::clamp(*size, smallest_font_size, largest_font_size);
  if (std::abs(clamped - default_font_size) < std::numeric_limits<float>::epsilon())
    return std::nullopt;
  return clamped;
}

std::string not_written(const std::string& path, const base::Error& error) {
  return fmt::format("Не удалось записать {}: {}", path, error.text);
}

std::string not_read(const std::string& path, const base::Error& error) {
  return fmt::format("Не удалось прочитать {}: {}", path, error.text);
}

/// Why `appearance.json` can't be used.
struct AppearanceFileError {
  /// Names the file and the trouble.
  std::string text;
  /// The content is no record of any version, so that nothing is lost with it.
  bool may_be_replaced = false;
};

/// The file's record with its size in bounds; none when there is no file.
std::expected<std::optional<Appearance>, AppearanceFileError> read_appearance_file(
    const std::string& path) {
  Result<std::string> text = read_settings_text(path);
  // No file is a success with nothing in it. Any other failure keeps `may_be_replaced` false: the
  // content is unknown, so it must not be overwritten.
  if (!text && text.error().kind == base::ErrorKind::NotFound) return std::nullopt;
  if (!text) return std::unexpected(AppearanceFileError{not_read(path, text.error())});

  // First the version alone: another one may have other members.
  if (auto version = other_version(*text)) {
    return std::unexpected(AppearanceFileError{fmt::format(
        "Версия {} файла {} не поддерживается (поддерживается 1)", json::write(*version), path)});
  }
  Result<Appearance> record = json::from_text<Appearance>(*text);
  // The only error that allows a replacement. A record of another version has been turned away
  // above and stays on disk.
  if (!record) {
    return std::unexpected(AppearanceFileError{
        fmt::format("Некорректный файл {}: {}", path, record.error().text), true});
  }
  record->font_size = kept_size(record->font_size);
  return std::move(*record);
}

/// Writes only the `member` that was chosen: another client may have changed the other one.
template <class T>
Message write_appearance_file(const PersistentAppearance& wanted, T Appearance::* member) {
  std::string path = appearance_path(wanted.dir);
  // Held until it's written, so that no client undoes what another one saves meanwhile: on a slow
  // disk for seconds. A choice is saved without it, too.
  [[maybe_unused]] const Result<platform::File> lock =
      lock_settings(platform::join_path(wanted.dir, "appearance.lock"), platform::system_clock(),
                    std::chrono::seconds(5));
  // Both choices of this client, for a file that has to be written from scratch.
  const Appearance all{.mode = wanted.tone, .font_size = wanted.font_size};
  auto saved = read_appearance_file(path);
  if (!saved && !saved.error().may_be_replaced) return std::move(saved).error().text;
  // A usable file gives the base, and only the chosen member is put over it. With Tone::Black in
  // the file and Tone::System here, saving the font size leaves Black there. Without a file, or
  // with one that may be replaced, both members come from this client.
  Appearance record = saved && *saved ? **saved : all;
  record.*member = all.*member;
  // A missing file doesn't equal any record, so the first choice is written even if it's the
  // default.
  if (saved && *saved == record) return std::nullopt;
  Result<> written = platform::write_atomic(path, json::to_text(record));
  return written ? Message() : not_written(path, written.error());
}

}  // namespace

std::string_view display_name(Tone tone) {
  // Indexed by the enum's value: the names must stay in the order of Tone, and a new tone needs
  // one here. The same holds for Face below.
  static constexpr std::string_view names[] = {"Как в macOS", "Чёрное стекло", "Белое стекло"};
  return names[static_cast<size_t>(tone)];
}

std::string_view display_name(Face face) {
  static constexpr std::string_view names[] = {"Системный", "Hack", "Fira Code"};
  return names[static_cast<size_t>(face)];
}

PersistentAppearance load_appearance(const std::string& config_dir) {
  PersistentAppearance appearance{.dir = config_dir};
  auto saved = read_appearance_file(appearance_path(config_dir));
  // The two files fail apart from each other: an error in this one leaves the tone and size at
  // their defaults, and the font is still read.
  if (!saved) {
    appearance.appearance_error = std::move(saved).error().text;
  } else if (*saved) {
    appearance.font_size = (*saved)->font_size;
    appearance.tone = (*saved)->mode;
  }

  std::string path = font_path(config_dir);
  Result<json::Value> object = read_json_object(path);
  // An error from either step, reading the object or turning it into a font, ends up in
  // `font_error`.
  Result<TerminalFont> font =
      object ? json::from_value<TerminalFont>(*object) : std::unexpected(std::move(object).error());
  if (!font) {
    appearance.font_error = not_read(path, font.error());
  } else {
    appearance.face = font->face;
    appearance.ligatures = font->ligatures;
  }
  return appearance;
}

bool are_windows_dark(const std::string& config_dir) {
  const Tone tone = load_appearance(config_dir).tone;
  // An explicit tone decides by itself. Only Tone::System needs what tell_window_is_dark wrote
  // last; a file that is missing or holds anything but "true" means light.
  if (tone != Tone::System) return tone == Tone::Black;
  return platform::read_file(window_path(config_dir)) == "true";
}

Result<> tell_window_is_dark(const std::string& config_dir, bool is_dark) {
  const std::string_view text = is_dark ? "true" : "false";
  // Spares the write when nothing has changed. A failed read equals neither text, so the file is
  // then written.
  if (platform::read_file(window_path(config_dir)) == text) return {};
  return platform::write_atomic(window_path(config_dir), text);
}

static Message save_font_size(const PersistentAppearance& wanted) {
  Message error = write_appearance_file(wanted, &Appearance::font_size);
  if (!error) return error;
  // No size means the default one, so the message has a number to show in that case too.
  return fmt::format("Размер шрифта {:.0f} действует в этом запуске, но не сохранён: {}",
                     wanted.font_size.value_or(default_font_size), *error);
}

static Message save_tone(const PersistentAppearance& wanted) {
  Message error = write_appearance_file(wanted, &Appearance::mode);
  if (!error) return error;
  return fmt::format("«{}» действует в этом запуске, но выбор не сохранён: {}",
                     display_name(wanted.tone), *error);
}

static Message save_terminal_font(const PersistentAppearance& wanted) {
  std::string path = font_path(wanted.dir);
  // Face and ligatures go together, whichever was chosen, so both replace what another client has
  // saved.
  Result<> saved = change_json_object(
      path, {{"face", json::to_value(wanted.face)}, {"ligatures", wanted.ligatures}}, json::write);
  if (saved) return std::nullopt;
  return fmt::format("Шрифт «{}» действует в этом запуске, но выбор не сохранён: {}",
                     display_name(wanted.face), not_written(path, saved.error()));
}

AppearanceSave set_font_size(PersistentAppearance& appearance, float size) {
  // Bounded before it's copied for saving, so the running app and the file get the same size.
  appearance.font_size = kept_size(size);
  // Holds a copy, not a reference: the save may run after the caller has changed or dropped its
  // object, and it writes what was chosen at this call. Nothing reaches the disk until it's run.
  return {AppearanceSave::FontSize, [wanted = appearance] { return save_font_size(wanted); }};
}

AppearanceSave set_tone(PersistentAppearance& appearance, Tone tone) {
  appearance.tone = tone;
  return {AppearanceSave::Tone, [wanted = appearance] { return save_tone(wanted); }};
}

AppearanceSave set_terminal_font(PersistentAppearance& appearance, bool ligatures, Face face) {
  appearance.ligatures = ligatures;
  appearance.face = face;
  return {AppearanceSave::TerminalFont,
          [wanted = appearance] { return save_terminal_font(wanted); }};
}

}  // namespace corvel
