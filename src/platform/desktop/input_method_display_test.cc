#include <gmock/gmock.h>

#include <cstdlib>

#include "platform/desktop/input_method.h"
#include "platform/desktop/robot/robot.h"
#include "platform/desktop/robot/test_window.h"
#include "testing/temp_folder.h"

// libX11 forgets some memory when an input method dies.
extern "C" const char* __lsan_default_suppressions() {
  return "leak:libX11";
}

namespace platform {
namespace {

using robot::run;
using robot::settle;
using robot::wait;

// Read when the first window is made, whichever test does that.
const int environment = setenv("XMODIFIERS", "@im=fcitx", true);

TEST(InputMethod, ComposesInTheWindow) {
  testing::TempFolder home;
  ASSERT_EQ(environment, 0);
  run("mkdir", {"-p", home / "fcitx5/conf"});
  testing::write_file(home / "fcitx5/conf/xim.conf", "UseOnTheSpot=True\n");
  testing::write_file(home / "fcitx5/profile",
                      "[Groups/0]\nName=Default\nDefault Layout=us\nDefaultIM=hangul\n"
                      "[Groups/0/Items/0]\nName=keyboard-us\n[Groups/0/Items/1]\nName=hangul\n"
                      "[GroupOrder]\n0=Default\n");
  std::string composed, result;
  LONG caret = -1;
  TestWindow window;
  window.answers[WM_IME_COMPOSITION] = [&](const MSG& message) {
    HIMC context = ImmGetContext(message.hwnd);
    auto read = [&](LPARAM what) {
      LONG size = ImmGetCompositionStringW(context, static_cast<DWORD>(what), nullptr, 0);
      std::string text(static_cast<size_t>(std::max(size, 0)), '\0');
      ImmGetCompositionStringW(context, static_cast<DWORD>(what), text.data(),
                               static_cast<DWORD>(text.size()));
      return text;
    };
    composed = message.lParam & GCS_COMPSTR ? read(GCS_COMPSTR) : "";
    if (message.lParam & GCS_RESULTSTR) result += read(GCS_RESULTSTR);
    if (message.lParam & GCS_CURSORPOS)
      caret = ImmGetCompositionStringW(context, GCS_CURSORPOS, nullptr, 0);
    return 0;
  };
  // Telling it keeps the thread busy while the input method goes on.
  window.answers[WM_IME_STARTCOMPOSITION] = [&, x = LONG{0}](const MSG& message) mutable {
    COMPOSITIONFORM place{.dwStyle = CFS_POINT, .ptCurrentPos = {++x, 20}};
    EXPECT_TRUE(ImmSetCompositionWindow(ImmGetContext(message.hwnd), &place));
    return 0;
  };
  ASSERT_TRUE(window.wait_for_keyboard());
  std::optional<robot::Running> fcitx;
  fcitx.emplace("dbus-run-session", std::vector<std::string>{"--", "fcitx5"},
                std::vector{"HOME=" + home.path(), "XDG_CONFIG_HOME=" + home.path(),
                            "XDG_RUNTIME_DIR=" + home.path()});
  ASSERT_TRUE(
      wait([&] { return ImmGetContext(window.handle) != nullptr; }, std::chrono::seconds(30)));
  settle();

  // Control and the space bar turn it on, or off again. Before it's ready it hands the letter back.
  auto is_handed_back = [&] {
    return std::ranges::any_of(window.seen, [](const MSG& message) {
      return message.message == WM_KEYDOWN && message.wParam == 'R';
    });
  };
  for (int attempt = 0; attempt < 20 && composed.empty(); ++attempt) {
    window.seen.clear();
    run("xdotool", {"keydown", "37", "key", "65", "keyup", "37", "key", "27"});  // r
    wait([&] { return !composed.empty() || is_handed_back(); });
  }
  EXPECT_TRUE(window.got(WM_IME_STARTCOMPOSITION));
  run("xdotool", {"key", "45"});  // k
  EXPECT_TRUE(wait([&] { return composed == "가"; })) << composed;
  EXPECT_GE(caret, 0);
  run("xdotool", {"key", "36"});  // Enter
  EXPECT_TRUE(wait([&] { return result == "가" && composed.empty(); })) << result;
  run("xdotool", {"key", "27"});
  EXPECT_TRUE(wait([&] { return composed == "ㄱ"; })) << "the first letter shows at once";
  run("xdotool", {"key", "Escape"});
  EXPECT_TRUE(wait([&] { return composed.empty(); }));

  // It dies in the middle of a word. Without it, keys come as they are.
  run("xdotool", {"key", "27"});
  EXPECT_TRUE(wait([&] { return composed == "ㄱ"; }));
  window.seen.clear();
  fcitx.reset();
  EXPECT_TRUE(wait([&] { return ImmGetContext(window.handle) == nullptr; }));
  EXPECT_TRUE(wait([&] { return composed.empty() && window.got(WM_IME_ENDCOMPOSITION); }));
  window.seen.clear();
  run("xdotool", {"key", "38"});
  EXPECT_TRUE(wait([&] { return window.got(WM_KEYDOWN); }));
}

}  // namespace
}  // namespace platform
