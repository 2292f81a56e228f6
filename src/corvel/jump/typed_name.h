// Decides which terminal somebody means who types into a list of terminals. They may name it, or
// what it is in, or both, as in "api 3": the more of what they typed is whole names, the surer it
// is that one, wherever else the letters are found. Terminals are called 1, 2, 3 ... until somebody
// names them, and in each space anew: of several the one nearest to the shown terminal is meant.
// All lists of terminals go by this.
#pragma once
#include <algorithm>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/backend/projected_session.h"

namespace corvel {

/// How surely a row is meant: what is less is surer, and what comes first counts most.
struct Meant {
  /// Typed words that aren't names which people gave.
  size_t other_words = 0;
  /// Nor does the program in it call itself so, as any program may.
  bool is_untitled = false;
  bool is_elsewhere = false;
  /// Only what it is in has the name.
  bool is_unnamed = false;
  bool is_in_other_space = false;
  friend auto operator<=>(const Meant&, const Meant&) = default;

  /// The user went there, or it has gone: nothing that changes leads elsewhere.
  static const Meant Chosen;
  /// It only has the letters.
  static const Meant Found;
};
inline constexpr Meant Meant::Chosen{};
inline constexpr Meant Meant::Found{.other_words = SIZE_MAX};

/// The space that a terminal is in.
struct PaneSpace {
  /// The brain that has the space.
  std::string instance_uuid;
  std::string space_id;
  friend bool operator==(const PaneSpace&, const PaneSpace&) = default;
};

class TypedName {
 public:
  TypedName() = default;
  explicit TypedName(std::string_view typed);

  /// `server` is what the user calls the pane's server. `shown` is where the window's terminal is,
  /// and `is_near` a pane of the same connection.
  Meant look_at(const ProjectedRow& pane, std::string_view server, bool is_near,
                const PaneSpace& shown) const;

 private:
  /// The typed words in lower case, each with a blank on both sides.
  std::string words_;
};

/// Selects the row that is meant more surely than the selected one, if there is any.
/// `look_at(row)` tells how surely a row is.
template <class LookAt>
void select_meant(size_t rows, LookAt look_at, std::optional<size_t>& selected, Meant& meant) {
  // Where the selected row has gone, only one that was named in full takes its place.
  meant = std::min(meant, selected ? look_at(*selected) : Meant{.other_words = 1});
  for (size_t row = 0; row < rows && meant > Meant::Chosen; ++row) {
    const Meant now = look_at(row);
    if (now >= meant) continue;
    meant = now;
    selected = row;
  }
}

}  // namespace corvel
