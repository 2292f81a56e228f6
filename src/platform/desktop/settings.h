// The user's settings, as far as windows follow them: measures, colours, the
// wheel, double clicks, light or dark.
#pragma once
#include <atomic>
#include <string>

#include "platform/desktop/types.h"

namespace platform {

inline constexpr int SM_CXFRAME = 32;
inline constexpr int SM_CYFRAME = 33;
inline constexpr int SM_CXDOUBLECLK = 36;
inline constexpr int SM_CYDOUBLECLK = 37;
inline constexpr int SM_CXDRAG = 68;
inline constexpr int SM_CYDRAG = 69;
inline constexpr int SM_CXPADDEDBORDER = 92;
inline constexpr int SM_REMOTESESSION = 0x1000;
inline constexpr int SM_REMOTECONTROL = 0x2001;
/// Frames have no size here (window.h): their measures are 0.
int GetSystemMetrics(int index);
int GetSystemMetricsForDpi(int index, UINT dpi);
UINT GetDoubleClickTime();

inline constexpr UINT SPI_GETHIGHCONTRAST = 0x42;
inline constexpr UINT SPI_GETWHEELSCROLLLINES = 0x68;
inline constexpr UINT SPI_GETWHEELSCROLLCHARS = 0x6C;
// What changed, in WM_SETTINGCHANGE.
inline constexpr UINT SPI_SETDOUBLECLKWIDTH = 0x1D;
inline constexpr UINT SPI_SETDOUBLECLKHEIGHT = 0x1E;
inline constexpr UINT SPI_SETDOUBLECLICKTIME = 0x20;
inline constexpr UINT SPI_SETWORKAREA = 0x2F;
inline constexpr UINT SPI_SETWHEELSCROLLLINES = 0x69;
inline constexpr UINT SPI_SETWHEELSCROLLCHARS = 0x6D;

inline constexpr DWORD HCF_HIGHCONTRASTON = 1;
struct HIGHCONTRASTW {
  UINT cbSize = sizeof(HIGHCONTRASTW);
  DWORD dwFlags = 0;
  const char* lpszDefaultScheme = nullptr;
};

/// `size` and `save` are ignored.
BOOL SystemParametersInfoW(UINT what, UINT size, void* value, UINT save);

/// The font of the desktop's own texts ("Cantarell"); empty where it names none.
std::string desktop_font_family();

inline constexpr int COLOR_WINDOW = 5;
inline constexpr int COLOR_WINDOWTEXT = 8;
inline constexpr int COLOR_HIGHLIGHT = 13;
inline constexpr int COLOR_HIGHLIGHTTEXT = 14;
/// 0x00BBGGRR
DWORD GetSysColor(int index);

inline constexpr DWORD ABM_GETSTATE = 4;
inline constexpr DWORD ABM_GETTASKBARPOS = 5;
inline constexpr std::uintptr_t ABS_AUTOHIDE = 1;
struct APPBARDATA {
  DWORD cbSize = sizeof(APPBARDATA);
  RECT rc{};
};
/// The desktop's panels see to themselves: none hides in a way that windows have to allow for.
std::uintptr_t SHAppBarMessage(DWORD message, APPBARDATA* data);

struct OSVERSIONINFOW {
  DWORD dwMajorVersion = 0;
  DWORD dwMinorVersion = 0;
  DWORD dwBuildNumber = 0;
};
/// The Windows whose behaviour this layer gives: 0 for success.
LONG RtlGetVersion(OSVERSIONINFOW* version);

/// Light or dark, and how much movement and transparency the user wants.
class UISettings {
 public:
  static std::atomic<UISettings*> in_force;

  struct Color {
    uint8_t red, green, blue;
  };

  constexpr UISettings() = default;
  virtual ~UISettings() = default;

  virtual base::Result<Color> foreground();
  virtual base::Result<bool> auto_hide_scroll_bars();
  virtual base::Result<bool> transparency_effects();
  virtual base::Result<bool> high_contrast();
};

inline UISettings& ui_settings() {
  return *UISettings::in_force;
}

}  // namespace platform
