// formulas_on_screen
//
// What formulas cost while programs print them: how soon they are seen, whether any is typeset
// twice or turns back into text, and what is left of them when they are gone.
#include <fmt/format.h>

#include <chrono>
#include <string>

#include "bench/measuring.h"
#include "corvel/formulas/view/testing/terminal_page.h"
#include "vantor/elements/fake/shown_view.h"

namespace {

using corvel::TerminalPage;
using Milliseconds = std::chrono::duration<double, std::milli>;

// The search goes on one character after each match, so matches may overlap: "aa" is found twice
// in "aaa".
size_t count_of(std::string_view what, std::string_view text) {
  size_t count = 0;
  for (size_t at = text.find(what); at != std::string_view::npos; at = text.find(what, at + 1))
    ++count;
  return count;
}

class Window {
 public:
  Window() {
    shown_.system->resize({940, 600});
    shown_.draw();
  }

  // Draws before any background work is run here, as a window would while a formula is still being
  // typeset. Call finish() to run that work and see its result.
  void print(std::string_view output) {
    shown_.update([&](TerminalPage& page, auto& cx) {
      page.feed(output);
      cx.notify();
    });
    shown_.draw();
  }
  /// What was begun in the background, and the frame that shows it. Gives the time of the first.
  Milliseconds finish() {
    auto start = std::chrono::steady_clock::now();
    shown_.platform->fake_dispatcher->run();
    // Taken before the draw, so that the time holds the background work alone and not the frame.
    Milliseconds time = std::chrono::steady_clock::now() - start;
    shown_.draw();
    return time;
  }

  // The cache's revision serves as the number of formulas typeset. With 100 different formulas
  // printed, a figure above 100 tells of work done again.
  uint64_t typeset() {
    return shown_.update(
        [](TerminalPage& page, auto&) { return page.typesetting->cache.revision(); });
  }
  // The newline is part of what is searched for, so only entries at the start of a line count.
  size_t formulas_on_screen() { return count_of("\nimage ", shown_.seen()); }
  // Counts closing delimiters in the rows of the page, so a formula that runs over two rows counts
  // once, where it ends.
  size_t formulas_in_text() {
    return shown_.update([](TerminalPage& page, auto&) {
      size_t count = 0;
      for (const headless::ScreenRow& row : page.view->content.rows)
        count += count_of("\\)", corvel::row_text(row));
      return count;
    });
  }
  size_t pictures_in_atlas() const {
    size_t count = 0;
    for (const auto& [key, tile] : shown_.system->atlas->tiles)
      count += std::holds_alternative<vantor::ImageKey>(key);
    return count;
  }

 private:
  vantor::ShownView<TerminalPage> shown_{TerminalPage::Options{.columns = 110, .rows = 26}};
};

void measure_many_at_once() {
  Window window;
  // Hides the cursor.
  std::string output = "\x1b[?25l";
  // Five formulas to a row make ten rows, which fit on the 26 of the page. The number in each
  // differs, so none can be taken from another's result: i = 4 gives k=4 over 6 and ends the first
  // row.
  for (int i = 0; i < 50; ++i)
    output += fmt::format("\\(\\sum_{{k={}}}^n \\frac{{x_k}}{{{}}}\\){}", i, i + 2,
                          i % 5 == 4 ? "\r\n" : " ");
  window.print(output);
  const Milliseconds time = window.finish();
  // The frame is reckoned at 60 a second: 40 ms are 2.4 frames, cut to 2, which gives frame 4.
  // Anything under a frame's time gives frame 2.
  fmt::print("50 formulas at once: typeset in {:.1f} ms, {} of them seen in frame {}\n",
             time.count(), window.formulas_on_screen(),
             2 + static_cast<int>(time.count() * 60 / 1000));
}

void measure_agent() {
  Window window;
  size_t texts = 0;
  int rows_up = 0;
  for (int line = 0; line < 1000; ++line) {
    const std::string text = line % 10 == 5
                                 ? fmt::format("where \\(x_{{{}}}^2\\) is one of them", line)
                                 : "words that say something else";
    // After an update the cursor stands two rows below the text, so the next word goes up 2 and
    // writes the line anew. The first word of a new line goes up only 1, to the empty row, and
    // leaves the finished line alone.
    for (size_t end = 0; end != std::string::npos; rows_up = 2) {
      // After the last word this is npos; substr then gives the whole text, and the loop ends
      // after this pass.
      end = text.find(' ', end + 1);
      // A word more, and the line to type into below it, in one update.
      window.print(fmt::format("\x1b[?2026h\x1b[{}A\r\x1b[J{}\r\n\r\n> {}\x1b[?2026l", rows_up,
                               text.substr(0, end), line));
      window.finish();
      const size_t in_text = window.formulas_in_text();
      const size_t seen = window.formulas_on_screen();
      // The check keeps the unsigned difference from wrapping. The sum is over updates, so a
      // formula that stays text for three of them counts three times.
      if (seen < in_text) texts += in_text - seen;
    }
    rows_up = 1;
  }
  fmt::print("1,000 lines of an agent with 100 formulas: {} typeset, {} seen as text\n",
             window.typeset(), texts);
}

void measure_what_is_left() {
  Window window;
  // Every formula is a new one, so a cache or atlas that lets nothing go would show in the growth
  // from the first row of figures to the second.
  for (int i = 0; i < 100'000; ++i) {
    window.print(fmt::format("\x1b[?25l\\(x_{{{}}}\\) and\r\n", i));
    window.finish();
    if (i + 1 == 1000 || i + 1 == 100'000)
      fmt::print("after {:6} formulas: {:.0f} MB, {} pictures\n", i + 1,
                 bench::resident_megabytes(), window.pictures_in_atlas());
  }
}

}  // namespace

int main() {
  measure_many_at_once();
  measure_agent();
  measure_what_is_left();
}
