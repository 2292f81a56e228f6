// For tests: output as wild programs write it, from a seed.
#pragma once
#include <fmt/format.h>

#include <random>
#include <string>
#include <string_view>

namespace brindle_terminal {

// `count` is the number of pieces, not of bytes; with 0 or less the result is empty. The generator
// is local, so earlier calls have no influence on what a seed gives.
inline std::string random_output(unsigned seed, int count) {
  // Pieces are joined without regard to each other. Some are unfinished on purpose, such as
  // "\x1b[?" or the first two bytes of a character that needs three, so the next piece lands
  // inside them. "\r\n" is listed twice and comes up twice as often. Adding or removing an entry
  // changes the output of practically every seed. Literals are split where the next letter or
  // digit would count as part of the hex escape, as in "\x1b" "7".
  constexpr std::string_view fixed[] = {"\r\n",
                                        "\r\n",
                                        "\n",
                                        "\t",
                                        "\b",
                                        "\x1b"
                                        "7",
                                        "\x1b"
                                        "8",
                                        "\x1bM",
                                        "\x1b"
                                        "D",
                                        "\x1b"
                                        "E",
                                        "\x1bH",
                                        "\x1b#8",
                                        "\x1b(0",
                                        "\x1b(B",
                                        "\x0e",
                                        "\x0f",
                                        "\x1b[?7l",
                                        "\x1b[?7h",
                                        "\x1b[4h",
                                        "\x1b[4l",
                                        "\x1b[?6h",
                                        "\x1b[?6l",
                                        "\x1b[?1049h",
                                        "\x1b[?1049l",
                                        "\x1b[?2026h",
                                        "\x1b[?2026l",
                                        "\x1b[r",
                                        "\x1b[m",
                                        "\x1b[1;4;31m",
                                        "\x1b[48;5;7m",
                                        "\x1b[38:2::10:20:30m",
                                        "\x1b[58;5;3m",
                                        "\x1b]8;;u:1\x07",
                                        "\x1b]8;;\x1b\\",
                                        "\x1b]0;title\x07",
                                        "\x1b]133;A\x07",
                                        "\x1b[3J",
                                        "\x1b"
                                        "c",
                                        "\x1bP1;2qdata\x1b\\",
                                        "\xff",
                                        "\xe2\x82",
                                        "\x9b",
                                        "\x1b[?",
                                        "\x18",
                                        "text ",
                                        "a long run of plain text that reaches far ",
                                        "端末",
                                        "字",
                                        "é",
                                        "e\u0301",
                                        "🙂",
                                        "👩\u200D👦",
                                        "привет "};
  // The last letters of sequences with two numbers. Those for modes and looks, h, l and m, aren't
  // here; they come from the table above with fitting numbers.
  constexpr std::string_view finals = "@ABCDEFGHIJKLMPSTXZbdfgr";
  std::minstd_rand random(seed);
  std::string output;
  for (; count > 0; --count) {
    // About two pieces in three come from the table, the rest are made up.
    if (random() % 3 != 0) {
      output += fixed[random() % std::size(fixed)];
    } else {
      // The numbers run from 0 to 11 and from 0 to 29, so on a screen of 20 by 6 they often point
      // past the edge, and 0 is tried as well.
      output += fmt::format("\x1b[{};{}{}", random() % 12, random() % 30,
                            finals[random() % finals.size()]);
    }
  }
  return output;
}

}  // namespace brindle_terminal
