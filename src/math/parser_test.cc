/*
 * Checks which texts pass for formulas, which sources can be parsed, and which font a letter ends
 * up in. The tests of the parser call parse_formula() directly, without the check that comes first
 * when a formula is drawn. So they also cover sources which that check refuses, such as an empty
 * one or "x^^2".
 */
#include "math/parser.h"

#include <gtest/gtest.h>

#include <sstream>

#include "testing/repeated.h"

namespace math {
namespace {

using ::testing::repeated;

TEST(FormulaSource, IsWhatLooksLikeMathematics) {
  // The last three lie exactly on the limits: 12 braces within each other, 80 commands, 2048
  // bytes. The list below has one more of each.
  const std::string formulas[] = {
      "x^2",
      "\\alpha+\\beta",
      "∑ x",
      "α + ж",
      "a\nb",
      "\\, \\: \\; \\  \\{ \\} \\| \\_ \\% \\#",
      repeated("{", 12) + "x" + repeated("}", 12),
      repeated("\\pi", 80),
      std::string(2048, 'x'),
  };
  for (const std::string& formula : formulas) EXPECT_TRUE(is_formula_source(formula)) << formula;

  // "\alphabet" is read as one unknown word, not as "\alpha" with letters behind it, and "x\" has
  // a command without a name.
  const std::string others[] = {
      "",
      " \n",
      "a & b",
      "a \\\\ b",
      "\\!",
      "#1",
      "me@host",
      "^^41",
      "$x",
      "`ls`",
      "~/x",
      "50%",
      "5 €",
      "a\tb",
      "x\\",
      "\\foo{x}",
      "\\alphabet",
      "}{",
      "{x",
      repeated("{", 13) + "x" + repeated("}", 13),
      repeated("\\pi", 81),
      std::string(2049, 'x'),
  };
  for (const std::string& other : others) EXPECT_FALSE(is_formula_source(other)) << other;
}

TEST(FormulaSource, MayHaveTheseCommands) {
  // Each name is checked alone. That works even for "left" or "limits", which the parser would
  // refuse without their surroundings, because only the name is looked up.
  std::istringstream commands(
      "rm mathrm mathit mathsf mathcal mathbb mathfrak mathtt mathbf boldsymbol operatorname text "
      "textrm textit textbf frac dfrac tfrac binom sqrt sum prod coprod int iint iiint oint lim "
      "limsup liminf log ln exp min max sup inf arg det dim ker gcd mod bmod pmod forall exists "
      "infty partial nabla pm mp times div cdot cdots vdots ldots ddots dots circ bullet ast star "
      "sin cos tan cot sec csc sinh cosh tanh arcsin arccos arctan approx equiv sim simeq cong neq "
      "ne le ge leq geq ll gg propto to mapsto leftrightarrow rightarrow leftarrow Rightarrow "
      "Leftarrow Leftrightarrow implies iff in notin ni subset subseteq supset supseteq cup cap "
      "emptyset varnothing neg land lor otimes oplus perp parallel top bot left right langle "
      "rangle "
      "lceil rceil lfloor rfloor vert Vert mid big Big quad qquad space limits nolimits overline "
      "underline hat tilde vec bar dot ddot alpha beta gamma delta epsilon varepsilon zeta eta "
      "theta vartheta iota kappa lambda mu nu xi omicron pi varpi rho varrho sigma varsigma tau "
      "upsilon phi varphi chi psi omega Gamma Delta Theta Lambda Xi Pi Sigma Upsilon Phi Psi "
      "Omega");
  int count = 0;
  for (std::string name; commands >> name; ++count)
    EXPECT_TRUE(is_formula_source("\\" + name)) << name;
  // Notices a name that got lost, or two that ran together because a piece of the literal lacks
  // its space at the end.
  EXPECT_EQ(count, 187);
}

TEST(FormulaParser, RefusesWhatIsIncomplete) {
  for (const char* formula :
       {"\\frac{a}", "\\sqrt", "x^", "x_", "a^b^c", "a'^b'", "a_b_c", "\\left(x", "x\\right)",
        "\\left x\\right)", "\\big", "\\big x", "x\\limits_a", "\\sqrt[3{x}", "\\mathbf", "x^^2"})
    EXPECT_FALSE(parse_formula(formula)) << formula;
  // The empty source gives an empty row, which still counts as a result.
  for (const char* formula : {"", "{}", "^2", "\\frac12", "x^\\frac12", "\\sum\\limits_a",
                              "\\left.x\\right|", "\\text{a_b ^}", "\\text{a {b} \\textbf{c}}",
                              "{\\rm d}x", "\\sqrt[3]x", "\\dots, x", "\\left<x\\right>"})
    EXPECT_TRUE(parse_formula(formula)) << formula;
}

TEST(FormulaParser, KnowsTheLettersOfEachAlphabet) {
  // Follows the last node down through groups to a symbol. It throws if the formula can't be
  // parsed or ends in something else, so the samples have to end in a single sign.
  auto font_of = [](std::string_view formula) {
    Row row = parse_formula(formula).value();
    Node* node = &row.back();
    while (auto* group = std::get_if<Group>(&node->what)) node = &group->row.back();
    return std::get<Symbol>(node->what).font;
  };
  EXPECT_EQ(font_of("x"), Font::Math);
  EXPECT_EQ(font_of("2"), Font::Main);
  EXPECT_EQ(font_of("\\mathbf{x}"), Font::MainBold);
  EXPECT_EQ(font_of("\\mathbf{\\alpha}"), Font::Math) << "there is no other";
  EXPECT_EQ(font_of("\\boldsymbol{x}"), Font::MathBold);
  EXPECT_EQ(font_of("\\boldsymbol{+}"), Font::MainBold);
  EXPECT_EQ(font_of("\\mathbb{R}"), Font::Ams);
  // The typed character is replaced by a plain R in the same font as above.
  EXPECT_EQ(font_of("ℝ"), Font::Ams);
  EXPECT_EQ(font_of("{\\rm d}x"), Font::Math) << "to the end of the group";
  EXPECT_EQ(font_of("{\\rm dx}"), Font::Main);
  // These letters are in none of the fonts that are tried before.
  EXPECT_EQ(font_of("\\text{если}"), Font::Fallback);
}

}  // namespace
}  // namespace math
