/*
 * Answers single keys by painting a coloured block at the upper left of the terminal, so that a
 * watcher sees when a key has arrived. The terminal is switched to raw mode first, which hands
 * over each byte at once and without echo. `shown` remembers the colour to change from, and the
 * loop ends when no more input comes.
 */
#include "bench/client/inside.h"

#include <fmt/format.h>
#include <termios.h>
#include <unistd.h>

#include <cstdlib>
#include <string_view>

namespace bench {

static void print(std::string_view text) {
  while (!text.empty()) {
    // May take only a part, so the rest is written in the next round.
    ssize_t count = write(STDOUT_FILENO, text.data(), text.size());
    if (count <= 0) std::exit(1);
    text.remove_prefix(static_cast<size_t>(count));
  }
}

std::string color_block(uint32_t color) {
  // By their numbers in the usual palette, which every terminal knows.
  int number = color == ready_color ? 201 : color == answer_color ? 51 : 46;
  return fmt::format("\033[48;5;{}m      \033[0m", number);
}

int run_inside(const std::string& folder) {
  termios modes{};
  tcgetattr(STDIN_FILENO, &modes);
  cfmakeraw(&modes);
  modes.c_oflag |= OPOST;  // line feeds as usual
  tcsetattr(STDIN_FILENO, TCSANOW, &modes);

  auto show = [](uint32_t color) { print("\033[H" + color_block(color)); };
  uint32_t shown = ready_color;
  print("\033[2J");
  show(shown);
  char key;
  while (read(STDIN_FILENO, &key, 1) == 1) {
    if (key == 'x') {
      shown = shown == ready_color ? answer_color : ready_color;
      show(shown);
    } else if (std::string_view("pcu").contains(key)) {
      std::string command = fmt::format("exec cat '{}/{}'", folder, key);
      if (std::system(command.c_str()) != 0) return 1;
      // No file looks like this.
      print("\033[0m\033[2J\033[H" + color_block(done_color) + color_block(answer_color));
      // The next x then paints `ready_color`.
      shown = answer_color;
    }
  }
  return 0;
}

}  // namespace bench
