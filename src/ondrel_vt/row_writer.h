// Writes rows below each other in such a way that every cell gets into its column
// again, and that lines which went on in the next row still do.
#pragma once
#include <string>

#include "brindle_terminal/row.h"
#include "ondrel_vt/pen_writer.h"

namespace ondrel_vt {

class RowWriter {
 public:
  /// The reading terminal's cursor stands at the start of an empty line.
  RowWriter(std::string& out, PenWriter& pen) : out_(out), pen_(pen) {}

  void write(const brindle_terminal::Row& row);
  /// No row follows the last one.
  void finish();

 private:
  void start_row();
  void go_to(int column);
  void put_tab(const brindle_terminal::Row& row, int column);

  std::string& out_;
  PenWriter& pen_;
  const brindle_terminal::Row* above_ = nullptr;
  int column_ = 0;  // of the reading terminal's cursor
};

}  // namespace ondrel_vt
