// Documents that nobody has written, and somebody who reads them: while they are printed, line by
// line, by pages, and with the pointer. Each formula looks the same wherever it's seen, and what is
// copied was printed.
//
//   CORVEL_DOCUMENTS=17 corvel_formulas_test --gtest_filter=AnyDocument.*     reads one of them
//   CORVEL_DOCUMENTS=1-5000 ...                                               reads many
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>
#include <map>
#include <random>

#include "corvel/formulas/testing/formula_desk.h"
#include "corvel/formulas/typesetting.h"
#include "math/typesetter.h"
#include "testing/random_cases.h"

namespace corvel {
namespace {

// Makes up a document from its number. The Reader draws its later choices from the same generator,
// too: cell sizes, pieces of text, places of the pointer. One more or one less draw anywhere
// changes all that follows for that number.
class Writer {
 public:
  // This generator takes a seed of 0 as 1, so documents 0 and 1 are the same.
  explicit Writer(uint32_t number) : random_(number) {}

  // From 0 to end - 1; `end` must not be 0.
  size_t below(size_t end) { return random_() % end; }
  template <class T>
  const T& one_of(std::span<const T> all) {
    return all[below(all.size())];
  }

  std::string document() {
    std::string text;
    // Five to nine parts. Three in four are followed by a blank line; the others run straight into
    // the next part.
    for (size_t count = 5 + below(5); count > 0; --count) {
      text += part();
      if (below(4) > 0) text += '\n';
    }
    return text;
  }

 private:
  /// Each has a number of its own, with a 7 where no other has one.
  std::string formula() {
    // The capital N stands once in each and is replaced by the number. The last one has 88
    // characters with its number, more than the 80 columns, so that it has to wrap.
    static constexpr std::string_view all[] = {
        "x_{N}",
        "\\alpha_{N} + 1",
        "\\frac{1}{N}",
        "s_{N} = \\frac{a}{2}",
        "\\sqrt{\\frac{N}{b}}",
        "\\sum_{i=1}^{N} i^2",
        "\\gamma_{N} = \\frac{1}{\\sqrt{1 - \\frac{v^2}{c^2}}}",
        "\\left(\\frac{x^2}{N}\\right)^2",
        "a_{N} = b + c + d + e + f + g + h + i + j + k + l + m + n + o + p + q + r + s + t + u"};
    std::string text(one_of<std::string_view>(all));
    // The first formula gets 7001, the next 7002. Reader keeps formulas by their text, so no two
    // may be equal, and drag() finds the number by its 7.
    text.replace(text.find('N'), 1, std::to_string(7000 + ++formulas_));
    return text;
  }
  std::string words() {
    // Pieces that could be taken for something else: an open bracket, a wide character, Markdown
    // marks, and what looks like a quote or a prompt once it begins a line or a row.
    static constexpr std::string_view all[] = {"of ",     "the ",     "a longer-word ", "is, ",
                                               "(",       "grows ",   "**so** ",        "端 ",
                                               "`code` ", "in code ", "> 5 ",           "# of "};
    std::string text;
    for (size_t count = below(9); count > 0; --count) text += one_of<std::string_view>(all);
    return text;
  }
  std::string line() {
    // Up to eight pieces and up to three formulas; with none of either, the line is blank.
    std::string text = words();
    for (size_t count = below(4); count > 0; --count) text += "\\(" + formula() + "\\) " + words();
    return text + '\n';
  }
  std::string formula_of_its_own() {
    switch (below(5)) {
      case 0: return "\\[\n" + formula() + "\n\\]\n";
      case 1: return "   $$" + formula() + "$$\n";
      case 2: return "$$\n  " + formula() + "\n$$\n";
      case 3:
        return "$$\n\\begin{aligned}\n" + formula() + " &= 1 \\\\\n &= 2\n\\end{aligned}\n$$\n";
      default: return "$$" + formula() + "$$\n";
    }
  }
  // The \(code\) after a prompt and in a code block has no number. It has to stay text: were it
  // shown as a formula, drag() would look for a 7 in vain and substr() would throw.
  std::string line_of(size_t kind) {
    switch (kind) {
      case 0: return "## Title\n";
      case 1: return "# Title\n";
      case 2: return "> " + line();
      case 3: return "me@host:~$ cat \\(code\\)\n";
      case 4: return "```\n\\(code\\)\n\nof it\n```\n";
      case 5: return "- " + line();
      case 6: return "| \\(" + formula() + "\\) | one | \\(" + formula() + "\\) |\n";
      // The colour begins and ends within the line, so that formulas stand behind coloured words.
      case 7: return "\x1b[34m" + words() + "\x1b[m" + line();
      case 8: return formula_of_its_own();
      case 9: return formula_of_its_own() + "\n";
      case 10: return below(2) > 0 ? formula_of_its_own() : line();
      default: return line();
    }
  }
  /// Now and then longer than what is read around a view.
  std::string part() {
    // One kind for the whole part, so that like lines stand together. Kinds 11 to 13 are plain
    // lines, which makes these more frequent.
    const size_t kind = below(14);
    std::string text;
    // One to five lines in 15 of 16 cases, otherwise up to 100.
    for (size_t count = 1 + below(below(16) > 0 ? 5 : 100); count > 0; --count)
      text += line_of(kind);
    return text;
  }

  std::minstd_rand random_;
  int formulas_ = 0;
};

// Prints a document on a FormulaDesk, then scrolls and selects in it. Each frame comes in through
// look_at_frame(), which puts the formulas in view into shown_. The other steps compare shown_
// with what was there before they acted, with known_ or with printed_, and collect what differs in
// faults_.
class Reader {
 public:
  explicit Reader(uint32_t number);

  /// What went wrong; empty where nothing did.
  std::string read();

 private:
  /// Pixels from the left, and from the top of its row.
  struct Look {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    friend bool operator==(const Look&, const Look&) = default;
  };
  struct Seen {
    Look look;
    /// From the top of the view.
    int row = 0;
  };
  using Formulas = std::map<std::string, Seen>;

  void read_while_it_grows(std::string_view text);
  void turn_wheel(int lines);
  void drag();

  void look_at_frame();
  void compare_with_before();
  Formulas formulas() const;
  /// The line of the whole text with which the view begins.
  int top_line() const {
    const auto terminal = desk_.terminal->lock();
    const brindle_terminal::Grid& grid = terminal->term().grid();
    return static_cast<int>(grid.passed_lines()) - grid.display_offset();
  }
  void forget_pictures();

  void tell(std::string_view formula, const std::string& fault) {
    // Twenty faults are enough. {:?} writes a line break within a formula as an escape, so each
    // fault is one line and counting line breaks counts faults.
    if (std::ranges::count(faults_, '\n') < 20)
      faults_ += fmt::format("{:?} {}, {} lines back\n", formula, fault, desk_.view.scrollback());
  }

  static constexpr int columns = 80;
  static constexpr int rows = 14;

  Writer writer_;
  // Declared before desk_, whose draw function uses it, and therefore destroyed after it.
  math::Typesetter typesetter_;
  FormulaDesk desk_{columns, rows};
  /// The formulas that the last frame showed.
  Formulas shown_;
  // Since the wheel was last turned.
  int frames_ = 0;
  /// The text may change, or is far from what was seen before.
  bool is_new_ = true;
  /// How each one looked when it was first seen, and its row in the whole text.
  Formulas known_;
  /// All that was printed so far, as it can be copied.
  std::string printed_;
  std::string faults_;
};

Reader::Reader(uint32_t number) : writer_(number) {
  struct Size {
    float scale;
    float font_size;
    uint32_t cell_width;
    double row_pitch;
  };
  // With pitches of 22.5 and 31.5, rows begin at rounded pixels and aren't all equally high, which
  // is where a formula could shift by a pixel.
  constexpr Size sizes[] = {
      {1, 14, 8, 20}, {1.25, 13, 10, 22.5}, {1.5, 15, 14, 31.5}, {2, 14, 17, 40}};
  const Size& size = writer_.one_of<Size>(sizes);
  CellMetrics& metrics = desk_.layout.metrics;
  metrics.scale = size.scale;
  metrics.font_size = size.font_size;
  metrics.cell_width = size.cell_width;
  metrics.row_pitch = size.row_pitch;
  desk_.layout.base_line = static_cast<int>(size.row_pitch * 0.74);
  // Both functions hold `this`, so a Reader must stay where it was made.
  desk_.draw = [this](const FormulaKey& key) { return typeset(typesetter_, key); };
  desk_.on_frame = [this] { look_at_frame(); };
}

std::string Reader::read() {
  const std::string text = writer_.document();
  read_while_it_grows(text);
  printed_ += std::string(rows, '\n');  // a short one leaves rows free
  const int history = desk_.terminal->lock()->term().grid().history_size();
  known_.clear();
  // Through the whole history and back, by single lines and then by three: 100 lines take 100
  // turns each way, then 34.
  for (int lines : {1, -1, 3, -3}) {
    for (int turned = 0; turned < history; turned += std::abs(lines)) {
      // The first turn in each direction has no earlier frame to be measured against.
      is_new_ = turned == 0;
      // 60 is a multiple of both steps, so this comes at every 60th line in each pass, and
      // formulas have to get their pictures anew on the way.
      if (turned % 60 == 0) forget_pictures();
      turn_wheel(lines);
    }
  }
  for (int page = 0; page < 12; ++page) {
    is_new_ = true;
    // Jumps of -25 to 34 lines, often past a whole view of 14 rows.
    turn_wheel(static_cast<int>(writer_.below(60)) - 25);
    for (int i = 0; i < 5; ++i) drag();
  }
  // The document follows its faults, so that a report can be read without running it again.
  return faults_.empty() ? "" : faults_ + text;
}

// ---- What is done ----

/// Some words at a time.
void Reader::read_while_it_grows(std::string_view text) {
  while (!text.empty()) {
    // The search begins at the second character or later, so each piece has at least one and the
    // loop ends. The blank or line break that stops a piece begins the next one.
    const size_t end = std::min(text.find_first_of(" \n", 1 + writer_.below(40)), text.size());
    const std::string_view words = text.substr(0, end);
    text.remove_prefix(end);
    for (size_t at = 0; at < words.size(); ++at) {
      // Copied text has no blanks at the end of a line, so they are dropped here before the line
      // break is added.
      if (words[at] == '\n') printed_.resize(printed_.find_last_not_of(' ') + 1);
      // Colours can't be copied. Pieces are cut only at blanks and line breaks, and a colour
      // sequence has neither, so its "m" is in the same piece.
      if (words[at] == '\x1b')
        at = words.find('m', at);
      else
        printed_ += words[at];
    }
    const Formulas before = shown_;
    const int old_top = top_line();
    desk_.print(words);
    for (const auto& [formula, seen] : before) {
      // Where the text moved up by two lines, a formula from row 3 is still in view at row 1 and
      // must be shown; one from row 1 has left.
      if (!shown_.contains(formula) && seen.row >= top_line() - old_top)
        tell(formula, fmt::format("is LaTeX again since {:?}", words));
    }
  }
}

void Reader::turn_wheel(int lines) {
  // The first frame after this is what later frames of the same turn are compared with.
  frames_ = 0;
  desk_.scroll(lines);
  compare_with_before();
}

/// From one place to another.
void Reader::drag() {
  const CellMetrics& metrics = desk_.layout.metrics;
  auto place = [&] {
    auto below = [&](double end) {
      // Drawn in pixels of the screen and divided by the scale, as point_at() is given places in
      // unscaled units.
      return static_cast<float>(writer_.below(static_cast<size_t>(end))) / metrics.scale;
    };
    const float x = below(metrics.cell_width * columns);
    return desk_.point_at({x, below(metrics.row_pitch * rows)}).value().range;
  };
  const CellRange press = place();
  const CellRange release = place();
  // The pointer may go backwards, but the selection runs from the earlier edge to the later one,
  // with both cells inside.
  desk_.view.selection = ScreenSelection{.anchor = std::min(press.start, release.start),
                                         .head = std::max(press.end, release.end)};
  const std::string copied = selected_text(desk_.view, *desk_.terminal).value_or("");
  desk_.view.selection.reset();
  if (!printed_.contains(copied)) tell(copied, "is copied, but was never printed");
  for (const auto& [formula, seen] : shown_) {
    // The four digits from the first 7 on. If they were copied, the whole source has to be there
    // as well.
    const std::string number = formula.substr(formula.find('7'), 4);
    if (copied.contains(number) && !copied.contains(formula)) tell(formula, "is copied in parts");
  }
}

/// All but those that are near the view.
void Reader::forget_pictures() {
  // Asks for 300 other formulas to crowd the cache and finishes them with empty pictures. No
  // formula of a document is a bare number, so none is mistaken for these.
  for (int i = 0; i < 300; ++i) {
    const auto other = desk_.cache.get({.source = std::to_string(i)});
    for (const auto& waiting : desk_.cache.take_waiting())
      desk_.cache.finish(*waiting, FormulaImage{});
  }
}

// ---- What is seen ----

/// While the wheel is turned, one frame has all that the next ones have.
void Reader::look_at_frame() {
  const Formulas before = std::exchange(shown_, formulas());
  // Afterwards a frame may add no formula and change none. One that disappears is left to
  // compare_with_before().
  if (frames_++ == 0 || is_new_) return;
  for (const auto& [formula, seen] : shown_) {
    const auto found = before.find(formula);
    if (found == before.end())
      tell(formula, "is LaTeX first");
    else if (found->second.look != seen.look)
      tell(formula, "changes its look");
  }
}

void Reader::compare_with_before() {
  const int top = top_line();
  for (const auto& [formula, seen] : shown_) {
    const auto [known, is_new] = known_.emplace(formula, Seen{seen.look, top + seen.row});
    const Look& old = known->second.look;
    if (old != seen.look)
      tell(formula, fmt::format("is at {},{} with {}x{}, and was at {},{} with {}x{}", seen.look.x,
                                seen.look.y, seen.look.width, seen.look.height, old.x, old.y,
                                old.width, old.height));
  }
  for (const auto& [formula, known] : known_) {
    const bool is_in_view = known.row >= top && known.row < top + rows;
    if (is_in_view && !shown_.contains(formula)) tell(formula, "is LaTeX here");
  }
}

Reader::Formulas Reader::formulas() const {
  const double pitch = desk_.layout.metrics.row_pitch;
  // At a pitch of 22.5, rows 0 to 3 begin at 0, 23, 45 and 68.
  auto top_of = [&](int row) { return static_cast<int>(std::floor(row * pitch + 0.5)); };
  Formulas formulas;
  for (const FormulaPlacement& placed : desk_.blocks()) {
    for (const FlowItem& item : placed.block->items) {
      if (!item.formula || !placed.shows(item)) continue;
      const int top = placed.top - placed.offset;
      // The row that the baseline is in: begins one too low and goes up until the row's rounded
      // top isn't below the baseline. Rows above the view come out negative, hence floor() instead
      // of a plain cast.
      int row = static_cast<int>(std::floor((top + item.baseline) / pitch)) + 1;
      while (top_of(row) > top + item.baseline) --row;
      // Measured from the top of its row, so that scrolling by whole rows leaves the look as it
      // was.
      formulas[item.text] = {{item.x, top + item.y - top_of(row), item.width, item.height}, row};
    }
  }
  return formulas;
}

TEST(AnyDocument, LooksTheSameWhereverItIsSeen) {
  // A new Reader for each number: no cache, history or known look passes from one document to the
  // next.
  for (uint32_t number : testing::random_cases("CORVEL_DOCUMENTS", {19, 1777})) {
    const std::string faults = Reader(number).read();
    EXPECT_TRUE(faults.empty()) << "CORVEL_DOCUMENTS=" << number << "\n" << faults;
  }
}

}  // namespace
}  // namespace corvel
