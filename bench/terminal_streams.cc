/*
 * Makes terminal output of a chosen kind by repeating one step function until the size is reached.
 * The steps append whole lines or whole screen actions through a Writer, which holds both the text
 * and the random generator. The size is checked only between steps, so a stream may run over but
 * never stops inside a sequence. The order of the draws is part of the result: one more or one
 * fewer changes the bytes after it.
 */
#include "bench/terminal_streams.h"

#include <fmt/format.h>

#include <iterator>
#include <random>
#include <span>

namespace bench {
namespace {

constexpr int columns = 80;
constexpr int lines = 24;

/// Writes a stream piece by piece. The distributions of the standard library differ
/// between implementations, so numbers come from the generator alone.
class Writer {
 public:
  // The spare room takes the overshoot of the last step. The longest true colour line has 80 cells
  // of up to 41 bytes and 6 at its end, 3,286 in all.
  Writer(size_t size, uint32_t seed) : size_(size), random_(seed) { out_.reserve(size + 4096); }

  bool is_full() const { return out_.size() >= size_; }
  std::string take() { return std::move(out_); }

  /// A number from `low` to `high`.
  int number(int low, int high) {
    // Both ends are included: 16 to 255 takes the remainder of 240. Equal ends give that number
    // but still use up a draw.
    return low + static_cast<int>(random_() % static_cast<unsigned>(high - low + 1));
  }
  std::string_view one_of(std::span<const std::string_view> texts) {
    return texts[random_() % texts.size()];
  }

  void text(std::string_view text) { out_ += text; }
  /// CSI, random numbers from the ranges, one after the other, and `end`.
  void csi(std::initializer_list<std::pair<int, int>> ranges, std::string_view end) {
    out_ += "\x1b[";
    for (const auto& [low, high] : ranges) {
      // The text ends with a bracket only before the first number, so semicolons come between
      // numbers alone. The ranges 38, 5 and 16 to 255 may give `38;5;123`.
      if (!out_.ends_with('[')) out_ += ';';
      fmt::format_to(std::back_inserter(out_), "{}", number(low, high));
    }
    out_ += end;
  }

  void word() {
    static constexpr std::string_view words[] = {
        "the",    "terminal", "draws",  "a",     "line",   "of",        "text;",    "and",
        "error:", "warning",  "build",  "/usr/", "lib.so", "0x7ffe12",  "12:45:07", "[info]",
        "main()", "return",   "status", "->",    "42",     "connected", "packet",   "I/O,"};
    text(one_of(words));
  }

 private:
  size_t size_;
  std::mt19937 random_;
  std::string out_;
};

void write_plain_line(Writer& w) {
  // The count is drawn once, before the loop; 0 gives an empty line.
  for (int words = w.number(0, 16); words > 0; --words) {
    w.word();
    w.text(" ");
  }
  w.text("\r\n");
}

void write_colour_line(Writer& w) {
  for (int words = w.number(4, 12); words > 0; --words) {
    // In turn: a basic colour, bold with a bright colour, one of the 256 colours past the first
    // 16, and a reset followed by text and background colours.
    switch (w.number(0, 3)) {
      case 0: w.csi({{30, 37}}, "m"); break;
      case 1: w.csi({{1, 1}, {90, 97}}, "m"); break;
      case 2: w.csi({{38, 38}, {5, 5}, {16, 255}}, "m"); break;
      case 3: w.csi({{0, 0}, {30, 37}, {40, 47}}, "m"); break;
    }
    w.word();
    w.text(" ");
  }
  w.text("\x1b[0m\r\n");
}

void write_truecolour_line(Writer& w) {
  for (int cell = 0; cell < columns; ++cell) {
    w.csi({{38, 38}, {2, 2}, {0, 255}, {0, 255}, {0, 255}}, "m");
    // The half block shows the text colour in the lower half of the cell and the background in the
    // upper, so both colours are visible.
    w.csi({{48, 48}, {2, 2}, {0, 255}, {0, 255}, {0, 255}}, "m▄");
  }
  w.text("\x1b[0m\r\n");
}

void write_unicode_line(Writer& w) {
  static constexpr std::string_view words[] = {
      "терминал",      "рисует", "строку", "и",    "быстро",      "端末",    "文字列を",
      "表示する",      "한국어", "텍스트", "café", "naïve",       "e\u0301", "o\u0308u",
      "a\u0323\u0302", "résumé", "😀",     "🚀",   "👩‍💻", "🇩🇪",      "❤️",
      "━━━┓",          "→ λ",    "ok"};
  for (int word = w.number(3, 14); word > 0; --word) {
    w.text(w.one_of(words));
    w.text(" ");
  }
  w.text("\r\n");
}

/// Scrolls some lines up or down, from the region's bottom or top.
void write_region_scroll(Writer& w) {
  // The top stops one line short of the last, so the region has at least the two lines that
  // terminals require: a top of 23 leaves only 24 for the bottom.
  int top = w.number(1, lines - 1);
  int bottom = w.number(top + 1, lines);
  w.csi({{top, top}, {bottom, bottom}}, "r");
  // A reverse index at the top margin scrolls the region down, a line feed at the bottom margin
  // scrolls it up. Both branches end by giving the region back, so later steps work on the whole
  // screen.
  if (w.number(0, 1) == 0) {
    w.csi({{top, top}}, "H\x1bM\x1b[r");
  } else {
    w.csi({{bottom, bottom}}, "H\n\x1b[r");
  }
}

/// One step of a program that redraws parts of its screen.
void write_fullscreen_step(Writer& w) {
  // Each step begins at an absolute position, wherever the one before left the cursor.
  w.csi({{1, lines}, {1, columns}}, "H");
  switch (w.number(0, 11)) {
    case 0: w.text("\x1b[K"); break;
    case 1: w.csi({{1, 8}}, "P"); break;
    case 2: w.csi({{1, 8}}, "@"); break;
    case 3: w.csi({{1, 20}}, "X"); break;
    case 4: w.csi({{1, 3}}, "L"); break;
    case 5: w.csi({{1, 3}}, "M"); break;
    case 6: write_region_scroll(w); break;
    case 7: w.text("\x1b[7m status line        \x1b[27m"); break;
    case 8:
      w.csi({{1, 5}}, "B");
      w.csi({{1, 9}}, "D");
      w.text("\x1b[2A\x1b[3C");
      break;
    // These attributes stay on through the following steps until a reset such as the next case
    // comes up.
    case 9: w.csi({{1, 1}, {31, 36}}, "m"); break;
    case 10: w.text("\x1b[m"); break;
    case 11: w.text("\r\x1b[2K"); break;
  }
  for (int words = w.number(1, 5); words > 0; --words) {
    w.word();
    w.text(" ");
  }
}

}  // namespace

std::string make_terminal_stream(TerminalStream kind, size_t size, uint32_t seed) {
  // Indexed by the value of the kind, so the order has to be that of TerminalStream.
  static constexpr void (*steps[])(Writer&) = {write_plain_line, write_colour_line,
                                               write_truecolour_line, write_unicode_line,
                                               write_fullscreen_step};
  Writer writer(size, seed);
  while (!writer.is_full()) steps[static_cast<size_t>(kind)](writer);
  return writer.take();
}

}  // namespace bench
