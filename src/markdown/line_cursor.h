// A place in a line, where a tab is as wide as the blanks up to the next fourth column.
#pragma once
#include <cstddef>
#include <string_view>

#include "markdown/scan.h"

namespace markdown {

class LineCursor {
 public:
  LineCursor() = default;
  /// `offset` is where the line begins in the source.
  LineCursor(std::string_view line, size_t offset) : line_(line), offset_(offset) { look_ahead(); }

  /// What lies between here and the next sign, in columns.
  size_t indent() const { return next_column_ - column_; }
  bool is_blank() const { return next_ == line_.size(); }
  /// From the next sign on.
  std::string_view rest() const { return line_.substr(next_); }
  size_t offset() const { return offset_ + next_; }

  void skip_indent() {
    at_ = next_;
    column_ = next_column_;
    in_tab_ = false;
  }
  /// Skips that many columns of blanks, or as many as there are.
  void skip_columns(size_t count) {
    while (count > 0 && at_ < next_) {
      const size_t width = line_[at_] == '\t' ? 4 - column_ % 4 : 1;
      const size_t taken = width < count ? width : count;
      column_ += taken;
      count -= taken;
      in_tab_ = taken < width;
      if (!in_tab_) ++at_;
    }
  }
  /// Skips the blanks, and then that many signs.
  void skip_signs(size_t count) {
    skip_indent();
    at_ += count;
    column_ += count;
    look_ahead();
  }

  /// What is left of a tab, in blanks, and of the line behind it.
  size_t tab_blanks() const { return in_tab_ ? 4 - column_ % 4 : 0; }
  std::string_view left() const { return line_.substr(in_tab_ ? at_ + 1 : at_); }
  size_t left_offset() const { return offset_ + at_; }

 private:
  void look_ahead() {
    next_ = at_;
    next_column_ = column_;
    for (; next_ < line_.size() && markdown::is_blank(line_[next_]); ++next_)
      next_column_ += line_[next_] == '\t' ? 4 - next_column_ % 4 : 1;
  }

  std::string_view line_;
  size_t offset_ = 0;
  size_t at_ = 0;
  size_t column_ = 0;
  /// A part of the tab here was skipped.
  bool in_tab_ = false;
  /// The next sign.
  size_t next_ = 0;
  size_t next_column_ = 0;
};

}  // namespace markdown
