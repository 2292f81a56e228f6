// xvfb-run -a -s "-screen 0 1280x800x24 -noreset" paste_picture
//
// From Ctrl+V with a 4K screenshot to its path on the screen, beside the time that cleaning the
// picture takes alone.
#include <fmt/format.h>

#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "base/fatal.h"
#include "bench/client/fast_keys.h"
#include "bench/client/inside.h"
#include "bench/client/own_home.h"
#include "bench/measuring.h"
#include "bench/pictures/screenshot.h"
#include "platform/desktop/robot/clipboard_owner.h"
#include "platform/desktop/robot/screen_watch.h"
#include "platform/image/clipboard_image.h"
#include "platform/os/process_setup.h"

namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

/// Takes pasted paths, and shows another colour after each.
std::string shell_script() {
  // Has to be the exact length of one paste as the shell gets it, including the marks around it,
  // which `?2004h` turns on. If fewer bytes came, `head` would wait on for the rest; if more came,
  // the surplus would count towards the next round.
  constexpr int pasted_bytes = 67;
  // Each turn of the loop takes two pastes, one for each colour, so every paste changes the
  // corner.
  return fmt::format(
      "stty -icanon -echo min 1\nprintf '\\033[?2004h\\033[?25l%s' '{}'\nwhile true; "
      "do\n"
      "head -c {} > /dev/null; printf '\\033[H%s' '{}'\n"
      "head -c {} > /dev/null; printf '\\033[H%s' '{}'\ndone\n",
      bench::color_block(bench::ready_color), pasted_bytes, bench::color_block(bench::answer_color),
      pasted_bytes, bench::color_block(bench::ready_color));
}

}  // namespace

int main() {
  platform::set_up_process();
  const bench::OwnHome home("paste");
  platform::Child brain = home.start_brain(home.write_script("shell", shell_script()));
  platform::Child client = home.start("ondrel-corvel");
  platform::robot::ScreenWatch screen;
  bench::FastKeys keys;
  auto corner = screen.wait_for(bench::ready_color, 20s);
  if (!corner) base::fatal("there is no terminal");
  keys.click(corner->x + 100, corner->y + 100);

  const std::string png = bench::make_screenshot(3840, 2160);
  // Kept to the end of main, since on X11 the owner of a selection hands out its data at every
  // paste.
  const platform::robot::ClipboardOwner clipboard({{"image/png", png}});
  std::this_thread::sleep_for(500ms);
  std::vector<double> pasted, cleaned;
  for (int i = 0; i < 9; ++i) {
    Clock::time_point begin = Clock::now();
    // The result isn't used; only the time counts, taken from the same picture that is pasted
    // next.
    auto image = platform::clipboard_image_from_png(
        {reinterpret_cast<const uint8_t*>(png.data()), png.size()});
    cleaned.push_back(bench::time_since(begin));

    // The colour alternates from round to round, so the loop waits for any change from this one
    // and not for a fixed colour.
    const uint32_t shown = screen.color_at(*corner);
    begin = Clock::now();
    keys.press_with_control('v');
    while (screen.color_at(*corner) == shown) {
      if (Clock::now() - begin > 20s) base::fatal("no path comes");
      std::this_thread::sleep_for(1ms);
    }
    pasted.push_back(bench::time_since(begin));
    std::this_thread::sleep_for(200ms);
  }
  fmt::print("cleaning {:.0f} ms; from Ctrl+V to the path {:.0f} ms: {:.2f} times as long\n",
             bench::median(cleaned), bench::median(pasted),
             bench::median(pasted) / bench::median(cleaned));
  client.kill();
  brain.kill();
}
