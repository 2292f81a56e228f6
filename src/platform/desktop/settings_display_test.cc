/*
 * Checks light, dark and high contrast on a real X display, with a bus and a portal that belong to
 * the test. The theme's name reaches the layer through the XSETTINGS property that publish_theme()
 * writes, the user's wish through the portal's color_scheme. The theme counts as soon as
 * publish_theme() returns, while the portal's answer arrives later and has to be waited for.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <string_view>
#include <utility>

#include "platform/desktop/color_scheme.h"
#include "platform/desktop/display_settings.h"
#include "platform/desktop/robot/portal.h"
#include "platform/desktop/robot/test_window.h"
#include "platform/desktop/settings.h"
#include "platform/desktop/x11.h"

namespace platform {
namespace {

/// As the desktop's settings manager does it.
void publish_theme(const std::string& name) {
  // The number's bytes as they lie in memory. The leading 0 in the settings announces the lowest
  // byte first, which fits a little-endian machine.
  const auto number = [](uint32_t value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  };
  // Byte order, serial and a count of one setting; then its type (1 is a string) and the length of
  // its name, 0x0D = 13. Three zeros fill the name up to 16 bytes. A serial, the value's length
  // and the value follow.
  std::string settings = number(0) + number(1) + number(1) + std::string("\x01\0\x0D\0", 4) +
                         "Net/ThemeName" + std::string(3, '\0') + number(1) +
                         number(static_cast<uint32_t>(name.size())) + name;
  // Values are filled up to four bytes as well: with "Adwaita" 47 bytes become 48.
  settings.resize((settings.size() + 3) / 4 * 4);

  ::Display* display = x11()->display;
  // Made once and kept, because it has to go on owning the selection and the property between
  // calls.
  static const XWindow manager = XCreateSimpleWindow(display, x11()->root, 0, 0, 1, 1, 0, 0, 0);
  const Atom property = x11()->atoms._XSETTINGS_SETTINGS;
  XChangeProperty(display, manager, property, property, 8, PropModeReplace,
                  reinterpret_cast<const unsigned char*>(settings.data()),
                  static_cast<int>(settings.size()));
  // Owning this selection is what makes the window the settings manager of screen 0. The property
  // is written before, so whoever finds the owner finds the settings too.
  XSetSelectionOwner(display, XInternAtom(display, "_XSETTINGS_S0", false), manager, CurrentTime);
  display_settings_changed();
}

/// A desktop with a portal, and the client's windows on it.
struct Desktop {
  // The members exist before this body runs, so the portal is already there when the following
  // starts.
  Desktop() {
    setenv("DBUS_SESSION_BUS_ADDRESS", bus.address().c_str(), true);
    follow_color_scheme();
  }
  ~Desktop() {
    // Has to end before the members go: the portal and its bus are destroyed right after this
    // body.
    stop_following_color_scheme();
    unsetenv("DBUS_SESSION_BUS_ADDRESS");
  }

  TestWindow window;
  robot::MessageBus bus;
  robot::Portal portal{bus.address()};
};

TEST(UISettings, FollowTheColorsOfTheDesktop) {
  Desktop desktop;
  struct Case {
    const char* theme;
    uint32_t scheme;
    bool is_dark;
    bool high_contrast;
  };
  // Scheme 0 is no wish, 1 dark, 2 light. "Adwaita-dark" is dark with 0 but light with 2, and the
  // two high contrast themes go against the wish on purpose.
  for (const Case& c :
       {Case{"Adwaita", 0, false, false}, Case{"Adwaita-dark", 0, true, false},
        Case{"Adwaita", 1, true, false}, Case{"Adwaita-dark", 2, false, false},
        Case{"HighContrast", 1, false, true}, Case{"HighContrastInverse", 2, true, true}}) {
    SCOPED_TRACE(testing::Message() << c.theme << " " << c.scheme);
    publish_theme(c.theme);
    desktop.portal.color_scheme = c.scheme;
    EXPECT_TRUE(robot::wait([&] { return color_scheme() == static_cast<ColorScheme>(c.scheme); }));
    EXPECT_EQ(ui_settings().foreground()->red, c.is_dark ? 0xFF : 0);
    EXPECT_EQ(ui_settings().high_contrast().value(), c.high_contrast);
    EXPECT_EQ(GetSysColor(COLOR_WINDOW), c.is_dark ? 0u : 0xFFFFFFu);
    EXPECT_EQ(GetSysColor(COLOR_WINDOWTEXT), c.is_dark ? 0xFFFFFFu : 0u);
    EXPECT_EQ(GetSysColor(COLOR_HIGHLIGHTTEXT), GetSysColor(COLOR_WINDOW));
  }
}

TEST(UISettings, TellWindowsWhetherTheDesktopIsDark) {
  Desktop desktop;
  publish_theme("Adwaita");
  bool is_news = false;
  desktop.window.answers[WM_SETTINGCHANGE] = [&](const MSG& message) {
    auto* section = reinterpret_cast<const char*>(message.lParam);
    // Other settings send this message too, with another section or none. The flag stays set until
    // is_told() takes it.
    is_news |= section && section == std::string_view("ImmersiveColorSet");
    return 0;
  };
  auto is_told = [&](uint8_t text) {
    return robot::wait(
        [&] { return std::exchange(is_news, false) && ui_settings().foreground()->red == text; });
  };
  desktop.portal.color_scheme = 1;
  EXPECT_TRUE(is_told(0xFF));
  desktop.portal.color_scheme = 0;
  EXPECT_TRUE(is_told(0));
  // Whoever starts in the evening is told, too.
  stop_following_color_scheme();
  // Changed while nobody follows: no signal can bring it, so the start itself has to ask and tell.
  desktop.portal.color_scheme = 1;
  follow_color_scheme();
  EXPECT_TRUE(is_told(0xFF));
}

TEST(UISettings, AreThereAlsoWhereThePortalHangs) {
  Desktop desktop;
  stop_following_color_scheme();
  // Set before the following starts, so that its first question already gets no answer. The theme
  // has to decide then.
  desktop.portal.hangs = true;
  publish_theme("Adwaita-dark");
  follow_color_scheme();
  robot::settle();
  EXPECT_EQ(ui_settings().foreground()->red, 0xFF);
}

}  // namespace
}  // namespace platform
