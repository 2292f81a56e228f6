#include <gtest/gtest.h>

#include "platform/desktop/display_settings.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

/// As the desktop's settings manager does it.
void publish_theme(const std::string& name) {
  const auto number = [](uint32_t value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  };
  std::string settings = number(0) + number(1) + number(1) + std::string("\x01\0\x0D\0", 4) +
                         "Net/ThemeName" + std::string(3, '\0') + number(1) +
                         number(static_cast<uint32_t>(name.size())) + name;
  settings.resize((settings.size() + 3) / 4 * 4);

  ::Display* display = x11()->display;
  static const XWindow manager = XCreateSimpleWindow(display, x11()->root, 0, 0, 1, 1, 0, 0, 0);
  const Atom property = x11()->atoms._XSETTINGS_SETTINGS;
  XChangeProperty(display, manager, property, property, 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(settings.data()),
                  static_cast<int>(settings.size()));
  XSetSelectionOwner(display, XInternAtom(display, "_XSETTINGS_S0", false), manager, CurrentTime);
  display_settings_changed();
}

TEST(UISettings, FollowTheThemeOfTheDesktop) {
  ASSERT_TRUE(connect_to_display());
  struct Case {
    const char* theme;
    bool is_dark;
    bool high_contrast;
  };
  for (const Case& c :
       {Case{"Adwaita", false, false}, Case{"Adwaita-dark", true, false},
        Case{"HighContrast", false, true}, Case{"HighContrastInverse", true, true}}) {
    publish_theme(c.theme);
    EXPECT_EQ(ui_settings().foreground()->red, c.is_dark ? 0xFF : 0) << c.theme;
    EXPECT_EQ(ui_settings().high_contrast().value(), c.high_contrast) << c.theme;
    EXPECT_EQ(GetSysColor(COLOR_WINDOW), c.is_dark ? 0u : 0xFFFFFFu) << c.theme;
    EXPECT_EQ(GetSysColor(COLOR_WINDOWTEXT), c.is_dark ? 0xFFFFFFu : 0u) << c.theme;
    EXPECT_EQ(GetSysColor(COLOR_HIGHLIGHTTEXT), GetSysColor(COLOR_WINDOW)) << c.theme;
  }
}

}  // namespace
}  // namespace platform
