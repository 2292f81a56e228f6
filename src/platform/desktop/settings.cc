/*
 * Answers the Windows-named questions about measures, colours and contrast from two sources,
 * display_settings() and color_scheme(). Both are asked anew on each call and nothing is kept
 * here, so a change on the desktop shows with the next question. Colours hang on is_dark(), which
 * weighs the theme's name against the user's wish. The contrast flag goes through ui_settings()
 * instead, so an object put into in_force changes that answer but not GetSysColor().
 */
#include "platform/desktop/settings.h"

#include <string_view>

#include "base/ascii.h"
#include "platform/desktop/color_scheme.h"
#include "platform/desktop/display_settings.h"

namespace platform {
namespace {

// Finds a part of the name, whatever its case: "Adwaita-dark" is called "dark". `what` has to be
// in lower case.
bool theme_is_called(std::string_view what) {
  return base::to_ascii_lower(display_settings().theme).contains(what);
}

/// A theme for high contrast is what it is: "HighContrast" black on white, "HighContrastInverse"
/// the other way round. Otherwise the user's wish counts, and the theme where none is known.
bool is_dark() {
  if (theme_is_called("highcontrast")) return theme_is_called("inverse");
  const ColorScheme wanted = color_scheme();
  return wanted == ColorScheme::Any ? theme_is_called("dark") : wanted == ColorScheme::Dark;
}

}  // namespace

// Both are set up at compile time, so ui_settings() already works while other globals are being
// constructed.
constinit UISettings the_settings;
std::atomic<UISettings*> UISettings::in_force = &the_settings;

base::Result<UISettings::Color> UISettings::foreground() {
  return is_dark() ? Color{255, 255, 255} : Color{0, 0, 0};
}

base::Result<bool> UISettings::auto_hide_scroll_bars() {
  return true;
}

base::Result<bool> UISettings::transparency_effects() {
  return true;
}

base::Result<bool> UISettings::high_contrast() {
  return theme_is_called("highcontrast");
}

int GetSystemMetrics(int index) {
  return GetSystemMetricsForDpi(index, display_settings().dpi);
}

int GetSystemMetricsForDpi(int index, UINT dpi) {
  // Multiplies before it divides, so that only the end result is cut: 5 at 120 dpi is 600 / 96 =
  // 6.
  auto scaled = [&](int length) { return static_cast<int>(length * dpi / 96); };
  switch (index) {
    case SM_CXDOUBLECLK:
    case SM_CYDOUBLECLK: return scaled(display_settings().double_click_distance);
    case SM_CXDRAG:
    case SM_CYDRAG: return scaled(display_settings().drag_threshold);
  }
  return 0;
}

UINT GetDoubleClickTime() {
  return display_settings().double_click_ms;
}

BOOL SystemParametersInfoW(UINT what, UINT, void* value, UINT) {
  switch (what) {
    case SPI_GETWHEELSCROLLLINES:
    case SPI_GETWHEELSCROLLCHARS: *static_cast<UINT*>(value) = 3; return true;
    case SPI_GETHIGHCONTRAST: {
      base::Result<bool> on = ui_settings().high_contrast();
      if (!on) {
        SetLastError(ERROR_GEN_FAILURE);
        return false;
      }
      // Only the flags are written; the caller's other fields stay as they were.
      static_cast<HIGHCONTRASTW*>(value)->dwFlags = *on ? HCF_HIGHCONTRASTON : 0;
      return true;
    }
  }
  SetLastError(ERROR_INVALID_PARAMETER);
  return false;
}

std::string desktop_font_family() {
  // "Cantarell 11": the last word is the size.
  const std::string& font = display_settings().font;
  // Cuts at the last space, so "Noto Sans 10" keeps its first one. Without a space rfind gives
  // npos, and the whole text is returned.
  return font.substr(0, font.rfind(' '));
}

DWORD GetSysColor(int index) {
  constexpr DWORD white = 0xFFFFFF;
  constexpr DWORD black = 0;
  // Blue comes first: FF blue, EB green, 1A red.
  constexpr DWORD cyan = 0xFFEB1A;
  constexpr DWORD violet = 0x6E0037;
  const bool dark = is_dark();
  switch (index) {
    case COLOR_WINDOWTEXT: return dark ? white : black;
    case COLOR_HIGHLIGHT: return dark ? cyan : violet;
    case COLOR_HIGHLIGHTTEXT: return dark ? black : white;
  }
  return dark ? black : white;
}

std::uintptr_t SHAppBarMessage(DWORD, APPBARDATA*) {
  return 0;
}

LONG RtlGetVersion(OSVERSIONINFOW* version) {
  *version = {10, 0, 22631};
  return 0;
}

}  // namespace platform
