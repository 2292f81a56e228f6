/*
 * Checks scan_spans against short texts and whole sample files. found joins the spans into one
 * string, so that a table can state which formulas are expected and where each begins and ends.
 * The samples are used in two ways: in one, each delimiter must belong to a formula; in the others
 * no formula may be found, from whichever line the text starts.
 */
#include "corvel/formulas/scanner.h"

#include <gtest/gtest.h>

#include <string>

#include "platform/os/disk.h"

namespace corvel {
namespace {

/// The formulas with their delimiters, each with a bar behind it.
std::string found(std::string_view text) {
  std::string all;
  for (const MathSpan& span : scan_spans(text))
    all += std::string(text.substr(span.start, span.end - span.start)) + "|";
  return all;
}

TEST(Scanner, FindsWhatStandsBetweenDelimiters) {
  struct Case {
    const char* name;
    std::string text;
    std::string formulas;
  };
  // In "begun above" the second $$ can't close a formula around plain words, so the scanner opens
  // a new one there, which the third closes. The length limit counts the bytes between the
  // delimiters: 2048 pass, 2049 don't.
  const Case cases[] = {
      {"each kind", "a \\(x\\) b $$y$$ c\n\\[z\\]", "\\(x\\)|$$y$$|\\[z\\]|"},
      {"single dollars", "$x$ and $y$", ""},
      {"three dollars", "$$$x$$$", ""},
      {"over several lines", "$$\nx^2\n$$", "$$\nx^2\n$$|"},
      {"begun above", "x\n$$\nand all of them\n$$\ny\n$$", "$$\ny\n$$|"},
      {"over a blank line", "$$\n\nx$$", "$$\n\nx$$|"},
      {"a formula in a line ends with it", "\\(a\nb\\) \\(c\\)", "\\(c\\)|"},
      {"another closing delimiter ends it, too", "$$a\\] $$b$$", "$$b$$|"},
      {"the lines of a derivation", "$$f = x^2$$\n$$= x x$$\n\\[= y\\]",
       "$$f = x^2$$|$$= x x$$|\\[= y\\]|"},
      {"blanks beside it", "a $$ b $$ c $$ d = e $$ f\n $$ g $$", "$$ d = e $$|$$ g $$|"},
      {"semicolons of mathematics", "$$\n\\alpha = 1;\n$$ $$a \\; = b$$",
       "$$\n\\alpha = 1;\n$$|$$a \\; = b$$|"},
      {"begun beside text", "so $$\nx = 1\n$$.", "$$\nx = 1\n$$|"},
      {"the last opening one counts", "\\(a $$b$$", "$$b$$|"},
      {"nothing between them", "$$$$ \\(\\) \\[\\]", ""},
      {"escaped", "\\$\\$a\\$\\$ \\\\(x\\\\)", ""},
      {"in quotes", "`$$a$$` ``$$b$$`` $$c$$", "$$c$$|"},
      {"quotes left open, up to a blank line", "a ` b $$x$$\n$$y$$\n\n$$z$$", "$$z$$|"},
      {"the longest", "$$" + std::string(2048, 'X') + "$$", "$$" + std::string(2048, 'X') + "$$|"},
      {"too long", "$$" + std::string(2049, 'X') + "$$", ""},
      {"beside letters beyond ASCII", "равно$$x$$и", "$$x$$|"},
      {"intervals", "\\([-1, 1]\\) \\([-1, 1)\\) \\(x^{+}\\)",
       "\\([-1, 1]\\)|\\([-1, 1)\\)|\\(x^{+}\\)|"},
      {"in brackets and before marks", "(\\(x\\)), *\\(y\\)*; \\(z\\)-th",
       "\\(x\\)|\\(y\\)|\\(z\\)|"},
  };
  for (const Case& c : cases) EXPECT_EQ(found(c.text), c.formulas) << c.name;
}

TEST(Scanner, LeavesCodeAlone) {
  // Different rules reject these. "a=" before a delimiter is refused by may_open, as the word ends
  // with an equals sign. In the numbered listing the delimiters are in columns 2 and 3 and the
  // line between them begins in column 0, which is_listed takes for a number before the text.
  for (const char* text : {
           "sed 's/\\(.*\\)/\\1/' file",
           "x '\\(.*\\)' y",
           "for i in $$list; do echo $$i; done",
           "https://example.org/$$a$$",
           "C:\\x$$a$$",
           "/usr/$$a$$",
           "a=$$b$$",
           "  echo $$ and $$",
           "price = 5; $$x$$ = /a",
           "// \\(x\\)",
           "✓ bash $$x$$",
           "$ cat $$x$$",
           "+$$x$$",
           "-\\(x\\)",
           "< \\(x\\)",
           "- Crash \\(E\\) [\\#12](https://example.org/12)",
           "$$a [-b-]{+c+}$$ and \\(a {+b+}\\) and \\(c = [-d\\) or-]",
           "9 $$\n10 x = 1\n11 $$",
           "$$                <\nx = 1           <\n$$                <",
       })
    EXPECT_EQ(found(text), "") << text;
  EXPECT_EQ(found("$$\ny= x\n$$"), "$$\ny= x\n$$|") << "a formula that was begun goes on";
  // The prompt makes the scanner forget the first $$; otherwise the next one would be tried as its
  // end.
  EXPECT_EQ(found("$$\n$ ls\n$$x$$"), "$$x$$|") << "up to the next prompt";
}

std::string sample(const std::string& file) {
  return platform::read_file(FORMULA_SAMPLES "/" + file).value();
}

TEST(Scanner, FindsAllFormulasOfAnswers) {
  const std::string text = sample("answers.md");
  size_t delimiters = 0;
  // Steps by single bytes, so three dollars in a row would count as two delimiters. The sample
  // must have none of these, nor delimiters that are escaped or in code.
  for (size_t at = 0; at + 1 < text.size(); ++at) {
    std::string_view next = std::string_view(text).substr(at, 2);
    delimiters += next == "$$" || next == "\\(" || next == "\\)" || next == "\\[" || next == "\\]";
  }
  EXPECT_EQ(scan_spans(text).size() * 2, delimiters) << found(text);
}

// If the text begins behind an opening delimiter, the closing one looks like an opening one, and
// what lies between two pieces could pass for a formula. Hence the scan from each line break.
TEST(Scanner, FindsNoneInCommandsAndManuals) {
  for (const char* file : {"no_formulas.txt", "grammar.y"}) {
    const std::string text = sample(file);
    EXPECT_EQ(found(text), "");
    // As if the view began there.
    for (size_t at = text.find('\n'); at != std::string::npos; at = text.find('\n', at + 1))
      EXPECT_EQ(found(std::string_view(text).substr(at)), "");
  }
}

}  // namespace
}  // namespace corvel
