// Which terminal somebody means who types into a list of terminals. Where they have typed the whole
// name of one, it's that one, wherever else the letters are found. Terminals are called 1, 2, 3 ...
// until somebody names them, and in each space anew: of several the one nearest to the shown
// terminal is meant. All lists of terminals go by this.
#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "corvel/backend/projected_session.h"

namespace corvel {

/// How surely the selected row is meant. The surest come first.
enum class Meant : uint8_t {
  /// The user went there, or it has gone: nothing that changes leads elsewhere.
  Chosen,
  // It's called what they have typed ...
  InShownSpace,
  OnShownServer,
  Elsewhere,
  /// It only has the letters.
  Found,
};

/// Where a terminal is.
struct PaneSpace {
  /// Of the brain.
  std::string instance_uuid;
  std::string space_id;
  friend bool operator==(const PaneSpace&, const PaneSpace&) = default;
};

class TypedName {
 public:
  TypedName() = default;
  explicit TypedName(std::string_view typed);

  /// `shown` is where the window's terminal is, and `is_near` a pane of the same connection.
  Meant look_at(const ProjectedRow& pane, bool is_near, const PaneSpace& shown) const;

 private:
  bool is(std::string_view name) const;

  /// In lower case.
  std::string name_;
};

/// Selects the row that is meant more surely than the selected one, if there is any.
/// `look_at(row)` tells how surely a row is.
template <class LookAt>
void select_meant(size_t rows, LookAt look_at, std::optional<size_t>& selected, Meant& meant) {
  if (selected) meant = std::min(meant, look_at(*selected));
  for (size_t row = 0; row < rows && meant > Meant::InShownSpace; ++row) {
    const Meant now = look_at(row);
    if (now >= meant) continue;
    meant = now;
    selected = row;
  }
}

}  // namespace corvel
