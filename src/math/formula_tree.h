// A formula as it is written: a row of parts, which may have rows of their own.
#pragma once
#include <cstdint>
#include <optional>
#include <variant>
#include <vector>

#include "math/font_metrics.h"

namespace math {

/// What a part is to its neighbours: the space between them depends on it.
enum class Atom : uint8_t { Ord, Op, Bin, Rel, Open, Close, Punct, Inner };

struct Node;
using Row = std::vector<Node>;

struct Symbol {
  char32_t character = 0;
  Font font = Font::Main;
};
/// The sign of a sum or an integral, which is larger in a formula of its own.
struct BigSymbol {
  char32_t character = 0;
};
struct Group {
  Row row;
};
/// In units of which a quad has 18.
struct Space {
  float units = 0;
  /// The units within a line of text, where they differ.
  std::optional<float> in_text;
};
/// Also a binomial coefficient, which has parentheses and no line.
struct Fraction {
  Row above;
  Row below;
  /// The level that the source asks for. Without one, the fraction's place decides.
  std::optional<Level> level;
  bool is_binomial = false;
};
struct Root {
  Row index;
  Row row;
};
struct Accent {
  char32_t mark = 0;
  Row row;
};
struct Line {
  bool is_above = false;
  Row row;
};
/// Delimiters as high as what is between them. U+0000 for none.
struct Fenced {
  char32_t left = 0;
  char32_t right = 0;
  Row row;
};
/// A delimiter of a given size, from 1.
struct BigDelimiter {
  char32_t character = 0;
  int size = 1;
};

struct Node {
  Atom atom = Atom::Ord;
  std::variant<Symbol, BigSymbol, Group, Space, Fraction, Root, Accent, Line, Fenced, BigDelimiter>
      what;
  /// Where the scripts of an operator stand above and below it.
  enum class Limits : uint8_t { Never, InDisplay, Always } limits = Limits::Never;
  std::optional<Row> superscript;
  std::optional<Row> subscript;
};

}  // namespace math
