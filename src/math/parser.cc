/*
 * Turns the source of a formula into a tree of nodes by recursive descent, and decides beforehand
 * whether a text is fit for that. The parser keeps a view of what is still unread, and its methods
 * remove from the front what they consume. A failure empties this view, so that the loops run out,
 * and sets a flag that is checked at the end. Commands come from three tables: operations that
 * read their own arguments, functions shown by their name, and named symbols. The chosen font and
 * the text mode are shared state, put back behind the group or argument that they were set for.
 */
#include "math/parser.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <string>
#include <utility>

#include "base/ascii.h"
#include "base/control_chars.h"
#include "base/trim.h"
#include "base/utf8.h"
#include "math/symbols.h"

namespace math {
namespace {

// Holds only a view of the source, which has to outlive it, and serves for a single parse.
class Parser {
 public:
  explicit Parser(std::string_view source) : rest_(source) {}

  std::optional<Row> parse() {
    Row row = read_row();
    // A row also stops at a "}" or "\right" that nothing opened, so in "x\right)" the rest is left
    // over. After a failure nothing is left, which is why the flag is checked too.
    if (failed_ || !rest_.empty()) return std::nullopt;
    return row;
  }

  // Commands with an operation of their own. Each begins behind its name.
  struct Operation {
    std::string_view name;
    Node (*read)(Parser& parser);
  };
  // Public because is_command() searches it as well. Its size is known only from the definition
  // on, so whatever searches it has to stand below that.
  static const Operation operations[];

 private:
  // ---- Characters ----

  char next() const { return rest_.empty() ? '\0' : rest_.front(); }
  // Consumes nothing unless the whole text matches, so callers can try one text after another.
  bool take(std::string_view text) {
    if (!rest_.starts_with(text)) return false;
    rest_.remove_prefix(text.size());
    return true;
  }
  // Callers check first that something is left.
  char32_t take_char() {
    base::DecodedChar decoded = base::decode_char(rest_);
    rest_.remove_prefix(decoded.length);
    return decoded.code;
  }
  void skip_space() {
    while (!rest_.empty() && base::is_white_space(base::decode_char(rest_).code)) take_char();
  }
  std::string_view next_command() const;
  std::string_view take_command();
  // Returns an empty node, so that a reading method can end with it. The flag is never cleared:
  // what is still built on the way out is thrown away by parse().
  Node fail() {
    failed_ = true;
    rest_ = {};
    return {};
  }

  // ---- Rows ----

  Row read_row(char end = '}');
  Row read_group();
  Row read_argument();
  Row read_argument(Font alphabet);
  Row read_text(Font font);
  Node read_nucleus();
  Node read_command();
  Node read_character();
  void read_scripts(Node& node);
  void add_superscript(Node& node, Row row);

  // ---- Parts ----

  Node symbol(SymbolMeaning meaning) const;
  Node read_fraction(std::optional<Level> level);
  Node read_root();
  Node read_accent(char32_t mark) { return {.what = Accent{mark, read_argument()}}; }
  Node read_fenced();
  Node read_big(int size);
  char32_t read_delimiter();
  Node read_dots();

  std::string_view rest_;
  bool failed_ = false;
  /// The font that a command has chosen for letters.
  std::optional<Font> alphabet_;
  // Set within the argument of a text command, inner braces included. Spaces then count, and "^",
  // "_" and "'" are characters like others.
  bool is_text_ = false;
};

// Makes one node of a row, so that scripts behind it belong to the whole. The atom is the group's
// own, whatever the row contains.
Node group(Row row, Atom atom = Atom::Ord) {
  return {.atom = atom, .what = Group{std::move(row)}};
}
// The units match TeX's mu, of which 18 make a quad.
Node space(float units, std::optional<float> in_text = {}) {
  return {.what = Space{units, in_text}};
}

// Takes each byte for a character, so the letters have to be ASCII. "lim sup" becomes six letters
// with a space of 3 units between them.
Row words(std::string_view letters) {
  Row row;
  for (char letter : letters) {
    row.push_back(letter == ' ' ? space(3)
                                : Node{.what = Symbol{static_cast<char32_t>(letter), Font::Main}});
  }
  return row;
}
/// A function, as it's written in a formula.
Node named(std::string_view letters, Node::Limits limits) {
  // As an operator the group may be followed by "\limits", which read_scripts() accepts behind
  // nothing else.
  Node node = group(words(letters), Atom::Op);
  node.limits = limits;
  return node;
}

// ---- Commands ----

/// Names of functions.
struct Function {
  std::string_view name;
  // Only where the scripts go at first: "\limits" or "\nolimits" behind the name replaces it.
  Node::Limits limits = Node::Limits::Never;
};
// The name of the command is also what is shown. "\limsup" and "\liminf" show a space, so they are
// operations instead.
constexpr Function functions[] = {
    {"log"},
    {"ln"},
    {"exp"},
    {"arg"},
    {"dim"},
    {"ker"},
    {"sin"},
    {"cos"},
    {"tan"},
    {"cot"},
    {"sec"},
    {"csc"},
    {"sinh"},
    {"cosh"},
    {"tanh"},
    {"arcsin"},
    {"arccos"},
    {"arctan"},
    {"lim", Node::Limits::InDisplay},
    {"min", Node::Limits::InDisplay},
    {"max", Node::Limits::InDisplay},
    {"sup", Node::Limits::InDisplay},
    {"inf", Node::Limits::InDisplay},
    {"det", Node::Limits::InDisplay},
    {"gcd", Node::Limits::InDisplay},
};

const Parser::Operation Parser::operations[] = {
    // Letters
    {"mathrm", [](Parser& p) { return group(p.read_argument(Font::Main)); }},
    {"mathbf", [](Parser& p) { return group(p.read_argument(Font::MainBold)); }},
    {"mathit", [](Parser& p) { return group(p.read_argument(Font::MainItalic)); }},
    {"mathsf", [](Parser& p) { return group(p.read_argument(Font::SansSerif)); }},
    {"mathtt", [](Parser& p) { return group(p.read_argument(Font::Typewriter)); }},
    {"mathcal", [](Parser& p) { return group(p.read_argument(Font::Calligraphic)); }},
    {"mathfrak", [](Parser& p) { return group(p.read_argument(Font::Fraktur)); }},
    {"mathbb", [](Parser& p) { return group(p.read_argument(Font::Ams)); }},
    {"boldsymbol", [](Parser& p) { return group(p.read_argument(Font::MathBold)); }},
    {"rm",
     [](Parser& p) {
       // read_group() and read_fenced() remember the font from before and put it back. The empty
       // group is returned because an operation has to give a node.
       p.alphabet_ = Font::Main;  // to the end of the group
       return group({});
     }},
    {"text", [](Parser& p) { return group(p.read_text(p.alphabet_.value_or(Font::Main))); }},
    {"textrm", [](Parser& p) { return group(p.read_text(Font::Main)); }},
    {"textit", [](Parser& p) { return group(p.read_text(Font::MainItalic)); }},
    {"textbf", [](Parser& p) { return group(p.read_text(Font::MainBold)); }},
    {"limsup", [](Parser&) { return named("lim sup", Node::Limits::InDisplay); }},
    {"liminf", [](Parser&) { return named("lim inf", Node::Limits::InDisplay); }},
    {"operatorname", [](Parser& p) { return group(p.read_text(Font::Main), Atom::Op); }},

    // Parts with parts
    {"frac", [](Parser& p) { return p.read_fraction({}); }},
    {"dfrac", [](Parser& p) { return p.read_fraction(Level::Display); }},
    {"tfrac", [](Parser& p) { return p.read_fraction(Level::Text); }},
    {"binom",
     [](Parser& p) {
       // This holds a Fraction even when an argument was missing, so the std::get() below can't
       // throw.
       Node node = p.read_fraction({});
       std::get<Fraction>(node.what).is_binomial = true;
       return node;
     }},
    {"sqrt", [](Parser& p) { return p.read_root(); }},
    {"overline", [](Parser& p) { return Node{.what = Line{true, p.read_argument()}}; }},
    {"underline", [](Parser& p) { return Node{.what = Line{false, p.read_argument()}}; }},
    {"hat", [](Parser& p) { return p.read_accent(U'^'); }},
    {"tilde", [](Parser& p) { return p.read_accent(U'~'); }},
    {"vec", [](Parser& p) { return p.read_accent(U'\u20D7'); }},
    {"bar", [](Parser& p) { return p.read_accent(U'ˉ'); }},
    {"dot", [](Parser& p) { return p.read_accent(U'˙'); }},
    {"ddot", [](Parser& p) { return p.read_accent(U'¨'); }},

    // Delimiters
    {"left", [](Parser& p) { return p.read_fenced(); }},
    {"right", [](Parser& p) { return p.fail(); }},  // only behind its "\left"
    {"big", [](Parser& p) { return p.read_big(1); }},
    {"Big", [](Parser& p) { return p.read_big(2); }},

    // Spaces
    {",", [](Parser&) { return space(3); }},
    {":", [](Parser&) { return space(4); }},
    {";", [](Parser&) { return space(5); }},
    {" ", [](Parser&) { return space(4.5); }},
    {"space", [](Parser&) { return space(4.5); }},
    {"quad", [](Parser&) { return space(18); }},
    {"qquad", [](Parser&) { return space(36); }},

    // The rest of a division
    {"bmod", [](Parser&) { return group(words("mod"), Atom::Bin); }},
    {"mod", [](Parser&) { return group({space(18, 12), group(words("mod")), space(6)}); }},
    {"pmod",
     [](Parser& p) {
       Node open = p.symbol({U'(', Atom::Open});
       Node close = p.symbol({U')', Atom::Close});
       return group({space(18, 8), std::move(open), group(words("mod")), space(6),
                     group(p.read_argument()), std::move(close)});
     }},

    {"dots", [](Parser& p) { return p.read_dots(); }},
    // Only behind an operator, where they are read with its scripts.
    {"limits", [](Parser& p) { return p.fail(); }},
    {"nolimits", [](Parser& p) { return p.fail(); }},
};

// Gives null for an unknown name. The pointers stay valid, as the tables are static.
template <class Table>
auto find_command(const Table& table, std::string_view name) {
  auto found = std::ranges::find(table, name, [](const auto& entry) { return entry.name; });
  return found == std::end(table) ? nullptr : &*found;
}

/// The name of the command behind a backslash: a word, or one character that is no letter.
std::string_view command_name(std::string_view text) {
  size_t length = 0;
  while (length < text.size() && base::is_ascii_letter(text[length])) ++length;
  // "frac12" gives "frac" and ", x" gives ",". An empty text gives an empty name, since substr()
  // stops at the end. Of a character beyond ASCII only the first byte is taken, which is in no
  // table, so the command counts as unknown.
  return text.substr(0, std::max<size_t>(length, 1));
}

// Searches the same three tables as read_command(), so a new entry in one of them is known to
// both.
bool is_command(std::string_view name) {
  return find_symbol(name) || find_command(functions, name) ||
         find_command(Parser::operations, name);
}

// Consumes nothing. The result is empty where no command follows, and also for a backslash at the
// very end.
std::string_view Parser::next_command() const {
  return rest_.starts_with('\\') ? command_name(rest_.substr(1)) : std::string_view();
}

std::string_view Parser::take_command() {
  std::string_view name = next_command();
  // Removes one byte for the backslash without looking, so callers make sure that one is there.
  rest_.remove_prefix(1 + name.size());
  return name;
}

// ---- Rows ----

/// Reads up to `end`, a brace that was opened before, "\right", or the end of the source.
Row Parser::read_row(char end) {
  Row row;
  while (true) {
    if (!is_text_) skip_space();
    // The end is left for the caller, who takes it and so notices a wrong one. A "}" also ends a
    // row that waits for "]": "\sqrt[3}" fails in read_root().
    if (rest_.empty() || next() == '}' || next() == end || next_command() == "right") return row;
    // A script with nothing before it, as in "^2", hangs on an empty group.
    Node node = is_text_ || !std::string_view("^_'").contains(next()) ? read_nucleus()
                                                                      : Node{.what = Group()};
    // A space carries no scripts: in "\,^2" the "^" is left for the next round, which gives it an
    // empty group.
    if (!is_text_ && !std::holds_alternative<Space>(node.what)) read_scripts(node);
    row.push_back(std::move(node));
  }
}

/// Reads a row in braces.
Row Parser::read_group() {
  // Put back below, so that in "{\rm d}x" the x is a letter of the formula again.
  const std::optional<Font> alphabet = alphabet_;
  take("{");
  Row row = read_row();
  if (!take("}")) fail();
  alphabet_ = alphabet;
  return row;
}

/// Reads a group, or a single part.
Row Parser::read_argument() {
  skip_space();
  if (next() == '{') return read_group();
  // "\frac{a}" has nothing left for its second argument, and "x^^2" has a script sign where the
  // argument should begin.
  if (rest_.empty() || std::string_view("}^_").contains(next())) fail();
  Row row;
  // One part without scripts of its own: "\frac12" is 1 over 2, and in "\sqrt x^2" the 2 belongs
  // to the root.
  if (!failed_) row.push_back(read_nucleus());
  return row;
}

Row Parser::read_argument(Font alphabet) {
  // Put back whatever the argument did: a bare "\rm" as the argument changes the font without a
  // group that would undo it.
  const auto before = std::exchange(alphabet_, alphabet);
  Row row = read_argument();
  alphabet_ = before;
  return row;
}

Row Parser::read_text(Font font) {
  skip_space();
  // Remembered rather than just cleared afterwards: behind the "\textbf{c}" in "\text{a \textbf{c}
  // b}" the text goes on.
  const bool was_text = std::exchange(is_text_, true);
  Row row = read_argument(font);
  is_text_ = was_text;
  return row;
}

Node Parser::read_nucleus() {
  if (next() == '{') return group(read_group());
  if (next() == '\\') return read_command();
  return read_character();
}

Node Parser::read_command() {
  std::string_view name = take_command();
  if (auto* operation = find_command(operations, name)) return operation->read(*this);
  if (auto* function = find_command(functions, name)) return named(name, function->limits);
  const NamedSymbol* found = find_symbol(name);
  if (!found) return fail();
  Node node = symbol(found->meaning);
  // These two get 5 units of space on either side, within one group that is a relation as a whole.
  const bool is_long_arrow = name == "implies" || name == "iff";
  if (!is_long_arrow) return node;
  return group({space(5), std::move(node), space(5)}, Atom::Rel);
}

Node Parser::read_character() {
  if (!is_text_) return symbol(symbol_of(take_char()));
  // Signs that are typed as several characters in a text.
  for (auto [typed, character] :
       {std::pair("---", U'—'), {"--", U'–'}, {"''", U'”'}, {"'", U'’'}}) {
    // Longer signs come first in the list, or "---" would be read as "--" and a hyphen.
    if (take(typed)) return symbol({character});
  }
  const char32_t character = take_char();
  if (base::is_white_space(character)) {
    skip_space();
    return space(4.5);
  }
  // The character stays as typed and is an ordinary one: "+" is no operator in a text.
  if (find_char(Font::Main, character)) return symbol({character});
  // Read like the signs of a formula, where the dot of "kg·m" is another character.
  const SymbolMeaning meaning = symbol_of(character);
  // Takes over the character and font, but not the atom.
  return symbol({meaning.character, Atom::Ord, meaning.font});
}

// ---- Scripts ----

void Parser::add_superscript(Node& node, Row row) {
  // Primes and "^" share this one place, so "a^b^c" and "a'^b'" both fail.
  if (node.superscript) fail();
  node.superscript = std::move(row);
}

void Parser::read_scripts(Node& node) {
  while (true) {
    skip_space();
    // "limits" and "nolimits" are the only known names with this ending. Behind anything but an
    // operator they are left to read_command(), where their operations fail. The last one counts
    // if there are several.
    if (node.atom == Atom::Op && next_command().ends_with("limits")) {
      node.limits = take_command() == "limits" ? Node::Limits::Always : Node::Limits::Never;
    } else if (next() == '\'') {
      // Primes and a "^" right behind them make a single superscript: "f''^2" gets two primes and
      // a 2.
      Row primes;
      while (take("'")) primes.push_back(symbol({U'′'}));
      if (take("^")) std::ranges::move(read_argument(), std::back_inserter(primes));
      add_superscript(node, std::move(primes));
    } else if (take("^")) {
      add_superscript(node, read_argument());
    } else if (take("_")) {
      if (node.subscript) fail();
      node.subscript = read_argument();
    } else {
      return;
    }
  }
}

// ---- Parts ----

Node Parser::symbol(SymbolMeaning meaning) const {
  if (meaning.font == Font::Size1) {
    // These code points are ∫, ∬, ∭ and ∮, all the integrals that have a name. Sums and products
    // take the other case.
    const bool is_integral = meaning.character >= U'∫' && meaning.character <= U'∮';
    return {.atom = Atom::Op,
            .what = BigSymbol{meaning.character},
            .limits = is_integral ? Node::Limits::Never : Node::Limits::InDisplay};
  }
  Font font = meaning.font;
  if (alphabet_) {
    // The bold alphabet of formulas is meant for what would stand in `Math`. Others, like "+",
    // take the upright bold font.
    const bool is_upright = *alphabet_ == Font::MathBold && font != Font::Math;
    const Font wanted = is_upright ? Font::MainBold : *alphabet_;
    // A font without the character changes nothing: α in "\mathbf{\alpha}" stays in `Math`.
    if (find_char(wanted, meaning.character)) font = wanted;
  }
  return {.atom = meaning.atom, .what = Symbol{meaning.character, font}};
}

// Without a level the choice is left to the place where the fraction stands; "\dfrac" and "\tfrac"
// set it.
Node Parser::read_fraction(std::optional<Level> level) {
  Row above = read_argument();
  Row below = read_argument();
  return {.what = Fraction{.above = std::move(above), .below = std::move(below), .level = level}};
}

Node Parser::read_root() {
  Root root;
  skip_space();
  // The index ends at the first "]" outside of braces, so one that belongs to the index has to
  // stand in braces.
  if (take("[")) {
    root.index = read_row(']');
    if (!take("]")) return fail();
  }
  root.row = read_argument();
  return {.what = std::move(root)};
}

Node Parser::read_fenced() {
  // "\rm" behind "\left" lasts until "\right", as it would in braces.
  const std::optional<Font> alphabet = alphabet_;
  Fenced fenced{.left = read_delimiter()};
  fenced.row = read_row();
  alphabet_ = alphabet;
  // The row may also have ended at a "}" or at the end of the source. An inner pair has taken its
  // own "\right" by now.
  if (next_command() != "right") return fail();
  take_command();
  fenced.right = read_delimiter();
  return {.atom = Atom::Inner, .what = std::move(fenced)};
}

Node Parser::read_big(int size) {
  char32_t character = read_delimiter();
  return {.what = BigDelimiter{character, size}};
}

/// Reads a delimiter; U+0000 for the dot that stands for none.
char32_t Parser::read_delimiter() {
  skip_space();
  // Returns before the check below, where zero means that nothing was found.
  if (take(".")) return 0;
  if (take("<")) return U'⟨';
  if (take(">")) return U'⟩';
  char32_t character = 0;
  if (next() == '\\') {
    if (const NamedSymbol* found = find_symbol(take_command()))
      character = found->meaning.character;
  } else if (!rest_.empty()) {
    character = symbol_of(take_char()).character;
  }
  // Compares what the source stands for, not what was typed: "|" has become ∣ and "\|" has become
  // ∥. "\big x" fails here.
  if (!std::u32string_view(U"()[]{}/∣∥⟨⟩⌈⌉⌊⌋").contains(character) || character == 0) fail();
  return character;
}

/// The dots stand in the middle of the line between signs, and on the base line otherwise.
Node Parser::read_dots() {
  skip_space();
  // What follows is only looked at, not consumed. "\dots +" gets the middle dots and "\dots, x"
  // the low ones. A command that is no symbol, such as "\sin", counts as ordinary.
  Atom next = Atom::Ord;
  if (rest_.starts_with('\\')) {
    if (const NamedSymbol* found = find_symbol(next_command())) next = found->meaning.atom;
  } else if (!rest_.empty()) {
    next = symbol_of(base::decode_char(rest_).code).atom;
  }
  const bool is_between = next == Atom::Bin || next == Atom::Rel || next == Atom::Op;
  return symbol({is_between ? U'⋯' : U'…', Atom::Inner});
}

}  // namespace

// ---- Sources ----

bool is_formula_source(std::string_view source) {
  constexpr size_t most_bytes = 2048;
  // The parser calls itself only for commands and braces, so these two limits also bound how deep
  // it goes.
  constexpr int most_commands = 80;
  constexpr int most_braces = 12;  // within each other
  if (source.size() > most_bytes || base::is_blank(source) || source.contains("^^")) return false;
  int commands = 0;
  int depth = 0;
  while (!source.empty()) {
    const base::DecodedChar next = base::decode_char(source);
    source.remove_prefix(next.length);
    if (next.code == '\\') {
      std::string_view name = command_name(source);
      if (++commands > most_commands || !is_command(name)) return false;
      // Skipping the name keeps "\{" from counting as a brace and "\%" from being refused for its
      // "%".
      source.remove_prefix(name.size());
    } else if (next.code == '{') {
      if (++depth > most_braces) return false;
    } else if (next.code == '}') {
      // Refused at once, since "}{" would come out even at the end.
      if (--depth < 0) return false;
    } else if (next.code < 0x80) {
      // Of the control characters only the line break may stand in a formula; a tab is refused.
      bool is_control = base::is_control(next.code) && next.code != '\n';
      if (is_control || std::string_view("#$%&@`~").contains(static_cast<char>(next.code)))
        return false;
    } else if (!u_isUAlphabetic(static_cast<UChar32>(next.code)) &&
               !std::u32string_view(U"∞∑±·≤≥≠∫∈∅→←√×÷−").contains(next.code)) {
      return false;
    }
  }
  return depth == 0;
}

std::optional<Row> parse_formula(std::string_view source) {
  return Parser(source).parse();
}

}  // namespace math
