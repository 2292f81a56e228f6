// Writes text and its looks as an escape stream, for a terminal that starts out reset.
#pragma once
#include <array>
#include <string>
#include <string_view>

#include "brindle_terminal/cursor.h"
#include "brindle_terminal/row.h"

namespace ondrel_vt {

/// How one cell looks: the pen that wrote it.
brindle_terminal::Pen pen_of(const brindle_terminal::Row& row, const brindle_terminal::Cell& cell);

class PenWriter {
 public:
  explicit PenWriter(std::string& out) : out_(out) {}

  /// Writes only what the reading terminal doesn't have yet.
  void set(const brindle_terminal::Pen& pen);
  bool is_plain() const { return pen_.cell == brindle_terminal::Cell{} && !pen_.has_extra(); }
  void set_charsets(const std::array<brindle_terminal::Charset, 4>& charsets);
  /// The reading terminal has taken these over from elsewhere.
  void assume(const brindle_terminal::Pen& pen,
              const std::array<brindle_terminal::Charset, 4>& charsets) {
    pen_ = pen;
    charsets_ = charsets;
  }
  /// A cell's character with everything that stands on it.
  void print(const brindle_terminal::Row& row, const brindle_terminal::Cell& cell);

 private:
  void write_attributes(const brindle_terminal::Pen& pen);

  std::string& out_;
  brindle_terminal::Pen pen_;
  std::array<brindle_terminal::Charset, 4> charsets_{};
};

}  // namespace ondrel_vt
