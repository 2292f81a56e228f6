/*
 * Finds out what a sign of a formula is: the character to draw, its kind of atom and its font. One
 * table is searched by name for commands. For a character of the source, the letters of ASCII come
 * first, then a table of replacements, then the same named symbols by their character, and at last
 * the fonts themselves. So a typed "∑" means the same as "\sum". Both tables are constant, but the
 * order of the named symbols matters when searching by character.
 */
#include "math/symbols.h"

#include <algorithm>

#include "base/ascii.h"

namespace math {
namespace {

using enum Atom;

// Where characters repeat, the first one counts for the character itself.
constexpr NamedSymbol symbols[] = {
    // Greek
    {"alpha", {U'α', Ord, Font::Math}},
    {"beta", {U'β', Ord, Font::Math}},
    {"gamma", {U'γ', Ord, Font::Math}},
    {"delta", {U'δ', Ord, Font::Math}},
    {"epsilon", {U'ϵ', Ord, Font::Math}},
    {"varepsilon", {U'ε', Ord, Font::Math}},
    {"zeta", {U'ζ', Ord, Font::Math}},
    {"eta", {U'η', Ord, Font::Math}},
    {"theta", {U'θ', Ord, Font::Math}},
    {"vartheta", {U'ϑ', Ord, Font::Math}},
    {"iota", {U'ι', Ord, Font::Math}},
    {"kappa", {U'κ', Ord, Font::Math}},
    {"lambda", {U'λ', Ord, Font::Math}},
    {"mu", {U'μ', Ord, Font::Math}},
    {"nu", {U'ν', Ord, Font::Math}},
    {"xi", {U'ξ', Ord, Font::Math}},
    {"omicron", {U'ο', Ord, Font::Math}},
    {"pi", {U'π', Ord, Font::Math}},
    {"varpi", {U'ϖ', Ord, Font::Math}},
    {"rho", {U'ρ', Ord, Font::Math}},
    {"varrho", {U'ϱ', Ord, Font::Math}},
    {"sigma", {U'σ', Ord, Font::Math}},
    {"varsigma", {U'ς', Ord, Font::Math}},
    {"tau", {U'τ', Ord, Font::Math}},
    {"upsilon", {U'υ', Ord, Font::Math}},
    {"phi", {U'ϕ', Ord, Font::Math}},
    {"varphi", {U'φ', Ord, Font::Math}},
    {"chi", {U'χ', Ord, Font::Math}},
    {"psi", {U'ψ', Ord, Font::Math}},
    {"omega", {U'ω', Ord, Font::Math}},
    {"Gamma", {U'Γ'}},
    {"Delta", {U'Δ'}},
    {"Theta", {U'Θ'}},
    {"Lambda", {U'Λ'}},
    {"Xi", {U'Ξ'}},
    {"Pi", {U'Π'}},
    {"Sigma", {U'Σ'}},
    {"Upsilon", {U'Υ'}},
    {"Phi", {U'Φ'}},
    {"Psi", {U'Ψ'}},
    {"Omega", {U'Ω'}},

    // Sums and integrals
    {"sum", {U'∑', Op, Font::Size1}},
    {"prod", {U'∏', Op, Font::Size1}},
    {"coprod", {U'∐', Op, Font::Size1}},
    {"int", {U'∫', Op, Font::Size1}},
    {"iint", {U'∬', Op, Font::Size1}},
    {"iiint", {U'∭', Op, Font::Size1}},
    {"oint", {U'∮', Op, Font::Size1}},

    // What stands for itself
    {"forall", {U'∀'}},
    {"exists", {U'∃'}},
    {"infty", {U'∞'}},
    {"partial", {U'∂'}},
    {"nabla", {U'∇'}},
    {"emptyset", {U'∅'}},
    {"varnothing", {U'∅', Ord, Font::Ams}},
    {"neg", {U'¬'}},
    {"top", {U'⊤'}},
    {"bot", {U'⊥'}},
    {"vert", {U'∣'}},
    {"Vert", {U'∥'}},
    {"vdots", {U'⋮'}},

    // Between two things
    {"pm", {U'±', Bin}},
    {"mp", {U'∓', Bin}},
    {"times", {U'×', Bin}},
    {"div", {U'÷', Bin}},
    {"cdot", {U'⋅', Bin}},
    {"circ", {U'∘', Bin}},
    {"bullet", {U'∙', Bin}},
    {"ast", {U'∗', Bin}},
    {"star", {U'⋆', Bin}},
    {"cup", {U'∪', Bin}},
    {"cap", {U'∩', Bin}},
    {"land", {U'∧', Bin}},
    {"lor", {U'∨', Bin}},
    {"otimes", {U'⊗', Bin}},
    {"oplus", {U'⊕', Bin}},

    // Relations
    {"approx", {U'≈', Rel}},
    {"equiv", {U'≡', Rel}},
    {"sim", {U'∼', Rel}},
    {"simeq", {U'≃', Rel}},
    {"cong", {U'≅', Rel}},
    {"neq", {U'≠', Rel}},
    {"ne", {U'≠', Rel}},
    {"le", {U'≤', Rel}},
    {"leq", {U'≤', Rel}},
    {"ge", {U'≥', Rel}},
    {"geq", {U'≥', Rel}},
    {"ll", {U'≪', Rel}},
    {"gg", {U'≫', Rel}},
    {"propto", {U'∝', Rel}},
    {"in", {U'∈', Rel}},
    {"notin", {U'∉', Rel}},
    {"ni", {U'∋', Rel}},
    {"subset", {U'⊂', Rel}},
    {"subseteq", {U'⊆', Rel}},
    {"supset", {U'⊃', Rel}},
    {"supseteq", {U'⊇', Rel}},
    {"perp", {U'⊥', Rel}},
    {"parallel", {U'∥', Rel}},
    {"mid", {U'∣', Rel}},

    // Arrows
    {"to", {U'→', Rel}},
    {"rightarrow", {U'→', Rel}},
    {"leftarrow", {U'←', Rel}},
    {"leftrightarrow", {U'↔', Rel}},
    {"Rightarrow", {U'⇒', Rel}},
    {"Leftarrow", {U'⇐', Rel}},
    {"Leftrightarrow", {U'⇔', Rel}},
    {"mapsto", {U'↦', Rel}},
    {"implies", {U'⟹', Rel}},
    {"iff", {U'⟺', Rel}},

    // Delimiters
    {"langle", {U'⟨', Open}},
    {"rangle", {U'⟩', Close}},
    {"lceil", {U'⌈', Open}},
    {"rceil", {U'⌉', Close}},
    {"lfloor", {U'⌊', Open}},
    {"rfloor", {U'⌋', Close}},

    // Dots
    {"ldots", {U'…', Inner}},
    {"cdots", {U'⋯', Inner}},
    {"ddots", {U'⋱', Inner}},

    // By characters alone
    {"{", {U'{', Open}},
    {"}", {U'}', Close}},
    {"|", {U'∥'}},
    {"_", {U'_'}},
    {"%", {U'%'}},
    {"#", {U'#'}},
};

/// Characters that mean something else in a formula than in a text.
struct WrittenSymbol {
  // As it is typed in the source; what is drawn may be another character, as with "-", which
  // becomes the minus sign.
  char32_t written;
  // Where the character is the same, as for "+", the row is there for the atom.
  SymbolMeaning meaning;
};
// The minus sign has a row for itself too: it has no name among the symbols, and would otherwise
// be found in a font and count as ordinary. The letters with double strokes become plain capitals
// in the `Ams` font.
constexpr WrittenSymbol written_symbols[] = {
    {U'+', {U'+', Bin}},
    {U'-', {U'−', Bin}},
    {U'−', {U'−', Bin}},
    {U'*', {U'∗', Bin}},
    {U'·', {U'⋅', Bin}},
    {U'=', {U'=', Rel}},
    {U'<', {U'<', Rel}},
    {U'>', {U'>', Rel}},
    {U':', {U':', Rel}},
    {U'(', {U'(', Open}},
    {U'[', {U'[', Open}},
    {U')', {U')', Close}},
    {U']', {U']', Close}},
    {U'!', {U'!', Close}},
    {U'?', {U'?', Close}},
    {U',', {U',', Punct}},
    {U';', {U';', Punct}},
    {U'|', {U'∣'}},
    {U'ℂ', {U'C', Ord, Font::Ams}},
    {U'ℍ', {U'H', Ord, Font::Ams}},
    {U'ℕ', {U'N', Ord, Font::Ams}},
    {U'ℙ', {U'P', Ord, Font::Ams}},
    {U'ℚ', {U'Q', Ord, Font::Ams}},
    {U'ℝ', {U'R', Ord, Font::Ams}},
    {U'ℤ', {U'Z', Ord, Font::Ams}},
};

}  // namespace

// Compares whole names, and case counts: "pi" and "Pi" are different symbols. The result points
// into the constant table, so it stays valid and nobody has to free it.
const NamedSymbol* find_symbol(std::string_view name) {
  auto found = std::ranges::find(symbols, name, &NamedSymbol::name);
  return found == std::end(symbols) ? nullptr : &*found;
}

SymbolMeaning symbol_of(char32_t character) {
  // Letters are set in the font for formulas. Digits aren't caught here; they get as far as the
  // fonts below and are found in `Main`.
  if (base::is_ascii_letter(character)) return {character, Ord, Font::Math};
  // The replacement is final and isn't looked up again: "*" gives "∗" as a binary operator
  // straight from its row.
  if (auto found = std::ranges::find(written_symbols, character, &WrittenSymbol::written);
      found != std::end(written_symbols)) {
    return found->meaning;
  }
  // Some characters have several names with different atoms. A typed "⊥" is found as "\bot", an
  // ordinary sign, and not as the relation "\perp", because "\bot" stands earlier. Moving rows
  // changes what such characters mean.
  if (auto found = std::ranges::find(
          symbols, character, [](const NamedSymbol& symbol) { return symbol.meaning.character; });
      found != std::end(symbols)) {
    return found->meaning;
  }
  // The first font that has the character is taken, so one that is in both `Main` and `Math`
  // stands upright.
  for (Font font : {Font::Main, Font::Math, Font::Ams}) {
    if (find_char(font, character)) return {character, Ord, font};
  }
  // There is a result for every character, even one that none of these fonts has, such as a
  // Cyrillic letter.
  return {character, Ord, Font::Fallback};
}

}  // namespace math
