/*
 * Reads the display settings from the X server, keeps them, and tells the windows what changed.
 * Two sources are merged: the property of the settings manager's window, then the dpi among the X
 * resources, which wins. The result stays in `known_settings` until display_settings_changed drops
 * it, reads again and compares old with new. A new dpi reaches the windows through the queue, with
 * a suggested rectangle scaled and fitted to the monitor.
 */
#include "platform/desktop/display_settings.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>
#include <optional>
#include <utility>

#include "platform/desktop/monitors.h"
#include "platform/desktop/native_window.h"
#include "platform/desktop/queue.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/window_record.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

// Empty means that the next call of display_settings reads from the server.
std::optional<DisplaySettings> known_settings;

/// Scales beyond these are mistakes of a settings file.
UINT sane_dpi(double dpi) {
  // 143.6 becomes 144, while 0, 1000 and NaN become 96, as they fail the comparison.
  return dpi >= 48 && dpi <= 768 ? static_cast<UINT>(std::lround(dpi)) : 96;
}

/// "Xft.dpi:<tab>144", one line of many.
std::optional<double> dpi_resource() {
  std::string resources = read_bytes(x11()->root, x11()->atoms.RESOURCE_MANAGER, XA_STRING);
  // The newline in the search keeps out names that merely end in "Xft.dpi:". The first line has
  // none before it and is checked separately.
  size_t at = resources.starts_with("Xft.dpi:") ? 0 : resources.find("\nXft.dpi:");
  if (at == resources.npos) return std::nullopt;
  // From the start of the name, 8 is just past the colon; from a newline it is the colon itself.
  // Both lie before the digits, which are searched because from_chars skips no tab or space.
  at = resources.find_first_of("0123456789", at + 8);
  if (at == resources.npos) return std::nullopt;
  double dpi = 0;
  std::from_chars(resources.data() + at, resources.data() + resources.size(), dpi);
  return dpi;
}

DisplaySettings read_settings() {
  DisplaySettings settings;
  if (!x11()) return settings;
  UINT enlargement = 1;
  if (unsigned long owner = settings_owner()) {
    Atom property = x11()->atoms._XSETTINGS_SETTINGS;
    enlargement = read_published_settings(read_bytes(owner, property, property), settings);
  }
  // The resource replaces the published dpi, and the enlargement comes last so that it applies to
  // either: 96 with a factor of 2 gives 192. The product is checked again, as it can leave the
  // range.
  if (std::optional<double> dpi = dpi_resource()) settings.dpi = sane_dpi(*dpi);
  settings.dpi = sane_dpi(settings.dpi * enlargement);
  return settings;
}

// Keeps the upper left corner and scales the size: a width of 800 from 96 to 144 dpi becomes 1200.
// Computing in double avoids overflow and the loss of fractions before rounding.
RECT scaled_around_origin(const RECT& rect, UINT from, UINT to) {
  auto scaled = [&](LONG length) {
    return static_cast<LONG>(std::lround(double{1} * length * to / from));
  };
  return {rect.left, rect.top, rect.left + scaled(width_of(rect)),
          rect.top + scaled(height_of(rect))};
}

/// No larger than the monitor's work area leaves room for, and inside of it.
RECT fitted(const RECT& rect, const WindowRecord& window) {
  MONITORINFOEXW monitor;
  if (!GetMonitorInfoW(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONEAREST), &monitor))
    return rect;
  FrameSize frame = frame_around(window);
  auto fit = [](LONG begin, LONG length, LONG first, LONG last) {
    // The length shrinks to the room there is, at least 1, then the start moves. With room from 0
    // to 1920, a start of 1500 and a length of 800 become 1120 to 1920. The outer max lets the
    // left or upper edge win when both can't be kept.
    length = std::min(length, std::max(last - first, 1));
    begin = std::max(std::min(begin, last - length), first);
    return std::pair(begin, begin + length);
  };
  const RECT& work = monitor.rcWork;
  // `rect` excludes the frame, so the room is the work area less the frame's sides.
  auto [left, right] =
      fit(rect.left, width_of(rect), work.left + frame.left, work.right - frame.right);
  auto [top, bottom] =
      fit(rect.top, height_of(rect), work.top + frame.top, work.bottom - frame.bottom);
  return {left, top, right, bottom};
}

// Takes values off the front of `bytes`, which must outlive it and the texts it returns. After the
// first read beyond the end, further ones give zero or an empty text, so callers can check `ok`
// late.
class Reader {
 public:
  explicit Reader(std::string_view bytes) : left_(bytes) {}

  bool ok() const { return ok_; }
  template <class T>
  T number() {
    T value{};
    // Copied, because the bytes needn't be aligned for T.
    if (std::string_view bytes = take(sizeof value); ok_)
      std::memcpy(&value, bytes.data(), sizeof value);
    return value;
  }
  std::string_view text(size_t size) {
    std::string_view bytes = take(size);
    // Texts are padded to a multiple of four: 13 bytes are followed by 3 more, 16 by none.
    take((4 - size % 4) % 4);
    return bytes;
  }

 private:
  std::string_view take(size_t size) {
    if (size > left_.size()) ok_ = false;
    if (!ok_) return {};
    std::string_view bytes = left_.substr(0, size);
    left_.remove_prefix(size);
    return bytes;
  }

  std::string_view left_;
  bool ok_ = true;
};

}  // namespace

UINT read_published_settings(std::string_view bytes, DisplaySettings& settings) {
  enum Type : uint8_t { Integer, Text, Color };
  Reader reader(bytes);
  // In the publisher's byte order, which is ours unless the display is far away.
  if (reader.number<uint32_t>() & 0xFF) return 1;
  reader.number<uint32_t>();
  auto count = reader.number<uint32_t>();
  UINT enlargement = 1;
  bool dpi_has_it = false;  // as on GNOME and KDE
  // `count` comes from the property and may promise more than there is; `ok` ends the loop where
  // the bytes do.
  for (uint32_t i = 0; i < count && reader.ok(); ++i) {
    auto type = reader.number<uint8_t>();
    reader.number<uint8_t>();
    std::string_view name = reader.text(reader.number<uint16_t>());
    reader.number<uint32_t>();
    if (type == Text) {
      std::string_view text = reader.text(reader.number<uint32_t>());
      if (name == "Net/ThemeName") settings.theme = text;
      if (name == "Gtk/FontName") settings.font = text;
    } else if (type == Integer) {
      auto value = reader.number<int32_t>();
      if (!reader.ok() || value <= 0) continue;
      // Published in 1024ths of a dpi: 147456 stands for 144.
      if (name == "Xft/DPI") settings.dpi = sane_dpi(value / 1024.0);
      if (name == "Gdk/WindowScalingFactor") enlargement = static_cast<UINT>(value);
      if (name == "Gdk/UnscaledDPI") dpi_has_it = true;
      if (name == "Net/DoubleClickTime") settings.double_click_ms = static_cast<UINT>(value);
      if (name == "Net/DoubleClickDistance") settings.double_click_distance = value;
      if (name == "Net/DndDragThreshold") settings.drag_threshold = value;
    } else {
      // A colour is four numbers of 16 bits. They are consumed though unused, because the next
      // setting begins right after them.
      reader.number<uint64_t>();
    }
  }
  // Decided after the loop, so the order of the settings doesn't matter.
  return dpi_has_it ? 1 : enlargement;
}

unsigned long settings_owner() {
  // The name contains the screen's number, "_XSETTINGS_S0" for the first. The atom is looked up
  // once, then kept.
  static const Atom selection =
      XInternAtom(x11()->display,
                  ("_XSETTINGS_S" + std::to_string(DefaultScreen(x11()->display))).c_str(), false);
  return XGetSelectionOwner(x11()->display, selection);
}

void watch_display_settings() {
  // Property changes announce new settings; the structure events tell when the owner's window is
  // destroyed.
  if (unsigned long owner = settings_owner())
    XSelectInput(x11()->display, owner, PropertyChangeMask | StructureNotifyMask);
}

const DisplaySettings& display_settings() {
  if (!known_settings) known_settings = read_settings();
  return *known_settings;
}

void tell_setting_changed(WPARAM what, const char* section) {
  for (const WindowRef& window : all_windows()) {
    // The message carries the pointer, not a copy of the text, so `section` has to live until the
    // windows have handled it. String literals do.
    if (window->native)
      tell_later(*window, WM_SETTINGCHANGE, what, reinterpret_cast<LPARAM>(section));
  }
}

void display_settings_changed() {
  // A copy, because the reset destroys what the reference points to.
  DisplaySettings before = display_settings();
  known_settings.reset();
  const DisplaySettings& now = display_settings();

  if (now.theme != before.theme) tell_setting_changed(0, "ImmersiveColorSet");
  if (now.double_click_ms != before.double_click_ms) tell_setting_changed(SPI_SETDOUBLECLICKTIME);
  if (now.double_click_distance != before.double_click_distance) {
    tell_setting_changed(SPI_SETDOUBLECLKWIDTH);
    tell_setting_changed(SPI_SETDOUBLECLKHEIGHT);
  }
  if (now.dpi == before.dpi) return;
  for (const WindowRef& window : all_windows()) {
    if (!window->native) continue;
    // Captures the handle rather than the window, which may be gone when its turn comes.
    queue().notify([handle = window->handle, from = before.dpi, to = now.dpi] {
      WindowRef window = find_window(handle);
      if (!window) return;
      if (window->zoomed) {
        // The rectangle to which a maximized window returns is scaled too, or restoring it would
        // bring back the size for the old dpi.
        window->normal = fitted(scaled_around_origin(window->normal, from, to), *window);
        window->normal_rescaled = true;
      }
      RECT suggested = fitted(scaled_around_origin(window->rect, from, to), *window);
      // Both halves of the parameter hold the dpi, so 144 is sent as 0x00900090. `suggested` is a
      // local, valid for the duration of this call.
      call_window(*window, WM_DPICHANGED, to | WPARAM{to} << 16,
                  reinterpret_cast<LPARAM>(&suggested));
    });
  }
}

}  // namespace platform
