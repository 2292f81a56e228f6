// The signs of formulas: those with a name of their own, and characters as they stand.
#pragma once
#include <string_view>

#include "math/formula_tree.h"

namespace math {

struct SymbolMeaning {
  char32_t character = 0;
  Atom atom = Atom::Ord;
  /// `Size1` for one that is larger in a formula of its own.
  Font font = Font::Main;
};
struct NamedSymbol {
  /// Without the backslash.
  std::string_view name;
  SymbolMeaning meaning;
};
/// Null where there is none.
const NamedSymbol* find_symbol(std::string_view name);

/// What a character of the source stands for.
SymbolMeaning symbol_of(char32_t character);

}  // namespace math
